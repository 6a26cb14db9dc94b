// What the 1131 block and a download of its counts know of its groups.
#pragma once

#include <blocks/Block.h>
#include <blocks/LadderBlock.h>

#include <optional>

namespace blocks {

/// In each part the inputs come first, then the outputs.
struct LadderImage {
    std::array<DiscreteStatus, 256> discrete;
    std::array<FloatStatus, 256> analog;
    std::array<Discrete64, 16> multipleDiscrete;
    std::array<Analog16, 16> multipleAnalog;
};

using LadderCounts = decltype(sFfbNumIO.counts());

/// The counts that the partner of a pair brings have not been checked before.
bool FB1131FfbNumIOValid();
std::size_t ownParameters();

/// Where a parameter's value lies.
struct LadderPosition {
    std::size_t group; ///< in the order of the counts: inputs are even
    std::size_t entry; ///< in its part of the image
};
/// None as well where the counts are too large.
std::optional<LadderPosition> positionOf(std::uint16_t relativeIndex, const LadderCounts& counts);
std::optional<LadderPosition> positionOf(std::uint16_t relativeIndex);

// Of the block itself.
LadderImage& imageOf(const Block& block);
/// As the image of a new block with these counts.
LadderImage newImage(const SNumIO& io);
/// Makes its header as the project says.
void takeHeader(const Block& block);
/// Copies the whole image to where the block meets the ladder, and back.
void putAside(const LadderImage& image);
void takeBack(LadderImage& image);

} // namespace blocks
