// A rack of loose points behind the channel services, for tests of I/O blocks.
#pragma once

#include <blocks/ChannelServices.h>
#include <rackio/Downloads.h>

#include <map>
#include <vector>

using namespace blocks;

namespace testRack {

struct Point {
    FloatStatus analog{GOOD, 0.0f}; ///< an input's value, or what was written to an output
    DiscreteStatus discrete{GOOD, 0};
    HcResult result = HC_DONE; ///< of reading and writing
    bool bound = false;
    bool claimed = false;                                    ///< in the I/O server, for the blocks
    std::map<std::uint8_t, std::vector<std::uint8_t>> items; ///< configuration written
};
/// By channel number. Other channels do not exist.
inline std::map<std::uint16_t, Point> points;

/// How far the blocks' configuration of the rack has come.
inline ConfigPhase phase = ConfigPhase::Scanned;

/// Declares a module of the type in the channel's slot and a point there. Its units are mA or V;
/// that of an 8Temp has none.
Point& plug(std::uint16_t channel, std::uint8_t type);

/// A configuration item as it was written, zeros when it was not.
template <typename T>
T item(const Point& point, std::uint8_t item) {
    const auto found = point.items.find(item);
    return found == point.items.end() ? T{} : ByteReader(found->second).take<T>();
}

} // namespace testRack
