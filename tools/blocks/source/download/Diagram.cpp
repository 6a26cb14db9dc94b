/*
 * Translates between the ends of links in the file and OD indexes in the module, and follows links
 * backwards from an input. Places stand in the order of the strategy's blocks, so one number
 * serves for both. Nothing is remembered between calls: the answers change as blocks are made and
 * wires are found.
 */
#include "download/Diagram.h"

#include "download/Filters.h"

namespace hsehost {

std::uint32_t Diagram::indexOf(const Strategy::End& end) const {
    const std::optional<Block>& block = places[end.block].block;
    return block ? block->objectOf(end.item).index : 0;
}

const Place* Diagram::placeOf(std::uint32_t index) const {
    const auto place = std::ranges::find_if(
        places, [index](const Place& one) { return one.block && one.block->has(index); });
    return place == places.end() ? nullptr : &*place;
}

bool Diagram::isNew(std::uint32_t index) const {
    const Place* const place = placeOf(index);
    return place && place->isNew;
}

// Not the opposite of `isNew`: for an index of no block in the file, both are false.
bool Diagram::isOld(std::uint32_t index) const {
    const Place* const place = placeOf(index);
    return place && !place->isNew;
}

const Wire* Diagram::wireTo(std::uint32_t input) const {
    const auto wire = std::ranges::find_if(
        wires, [input](const Wire& one) { return inputOf(one.link) == input; });
    return wire == wires.end() ? nullptr : &*wire;
}

bool Diagram::isFedLate(std::uint32_t input) const {
    const Wire* const wire = wireTo(input);
    return wire && wire->isLate;
}

Way Diagram::wayTo(std::uint32_t input, bool beginsAtLadder) const {
    const auto follows = [](const blocks::BlockType& type) { // the block behind it
        return type.indexOf(blocks::names::BKCAL_IN) != 0 ||
               type.indexOf(blocks::names::BKCAL_IN_1) != 0;
    };
    Way way{{input}, {}, {}};
    // Blocks may feed each other in a ring. Each is passed once, so the search ends.
    std::set<std::size_t> passed;
    // The list grows while it is walked, hence the index. If a filter feeds the input and a
    // controller feeds the filter, the filter's input is added and searched next; there the
    // controller becomes a driver, and its own inputs are not followed.
    for (std::size_t i = 0; i < way.inputs.size(); ++i)
        for (const auto& [line, output, fed] : strategy.links) {
            const Place& place = places[output.block];
            if (indexOf(fed) != way.inputs[i] ||
                (beginsAtLadder && place.block->type->blockClass == blocks::BlockClass::FlexFB))
                continue;
            else if (follows(*place.block->type))
                way.drivers.insert(&place);
            else if (passed.insert(output.block).second) {
                if (isFilter(*place.block->type))
                    way.filters.push_back(&*place.block);
                for (const Strategy::Link& link : strategy.links)
                    if (link.input.block == output.block)
                        way.inputs.push_back(indexOf(link.input));
            }
        }
    return way;
}

bool Diagram::hears(const Place& driver, const Block& block) const {
    const auto isAnswer = [&](std::uint32_t input) {
        const Wire* const wire = wireTo(input);
        return wire && wire->link.service == LinkService::Local &&
               wire->link.localIndex == block.objectOf("BKCAL_OUT").index;
    };
    return std::ranges::any_of(BACK_CALCULATIONS, [&](const blocks::ParameterName& name) {
        // An index within the type, 0 if it lacks the parameter. For a block at 300, 27 means
        // input 327.
        const std::uint16_t told = driver.block->type->indexOf(name);
        return told != 0 && std::ranges::any_of(wayTo(driver.block->index + told).inputs, isAnswer);
    });
}

} // namespace hsehost
