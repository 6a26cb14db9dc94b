// Limits, written so that what is no number lies outside all of them.
#pragma once

#include <cmath>

namespace petroleum {

/// Both ends belong to it.
template <typename Number>
struct Range {
    Number low, high;
    constexpr bool has(Number value) const { return value >= low && value <= high; }
};

/// What a temperature may lose in the conversion of its unit, in degrees.
constexpr float TEMPERATURE_TOLERANCE = 0.001f;

inline bool isAbout(float temperature, float wanted) {
    return std::abs(temperature - wanted) <= TEMPERATURE_TOLERANCE;
}

} // namespace petroleum
