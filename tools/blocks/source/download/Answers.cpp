#include "download/Answers.h"

#include <blocks/names/Common.h>

namespace hsehost {
namespace {

using namespace blocks::names;

/// OD index of what the block has under one of two names, of which its type knows one; else 0.
std::uint32_t indexOf(const Block& block, blocks::ParameterName analog,
                      blocks::ParameterName discrete) {
    const std::uint16_t index =
        std::max(block.type->indexOf(analog), block.type->indexOf(discrete));
    return index == 0 ? 0 : block.index + index;
}

std::uint32_t demandOn(const Block& block) {
    return indexOf(block, CAS_IN, CAS_IN_D);
}

/// The outputs at which the way to an input begins, perhaps through blocks that only compute.
std::set<std::uint32_t> originsOf(const Site& site, std::uint32_t input) {
    std::set<std::uint32_t> origins;
    std::vector<std::uint32_t> way{input};
    std::set<const Block*> passed;
    for (std::size_t i = 0; i < way.size(); ++i) {
        const LinkObject* const link = site.wiring.sourceOf(way[i]);
        if (!link || link->service != LinkService::Local)
            continue;
        const Block* const source = site.application.owner(link->localIndex);
        if (demandOn(*source) != 0 || source->type->indexOf(BKCAL_IN) != 0)
            origins.insert(link->localIndex);
        else if (passed.insert(source).second)
            for (const auto& [index, one] : site.wiring.links())
                if (source->has(inputOf(one)))
                    way.push_back(inputOf(one));
    }
    return origins;
}

/// The input by which a block hears of what its output drives: BKCAL_IN_1 for OUT_1. 0 for an
/// output that awaits nothing.
std::uint32_t answerTo(const Block& driver, std::uint32_t output) {
    const std::string name = driver.type->find(output - driver.index)->name.text;
    for (std::uint16_t i = 0; i < driver.type->numberOfParameters; ++i)
        if (name.starts_with(OUT.text) &&
            driver.type->find(i)->name.text == BKCAL_IN.text + name.substr(3))
            return driver.index + i;
    return 0;
}

/// What keeps the answer of a block from the outputs that drive it: a link or a block that the file
/// lacks; empty for nothing.
std::string lackOf(const Site& site, const Block& block, const std::set<std::uint32_t>& outputs) {
    const Application& all = site.application;
    const std::uint32_t answer = indexOf(block, BKCAL_OUT, BKCAL_OUT_D);
    if (outputs.empty()) // another module drives it
        return site.wiring.hasReader(answer) ? "" : "\"publish " + all.nameOf(answer) + "\"";
    std::string lack;
    for (const std::uint32_t output : outputs) {
        const Block& driver = *all.owner(output);
        const std::uint32_t input = answerTo(driver, output);
        const std::set<std::uint32_t> answers = originsOf(site, input);
        if (answers.contains(answer))
            return "";
        const bool isShared = std::ranges::any_of(answers, [&](std::uint32_t other) {
            return originsOf(site, demandOn(*all.owner(other))).contains(output);
        });
        if (input != 0 && !isShared)
            lack = "\"link " + all.nameOf(answer) + " " + all.nameOf(input) + "\"";
        else
            lack = (isShared                             ? "a splitter (SSPLT)"
                    : block.type->indexOf(CAS_IN_D) != 0 ? "an STIME"
                                                         : "an SLLAG") +
                   (" between " + driver.tag + " and " + block.tag);
    }
    return lack;
}

/// Whether the block is to take a demand of a kind that awaits its answer. A block between passes
/// that kind on or not; what drives it directly may only not have begun yet.
bool hasToAnswer(const Site& site, const Block& block, const std::set<std::uint32_t>& outputs) {
    const LinkObject& link = *site.wiring.sourceOf(demandOn(block));
    const auto quality = [&] {
        return site.session.read(application(link.localIndex)).at(0) & blocks::QUALITY;
    };
    if (!(readModes(site.session, block).target & blocks::CAS))
        return false;
    for (int i = 0; i < 20 && link.service == LinkService::Subscriber && quality() == 0; ++i)
        site.session.pause(std::chrono::milliseconds(100)); // the first value is on its way
    return quality() == blocks::GOOD_CASCADE ||
           (quality() != blocks::GOOD && outputs.contains(link.localIndex));
}

} // namespace

void tellOfUnanswered(const Site& site) {
    for (const Block& block : site.application.blocks()) {
        if (!site.wiring.sourceOf(demandOn(block)))
            continue;
        const std::set<std::uint32_t> outputs = originsOf(site, demandOn(block));
        if (const std::string lack = lackOf(site, block, outputs);
            !lack.empty() && hasToAnswer(site, block, outputs))
            tell(block.tag + " cannot go from Man to Cas: it needs " + lack);
    }
}

} // namespace hsehost
