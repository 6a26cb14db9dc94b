/*
 * Turns the inputs and the actual mode of a controller into its analog output, and keeps that
 * output from jumping when bypass or feed-forward change. An execution fills the input of the mode
 * calculation, lets tracking faults move the target, selects the setpoint and ends in putOut,
 * which asks a callback in the automatic modes and givenOutput in the others. withOffsets and
 * integrate are building blocks for such a callback. The steps share the block's dynamic data,
 * above all previousActual, the bumpless offset and OUT, so their order matters. Writes to OUT and
 * BYPASS adjust the same data between executions.
 */
#include "control/AnalogController.h"

#include <cmath>

namespace blocks::control {

namespace {

// Zero while TRACK_ENABLE is off, so callers can test single option bits without asking for the
// switch themselves.
std::uint16_t trackingOptions(const AnalogController& pid) {
    return pid.s.controlOpts & TRACK_ENABLE ? std::uint16_t{pid.s.epidOpts} : std::uint16_t{0};
}

bool isBad(const AnalogController& pid, std::uint8_t status) {
    return !isUsable(status, pid.s.statusOpts);
}

/// Whether one of the tracking inputs is bad and has its option.
bool trackingFails(const AnalogController& pid, std::uint16_t ofTrkInD, std::uint16_t ofTrkVal) {
    const std::uint16_t options = trackingOptions(pid);
    return ((options & ofTrkInD) && isBad(pid, pid.d.trkInD.status)) ||
           ((options & ofTrkVal) && isBad(pid, pid.d.trkVal.status));
}

/// The output in the modes that are not automatic.
float givenOutput(const AnalogController& pid) {
    const AnalogStatic& s = pid.s;
    AnalogDynamic& d = pid.d;
    switch (s.mode.actual) {
    case ROUT:
        return d.routIn.value;
    case LO: {
        const bool lastUsable =
            (d.trkVal.status & WITHOUT_LIMITS) == BAD_NO_COMMUNICATION_LAST_USABLE;
        // TRK_VAL is carried over as a fraction of span: 25 on a TRK_SCALE of 0 to 50 is 0.5,
        // which gives 100 on an OUT_SCALE of 0 to 200. Without a usable value OUT stays where it
        // is.
        return lastUsable || (d.trkVal.status & QUALITY) != 0
                   ? s.outScale.value(s.trkScale.fraction(d.trkVal.value))
                   : d.out.value.get();
    }
    case IMAN:
        if ((d.bkcalIn.status & WITHOUT_LIMITS) == INITIALIZATION_REQUEST)
            d.out.status = INITIALIZATION_ACKNOWLEDGE;
        return d.bkcalIn.value;
    default:
        return d.out.value;
    }
}

float limitOutput(const AnalogController& pid, float out) {
    const AnalogStatic& s = pid.s;
    std::uint8_t& status = pid.d.out.status;
    // putOut has reset the status before, so leaving here reports no limit even if OUT lies beyond
    // one.
    if ((s.controlOpts & NO_OUT_LIMITS_IN_MAN) && (s.mode.target & MAN) && s.mode.actual == MAN)
        return out;
    if (s.mode.actual == LO) {
        status |= CONSTANT;
    } else if (out <= s.outLoLim) {
        // With both limits at 50, an output of 30 is raised to 50 and LOW_LIMITED, while exactly
        // 50 touches both limits and becomes CONSTANT.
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

} // namespace

FBWriteResult writeOutput(BlockWrite& write, bool unlimited) {
    const AnalogStatic& s = AnalogController{write.block}.s;
    const auto result = unlimited ? rules::outputWithin<&AnalogStatic::outScale>(write)
                                  : rules::valueRecord(write, MAN, s.outLoLim, s.outHiLim);
    if (result == WRITE_DONE) // the mode may change before the next execution
        AnalogController{write.block}.trackBypassed();
    return result;
}

FBWriteResult switchBypass(BlockWrite& write) {
    const AnalogController pid{write.block};
    const auto value = write.value<std::uint8_t>();
    if (value != BYPASS_OFF && value != BYPASS_ON)
        return WRITE_OUT_OF_RANGE;
    if (value == BYPASS_ON && !(pid.s.controlOpts & BYPASS_ENABLE))
        return WRITE_BAD_INDEX;
    // The first choice, made while BYPASS is still 0, is only stored: mayRun keeps the block from
    // running until then.
    if (pid.s.bypass != 0 && value != pid.s.bypass) {
        // Switched off, control begins with SP at PV, so without an error.
        if (value == BYPASS_ON)
            pid.continueWithBypass();
        else if (isNumber(pid.d.pv.value))
            pid.d.sp.value = pid.d.pv.value;
        pid.d.ramp.start(pid.d.sp.value);
        // AFTER_BYPASS does not count as automatic, so withOffsets computes a new offset at the
        // next execution instead of using the one from before the bypass.
        if (value == BYPASS_OFF && isAutomatic(pid.d.previousActual))
            pid.d.previousActual = AFTER_BYPASS;
        // A cascade has to begin anew, from that setpoint.
        if (pid.s.mode.actual != OOS)
            pid.d.bkcalOut.status = pid.d.rcasOut.status = NOT_INVITED;
        if (pid.s.mode.actual & (CAS | RCAS))
            pid.s.mode.actual = AUTO;
    }
    pid.s.bypass = value;
    return WRITE_DONE;
}

void AnalogController::continueWithBypass() const {
    // With OUT at 30 of 0 to 100 and a PV_SCALE of 0 to 200, SP becomes 60, which the bypass turns
    // into 30 again.
    const float setpoint = s.pvScale.value(s.outScale.fraction(d.out.value));
    if (isNumber(setpoint))
        d.sp.value = setpoint;
}

void AnalogController::trackBypassed() const {
    if (!bypasses())
        return;
    if (Controller{*this}.tracksPv())
        continueWithBypass();
    d.bkcalOut.value = d.rcasOut.value = d.sp.value;
}

void AnalogController::takeTrackingSwitch() const {
    const auto [status, value] = d.trkInD;
    // An input that is not connected is no failing source; its value counts as it stands.
    const bool sourceFails = isBad(*this, status) && (status & WITHOUT_LIMITS) != BAD_NOT_CONNECTED;
    const bool hasOption = trackingOptions(*this) &
                           (IFS_IF_BAD_TRK_IN_D | IN_STATUS_FROM_TRK_IN_D | MAN_IF_BAD_TRK_IN_D);
    // Off is taken over in any case. Only an on from a failing source is passed over, and
    // modeInput keeps the earlier switch.
    if (!sourceFails || hasOption || value == 0)
        d.modeInput.trkInD = d.trkInD;
}

void AnalogController::fillModeInput() const {
    Controller{*this}.fillModeInput();
    ModeCalcInput& input = d.modeInput;
    input.routIn = cascadeStatus(d.routIn.status, d.routOut.status);
    const std::uint16_t options = trackingOptions(*this);
    // The quality stands in the highest bits of a status, so the smaller one is the worse one.
    if (options & IN_STATUS_FROM_TRK_IN_D)
        input.in = std::min(input.in, d.trkInD.status);
    if (options & IN_STATUS_FROM_TRK_VAL)
        input.in = std::min(input.in, d.trkVal.status);
    input.bkcalIn = d.bkcalIn.status;
    input.trkVal = d.trkVal.status;
    input.bypass = s.bypass;
}

void AnalogController::trackTarget() const {
    const std::uint8_t actual = s.mode.actual;
    if (actual == OOS || actual == IMAN)
        return;
    if (trackingFails(*this, MAN_IF_BAD_TRK_IN_D, MAN_IF_BAD_TRK_VAL) ||
        ((trackingOptions(*this) & MAN_IF_LO) && actual == LO))
        s.mode.target = MAN;
}

void AnalogController::selectSetpoint() const {
    const Controller controller{*this};
    controller.takeInputs();
    d.routOut.status =
        answerRemote(s.mode, ROUT, acceptsCascade(d.routIn.status, s.statusOpts),
                     acceptsCascade(d.casIn.status, s.statusOpts), &d.bkcalOut.status);
    controller.selectSetpoint(Controller::CascadeLimits::Kept);
    // These answers replace the one from answerRemote and so have to come after it.
    if (s.mode.actual == ROUT)
        d.routOut.status = GOOD_CASCADE;
    else if (s.mode.actual & (LO | IMAN))
        d.routOut.status = d.rcasOut.status;
}

float AnalogController::withOffsets(float proportional) const {
    befloat& offset = d.terms.bumplessOffset;
    FeedForward& kept = d.feedForward;
    const float bias = s.outScale.fraction(s.bias);
    const float feedForward = s.ffScale.fraction(d.ffVal.value) * s.ffGain;
    if (!isAutomatic(d.previousActual)) {
        const std::uint8_t start =
            d.previousActual == AFTER_BYPASS ? std::uint8_t{FROM_OUT} : s.bumplessType;
        const bool fromOut = start == FROM_OUT || start == FROM_OUT_WITH_STEP;
        const bool steps = start == FROM_OUT_WITH_STEP || start == FROM_BIAS_WITH_STEP;
        kept.term = std::isfinite(feedForward) ? feedForward : 0.0f;
        // With OUT at 0.4, bias 0.1, proportional 0.05 and no feed-forward, FROM_OUT gives an
        // offset of 0.25 and a sum of 0.4; with a step it is 0.3 and 0.45. FROM_BIAS gives -0.05
        // and 0.1. The feed-forward is subtracted each time, so it adds nothing at the start.
        offset = (fromOut ? s.outScale.fraction(d.out.value) - bias : 0.0f) -
                 (steps ? 0.0f : proportional) - kept.term;
    }
    if (isBad(*this, d.ffVal.status) || !std::isfinite(feedForward)) {
        kept.held = 1;
    } else {
        // If the term was held at 0.2 and now comes back as 0.3, the offset falls by 0.1 and the
        // sum stays the same.
        if (kept.held)
            offset += kept.term - feedForward;
        kept = {feedForward, 0};
    }
    return proportional + bias + kept.term + offset;
}

float AnalogController::integrate(float sum, float step, float low, float high) const {
    constexpr float NEAR = 0.01f; // of the span: BKCAL_IN may be late, and OUT is never quite still
    const float out = d.out.value;
    const float ahead = s.outScale.fraction(out) - s.outScale.fraction(d.bkcalIn.value);
    const std::uint8_t limits = d.bkcalIn.status & LIMITS;
    // With BKCAL_IN high limited at 50 of 0 to 100, a rising step is dropped when OUT is at 60,
    // but counts at 30, where OUT is still on its way.
    const bool isStopped = (limits == HIGH_LIMITED && step > 0 && ahead >= -NEAR) ||
                           (limits == LOW_LIMITED && step < 0 && ahead <= NEAR);
    const bool isInside = out > s.outLoLim && out < s.outHiLim;
    return Controller{*this}.integrate(sum, isStopped && isInside ? 0.0f : step, low, high);
}

void AnalogController::putOut(float (*control)(const Block& block)) const {
    const ControlTerms terms = d.terms;
    const FeedForward feedForward = d.feedForward;
    d.out.status = GOOD_CASCADE;
    float wanted = isAutomatic(s.mode.actual) ? control(*this) : givenOutput(*this);
    if (std::isfinite(wanted)) {
        // Recorded only after a usable result. Until then withOffsets still sees the earlier mode,
        // and a start that failed is made again in full.
        d.previousActual = s.mode.actual;
    } else {
        wanted = d.out.value;
        d.terms = terms;
        // The last PV belongs to the execution that failed, so no change may be computed from it.
        d.terms.pv.forget();
        d.feedForward = feedForward;
    }
    Controller{*this}.checkDeviationAlarms();
    // limitOutput adds limit bits to the status that was set above, which may be an
    // acknowledgement from givenOutput, so it has to run after both.
    d.routOut.value = d.out.value = limitOutput(*this, wanted);
    trackBypassed();
}

bool AnalogController::cascadeAsksForFaultState() const {
    return s.mode.target == (CAS | AUTO) && asksForFaultState(d.casIn.status);
}

bool AnalogController::optionsAskForFaultState() const {
    return ((s.statusOpts & IFS_IF_BAD_CAS_IN) && s.mode.target == (CAS | AUTO) &&
            isBad(*this, d.casIn.status)) ||
           ((s.statusOpts & IFS_IF_BAD_IN) && isBad(*this, d.in.status)) ||
           trackingFails(*this, IFS_IF_BAD_TRK_IN_D, IFS_IF_BAD_TRK_VAL);
}

} // namespace blocks::control
