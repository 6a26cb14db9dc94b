// The time between two executions, for blocks that measure it instead of trusting their period.
#pragma once

#include <Platform/Hardware.h>
#include <blocks/Instances.h>

#include <utility>

namespace blocks {

/// Milliseconds since the last call for the block. The ticks are this module's own, and so lie
/// outside the block's areas.
inline std::uint32_t takeElapsedMilliseconds(const Block& block) {
    static std::array<std::uint32_t, BLOCK_SLOTS> lastTicks;
    const std::uint32_t now = HrdwGet1msTickCounter();
    return now - std::exchange(lastTicks[block.slot], now);
}

} // namespace blocks
