// The adaptive PID controller: a gain that follows a curve, a shaped error, a choice of structures
// with a sampling controller among them, limits of its own against windup, and an output that tells
// the mode.

#include "control/AnalogController.h"
#include <blocks/Types.h>
#include <blocks/names/Control.h>

#include <cmath>

namespace blocks {

namespace {

using namespace control;
using namespace names;

/// AD_GAIN_ACTION: the terms that the adaptive gain multiplies
enum Action : std::uint8_t { ON_NONE, ON_PID, ON_PI, ON_P, ON_I, ON_D };
/// AD_GAIN_IN_SEL: where the curve is read
enum Source : std::uint8_t { AT_SP, AT_PV, AT_ERROR, AT_OUT, AT_INPUT };
/// ERROR_TYPE
enum Shape : std::uint8_t { LINEAR, SQUARED_INTEGRAL, SQUARED, GAP };
/// PID_TYPE modulo 4. In the types from 4 on GAIN multiplies the proportional term only.
enum Structure : std::uint8_t { D_ON_PV, D_ON_ERROR, P_AND_D_ON_PV, SAMPLING, STRUCTURES };

/// An infinite point ends a curve.
using Curve = Points<20>;

struct ApidStatic : AnalogStatic {
    bits8 modeInd = 0;
    std::uint8_t adGainAction = ON_NONE;
    std::uint8_t adGainInSel = AT_SP;
    Curve curveX{};
    Curve curveY{};
    std::uint8_t errorType = LINEAR;
    befloat errorBand = 0.0f; ///< percent
    // Factor for the part of the error inside ERROR_BAND; 0 makes the band a dead zone.
    befloat gainBand = 0.0f;
    std::uint8_t pidType = D_ON_PV;
    befloat sampOn = 0.0f;
    befloat sampPer = 0.0f;
    // Infinite means no limit of its own: controlled then stops the integral at OUT_HI_LIM, and
    // likewise at OUT_LO_LIM for ARW_LOW.
    befloat arwUp = INFINITE;
    befloat arwLow = -INFINITE;
};

/// What the controller remembers beside the terms.
struct Adaptation {
    befloat samplingTime = 0.0f; ///< seconds
    // Kept beside the PV history in the terms, for the structure whose derivative acts on the
    // error.
    Previous error;
    befloat gain = 1.0f;   ///< the last one of the curve
    std::uint8_t held = 0; ///< AD_GAIN_IN is not usable
};

struct ApidDynamic : AnalogDynamic {
    DiscreteStatus modeOut = NO_DISCRETE_VALUE;
    FloatStatus adGainIn = NO_VALUE;
    Adaptation adaptation;
};

using ApidBlock = BlockOf<ApidStatic, ApidDynamic>;

// --- writes --------------------------------------------------------------------------------------

FBWriteResult writeOut(BlockWrite& write) {
    // The option that spares OUT its limits in MAN also widens what can be written, so that a
    // written value is not refused for limits that limitOutput would not apply.
    return writeOutput(write, ApidBlock{write.block}.s.controlOpts & NO_OUT_LIMITS_IN_MAN);
}

FBWriteResult writeBypass(BlockWrite& write) {
    const ModeBlock& mode = write.block.staticArea.mode;
    // With the feature, an automatic mode will do as long as the target has been reached. During a
    // fallback, such as AUTO with CAS as the target, the stricter rule below applies.
    const bool mayInAutomatic = (sRsPrmUsed.featureSel & FEATURE_BYPASS_IN_AUTO) &&
                                isAutomatic(mode.actual) && mode.actual == singleMode(mode.target);
    return mayInAutomatic ? switchBypass(write) : rules::whileSettledManOrOos<switchBypass>(write);
}

/// A gain that follows the error and a shaped error exclude each other.
FBWriteResult writeSource(BlockWrite& write) {
    ApidStatic& s = ApidBlock{write.block}.s;
    if (write.value<std::uint8_t>() == AT_ERROR) {
        if (s.errorType == GAP)
            return WRITE_BAD_INDEX;
        // The squared shapes give way to the new source without an error, while GAP makes the
        // write fail. AT_ERROR lies within the range tested below, so that test cannot refuse the
        // write after this change.
        s.errorType = LINEAR;
    }
    return rules::range<AT_SP, AT_INPUT>(write);
}
// The other half of the exclusion in writeSource: while the gain follows the error, only LINEAR
// can be written.
FBWriteResult writeShape(BlockWrite& write) {
    return ApidBlock{write.block}.s.adGainInSel == AT_ERROR ? rules::oneOf<LINEAR>(write)
                                                            : rules::range<LINEAR, GAP>(write);
}

FBWriteResult writePidType(BlockWrite& write) {
    const ApidBlock apid{write.block};
    const FBWriteResult result = rules::range<0, 2 * STRUCTURES - 1>(write);
    // The types 3 and 7 are sampling ones. The time stands still under the other structures, so an
    // old value would put the controller somewhere in the middle of a period.
    if (result == WRITE_DONE && apid.s.pidType % STRUCTURES == SAMPLING)
        apid.d.adaptation.samplingTime = 0.0f;
    return result;
}

// --- the adaptive gain ---------------------------------------------------------------------------

/// The finite points at the head of a curve.
std::span<const befloat> pointsOf(const Curve& curve) {
    return {curve.begin(),
            std::ranges::find_if_not(curve, [](float point) { return std::isfinite(point); })};
}

bool endsCleanly(const Curve& curve) {
    // A NaN behind the head fails here, and so does a finite point that follows an infinite one,
    // since neither is infinite.
    return std::all_of(curve.begin() + std::ssize(pointsOf(curve)), curve.end(),
                       [](float point) { return std::isinf(point); });
}

/// Whether X rises and has a Y for each point.
bool hasCurve(const ApidStatic& s) {
    const auto x = pointsOf(s.curveX);
    const auto falls = [](float one, float next) { return next <= one; };
    // Y may have more points than X, and the surplus is not used. Two equal X count as falling,
    // because curveAt would divide by their difference.
    return !x.empty() && pointsOf(s.curveY).size() >= x.size() && endsCleanly(s.curveX) &&
           endsCleanly(s.curveY) && std::ranges::adjacent_find(x, falls) == x.end();
}

/// Beyond its ends a curve keeps their values. One that is unusable is its last Y, or 1 without
/// any.
float curveAt(const ApidStatic& s, float at) {
    const auto x = pointsOf(s.curveX);
    const auto y = pointsOf(s.curveY);
    const std::size_t count = std::min(x.size(), y.size());
    if (count == 0)
        return 1.0f;
    // Written as a negation so that a NaN also ends here, with the last Y, and does not reach the
    // search.
    if (!hasCurve(s) || !(at < x.back()))
        return y[count - 1];
    const auto i =
        static_cast<std::size_t>(std::ranges::upper_bound(x, at, {}, &befloat::get) - x.begin());
    // The search gives the first X above the input. For X of 0, 50, 100 and Y of 1, 2, 4, an input
    // of 75 finds i = 2 and gives 4 + (75 - 100) * 2 / 50 = 3. Since the input is below the last
    // X, i stays inside the curve; 0 means that it lies before the first.
    return i == 0 ? y[0].get() : y[i] + (at - x[i]) * (y[i] - y[i - 1]) / (x[i] - x[i - 1]);
}

bool holdsGain(const ApidBlock& apid) {
    return apid.s.adGainInSel == AT_INPUT && !isUsable(apid.d.adGainIn.status, apid.s.statusOpts);
}

/// The factors of the three terms.
struct Gains {
    float p = 1.0f;
    float i = 1.0f;
    float d = 1.0f;
};

/// `proportional` is that term without its factor. When the gain moves again after it was held, the
/// bumpless offset makes up for its jump.
Gains adapt(const ApidBlock& apid, float proportional) {
    const Controller controller{apid};
    ApidDynamic& d = apid.d;
    Adaptation& kept = d.adaptation;
    const auto gains = [action = apid.s.adGainAction](float gain) {
        const bool all = action == ON_PID;
        return Gains{.p = all || action == ON_PI || action == ON_P ? gain : 1.0f,
                     .i = all || action == ON_PI || action == ON_I ? gain : 1.0f,
                     .d = all || action == ON_D ? gain : 1.0f};
    };
    if (apid.s.adGainAction == ON_NONE)
        return {};
    // The last gain goes on, and the mark makes the first execution with a usable input compensate
    // for the jump.
    if (holdsGain(apid)) {
        kept.held = 1;
        return gains(kept.gain);
    }
    // Stands in the order of Source, as AD_GAIN_IN_SEL is the index. The values are in their own
    // units and not fractions of span, so CURVE_X has to be given in the same units.
    const float sources[] = {d.sp.value, d.pv.value,
                             controller.direction() * (d.sp.value - d.pv.value), d.out.value,
                             d.adGainIn.value};
    const float gain = curveAt(apid.s, sources[apid.s.adGainInSel]);
    // From a held gain of 1 to 2 with a proportional term of 0.1, that term doubles to 0.2 and the
    // offset falls by 0.1. Where the gain leaves the proportional term alone, both factors are 1
    // and nothing is added.
    if (kept.held)
        d.terms.bumplessOffset += (gains(kept.gain).p - gains(gain).p) * proportional;
    kept.gain = gain;
    kept.held = 0;
    return gains(gain);
}

// --- the controller ------------------------------------------------------------------------------

struct ShapedError {
    float proportional;
    float integral;
};

ShapedError shaped(const ApidStatic& s, float error) {
    constexpr float LARGEST_WITH_GAP = 3.0f;
    // The sign survives the squaring: -0.2 becomes -0.04. The cap keeps an error beyond the span
    // from counting more than a whole one.
    const float squared = std::copysign(std::min(error * error, 1.0f), error);
    if (s.errorType == SQUARED_INTEGRAL)
        return {error, squared};
    if (s.errorType == SQUARED)
        return {squared, squared};
    if (s.errorType != GAP || s.errorBand == 0)
        return {error, error};
    const float band = s.errorBand / 100;
    const float size = std::abs(error);
    // Both branches meet at the edge of the band, so the shape has no jump. With a band of 0.1 and
    // a GAIN_BAND of 0.5, an error of 0.05 counts as 0.025 and one of 0.3 as 0.05 + 0.2 = 0.25.
    const float weighed = size < band ? size * s.gainBand : s.gainBand * band + size - band;
    const float gapped = std::copysign(std::min(weighed, LARGEST_WITH_GAP), error);
    return {gapped, gapped};
}

/// A sampling controller integrates for SAMP_ON seconds of every SAMP_PER, counted from when an
/// error appears.
bool samples(const ApidBlock& apid, float error) {
    const ApidStatic& s = apid.s;
    befloat& time = apid.d.adaptation.samplingTime;
    // An error of exactly zero puts the time back, so the next one that appears begins a new
    // period.
    time = error != 0 && time < s.sampPer ? time + apid.dt() : 0.0f;
    // Without a SAMP_ON, or with a period shorter than it, the controller integrates all the time.
    return s.sampOn == 0 || s.sampPer < s.sampOn || time <= s.sampOn;
}

/// The output of automatic control, as a fraction of OUT_SCALE.
float controlled(const ApidBlock& apid) {
    const Controller controller{apid};
    const ApidStatic& s = apid.s;
    Adaptation& kept = apid.d.adaptation;
    const int structure = s.pidType % STRUCTURES;
    // For the integral and the derivative only; the proportional term below uses GAIN in all
    // types.
    const float gain = s.pidType < STRUCTURES ? s.gain.get() : 1.0f;

    const auto [error, pvChange] = controller.deviation();
    if (controller.entersAutomatic()) {
        kept.samplingTime = 0.0f;
        kept.error.forget();
    }
    const float errorChange = kept.error.changeTo(error);
    const float change = structure == D_ON_ERROR ? errorChange : pvChange;

    const ShapedError shape = shaped(s, error);
    // With P on PV, a change of SP moves the output through the integral alone. The sign follows
    // from the error being SP minus PV, turned by the direction.
    const float proportional =
        s.gain * (structure == P_AND_D_ON_PV
                      ? -controller.direction() * s.pvScale.fraction(apid.d.pv.value)
                      : shape.proportional);
    // Has to come before withOffsets, which reads the offset that adapt may correct. In the other
    // order the sum would show the jump for one execution.
    const Gains gains = adapt(apid, proportional);
    const AnalogController pid{apid};
    float sum = pid.withOffsets(proportional * gains.p);
    if (structure != SAMPLING)
        sum += controller.differentiate(double{gain} * change) * gains.d;
    else if (!samples(apid, shape.proportional))
        return sum + apid.d.terms.integral;

    const auto limit = [&s](float own, float ofOutput) {
        // ARW_UP and ARW_LOW are in units of OUT, like the limits they replace, and the integral
        // works in fractions of OUT_SCALE.
        return s.outScale.fraction(std::isfinite(own) ? own : ofOutput);
    };
    return pid.integrate(sum, controller.integralStep(gain * shape.integral) * gains.i,
                         limit(s.arwLow, s.outLoLim), limit(s.arwUp, s.outHiLim));
}

float automaticOutput(const Block& block) {
    const ApidBlock apid{block};
    // putOut restores the terms and the feed-forward after a failed execution, but does not know
    // of this part, so it is saved and restored here.
    const Adaptation before = apid.d.adaptation;
    const bool bypasses = AnalogController{block}.bypasses();
    // The bypass passes SP on by its place in the span: 60 on a PV_SCALE of 0 to 200 gives 30 on
    // an OUT_SCALE of 0 to 100.
    const float out = apid.s.outScale.value(bypasses ? apid.s.pvScale.fraction(apid.d.sp.value)
                                                     : controlled(apid));
    if (!std::isfinite(out)) {
        apid.d.adaptation = before;
        apid.d.adaptation.error.forget();
    }
    return out;
}

// --- the block -----------------------------------------------------------------------------------

struct Apid : AnalogCore<Apid> {
    using Static = ApidStatic;
    using Dynamic = ApidDynamic;
    using Run = blocks::Run<Apid>;

    // The curves can be written in any mode and without a test of their points, so run examines
    // them at each execution that reads them.
    static constexpr Rows parameters{
        analogRows({.out = writeOut,
                    .pvScale = rules::scale<MAN>,
                    .outScale = rules::scale<MAN>,
                    .bypass = writeBypass,
                    .ffGain = rules::whileSettledManOrOos<rules::any>}),
        parameter<&Dynamic::modeOut>(MODE_OUT, rules::readOnly, VIEW_1 | VIEW_3).as(Role::Output),
        parameter<&Static::modeInd>(MODE_IND, rules::any, VIEW_4),
        parameter<&Static::adGainAction>(
            AD_GAIN_ACTION, rules::whileSettledManOrOos<rules::range<ON_NONE, ON_D>>, VIEW_4)
            .means<Action>(),
        parameter<&Static::adGainInSel>(AD_GAIN_IN_SEL, rules::whileSettledManOrOos<writeSource>,
                                        VIEW_4)
            .means<Source>(),
        parameter<&Dynamic::adGainIn>(AD_GAIN_IN, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&Static::curveX>(CURVE_X, rules::any),
        parameter<&Static::curveY>(CURVE_Y, rules::any),
        parameter<&Static::errorType>(ERROR_TYPE, rules::whileSettledManOrOos<writeShape>, VIEW_4)
            .means<Shape>(),
        parameter<&Static::errorBand>(ERROR_BAND, rules::upTo<300>, VIEW_2),
        parameter<&Static::gainBand>(GAIN_BAND, rules::upTo<10>, VIEW_2 | VIEW_4),
        parameter<&Static::pidType>(PID_TYPE, rules::whileSettledManOrOos<writePidType>, VIEW_4),
        parameter<&Static::sampOn>(SAMP_ON, rules::upTo<10800>, VIEW_2),
        parameter<&Static::sampPer>(SAMP_PER, rules::upTo<10800>, VIEW_2),
        parameter<&Static::bumplessType>(BUMPLESS_TYPE,
                                         rules::whileSettledManOrOos<rules::range<0, 3>>, VIEW_4)
            .means<Start>(),
        parameter<&Static::bias>(BIAS, rules::any, VIEW_2),
        parameter<&Static::arwUp>(ARW_UP, rules::any, VIEW_2),
        parameter<&Static::arwLow>(ARW_LOW, rules::any, VIEW_2),
        kEpidOpts,
    };

    static void makerDefaults(Run& run) {
        AnalogCore::makerDefaults(run);
        // Infinite points make an empty curve, for which curveAt gives a gain of 1. Left at zero,
        // the arrays would count as 20 finite points with an X that does not rise, and the gain
        // would be 0.
        run.s.curveX.fill(INFINITE);
        run.s.curveY.fill(INFINITE);
    }

    static void resumed(Run& run) {
        AnalogCore::resumed(run);
        // The error from before the pause must not reach the derivative as one sudden change.
        run.d.adaptation.error.forget();
    }

    // Takes over the status of OUT, so it has to run after the last change to that. The value is 1
    // when MODE_IND contains the actual mode.
    static void tellMode(Run& run) {
        run.d.modeOut = {static_cast<std::uint8_t>(run.d.out.status & WITHOUT_LIMITS),
                         (run.s.mode.actual & run.s.modeInd) != 0};
    }

    static void run(Run& run) {
        const AnalogController pid{run};
        const std::uint8_t actual = run.s.mode.actual;
        Dynamic& d = run.d;
        pid.selectSetpoint();
        if (actual != CAS && actual != RCAS)
            d.sp.status = GOOD_CASCADE;
        // Replaces the status that selectSetpoint has just given, so it cannot move before that
        // call.
        if (pid.sendsBadPv())
            d.bkcalOut.status = 0;
        pid.putOut(automaticOutput);

        // A bad curve is reported only while it decides the gain: not in manual modes, under
        // bypass, without an action or while the gain is held.
        const bool readsCurve = isAutomatic(actual) && !pid.bypasses() &&
                                run.s.adGainAction != ON_NONE && !holdsGain(run);
        if (readsCurve && !hasCurve(run.s))
            run.errors |= ERR_CONFIGURATION;
        // putOut begins the status of OUT anew, so the request for the fault state has to be set
        // after it. It also replaces the limit bits.
        if (pid.cascadeAsksForFaultState() || pid.optionsAskForFaultState())
            d.out.status = INITIATE_FAULT_STATE;
        tellMode(run);
    }

    static void outOfService(Run& run) {
        run.d.out.status = run.d.bkcalOut.status = BAD_OUT_OF_SERVICE;
        // The block does not pass through putOut here, so the mode is recorded by hand. The next
        // automatic mode then counts as a start, with a new bumpless offset.
        run.d.previousActual = OOS;
        tellMode(run);
    }
};

} // namespace

// LO and IMAN are missing from the modes because on a fieldbus they are states a block falls into
// and not targets; givenOutput still answers both.
constinit const BlockType kApidBlock = blockType<Apid>({
    .mnemonic = "APID",
    .purpose = "adaptive PID controller, with a gain that follows a curve",
    .ddItem = 0x000201FC,
    .profile = 0x0108,
    .profileRevision = 0x0201,
    .modes = OOS | MAN | AUTO | CAS | RCAS | ROUT,
    .alarmsDisabled = 0x007E,
    .keepsBlockAlarmState = true,
});

} // namespace blocks
