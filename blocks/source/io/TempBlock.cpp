// The transducer of a temperature module: sensor, connection and range of its eight channels, and
// their values.
//
// Every change goes to the module, which reads it back. While that differs, the block shows a
// configuration error.

#include "io/Transducer.h"

#include <blocks/Types.h>
#include <blocks/names/Io.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>
#include <rackio/Temperature.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

constexpr std::uint32_t TEMP_DD_ITEM = 0x0002027E;
constexpr std::size_t CHANNELS = 8;
/// Each channel has three rows from here on: range, connection and sensor.
constexpr std::uint16_t FIRST_RANGE = 16, ROWS_OF_A_CHANNEL = 3;

struct TempStatic : BlockStatic {
    be16 channel = 0;
    std::array<Scale, CHANNELS> ranges = allOf<CHANNELS>(Scale{850.0f, -200.0f, CELSIUS, 2});
    std::array<std::uint8_t, CHANNELS> connections = allOf<CHANNELS, std::uint8_t>(3);
    std::array<std::uint8_t, CHANNELS> sensors = allOf<CHANNELS, std::uint8_t>(4);
    be32 trailingDdItem = TEMP_DD_ITEM;

    TempChannels channels() const { return {ranges, connections, sensors}; }
};

struct TempDynamic : BlockDynamic {
    std::array<FloatStatus, CHANNELS> values = allOf<CHANNELS>(NO_VALUE);
};

using TempBlock = BlockOf<TempStatic, TempDynamic>;

std::size_t channelOf(std::uint16_t relativeIndex) {
    return (relativeIndex - FIRST_RANGE) / ROWS_OF_A_CHANNEL;
}
HcItem halfOf(std::size_t channel) {
    return channel < CHANNELS / 2 ? HC_FIRST_HALF : HC_SECOND_HALF;
}

/// A channel's connection or sensor as the module is given it; without a module the block's own.
template <auto Member>
std::uint8_t& inForce(const Block& block, std::uint16_t relativeIndex) {
    static TempChannels channels;
    const TempStatic& s = TempBlock{block}.s;
    const std::size_t channel = channelOf(relativeIndex);
    channels = configurationOf(s.channel, halfOf(channel), s.channels());
    return (channels.*Member)[channel];
}

// --- writes --------------------------------------------------------------------------------------

/// Whether the blocks have the module alone, or the ladder has configured it the same way.
bool chkTempCfg(const IOChannel& at, const TempStatic& s) {
    const ConfModule* module = IOSgetMIOCfgRS(at.rack, at.slot, IO_BLOCKS);
    if (!module || module->type != IO_8TEMP)
        return false;
    ImageTemp own{};
    for (std::size_t i = 0; i < CHANNELS; ++i)
        own.channel[i] = s.channels().forModule(i);
    return IOSchkTempCfg(&own, module->ladder.as<STemperatureIn>()) != TEMP_DIFFERENT;
}

/// A channel that names no whole group is taken and changes nothing.
FBWriteResult writeChannel(BlockWrite& write) {
    TempBlock temp{write.block};
    const std::uint16_t wanted = write.value<be16>();
    if (const FBWriteResult refusal = checkChannelWrite(write))
        return refusal;
    if (wanted == temp.s.channel || (wanted != 0 && IOChannel(wanted).point != IO_WHOLE_GROUP))
        return WRITE_DONE;
    const bool allowed = wanted == 0 || IOSIsDownloading(IO_BLOCKS) ||
                         (getFlagHcBlkOnline() && chkTempCfg(IOChannel(wanted), temp.s));
    return allowed && bindTransducer(temp, HcChannelType::Temperature, temp.s.channel, wanted)
               ? WRITE_DONE
               : WRITE_BAD_INDEX;
}

/// Brings the scale within the limits of the channel's sensor; true when it was there.
bool limit(const TempStatic& s, std::size_t channel, Scale& scale) {
    TempRange range{scale.eu0, scale.eu100};
    const bool fits =
        FBTempLimitRange(s.sensors[channel], s.connections[channel], range, scale.units);
    scale.eu0 = range.low;
    scale.eu100 = range.high;
    return fits;
}

/// The range of a channel that an input block has taken comes from that block, as the framework's
/// write.
FBWriteResult writeRange(BlockWrite& write) {
    const TempBlock temp{write.block};
    const std::size_t channel = channelOf(write.relativeIndex);
    Scale scale = write.target<Scale>();
    if (write.subindex == SUB_INTERNAL) {
        scale = write.value<Scale>();
    } else {
        const bool taken =
            temp.s.channel != 0 &&
            !(configurationOf<std::uint8_t>(temp.s.channel, HC_CONFIGURABLE) >> channel & 1);
        if (taken || !(temp.s.mode.target & OOS))
            return WRITE_BAD_INDEX;
        if (const FBWriteResult refusal = rules::scaleRecord(write, scale, MAN))
            return refusal;
    }
    const TempSensor* sensor = findTempSensor(temp.s.sensors[channel]);
    if (!sensor || !sensor->measuresIn(scale.units) || !limit(temp.s, channel, scale))
        return WRITE_BAD_INDEX;
    write.target<Scale>() = scale;
    return WRITE_DONE;
}

FBWriteResult writeConnection(BlockWrite& write) {
    TempStatic& s = TempBlock{write.block}.s;
    const std::size_t channel = channelOf(write.relativeIndex);
    const TempSensor* sensor = findTempSensor(s.sensors[channel]);
    const auto connection = write.value<std::uint8_t>();
    if (!sensor || connection == 0 || connection > sensor->connection)
        return WRITE_OUT_OF_RANGE;
    s.connections[channel] = connection;
    limit(s, channel, s.ranges[channel]);
    return WRITE_DONE;
}

/// A sensor brings its usual connection and its whole range, in the channel's unit if it measures
/// in that.
FBWriteResult writeSensor(BlockWrite& write) {
    TempStatic& s = TempBlock{write.block}.s;
    const std::size_t channel = channelOf(write.relativeIndex);
    const TempSensor* sensor = findTempSensor(write.value<std::uint8_t>());
    if (!sensor)
        return WRITE_OUT_OF_RANGE;
    s.sensors[channel] = sensor->code;
    s.connections[channel] = sensor->connection;
    Scale& range = s.ranges[channel];
    if (!sensor->measuresIn(range.units))
        range.units = std::uint16_t{sensor->unit};
    range.eu100 = INFINITY;
    range.eu0 = -INFINITY;
    limit(s, channel, range);
    return WRITE_DONE;
}

template <std::size_t Channel>
constexpr Rows<ROWS_OF_A_CHANNEL> rowsOf(ParameterName range, ParameterName connection,
                                         ParameterName sensor) {
    return {
        element<&TempStatic::ranges, Channel>(range, writeRange, VIEW_2),
        elsewhere<std::uint8_t, inForce<&TempChannels::connections>>(
            connection, true, rules::whileTargetManOrOos<writeConnection>, VIEW_4),
        elsewhere<std::uint8_t, inForce<&TempChannels::sensors>>(
            sensor, true, rules::whileTargetManOrOos<writeSensor>, VIEW_4),
    };
}

// --- the block -----------------------------------------------------------------------------------

struct Temp {
    using Static = TempStatic;
    using Dynamic = TempDynamic;
    using Run = blocks::Run<Temp>;

    static constexpr Rows parameters{
        parameter<&TempStatic::channel>(CHANNEL, writeChannel, VIEW_4),
        elements<&TempDynamic::values>(
            {VALUE_0, VALUE_1, VALUE_2, VALUE_3, VALUE_4, VALUE_5, VALUE_6, VALUE_7},
            rules::readOnly, VIEW_1 | VIEW_3),
        rowsOf<0>(VALUE_RANGE_0, SENSOR_CONNECTION_0, SENSOR_TYPE_0),
        rowsOf<1>(VALUE_RANGE_1, SENSOR_CONNECTION_1, SENSOR_TYPE_1),
        rowsOf<2>(VALUE_RANGE_2, SENSOR_CONNECTION_2, SENSOR_TYPE_2),
        rowsOf<3>(VALUE_RANGE_3, SENSOR_CONNECTION_3, SENSOR_TYPE_3),
        rowsOf<4>(VALUE_RANGE_4, SENSOR_CONNECTION_4, SENSOR_TYPE_4),
        rowsOf<5>(VALUE_RANGE_5, SENSOR_CONNECTION_5, SENSOR_TYPE_5),
        rowsOf<6>(VALUE_RANGE_6, SENSOR_CONNECTION_6, SENSOR_TYPE_6),
        rowsOf<7>(VALUE_RANGE_7, SENSOR_CONNECTION_7, SENSOR_TYPE_7),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void configure(const Run& run, std::initializer_list<HcItem> halves) {
        for (const HcItem half : halves)
            if (run.s.channel != 0)
                HcWrConfig(run.s.channel, half, run.s.channels());
    }

    static void written(Run& run, std::uint16_t relativeIndex) {
        const ParameterName name = run.type.find(relativeIndex)->name;
        if (name == MODE_BLK)
            followTarget(run, run.s.channel);
        else if (name == CHANNEL)
            configure(run, {HC_FIRST_HALF, HC_SECOND_HALF});
        else if (relativeIndex >= FIRST_RANGE && channelOf(relativeIndex) < CHANNELS)
            configure(run, {halfOf(channelOf(relativeIndex))});
    }

    static void powerUp(Run& run) {
        run.d = {};
        configure(run, {HC_FIRST_HALF, HC_SECOND_HALF});
    }

    static void remove(Run& run) {
        bindTransducer(run, HcChannelType::Temperature, run.s.channel, 0);
    }

    static void run(Run& run) { run.errors |= readGroup(run.s.channel, std::span(run.d.values)); }

    static void outOfService(Run& run) { markAll(std::span(run.d.values), BAD_OUT_OF_SERVICE); }

    static void after(Run& run) {
        if (configurationOf<std::uint8_t>(run.s.channel, HC_DIFFERS))
            run.errors |= ERR_CONFIGURATION;
    }
};

} // namespace

constinit const BlockType kTempBlock = transducerType<Temp>({
    .mnemonic = "TEMP",
    .purpose = "set-up of a temperature module",
    .ddItem = TEMP_DD_ITEM,
    .profile = 0x8028,
    .executionTime = 0,
    .periodOfExecution = 0,
    .blockClass = BlockClass::TrdConfigIo,
});

} // namespace blocks
