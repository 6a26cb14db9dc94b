// What the controllers PID, APID and STEP do alike: the process value with its alarms, the setpoint
// with its cascades, and the derivative and integral terms.
//
// A controller works in fractions of the scales' spans. Its output is the sum of a proportional
// step, an integral and a filtered derivative term, and the bumpless offset that makes the output
// continue where it was when automatic control begins.
#pragma once

#include <blocks/Cascade.h>
#include <blocks/LimitAlarms.h>
#include <blocks/Resource.h>

#include <cmath>

namespace blocks::control {

struct ControllerStatic : DeviationStatic {
    Scale pvScale = PERCENT_SCALE;
    bits16 controlOpts = 0;
    bits16 statusOpts = 0;
    befloat pvFtime = 0.0f;
    befloat spRateDn = INFINITE;
    befloat spRateUp = INFINITE;
    befloat spHiLim = 100.0f;
    befloat spLoLim = 0.0f;
    befloat gain = 0.0f;
    befloat reset = INFINITE;
    befloat balTime = 0.0f;
    befloat rate = 0.0f;
    std::uint8_t shedOpt = 0;
};

/// A value of the execution before. Once it is forgotten, the next one counts as no change: the way
/// in between was no single step.
struct Previous {
    befloat value = 0.0f;

    void forget() { value = NAN; }
    float changeTo(float now) {
        const float before = isNumber(value) ? value.get() : now;
        value = now;
        return now - before;
    }
};

/// What a controller remembers between two executions, in fractions of span.
struct ControlTerms {
    befloat derivative = 0.0f;
    befloat integral = 0.0f;
    befloat bumplessOffset = 0.0f;
    Previous pv;
};

struct ControllerDynamic : DeviationDynamic {
    FloatStatus pv = NOT_MEASURED;
    FloatStatus sp = NO_VALUE;
    FloatStatus in = NO_VALUE;
    FloatStatus casIn = NO_VALUE;
    FloatStatus bkcalOut = NO_VALUE;
    FloatStatus rcasIn = NO_VALUE;
    FloatStatus rcasOut = NO_VALUE;

    be32 rcasShedTimer = 0; ///< 1/32 ms since the last write of RCAS_IN
    SetpointRamp ramp;      ///< the setpoint in Auto
    ControlTerms terms;
    std::uint8_t previousActual = OOS;
};

constexpr bool isAutomatic(std::uint8_t mode) {
    return mode == AUTO || mode == CAS || mode == RCAS;
}

/// An instance of any of them. The steps stand in the order of an execution.
struct Controller : BlockOf<ControllerStatic, ControllerDynamic> {
    using BlockOf::BlockOf;

    bool usable(std::uint8_t status) const { return isUsable(status, s.statusOpts); }
    bool entersAutomatic() const { return !isAutomatic(d.previousActual); }
    /// 1, or -1 for a direct acting controller.
    float direction() const { return s.controlOpts & DIRECT_ACTING ? -1.0f : 1.0f; }

    RemoteInput<FloatStatus> rcas() const {
        return {*this, RCAS, d.rcasIn, d.sp, d.rcasShedTimer, sRsPrmUsed.shedRcas};
    }
    void fillModeInput() const;
    /// Filters IN into PV, checks its limits, and invites the blocks upstream to initialise or
    /// tells them that nobody listens.
    void takeInputs() const;

    /// Whether the limit bits of a cascade's status stay in SP beside those of SP's own limits.
    enum class CascadeLimits { Kept, Replaced };
    /// Selects SP for the actual mode, and what goes back upstream.
    void selectSetpoint(CascadeLimits limits) const;
    /// Whether SP follows PV in the actual mode.
    bool tracksPv() const;
    /// Whether what goes upstream is a PV which is bad.
    bool sendsBadPv() const {
        return (s.controlOpts & PV_FOR_BKCAL_OUT) && (d.pv.status & QUALITY) == 0;
    }

    /// Both with the sign in which they move the output.
    struct Deviation {
        float error;
        float pvChange;
    };
    /// Starts the terms anew when automatic control begins.
    Deviation deviation() const;
    /// The derivative term after a change, which the gain has multiplied.
    float differentiate(double change) const;
    /// What one execution adds to the integral term, for an error that the gain has multiplied.
    float integralStep(float error) const;
    /// Adds the step, but does not drive the output further beyond its limits; answers the output.
    /// `sum` is that of the other terms.
    float integrate(float sum, float step, float low, float high) const;

    void checkDeviationAlarms() const;
    /// Tells the blocks upstream in which direction this one can no longer move. The output's
    /// limits are those that it sets for SP.
    void propagateLimits(std::uint8_t ofOutput) const;
};

// --- rows ----------------------------------------------------------------------------------------

FBWriteResult writeSetpoint(BlockWrite& write);

inline constexpr Rows kPvAndSp{
    parameter<&ControllerDynamic::pv>(names::PV, rules::readOnly, VIEW_1 | VIEW_3),
    parameter<&ControllerDynamic::sp>(names::SP, writeSetpoint, VIEW_1 | VIEW_3),
};
template <std::uint16_t ControlOptions, std::uint16_t StatusOptions>
constexpr Rows kOptionsAndInput{
    kGrantDeny,
    parameter<&ControllerStatic::controlOpts>(
        names::CONTROL_OPTS, rules::whileTargetOos<rules::masked<ControlOptions>>, VIEW_4),
    parameter<&ControllerStatic::statusOpts>(
        names::STATUS_OPTS, rules::whileTargetOos<rules::masked<StatusOptions>>, VIEW_4),
    parameter<&ControllerDynamic::in>(names::IN, rules::input, VIEW_3).as(Role::Input),
    parameter<&ControllerStatic::pvFtime>(names::PV_FTIME, rules::notNegative, VIEW_4),
};
inline constexpr Rows kCascadeAndTuning{
    parameter<&ControllerDynamic::casIn>(names::CAS_IN, rules::input, VIEW_1 | VIEW_3)
        .as(Role::Input),
    parameter<&ControllerStatic::spRateDn>(names::SP_RATE_DN, rules::notNegative, VIEW_4),
    parameter<&ControllerStatic::spRateUp>(names::SP_RATE_UP, rules::notNegative, VIEW_4),
    parameter<&ControllerStatic::spHiLim>(names::SP_HI_LIM,
                                          rules::within<&ControllerStatic::pvScale>, VIEW_2),
    parameter<&ControllerStatic::spLoLim>(names::SP_LO_LIM,
                                          rules::within<&ControllerStatic::pvScale>, VIEW_2),
    parameter<&ControllerStatic::gain>(names::GAIN, rules::any, VIEW_4),
    parameter<&ControllerStatic::reset>(names::RESET, rules::notNegative, VIEW_4),
    parameter<&ControllerStatic::balTime>(names::BAL_TIME, rules::notNegative, VIEW_4),
    parameter<&ControllerStatic::rate>(names::RATE, rules::notNegative, VIEW_4),
};
inline constexpr Rows kBkcalOutAndRcasIn{
    parameter<&ControllerDynamic::bkcalOut>(names::BKCAL_OUT, rules::readOnly, VIEW_3)
        .as(Role::Output),
    parameter<&ControllerDynamic::rcasIn>(
        names::RCAS_IN, rules::timedRemoteInput<&ControllerDynamic::rcasShedTimer>, VIEW_3),
};
inline constexpr Rows kShedOptAndRcasOut{
    parameter<&ControllerStatic::shedOpt>(names::SHED_OPT, rules::range<0, 8>, VIEW_4),
    parameter<&ControllerDynamic::rcasOut>(names::RCAS_OUT, rules::readOnly, VIEW_3),
};
inline constexpr Rows kAlerts{
    kUpdateEvent,
    kBlockAlarm,
    kAlarmSettings<0x00FE>,
    kLimits<&ControllerStatic::pvScale>,
    kDeviationLimits<&ControllerStatic::pvScale>,
    kLimitAlarms,
    kDeviationAlarms,
};

} // namespace blocks::control
