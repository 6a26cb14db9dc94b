/*
 * Finds the rack channel that a block uses, in the module or in a strategy's settings, and deals
 * with blocks that stand in the way of new ones. One path clears the channels of overlapping
 * blocks, the other has the journal keep blocks whose slot gets another module type. Both go
 * through the application's blocks and take channel 0 for none.
 */
#include "Channels.h"

#include <blocks/RackPoint.h>
#include <blocks/names/Io.h>

namespace hsehost {
namespace {

using namespace blocks::names;

struct Binding {
    Object place;
    std::uint16_t channel;
};

/// Empty where the type has none. A TBH block has a parameter of its own, which may point on to
/// STRATEGY.
Binding bindingOf(Session& session, const Block& block) {
    // An index of 0 means that the type lacks the parameter. RRSGP goes first if a type has both.
    for (const blocks::ParameterName& name : {RRSGP, CHANNEL})
        if (const std::uint16_t index = block.type->indexOf(name)) {
            Object place = application(block.index + index);
            if (session.read<be16>(place) == blocks::BY_STRATEGY)
                place = block.objectOf("STRATEGY");
            // The place is where the number stands, after a redirection STRATEGY, so freeChannel
            // clears the parameter that counts.
            return {place, session.read<be16>(place)};
        }
    return {};
}

/// Blocks with one point, with some or with a whole group are not told apart here.
bool mayOverlap(std::uint16_t one, std::uint16_t other) {
    // Channels that differ only in their point overlap.
    const IOChannel a(one), b(other);
    return a.rack == b.rack && a.slot == b.slot && a.group == b.group;
}

} // namespace

bool isBinding(const Item& item) {
    return item.parameter->name == CHANNEL || item.parameter->name == RRSGP;
}

std::uint16_t channelOf(Session& session, const Block& block) {
    return bindingOf(session, block).channel;
}

/// Only these have inputs beside their channel.
bool drivesOutputs(const blocks::BlockType& type) {
    return type.indexOf(CHANNEL) != 0 && hasInputs(type);
}

std::optional<std::uint16_t> channelIn(const Strategy::Block& block) {
    for (const Strategy::Setting& setting : block.settings)
        if (isBinding(setting.item))
            return answered<be16>(setting.value).get();
    return std::nullopt;
}

bool freeChannel(const Site& site, const Block& wanting, std::uint16_t wanted) {
    bool isFreed = false;
    for (const Block& block : site.application.blocks()) {
        const auto [place, channel] = bindingOf(site.session, block);
        // Blocks that keep their channel do not count for the answer either.
        if (block.index == wanting.index || channel == 0 || !mayOverlap(channel, wanted) ||
            site.keepsChannel(block, channel))
            continue;
        rest(site, block);
        site.journal.write(block, {place}, joined(be16(0)));
        isFreed = true;
    }
    return isFreed;
}

std::optional<std::uint8_t> typeIn(const Strategy::Block& declaring, const IOChannel& channel) {
    const std::string rack = "IO_TYPE_R" + std::to_string(channel.rack);
    // Elements count from 1 and slots from 0; element 0 is the whole array. Two bytes set from
    // element 3 on cover slots 2 and 3, and slot 3 gets the byte at 3 - 2 = 1.
    for (const auto& [line, item, value] : declaring.settings)
        if (const std::size_t first = item.element == 0 ? 0 : item.element - 1;
            item.parameter->name.text == rack && channel.slot >= first &&
            channel.slot < first + value.size())
            return value[channel.slot - first];
    return std::nullopt;
}

bool keepModules(const Site& site, const Block& declaring, const Strategy::Block& wanted) {
    bool hasBlocks = false;
    for (const Block& block : site.application.blocks()) {
        const std::uint16_t number = channelOf(site.session, block);
        const IOChannel channel(number);
        const auto type = typeIn(wanted, channel);
        // Nothing is kept for a slot that the strategy does not set, or that already has the
        // wanted type.
        if (number == 0 || !type ||
            site.session.read(declaring.slot(channel.rack, channel.slot).object).at(0) == *type)
            continue;
        site.journal.keep(block);
        hasBlocks = true;
    }
    return hasBlocks;
}

} // namespace hsehost
