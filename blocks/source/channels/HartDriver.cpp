// The points of a HART module. A group is one loop: the variables of its device, then its current.
// The loop's TBH block sets it up; other blocks can be bound only after it.
//
// An output is always the current, whatever point its block names. A whole group of outputs are the
// currents of all eight loops.

#include "channels/IoTypeInfo.h"

#include <rackio/HartImage.h>

#include <cmath>

namespace blocks {

namespace {

ImageHart& imageOf(const IoPoints& points) {
    return *points.area.as<ImageHart>();
}

/// The outputs that the points stand for, as points of one group.
IoPoints loopsOf(const IoPoints& points) {
    // For a single output the loop's number takes the place of the point: group 5 becomes first 5,
    // count 1. A whole group becomes loops 0 to 7.
    return points.wholeGroup ? IoPoints{points.area, 0, 0, HART_LOOPS, true}
                             : IoPoints{points.area, 0, points.group, 1, false};
}

bool ConvInHart(const IoPoints& points, std::uint8_t point, FloatStatus& value) {
    const HartLoop& loop = imageOf(points).loops[points.group];
    const HartVariable& variable = loop.variables[point];
    // While the loop is being configured the status is replaced, but the value passes as it is.
    // Trouble shows in the status alone, as the result is always true.
    value = {loop.configuring ? HART_OUT_OF_SERVICE : variable.status, variable.value};
    return true;
}

bool ConvOutHart(const IoPoints& points, std::uint8_t point, const FloatStatus& value) {
    ImageHart& image = imageOf(points);
    // Leaves the loop's last current in place, and convert turns the false into HC_FAULTY.
    if (!std::isfinite(value.value))
        return false;
    HartLoop& loop = image.loops[points.wholeGroup ? point : points.group];
    // An unclaimed current is dropped without a sign in the result.
    if (points.isClaimed)
        loop.variables[HART_CURRENT] = {value.status, value.value};
    return !image.faults;
}

/// Takes or gives back points of some loops: all of them, or none.
HcResult bindLoops(std::span<HartLoop> loops, std::uint16_t mask, std::uint16_t wanted) {
    // Checked in a pass of its own, so that a refusal at a later loop leaves the earlier ones
    // unchanged. Giving back always passes, since wanted is then 0.
    for (const HartLoop& loop : loops)
        if (loop.inUse & wanted)
            return HC_REFUSED;
    // Bits outside the mask stay: inUse 0x03 with mask and wanted 0x04 becomes 0x07, and with
    // wanted 0 it is 0x03 again.
    for (HartLoop& loop : loops)
        loop.inUse = (loop.inUse & ~mask) | wanted;
    return HC_DONE;
}

HcResult bind(const IoPoints& points, bool outputs, std::uint8_t value) {
    auto& all = imageOf(points).loops;
    // The transducer is demanded for taking but not for giving back, so points can be returned
    // after the loop's transducer has gone.
    if (value && !all[points.group].transducer)
        return HC_REFUSED;
    const IoPoints loops = outputs ? loopsOf(points) : IoPoints{{}, 0, points.group, 1};
    const std::uint16_t mask = outputs ? 1 << HART_CURRENT : maskOf(points);
    // For a whole group of inputs the value is itself the set of points, so 0x05 takes points 0
    // and 2; otherwise a value that is not 0 takes the masked points and 0 gives them back.
    const std::uint16_t wanted = points.wholeGroup && !outputs ? value : value ? mask : 0;
    return bindLoops(std::span(all).subspan(loops.first, loops.count), mask, wanted);
}

/// Of an item that is read and written as it is; empty for another.
std::span<std::uint8_t> plainItem(const IoPoints& points, HcItem item) {
    // The spans lie in the image itself, so copying into one changes the loop at once.
    HartLoop& loop = imageOf(points).loops[points.group];
    switch (item) {
    case HC_CONFIGURING:
        return memoryOf(loop.configuring);
    case HC_TRANSDUCER_BLOCK:
        return memoryOf(loop.block);
    case HC_VARIABLE_CODES:
        return loop.codes;
    case HC_SAFE_BEHAVIOUR:
        return memoryOf(loop.safeBehaviour);
    case HC_COMMAND_STATUS:
        return memoryOf(loop.commandStatus);
    default:
        return {};
    }
}

HcResult copyItem(std::span<const std::uint8_t> from, std::span<std::uint8_t> to) {
    return !from.empty() && ByteWriter(to).bytes(from).good() ? HC_DONE : HC_NO_MODULE;
}

template <bool Outputs>
HcResult WrCfgHart(const IoPoints& points, HcItem item, std::span<const std::uint8_t> data) {
    ImageHart& image = imageOf(points);
    HartLoop& loop = image.loops[points.group];
    switch (item) {
    case HC_POINTS_IN_USE:
        return bind(points, Outputs, ByteReader(data).byte());
    case HC_TRANSDUCER:
        return writeBits(loop.transducer, points, HC_POINTS_IN_USE, data);
    case HC_FAULT_VALUE:
        return writeEach<befloat>(loopsOf(points), data, [&](int number, float value) {
            // The number is that of the loop; a value that is not finite is refused and the old
            // one stays.
            if (std::isfinite(value))
                image.faultValues[number] = value;
            return std::isfinite(value) ? HC_DONE : HC_REFUSED;
        });
    case HC_FAULT_SELECT:
        return writeBits(image.faultSelection, loopsOf(points), item, data);
    case HC_UNITS: // a loop carries mA
        return HC_DONE;
    case HC_REQUESTS:
        // Requests add up: 0x04 written while 0x01 is still set gives 0x05, and a write cannot
        // take one back.
        image.requests |= ByteReader(data).take<be32>();
        return HC_DONE;
    // A command goes to the frame, but reading the same item gives the answer.
    case HC_COMMAND:
        return copyItem(data, loop.frame);
    default:
        return copyItem(data, plainItem(points, item));
    }
}

HcResult RdCfgHart(const IoPoints& points, HcItem item, std::span<std::uint8_t> room) {
    ImageHart& image = imageOf(points);
    HartLoop& loop = image.loops[points.group];
    // Moved down so that the first named point is bit 0: with inUse 0x06, point 2 reads as 0x04 >>
    // 2 = 1.
    std::uint8_t inUse = static_cast<std::uint8_t>((loop.inUse & maskOf(points)) >> points.first);
    switch (item) {
    case HC_POINTS_IN_USE:
        return copyItem(memoryOf(inUse), room);
    case HC_TRANSDUCER:
        return copyItem(memoryOf(loop.transducer), room);
    case HC_FAULT_VALUE:
        return copyItem(memoryOf(image.faultValues[points.group]), room);
    case HC_FAULT_SELECT:
        return copyItem(memoryOf(image.faultSelection), room);
    case HC_OUTPUT: {
        const IoPoints loops = loopsOf(points);
        ByteWriter currents(room);
        for (const HartLoop& each : std::span(image.loops).subspan(loops.first, loops.count))
            currents.put(each.variables[HART_CURRENT].value);
        return currents.good() ? HC_DONE : HC_NO_MODULE;
    }
    case HC_REQUESTS:
        return copyItem(memoryOf(image.requests), room);
    case HC_COMMAND:
        return copyItem(loop.answer, room);
    case HC_COUNTERS:
        return copyItem(memoryOf(loop.counters), room);
    case HC_MESSAGE:
        return copyItem(memoryOf(loop.device.message), room);
    default:
        return copyItem(plainItem(points, item), room);
    }
}

// Faults concern the module and not one loop: while they are not 0, ConvOutHart fails for every
// loop and HcGetModStatus reports the slot.
std::uint8_t faultsOf(BlocksRef area) {
    return area.as<ImageHart>()->faults;
}

} // namespace

// Without writeAnalog, bind refuses an Ao channel on this module.
constinit const IoTypeInfo kHartInputDriver{
    .readAnalog = ConvInHart, .WrCfg = WrCfgHart<false>, .RdCfg = RdCfgHart, .faults = faultsOf};
constinit const IoTypeInfo kHartOutputDriver{.readAnalog = ConvInHart,
                                             .writeAnalog = ConvOutHart,
                                             .WrCfg = WrCfgHart<true>,
                                             .RdCfg = RdCfgHart,
                                             .faults = faultsOf};

} // namespace blocks
