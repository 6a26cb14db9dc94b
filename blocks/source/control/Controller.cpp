/*
 * Carries out the steps that the analog controllers share in one execution, with all state kept in
 * the block's static and dynamic records. IN is filtered into PV, the setpoint is chosen by actual
 * mode, and the deviation feeds the derivative and integral terms. The statuses sent back upstream
 * are answered first, then overridden by mode and given limit bits last, so the order of calls
 * matters. The mode before, previousActual, decides whether the ramp and the terms start anew.
 */
#include "control/Controller.h"

#include <cmath>

namespace blocks::control {

namespace {

/// The setpoint of a cascade, within the limits where the block obeys them.
float cascadeSetpoint(const Controller& controller, const FloatStatus& input,
                      Controller::CascadeLimits limits) {
    const ControllerStatic& s = controller.s;
    std::uint8_t& status = controller.d.sp.status;
    const float value = input.value;
    status = input.status;
    // A value that is no number goes back as it is; selectSetpoint then keeps the SP before,
    // though SP already has the new status.
    if (!(s.controlOpts & OBEY_SP_LIMITS_IN_CAS) || !isNumber(value))
        return value;
    if (limits == Controller::CascadeLimits::Replaced)
        setLimits(status, 0);
    // A value exactly on a limit counts as limited. With limits 0 and 100, 120 becomes 100 and
    // HIGH_LIMITED. If the limits are crossed, say high 40 and low 60, a value of 50 meets both:
    // it stays 50 and gets both bits.
    const bool high = value >= s.spHiLim;
    const bool low = value <= s.spLoLim;
    status |= (high ? HIGH_LIMITED : 0) | (low ? LOW_LIMITED : 0);
    return high == low ? value : high ? s.spHiLim.get() : s.spLoLim.get();
}

/// The setpoint that an operator wrote, or PV where the option says so and IN is usable.
float heldSetpoint(const Controller& controller) {
    ControllerDynamic& d = controller.d;
    if (controller.tracksPv() && controller.usable(d.in.status)) {
        setLimits(d.sp.status, 0);
        return d.pv.value;
    }
    d.sp.status = GOOD_CASCADE | (d.sp.status & LIMITS);
    return d.sp.value;
}

/// The setpoint in Auto, which approaches the written one no faster than the rates allow.
float rampedSetpoint(const Controller& controller) {
    ControllerDynamic& d = controller.d;
    d.sp.status = GOOD_CASCADE | (d.sp.status & LIMITS);
    // Starting at the present SP avoids a jump on entering Auto. Afterwards selectSetpoint stores
    // the ramp's result in SP, so the next call is passed that result unless SP was changed in
    // between.
    if (d.previousActual != AUTO)
        d.ramp.start(d.sp.value);
    return d.ramp.next(d.sp.value, {controller.s.spRateUp, controller.s.spRateDn}, controller.dt());
}

float setpointOfMode(const Controller& controller, Controller::CascadeLimits limits) {
    ControllerDynamic& d = controller.d;
    switch (const std::uint8_t actual = controller.s.mode.actual) {
    case ROUT:
        return heldSetpoint(controller);
    case RCAS:
        d.rcasOut.status = GOOD_CASCADE;
        return cascadeSetpoint(controller, d.rcasIn, limits);
    case CAS:
        d.bkcalOut.status = GOOD_CASCADE;
        return cascadeSetpoint(controller, d.casIn, limits);
    case AUTO:
        return rampedSetpoint(controller);
    case MAN:
        setLimits(d.bkcalOut.status, CONSTANT);
        return heldSetpoint(controller);
    default: // LO and IMan
        d.bkcalOut.status = d.rcasOut.status = NOT_INVITED | (actual == LO ? CONSTANT : 0);
        return heldSetpoint(controller);
    }
}

} // namespace

FBWriteResult writeSetpoint(BlockWrite& write) {
    const Controller controller{write.block};
    const auto& s = controller.s;
    const FBWriteResult result = rules::valueRecord(write, AUTO, s.spLoLim, s.spHiLim);
    // Makes the next execution count as coming from outside Auto, so the ramp starts at the
    // written value instead of travelling to it.
    if (result == WRITE_DONE && (s.mode.target & OOS)) // it may not execute there
        controller.d.previousActual = OOS;
    return result;
}

// Reads the BKCAL_OUT and RCAS_OUT statuses that takeInputs overwrites, so it has to be called
// before that.
void Controller::fillModeInput() const {
    ModeCalcInput& input = d.modeInput;
    input.casIn = cascadeStatus(d.casIn.status, d.bkcalOut.status);
    input.rcasIn = cascadeStatus(d.rcasIn.status, d.rcasOut.status);
    input.in = d.in.status;
    input.shedOpt = s.shedOpt;
    input.statusOpts = s.statusOpts;
    input.controlOpts = s.controlOpts;
}

void Controller::takeInputs() const {
    const bool goodIn = usable(d.in.status);
    const bool cascadeAccepted = acceptsCascade(d.casIn.status, s.statusOpts);
    // Copied before the early return, so that a bad IN shows in PV's status while PV keeps its
    // last value and its limits go unchecked.
    d.pv.status = d.in.status;
    d.bkcalOut.status = answerCascade(s.mode, cascadeAccepted && goodIn);
    d.rcasOut.status = NOT_INVITED;
    if (!goodIn)
        return;
    d.pv.value = filtered(d.pv.value, d.in.value, s.pvFtime, dt());
    checkLimits(s, d, d.pv.value, s.pvScale);
    d.rcasOut.status = answerRemote(s.mode, RCAS, acceptsCascade(d.rcasIn.status, s.statusOpts),
                                    cascadeAccepted, &d.bkcalOut.status);
}

bool Controller::tracksPv() const {
    switch (s.mode.actual) {
    case ROUT:
        return s.controlOpts & SP_TRACKS_PV_IN_ROUT;
    case MAN:
        return s.controlOpts & SP_TRACKS_PV_IN_MAN;
    case LO:
    case IMAN:
        return s.controlOpts & SP_TRACKS_PV_IN_LO;
    default:
        return false;
    }
}

void Controller::selectSetpoint(CascadeLimits limits) const {
    // Infinity is refused like NaN, so one bad cascade value cannot spoil SP.
    if (const float setpoint = setpointOfMode(*this, limits); std::isfinite(setpoint))
        d.sp.value = setpoint;
    d.bkcalOut.value = d.rcasOut.value = s.controlOpts & PV_FOR_BKCAL_OUT ? d.pv.value : d.sp.value;
}

Controller::Deviation Controller::deviation() const {
    ControlTerms& terms = d.terms;
    const float pv = s.pvScale.fraction(d.pv.value);
    // The previous PV is forgotten too, so the first derivative change is 0.
    if (entersAutomatic()) {
        terms.integral = terms.derivative = 0.0f;
        terms.pv.forget();
    }
    // On a scale of 0 to 100, SP 60 and PV 50 give an error of 0.1, or -0.1 when direct acting.
    // The change comes from PV alone, so a setpoint step does not kick the derivative. changeTo
    // also stores PV: call this once per execution.
    return {direction() * (s.pvScale.fraction(d.sp.value) - pv),
            -direction() * terms.pv.changeTo(pv)};
}

float Controller::differentiate(double change) const {
    constexpr double FILTER = 0.13; // of RATE
    const double rate = s.rate;
    // With rate 10, dt 1 and no earlier term, a change of -0.02 gives -0.2 / 2.3, about -0.087;
    // without further change it shrinks by 1.3 / 2.3 each time. A result that is not finite is
    // stored as 0, as it would otherwise feed back for good.
    const auto term =
        static_cast<float>(rate * (FILTER * d.terms.derivative + change) / (dt() + FILTER * rate));
    return d.terms.derivative = std::isfinite(term) ? term : 0.0f;
}

float Controller::integralStep(float error) const {
    // A reset of zero or infinity switches integration off.
    return s.reset != 0 && std::isfinite(s.reset) ? dt() * error / s.reset : 0.0f;
}

float Controller::integrate(float sum, float step, float low, float high) const {
    float integral = d.terms.integral;
    const float output = sum + integral + step;
    // With high 1, sum 0.7, integral 0.28 and step 0.05, the integral stops at 0.3 and the output
    // at 1. If sum alone is 1.2, the integral stays 0.28 and the answer is 1.48: this does not
    // clamp the output. A step back towards the range is added in full.
    if (output > high && step > 0)
        integral = sum > high ? std::max(integral, high - sum) : high - sum;
    else if (output < low && step < 0)
        integral = sum < low ? std::min(integral, low - sum) : low - sum;
    else
        integral += step;
    d.terms.integral = integral;
    return sum + integral;
}

void Controller::checkDeviationAlarms() const {
    // With an unusable IN, PV is an old value and proves no deviation.
    if (usable(d.in.status))
        checkDeviation(s, d, d.pv.value - d.sp.value, s.pvScale);
}

void Controller::propagateLimits(std::uint8_t ofOutput) const {
    if (!isAutomatic(s.mode.actual))
        return;
    // SP at its high limit and an output that sets the low one give both bits: no movement is
    // possible. Outside automatic modes the bits chosen with the setpoint stand.
    const auto limits = static_cast<std::uint8_t>((d.sp.status & LIMITS) | ofOutput);
    setLimits(d.bkcalOut.status, limits);
    setLimits(d.rcasOut.status, limits);
}

} // namespace blocks::control
