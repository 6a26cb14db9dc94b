// The pulse input: the pulses of a counting channel as a rate in engineering units, and as a total
// that rolls over.

#include "io/ExecutionClock.h"

#include <blocks/LimitAlarms.h>
#include <blocks/RackInput.h>
#include <blocks/Shell.h>
#include <blocks/Types.h>
#include <blocks/names/Io.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

// Used for the alarm settings row and again for alarmsDisabled in the registration, which keeps
// the two in agreement.
constexpr std::uint16_t ALARMS = HI_HI_ALARM | HI_ALARM | LO_LO_ALARM | LO_ALARM | BLOCK_ALARM;

/// Seconds of the TIME_UNITS from 1 on.
constexpr float kulTimeConv[] = {1, 60, 3600, 86400, 86400};
// The most pulses taken at once is less than half the roll-over, so adding or subtracting
// ROLL_OVER once is enough to bring the total back into range.
constexpr float MOST_PULSES = 499999.0f, ROLL_OVER = 1000000.0f;
constexpr std::uint8_t UNCERTAIN_RANGE_VIOLATION = 0x54;

struct PulStatic : AlarmedStatic {
    befloat pulseVal = 0.0f; ///< engineering units of a pulse
    // An index from 1 to 5 into kulTimeConv. At 0 the block may not run.
    std::uint8_t timeUnits = 0;
    Scale outScale = PERCENT_SCALE;
    bits16 ioOpts = 0;
    bits16 statusOpts = 0;
    be16 channel = 0;
    befloat pvFtime = 0.0f;
};

struct PulDynamic : AlarmedDynamic {
    FloatStatus pv = NOT_MEASURED;
    FloatStatus out = NOT_MEASURED;
    FloatStatus outAccum = NO_VALUE;
    FloatSimulation simulate{{0, 0.0f}, {0, 0.0f}, SIMULATION_DISABLED};
    FloatStatus fieldVal = NO_VALUE;
    befloat counted = 0.0f;      ///< pulses that the next rate is made of
    befloat milliseconds = 0.0f; ///< in which they came
    // Set by the first rate. Until then run checks limits only in MAN, so the initial value of OUT
    // raises no alarm.
    std::uint8_t hasRate = 0;
};

struct Pul : RackInput<Pul> {
    using Static = PulStatic;
    using Dynamic = PulDynamic;
    using Run = blocks::Run<Pul>;
    static constexpr HcChannelType POINT = HcChannelType::Pulse;
    static constexpr bool quietOutOfService = false;

    static constexpr Rows parameters{
        parameter<&PulDynamic::pv>(PV, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&PulDynamic::out>(OUT, rules::floatValue<MAN>, VIEW_1 | VIEW_3).as(Role::Output),
        parameter<&PulDynamic::outAccum>(OUT_ACCUM, rules::floatValue<MAN>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&PulDynamic::simulate>(SIMULATE_P, rules::simulation),
        parameter<&PulStatic::pulseVal>(PULSE_VAL, rules::any, VIEW_4),
        parameter<&PulStatic::timeUnits>(TIME_UNITS, rules::range<1, std::size(kulTimeConv)>,
                                         VIEW_4),
        parameter<&PulStatic::outScale>(OUT_SCALE, rules::scale<MAN>, VIEW_2),
        kGrantDeny,
        parameter<&PulStatic::ioOpts>(IO_OPTS, rules::whileTargetOos<rules::masked<0>>, VIEW_4),
        parameter<&PulStatic::statusOpts>(
            STATUS_OPTS,
            rules::whileTargetOos<rules::masked<PROPAGATE_FAULT_FORWARD | UNCERTAIN_IF_LIMITED |
                                                BAD_IF_LIMITED | UNCERTAIN_IF_MAN>>,
            VIEW_4),
        parameter<&PulStatic::channel>(CHANNEL, pointChannel<POINT>, VIEW_4),
        parameter<&PulStatic::pvFtime>(PV_FTIME, rules::notNegative, VIEW_4),
        parameter<&PulDynamic::fieldVal>(FIELD_VAL, rules::readOnly, VIEW_1 | VIEW_3),
        kUpdateEvent,
        kBlockAlarm,
        kAlarmSettings<ALARMS>,
        kLimits<&PulStatic::outScale>,
        kLimitAlarms,
    };

    // Without this the time unit would stay 0 and mayRun would refuse.
    static void makerDefaults(Run& run) { run.s.timeUnits = 1; }

    /// Takes the pulses from the channel, in every mode. Where it cannot be read there are none.
    static void before(Run& run) {
        // These start values are what a block without a channel goes on with: a configuration
        // error and no pulses.
        PulseCount count{BAD_CONFIGURATION_ERROR, 0.0f, 0.0f, 0.0f};
        if (run.s.channel != 0)
            run.errors |= errorOf(HcConvIn(run.s.channel, std::span(&count, 1)), ERR_INPUT_FAILURE);
        // Filled whether or not simulation is on, with all pulses of this reading, including those
        // that have no time.
        run.d.simulate.transducer = {count.status, count.pulses};
        // The rate leaves out pulses without a known time, while the total counts them. With 10
        // counted, 7 new and 2 of them untimed, the rate goes on with 15.
        run.d.counted = run.d.counted + count.pulses - count.untimed;
        run.d.milliseconds = run.d.milliseconds + count.milliseconds;
    }

    // The test of timeUnits also protects measure, which uses timeUnits - 1 as an index.
    static bool mayRun(Run& run) { return run.s.channel != 0 && run.s.timeUnits != 0; }
    static void outOfService(Run& run) {
        markOutputs(run, BAD_OUT_OF_SERVICE);
        // before collects in every mode, so this has to be cleared each time. Otherwise the first
        // rate after a pause would cover the whole pause.
        run.d.counted = run.d.milliseconds = 0.0f;
    }

    /// Pulses of a few milliseconds tell no rate. They come after a start or a pause, and when an
    /// execution was late and the next one is in time.
    static bool tellRate(const Run& run) {
        // The period is given in ticks of 1/32 ms. One of 32000 ticks is 1000 ms, so at least 750
        // ms must have been collected.
        constexpr float TICKS_PER_MS = 32, PART_OF_PERIOD = 0.75f;
        const auto period = static_cast<float>(shellSide.shortestPeriodOf(run.slot));
        // The test against 0 is needed for a period of 0, where the second condition would let
        // through a division by zero seconds.
        return run.d.milliseconds > 0 &&
               run.d.milliseconds >= PART_OF_PERIOD * period / TICKS_PER_MS;
    }

    /// Without a new reading of the module the rate stays. One that is no number leaves PV as it
    /// is.
    static void measure(Run& run, float pulses) {
        PulDynamic& d = run.d;
        // Nothing is cleared on this path, so pulses and time add up until there is enough for a
        // rate.
        if (!tellRate(run))
            return;
        // Simulated pulses are used as passed in. Real ones are replaced by the sum collected
        // since the last rate, which may span several executions.
        if (d.simulate.enable != SIMULATION_ENABLED)
            pulses = d.counted;
        const float seconds = d.milliseconds / 1000.0f;
        d.counted = d.milliseconds = 0.0f;
        d.hasRate = 1;
        // The elapsed time is taken only when there is a rate, so the filter's step also covers
        // executions that returned early.
        const auto dt = static_cast<float>(takeElapsedMilliseconds(run) / 1000.0);
        // 50 pulses of 0.2 units in 2 seconds make 5 units a second; with TIME_UNITS at 2 that is
        // 300 a minute.
        d.fieldVal.value = pulses * run.s.pulseVal / seconds * kulTimeConv[run.s.timeUnits - 1];
        const float next = filtered(d.pv.value, d.fieldVal.value, run.s.pvFtime, dt);
        if (std::isfinite(next))
            d.pv.value = next;
    }

    /// `limits` tells whether the pulses were more than the block takes.
    static void publish(Run& run, float pulses, std::uint8_t limits) {
        PulDynamic& d = run.d;
        const std::uint8_t status = selected(run).status;
        const float total = d.outAccum.value + pulses;
        // 999990 plus 15 pulses gives 5, and 1 minus 3 gives 999998. This comes before the test
        // for a sensor fault, so the total moves on in that case too.
        d.outAccum.value = total + (total >= ROLL_OVER ? -ROLL_OVER : total < 0 ? ROLL_OVER : 0);
        d.out.value = d.pv.value;
        d.out.status = d.outAccum.status = status & WITHOUT_LIMITS;
        // With the option set, OUT, FIELD_VAL and PV get the full status, limits included. The
        // total keeps the one without limits, and the options for limited values are not looked
        // at.
        if (isSensorFault(status)) {
            if (run.s.statusOpts & PROPAGATE_FAULT_FORWARD)
                d.out.status = d.fieldVal.status = d.pv.status = status;
            return;
        }
        // Both limit bits together do not count as limited here.
        const bool limited = (status & LIMITS) == LOW_LIMITED || (status & LIMITS) == HIGH_LIMITED;
        // If both options are set, BAD_IF_LIMITED wins.
        if (limited && (run.s.statusOpts & (BAD_IF_LIMITED | UNCERTAIN_IF_LIMITED)))
            d.out.status = run.s.statusOpts & BAD_IF_LIMITED ? 0 : UNCERTAIN;
        if (limits)
            d.outAccum.status = UNCERTAIN_RANGE_VIOLATION | limits;
    }

    static void run(Run& run) {
        float pulses = selected(run).value;
        std::uint8_t limits = 0;
        // Written as a negation so that a value that is no number is caught too, since comparisons
        // with it are false. The sign is kept: -600000 becomes -499999 with LOW_LIMITED.
        if (!(std::abs(pulses) <= MOST_PULSES)) {
            limits = std::signbit(pulses) ? LOW_LIMITED : HIGH_LIMITED;
            pulses = std::copysign(MOST_PULSES, pulses);
        }
        // Has to precede publish, which copies PV to OUT. It runs in MAN as well, so PV goes on
        // following the pulses while OUT is set by hand.
        measure(run, pulses);
        if (run.s.mode.actual == MAN)
            markOutputs(run, manualStatus(run.s.statusOpts));
        else
            publish(run, pulses, limits);
        if (run.d.hasRate || run.s.mode.actual == MAN)
            checkLimits(run.s, run.d, run.d.out.value, run.s.outScale);
    }
};

} // namespace

constinit const BlockType kPulBlock = blockType<Pul>({
    .mnemonic = "PUL",
    .purpose = "pulse input: rate and total",
    .ddItem = 0x00020247,
    .profile = 0x8025,
    .blockClass = BlockClass::FBIo,
    .modes = OOS | MAN | AUTO,
    .alarmsDisabled = ALARMS,
    .keepsBlockAlarmState = true,
});

} // namespace blocks
