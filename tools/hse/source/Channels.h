// The rack's modules and points between the blocks that have them and those that are to get them.
#pragma once

#include "Settings.h"

namespace hsehost {

/// Whether the parameter says which point of the rack, or which loop, is the block's.
bool isBinding(const Item& item);
/// Whether it says which modules a rack has.
bool declaresModules(const Item& item);

/// Whether blocks of the type drive outputs of the rack.
bool drivesOutputs(const blocks::BlockType& type);
/// The channel that a block has in the module, or 0.
std::uint16_t channelOf(Session& session, const Block& block);
/// The channel that the file gives to such a block, or 0.
std::uint16_t outputChannelOf(const Strategy::Block& block);

/// Has the blocks out of service give up their channels that overlap with a wanted one.
/// `keeps` tells whether a block keeps the one that it has.
bool freeChannel(const Site& site, const Application& application, const Block& wanting,
                 std::uint16_t wanted,
                 const std::function<bool(const Block& block, std::uint16_t channel)>& keeps);

/// A module that is declared anew takes along the channels of its blocks, and what these had set
/// there. Lets the journal bring that back behind the module.
void rememberModules(const Site& site, const Application& application, const Block& declaring,
                     const Strategy::Block& wanted);

} // namespace hsehost
