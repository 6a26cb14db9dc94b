#include "download/Recognition.h"

#include "download/Channels.h"
#include "download/Filters.h"
#include "text/Bindings.h"
#include <blocks/names/Common.h>
#include <tools/TextFile.h>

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

/// Where values come from or go to: a block that leads on, or a point at which their way ends.
struct Point {
    enum : std::uint32_t { BLOCK, RACK, LADDER, OTHERS }; ///< no FDA addresses
    std::uint32_t place; ///< one of these, or of another module's value the FDA address
    std::uint32_t number = 0;
    std::uint32_t parameter = 0; ///< of a block that has a whole group of the rack's points
    auto operator<=>(const Point&) const = default;
};
using Points = std::set<Point>;

struct End {
    Point point;
    blocks::ParameterName name = {};
};

/// A link, seen from one of its ends.
struct Step {
    End from, to;
    bool isUpstream;
};
using Steps = std::vector<Step>;

/// The points to which a way leads that begins with the step.
Points follow(const Steps& steps, const Step& first) {
    std::vector<Point> passed{first.to.point};
    for (std::size_t i = 0; i < passed.size(); ++i)
        for (const auto& [from, to, isUpstream] : steps)
            if (passed[i].place == Point::BLOCK && from.point == passed[i] &&
                isUpstream == first.isUpstream && std::ranges::count(passed, to.point) == 0)
                passed.push_back(to.point);
    std::erase_if(passed, [](const Point& point) { return point.place == Point::BLOCK; });
    return {passed.begin(), passed.end()};
}

/// What a block measures and moves, also through other blocks.
struct Reach {
    Points measured, moved;
    /// The same for each link, by the names at its two ends.
    std::map<std::pair<std::uint16_t, std::uint16_t>, Points> links;

    Reach(const Steps& steps, const Point& block) {
        for (const Step& step : steps) {
            if (step.from.point != block)
                continue;
            const Points points = follow(steps, step);
            (step.isUpstream ? measured : moved).insert(points.begin(), points.end());
            links[{step.from.name.number, step.to.name.number}].insert(points.begin(),
                                                                       points.end());
        }
    }

    bool isSame(const Reach& other) const {
        return measured == other.measured && moved == other.moved &&
               !(measured.empty() && moved.empty());
    }
    /// Whether points have only come or only gone, on one side, and half of the links are still
    /// there.
    bool isSimilar(const Reach& other) const {
        const auto agree = [](const Points& one, const Points& two) {
            return std::ranges::includes(one, two) || std::ranges::includes(two, one);
        };
        const auto isThere = [&](const auto& link) {
            const auto present = other.links.find(link.first);
            return present != other.links.end() && agree(link.second, present->second);
        };
        const auto kept = static_cast<std::size_t>(std::ranges::count_if(links, isThere));
        return agree(measured, other.measured) && agree(moved, other.moved) &&
               (measured == other.measured || moved == other.moved) && kept != 0 &&
               2 * kept >= std::max(links.size(), other.links.size());
    }
};

class Recognition {
public:
    Recognition(const Site& site, const Strategy& strategy, const std::vector<Source>& sources,
                std::vector<Place>& places)
        : _site(site), _strategy(strategy), _sources(sources), _places(places) {}

    std::vector<Block> findBlocks() {
        std::ranges::stable_partition(_others, [this](const Block& block) {
            return _site.notes.stateOf(block) != State::HalfMade;
        });
        for (const Block& block : _others)
            _channels[block.index] = channelOf(_site.session, block);
        const auto isAtChannel = [this](const Place& place, const Block& block) {
            const std::uint16_t channel = _channels.at(block.index);
            return channel != 0 && place.wanted->channel == channel;
        };
        find([&](const Place& place, const Block& block) {
            return drivesOutputs(*block.type) && isAtChannel(place, block);
        });
        find([](const Place& place, const Block& block) {
            return block.tag == place.wanted->tag || block.type->maximum == 1;
        });
        find(isAtChannel);
        findByReach(stepsOfFile(), stepsOfModule());
        for (Place& place : _places)
            if (isMoved(place)) {
                _others.push_back(*place.block);
                place.block.reset();
            }
        std::erase_if(_others, std::mem_fn(&Block::isPermanent));
        return std::move(_others);
    }

private:
    /// Gives each block of the file that has none yet the first one that it can be.
    template <typename CanBe>
    void find(CanBe canBe) {
        for (Place& place : _places) {
            const auto block = std::ranges::find_if(_others, [&](const Block& other) {
                return !place.block && other.type == place.wanted->type && canBe(place, other);
            });
            if (block == _others.end())
                continue;
            place.block = *block;
            _others.erase(block);
        }
    }

    /// Of several blocks with the same reach, the one that starts when the file's does comes first.
    void findByReach(const Steps& next, const Steps& present) {
        std::map<const Place*, Reach> wanted;
        for (std::uint32_t i = 0; i < _places.size(); ++i)
            if (!_places[i].block)
                wanted.emplace(&_places[i], Reach(next, {Point::BLOCK, i}));
        std::map<std::uint16_t, Reach> reaches;
        for (const Block& block : _others)
            reaches.emplace(block.index, Reach(present, endOf(block.index).point));
        const auto isSame = [&](const Place& place, const Block& block) {
            return wanted.at(&place).isSame(reaches.at(block.index));
        };
        find([&](const Place& place, const Block& block) {
            return isSame(place, block) && place.wanted->offset == _site.notes.offsetOf(block);
        });
        find(isSame);
        find([&](const Place& place, const Block& block) {
            return wanted.at(&place).isSimilar(reaches.at(block.index));
        });
    }

    /// Leaves out what tells a block where the one behind it is.
    static void add(Steps& steps, const End& output, const End& input) {
        if (isBackCalculation(input.name))
            return;
        steps.push_back({output, input, false});
        steps.push_back({input, output, true});
    }

    Steps stepsOfFile() const {
        Steps steps;
        for (const auto& [line, output, input] : _strategy.links)
            tools::forLine(line, [&] { add(steps, endOf(output), endOf(input)); });
        for (const auto& [line, output] : _strategy.publications)
            tools::forLine(line, [&] { add(steps, endOf(output), {{Point::OTHERS}}); });
        for (std::size_t i = 0; i < _sources.size(); ++i)
            tools::forLine(_strategy.subscriptions[i].line, [&] {
                add(steps, {{_sources[i].fdaAddress, _sources[i].index}},
                    endOf(_strategy.subscriptions[i].input));
            });
        return steps;
    }

    Steps stepsOfModule() const {
        Steps steps;
        for (const auto& [index, link] : _site.wiring.links())
            if (link.service == LinkService::Local)
                add(steps, endOf(link.localIndex), endOf(link.remoteIndex));
            else if (link.service == LinkService::Publisher)
                add(steps, endOf(link.localIndex), {{Point::OTHERS}});
            else if (link.service == LinkService::Subscriber)
                add(steps, {{_site.wiring.carrierOf(link).FdaAddress, link.remoteIndex}},
                    endOf(link.localIndex));
        return steps;
    }

    /// A block that is known is where the module has it.
    End endOf(const Strategy::End& end) const {
        const Place& place = _places[end.block];
        if (place.block)
            return endOf(place.block->objectOf(end.item).index);
        return {pointAt(place.wanted->channel.value_or(0), end.item.relativeIndex, end.block),
                end.item.parameter->name};
    }
    End endOf(std::uint32_t index) const {
        const Block* const block = _site.application.owner(index);
        const auto item = static_cast<std::uint16_t>(block ? index - block->index : 0);
        const auto* const parameter = block ? block->type->find(item) : nullptr;
        if (!parameter)
            return {{block ? Point::LADDER : Point::BLOCK, index}};
        return {pointAt(_channels.at(block->index), item, block->index), parameter->name};
    }
    static Point pointAt(std::uint16_t channel, std::uint16_t item, std::size_t block) {
        constexpr std::uint8_t GROUP = 9; // stands for all of its points
        if (channel == 0)
            return {Point::BLOCK, static_cast<std::uint32_t>(block)};
        return {Point::RACK, channel, IOChannel(channel).point == GROUP ? item : 0u};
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
    const std::vector<Source>& _sources; ///< of the strategy's subscriptions
    std::vector<Place>& _places;
    std::vector<Block> _others = _site.application.blocks(); ///< that are left
    std::map<std::uint16_t, std::uint16_t> _channels; ///< in the rack, by the blocks' indexes
};

} // namespace

std::vector<Block> recognise(const Site& site, const Strategy& strategy,
                             const std::vector<Source>& sources, std::vector<Place>& places) {
    return Recognition(site, strategy, sources, places).findBlocks();
}

bool isSucceeded(const Block& block, const std::vector<Place>& places) {
    return std::ranges::any_of(places, [&](const Place& place) {
        return (place.isNew || !place.block) && place.wanted->tag == block.tag;
    });
}

Place* findHalfMade(const Site& site, const Strategy& strategy, std::vector<Place>& places,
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
