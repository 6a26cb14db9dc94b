// Arithmetic: a measurement, compensated or combined with up to three others by one of nine
// equations.
//
// PV is blended from two transmitters, IN_LO for the low range and IN for the high one. The
// equation's result gets a gain, a bias and limits. After Man, OUT returns to it within BAL_TIME.

#include <blocks/Balance.h>
#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

namespace blocks {

namespace {

using namespace names;

// Counting starts at 1 because 0 stands for no choice yet: arithType begins at 0, and mayRun()
// refuses that. The row of ARITH_TYPE accepts FLOW_LINEAR to LEVEL, so an equation added behind
// LEVEL needs that range widened.
enum Equation : std::uint8_t {
    FLOW_LINEAR = 1,
    FLOW_SQUARE_ROOT,
    FLOW_APPROXIMATE,
    HEAT_FLOW,
    MULTIPLY_DIVIDE,
    AVERAGE,
    SUM,
    POLYNOMIAL,
    LEVEL,
};

/// INPUT_OPTS. The code finds those of IN_2 and IN_3 by their distance.
enum InputOption : std::uint16_t {
    INPUT_USE_UNCERTAIN_IN = 1 << 0,
    INPUT_USE_UNCERTAIN_IN_LO = 1 << 1,
    // summed() shifts this bit and the next by two places for each further input: for IN_3, 1 << 2
    // becomes 1 << 6. The pairs must stay in this order and without gaps.
    INPUT_USE_UNCERTAIN_IN_1 = 1 << 2,
    INPUT_USE_BAD_IN_1 = 1 << 3,
    INPUT_USE_UNCERTAIN_IN_2 = 1 << 4,
    INPUT_USE_BAD_IN_2 = 1 << 5,
    INPUT_USE_UNCERTAIN_IN_3 = 1 << 6,
    INPUT_USE_BAD_IN_3 = 1 << 7,
};

constexpr std::size_t TERMS = 3;
using Terms = std::array<float, TERMS>;

struct ArthStatic : BlockStatic {
    Scale pvScale = PERCENT_SCALE;
    Scale outRange = PERCENT_SCALE;
    bits16 inputOpts = 0;
    befloat rangeHi = 0.0f;
    befloat rangeLo = 0.0f;
    // Added to the input before the gain is applied: an input of 10 with bias 2 and gain 3 gives a
    // term of 36.
    std::array<befloat, TERMS> termBias{};
    std::array<befloat, TERMS> termGain{};
    // These bound the factor that PV is multiplied by, not the product. While both are 0 the
    // factor is held at 0.
    befloat compHiLim = 0.0f;
    befloat compLoLim = 0.0f;
    std::uint8_t arithType = 0;
    befloat balTime = 0.0f;
    befloat bias = 0.0f;
    // Applies to the equation's result. While it is 0, a finite solution gives just the bias.
    befloat gain = 0.0f;
    befloat outHiLim = 100.0f;
    befloat outLoLim = 0.0f;
};

struct ArthDynamic : BlockDynamic {
    FloatStatus pv = NO_VALUE;
    FloatStatus out = NO_VALUE;
    // In Man the plain result, which OUT is to return to. In Auto it includes the balance and
    // equals OUT.
    FloatStatus preOut = NO_VALUE;
    FloatStatus in = NO_VALUE;
    FloatStatus inLo = NO_VALUE;
    std::array<FloatStatus, TERMS> terms = allOf<TERMS>(NO_VALUE);
    // Lives from run to run: started anew in each run outside Auto, used up in Auto.
    Balance balance;
};

using ArthBlock = BlockOf<ArthStatic, ArthDynamic>;

struct Arth {
    using Static = ArthStatic;
    using Dynamic = ArthDynamic;
    using Run = blocks::Run<Arth>;
    static constexpr bool quietOutOfService = true;

    static constexpr Rows parameters{
        parameter<&ArthDynamic::pv>(PV, rules::readOnly, VIEW_1 | VIEW_3),
        outputRow<&ArthDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&ArthDynamic::preOut>(PRE_OUT, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&ArthStatic::pvScale>(PV_SCALE, rules::scale<MAN>, VIEW_2),
        parameter<&ArthStatic::outRange>(OUT_RANGE, rules::scale<AUTO>, VIEW_2),
        kGrantDeny,
        parameter<&ArthStatic::inputOpts>(INPUT_OPTS, rules::any, VIEW_4).means<InputOption>(),
        inputRow<&ArthDynamic::in>(IN).in(VIEW_3),
        inputRow<&ArthDynamic::inLo>(IN_LO).in(VIEW_3),
        elements<&ArthDynamic::terms>({IN_1, IN_2, IN_3}, rules::input, VIEW_3, Role::Input),
        parameter<&ArthStatic::rangeHi>(RANGE_HI, rules::any, VIEW_4),
        parameter<&ArthStatic::rangeLo>(RANGE_LO, rules::any, VIEW_4),
        element<&ArthStatic::termBias, 0>(BIAS_IN_1, rules::any, VIEW_4),
        element<&ArthStatic::termGain, 0>(GAIN_IN_1, rules::any, VIEW_4),
        element<&ArthStatic::termBias, 1>(BIAS_IN_2, rules::any, VIEW_4),
        element<&ArthStatic::termGain, 1>(GAIN_IN_2, rules::any, VIEW_4),
        element<&ArthStatic::termBias, 2>(BIAS_IN_3, rules::any, VIEW_4),
        element<&ArthStatic::termGain, 2>(GAIN_IN_3, rules::any, VIEW_4),
        parameter<&ArthStatic::compHiLim>(COMP_HI_LIM, rules::any, VIEW_4),
        parameter<&ArthStatic::compLoLim>(COMP_LO_LIM, rules::any, VIEW_4),
        parameter<&ArthStatic::arithType>(ARITH_TYPE, rules::range<FLOW_LINEAR, LEVEL>, VIEW_4)
            .means<Equation>(),
        parameter<&ArthStatic::balTime>(BAL_TIME, rules::notNegative, VIEW_4),
        parameter<&ArthStatic::bias>(BIAS, rules::any, VIEW_4),
        parameter<&ArthStatic::gain>(GAIN, rules::any, VIEW_4),
        parameter<&ArthStatic::outHiLim>(OUT_HI_LIM, rules::any, VIEW_4),
        parameter<&ArthStatic::outLoLim>(OUT_LO_LIM, rules::any, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void makerDefaults(Run& run) { run.s.arithType = FLOW_LINEAR; }
    static bool mayRun(Run& run) { return run.s.arithType != 0; }
    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE;
        // Without this, a difference from an earlier Man phase would be added when the block next
        // runs in Auto.
        run.d.balance = {};
    }
    static void run(Run& run);
};

FloatStatus blended(const ArthBlock& arth) {
    const ArthStatic& s = arth.s;
    const FloatStatus high = arth.d.in, low = arth.d.inLo;
    const float top = s.rangeHi, bottom = s.rangeLo;
    // An infinite bound picks one transmitter whatever its status: plus infinity IN, minus
    // infinity IN_LO. Plus is tested first and wins if the bounds differ.
    if (top == INFINITE || bottom == INFINITE)
        return high;
    if (top == -INFINITE || bottom == -INFINITE)
        return low;
    // Without a second transmitter the first one measures alone, in its whole range.
    if (isAbsent(low.status) && !isMissed(arth, arth.type.indexOf(IN_LO), low.status))
        return high;
    // Statuses are ordered by quality, so one comparison sets the least quality that counts.
    const bool hasHigh = high.status >= (s.inputOpts & INPUT_USE_UNCERTAIN_IN ? UNCERTAIN : GOOD);
    const bool hasLow = low.status >= (s.inputOpts & INPUT_USE_UNCERTAIN_IN_LO ? UNCERTAIN : GOOD);
    // A transmitter that counts alone is used across the whole blending range, IN down to its
    // bottom and IN_LO up to its top.
    if (hasHigh && !hasLow && high.value >= bottom)
        return high;
    // At or below the bottom IN_LO is taken even if its status does not count.
    if ((hasLow && !hasHigh && low.value <= top) || high.value <= bottom)
        return low;
    if (high.value >= top)
        return high;
    // Here IN lies strictly between the bounds, so the divisor is above 0. With bounds of 20 and
    // 40, IN at 25 and IN_LO at 24, g is 0.25 and PV is 6.25 + 18 = 24.25, with the status of
    // IN_LO, which has the greater share.
    const float g = (high.value - bottom) / (top - bottom);
    return {g < 0.5f ? low.status : high.status, g * high.value + (1 - g) * low.value};
}

struct Limited {
    float value;
    std::uint8_t limits;
};

/// An infinite limit is none, whatever its sign.
Limited limited(float value, float low, float high) {
    // An infinite value is still cut to a finite limit. NaN passes through with no limit bits.
    if (!std::isinf(high) && value > high)
        return {high, HIGH_LIMITED};
    if (!std::isinf(low) && value < low)
        return {low, LOW_LIMITED};
    return {value, 0};
}

// Keeps the sign, so that -9 gives -3 and not NaN.
float signedRoot(float x) {
    return std::copysign(std::sqrt(std::abs(x)), x);
}

// A dividend of 0 gives minus infinity.
float infinityLike(float dividend) {
    return dividend > 0 ? INFINITE : -INFINITE;
}

/// Of all equations only a sum is wrong without a term whose source is out of service.
bool takesPart(const ArthBlock& arth, std::size_t term) {
    const std::uint8_t status = arth.d.terms[term].status;
    if (!isAbsent(status))
        return true;
    // Counts on from IN_1, so the rows of the three inputs must stay next to each other.
    const auto input = static_cast<std::uint16_t>(arth.type.indexOf(IN_1) + term);
    return arth.s.arithType == SUM && isMissed(arth, input, status);
}

/// PV and those terms whose inputs count.
float summed(const ArthBlock& arth, const Terms& terms) {
    const ArthStatic& s = arth.s;
    const ArthDynamic& d = arth.d;
    float sum = d.pv.value;
    // PV counts from the start, whatever its status, so the average never divides by 0.
    int count = 1;
    for (std::size_t i = 0; i < TERMS; ++i) {
        const std::uint8_t status = d.terms[i].status;
        // A good input needs no option. For an uncertain IN_2, i is 1 and the bit is 1 << 2 << 2 =
        // 1 << 4, INPUT_USE_UNCERTAIN_IN_2.
        const int option = (status >= UNCERTAIN ? INPUT_USE_UNCERTAIN_IN_1 : INPUT_USE_BAD_IN_1)
                           << 2 * i;
        if ((status >= GOOD || (s.inputOpts & option)) && takesPart(arth, i)) {
            sum += terms[i];
            ++count;
        }
    }
    // With PV 10 and two counted terms of 20 and 30, the average is 60 / 3 = 20.
    return s.arithType == AVERAGE ? sum / static_cast<float>(count) : sum;
}

float solved(const ArthBlock& arth) {
    const ArthStatic& s = arth.s;
    const ArthDynamic& d = arth.d;
    Terms terms;
    for (std::size_t i = 0; i < TERMS; ++i)
        terms[i] = (d.terms[i].value + s.termBias[i]) * s.termGain[i];
    const auto [t1, t2, t3] = terms;
    const float pv = d.pv.value;
    // With limits of 0.5 and 2, a factor of 3 and a PV of 10 give 20.
    const auto compensated = [&](float f) {
        return limited(f, s.compLoLim, s.compHiLim).value * pv;
    };
    switch (s.arithType) {
    case FLOW_LINEAR:
        // The infinity returned for a zero divisor goes round the compensation limits; only OUT's
        // limits can still cut it.
        return t2 == 0 ? infinityLike(t1 * pv) : compensated(t1 / t2);
    case FLOW_SQUARE_ROOT:
        return t2 == 0 || t3 == 0 ? infinityLike(t1 * pv) : compensated(signedRoot(t1 / t2 / t3));
    case FLOW_APPROXIMATE:
        // The square of t3 is never negative, so the sign comes from t1 and t2.
        return compensated(signedRoot(t1 * t2 * t3 * t3));
    case HEAT_FLOW:
        return compensated(t1 - t2);
    case MULTIPLY_DIVIDE:
        return t2 == 0 ? infinityLike((t1 + t3) * pv) : compensated(t1 / t2 + t3);
    case POLYNOMIAL:
        return t1 * t1 + pv + t2 * t2 * t2 + t3 * t3 * t3 * t3;
    case LEVEL:
        // A difference of 0 counts as positive here, unlike in infinityLike(), so that function
        // cannot take its place.
        if (pv - t2 == 0)
            return pv - t1 >= 0 ? INFINITE : -INFINITE;
        // With PV 50, t1 10 and t2 -30 this is 40 / 80 = 0.5.
        return (pv - t1) / (pv - t2);
    default:
        // AVERAGE and SUM come here. They alone ask the input options whether a term counts.
        return summed(arth, terms);
    }
}

/// PV's, or while that is good, the status of the first of the worst terms that take part.
std::uint8_t resultStatus(const ArthBlock& arth) {
    std::uint8_t status = arth.d.pv.status;
    if (status >= GOOD)
        for (std::size_t i = 0; i < TERMS; ++i)
            if (const std::uint8_t ofTerm = arth.d.terms[i].status;
                ofTerm < GOOD && ofTerm < (status & QUALITY) && takesPart(arth, i))
                status = ofTerm;
    return status;
}

void Arth::run(Run& run) {
    const ArthStatic& s = run.s;
    ArthDynamic& d = run.d;
    // Must come first, since solved() and resultStatus() read PV from the block.
    d.pv = blended(run);
    const float solution = solved(run);
    // An infinite solution skips gain and bias: a gain of 0 would make it NaN, and a negative one
    // would turn its sign.
    const auto [result, limits] = limited(
        std::isinf(solution) ? solution : solution * s.gain + s.bias, s.outLoLim, s.outHiLim);
    d.preOut = {std::isnan(result) ? std::uint8_t{BAD} : resultStatus(run), result};
    // Comes after the status is chosen, which would otherwise overwrite the limit bits.
    setLimits(d.preOut.status, limits);

    if (s.mode.actual != AUTO) {
        // Repeated in each run, so the balance always starts from the latest OUT and result. With
        // OUT at 60 and a result of 50, the first run in Auto still gives 60.
        d.balance.start(d.out.value, result, s.balTime);
        d.out.status = manualStatus();
        return;
    }
    // While the result is infinite the balance is neither added nor used up, and is still there
    // when a finite result returns.
    if (!std::isinf(result)) {
        d.preOut.value += d.balance.difference;
        // Only after the difference has been added, so that the first run in Auto has all of it
        // and OUT does not jump.
        d.balance.decay(run.dt());
    }
    d.out = d.preOut;
}

} // namespace

constinit const BlockType kSarthBlock = blockType<Arth>({
    .mnemonic = "SARTH",
    .purpose = "arithmetic: a measurement, compensated or combined with three others",
    .ddItem = 0x80020890,
    .profile = 0x0127,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
