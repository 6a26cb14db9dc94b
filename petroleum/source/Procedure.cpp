// Grids, limits and the search for a density. Whether a grid rounds in single or in double
// precision decides cases near the half, and so the last digit of a result.

#include "Procedure.h"

#include <algorithm>
#include <cstdlib>

namespace petroleum {
namespace {

Scaled whole(double value) {
    constexpr double BEYOND_ALL_LIMITS = 1e6;
    if (std::isnan(value))
        value = BEYOND_ALL_LIMITS;
    return static_cast<Scaled>(std::clamp(value, -BEYOND_ALL_LIMITS, BEYOND_ALL_LIMITS));
}

/// x × scale, moved away from zero by `half`, in single precision.
Scaled outward(float x, float scale, float half) {
    return whole(x * scale + (x < 0 ? -half : half));
}

/// What is taken off a new estimate that has moved by `step`.
Scaled correction(Steering steering, Scaled estimate, Scaled step, Scaled vcf) {
    constexpr Range<Scaled> transitionZone{770401, 787499};
    const Scaled weighted = (1000000 - shortened(vcf, 100)) / 1000 * step;
    switch (steering) {
    case Steering::Crude:
        return weighted * 2 / 1000;
    case Steering::Refined:
        return transitionZone.has(estimate) ? weighted * 6 / 1000 : weighted * 3 / 2000;
    case Steering::Lubricating:
        return weighted / 1000;
    default:
        return 0;
    }
}

} // namespace

namespace grid {
constexpr Grid tenths{[](float x) { return outward(x, 100, 5) / 10; }, 10};
constexpr Grid directTenths{[](float x) { return outward(x, 10, 0.5f); }, 10};
constexpr Grid crudeDensity{[](float x) { return whole(x * 100 + 25) / 50 * 50; }, 100};
constexpr Grid density{[](float x) { return whole(x * 2.0 + 0.5) * 50; }, 100};
constexpr Grid baseDensity{[](float x) { return whole(x * 2.0 + 0.5) * 5; }, 10};
constexpr Grid observedCelsius{[](float x) { return outward(x, 1000, 25) / 50 * 5; }, 100};
constexpr Grid celsius{[](float x) { return whole(x * 20.0 + (x <= 0 ? -0.5 : 0.5)) * 5; }, 100};
constexpr Grid relative{[](float x) { return whole(x * 2000.0 + 0.5) * 5; }, 10000};
constexpr Grid perFahrenheit{[](float x) { return whole(x * 1e8f + 25) / 50 * 5; }, 10000000};
constexpr Grid perCelsius{[](float x) { return whole(x * 1e7f + 5) / 10 * 10; }, 10000000};
} // namespace grid

Status Limits::statusOf(Scaled value, Scaled temperature) const {
    if (!values.has(value) || temperature < coldest || !hottest.admit(value, temperature))
        return Status::Failed;
    const bool measured = measuredValues.has(value) && measuredUpTo.admit(value, temperature);
    return measured ? Status::InRange : Status::Extrapolated;
}

Estimate findDensity(const Search& search, Scaled (*vcf)(Scaled alpha, Scaled dt), Scaled rho,
                     Scaled dt) {
    constexpr Scaled SETTLED = 50; // 0.05 kg/m³
    Scaled estimate = rho * 10;
    for (int pass = 1;; ++pass) {
        const Scaled previous = estimate;
        const Scaled alpha = search.alphaOf(shortened(previous, 10));
        const Scaled factor = vcf(alpha, dt);
        estimate = corrected(rho, factor);
        estimate -= correction(search.steering, estimate, estimate - previous, factor);
        if (std::abs(estimate - previous) < SETTLED || pass == search.limit)
            return {estimate, alpha, pass < search.limit};
        // Where two groups of products meet, the estimate can swing between them.
        if (search.steering == Steering::Damped && pass > 8 && pass % 3 == 0)
            estimate = (previous + estimate) / 2;
    }
}

} // namespace petroleum
