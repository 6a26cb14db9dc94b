// What function blocks can do with the points of each type of I/O module.
//
// The operations work on the module's area in the blocks' image of the rack
// (rackio/BlocksImage.h). The module scan carries it from and to the module.
#pragma once

#include <blocks/ChannelServices.h>
#include <rackio/BlocksImage.h>

#include <algorithm>
#include <array>

namespace blocks {

/// A point of a module, or all points of one of its groups.
struct IoPoints {
    BlocksRef area;
    std::uint8_t group;
    std::uint8_t first;
    std::uint8_t count;
    bool wholeGroup; ///< of an 8AI or 4AO, values are then in percent of 4 to 20 mA
    /// The output is the blocks'. The record of another analog one keeps what is on the wire.
    bool isClaimed = false;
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
    HcResult (*WrCfg)(const IoPoints& points, HcItem item, std::span<const std::uint8_t> data);
    HcResult (*RdCfg)(const IoPoints& points, HcItem item, std::span<std::uint8_t> room);
    /// Not 0: a point of the module does not work, or it was not scanned yet.
    std::uint8_t (*faults)(BlocksRef area);
};

/// Index IOType. Numbers of groups and points are those of ksIoServerInfo.
extern const std::array<const IoTypeInfo*, IO_TYPES> ksIoTypeInfo;
extern const IoTypeInfo kTemperatureDriver, kHartInputDriver, kHartOutputDriver;

// --- for the drivers -----------------------------------------------------------------------------

inline std::uint16_t maskOf(const IoPoints& points) {
    return static_cast<std::uint16_t>(((1 << points.count) - 1) << points.first);
}

/// Whether a block may bring so many values for the points.
inline bool fits(const IoPoints& points, std::size_t values) {
    constexpr std::size_t OF_A_MULTIPLE_BLOCK = 8;
    return values == points.count || (points.wholeGroup && values == OF_A_MULTIPLE_BLOCK);
}

/// Takes a byte that switches the point, or for a whole group the points' bits.
HcResult writeBits(std::uint8_t& bits, const IoPoints& points, HcItem item,
                   std::span<const std::uint8_t> data);

/// Has `store` take a T for each of the points. One that is refused does not keep the others back.
template <typename T, typename Store>
HcResult writeEach(const IoPoints& points, std::span<const std::uint8_t> data, Store store) {
    if (data.size() % sizeof(T) != 0 || !fits(points, data.size() / sizeof(T)))
        return HC_REFUSED;
    ByteReader in(data);
    HcResult worst = HC_DONE;
    for (int point = points.first; point < points.first + points.count; ++point)
        worst = std::max<HcResult>(worst, store(point, in.take<T>()));
    return worst;
}

} // namespace blocks
