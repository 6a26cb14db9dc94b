// The ladder's side of the exchange with the 1131 flexible block (blocks/LadderBlock.h).
#pragma once

#include <1131/NvData.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace ladder {

/// Whether a program that runs gets values from the block.
bool takesBlockInputs();
/// After a start: what the image has of the block's inputs is not good until the block executes.
void distrustBlockInputs();
/// The points of a group that get the values and failures of the block's inputs, a bit for each.
std::uint8_t pointsFromBlock(std::size_t group);
/// What gets the values of the block's analog inputs, and what gets their statuses.
std::array<std::span<const SIOLocator>, 2> dataOfAnalogInputs();

/// Copies the block's inputs from the image into the data areas, while the block is in Auto.
void Blk1131_IN();
/// Copies the block's outputs into the image, then and on a synchronised STANDBY.
void Blk1131_OUT();

} // namespace ladder
