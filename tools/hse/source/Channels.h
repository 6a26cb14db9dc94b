// The rack's modules and points between the blocks that have them and those that are to get them.
#pragma once

#include "Settings.h"
#include <rackio/IoTypes.h>

namespace hsehost {

/// Whether the parameter says which point of the rack, or which loop, is the block's.
bool isBinding(const Item& item);

/// Whether blocks of the type drive outputs of the rack.
bool drivesOutputs(const blocks::BlockType& type);
/// The channel that a block has in the module, or 0.
std::uint16_t channelOf(Session& session, const Block& block);

/// Whether two channels are points of one module. Their last digits are the group and the point.
constexpr bool shareModule(std::uint16_t one, std::uint16_t other) {
    return one / 100 == other / 100;
}

/// The module that an HC block's lines have in the channel's slot, if they say so.
std::optional<std::uint8_t> typeIn(const Strategy::Block& declaring, const IOChannel& channel);

/// Has the other blocks whose channels overlap with a wanted one give them up, out of service, but
/// for those that are to keep them. Answers whether there was one.
bool freeChannel(const Site& site, const Block& wanting, std::uint16_t wanted);

/// A module that is declared anew takes along the channels of its blocks, and what these had set
/// there. Has the journal keep that, and answers whether there are such blocks.
bool keepModules(const Site& site, const Block& declaring, const Strategy::Block& wanted);

// The TEMP block of a temperature module has the range and the units of each point, and gets them
// from the XD_SCALE of the AI block that reads the point whenever that is written: but not when the
// AI block gets its channel, and not when the point gets another sensor, which brings its own.

/// Whether blocks of the type have the sensors of a temperature module.
bool measuresTemperatures(const blocks::BlockType& type);
/// Has the journal bring the block's point back to what it is now.
void keepTemperature(const Site& site, const Block& input);
/// Has the point measure in the units of the block.
void shareTemperature(const Site& site, const Block& input);

} // namespace hsehost
