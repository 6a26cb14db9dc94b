// The rack point of an I/O block: bound when CHANNEL is written, given back when CHANNEL is 0 again
// or the block is deleted.
#pragma once

#include <blocks/ChannelServices.h>
#include <blocks/Write.h>

namespace blocks {

/// The IOType that the blocks declared for the channel's slot; IO_NONE without a channel.
std::uint8_t moduleType(std::uint16_t channel);

/// CHANNEL of a block with `count` neighbouring points of one group. `wholeGroup` is the answer to
/// a channel that names a group.
std::uint8_t bindPoints(BlockWrite& write, HcChannelType type, FBWriteResult wholeGroup,
                        std::uint8_t count);
template <HcChannelType Type, FBWriteResult WholeGroup = WRITE_BAD_INDEX>
std::uint8_t pointChannel(BlockWrite& write) {
    return bindPoints(write, Type, WholeGroup, 1);
}
/// What a block's `remove` answers.
std::uint8_t releasePoint(std::uint16_t channel, HcChannelType type);

/// A status by which the module says that the point or its sensor is broken.
constexpr bool isSensorFault(std::uint8_t status) {
    const std::uint8_t reason = status & WITHOUT_LIMITS;
    return reason == BAD_DEVICE_FAILURE || reason == BAD_SENSOR_FAILURE;
}

/// XD_SCALE while the target is OOS. Its units are the module's too: the module has to accept them.
std::uint8_t writeTransducerScale(BlockWrite& write, std::uint16_t channel);

/// Bits of an output block's IO_OPTS.
enum FaultStateOption : std::uint16_t {
    FAULT_STATE_TO_VALUE = 1 << 6,
    FAULT_VALUE_AT_RESTART = 1 << 7,
    TARGET_TO_MAN_AFTER_FAULT = 1 << 8,
};

/// Makes a bound output point the blocks' in the I/O server, until it is released. `name` is the
/// block type as log lines have it.
void ownPoint(const char* name, std::uint16_t channel);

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
std::uint8_t writeCascadeInput(BlockWrite& write, const OutputPoint& point, std::uint16_t channel);

} // namespace blocks
