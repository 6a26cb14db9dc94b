// Reading several parameters of a block at once: its four views, and one put together at run time.
#pragma once

#include <blocks/FBAccess.h>

namespace blocks {

/// Puts the values of a view's parameters one after another; answers their length, 0 when they do
/// not fit. `view` counts from the relative index of VIEW_1: 5 is the configured view.
std::uint16_t readView(const Block& block, unsigned view, std::span<std::uint8_t> room);

/// Gives the slot a configured view, or none. Answers 0, 1 for a bad list, 2 when the list's length
/// is not that of its values. List and buffer stay the caller's.
std::uint8_t configureView(std::uint8_t slot, const ConfiguredView* view, ViewBuffer* buffer);
/// After an execution: fills the buffer when it asks for the values.
void takeSnapshot(const Block& block);

} // namespace blocks
