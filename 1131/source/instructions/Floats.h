// Limits of floats, and floats to integers.
#pragma once

#include <cmath>
#include <limits>

namespace ladder {

/// The value between two limits. The low one is tested first, and what is not a number takes the
/// high one.
constexpr float limited(float value, float low, float high) {
    if (value < low)
        return low;
    return value <= high ? value : high;
}

/// The value raised to the low limit and then lowered to the high one. What is not a number stays.
constexpr float raisedThenLowered(float value, float low, float high) {
    value = value < low ? low : value;
    return value > high ? high : value;
}

/// The place keeps its last value when the new one is not a finite number.
template <typename Place>
void storeFinite(Place& place, float value) {
    if (std::isfinite(value))
        place = value;
}

/// The integer part. What lies outside the integer's range takes the nearest end of it; what is not
/// a number takes the highest value with its sign clear and the lowest with its sign set.
template <typename Integer>
Integer truncated(float value) {
    constexpr Integer LOWEST = std::numeric_limits<Integer>::min();
    constexpr Integer HIGHEST = std::numeric_limits<Integer>::max();
    if (std::isnan(value))
        return std::signbit(value) ? LOWEST : HIGHEST;
    if (value <= static_cast<float>(LOWEST))
        return LOWEST;
    if (value >= static_cast<float>(HIGHEST))
        return HIGHEST;
    return static_cast<Integer>(value);
}

} // namespace ladder
