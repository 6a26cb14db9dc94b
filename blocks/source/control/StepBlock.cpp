// The step controller: a PID controller for a motor valve without position feedback. Its output is
// a pair of rack points, CHANNEL to lower and the next one to raise.
//
// The controller computes a demanded position. What the valve has still to travel to get there is
// driven in pulses of at least PULSE_DUR. A demand at or beyond an end of the travel keeps the
// valve against that stop, from which the travel is then counted.

#include "control/Controller.h"
#include <blocks/RackPoint.h>
#include <blocks/Types.h>
#include <blocks/names/Control.h>
#include <rackio/Downloads.h>

#include <cmath>

namespace blocks {

namespace {

using namespace control;
using namespace names;

/// OUT_D and FSAFE_VAL_D
enum Drive : std::uint8_t { STOP = 0, LOWER = 1, RAISE = 2 };
constexpr std::uint8_t POINTS = 2;

struct StepStatic : ControllerStatic {
    be16 xdState = 0;
    befloat jogTime = 0.0f;
    bits16 ioOpts = 0;
    be16 channel = 0;
    befloat fsafeTime = 0.0f;
    std::uint8_t fsafeVal = STOP;
    befloat travelTime = 60.0f;
    befloat pulseDur = 1.0f;
    befloat deadBand = 0.0f; ///< percent, half of it on either side
    befloat hysteresis = 0.0f;
};

struct StepDynamic : ControllerDynamic {
    DiscreteStatus out = NO_DISCRETE_VALUE;

    befloat casFaultTime = 0.0f; ///< seconds for which the input has asked for fault state
    befloat rcasFaultTime = 0.0f;
    befloat demand = 0.0f;   ///< the position, as a fraction of the travel; not limited
    befloat toTravel = 0.0f; ///< upwards, as a fraction of the travel
    be16 pulseLeft = 0;      ///< executions for which the pulse or jog goes on
};

using StepBlock = BlockOf<StepStatic, StepDynamic>;

float withinTravel(float position) {
    return std::clamp(position, 0.0f, 1.0f);
}

/// Whole executions in a time, as many as can be counted.
std::uint16_t executionsIn(float seconds, float dt) {
    return seconds >= dt ? static_cast<std::uint16_t>(std::min(seconds / dt, 65535.0f))
                         : std::uint16_t{0};
}

/// What executions with the present drive move the valve, as a fraction of the travel.
float strokes(const StepBlock& step, int executions) {
    const std::uint8_t drive = step.d.out.value;
    const float way = static_cast<float>(executions) * step.dt() / step.s.travelTime;
    return drive == RAISE ? way : drive == LOWER ? -way : 0.0f;
}

/// The rest of a pulse is still to be travelled.
void cutPulse(const StepBlock& step) {
    step.d.toTravel += strokes(step, step.d.pulseLeft);
    step.d.pulseLeft = 0;
}

/// The valve is to be where it is: what it had still to travel is forgotten.
void stayHere(const StepBlock& step) {
    StepDynamic& d = step.d;
    cutPulse(step);
    d.demand = withinTravel(withinTravel(d.demand) - d.toTravel);
    d.toTravel = 0.0f;
}

/// Calls `action` with each point's channel and its value for the drive.
template <typename Action>
void forBothPoints(const StepStatic& s, std::uint8_t drive, Action action) {
    if (s.channel == 0)
        return;
    action(s.channel, std::uint8_t{drive == LOWER});
    action(static_cast<std::uint16_t>(s.channel + 1), std::uint8_t{drive > LOWER});
}

// --- writes --------------------------------------------------------------------------------------

/// A value starts a jog of JOG_TIME, or stops it.
FBWriteResult writeOut(BlockWrite& write) {
    const StepBlock step{write.block};
    StepDynamic& d = step.d;
    const bool hasValue = write.subindex == 2 || write.subindex == SUB_WHOLE;
    if (hasValue)
        stayHere(step);
    write.store(); // an unknown element changes nothing
    if (d.out.value > RAISE)
        d.out.value = STOP;
    if (hasValue && d.out.value != STOP) {
        d.pulseLeft = executionsIn(step.s.jogTime, step.dt());
        d.toTravel = -strokes(step, d.pulseLeft); // counted as it goes
    }
    return WRITE_DONE;
}

/// A pulse that runs keeps its length when the block gets another period.
FBWriteResult writeHeader(BlockWrite& write) {
    const StepBlock step{write.block};
    StepDynamic& d = step.d;
    const float before = step.dt(), left = d.pulseLeft * before;
    const float toTravel = d.toTravel + strokes(step, d.pulseLeft);
    const FBWriteResult result = rules::header(write);
    if (step.dt() != before) {
        d.pulseLeft = executionsIn(left, step.dt());
        d.toTravel = toTravel - strokes(step, d.pulseLeft);
    }
    return result;
}

FBWriteResult writeChannel(BlockWrite& write) {
    return bindPoints(write, HcChannelType::Do, POINTS);
}

// --- the controller ------------------------------------------------------------------------------

float beyondDeadBand(const StepStatic& s, float error) {
    const auto half = static_cast<float>(s.deadBand / 200.0);
    return std::abs(error) <= half ? 0.0f : error - std::copysign(half, error);
}

/// The next demand. When that is no number the valve waits, and the controller later goes on from
/// here.
float nextDemand(const StepBlock& step) {
    const Controller controller{step};
    StepDynamic& d = step.d;
    const ControlTerms terms = d.terms;
    const auto [error, pvChange] = controller.deviation();
    const float proportional = step.s.gain * beyondDeadBand(step.s, error);
    if (controller.entersAutomatic()) {
        stayHere(step);
        d.terms.bumplessOffset = d.demand - proportional;
    }
    const float sum = proportional + d.terms.bumplessOffset +
                      controller.differentiate(double{step.s.gain} * pvChange);
    const float demand =
        controller.integrate(sum, controller.integralStep(proportional), 0.0f, 1.0f);
    if (!std::isfinite(demand)) {
        d.terms = terms;
        d.terms.pv.forget();
        return d.demand;
    }
    d.previousActual = step.s.mode.actual;
    return demand;
}

/// Starts a pulse where the way is long enough for one; answers what is then left of the way. It
/// lasts an execution at least: after a much shorter way the valve would have to come back.
float startPulse(const StepBlock& step, float way) {
    const StepStatic& s = step.s;
    StepDynamic& d = step.d;
    if (std::abs(way) < std::max(double{s.pulseDur}, 0.75 * step.dt()) / s.travelTime) {
        d.out.value = STOP;
        return way;
    }
    const std::uint16_t executions = executionsIn(std::max(s.pulseDur.get(), step.dt()), step.dt());
    d.out.value = way > 0 ? RAISE : LOWER;
    d.pulseLeft = static_cast<std::uint16_t>(executions - 1);
    return way - std::copysign(executions * step.dt() / s.travelTime, way);
}

void drive(const StepBlock& step, float demand) {
    StepDynamic& d = step.d;
    const float change = withinTravel(demand) - withinTravel(d.demand);
    const float stroke = step.dt() / step.s.travelTime;
    const float rest = strokes(step, d.pulseLeft);
    float way = d.toTravel + change;
    if ((way + rest) * rest > 0) { // a pulse goes on until the valve is where the demand wants it
        --d.pulseLeft;
    } else {
        cutPulse(step);
        if (d.demand <= 0) {
            d.out.value = LOWER;
            way = std::min(d.toTravel + stroke, 0.0f) + change;
        } else if (d.demand >= 1) {
            d.out.value = RAISE;
            way = std::max(d.toTravel - stroke, 0.0f) + change;
        } else {
            way = startPulse(step, d.toTravel + change);
        }
    }
    d.toTravel = std::clamp(way, -1.0f, 1.0f);
    d.demand = demand;
}

/// Without control a pulse or a jog runs to its end.
void finishPulse(StepDynamic& d) {
    if (d.pulseLeft == 0)
        d.out.value = STOP;
    else
        --d.pulseLeft;
}

// --- the block -----------------------------------------------------------------------------------

struct Step {
    using Static = StepStatic;
    using Dynamic = StepDynamic;
    using Run = blocks::Run<Step>;
    using enum IoOptions::Option;

    static constexpr auto common = commonWith(parameter<&BlockStatic::header>(BLOCK, writeHeader));
    static constexpr Rows parameters{
        kPvAndSp,
        parameter<&Dynamic::out>(OUT_D, rules::whileManOrOos<writeOut>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&Static::pvScale>(PV_SCALE, rules::scale<MAN>, VIEW_2),
        parameter<&Static::xdState>(XD_STATE, rules::any, VIEW_2),
        kOptionsAndInput<0x123A, 0x0234>,
        parameter<&Static::jogTime>(JOG_TIME, rules::notNegative, VIEW_4),
        kCascadeAndTuning,
        parameter<&Static::ioOpts>(IO_OPTS, rules::whileTargetOos<rules::masked<0x01C0>>, VIEW_4),
        parameter<&Static::channel>(CHANNEL, writeChannel, VIEW_4),
        parameter<&Static::fsafeTime>(FSAFE_TIME, rules::notNegative, VIEW_4),
        parameter<&Static::fsafeVal>(FSAFE_VAL_D, rules::range<STOP, RAISE>, VIEW_4).means<Drive>(),
        kBkcalOutAndRcasIn,
        kShedOptAndRcasOut,
        parameter<&Static::travelTime>(TRAVEL_TIME, rules::whileManOrOos<rules::positive>, VIEW_4),
        parameter<&Static::pulseDur>(PULSE_DUR, rules::whileManOrOos<rules::positive>, VIEW_4),
        parameter<&Static::deadBand>(DEAD_BAND, rules::whileManOrOos<rules::notNegative>, VIEW_4),
        parameter<&Static::hysteresis>(HYSTERESIS, rules::whileManOrOos<rules::notNegative>,
                                       VIEW_4),
        kAlerts,
    };

    /// The points are the blocks' from the moment of their binding: no link decides that.
    static void ownPoints(const Run& run) {
        forBothPoints(run.s, STOP, [](std::uint16_t channel, std::uint8_t) {
            ownPoint("Step", IOChannel(channel));
        });
    }

    static void written(Run& run, std::uint16_t relativeIndex) {
        const ParameterName name = run.type.find(relativeIndex)->name;
        const std::uint8_t atRestart = (run.s.ioOpts & FAULT_VALUE_AT_RESTART) != 0;
        if (name == CHANNEL)
            ownPoints(run);
        if (name == CHANNEL || name == IO_OPTS || name == FSAFE_VAL_D)
            forBothPoints(run.s, run.s.fsafeVal,
                          [atRestart](std::uint16_t channel, std::uint8_t value) {
                              HcWrConfig(channel, HC_FAULT_SELECT, atRestart);
                              HcWrConfig(channel, HC_FAULT_VALUE, value);
                          });
    }

    static void makerDefaults(Run& run) { run.s.shedOpt = 1; }
    static void powerUp(Run& run) {
        cutPulse(run);
        Controller{run}.rcas().restart();
        run.d.out.value =
            run.s.ioOpts & FAULT_VALUE_AT_RESTART ? run.s.fsafeVal : std::uint8_t{STOP};
    }
    static void resumed(Run& run) { run.d.terms.pv.forget(); }
    static void remove(Run& run) {
        forBothPoints(run.s, STOP, [](std::uint16_t channel, std::uint8_t) {
            releasePoint(channel, HcChannelType::Do);
        });
    }

    static void rebind(Run& run) {
        forBothPoints(run.s, STOP, [](std::uint16_t channel, std::uint8_t) {
            rebindPoint(channel, HcChannelType::Do);
        });
    }

    /// A pulse of before has ended.
    static void putBack(Run& run) {
        forBothPoints(run.s, STOP, [](std::uint16_t channel, std::uint8_t value) {
            WrDo({GOOD_CASCADE, value}, channel);
        });
    }

    static void before(Run& run) {
        Controller{run}.rcas().age();
        if (IOSAwaitsHcBlock(IO_BLOCKS))
            ownPoints(run);
    }

    static void modeInput(Run& run) {
        Dynamic& d = run.d;
        ModeCalcInput& input = d.modeInput;
        Controller{run}.fillModeInput();
        input.honoursFaultState = 1;
        const FaultStateDelay delay{run.s.fsafeTime, run.dt()};
        if (delay.waits(cascadeFails(d.casIn.status), d.casFaultTime))
            input.casIn &= QUALITY;
        if (delay.waits(asksForFaultState(d.rcasIn.status), d.rcasFaultTime))
            input.rcasIn &= QUALITY;
    }

    static bool mayRun(Run& run) {
        if (run.s.ioOpts & TARGET_TO_MAN_AFTER_FAULT)
            targetManAfterFaultState(run, run.d.previousActual);
        return run.s.channel != 0 && run.s.shedOpt != 0;
    }

    static void faultState(Run& run) {
        run.errors |= ERR_LOCAL_OVERRIDE;
        stayHere(run);
        run.d.out.value = run.s.ioOpts & FAULT_STATE_TO_VALUE ? run.s.fsafeVal : std::uint8_t{STOP};
        run.d.toTravel = -strokes(run, 1);
        run.d.bkcalOut.status = run.d.rcasOut.status = faultStateAnswer(run.s.statusOpts);
    }

    static void run(Run& run) {
        const Controller controller{run};
        const std::uint8_t actual = run.s.mode.actual;
        Dynamic& d = run.d;
        controller.takeInputs();
        controller.selectSetpoint(Controller::CascadeLimits::Replaced);
        if (controller.sendsBadPv())
            d.bkcalOut.status = d.rcasOut.status = 0;
        d.out.status = GOOD_CASCADE;
        if (isAutomatic(actual)) {
            drive(run, nextDemand(run));
        } else {
            d.previousActual = actual;
            if (actual == LO)
                faultState(run);
        }
        controller.checkDeviationAlarms();
        controller.propagateLimits(0);
    }

    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE | (run.d.out.status & LIMITS);
        run.d.bkcalOut.status = BAD_OUT_OF_SERVICE;
        run.d.previousActual = OOS;
    }

    static void after(Run& run) {
        if (run.s.mode.actual & (MAN | OOS))
            finishPulse(run.d);
        forBothPoints(run.s, run.d.out.value, [&run](std::uint16_t channel, std::uint8_t value) {
            if (const HcResult result = WrDo({GOOD_CASCADE, value}, channel); result != HC_DONE)
                run.errors |= result == HC_FAULTY ? ERR_OUTPUT_FAILURE : ERR_CONFIGURATION;
        });
    }
};

} // namespace

constinit const BlockType kStepBlock = blockType<Step>({
    .mnemonic = "STEP",
    .purpose = "step controller for a motor valve without position feedback",
    .ddItem = 0x0002023F,
    .profile = 0x8024,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO | CAS | RCAS,
    .keepsBlockAlarmState = true,
});

} // namespace blocks
