// The advanced equations block: a logarithm, the exponential or the dew point of moist air, within
// limits. A result that is no finite number is a configuration error, and still goes out.

#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

/// EQ_TYPE
enum Equation : std::uint8_t { LN = 0, LOG10 = 1, EXP = 2, DEW_POINT = 3, SPECIAL = 255 };

struct AequStatic : BlockStatic {
    std::uint8_t eqType = LN;
    std::array<befloat, 6> ctVal{};
    std::array<std::uint8_t, 2> ctValD{};
    // No finite result is limited by these initial values.
    befloat outHiLim = INFINITE;
    befloat outLoLim = -INFINITE;
};

struct AequDynamic : BlockDynamic {
    // The logarithms and the exponential read only the first. The dew point takes the temperature
    // from the first and the humidity from the second.
    std::array<FloatStatus, 4> in = allOf<4>(NO_VALUE);
    std::array<DiscreteStatus, 2> inD = allOf<2>(NO_DISCRETE_VALUE);
    FloatStatus out = NO_VALUE;
    DiscreteStatus outD1 = NO_DISCRETE_VALUE;
    // Of the equations only DEW_POINT writes these two: the saturation pressure and the vapour's
    // partial pressure. OUT's limits do not apply to them.
    FloatStatus out1 = NO_VALUE;
    FloatStatus out2 = NO_VALUE;
};

/// Of water vapour over liquid water, in psia.
float saturationPressure(float fahrenheit) {
    // Below absolute zero this is negative and its logarithm is NaN, which passes through both
    // pressures to OUT and ends as a configuration error.
    const double t = fahrenheit + 459.67f; // Rankine
    const auto a = static_cast<float>(6.545967 * std::log(t));
    // The natural logarithm of the pressure. At 212 °F, t is 671.67 and this comes to about 2.69,
    // so the result is about 14.7 psia. The intermediate steps are rounded to float, and leaving
    // that out would shift the last digits.
    const auto logarithm = static_cast<float>(a - 10440.4 / t - 11.29464 - 0.02702235 * t +
                                              1.289036e-05 * t * t - 2.478068e-09 * t * t * t);
    return static_cast<float>(std::exp(double{logarithm}));
}

/// In degrees Fahrenheit, from the partial pressure of the vapour in psia.
float dewPoint(double pressure) {
    // At 1 psia alpha is 0 and b is 1.2063, which gives about 101.7 °F. A pressure of 0 makes
    // alpha infinite; its powers then cancel to NaN, so a humidity of 0 has no dew point.
    const double alpha = static_cast<float>(std::log(pressure));
    const auto b = static_cast<float>(1.2063 * std::pow(pressure, double{0.1984f}));
    return static_cast<float>(33.193 * alpha + 100.45 + 2.319 * alpha * alpha +
                              0.17074 * alpha * alpha * alpha + b);
}

/// From a temperature and a relative humidity in percent; both pressures go out too.
FloatStatus moistAir(AequDynamic& d) {
    const FloatStatus& temperature = d.in[0];
    const FloatStatus& humidity = d.in[1];
    const bool good = isUsable(temperature.status) && isUsable(humidity.status);
    // While both inputs are usable the temperature's status goes on alone; otherwise the lower of
    // the two does.
    const std::uint8_t status =
        good ? temperature.status : std::min(temperature.status, humidity.status);
    // Depends on the temperature only, and so carries its status. It must be set first, as the
    // next step reads it back.
    d.out1 = {temperature.status, saturationPressure(temperature.value)};
    // At 50 percent humidity a saturation pressure of 14.7 gives 7.35 psia.
    d.out2 = {status, static_cast<float>(d.out1.value * humidity.value / 100.0)};
    return {status, dewPoint(d.out2.value)};
}

// The inputs are not written; d is changeable because moistAir() also fills OUT_1 and OUT_2.
FloatStatus evaluate(std::uint8_t equation, AequDynamic& d) {
    if (equation == DEW_POINT)
        return moistAir(d);
    const double x = d.in[0].value;
    // Every type that is not named here ends as the exponential, so run() has to sort out SPECIAL
    // beforehand. The logarithm of 0 is minus infinity, that of a negative number NaN.
    return {d.in[0].status, static_cast<float>(equation == LN      ? std::log(x)
                                               : equation == LOG10 ? std::log10(x)
                                                                   : std::exp(x))};
}

struct Aequ {
    using Static = AequStatic;
    using Dynamic = AequDynamic;
    using Run = blocks::Run<Aequ>;

    static constexpr int VALUES = VIEW_1 | VIEW_3;
    static constexpr Rows parameters{
        parameter<&Static::eqType>(
            EQ_TYPE, rules::whileTargetOos<rules::oneOf<LN, LOG10, EXP, DEW_POINT, SPECIAL>>,
            VIEW_2)
            .means<Equation>(),
        elements<&Dynamic::in>({IN_1, IN_2, IN_3, IN_4},
                               rules::noSuchElement<WRITE_READ_ONLY, rules::input>, VALUES,
                               Role::Input),
        elements<&Dynamic::inD>({IN_D1, IN_D2}, rules::noSuchElement<WRITE_DONE, rules::input>,
                                VALUES, Role::Input),
        parameter<&Dynamic::out>(OUT, rules::floatValue<MAN>, VALUES).as(Role::Output),
        parameter<&Dynamic::outD1>(
            OUT_D1, rules::whileManOrOos<rules::noSuchElement<WRITE_READ_ONLY, rules::any>>, VALUES)
            .as(Role::Output),
        parameter<&Dynamic::out1>(OUT_1, rules::floatValue<MAN>, VALUES).as(Role::Output),
        parameter<&Dynamic::out2>(OUT_2, rules::floatValue<MAN>, VALUES).as(Role::Output),
        elements<&Static::ctVal>({CT_VAL_1, CT_VAL_2, CT_VAL_3, CT_VAL_4, CT_VAL_5, CT_VAL_6},
                                 rules::any, VIEW_4),
        elements<&Static::ctValD>({CT_VAL_D1, CT_VAL_D2}, rules::range<0, 16>, VIEW_4),
        parameter<&Static::outHiLim>(OUT_HI_LIM, rules::any, VIEW_2),
        parameter<&Static::outLoLim>(OUT_LO_LIM, rules::any, VIEW_2),
        kBlockAlarm,
    };

    static void run(Run& run) {
        const Static& s = run.s;
        FloatStatus& out = run.d.out;
        if (s.mode.actual != AUTO)
            return markOutputs(run, manualStatus());
        if (s.eqType == SPECIAL) { // has no equation
            // OUT's value stays as it was.
            out.status = BAD_CONFIGURATION_ERROR;
            run.errors |= ERR_CONFIGURATION;
            return;
        }
        out = evaluate(s.eqType, run.d);
        // NaN compares false with both limits and passes unchanged. Should the limits be crossed,
        // the low one wins.
        if (const bool low = out.value < s.outLoLim; low || out.value > s.outHiLim) {
            out.value = low ? s.outLoLim : s.outHiLim;
            setLimits(out.status, low ? LOW_LIMITED : HIGH_LIMITED);
        }
        // Looks at the limited value. For ln 0 with a low limit of -10, OUT is -10 and low
        // limited, without an error; only with an infinite low limit does the error arise.
        if (!std::isfinite(out.value))
            run.errors |= ERR_CONFIGURATION;
    }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
};

} // namespace

constinit const BlockType kAequBlock = blockType<Aequ>({
    .mnemonic = "AEQU",
    .purpose = "a logarithm, the exponential or the dew point",
    .ddItem = 0x00020401,
    .profile = 0x8034,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
