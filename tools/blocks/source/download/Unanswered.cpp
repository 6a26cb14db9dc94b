#include "download/Unanswered.h"

namespace hsehost {

using namespace blocks::names;

namespace {

/// Whether a controller or splitter at the beginning of the way hears the block at its end. One in
/// another module does if anybody there does.
bool isAnswered(const Site& site, const Diagram& diagram, const Way& way, const Block& block) {
    const auto isRemote = [&diagram](std::uint32_t input) {
        const Wire* const wire = diagram.wireTo(input);
        return wire && wire->link.service != LinkService::Local;
    };
    return std::ranges::any_of(way.drivers,
                               [&](auto* driver) { return diagram.hears(*driver, block); }) ||
           (std::ranges::any_of(way.inputs, isRemote) &&
            site.wiring.hasReader(block.objectOf("BKCAL_OUT").index));
}

std::string remedyFor(const Block& block, const Diagram& diagram, const Way& way) {
    if (block.type->indexOf(CAS_IN_D) != 0)
        return "put an STIME in front of it";
    if (way.drivers.empty())
        for (const std::uint32_t input : way.inputs)
            if (const Wire* const wire = diagram.wireTo(input))
                if (const Place* const motor = diagram.placeOf(wire->link.localIndex);
                    motor && motor->block->type->indexOf(CAS_IN_D) != 0)
                    return "put an STIME behind " + motor->block->tag;
    return "link " + block.tag +
           ".BKCAL_OUT to its controller's BKCAL_IN, or for two blocks to their splitter's (SSPLT)";
}

} // namespace

/// A demand that awaits an answer has a status of its own, which blocks between hand on or not. So
/// the module tells which ones do. No discrete output ever hears an answer.
void tellOfUnanswered(const Site& site, const Diagram& diagram) {
    const auto end = Clock::now() + std::chrono::seconds(2); // for the first values of all sources
    for (const Place& place : diagram.places) {
        const Block& block = *place.block;
        const bool isDiscrete = block.type->indexOf(CAS_IN_D) != 0;
        const std::uint16_t demand = block.type->indexOf(isDiscrete ? CAS_IN_D : CAS_IN);
        const Wire* const wire = demand != 0 ? diagram.wireTo(block.index + demand) : nullptr;
        if (!wire || !(place.plan->target() & blocks::CAS))
            continue;
        const Way way = diagram.wayTo(block.index + demand);
        if (!isDiscrete && isAnswered(site, diagram, way, block))
            continue;
        const std::uint32_t source = wire->link.localIndex;
        const auto quality = [&] {
            return site.session.read(application(source))[0] & blocks::QUALITY;
        };
        const auto isAwaited = [&] {
            return wire->link.service == LinkService::Local
                       ? isStarting(site, *site.application.owner(source))
                       : quality() == 0;
        };
        while (Clock::now() < end && isAwaited())
            site.session.pause(std::chrono::milliseconds(100));
        if (quality() == blocks::GOOD_CASCADE)
            tell(block.tag + " cannot go from Man to Cas: " + remedyFor(block, diagram, way));
    }
}

} // namespace hsehost
