/*
 * Brings a temperature point to the units of the AI block that reads it. `pointOf` pairs the two
 * by rack and slot, and both functions work on that pair: the block's XD_SCALE and the point's
 * VALUE_RANGE. `keepTemperature` hands the pair to the journal, `shareTemperature` writes the
 * block's scale once more when the units differ. An input without such a point is passed over.
 */
#include "Temperatures.h"

#include "Channels.h"
#include <blocks/names/Io.h>
#include <rackio/IoTypes.h>
#include <rackio/Temperature.h>

namespace hsehost {
namespace {

using namespace blocks::names;
using blocks::Scale;

/// The scale of an AI block, and the range of its point.
struct Point {
    Object scale, range;
};

std::optional<Point> pointOf(const Site& site, const Block& input) {
    constexpr std::uint8_t POINTS = 8;
    // A type without XD_SCALE gets channel 0, which ends the search before any other block is
    // looked at.
    const std::uint16_t channel =
        input.type->indexOf(XD_SCALE) == 0 ? std::uint16_t{0} : channelOf(site.session, input);
    const IOChannel point(channel);
    if (channel == 0 || point.point >= POINTS)
        return std::nullopt;
    for (const Block& block : site.application.blocks()) {
        if (!measuresTemperatures(*block.type))
            continue;
        const IOChannel module(channelOf(site.session, block));
        // The point does not have to match, it picks the object: an input on point 3 gets
        // VALUE_RANGE_3.
        if (point.rack == module.rack && point.slot == module.slot)
            return Point{input.objectOf("XD_SCALE"),
                         block.objectOf("VALUE_RANGE_" + std::to_string(point.point))};
    }
    return std::nullopt;
}

} // namespace

bool measuresTemperatures(const blocks::BlockType& type) {
    return type.indexOf(VALUE_RANGE_0) != 0;
}

void keepTemperature(const Site& site, const Block& input) {
    if (const std::optional<Point> point = pointOf(site, input))
        site.journal.keep(input, point->scale, point->range);
}

/// Of units that no sensor has, the module knows nothing, and the point keeps its own.
void shareTemperature(const Site& site, const Block& input) {
    const std::optional<Point> point = pointOf(site, input);
    if (!point)
        return;
    const auto scale = site.session.read<Scale>(point->scale);
    const auto range = site.session.read<Scale>(point->range);
    if (scale.units == range.units || ConvertTempUnit(scale.units) == 0)
        return;
    const Item item = parseItem(*input.type, "XD_SCALE");
    tell(site.application.nameOf(point->range.index) + ": " + textOf(item, bytesOf(range)) +
         " becomes " + textOf(item, bytesOf(scale)));
    try {
        rest(site, input);
        // This is the value just read from the same object. The act of writing counts, so it must
        // not be skipped as no change.
        site.session.write(point->scale, scale);
    } catch (Refusal& refusal) {
        refusal.explain("the sensor does not measure in the units, or the range, of " + input.tag +
                        ".XD_SCALE");
        throw;
    }
}

} // namespace hsehost
