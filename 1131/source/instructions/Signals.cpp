/*
 * Converts linearly in both directions, with one table for each kind of module and direction. A
 * range code picks a table entry through signalOf, and an unknown code ends the conversion with
 * none. Outputs are first held within the scale, then stretched over the span and cut to a word.
 * Inputs are not held, so a raw word beyond its range gives a value beyond the scale.
 */
#include "instructions/Signals.h"

#include "instructions/Floats.h"

namespace ladder {
namespace {

/// The raw word at one end of a range, and how far it is to the other.
struct Signal {
    // The span has no sign; each formula adds or subtracts it as its direction needs.
    float end, span;
};
// By range code. Outputs count up from their low end, local inputs down from theirs; remote inputs
// are reckoned from their high end.
constexpr Signal LOCAL_OUTPUTS[] = {{2457, 1638}, {2048, 2047}, {0, 4095}};
constexpr Signal REMOTE_OUTPUTS[] = {{}, {780, 3120}, {0, 3900}, {0, 4095}};
constexpr Signal LOCAL_INPUTS[] = {{29491, 13107}, {32767, 16383}, {65535, 65535}, {32767, 32767}};
constexpr Signal REMOTE_INPUTS[] = {{}, {62414, 49932}, {62414, 62414}};

const Signal* signalOf(std::span<const Signal> signals, const SChannelScale& scale) {
    // An empty entry has a span of 0 and counts as missing, which also keeps the input formulas
    // from dividing by 0.
    return scale.range < signals.size() && signals[scale.range].span != 0 ? &signals[scale.range]
                                                                          : nullptr;
}

std::optional<std::uint16_t> wordOf(float value) {
    return std::isnan(value) ? std::nullopt : std::optional(truncated<std::uint16_t>(value));
}

float aboveLowEnd(float value, const SChannelScale& scale) {
    return raisedThenLowered(value, scale.E0, scale.E100) - scale.E0;
}

} // namespace

float countsOf(float value, const SChannelScale& scale) {
    const float span = scale.E100 - scale.E0;
    // A scale without width gives 0 instead of a division by 0.
    return span == 0 ? 0 : aboveLowEnd(value, scale) / span * FULL_SCALE;
}

std::optional<std::uint16_t> localOutput(float counts, const SChannelScale& scale) {
    const Signal* signal = signalOf(LOCAL_OUTPUTS, scale);
    // In range 0, 5000 counts give 1638 / 2 + 2457 = 3276.
    return signal ? wordOf(signal->span * counts / FULL_SCALE + signal->end) : std::nullopt;
}

std::optional<std::uint16_t> remoteOutput(float value, const SChannelScale& scale) {
    const Signal* signal = signalOf(REMOTE_OUTPUTS, scale);
    if (!signal)
        return std::nullopt;
    return wordOf(signal->span * aboveLowEnd(value, scale) / (scale.E100 - scale.E0) + signal->end);
}

std::optional<float> localFraction(std::uint16_t raw, const SChannelScale& scale) {
    const Signal* signal = signalOf(LOCAL_INPUTS, scale);
    // In range 0 the raw word 29491 gives 0 and 16384 gives 1.
    return signal ? std::optional((signal->end - raw) / signal->span) : std::nullopt;
}

std::optional<float> localInput(std::uint16_t raw, const SChannelScale& scale) {
    const std::optional<float> fraction = localFraction(raw, scale);
    return fraction ? std::optional((scale.E100 - scale.E0) * *fraction + scale.E0) : std::nullopt;
}

std::optional<float> remoteInput(std::uint16_t raw, const SChannelScale& scale) {
    const Signal* signal = signalOf(REMOTE_INPUTS, scale);
    if (!signal)
        return std::nullopt;
    return scale.E100 - (signal->end - raw) * (scale.E100 - scale.E0) / signal->span;
}

bool isRemoteInputFaulty(std::uint16_t raw, const SChannelScale& scale) {
    constexpr std::uint16_t WITH_LIVE_ZERO = 1, LOWEST = 11858, HIGHEST = 63974;
    // Only range 1 has a lower limit; in range 2 a low word is a valid signal.
    return signalOf(REMOTE_INPUTS, scale) &&
           (raw > HIGHEST || (scale.range == WITH_LIVE_ZERO && raw < LOWEST));
}

} // namespace ladder
