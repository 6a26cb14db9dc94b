// Between engineering values and the raw words of the analog modules, by a channel's range code.
//
// None stands for a range code that the module does not have, and for what is no number.
#pragma once

#include <rackio/LadderRecords.h>

#include <optional>

namespace ladder {

inline constexpr float FULL_SCALE = 10000; ///< counts of a range

inline constexpr std::uint8_t MODULE_GOOD = 1, MODULE_FAILED = 2; ///< in bIsThere

/// A scale from 0 to 1 leaves the scaling to the program, which then works in counts.
inline bool isInCounts(const SChannelScale& scale) {
    return scale.E0 == 0 && scale.E100 == 1;
}

/// Where a value, held within the scale, lies in it.
float countsOf(float value, const SChannelScale& scale);
std::optional<std::uint16_t> localOutput(float counts, const SChannelScale& scale);
std::optional<std::uint16_t> remoteOutput(float value, const SChannelScale& scale);

/// From 0 to 1 over the range.
std::optional<float> localFraction(std::uint16_t raw, const SChannelScale& scale);
std::optional<float> localInput(std::uint16_t raw, const SChannelScale& scale);
std::optional<float> remoteInput(std::uint16_t raw, const SChannelScale& scale);
/// Whether the signal lies so far outside its range that the sensor has failed.
bool isRemoteInputFaulty(std::uint16_t raw, const SChannelScale& scale);

} // namespace ladder
