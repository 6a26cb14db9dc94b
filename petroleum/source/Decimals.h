// Rounding to decimals as the standards write it: add a half, then cut toward zero.
#pragma once

#include <cmath>

namespace petroleum {

/// To steps of 1 / scale. The half is added whatever the sign.
inline double rounded(double value, double scale) {
    return std::trunc(value * scale + 0.5) / scale;
}

/// To steps of 1 / scale. A half goes away from zero.
inline double roundedOutward(double value, double scale) {
    return std::trunc(value * scale + std::copysign(0.5, value)) / scale;
}

} // namespace petroleum
