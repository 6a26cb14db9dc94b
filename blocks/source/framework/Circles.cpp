// Blocks that ask each other, such as the formulas of two directions that exclude each other.
//
// Each turns Bad when an input fails, and the next one with it: in a circle they would stay so for
// ever, as each hears the failure that it has told. So what comes round in a circle counts as good
// while no block of the circle has another reason to fail.
//
// After a whole macrocycle without a failure they compute again, but still say that they fail: one
// may hear from the next what that has said before the failure, such as that nothing locks a valve.
// When a new value has had the time to go all the way round, they are good, all in one macrocycle.

#include "framework/InternalLinks.h"

#include <blocks/Inputs.h>

#include <array>
#include <optional>

namespace blocks {

namespace {

using Slots = std::bitset<BLOCK_SLOTS>;
const Slots ALL = Slots{}.set();

/// In how many macrocycles each block has lacked no input, with the present one.
std::array<std::uint32_t, BLOCK_SLOTS> soundFor;
/// Those whose circle is good again from this macrocycle on.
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

/// Those among these blocks that hear this one and are heard by it, directly or through each other;
/// itself, too.
Slots circleAmong(const Slots& blocks, std::uint8_t slot) {
    std::array<Slots, BLOCK_SLOTS> heard;
    for (std::uint8_t i = 0; i < BLOCK_SLOTS; ++i)
        if (blocks[i] && isOccupied(i))
            for (const InternalLink& link : linksOf(i))
                heard[i].set(FbsGetBlockPos(link.uiIdxBlkOut));
    for (std::uint8_t via = 0; via < BLOCK_SLOTS; ++via)
        if (heard[via].any())
            for (Slots& each : heard)
                if (each[via])
                    each |= heard[via];
    Slots circle;
    for (std::uint8_t i = 0; i < BLOCK_SLOTS; ++i)
        circle[i] = heard[slot][i] && heard[i][slot];
    return circle;
}

/// Only who is in a circle by its links is asked whether it hands on.
Slots circleOf(std::uint8_t slot) {
    Slots blocks = circleAmong(ALL, slot);
    for (std::uint8_t i = 0; i < BLOCK_SLOTS; ++i)
        blocks[i] = blocks[i] && handsOn(i);
    return circleAmong(blocks, slot);
}

} // namespace

void countMacrocycle() {
    for (std::uint32_t& macrocycles : soundFor)
        ++macrocycles;
    beginning = {};
}

void distrustCircles() {
    soundFor.fill(0);
}

std::optional<std::uint8_t> statusInCircle(const Block& block) {
    const Slots circle = circleOf(block.slot);
    if (!beginning[block.slot]) {
        bool isGood = circle.any();
        std::size_t sound = UINT32_MAX;
        for (std::uint8_t slot = 0; isGood && slot < BLOCK_SLOTS; ++slot)
            if (circle[slot]) {
                isGood = !failsWithout(circle, slot);
                sound = std::min<std::size_t>(sound, soundFor[slot]);
            }
        if (!isGood)
            soundFor[block.slot] = 0;
        constexpr std::size_t WHOLE = 2; // the present one has only begun
        if (!isGood || sound < WHOLE)
            return std::nullopt;
        if (sound < WHOLE + circle.count()) {
            trust(block.slot, circle);
            return BAD;
        }
        beginning |= circle;
    }
    trust(block.slot, circle);
    if (!block.type.hasItsInputs(block)) // a source has failed since the first one began
        trust(block.slot, ALL);
    return block.type.hasItsInputs(block) ? std::optional(GOOD) : std::nullopt;
}

} // namespace blocks
