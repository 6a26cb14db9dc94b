// One scheduled block and the chain behind it: every block names the next one in its header. Hosts
// write those names, so a chain may lead back into itself: it ends before a block that has run.

#include <blocks/FBAccess.h>
#include <blocks/LadderBlock.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>
#include <bsp/Processor.h>

#include <bitset>
#include <utility>

namespace blocks {

namespace {

std::uint16_t execute(std::uint8_t slot) {
    return isOccupied(slot) ? executeBlock(blockAt(slot)) : std::uint16_t{0};
}

/// Runs the block with the shell's work around it; answers the OD index of the next one.
std::uint16_t executeOne(std::uint8_t slot) {
    shellSide.FbsPreProcessingTask(slot);
    const bool hasRestarted = restartedSlots[slot];
    std::uint16_t next = execute(slot);
    if (slot == LADDER_BLOCK_SLOT && hasRestarted && !restartedSlots[slot]) {
        // It still has those from before. Hosts can use a block between two executions.
        ladderEngine.awaitBlockOutputs();
        next = execute(slot);
    }
    shellSide.FbsPostProcessingTask(slot);
    return next;
}

void recordMilliseconds(float milliseconds) {
    sRsPrmUsed.lastTime = milliseconds;
    sRsPrmUsed.minimumTime = std::min(sRsPrmUsed.minimumTime, milliseconds);
    sRsPrmUsed.maximumTime = std::max(sRsPrmUsed.maximumTime, milliseconds);
}

/// The slot of the block that is named next. The second range of the last slot continues no chain.
std::uint8_t nextSlot(std::uint16_t index) {
    constexpr std::uint16_t LAST = 19199;
    return index <= LAST ? FbsGetBlockPos(index) : NO_SLOT;
}

} // namespace

void FbkApExecuteFunctionBlock(std::uint8_t slot) {
    processor::require("FbkApExecuteFunctionBlock");
    if (slot == 255)
        shellSide.FbsPreProcessingTask(slot);
    std::bitset<BLOCK_SLOTS> executed;
    while (isOccupied(slot) && !executed[slot]) {
        executed.set(slot);
        const bool measured = slot == sRsPrmUsed.measuredSlot;
        const std::uint64_t start = measured ? shellSide.Read25nsTimerClock() : 0;
        slot = nextSlot(executeOne(slot));
        if (measured)
            recordMilliseconds(shellSide.GetElapsed25nsTimerClock(start));
    }
}

std::uint8_t nextInChain(const Block& block) {
    return nextSlot(static_cast<std::uint16_t>(block.staticArea.header.nextBlock));
}

void restFunctionBlock(std::uint8_t slot) {
    // As in a resource that is in standby: its outputs turn Bad, and its target mode stays.
    const std::uint8_t state = std::exchange(sRsPrmUsed.rsState, RS_STANDBY);
    if (isOccupied(slot))
        executeBlock(blockAt(slot));
    sRsPrmUsed.rsState = state;
}

} // namespace blocks
