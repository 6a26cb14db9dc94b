/*
 * Finds which blocks meet at the rack's points by walking over the module's blocks and comparing
 * channel numbers, where 0 means none. What changes passes through the journal, so that a failed
 * download can bring it back. For temperatures that is the part of keepTemperature, which
 * therefore belongs before the changes; shareTemperature compares what the module holds when it is
 * called.
 */
#include "download/Channels.h"

#include "text/Bindings.h"
#include <blocks/names/Io.h>
#include <rackio/Temperature.h>
#include <tools/TextFile.h>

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
    // A type without XD_SCALE counts as having no channel, so the test below ends this before its
    // scale is asked for.
    const std::uint16_t channel =
        input.type->indexOf(XD_SCALE) == 0 ? std::uint16_t{0} : channelOf(site.session, input);
    const std::uint8_t point = IOChannel(channel).point;
    // The number becomes part of a parameter name: point 3 leads to VALUE_RANGE_3, and 8 or more
    // to nothing.
    if (channel == 0 || point >= POINTS)
        return std::nullopt;
    for (const Block& block : site.application.blocks())
        if (measuresTemperatures(*block.type) &&
            shareModule(channel, channelOf(site.session, block)))
            return Point{input.objectOf("XD_SCALE"),
                         block.objectOf("VALUE_RANGE_" + std::to_string(point))};
    return std::nullopt;
}

} // namespace

bool freeChannel(const Site& site, const Block& wanting, std::uint16_t wanted) {
    // Blocks with one point, with some or with a whole group are not told apart here.
    bool isFreed = false;
    for (const Block& block : site.application.blocks()) {
        const auto [place, channel] = bindingOf(site.session, block);
        if (block.index == wanting.index || channel == 0 || !shareGroup(channel, wanted) ||
            site.keepsChannel(block, channel))
            continue;
        rest(site, block);
        site.journal.write(block, {place}, joined(be16(0)));
        isFreed = true;
    }
    return isFreed;
}

bool keepModules(const Site& site, const Block& declaring, const Strategy::Block& wanted) {
    bool hasBlocks = false;
    for (const Block& block : site.application.blocks()) {
        const std::uint16_t number = channelOf(site.session, block);
        const IOChannel channel(number);
        const auto type = typeIn(wanted, channel);
        // `type` has to be tested before `*type` is read. A slot that already has the wanted type
        // loses nothing, so its blocks need no keeping.
        if (number == 0 || !type ||
            site.session.read(declaring.slot(channel.rack, channel.slot).object).at(0) == *type)
            continue;
        // A misfit stops the download only for a block that stays on this channel. One that is to
        // leave it has its settings kept all the same.
        if (const std::string misfit = misfitIn(wanted, *block.type, number);
            !misfit.empty() && site.keepsChannel(block, number))
            throw Failure(tools::atLine(wanted.line, block.tag + ": " + misfit));
        site.journal.keep(block);
        hasBlocks = true;
    }
    return hasBlocks;
}

// --- temperatures --------------------------------------------------------------------------------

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
    // Only units are compared: 0 to 100 against 0 to 200 in the same units changes nothing.
    if (scale.units == range.units || ConvertTempUnit(scale.units) == 0)
        return;
    const Item item = parseItem(*input.type, "XD_SCALE");
    tell(site.application.nameOf(point->range.index) + ": " + textOf(item, bytesOf(range)) +
         " becomes " + textOf(item, bytesOf(scale)));
    try {
        rest(site, input);
        // This value was just read from the same parameter: the write itself makes the module pass
        // the units on to the point.
        site.session.write(point->scale, scale);
    } catch (Refusal& refusal) {
        refusal.explain("the sensor does not measure in the units, or the range, of " + input.tag +
                        ".XD_SCALE");
        throw;
    }
}

} // namespace hsehost
