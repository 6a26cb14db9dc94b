// The PID controller and its enhanced registration EPID, which adds a bumpless start of choice, a
// bias and tracking options.
//
// The controller works in fractions of the scales' spans. Its output is the sum of a proportional
// step, an integral and a filtered derivative term, a feed-forward term and the bumpless offset
// that makes the output continue where it was when automatic control begins.

#include <blocks/Cascade.h>
#include <blocks/LimitAlarms.h>
#include <blocks/Resource.h>
#include <blocks/Types.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

/// CONTROL_OPTS, beside those of the mode calculation
enum : std::uint16_t {
    BYPASS_ENABLE = 0x0001,
    SP_TRACKS_PV_IN_MAN = 0x0002,
    SP_TRACKS_PV_IN_ROUT = 0x0004,
    SP_TRACKS_PV_IN_LO = 0x0008,
    DIRECT_ACTING = 0x0020,
    PV_FOR_BKCAL_OUT = 0x0200,
    OBEY_SP_LIMITS_IN_CAS = 0x1000,
    NO_OUT_LIMITS_IN_MAN = 0x2000,
};
/// EPID_OPTS; all but the last act only while tracking is enabled
enum : std::uint16_t {
    IFS_IF_BAD_TRK_IN_D = 0x01,
    IFS_IF_BAD_TRK_VAL = 0x02,
    IN_STATUS_FROM_TRK_IN_D = 0x04,
    IN_STATUS_FROM_TRK_VAL = 0x08,
    MAN_IF_BAD_TRK_IN_D = 0x10,
    MAN_IF_BAD_TRK_VAL = 0x20,
    MAN_IF_LO = 0x40,
    MAN_AT_POWER_UP = 0x80,
};
enum : std::uint8_t { BYPASS_OFF = 1, BYPASS_ON = 2 };

struct PidStatic : DeviationStatic {
    Scale pvScale = PERCENT_SCALE;
    Scale outScale = PERCENT_SCALE;
    bits16 controlOpts = 0;
    bits16 statusOpts = 0;
    befloat pvFtime = 0.0f;
    std::uint8_t bypass = 0;
    befloat spRateDn = INFINITE;
    befloat spRateUp = INFINITE;
    befloat spHiLim = 100.0f;
    befloat spLoLim = 0.0f;
    befloat gain = 0.0f;
    befloat reset = INFINITE;
    befloat balTime = 0.0f;
    befloat rate = 0.0f;
    befloat outHiLim = 100.0f;
    befloat outLoLim = 0.0f;
    befloat bkcalHys = 0.5f;
    std::uint8_t shedOpt = 0;
    Scale trkScale = PERCENT_SCALE;
    Scale ffScale = PERCENT_SCALE;
    befloat ffGain = 0.0f;
    std::uint8_t bumplessType = 0;
    befloat bias = 0.0f;
    bits16 epidOpts = 0;
};

/// What the controller remembers between two executions, in fractions of span.
struct ControlTerms {
    befloat derivative = 0.0f;
    befloat integral = 0.0f;
    befloat bumplessOffset = 0.0f;
    befloat feedForward = 0.0f;
    befloat previousPv = 0.0f;
    std::uint8_t feedForwardHeld = 0;
};

struct PidDynamic : DeviationDynamic {
    FloatStatus pv = NO_VALUE;
    FloatStatus sp = NO_VALUE;
    FloatStatus out = NO_VALUE;
    FloatStatus in = NO_VALUE;
    FloatStatus casIn = NO_VALUE;
    FloatStatus bkcalIn = NO_VALUE;
    FloatStatus bkcalOut = NO_VALUE;
    FloatStatus rcasIn = NO_VALUE;
    FloatStatus routIn = NO_VALUE;
    FloatStatus rcasOut = NO_VALUE;
    FloatStatus routOut = NO_VALUE;
    DiscreteStatus trkInD = NO_DISCRETE_VALUE;
    FloatStatus trkVal = NO_VALUE;
    FloatStatus ffVal = NO_VALUE;

    be32 rcasShedTimer = 0; ///< 1/32 ms since the last write of RCAS_IN
    be32 routShedTimer = 0;
    SetpointRamp ramp; ///< the setpoint in Auto
    ControlTerms terms;
    std::uint8_t previousActual = OOS;
};

using PidBlock = BlockOf<PidStatic, PidDynamic>;

// --- writes --------------------------------------------------------------------------------------

std::uint8_t writeSetpoint(BlockWrite& write) {
    const PidBlock pid{write.block};
    return rules::valueRecord(write, AUTO, pid.s.spLoLim, pid.s.spHiLim);
}

std::uint8_t writeOut(BlockWrite& write) {
    const PidBlock pid{write.block};
    const bool unlimited = (pid.s.controlOpts & NO_OUT_LIMITS_IN_MAN) &&
                           (pid.s.mode.target & (OOS | MAN)) == MAN && pid.s.mode.actual == MAN;
    if (!unlimited)
        return rules::valueRecord(write, MAN, pid.s.outLoLim, pid.s.outHiLim);
    const auto [low, high] = rules::widened(pid.s.outScale);
    return rules::valueRecord(write, MAN, low, high);
}

/// OUT_SCALE of a PID also fixes the bias that only an EPID shows.
std::uint8_t writeOutScale(BlockWrite& write) {
    PidBlock pid{write.block};
    const auto result = rules::scale<OOS>(write);
    if (result == WRITE_DONE && &write.block.type == &kPidBlock)
        pid.s.bias = pid.s.outScale.eu0;
    return result;
}

/// Switching the bypass keeps the output: the setpoint takes the value that continues it.
std::uint8_t writeBypass(BlockWrite& write) {
    PidBlock pid{write.block};
    if (!(pid.s.mode.target & (OOS | MAN)) && !(sRsPrmUsed.featureSel & FEATURE_BYPASS_IN_AUTO))
        return WRITE_WRONG_MODE;
    const auto value = write.value<std::uint8_t>();
    if (value != BYPASS_OFF && value != BYPASS_ON)
        return WRITE_OUT_OF_RANGE;
    if (value == BYPASS_ON && !(pid.s.controlOpts & BYPASS_ENABLE))
        return WRITE_BAD_INDEX;
    if (value == BYPASS_OFF && pid.s.bypass == BYPASS_ON)
        pid.d.sp.value = pid.d.pv.value;
    if (value == BYPASS_ON && pid.s.bypass == BYPASS_OFF)
        pid.d.sp.value = pid.s.pvScale.value(pid.s.outScale.fraction(pid.d.out.value));
    pid.s.bypass = value;
    return WRITE_DONE;
}

// --- the controller ------------------------------------------------------------------------------

struct Pid {
    using Static = PidStatic;
    using Dynamic = PidDynamic;
    using Run = blocks::Run<Pid>;
    static constexpr bool quietOutOfService = true;

    static constexpr Rows parameters{
        parameter<&PidDynamic::pv>(PV, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&PidDynamic::sp>(SP, writeSetpoint, VIEW_1 | VIEW_3),
        parameter<&PidDynamic::out>(OUT, writeOut, VIEW_1 | VIEW_3).as(Role::Output),
        parameter<&PidStatic::pvScale>(PV_SCALE, rules::scale<OOS>, VIEW_2),
        parameter<&PidStatic::outScale>(OUT_SCALE, writeOutScale, VIEW_2),
        kGrantDeny,
        parameter<&PidStatic::controlOpts>(CONTROL_OPTS,
                                           rules::whileTargetOos<rules::masked<0x33BF>>, VIEW_4),
        parameter<&PidStatic::statusOpts>(STATUS_OPTS, rules::whileTargetOos<rules::masked<0x0227>>,
                                          VIEW_4),
        parameter<&PidDynamic::in>(IN, rules::input, VIEW_3).as(Role::Input),
        parameter<&PidStatic::pvFtime>(PV_FTIME, rules::notNegative, VIEW_4),
        parameter<&PidStatic::bypass>(BYPASS, writeBypass, VIEW_2),
        parameter<&PidDynamic::casIn>(CAS_IN, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&PidStatic::spRateDn>(SP_RATE_DN, rules::notNegative, VIEW_4),
        parameter<&PidStatic::spRateUp>(SP_RATE_UP, rules::notNegative, VIEW_4),
        parameter<&PidStatic::spHiLim>(SP_HI_LIM, rules::within<&PidStatic::pvScale>, VIEW_2),
        parameter<&PidStatic::spLoLim>(SP_LO_LIM, rules::within<&PidStatic::pvScale>, VIEW_2),
        parameter<&PidStatic::gain>(GAIN, rules::any, VIEW_4),
        parameter<&PidStatic::reset>(RESET, rules::notNegative, VIEW_4),
        parameter<&PidStatic::balTime>(BAL_TIME, rules::notNegative, VIEW_4),
        parameter<&PidStatic::rate>(RATE, rules::notNegative, VIEW_4),
        parameter<&PidDynamic::bkcalIn>(BKCAL_IN, rules::input, VIEW_3).as(Role::Input),
        parameter<&PidStatic::outHiLim>(OUT_HI_LIM, rules::within<&PidStatic::outScale>, VIEW_2),
        parameter<&PidStatic::outLoLim>(OUT_LO_LIM, rules::within<&PidStatic::outScale>, VIEW_2),
        parameter<&PidStatic::bkcalHys>(BKCAL_HYS, rules::upTo<50>, VIEW_4),
        parameter<&PidDynamic::bkcalOut>(BKCAL_OUT, rules::readOnly, VIEW_3).as(Role::Output),
        parameter<&PidDynamic::rcasIn>(RCAS_IN, rules::timedRemoteInput<&PidDynamic::rcasShedTimer>,
                                       VIEW_3),
        parameter<&PidDynamic::routIn>(ROUT_IN, rules::timedRemoteInput<&PidDynamic::routShedTimer>,
                                       VIEW_3),
        parameter<&PidStatic::shedOpt>(SHED_OPT, rules::range<0, 8>, VIEW_4),
        parameter<&PidDynamic::rcasOut>(RCAS_OUT, rules::readOnly, VIEW_3),
        parameter<&PidDynamic::routOut>(ROUT_OUT, rules::readOnly, VIEW_3),
        parameter<&PidStatic::trkScale>(TRK_SCALE, rules::scale<MAN>, VIEW_4),
        parameter<&PidDynamic::trkInD>(TRK_IN_D, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&PidDynamic::trkVal>(TRK_VAL, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&PidDynamic::ffVal>(FF_VAL, rules::input, VIEW_3).as(Role::Input),
        parameter<&PidStatic::ffScale>(FF_SCALE, rules::scale<MAN>, VIEW_4),
        parameter<&PidStatic::ffGain>(FF_GAIN, rules::whileTargetManual<rules::any>, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
        kAlarmSettings<0x00FE>,
        kLimits<&PidStatic::pvScale>,
        kDeviationLimits<&PidStatic::pvScale>,
        kLimitAlarms,
        kDeviationAlarms,
        // of EPID only
        parameter<&PidStatic::bumplessType>(BUMPLESS_TYPE,
                                            rules::whileTargetManual<rules::range<0, 3>>),
        parameter<&PidStatic::bias>(BIAS, rules::within<&PidStatic::outScale>),
        parameter<&PidStatic::epidOpts>(EPID_OPTS, rules::whileTargetOos<rules::masked<0x00FF>>),
    };

    static bool isEpid(const Block& block) { return &block.type == &kEpidBlock; }
    /// The options of EPID that act while tracking is enabled.
    static std::uint16_t trackingOptions(const Run& run) {
        return isEpid(run) && (run.s.controlOpts & TRACK_ENABLE) ? run.s.epidOpts & 0x7F : 0;
    }

    static void makerDefaults(Run& run) {
        run.s.bypass = BYPASS_OFF;
        run.s.shedOpt = 1;
    }

    static void powerUp(Run& run) {
        if (isEpid(run) && (run.s.epidOpts & MAN_AT_POWER_UP) && run.s.mode.target != MAN) {
            run.s.mode.target = MAN;
            markStaticChange(run);
        }
    }

    static void modeInput(Run& run);
    static bool mayRun(Run& run);
    static void run(Run& run);
    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE | (run.d.out.status & LIMITS);
        run.d.bkcalOut.status = BAD_OUT_OF_SERVICE;
        run.d.previousActual = OOS;
    }
};

bool usable(const Pid::Run& run, std::uint8_t status) {
    return isUsable(status, run.s.statusOpts);
}
bool isAutomatic(std::uint8_t mode) {
    return mode == AUTO || mode == CAS || mode == RCAS;
}

// --- before the mode calculation -----------------------------------------------------------------

void Pid::modeInput(Run& run) {
    const PidStatic& s = run.s;
    PidDynamic& d = run.d;
    shedRemote(run, RCAS, d.rcasIn.status, d.rcasShedTimer, sRsPrmUsed.shedRcas);
    shedRemote(run, ROUT, d.routIn.status, d.routShedTimer, sRsPrmUsed.shedRout);

    ModeCalcInput& input = d.modeInput;
    input.casIn = cascadeStatus(d.casIn.status, d.bkcalOut.status);
    input.rcasIn = cascadeStatus(d.rcasIn.status, d.rcasOut.status);
    input.routIn = cascadeStatus(d.routIn.status, d.routOut.status);
    input.in = d.in.status;
    const auto options = trackingOptions(run);
    if (options & IN_STATUS_FROM_TRK_IN_D)
        input.in = std::min(input.in, d.trkInD.status);
    if (options & IN_STATUS_FROM_TRK_VAL)
        input.in = std::min(input.in, d.trkVal.status);
    input.bkcalIn = d.bkcalIn.status;
    input.trkVal = d.trkVal.status;
    input.trkInD = d.trkInD;
    input.shedOpt = s.shedOpt;
    input.statusOpts = s.statusOpts;
    input.controlOpts = s.controlOpts;
    input.bypass = s.bypass;
}

/// What EPID's tracking options do to the target. ACTUAL follows at the next execution.
void trackTarget(Pid::Run& run) {
    const std::uint8_t actual = run.s.mode.actual;
    if (actual == OOS || actual == IMAN || run.s.mode.target == MAN)
        return;
    const auto options = Pid::trackingOptions(run);
    if (((options & MAN_IF_BAD_TRK_IN_D) && !usable(run, run.d.trkInD.status)) ||
        ((options & MAN_IF_BAD_TRK_VAL) && !usable(run, run.d.trkVal.status)) ||
        ((options & MAN_IF_LO) && actual == LO)) {
        run.s.mode.target = MAN;
        markStaticChange(run);
    }
}

bool Pid::mayRun(Run& run) {
    trackTarget(run);
    return run.s.bypass != 0 && run.s.shedOpt != 0;
}

// --- the steps of the algorithm ------------------------------------------------------------------

void filterInput(Pid::Run& run) {
    PidStatic& s = run.s;
    PidDynamic& d = run.d;
    d.pv.status = d.in.status;
    if (!usable(run, d.in.status))
        return;
    d.pv.value = filtered(d.pv.value, d.in.value, s.pvFtime, run.dt());
    checkLimits(run, s, d, d.pv.value, s.pvScale);
}

/// Invites the blocks upstream to initialise, or tells them that nobody listens.
void answerCascades(Pid::Run& run) {
    PidStatic& s = run.s;
    PidDynamic& d = run.d;
    const bool goodIn = usable(run, d.in.status);
    const bool cascadeAccepted = acceptsCascade(d.casIn.status, s.statusOpts);
    const auto answer = [&](Mode remote, std::uint8_t input) {
        return answerRemote(s.mode, remote, acceptsCascade(input, s.statusOpts), cascadeAccepted,
                            d.bkcalOut.status);
    };
    d.bkcalOut.status = answerCascade(s.mode, cascadeAccepted && goodIn);
    d.rcasOut.status = goodIn ? answer(RCAS, d.rcasIn.status) : std::uint8_t{NOT_INVITED};
    d.routOut.status = answer(ROUT, d.routIn.status);
}

/// The setpoint of a cascade, within the limits where the block obeys them.
float cascadeSetpoint(Pid::Run& run, const FloatStatus& input, FloatStatus& backCalculation) {
    const PidStatic& s = run.s;
    std::uint8_t& status = run.d.sp.status;
    status = input.status;
    backCalculation.status = GOOD_CASCADE;
    float value = input.value;
    if (s.controlOpts & OBEY_SP_LIMITS_IN_CAS) {
        if (value >= s.spHiLim) {
            if (value > s.spLoLim) {
                value = s.spHiLim;
                status |= HIGH_LIMITED;
            } else {
                status |= CONSTANT;
            }
        } else if (value <= s.spLoLim) {
            value = s.spLoLim;
            status |= LOW_LIMITED;
        }
    }
    return value;
}

/// The setpoint in Auto, which approaches the written one no faster than the rates allow.
float rampedSetpoint(Pid::Run& run) {
    PidDynamic& d = run.d;
    if (d.previousActual != AUTO)
        d.ramp.start(d.sp.value);
    return d.ramp.next(d.sp.value, {run.s.spRateUp, run.s.spRateDn}, run.dt());
}

void selectSetpoint(Pid::Run& run) {
    PidStatic& s = run.s;
    PidDynamic& d = run.d;
    const auto hold = [&](std::uint16_t trackOption) -> float {
        if (s.controlOpts & trackOption) {
            setLimits(d.sp.status, 0);
            return d.pv.value;
        }
        d.sp.status = GOOD_CASCADE | (d.sp.status & LIMITS);
        return d.sp.value;
    };
    const auto close = [&](std::uint8_t status) {
        d.bkcalOut.status = d.rcasOut.status = d.routOut.status = status;
    };
    float setpoint = 0.0f;
    switch (s.mode.actual) {
    case ROUT:
        setpoint = hold(SP_TRACKS_PV_IN_ROUT);
        d.routOut.status = GOOD_CASCADE;
        break;
    case CAS:
        setpoint = cascadeSetpoint(run, d.casIn, d.bkcalOut);
        break;
    case RCAS:
        setpoint = cascadeSetpoint(run, d.rcasIn, d.rcasOut);
        break;
    case AUTO:
        setpoint = rampedSetpoint(run);
        d.sp.status = GOOD_CASCADE | (d.sp.status & LIMITS);
        break;
    case MAN:
        setpoint = hold(SP_TRACKS_PV_IN_MAN);
        setLimits(d.bkcalOut.status, CONSTANT);
        break;
    case LO:
        close(NOT_INVITED | CONSTANT);
        setpoint = hold(SP_TRACKS_PV_IN_LO);
        break;
    default: // IMan
        close(NOT_INVITED);
        setpoint = hold(SP_TRACKS_PV_IN_LO);
    }
    if (std::isfinite(setpoint))
        d.sp.value = setpoint;

    if (s.controlOpts & PV_FOR_BKCAL_OUT) {
        d.bkcalOut.value = d.rcasOut.value = d.pv.value;
        if ((d.pv.status & QUALITY) == 0)
            d.bkcalOut.status = d.rcasOut.status = 0;
    } else {
        d.bkcalOut.value = d.rcasOut.value = d.sp.value;
    }
}

/// The integral term after one more step, which does not drive the output further beyond its
/// limits.
float integrate(float integral, float sum, float step, float low, float high) {
    const float output = sum + integral + step;
    if (sum > high && step > 0 && output > high)
        return std::max(integral, high - sum);
    if (sum < low && step < 0 && output < low)
        return std::min(integral, low - sum);
    if (output > high && step > 0)
        return high - sum;
    if (output < low && step < 0)
        return low - sum;
    return integral + step;
}

/// The output of automatic control, as a fraction of OUT_SCALE.
float control(Pid::Run& run) {
    const PidStatic& s = run.s;
    PidDynamic& d = run.d;
    const float setpoint = s.pvScale.fraction(d.sp.value);
    const float pv = s.pvScale.fraction(d.pv.value);
    if (s.bypass == BYPASS_ON && (s.controlOpts & BYPASS_ENABLE))
        return setpoint;

    ControlTerms& terms = d.terms;
    const float direction = (s.controlOpts & DIRECT_ACTING) ? -1.0f : 1.0f;
    const float error = direction * (setpoint - pv);
    float change = direction * (terms.previousPv - pv);
    terms.previousPv = pv;

    const float gain = s.gain;
    const float bias = s.outScale.fraction(s.bias);
    const float feedForward = s.ffScale.fraction(d.ffVal.value) * s.ffGain;

    if (!isAutomatic(d.previousActual)) {
        terms.integral = terms.derivative = 0.0f;
        change = 0.0f;
        terms.feedForward = std::isfinite(feedForward) ? feedForward : 0.0f;
        const float present = s.outScale.fraction(d.out.value);
        switch (s.bumplessType) {
        case 0: // continue from the present output
            terms.bumplessOffset = present - bias - gain * error - terms.feedForward;
            break;
        case 1: // present output plus the proportional step
            terms.bumplessOffset = present - bias - terms.feedForward;
            break;
        case 2: // the bias alone
            terms.bumplessOffset = -gain * error - terms.feedForward;
            break;
        case 3: // the bias plus the proportional action
            terms.bumplessOffset = -terms.feedForward;
            break;
        }
    }

    if (usable(run, d.ffVal.status) && std::isfinite(feedForward)) {
        if (terms.feedForwardHeld)
            terms.bumplessOffset += terms.feedForward - feedForward;
        terms.feedForward = feedForward;
        terms.feedForwardHeld = 0;
    } else {
        terms.feedForwardHeld = 1;
    }

    const float dt = run.dt();
    const double rate = s.rate;
    const auto derivative = static_cast<float>(
        rate * (0.13 * terms.derivative + static_cast<double>(gain) * change) / (dt + 0.13 * rate));
    terms.derivative = std::isfinite(derivative) ? derivative : 0.0f;

    const float sum =
        gain * error + bias + terms.feedForward + terms.bumplessOffset + terms.derivative;
    const bool integrates = s.reset != 0 && std::isfinite(s.reset);
    terms.integral = integrate(terms.integral, sum, integrates ? dt * error * gain / s.reset : 0.0f,
                               s.outScale.fraction(s.outLoLim), s.outScale.fraction(s.outHiLim));
    return sum + terms.integral;
}

float selectOutput(Pid::Run& run) {
    const PidStatic& s = run.s;
    PidDynamic& d = run.d;
    d.out.status = GOOD_CASCADE;
    switch (s.mode.actual) {
    case ROUT:
        return d.routIn.value;
    case MAN:
        if (s.bypass == BYPASS_OFF && (s.controlOpts & BYPASS_ENABLE))
            d.sp.value = d.pv.value;
        return d.out.value;
    case LO: {
        const bool lastUsable =
            (d.trkVal.status & WITHOUT_LIMITS) == BAD_NO_COMMUNICATION_LAST_USABLE;
        return lastUsable || (d.trkVal.status & QUALITY) != 0
                   ? s.outScale.value(s.trkScale.fraction(d.trkVal.value))
                   : d.out.value.get();
    }
    case IMAN:
        if ((d.bkcalIn.status & WITHOUT_LIMITS) == INITIALIZATION_REQUEST)
            d.out.status = INITIALIZATION_ACKNOWLEDGE;
        return d.bkcalIn.value;
    default: {
        // The last bit of the result is noise of the scaling.
        const float out = s.outScale.value(control(run));
        return std::bit_cast<float>(std::bit_cast<std::uint32_t>(out) & ~1u);
    }
    }
}

float limitOutput(Pid::Run& run, float out) {
    const PidStatic& s = run.s;
    std::uint8_t& status = run.d.out.status;
    if ((s.controlOpts & NO_OUT_LIMITS_IN_MAN) && (s.mode.target & MAN) && s.mode.actual == MAN)
        return out;
    if (s.mode.actual == LO) {
        status |= CONSTANT;
    } else if (out <= s.outLoLim) {
        if (out < s.outHiLim) {
            status |= LOW_LIMITED;
            return s.outLoLim;
        }
        status |= CONSTANT;
    } else if (out >= s.outHiLim) {
        status |= HIGH_LIMITED;
        return s.outHiLim;
    } else {
        setLimits(status, 0);
    }
    return out;
}

/// Tells the blocks upstream in which direction this one can no longer move.
void propagateLimits(Pid::Run& run) {
    const PidStatic& s = run.s;
    PidDynamic& d = run.d;
    const std::uint8_t blocked = (d.bkcalIn.status | d.out.status) & LIMITS;
    const std::uint8_t actual = s.mode.actual;
    if (isAutomatic(actual)) {
        const bool swapped = (s.controlOpts & DIRECT_ACTING) != 0;
        const auto seen =
            swapped ? static_cast<std::uint8_t>(blocked >> 1 | (blocked & 1) << 1) : blocked;
        const auto limits = static_cast<std::uint8_t>((d.sp.status & LIMITS) | seen);
        setLimits(d.bkcalOut.status, limits);
        setLimits(d.rcasOut.status, limits);
    }
    if (isAutomatic(actual) || actual == ROUT)
        d.routOut.status |= blocked;
}

/// Passes a fault of the inputs on to the output block, where the options ask for it.
void initiateFaultState(Pid::Run& run) {
    const PidStatic& s = run.s;
    PidDynamic& d = run.d;
    const bool cascade = s.mode.target == (CAS | AUTO);
    if (cascade && (d.casIn.status & WITHOUT_LIMITS) == INITIATE_FAULT_STATE)
        d.out.status = INITIATE_FAULT_STATE;

    const std::uint16_t options = s.statusOpts;
    const auto tracking = Pid::trackingOptions(run);
    if ((cascade && (options & IFS_IF_BAD_CAS_IN) && !usable(run, d.casIn.status)) ||
        ((options & IFS_IF_BAD_IN) && !usable(run, d.in.status)) ||
        ((tracking & IFS_IF_BAD_TRK_IN_D) && !usable(run, d.trkInD.status)) ||
        ((tracking & IFS_IF_BAD_TRK_VAL) && !usable(run, d.trkVal.status)))
        d.out.status = INITIATE_FAULT_STATE | (d.out.status & LIMITS);
}

void Pid::run(Run& run) {
    PidStatic& s = run.s;
    PidDynamic& d = run.d;
    filterInput(run);
    answerCascades(run);
    selectSetpoint(run);

    const ControlTerms terms = d.terms;
    float wanted = selectOutput(run);
    if (std::isfinite(wanted)) {
        d.previousActual = s.mode.actual;
    } else { // something is no number: the output waits, and the controller goes on from here
        wanted = d.out.value;
        d.terms = terms;
    }

    if (usable(run, d.in.status))
        checkDeviation(run, s, d, d.pv.value - d.sp.value, s.pvScale);
    d.routOut.value = d.out.value = limitOutput(run, wanted);
    propagateLimits(run);
    initiateFaultState(run);
}

constexpr Registration kPid{
    .mnemonic = "PID",
    .ddItem = 0x800202B0,
    .profile = 0x0108,
    .modes = OOS | MAN | AUTO | CAS | RCAS | ROUT,
    .alarmsDisabled = 0x007E,
    .keepsBlockAlarmState = true,
    .numberOfParameters = 66,
};
constexpr Registration kEpid = [] {
    Registration epid = kPid;
    epid.mnemonic = "EPID";
    epid.ddItem = 0x000201E0;
    epid.profileRevision = 0x0101;
    epid.numberOfParameters = 69;
    return epid;
}();

} // namespace

constinit const BlockType kPidBlock = blockType<Pid>(kPid);
constinit const BlockType kEpidBlock = blockType<Pid>(kEpid);
static_assert(COMMON_PARAMETERS + Pid::parameters.size() == kEpid.numberOfParameters);

} // namespace blocks
