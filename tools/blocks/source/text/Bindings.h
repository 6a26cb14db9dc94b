// What binds blocks to the rack's modules and points, as far as their types and the lines of a file
// tell: no module is asked.
#pragma once

#include "text/Strategy.h"
#include <rackio/IoTypes.h>

namespace hsehost {

/// Whether the parameter says which point of the rack, or which loop, is the block's.
bool isBinding(const Item& item);

/// Whether blocks of the type drive outputs of the rack.
bool drivesOutputs(const blocks::BlockType& type);
/// Whether blocks of the type have the sensors of a temperature module.
bool measuresTemperatures(const blocks::BlockType& type);
/// Whether blocks of the type have the device on a loop of a HART module.
bool hasLoop(const blocks::BlockType& type);
/// Whether blocks of the type are one of these, and share their points with those of other types.
bool isTransducer(const blocks::BlockType& type);

/// Whether two channels are points of one module. Their last two digits are the group and the
/// point.
constexpr bool shareModule(std::uint16_t one, std::uint16_t other) {
    return one / 100 == other / 100;
}

/// Whether they are in one group of it, such as the points of a HART loop.
constexpr bool shareGroup(std::uint16_t one, std::uint16_t other) {
    return one / 10 == other / 10;
}

/// "the 4AO module in slot 0.1"
std::string moduleIn(const IOChannel& channel, std::uint8_t type);
/// Why such a module has no point for a CHANNEL of the block type; empty where it may have one.
std::string misfitOf(const blocks::BlockType& block, const IOChannel& channel,
                     std::uint8_t moduleType);
/// The module type that an HC block's lines declare for the channel's slot, if any.
std::optional<std::uint8_t> typeIn(const Strategy::Block& declaring, const IOChannel& channel);
/// Why a block of the type cannot have the channel when these are the HC block's lines, as far as
/// they tell; empty where it may.
std::string misfitIn(const Strategy::Block& declaring, const blocks::BlockType& block,
                     std::uint16_t channel);

} // namespace hsehost
