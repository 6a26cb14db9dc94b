// The rack point of an I/O block: bound when CHANNEL is written, given back when CHANNEL is 0 again
// or the block is deleted.
#pragma once

#include <blocks/ChannelServices.h>
#include <blocks/Write.h>

namespace blocks {

/// RRSGP of a TBH block whose loop is named by STRATEGY.
inline constexpr std::uint16_t BY_STRATEGY = 19999;

/// What the blocks declared for the channel's slot; IO_NONE without a channel.
IOType moduleType(std::uint16_t channel);
/// Whether the channel's point works in the units that its block chooses.
bool hasUnits(std::uint16_t channel);

/// CHANNEL of a block with `count` neighbouring points of one group. `wholeGroup` is the answer to
/// a channel that names a group.
FBWriteResult bindPoints(BlockWrite& write, HcChannelType type, std::uint8_t count,
                         FBWriteResult wholeGroup = WRITE_BAD_INDEX);
template <HcChannelType Type, FBWriteResult WholeGroup = WRITE_BAD_INDEX>
FBWriteResult pointChannel(BlockWrite& write) {
    return bindPoints(write, Type, 1, WholeGroup);
}
/// CHANNEL of a block with a whole group, of which it marks the points of the mask as taken.
FBWriteResult bindGroup(BlockWrite& write, HcChannelType type, std::uint8_t mask);
/// Why CHANNEL may not be written like this, or WRITE_DONE.
FBWriteResult checkChannelWrite(const BlockWrite& write);
void releasePoint(std::uint16_t channel, HcChannelType type);

/// The BLOCK_ERR of a conversion.
constexpr std::uint16_t errorOf(HcResult result, BlockError failure) {
    return result == HC_DONE ? 0 : result == HC_FAULTY ? failure : ERR_CONFIGURATION;
}

template <typename Value, std::size_t Count>
void markAll(std::span<Value, Count> values, std::uint8_t status) {
    for (Value& value : values)
        value.status = status;
}

/// Reads a whole group, and answers its BLOCK_ERR. Where there is none, the statuses say so.
template <typename Value, std::size_t Count>
std::uint16_t readGroup(std::uint16_t channel, std::span<Value, Count> values) {
    const HcResult result =
        channel != 0 ? HcConvIn(channel, std::span<Value>(values)) : HC_NOT_ALLOWED;
    if (result == HC_NOT_ALLOWED)
        markAll(values, BAD_CONFIGURATION_ERROR);
    return errorOf(result, ERR_INPUT_FAILURE);
}

/// A status by which the module says that the point or its sensor is broken.
constexpr bool isSensorFault(std::uint8_t status) {
    const std::uint8_t reason = status & WITHOUT_LIMITS;
    return reason == BAD_DEVICE_FAILURE || reason == BAD_SENSOR_FAILURE;
}

/// XD_SCALE while the target is OOS. Its units are the module's too: the module has to accept them.
FBWriteResult writeTransducerScale(BlockWrite& write, std::uint16_t channel);

/// IO_OPTS. CONTROL_OPTS has other bits of the same names.
struct IoOptions {
    enum Option : std::uint16_t {
        INVERT = 1 << 0,
        SP_TRACKS_PV_IN_MAN = 1 << 1,
        SP_TRACKS_PV_IN_LO = 1 << 3,
        SP_TRACKS_RETAINED_TARGET = 1 << 4,
        INCREASE_TO_CLOSE = 1 << 5,
        FAULT_STATE_TO_VALUE = 1 << 6,
        FAULT_VALUE_AT_RESTART = 1 << 7,
        TARGET_TO_MAN_AFTER_FAULT = 1 << 8,
        PV_FOR_BKCAL_OUT = 1 << 9,
        LOW_CUTOFF = 1 << 10,
    };
};

/// The output that a channel stands for in the I/O server; of a whole group the one with that
/// number. On a HART module it is the current of a loop.
IOChannel outputOf(std::uint16_t channel, std::uint8_t number = 0);

/// Whether the ladder does not drive the output point.
bool isLeftToBlocks(const IOChannel& output);
/// Makes a bound output point the blocks' in the I/O server, until it is released. `name` is the
/// block type as log lines have it, `refusal` their word for a point that stays another's.
void ownPoint(const char* name, const IOChannel& output, const char* refusal = "ERROR !!!");
/// The same when a link to its input is announced; the end of the link gives it back.
void followLink(const char* name, const IOChannel& output, bool linked);
/// At a take-over. The partner's CHANNELs, links and image of the rack came one after the other,
/// and it may have died between them: the blocks get the points that they name, with their
/// settings, and no others.
void rebindBlocks();
/// What a block is bound to, for that.
void rebindPoint(std::uint16_t channel, HcChannelType type, std::uint8_t binding = BIND);

// The point of AO and DO belongs to the blocks while the cascade input is linked.

/// The output of a block type.
struct OutputPoint {
    const char* name; ///< as log lines have it
    HcChannelType type;
    ParameterName cascadeInput;
};

/// Claims the point when the cascade input is linked.
void claimPoint(const Block& block, const OutputPoint& point, std::uint16_t channel);
/// Claims it anew while the HC block announces a change of the configuration.
void reclaimPoint(const Block& block, const OutputPoint& point, std::uint16_t channel);
/// The cascade input, with the announcements of its links.
FBWriteResult writeCascadeInput(BlockWrite& write, const OutputPoint& point, std::uint16_t channel);

} // namespace blocks
