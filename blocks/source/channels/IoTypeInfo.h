// What function blocks can do with the points of each type of I/O module.
//
// The operations work on the module's area in the blocks' image of the rack
// (rackio/BlocksImage.h). The module scan carries it from and to the module.
#pragma once

#include <blocks/ChannelServices.h>
#include <rackio/BlocksImage.h>

#include <array>

namespace blocks {

/// A point of a module, or all points of one of its groups.
struct IoPoints {
    BlocksRef area;
    std::uint8_t group;
    std::uint8_t first;
    std::uint8_t count;
    bool wholeGroup; ///< analog values are then in percent of 4 to 20 mA
};

struct IoTypeInfo {
    // Each converts one of the points and answers whether that worked; null where the type has no
    // such points.
    bool (*readAnalog)(const IoPoints& points, std::uint8_t point, FloatStatus& value);
    bool (*readDiscrete)(const IoPoints& points, std::uint8_t point, DiscreteStatus& value);
    bool (*readPulses)(const IoPoints& points, std::uint8_t point, PulseCount& value);
    bool (*writeAnalog)(const IoPoints& points, std::uint8_t point, const FloatStatus& value);
    bool (*writeDiscrete)(const IoPoints& points, std::uint8_t point, const DiscreteStatus& value);
    // The points' configuration, as HcWrConfig and HcRdConfig have it; null where there is none.
    std::uint8_t (*WrCfg)(const IoPoints& points, std::uint8_t item,
                          std::span<const std::uint8_t> data);
    std::uint8_t (*RdCfg)(const IoPoints& points, std::uint8_t item, std::span<std::uint8_t> room);
    /// Not 0: a point of the module does not work, or it was not scanned yet.
    std::uint8_t (*faults)(BlocksRef area);
};

/// Index IOType. Numbers of groups and points are those of ksIoServerInfo.
extern const std::array<IoTypeInfo, IO_TYPES> ksIoTypeInfo;

} // namespace blocks
