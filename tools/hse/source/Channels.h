// The rack's modules and points between the blocks that have them and those that are to get them.
#pragma once

#include "Site.h"

namespace hsehost {

/// The channel that a block has in the module, or 0.
std::uint16_t channelOf(Session& session, const Block& block);

/// Has the other blocks whose channels overlap with a wanted one give them up, out of service, but
/// for those that are to keep them. Answers whether there was one.
bool freeChannel(const Site& site, const Block& wanting, std::uint16_t wanted);

/// A module that is declared anew takes along the channels of its blocks, and what these had set
/// there. Has the journal keep that, and answers whether there are such blocks.
bool keepModules(const Site& site, const Block& declaring, const Strategy::Block& wanted);

// The TEMP block of a temperature module has the range and the units of each point, and gets them
// from the XD_SCALE of the AI block that reads the point whenever that is written: but not when the
// AI block gets its channel, and not when the point gets another sensor, which brings its own.

/// Has the journal bring the block's point back to what it is now.
void keepTemperature(const Site& site, const Block& input);
/// Has the point measure in the units of the block.
void shareTemperature(const Site& site, const Block& input);

} // namespace hsehost
