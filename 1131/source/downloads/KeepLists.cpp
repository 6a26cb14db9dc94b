// Which data keep their values when the new program takes over, and which bools survive a restart.
//
// Four of the lists are streams of 16-bit numbers, cut into blocks anywhere: a number can begin in
// one block and end in the next.

#include "downloads/Commands.h"

#include <Platform/Log.h>

#include <algorithm>

namespace ladder {
namespace {

/// Gives every number of a block to `keep`, unless one of them is not `valid`. The first one may
/// have begun in the block before. The first block of a list calls `begin` before.
template <typename Valid, typename Begin, typename Keep>
HostResult takeNumbers(Command& command, Valid valid, Begin begin, Keep keep) {
    HalfNumber& half = command.staged.half[command.kind];
    std::array<std::uint8_t, LONGEST_MESSAGE> room;
    ByteWriter stream(room);
    if (half.waits && !command.block.first())
        stream.put(half.low);
    stream.bytes(command.data.rest());
    ByteReader bytes(stream.written());
    const auto numbers = bytes.records<le16>(bytes.left() / 2);
    if (!stream.good() || !std::ranges::all_of(numbers, valid))
        return LADDER_FAILED;
    if (command.block.first())
        begin();
    std::ranges::for_each(numbers, keep);
    half = bytes.left() ? HalfNumber{true, bytes.byte()} : HalfNumber{};
    return LADDER_DONE;
}

HostResult keepValues(Command& command, std::bitset<NUM_VALUES>& kept, be16& extent) {
    return takeNumbers(
        command, [](std::uint16_t index) { return index < NUM_VALUES; },
        [&] {
            kept.reset();
            extent = 0;
        },
        [&](std::uint16_t index) {
            kept.set(index);
            extent = std::max<std::uint16_t>(extent, index + 1);
        });
}

struct BoolRange {
    std::uint16_t first;
    be16 SExtent::* extent;
};
constexpr BoolRange BOOL_RANGES[] = {
    {FIRST_TEMPORARY_BOOL, &SExtent::uiRangeBoolTemp},
    {FIRST_FUNCTION_BOOL, &SExtent::uiRangeBoolFunction},
    {FIRST_BLOCK_BOOL, &SExtent::uiRangeBoolFFB},
    {FIRST_USER_BOOL, &SExtent::uiRangeBoolUser},
};

void extendRange(SExtent& extent, std::uint16_t index) {
    const BoolRange& range =
        *std::ranges::find_if(BOOL_RANGES, [&](auto& r) { return index >= r.first; });
    be16& used = extent.*range.extent;
    used = std::max<std::uint16_t>(used, index - range.first + 1);
}

} // namespace

HostResult DwLong(Command& command) {
    return keepValues(command, command.staged.keepLD, command.staged.uiLongRangeD);
}

HostResult DwFloat(Command& command) {
    return keepValues(command, command.staged.keepFD, command.staged.uiFloatRangeD);
}

HostResult DwBool(Command& command) {
    StagedDownload& staged = command.staged;
    const HostResult result = takeNumbers(
        command, [](std::uint16_t index) { return index < NUM_BOOLS; },
        [&] {
            staged.keepB.reset();
            for (const BoolRange& range : BOOL_RANGES)
                staged.*range.extent = 0;
        },
        [&](std::uint16_t index) {
            staged.keepB.set(index);
            extendRange(staged, index);
        });
    if (result == LADDER_DONE)
        staged.uiBRetainEnd = FIRST_TEMPORARY_BOOL - 1 + staged.uiRangeBoolTemp;
    return result;
}

HostResult DwReal(Command& command) {
    return takeNumbers(
        command, [](std::uint16_t channel) { return localPoint(channel).has_value(); }, [] {},
        [&](std::uint16_t channel) {
            const std::size_t point = *localPoint(channel);
            command.staged.aucRetainPointMask[point / 8] |= 1 << point % 8;
            command.staged.declaresModules = true; // the I/O server learns who drives the point
        });
}

HostResult DwBoolRet(Command& command) {
    auto& list = command.staged.uiBoolRetentive;
    const auto indexes = command.data.records<le16>(command.data.left() / 2);
    if (indexes.size() > list.size()) {
        UdpLogMsg("Exceeding limit of Bool Retentive");
        return LADDER_FAILED;
    }
    list.fill(NO_INDEX);
    std::ranges::copy(indexes, list.begin());
    return LADDER_DONE;
}

} // namespace ladder
