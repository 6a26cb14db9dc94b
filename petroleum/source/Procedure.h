// What the table procedures of 1980 share: the grids that their inputs are rounded to, their
// limits, and the search for the density at the temperature that alpha refers to.
#pragma once

#include "Range.h"
#include <petroleum/Arithmetic.h>
#include <petroleum/Tables.h>

#include <limits>

namespace petroleum {

constexpr Scaled VCF_UNITY = 100000000;
constexpr Scaled ih2o = 999012;      ///< water at 60 °F, 0.001 kg/m³
constexpr Scaled konst = 1413601980; ///< 141.5 times that, 0.0001 kg/m³

constexpr Scaled AT_60_F = 600;
constexpr Scaled AT_15_C = 1500;
constexpr Scaled FROM_15_TO_20_C = 500;

/// In a unit that is `by` times as large; the half is added whatever the sign.
constexpr Scaled shortened(Scaled value, Scaled by) {
    return (value + by / 2) / by;
}

constexpr float unscaled(Scaled value, Scaled scale) {
    return static_cast<float>(value) / static_cast<float>(scale);
}

/// For the step of a procedure that a table does not need.
constexpr Scaled asItIs(Scaled value) {
    return value;
}

/// How an input becomes an integer. Grids that seem alike round differently near the half.
struct Grid {
    Scaled (*round)(float);
    Scaled scale; ///< integer units in one of the input

    /// Leaves the input on the grid too. What is far beyond all limits stays beyond them.
    Scaled take(float& input) const {
        const Scaled value = round(input);
        input = unscaled(value, scale);
        return value;
    }
};

namespace grid {
extern const Grid tenths;          ///< °API or °F, in 0.1
extern const Grid directTenths;    ///< °API, in 0.1
extern const Grid crudeDensity;    ///< steps of 0.5 kg/m³, in 0.01
extern const Grid density;         ///< steps of 0.5 kg/m³, in 0.01
extern const Grid baseDensity;     ///< steps of 0.5 kg/m³, in 0.1
extern const Grid observedCelsius; ///< steps of 0.05 °C, in 0.01
extern const Grid celsius;         ///< steps of 0.05 °C, in 0.01
extern const Grid relative;        ///< steps of 0.0005, in 0.0001
extern const Grid perFahrenheit;   ///< alpha, steps of 5e-7, in 1e-7
extern const Grid perCelsius;      ///< alpha, steps of 1e-6, in 1e-7
} // namespace grid

constexpr Scaled UNLIMITED = std::numeric_limits<Scaled>::max();
constexpr Range<Scaled> EVERYTHING{-UNLIMITED, UNLIMITED};

/// The highest temperature for each of three regions of a table's values.
struct Regions {
    Scaled ibp1, ibp2; ///< the last value of the first and of the second region
    Scaled first, second, third;

    constexpr bool admit(Scaled value, Scaled temperature) const {
        return temperature <= (value <= ibp1 ? first : value <= ibp2 ? second : third);
    }
};

constexpr Regions everywhere(Scaled hottest) {
    return {0, 0, hottest, hottest, hottest};
}

/// Where a table holds, in the units of its grids.
struct Limits {
    Range<Scaled> values;
    Scaled coldest;
    Regions hottest;
    /// Beyond these two the table rests on no measurements.
    Regions measuredUpTo = everywhere(UNLIMITED);
    Range<Scaled> measuredValues = EVERYTHING;

    Status statusOf(Scaled value, Scaled temperature) const;
};

/// The limits that a table of base values shares with its table of factors.
constexpr Regions kHottestByGravity{400, 500, 3000, 2500, 2000};
constexpr Regions kMeasuredByGravity{400, 500, 2500, 2000, 1500};
constexpr Limits kCrudeByGravity{{0, 1000}, 0, kHottestByGravity, kMeasuredByGravity, {0, 550}};
constexpr Limits kRefinedByGravity{{0, 850}, 0, kHottestByGravity, kMeasuredByGravity};
constexpr Limits kLubricatingByGravity{{-100, 450}, 0, everywhere(3000)};
constexpr Limits kLubricatingByRelativeDensity{{8000, 11640}, 0, everywhere(3000)};

/// How the search goes on from one estimate to the next.
enum class Steering { Crude, Refined, Lubricating, None, Damped };

struct Search {
    Scaled (*alphaOf)(Scaled rho);
    Steering steering;
    int limit = 20; ///< of the passes
};

struct Estimate {
    Scaled density; ///< 0.001 kg/m³
    Scaled alpha;   ///< of the last pass
    bool settled;   ///< before the last pass that was allowed
};

/// The density at alpha's temperature of a liquid that has `rho` at `dt` above it.
Estimate findDensity(const Search& search, Scaled (*vcf)(Scaled alpha, Scaled dt), Scaled rho,
                     Scaled dt);

/// What a liquid of `rho` has after the factor `vcf` is taken out, in 0.001 kg/m³.
inline Scaled corrected(Scaled rho, Scaled vcf) {
    return divapi(rho * 10000, shortened(vcf, 100), 1000);
}

} // namespace petroleum
