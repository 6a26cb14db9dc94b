// The discrete input: a point of the rack, debounced and possibly inverted, with an alarm on one of
// its values.

#include <blocks/Alarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/RackInput.h>
#include <blocks/Types.h>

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
    befloat stableTime = 0.0f; ///< seconds since FIELD_VAL_D changed, INFINITE before a good one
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

    /// PV takes the point's value once that has been the same for PV_FTIME, the first one at once.
    static void debounce(Run& run) {
        DiDynamic& d = run.d;
        const DiscreteStatus& point = selected(run);
        const bool isFirst = d.stableTime == INFINITE;
        if (!isFirst && (point.value != 0) != (d.fieldVal.value != 0))
            d.stableTime = 0.0f;
        d.fieldVal = point;
        d.pv.status = point.status;
        if (d.stableTime < run.s.pvFtime)
            d.stableTime += run.dt();
        else
            d.pv.value = run.s.ioOpts & INVERT ? point.value == 0 : point.value;
        if (isFirst && point.status >= UNCERTAIN)
            d.stableTime = 0.0f;
    }

    static void checkAlarm(Run& run) {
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
        if (run.s.mode.actual == MAN)
            run.d.out.status = run.s.statusOpts & UNCERTAIN_IF_MAN ? UNCERTAIN : GOOD;
        else
            publish(run);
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
