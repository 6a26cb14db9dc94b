// The discrete input: a point of the rack, debounced and possibly inverted, with an alarm on one of
// its values.

#include <blocks/Alarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/RackInput.h>
#include <blocks/Types.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

using IoOptions::INVERT;
constexpr std::uint16_t ALARMS = DISCRETE_ALARM | BLOCK_ALARM;

struct DiStatic : BlockStatic {
    be16 xdState = 0;
    be16 outState = 0;
    bits16 ioOpts = 0;
    bits16 statusOpts = 0;
    be16 channel = 0;
    befloat pvFtime = 0.0f;
    AlarmSummary alarmSum{0, 0, 0, 0};
    bits16 ackOption = 0;
    std::uint8_t discPri = 0;
    std::uint8_t discLim = 0;
};

struct DiDynamic : BlockDynamic {
    DiscreteStatus pv = NO_DISCRETE_VALUE;
    DiscreteStatus out = NO_DISCRETE_VALUE;
    DiscreteSimulation simulate{{0, 0}, {0, 0}, SIMULATION_DISABLED};
    DiscreteStatus fieldVal = NO_DISCRETE_VALUE;
    DiscreteAlarm discAlm{};
    /// Seconds for which the point has been in another state than PV, INFINITE before its first
    /// good reading. The sign is negative while PV is from before a time in which nobody read the
    /// point.
    befloat stableTime = 0.0f;
};

struct Di : RackInput<Di> {
    using Static = DiStatic;
    using Dynamic = DiDynamic;
    using Run = blocks::Run<Di>;
    static constexpr HcChannelType POINT = HcChannelType::Di;
    static constexpr auto read = RdDi;

    /// With another point or inversion it is another signal, and the debounce begins anew.
    template <FBWriteResult (*Rule)(BlockWrite&)>
    static FBWriteResult signal(BlockWrite& write) {
        const Run run{write.block};
        const DiStatic before = run.s;
        const FBWriteResult result = Rule(write);
        if (run.s.channel != before.channel || run.s.ioOpts != before.ioOpts)
            run.d.stableTime = INFINITE;
        return result;
    }

    static constexpr Parameter parameters[] = {
        parameter<&DiDynamic::pv>(PV_D, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&DiDynamic::out>(OUT_D, rules::discreteValue<MAN>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&DiDynamic::simulate>(SIMULATE_D, rules::simulation),
        parameter<&DiStatic::xdState>(XD_STATE, rules::any, VIEW_2),
        parameter<&DiStatic::outState>(OUT_STATE, rules::any, VIEW_2),
        kGrantDeny,
        parameter<&DiStatic::ioOpts>(IO_OPTS, signal<rules::whileTargetOos<rules::masked<INVERT>>>,
                                     VIEW_4),
        parameter<&DiStatic::statusOpts>(
            STATUS_OPTS,
            rules::whileTargetOos<rules::masked<PROPAGATE_FAULT_FORWARD | UNCERTAIN_IF_MAN>>,
            VIEW_4),
        parameter<&DiStatic::channel>(CHANNEL, signal<pointChannel<POINT, WRITE_OUT_OF_RANGE>>,
                                      VIEW_4),
        parameter<&DiStatic::pvFtime>(PV_FTIME, rules::notNegative, VIEW_4),
        parameter<&DiDynamic::fieldVal>(FIELD_VAL_D, rules::readOnly, VIEW_1 | VIEW_3),
        kUpdateEvent,
        kBlockAlarm,
        parameter<&DiStatic::alarmSum>(ALARM_SUM, rules::alarmSummary<ALARMS>, VIEW_1 | VIEW_3),
        parameter<&DiStatic::ackOption>(ACK_OPTION, rules::masked<ALARMS>, VIEW_4),
        parameter<&DiStatic::discPri>(DISC_PRI, rules::range<0, 15>, VIEW_4),
        parameter<&DiStatic::discLim>(DISC_LIM, rules::any, VIEW_4),
        parameter<&DiDynamic::discAlm>(DISC_ALM, rules::alarm<DISCRETE_ALARM>)
            .reports(Alert::Discrete, DISC_PRI),
    };

    static bool mayRun(Run& run) { return run.s.channel != 0; }

    /// Restarts and stays out of service are times without readings, as failures of the point are.
    static void powerUp(Run& run) {
        if (std::isfinite(run.d.stableTime))
            run.d.stableTime = -0.0f;
    }
    static void outOfService(Run& run) {
        RackInput::outOfService(run);
        powerUp(run);
    }

    /// PV takes another state of the point once that has lasted for PV_FTIME, the first one at
    /// once. One from before a time without readings is uncertain until the point shows it again.
    static void debounce(Run& run) {
        DiDynamic& d = run.d;
        const DiscreteStatus point = d.fieldVal = selected(run);
        const std::uint8_t value = run.s.ioOpts & INVERT ? point.value == 0 : point.value;
        const bool isRead = point.status >= UNCERTAIN;
        bool isOld = !isRead || std::signbit(d.stableTime);
        float time = std::abs(d.stableTime);
        if ((value != 0) != (d.pv.value != 0) && time < run.s.pvFtime) {
            time += run.dt();
        } else {
            d.pv.value = value;
            isOld = !isRead;
            if (isRead || time != INFINITE)
                time = 0.0f;
        }
        if (isRead)
            d.pv.status = isOld ? std::uint8_t{UNCERTAIN} : point.status;
        else // nobody may take what was never read for the contact's last state
            d.pv.status = time == INFINITE && isSensorFault(point.status)
                              ? std::uint8_t{BAD_NO_COMMUNICATION}
                              : point.status;
        d.stableTime = isOld ? -time : time;
    }

    /// As with limit alarms, a value of before raises none while the block comes back in Man.
    static void checkAlarm(Run& run) {
        if (comesBackInMan(run.s, run.d))
            return;
        DiscreteAlarm& alarm = run.d.discAlm;
        if (run.s.alarmSum.disabled & DISCRETE_ALARM) {
            switchOff(DISCRETE_ALARM, alarm, run.s.alarmSum);
            return;
        }
        const std::uint8_t value = run.d.out.value;
        const bool active = value == run.s.discLim;
        if (active != (alarm.state >= ACTIVE_REPORTED))
            setDiscreteAlarm(run, {alarm, run.s.discPri, run.s.ackOption}, value, active);
    }

    static void run(Run& run) {
        debounce(run);
        if (isSetByHand(run.s, run.d)) {
            run.d.out.status = run.s.statusOpts & UNCERTAIN_IF_MAN ? UNCERTAIN : GOOD;
        } else {
            publish(run);
            run.d.out.status = run.d.pv.status;
        }
        checkAlarm(run);
    }
};

} // namespace

constinit const BlockType kDiBlock = blockType<Di>({
    .mnemonic = "DI",
    .purpose = "discrete input",
    .ddItem = 0x80020210,
    .profile = 0x0103,
    .executionTime = 32,
    .blockClass = BlockClass::FBIo,
    .modes = OOS | MAN | AUTO,
});
static_assert(7 + std::size(Di::parameters) == 25);

} // namespace blocks
