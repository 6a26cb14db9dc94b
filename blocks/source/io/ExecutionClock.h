// The time between two executions, for blocks that measure it instead of trusting their period.
#pragma once

#include <Platform/Hardware.h>
#include <blocks/Instances.h>

#include <optional>
#include <utility>

namespace blocks {

/// When the time of each block was taken last. The ticks are this module's own, and so lie outside
/// the block's areas.
inline std::array<std::optional<std::uint32_t>, BLOCK_SLOTS> lastTicks;

/// Milliseconds since the last call for the block, or since the module's start.
inline std::uint32_t takeElapsedMilliseconds(const Block& block) {
    const std::uint32_t now = HrdwGet1msTickCounter();
    return now - std::exchange(lastTicks[block.slot], now).value_or(0);
}

/// Whether that was called for the block in the last milliseconds.
inline bool wasTimedWithin(const Block& block, std::uint32_t milliseconds) {
    const auto last = lastTicks[block.slot];
    return last && HrdwGet1msTickCounter() - *last <= milliseconds;
}

} // namespace blocks
