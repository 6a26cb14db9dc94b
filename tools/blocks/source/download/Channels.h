// Takes the rack's points from the blocks that have them, for those that are to get them. The
// module is asked here, but not in Bindings.h.
#pragma once

#include "download/Site.h"

namespace hsehost {

/// Takes the channels of the other blocks that have points in the wanted one's group, and puts
/// these blocks out of service, but for those that are to keep them. Answers whether there was one.
bool freeChannel(const Site& site, const Block& wanting, std::uint16_t wanted);

/// A module that is declared anew takes along the channels of its blocks, and what these had set
/// there. Has the journal keep that, and answers whether there are such blocks. Fails for one that
/// is to keep its channel and has no point on the new module.
bool keepModules(const Site& site, const Block& declaring, const Strategy::Block& wanted);

// The TEMP block of a temperature module has the range and the units of each point, and gets them
// from the XD_SCALE of the AI block that reads the point whenever that is written: but not when the
// AI block gets its channel, and not when the point gets another sensor, which brings its own.

/// Has the journal bring back the range and the units that the block's point has.
void keepTemperature(const Site& site, const Block& input);
/// Has the point measure in the units of the block.
void shareTemperature(const Site& site, const Block& input);

} // namespace hsehost
