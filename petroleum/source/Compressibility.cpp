// The procedures round their inputs to the steps of the printed tables, and their terms on the way.

#include "Compressibility.h"

#include "Decimals.h"
#include "Range.h"

#include <algorithm>

namespace petroleum {
namespace {

// The forms of the procedures.
constexpr bool METRIC = true, CUSTOMARY = false;

constexpr Range kGravities{0.0f, 90.0f};
constexpr Range kDensities{638.0f, 1074.0f};

/// The temperature in the unit of the procedure's form.
float temperatureOf(const SLiqCompress& liquid, const SLiqSettings& settings) {
    return temperatureIn(liquid.metric ? CELSIUS : FAHRENHEIT, liquid.temperature,
                         settings.temperatureUnit);
}

/// What the form's compressibility is reckoned per.
Unit pressureUnitOf(const SLiqCompress& liquid) {
    return liquid.metric ? KILOPASCAL : PSI;
}

float toEvenDensity(float density) {
    return static_cast<float>(rounded(density, 0.5));
}

float ConvertKG_M3_15_TO_SG_60(float density) {
    if (!(density > 0))
        return 0;
    const double x = density / 1000.0;
    return static_cast<float>((1.24446244 * x - 0.03689636 - 0.63291568 * x * x +
                               0.73861488 * x * x * x - 0.32478413 * x * x * x * x) /
                              0.999012);
}

/// F = exp(a + b t + c / rho² + d t / rho²) / divisor, with b, c and d in 1e-5.
struct Exponential {
    Range<float> temperatures;
    double stepsPerDegree;
    double a, b, c, d, divisor;
};

constexpr Exponential kPerPsi{{-20, 200}, 2, -1.9947, 13.427, 79392, 232.6, 1e5};
constexpr Exponential kPerKilopascal{{-30, 90}, 4, -1.6208, 21.592, 87096, 420.92, 1e6};

/// `density` is in kg/m³ or °API, and within the form's limits.
std::optional<float> CalcCompFactor_API_11_2_1(bool metric, float density, float temperature) {
    const Exponential& form = metric ? kPerKilopascal : kPerPsi;
    if (!form.temperatures.has(temperature))
        return std::nullopt;
    const double t = roundedOutward(temperature, form.stepsPerDegree);
    const auto rho = static_cast<float>(
        metric ? toEvenDensity(density) * 0.001
               : rounded(141.36 / (roundedOutward(density, 2) + 131.5), 1e5)); // g/cm³
    const auto square = static_cast<float>(rounded(rho * rho, 1e5));
    const double terms = roundedOutward(form.b * t, 1) + rounded(form.c / square, 1) +
                         roundedOutward(form.d * t / square, 1);
    return static_cast<float>(rounded(std::exp(form.a + terms * 1e-5), 1e3) / form.divisor);
}

/// The inputs of 11.2.2, which is written in customary units.
struct LightLiquid {
    double g;  ///< relative density
    double tr; ///< degrees Rankine
};

std::optional<LightLiquid> fromMetric(float density, float temperature) {
    const float even = toEvenDensity(density);
    const double t = roundedOutward(temperature, 4);
    if (!Range{350.0f, 637.0f}.has(even) || !Range{-46.0, 60.0}.has(t))
        return std::nullopt;
    return LightLiquid{rounded(ConvertKG_M3_15_TO_SG_60(even), 1e3), rounded(t * 1.8 + 491.7, 1e2)};
}

std::optional<LightLiquid> fromCustomary(float relativeDensity, float temperature) {
    const double g = rounded(relativeDensity, 1e3);
    const double t = roundedOutward(temperature, 2);
    if (!Range{0.35, 0.637}.has(g) || !Range{-50.0, 140.0}.has(t))
        return std::nullopt;
    return LightLiquid{g, t + 459.7};
}

/// `density` is in kg/m³ or relative; `excess` is the pressure above the vapour pressure.
std::optional<float> CalcCompFactor_API_11_2_2(bool metric, float density, float temperature,
                                               float excess) {
    constexpr double KILOPASCAL_PER_PSI = 6.894757;
    const auto liquid = (metric ? fromMetric : fromCustomary)(density, temperature);
    if (!liquid)
        return std::nullopt;
    const auto [g, tr] = *liquid;
    const double g2 = g * g, g4 = g2 * g2, g6 = g4 * g2, tr2 = tr * tr, tr3 = tr2 * tr;
    const double critical = 621.418 - 822.686 * g + 1737.86 * g2;
    if (tr > 0.96 * critical)
        return std::nullopt;

    const double a = -2.1465891e-6 * tr2 + 1.577439e-5 * tr2 * g2 - 1.0502139e-5 * tr2 * g4 +
                     2.8324481e-7 * tr3 * g6 - 0.95495939 + 7.2900662e-8 * tr3 * g2 -
                     2.7769343e-7 * tr3 * g4 + 0.03645838 * tr * g2 - 0.05110158 * tr * g +
                     0.00795529 * tr + 9.1311491 * g;
    const double b =
        -6.0357667e-10 * tr2 + 2.2112678e-6 * tr * g2 + 0.00088384 * g - 0.00204016 * g2;
    const double atVapourPressure = rounded((metric ? a * KILOPASCAL_PER_PSI : a) * 1e5, 1);
    const double slope = rounded(b * 1e8, 1) / 1000;
    return static_cast<float>(rounded(1 / (atVapourPressure + slope * excess), metric ? 1e9 : 1e8));
}

std::optional<float> CalcCompFactorLightHydro(const SLiqCompress& liquid,
                                              const SLiqSettings& settings) {
    const Unit unit = pressureUnitOf(liquid);
    const float excess = pressureIn(unit, liquid.pressure, settings.pressureUnit) -
                         pressureIn(unit, liquid.vapourPressure, settings.pressureUnit);
    if (!Range{0.0f, 2200.0f}.has(pressureIn(PSI, excess, unit)))
        return std::nullopt;

    const float temperature = temperatureOf(liquid, settings);
    if (liquid.metric) {
        if (kDensities.has(toEvenDensity(liquid.density)))
            return CalcCompFactor_API_11_2_1(METRIC, liquid.density, temperature);
        return CalcCompFactor_API_11_2_2(METRIC, liquid.density, temperature, excess);
    }
    const float gravity = densityIn(DEGREES_API, liquid.density, settings.densityUnit);
    if (kGravities.has(gravity))
        return CalcCompFactor_API_11_2_1(CUSTOMARY, gravity, temperature);
    const float relative = densityIn(RELATIVE_DENSITY, liquid.density, settings.densityUnit);
    return CalcCompFactor_API_11_2_2(CUSTOMARY, relative, temperature, excess);
}

std::optional<float> ofOil(const SLiqCompress& liquid, const SLiqSettings& settings) {
    const float density = liquid.metric
                              ? liquid.density
                              : densityIn(DEGREES_API, liquid.density, settings.densityUnit);
    if (!(liquid.metric ? kDensities : kGravities).has(density))
        return std::nullopt;
    return CalcCompFactor_API_11_2_1(liquid.metric, density, temperatureOf(liquid, settings));
}

/// Per unit of the settings' pressure.
std::optional<float> CalcCompFactor(const SLiqCompress& liquid, const SLiqSettings& settings) {
    const auto perUnit = [&](float f, Unit per) {
        return f / pressureIn(settings.pressureUnit, 1, per);
    };
    if (settings.product == Product::Water)
        return settings.pressureUnit == PSI ? 3.2e-6f : perUnit(4.64e-7f, KILOPASCAL);
    const auto f = (isLight(settings.product) ? CalcCompFactorLightHydro : ofOil)(liquid, settings);
    return f ? std::optional(perUnit(*f, pressureUnitOf(liquid))) : std::nullopt;
}

/// ln Pe = A + B G + (c0 + c1 G) / (T + 443), in psi and °F.
struct VapourCurve {
    double c0, c1, a, b;
};

VapourCurve vapourCurveOf(float g) {
    if (g <= 0.510f)
        return {12038.0, -31296.5, -6.4747, 37.083};
    if (g < 0.560f)
        return {1378.8, -10396.1, 11.5454, 1.749};
    if (g <= 0.585f)
        return {3721.5, -14579.5, 6.4827, 10.79};
    if (g < 0.625f)
        return {6514.5, -19353.9, 6.5412, 10.69};
    return {-6765.6, 1894.3, 20.8537, -12.21};
}

} // namespace

std::optional<PressureFactors> CalcCPL(const SLiqCompress& liquid, const SLiqSettings& settings) {
    const auto f = CalcCompFactor(liquid, settings);
    if (!f)
        return std::nullopt;
    const float shrinkage = (liquid.pressure - liquid.vapourPressure) * *f;
    if (!(std::abs(shrinkage) < 1))
        return std::nullopt;
    return PressureFactors{static_cast<float>(1 / (1.0 - shrinkage)), *f};
}

std::optional<float> CalculateEqVaporPressure(const SLiqCompress& liquid,
                                              const SLiqSettings& settings) {
    const double t = temperatureIn(FAHRENHEIT, liquid.temperature, settings.temperatureUnit);
    const float g = liquid.metric
                        ? static_cast<float>(rounded(ConvertKG_M3_15_TO_SG_60(liquid.density), 1e3))
                        : densityIn(RELATIVE_DENSITY, liquid.density, settings.densityUnit);
    if (!Range{-50.0, 140.0}.has(t) || !(g > 0.49f && g < 0.676f))
        return std::nullopt;

    const VapourCurve curve = vapourCurveOf(g);
    const double slope = curve.c0 + curve.c1 * g;
    double psi;
    if (settings.vapourPressureAt100F != 0) {
        psi = pressureIn(PSI, settings.vapourPressureAt100F, settings.pressureUnit) *
              std::exp(slope * (100 - t) / ((t + 443) * 543));
    } else {
        const double terms = std::trunc(slope / (t + 443) * 1e5) + std::trunc(curve.b * g * 1e5);
        psi = std::exp(std::trunc((terms + 5) / 10) / 1e4 + curve.a);
    }
    return pressureIn(settings.pressureUnit, static_cast<float>(std::max(psi, 0.0)), PSI);
}

} // namespace petroleum
