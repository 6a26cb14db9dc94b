// The links between blocks of this device, as the execution of blocks needs them.
#pragma once

#include <blocks/FBAccess.h>

namespace blocks {

/// One end of a link: an input or output by its OD index, or nothing where there is none.
struct LinkEnd {
    explicit LinkEnd(std::uint16_t odIndex);
    /// Where its value lies, for people.
    HeapXAddress place() const { return heapXAddress(value.data()); }

    std::uint16_t index;
    std::uint8_t slot;
    std::uint16_t relativeIndex;
    Role role = Role::None;
    std::span<std::uint8_t> value;
};

/// Those that feed a block.
std::span<InternalLink> linksOf(std::uint8_t slot);
/// Brings the linked inputs of a block up to date, in the order of its links.
void copyInternalLinks(std::uint8_t slot);

// --- circles (Circles.cpp) -----------------------------------------------------------------------

/// A macrocycle begins.
void countMacrocycle();
/// When the blocks go on after a break, each has to see its inputs before others trust it.
void distrustCircles();

} // namespace blocks
