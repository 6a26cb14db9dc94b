#include "Recognition.h"

#include "Bindings.h"
#include "Channels.h"

namespace hsehost {
namespace {

/// OD index of a link's end, if the module has its block and that is known by now.
std::optional<std::uint32_t> indexOf(const std::vector<Place>& places, const Strategy::End& end) {
    const std::optional<Block>& block = places[end.block].block;
    return block ? std::optional(block->objectOf(end.item).index) : std::nullopt;
}

/// Whether the module has the link, between blocks that are known by now.
bool isThere(const Site& site, const std::vector<Place>& places, const Strategy::Link& link) {
    const auto output = indexOf(places, link.output), input = indexOf(places, link.input);
    const LinkObject* const source = output && input ? site.wiring.sourceOf(*input) : nullptr;
    return source && source->localIndex == *output;
}

class Recognition {
public:
    Recognition(const Site& site, const Strategy& strategy, std::vector<Place>& places)
        : _site(site), _strategy(strategy), _places(places) {}

    std::vector<Block> findBlocks() {
        std::ranges::stable_partition(_others, [this](const Block& block) {
            return _site.notes.stateOf(block) != State::HalfMade;
        });
        for (const Block& block : _others)
            _channels[block.index] = channelOf(_site.session, block);
        for (Place& place : _places)
            if (const auto channel = place.wanted->channel; channel.value_or(0) != 0)
                find(place, [&](const Place&, const Block& block) {
                    return drivesOutputs(*block.type) && _channels[block.index] == channel;
                });
        for (Place& place : _places)
            find(place, [](const Place& one, const Block& block) {
                return block.tag == one.wanted->tag || block.type->maximum == 1;
            });
        findRenamed();
        for (Place& place : _places)
            if (isMoved(place)) {
                _others.push_back(*place.block);
                place.block.reset();
            }
        std::erase_if(_others, std::mem_fn(&Block::isPermanent));
        return std::move(_others);
    }

private:
    /// Which lines a block must have had, to be one of the file under another tag.
    enum class Lines { OfFile, Any };

    /// Gives a block of the file the first one of those that are left. Answers whether it got one.
    template <typename CanBe>
    bool find(Place& place, CanBe canBe) {
        const auto block = std::ranges::find_if(_others, [&](const Block& other) {
            return !place.block && other.type == place.wanted->type && canBe(place, other);
        });
        if (block == _others.end())
            return false;
        place.block = *block;
        _others.erase(block);
        return true;
    }

    /// Gives blocks of the file the only one that they can be, if no more than `rivals` can be it.
    template <typename CanBe>
    void findOnly(CanBe canBe, std::ptrdiff_t rivals = 1) {
        for (bool hasFound = true; std::exchange(hasFound, false);)
            for (Place& place : _places) {
                const auto isIt = [&](const Block& block) { return canBe(place, block); };
                if (place.block || std::ranges::count_if(_others, isIt) != 1)
                    continue;
                const Block& block = *std::ranges::find_if(_others, isIt);
                const auto claims = [&](const Place& other) {
                    return !other.block && canBe(other, block);
                };
                if (std::ranges::count_if(_places, claims) <= rivals)
                    hasFound |= find(place, canBe);
            }
    }

    /// Begins with those of which only one can be meant, as they tell which their neighbours are.
    void findRenamed() {
        const auto isIt = std::bind_front(&Recognition::isRenamed, this, Lines::OfFile);
        do
            findOnly(isIt, std::ssize(_places));
        while (std::ranges::any_of(_places, [&](Place& place) { return find(place, isIt); }));
        // A block may get another tag and other lines or links at once. What stays tells which one
        // it is, where no other can be meant: a new one in its place would move what it drives.
        // With no neighbour that is known it would be another loop's.
        findOnly([this](const Place& place, const Block& block) {
            return _site.notes.offsetOf(block) && hasLinesOf(place, block, Lines::OfFile) &&
                   !isSucceeded(block, _places) &&
                   std::ranges::count(_others, place.wanted->tag, &Block::tag) == 0 &&
                   (_site.wiring.linksOf(block) == 0 ||
                    countLinks(place, block, std::nullopt) != 0);
        });
        findOnly(std::bind_front(&Recognition::isRenamed, this, Lines::Any));
    }

    /// Whether the module has the block under another tag, with the same links.
    bool isRenamed(Lines lines, const Place& place, const Block& block) const {
        const std::size_t links = _site.wiring.linksOf(block);
        return links != 0 && hasLinesOf(place, block, lines) &&
               links == countLinks(place, block, lines);
    }

    /// Whether a block can be one of the file that has another tag by now.
    bool hasLinesOf(const Place& place, const Block& block, Lines lines) const {
        return block.type == place.wanted->type &&
               (_site.notes.hadAll(block, *place.wanted) ||
                (lines == Lines::Any && !isReplaced(place, block)));
    }

    /// Whether the file has another point of the rack for the block, which leads to another device,
    /// or another block for its point. At a new one it would bring what it drives the measurement
    /// of another loop.
    bool isReplaced(const Place& place, const Block& block) const {
        const std::uint16_t channel = _channels.at(block.index);
        return place.wanted->channel.value_or(channel) != channel ||
               (channel != 0 && std::ranges::any_of(_places, [&](const Place& other) {
                    return &other != &place && other.wanted->channel == channel;
                }));
    }

    /// How many of the links that the file gives to one of its blocks are there, if it is this one.
    /// Its neighbours may have other tags too, if they have those lines.
    std::size_t countLinks(const Place& place, const Block& block,
                           std::optional<Lines> lines) const {
        const auto indexesOf = [&](const Strategy::End& end) {
            if (isOf(place, end))
                return std::vector{block.objectOf(end.item).index};
            if (const auto known = indexOf(_places, end))
                return std::vector{*known};
            std::vector<std::uint32_t> indexes;
            for (const Block& other : _others)
                if (lines && hasLinesOf(_places[end.block], other, *lines))
                    indexes.push_back(other.objectOf(end.item).index);
            return indexes;
        };
        std::size_t count = 0;
        for (const auto& [line, output, input] : _strategy.links)
            if (isOf(place, output) || isOf(place, input))
                count += std::ranges::any_of(indexesOf(input), [&](std::uint32_t index) {
                    const LinkObject* const source = _site.wiring.sourceOf(index);
                    return source &&
                           std::ranges::count(indexesOf(output), source->localIndex.get()) > 0;
                });
        for (const auto& [line, output] : _strategy.publications)
            count += isOf(place, output) && _site.wiring
                                                    .carrierOf({.localIndex = indexesOf(output)[0],
                                                                .service = LinkService::Publisher})
                                                    .FdaAddress != 0;
        for (const Strategy::Subscription& subscription : _strategy.subscriptions)
            if (isOf(place, subscription.input)) {
                const auto* const source = _site.wiring.sourceOf(indexesOf(subscription.input)[0]);
                count += source && source->service == LinkService::Subscriber;
            }
        return count;
    }

    /// A filter that has other neighbours on both sides would lead them from where it has been. A
    /// new one begins where they are.
    bool isMoved(const Place& place) const {
        return place.block && handsOn(*place.block->type) &&
               _site.wiring.linksOf(*place.block) != 0 &&
               std::ranges::none_of(_strategy.links, [&](const Strategy::Link& link) {
                   return (isOf(place, link.output) || isOf(place, link.input)) &&
                          isThere(_site, _places, link);
               });
    }

    bool isOf(const Place& place, const Strategy::End& end) const {
        return &_places[end.block] == &place;
    }

    const Site& _site;
    const Strategy& _strategy;
    std::vector<Place>& _places;
    std::vector<Block> _others = _site.application.blocks(); ///< that are left
    std::map<std::uint16_t, std::uint16_t> _channels; ///< in the rack, by the blocks' indexes
};

} // namespace

std::vector<Block> recognise(const Site& site, const Strategy& strategy,
                             std::vector<Place>& places) {
    return Recognition(site, strategy, places).findBlocks();
}

bool isSucceeded(const Block& block, const std::vector<Place>& places) {
    return std::ranges::any_of(places, [&](const Place& place) {
        return (place.isNew || !place.block) && place.wanted->tag == block.tag;
    });
}

Place* findOutdated(const Site& site, const Strategy& strategy, std::vector<Place>& places,
                    const std::vector<Block>& others) {
    const auto place = std::ranges::find_if(places, [&](const Place& one) {
        const auto isMissing = [&](const Strategy::Link& link) {
            return &places[link.output.block] == &one && !isThere(site, places, link);
        };
        return one.block && site.notes.stateOf(*one.block) == State::HalfMade &&
               (std::ranges::count(others, one.wanted->tag, &Block::tag) != 0 ||
                std::ranges::any_of(strategy.links, isMissing));
    });
    return place == places.end() ? nullptr : &*place;
}

} // namespace hsehost
