// A liquid is placed between two reference fluids by its relative density. Each fluid's saturated
// density follows from its reduced temperature, and the liquid's is interpolated between the two at
// the same reduced temperature. Everything is computed in double precision.

#include "LightHydrocarbons.h"

#include "Decimals.h"
#include "Range.h"

#include <algorithm>
#include <iterator>
#include <optional>

namespace petroleum {
namespace {

struct Fluid {
    double relativeDensity;     ///< 60/60 °F
    double criticalTemperature; ///< K
    double criticalDensity;
    double k1, k2, k3, k4;
    double dP60; ///< its saturated density at 60 °F
    double dh2;  ///< scales the next fluid's density to this one's
};

// clang-format off
constexpr Fluid ksReferenceFluids[] = {
    {0.325022, 298.11, 6.25,  2.54616855327, -0.058244177754,  0.803398090807, -0.745720314137, 11.0311134762375, 0.902595741301},
    {0.355994, 305.33, 6.87,  1.8911304261,  -0.370305782347, -0.54486728872,   0.337876634952, 11.8271383714884, 1.23048498669},
    {0.429277, 333.67, 5.615, 2.20970078464, -0.294253708172, -0.405754420098,  0.319443433421, 12.2617021423769, 1.10394030926},
    {0.470381, 352.46, 5.11,  2.2534198132,  -0.266542138024, -0.372756711655,  0.384734185665, 11.992257391591,  1.03324621733},
    {0.507025, 369.78, 5.0,   1.96568366933, -0.327662435541, -0.417979702538,  0.303271602831, 11.4865888434848, 1.26332606416},
    {0.562827, 407.85, 3.86,  2.0474803441,  -0.289734363425, -0.330345036434,  0.291757103132, 9.67380456806439, 1.01294446454},
    {0.584127, 425.16, 3.92,  2.03734743118, -0.299059145695, -0.418883095671,  0.380367738748, 10.0404218917486, 1.23005026516},
    {0.624285, 460.44, 3.247, 2.06541640707, -0.23836620884,  -0.161440492247,  0.258681568613, 8.64404451492686, 1.00690083991},
    {0.631054, 469.65, 3.2,   2.11263474494, -0.26126941356,  -0.291923445075,  0.308344290017, 8.73777475249448, 1.19669472127},
    {0.657167, 498.05, 2.727, 2.02382197871, -0.423550090067, -1.15281098257,   0.950139001678, 7.61825288428212, 1.00639559912},
    {0.664064, 507.35, 2.704, 2.17134547773, -0.232997313405, -0.267019794036,  0.378629524102, 7.6981999702571,  1.18801082475},
    {0.688039, 540.15, 2.315, 2.19773533433, -0.275056764147, -0.447144095029,  0.493770995799, 6.85959436184937, 0},
};
// clang-format on

constexpr double KELVIN_AT_60_F = 288.705555556;
constexpr double STEPS = 10000; ///< in which densities are given, in one of relative density
constexpr Range kTemperatures{-50.0, 200.0};
constexpr Range kBaseDensities{0.35, 0.688};
constexpr Range kObservedDensities{0.21, 0.74};

/// Two neighbours of the table.
struct Pair {
    explicit Pair(const Fluid* upper) : lo(upper[-1]), up(*upper) {}
    const Fluid& lo;
    const Fluid& up;
};

/// A relative density at 60 °F, and what it becomes at the observed temperature.
struct Point {
    double base, observed;
};

/// The inputs in the table's resolution.
struct Inputs {
    static constexpr double NUDGE = 1e-7; // a float may lie just below the half that it stands for

    Inputs(float givenDensity, float givenTemperature)
        : density(rounded(givenDensity + NUDGE, STEPS)),
          fahrenheit(roundedOutward(givenTemperature + NUDGE, 10)),
          kelvin((fahrenheit + 459.67) / 1.8) {}
    double density, fahrenheit, kelvin;
};

/// `tau` is 1 less the reduced temperature.
double saturatedDensity(const Fluid& fluid, double tau) {
    if (static_cast<float>(tau) <= 0)
        return fluid.criticalDensity;
    const double root = std::pow(tau, 0.35);
    const double sum = fluid.k1 * root + fluid.k3 * tau * tau + fluid.k4 * tau * tau * tau;
    return fluid.criticalDensity * (1 + sum / (1 + fluid.k2 * (tau / root)));
}

/// 0 above its critical temperature.
double relativeDensityAt(const Fluid& fluid, double kelvin) {
    const double reduced = kelvin / fluid.criticalTemperature;
    if (reduced > 1)
        return 0;
    return fluid.relativeDensity * saturatedDensity(fluid, 1 - reduced) / fluid.dP60;
}

Pair FindReferenceFluidParameters(double density) {
    return Pair(std::find_if(ksReferenceFluids + 1, std::end(ksReferenceFluids) - 1,
                             [=](const Fluid& f) { return f.relativeDensity >= density; }));
}

/// None above the liquid's critical temperature.
std::optional<double> CalculateCTL(double density, double kelvin, const Pair& pair) {
    const auto& [lo, up] = pair;
    const double share = (density - lo.relativeDensity) / (up.relativeDensity - lo.relativeDensity);
    const double critical =
        lo.criticalTemperature + share * (up.criticalTemperature - lo.criticalTemperature);
    if (!(static_cast<float>(kelvin / critical) <= 1))
        return std::nullopt;

    const auto interpolated = [&](double temperature) {
        const double tau = 1 - temperature / critical;
        const double lower = saturatedDensity(pair.lo, tau);
        return lower / (1 + share * (lower / (pair.lo.dh2 * saturatedDensity(pair.up, tau)) - 1));
    };
    return interpolated(kelvin) / interpolated(KELVIN_AT_60_F);
}

std::optional<Point> pointAt(double base, double kelvin, const Pair& pair) {
    const auto ctl = CalculateCTL(base, kelvin, pair);
    return ctl ? std::optional(Point{base, *ctl * base}) : std::nullopt;
}

/// The lightest liquid of a pair that is a liquid at the temperature.
std::optional<Point> lightest(const Pair& pair, double kelvin) {
    const auto& [lo, up] = pair;
    if (const double observed = relativeDensityAt(lo, kelvin); observed != 0)
        return Point{lo.relativeDensity, observed};
    const double share =
        (kelvin - lo.criticalTemperature) / (up.criticalTemperature - lo.criticalTemperature);
    const double base = lo.relativeDensity + share * (up.relativeDensity - lo.relativeDensity);
    return pointAt(std::max(base, kBaseDensities.low), kelvin, pair);
}

double alongLine(const Point& from, const Point& to, double observed) {
    return from.base +
           (to.base - from.base) * (observed - from.observed) / (to.observed - from.observed);
}

/// By the parabola through three points; by a line where that leaves them.
double alongParabola(const Point& low, const Point& middle, const Point& high, double observed) {
    const auto [x0, y0] = low;
    const auto [x1, y1] = middle;
    const auto [x2, y2] = high;
    const double r = (y2 - y0) / (y1 - y0);
    const double c2 = ((x2 - x0) - r * (x1 - x0)) / ((y2 * y2 - y0 * y0) - r * (y1 * y1 - y0 * y0));
    const double c1 = ((x2 - x0) - c2 * (y2 * y2 - y0 * y0)) / (y2 - y0);
    const double c0 = x0 - c1 * y0 - c2 * y0 * y0;
    const double base = c2 * observed * observed + c1 * observed + c0;
    if (base < x0)
        return alongLine(low, middle, observed);
    return base > x2 ? alongLine(middle, high, observed) : base;
}

/// Narrows two points until the base density between them is known. Beside a reference fluid none
/// may lead to the observed one exactly, as its tabulated density and the computed one differ in
/// the fifth decimal: there it is enough to know it to a step.
std::optional<double> solve(Point low, Point high, double observed, double kelvin,
                            const Pair& pair) {
    constexpr int PASSES = 10;
    constexpr double SETTLED = 1e-8;
    const auto encloses = [=](const Point& a, const Point& b) {
        return observed > a.observed && observed < b.observed &&
               std::abs(b.base - a.base) < SETTLED;
    };
    for (int pass = 0; pass < PASSES; ++pass) {
        const double share =
            std::clamp((observed - low.observed) / (high.observed - low.observed), 0.001, 0.999);
        const auto middle = pointAt(low.base + share * (high.base - low.base), kelvin, pair);
        if (!middle)
            break;
        if (encloses(low, *middle) || encloses(*middle, high))
            return middle->base;
        const double base = alongParabola(low, *middle, high, observed);
        const bool isBetween = base >= low.base && base <= high.base; // else it has led astray
        const Point fitted =
            (isBetween ? pointAt(base, kelvin, pair) : std::nullopt).value_or(*middle);
        if (std::abs(observed - fitted.observed) < SETTLED)
            return fitted.base;
        if (fitted.observed <= observed) {
            low = fitted;
            high = middle->observed > observed ? *middle : high;
        } else {
            high = fitted;
            low = middle->observed < observed ? *middle : low;
        }
    }
    return high.base - low.base < 1 / STEPS ? std::optional(low.base) : std::nullopt;
}

} // namespace

Factor tab24e(float& base, float& temperature) {
    const Inputs in(base, temperature);
    if (kTemperatures.has(in.fahrenheit) && kBaseDensities.has(in.density)) {
        const Pair pair = FindReferenceFluidParameters(in.density);
        if (const auto ctl = CalculateCTL(in.density, in.kelvin, pair))
            return {static_cast<float>(*ctl), static_cast<float>(*ctl), Status::InRange};
    }
    return {1, 1, Status::Failed};
}

BaseValue tab23e(float& observed, float& temperature, bool hydrometer) {
    const Inputs in(observed, temperature);
    const double dt = in.fahrenheit - 60;
    const double glass = hydrometer ? 1 - 0.00001278 * dt - 0.0000000062 * dt * dt : 1;
    const double density = in.density * glass;
    if (!kTemperatures.has(in.fahrenheit) || !kObservedDensities.has(density))
        return {observed, Status::Failed};

    const Fluid* upper =
        std::find_if(ksReferenceFluids + 1, std::end(ksReferenceFluids),
                     [&](const Fluid& f) { return relativeDensityAt(f, in.kelvin) >= density; });
    if (upper == std::end(ksReferenceFluids))
        return {observed, Status::Failed};

    const Pair pair(upper);
    const Point high{upper->relativeDensity, relativeDensityAt(*upper, in.kelvin)};
    if (const auto low = lightest(pair, in.kelvin); low && density >= low->observed) {
        const double base = rounded(solve(*low, high, density, in.kelvin, pair).value_or(0), STEPS);
        if (kBaseDensities.has(base))
            return {static_cast<float>(base), Status::InRange};
    }
    return {static_cast<float>(density), Status::Failed};
}

} // namespace petroleum
