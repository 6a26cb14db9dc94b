// The points of a temperature module. The TEMP block configures them; input blocks read those that
// it is bound to.

#include "channels/IoTypeInfo.h"

#include <Platform/Log.h>
#include <rackio/ScanOwner.h>
#include <rackio/Temperature.h>

namespace blocks {

namespace {

constexpr std::uint8_t ALL_CHANNELS = 0xFF;
constexpr std::size_t HALF = 4; ///< channels

ImageTemp& imageOf(const IoPoints& points) {
    return *points.area.as<ImageTemp>();
}

/// In configuration mode no values are read: the last ones are out of date.
bool ConvInTemp(const IoPoints& points, std::uint8_t point, FloatStatus& value) {
    const ImageTemp& image = imageOf(points);
    const bool failed = image.failed >> point & 1;
    value = {failed                          ? BAD_SENSOR_FAILURE
             : image.transducer >> point & 1 ? GOOD
                                             : BAD_CONFIGURATION_ERROR,
             image.value[point]};
    if (image.configuring && (points.wholeGroup || value.status == GOOD))
        value.status = BAD_OUT_OF_SERVICE;
    return !failed;
}

/// The range of a channel that an input block has taken is that block's matter.
HcResult bindInputs(ImageTemp& image, const IoPoints& points, std::span<const std::uint8_t> data) {
    const bool binds = data.size() == 1 && data[0] != 0;
    if (binds && !image.transducer)
        return HC_REFUSED;
    const HcResult result = writeBits(image.inUse, points, HC_POINTS_IN_USE, data);
    if (result == HC_DONE && binds && !points.wholeGroup)
        image.configurable &= ~maskOf(points);
    else if (result == HC_DONE)
        image.configurable |= maskOf(points);
    return result;
}

void logQueued(BlocksRef area, std::uint8_t command) {
    const auto place = static_cast<int>(std::ranges::find(sModuleInfo, area, &ModuleInfo::area) -
                                        sModuleInfo.begin());
    UdpLogMsg("WrCfgTemp BLOCKS-->  Ladder is running - ucPendingCommand [%d,%d]=%2x",
              place / IO_SLOTS, place % IO_SLOTS, command);
}

HcResult configure(const IoPoints& points, std::size_t half, std::span<const std::uint8_t> data) {
    ImageTemp& image = imageOf(points);
    if (data.size() != sizeof(TempChannels))
        return HC_REFUSED;
    const auto channels = ByteReader(data).take<TempChannels>();
    for (std::size_t i = half * HALF; i < (half + 1) * HALF; ++i)
        image.channel[i] = channels.forModule(i);
    if (DBG_BLOCKS_MIOCFG && ucCallMIOScan != ScanOwner::Blocks)
        logQueued(points.area, TEMP_DOWNLOAD[half]);
    PutCmdTemp(TEMP_DOWNLOAD[half], image.pending);
    return HC_DONE;
}

/// The other half and the decimals of the record stay as they are.
HcResult readBack(const ImageTemp& image, std::size_t half, std::span<std::uint8_t> room) {
    if (room.size() != sizeof(TempChannels))
        return HC_NO_MODULE;
    auto channels = ByteReader(room).take<TempChannels>();
    for (std::size_t i = half * HALF; i < (half + 1) * HALF; ++i) {
        const SConfigTemp& channel = image.channel[i];
        channels.ranges[i] = {channel.fHighRange, channel.fLowRange,
                              unitOfTempCode(channel.EngUnit), channels.ranges[i].decimals};
        channels.connections[i] = channel.Connection;
        channels.sensors[i] = channel.SensorClass;
    }
    ByteWriter(room).put(channels);
    return HC_DONE;
}

HcResult WrCfgTemp(const IoPoints& points, HcItem item, std::span<const std::uint8_t> data) {
    ImageTemp& image = imageOf(points);
    const std::uint8_t byte = ByteReader(data).byte();
    switch (item) {
    case HC_POINTS_IN_USE:
        return bindInputs(image, points, data);
    case HC_TRANSDUCER:
        return writeBits(image.transducer, points, HC_POINTS_IN_USE, data);
    case HC_FIRST_HALF:
    case HC_SECOND_HALF:
        return configure(points, item - HC_FIRST_HALF, data);
    case HC_CONFIGURING:
        image.configuring = byte != 0;
        return HC_DONE;
    case HC_TRANSDUCER_BLOCK:
        if (image.block != byte)
            image.configurable = ALL_CHANNELS;
        image.block = byte;
        if (byte >= NO_BLOCK_POSITION)
            image.configuring = 1; // as without one from the beginning
        return HC_DONE;
    default:
        return HC_NO_MODULE;
    }
}

HcResult RdCfgTemp(const IoPoints& points, HcItem item, std::span<std::uint8_t> room) {
    const ImageTemp& image = imageOf(points);
    const auto answer = [room](int byte) {
        return ByteWriter(room).put(static_cast<std::uint8_t>(byte)).good() ? HC_DONE
                                                                            : HC_NO_MODULE;
    };
    const auto bits = [&](std::uint8_t all) {
        return answer((all & maskOf(points)) >> points.first);
    };
    switch (item) {
    case HC_POINTS_IN_USE:
        return bits(image.inUse);
    case HC_TRANSDUCER:
        return bits(image.transducer);
    case HC_CONFIGURABLE:
        return bits(image.configurable);
    case HC_FIRST_HALF:
    case HC_SECOND_HALF:
        return readBack(image, item - HC_FIRST_HALF, room);
    case HC_DIFFERS:
        return answer(image.differs[0] | image.differs[1]);
    case HC_TRANSDUCER_BLOCK:
        return answer(image.block);
    default:
        return HC_NO_MODULE;
    }
}

} // namespace

SConfigTemp TempChannels::forModule(std::size_t channel) const {
    const Scale& range = ranges[channel];
    return {.SensorClass = sensors[channel],
            .Connection = connections[channel],
            .BurnoutSt = 1,
            .EngUnit = ConvertTempUnit(range.units),
            .fLowRange = range.eu0,
            .fHighRange = range.eu100};
}

constinit const IoTypeInfo kTemperatureDriver{
    .readAnalog = ConvInTemp, .WrCfg = WrCfgTemp, .RdCfg = RdCfgTemp, .faults = [](BlocksRef area) {
        return area.as<ImageTemp>()->failed;
    }};

} // namespace blocks
