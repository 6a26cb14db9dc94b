// Inputs on a temperature module. The TEMP block has the range and the units of each point, and
// gets them from the XD_SCALE of the AI block that reads the point whenever that is written: but
// not when the AI block gets its channel, and not when the point gets another sensor, which brings
// its own.
#pragma once

#include "Settings.h"

namespace hsehost {

/// Whether blocks of the type have the sensors of a temperature module.
bool measuresTemperatures(const blocks::BlockType& type);
/// Has the journal bring the block's point back to what it is now.
void keepTemperature(const Site& site, const Block& input);
/// Has the point measure in the units of the block.
void shareTemperature(const Site& site, const Block& input);

} // namespace hsehost
