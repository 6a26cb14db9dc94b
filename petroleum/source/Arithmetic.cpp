// The integer recipes, step by step as the standard's implementation procedure has them.

#include <petroleum/Arithmetic.h>

#include "Procedure.h"

namespace petroleum {
namespace {

constexpr Scaled HALF_WORD = 10000; // mpyapi works in two digits of this base
constexpr Scaled GLASS_UNITY = 1000000000;

/// alpha × dt × (1 + 0.8 × alpha × dt), from alpha × dt; both in 1e-8.
Scaled exponent(Scaled x) {
    return x + mpyapi(x, x / 5 * 4);
}

/// e to the power y by its series to the sixth power; both in 1e-8.
Scaled series(Scaled y) {
    Scaled sum = VCF_UNITY + y;
    Scaled term = y;
    for (Scaled power = 2; power <= 6; ++power) {
        term = mpyapi(y, term) / power;
        sum += term;
    }
    return sum;
}

struct Coefficients {
    Scaled k0, k1;
};

struct RefinedProducts {
    Coefficients gasolines;
    Scaled ia, ib; ///< of the transition zone, where alpha is A + B / rho²
    Coefficients jetFuels;
    Coefficients fuelOils;
};

constexpr RefinedProducts kPerFahrenheit{
    .gasolines = {1924571, 24380},
    .ia = -186840,
    .ib = 14890670,
    .jetFuels = {3303010, 0},
    .fuelOils = {1038720, 27010},
};

constexpr RefinedProducts kPerCelsius{
    .gasolines = {3464228, 43880},
    .ia = -336312,
    .ib = 26803206,
    .jetFuels = {5945418, 0},
    .fuelOils = {1869696, 48620},
};

Scaled alphaOf(const RefinedProducts& products, Scaled rho) {
    constexpr Scaled nhig = 77036; // the heaviest gasoline
    constexpr Scaled nloj = 78753; // the lightest jet fuel
    constexpr Scaled nhij = 83830; // the heaviest jet fuel
    if (rho > nhig && rho < nloj) {
        const Scaled overSquare = divapi(divapi(products.ib, rho, 10000) * 10, rho, 10000);
        return (shortened(overSquare, 10) + products.ia + 5) / 10;
    }
    const auto [k0, k1] = rho <= nhig   ? products.gasolines
                          : rho <= nhij ? products.jetFuels
                                        : products.fuelOils;
    return alfapi(rho, k0, k1);
}

/// 0.000023 dt + 0.00000002 dt², in 1e-9.
Scaled glassExpansion(Scaled dt) {
    return (dt * 2300 + (dt < 1 ? -5 : 5)) / 10 + shortened(2 * dt * dt, 1000);
}

Scaled lessExpansion(Scaled rho, Scaled expansion) {
    return shortened(mpyapi(rho * 10, GLASS_UNITY - expansion), 100);
}

} // namespace

Scaled mpyapi(Scaled a, Scaled b) {
    const Scaled qa = a / HALF_WORD, ra = a % HALF_WORD;
    const Scaled qb = b / HALF_WORD, rb = b % HALF_WORD;
    return qa * qb + shortened(ra * rb / HALF_WORD + ra * qb + rb * qa, HALF_WORD);
}

Scaled divapi(Scaled a, Scaled b, Scaled scale) {
    return static_cast<Scaled>(std::int64_t{a} * scale / b);
}

Scaled vcfapi(Scaled alpha, Scaled dt) {
    return series(-exponent(alpha * dt));
}

Scaled vcfapim(Scaled alpha, Scaled dt) {
    return series(-exponent(alpha * dt / 10));
}

Scaled vcfalt(Scaled alpha, Scaled dt, Scaled dtBase) {
    return series(exponent(alpha * dtBase / 10) - exponent(alpha * dt / 10));
}

Scaled alfapi(Scaled rho, Scaled k0, Scaled k1) {
    const Scaled overSquare = divapi(divapi(100 * k0, rho, 10000), rho, 10000);
    return shortened(overSquare + divapi(1000 * k1, rho, 10000), 1000);
}

Scaled alfa(Scaled rho) {
    return alfapi(rho, 3410957, 0);
}

Scaled alfb(Scaled rho) {
    return alphaOf(kPerFahrenheit, rho);
}

Scaled alfd(Scaled rho) {
    return alfapi(rho, 0, 34878);
}

Scaled alfam(Scaled rho) {
    return alfapi(rho, 6139723, 0);
}

Scaled alfbm(Scaled rho) {
    return alphaOf(kPerCelsius, rho);
}

Scaled alfdm(Scaled rho) {
    return alfapi(rho, 0, 62780);
}

Scaled api2d(Scaled api) {
    return shortened(konst / (api + 1315), 10);
}

Scaled relativeToDensity(Scaled relative) {
    return shortened(mpyapi(relative * 1000, ih2o * 10), 10);
}

Scaled hydro(Scaled dt, Scaled rho) {
    const Scaled linear = (dt * 127800 + (dt < 0 ? -50 : 50)) / 100;
    return lessExpansion(rho, linear + shortened(62 * dt * dt, 1000));
}

Scaled hydrom(Scaled dt, Scaled rho) {
    return lessExpansion(rho, glassExpansion(dt));
}

Scaled hydroa(Scaled dt, Scaled dtBase, Scaled rho) {
    const Scaled atBase = glassExpansion(dtBase);
    const Scaled beyond = glassExpansion(dt) - atBase;
    return lessExpansion(rho, beyond + atBase / 1000 * (beyond / 1000) / 1000);
}

} // namespace petroleum
