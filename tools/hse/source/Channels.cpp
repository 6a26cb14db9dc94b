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

/// A TBH block has a parameter of its own, which may point on to STRATEGY.
std::optional<Binding> bindingOf(Session& session, const Block& block) {
    for (const blocks::ParameterName& name : {RRSGP, CHANNEL})
        if (const std::uint16_t index = block.type->indexOf(name)) {
            Object place = application(block.index + index);
            if (session.read<be16>(place) == blocks::BY_STRATEGY)
                place = block.objectOf("STRATEGY");
            return Binding{place, session.read<be16>(place)};
        }
    return std::nullopt;
}

/// Blocks with one point, with some or with a whole group are not told apart here.
bool mayOverlap(std::uint16_t one, std::uint16_t other) {
    const IOChannel a(one), b(other);
    return a.rack == b.rack && a.slot == b.slot && a.group == b.group;
}

/// All that a host can set in a block, the binding first.
std::vector<std::pair<Object, Buffer>> readSettings(Session& session, const Block& block,
                                                    const Binding& binding) {
    std::vector<std::pair<Object, Buffer>> settings{{binding.place, session.read(binding.place)}};
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* parameter = block.type->find(i);
         ++i)
        if (parameter->isStatic && parameter->write != blocks::rules::readOnly) {
            const Object place = application(block.index + i);
            settings.emplace_back(place, session.read(place));
        }
    return settings;
}

} // namespace

bool isBinding(const Item& item) {
    return item.parameter->name == CHANNEL || item.parameter->name == RRSGP;
}

bool declaresModules(const Item& item) {
    return std::string_view(item.parameter->name.text).starts_with("IO_TYPE_R");
}

std::uint16_t channelOf(Session& session, const Block& block) {
    const auto binding = bindingOf(session, block);
    return binding ? binding->channel : std::uint16_t{0};
}

/// Only these have inputs beside their channel.
bool drivesOutputs(const blocks::BlockType& type) {
    return type.indexOf(CHANNEL) != 0 &&
           std::ranges::count(type.parameters, blocks::Role::Input, &blocks::Parameter::role) > 0;
}

std::uint16_t outputChannelOf(const Strategy::Block& block) {
    const auto channel = std::ranges::find_if(
        block.settings, [](const Strategy::Setting& one) { return isBinding(one.item); });
    return channel == block.settings.end() || !drivesOutputs(*block.type)
               ? std::uint16_t{0}
               : answered<be16>(channel->value).get();
}

bool freeChannel(const Site& site, const Application& application, const Block& wanting,
                 std::uint16_t wanted,
                 const std::function<bool(const Block& block, std::uint16_t channel)>& keeps) {
    bool isFreed = false;
    for (const Block& block : application.blocks()) {
        const auto binding = bindingOf(site.session, block);
        if (block.index == wanting.index || !binding || binding->channel == 0 ||
            !mayOverlap(binding->channel, wanted) || keeps(block, binding->channel))
            continue;
        rest(site, block);
        site.journal.write(block, {binding->place, std::nullopt}, joined(be16(0)));
        isFreed = true;
    }
    return isFreed;
}

void rememberModules(const Site& site, const Application& application, const Block& declaring,
                     const Strategy::Block& wanted) {
    const auto changes = [&](const Strategy::Setting& setting) {
        const Buffer present = site.session.read(declaring.objectOf(setting.item));
        return declaresModules(setting.item) &&
               !std::ranges::equal(setting.value, std::span(present).first(setting.value.size()));
    };
    if (std::ranges::none_of(wanted.settings, changes))
        return;
    struct Bound {
        Block block;
        std::vector<std::pair<Object, Buffer>> settings;
    };
    std::vector<Bound> all;
    for (const Block& block : application.blocks())
        if (const auto binding = bindingOf(site.session, block); binding && binding->channel != 0)
            all.push_back({block, readSettings(site.session, block, *binding)});
    const auto bringBack = [&session = site.session](const Bound& bound) {
        const auto& [binding, channel] = bound.settings.front();
        if (session.read(binding) == channel)
            return;
        for (const auto& [place, value] : bound.settings)
            if (session.read(place) != value)
                writeAnyhow(session, bound.block, place, value);
    };
    site.journal.add([all, bringBack] {
        for (const bool isLast : {false, true}) // some need what another one sets up
            for (const Bound& bound : all)
                try {
                    bringBack(bound);
                } catch (const Refusal&) {
                    if (isLast)
                        throw;
                }
    });
}

} // namespace hsehost
