// Blocks that ask each other, such as the formulas of two directions that exclude each other.
//
// Each turns Bad when an input fails, and the next one with it: in a circle they would stay so for
// ever, as each hears the failure that it has told. So what comes round in a circle counts as good
// while no block of the circle has another reason to fail.
//
// They all begin again in the same macrocycle, after a whole one without a failure. By then each
// has seen its inputs, and no output still shows a value that its block has left meanwhile.

#include "framework/InternalLinks.h"

#include <blocks/Inputs.h>

#include <array>
#include <utility>

namespace blocks {

namespace {

using Slots = std::bitset<BLOCK_SLOTS>;
const Slots ALL = Slots{}.set();

/// The blocks that have lacked an input in this macrocycle, and in the one before.
Slots failed, failedBefore;
/// Those whose circle begins again in this macrocycle.
Slots beginning;

/// Takes for good what the block hears from these.
void trust(std::uint8_t slot, const Slots& sources) {
    for (const InternalLink& link : linksOf(slot))
        if (sources[FbsGetBlockPos(link.uiIdxBlkOut)]) {
            std::uint8_t& status = LinkEnd(link.uiIdxBlkIn).value.front();
            status = std::max<std::uint8_t>(status, GOOD);
        }
}

/// Whether the block has another reason to fail than these, by what its sources say now.
bool failsWithout(const Slots& sources, std::uint8_t slot) {
    const Block block = blockAt(slot);
    copyInternalLinks(slot);
    trust(slot, sources);
    const bool fails = !block.type.hasItsInputs(block);
    copyInternalLinks(slot);
    return fails;
}

/// Whether the block fails only as others do. By hand, out of service, or by a formula that sets
/// it, it has a status of its own.
bool handsOn(std::uint8_t slot) {
    return isOccupied(slot) && blockAt(slot).type.hasItsInputs &&
           blockAt(slot).dynamicArea.lastMode == AUTO && !failsWithout(ALL, slot);
}

/// The blocks that hear this one and are heard by it, directly or through each other; itself, too.
Slots circleOf(std::uint8_t slot) {
    std::array<Slots, BLOCK_SLOTS> heard;
    for (std::uint8_t i = 0; i < BLOCK_SLOTS; ++i)
        if (handsOn(i))
            for (const InternalLink& link : linksOf(i))
                heard[i].set(FbsGetBlockPos(link.uiIdxBlkOut));
    for (std::uint8_t via = 0; via < BLOCK_SLOTS; ++via)
        for (Slots& each : heard)
            if (heard[via].any() && each[via])
                each |= heard[via];
    Slots circle;
    for (std::uint8_t i = 0; i < BLOCK_SLOTS; ++i)
        circle[i] = heard[slot][i] && heard[i][slot];
    return circle;
}

} // namespace

void countMacrocycle() {
    failedBefore = std::exchange(failed, {});
    beginning = {};
}

void distrustCircles() {
    failed.set();
}

bool hearsGoodCircle(const Block& block) {
    const Slots circle = circleOf(block.slot);
    if (!beginning[block.slot]) {
        bool isGood = circle.any();
        for (std::uint8_t slot = 0; isGood && slot < BLOCK_SLOTS; ++slot)
            isGood = !circle[slot] || !failsWithout(circle, slot);
        if (!isGood)
            failed.set(block.slot);
        if (!isGood || ((failed | failedBefore) & circle).any())
            return false;
        beginning |= circle;
    }
    trust(block.slot, circle);
    if (!block.type.hasItsInputs(block)) // a source has failed since the first one began
        trust(block.slot, ALL);
    return block.type.hasItsInputs(block);
}

} // namespace blocks
