#include "download/Unanswered.h"

#include <blocks/names/Common.h>

namespace hsehost {
namespace {

/// Whether the values of an output come to an input, perhaps through other blocks or modules.
bool leads(const Site& site, std::uint32_t output, std::uint32_t input) {
    std::vector<std::uint32_t> way{input};
    std::set<const Block*> passed;
    for (std::size_t i = 0; i < way.size(); ++i) {
        const LinkObject* const link = site.wiring.sourceOf(way[i]);
        if (!link)
            continue;
        if (link->localIndex == output ||
            (link->service == LinkService::Subscriber && site.wiring.hasReader(output)))
            return true;
        const Block* const source = site.application.owner(link->localIndex);
        if (source && passed.insert(source).second)
            for (const auto& [index, one] : site.wiring.links())
                if (source->has(inputOf(one)))
                    way.push_back(inputOf(one));
    }
    return false;
}

} // namespace

/// A demand that awaits an answer has a status of its own, which blocks between hand on or not. So
/// the module tells which ones do. No discrete output ever hears an answer.
void tellOfUnanswered(const Site& site) {
    using namespace blocks::names;
    const auto end = Clock::now() + std::chrono::seconds(2); // for other modules' first values
    for (const Block& block : site.application.blocks()) {
        const bool isDiscrete = block.type->indexOf(CAS_IN_D) != 0;
        const std::uint16_t demand = block.type->indexOf(isDiscrete ? CAS_IN_D : CAS_IN);
        const LinkObject* const link =
            demand != 0 ? site.wiring.sourceOf(block.index + demand) : nullptr;
        if (!link ||
            (!isDiscrete && leads(site, block.objectOf("BKCAL_OUT").index, block.index + demand)))
            continue;
        const auto quality = [&] {
            return site.session.read(application(link->localIndex))[0] & blocks::QUALITY;
        };
        while (link->service == LinkService::Subscriber && quality() == 0 && Clock::now() < end)
            site.session.pause(std::chrono::milliseconds(100));
        if (quality() == blocks::GOOD_CASCADE &&
            (readModes(site.session, block).target & blocks::CAS))
            tell(block.tag + " cannot go from Man to Cas: " +
                 (isDiscrete ? "put an STIME in front of it"
                             : "link " + block.tag +
                                   ".BKCAL_OUT to its controller's BKCAL_IN, or for two blocks use "
                                   "a splitter (SSPLT)"));
    }
}

} // namespace hsehost
