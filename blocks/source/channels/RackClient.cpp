#include "channels/RackClient.h"

#include <blocks/FBAccess.h>
#include <blocks/RackPoint.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>
#include <blocks/names/Io.h>
#include <rackio/Clients.h>

namespace blocks {

namespace {

bool started = false;

/// The scan runs in whichever thread drives it. A block that it leaves out follows the next pass.
void executeForScan(std::uint8_t slot) {
    if (started && !shellSide.isBlockAccessed())
        FbkApExecuteFunctionBlock(slot);
}

/// The parameter that binds a block to the rack, 0 for none. A TBH block has its own, which may
/// point on to STRATEGY.
std::uint16_t bindingOf(const Block& block) {
    const std::uint16_t loop = block.type.indexOf(names::RRSGP);
    be16 channel;
    if (loop != 0 && readParameter(block.slot, loop, SUB_WHOLE, channel) && channel == BY_STRATEGY)
        return block.type.indexOf(names::STRATEGY);
    return loop != 0 ? loop : block.type.indexOf(names::CHANNEL);
}

/// False when the block is bound to the slot and stays so.
bool leavesModule(const Block& block, std::uint8_t rack, std::uint8_t place) {
    const std::uint16_t binding = bindingOf(block);
    be16 channel;
    if (binding == 0 || !readParameter(block.slot, binding, SUB_WHOLE, channel))
        return true;
    const IOChannel at(channel);
    return channel == 0 || at.rack != rack || at.slot != place ||
           writeInternally(block.slot, binding, be16{0}) == WRITE_DONE;
}

bool ReleaseChannel(std::uint8_t rack, std::uint8_t place) {
    bool all = true;
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        all = (!isOccupied(slot) || leavesModule(blockAt(slot), rack, place)) && all;
    return all;
}

} // namespace

RackStart::~RackStart() {
    started = true;
}

RackStart::RackStart() {
    started = false;
    IOSConnectBlocks({
        .featureSel = [] { return static_cast<std::uint8_t>(sRsPrmUsed.featureSel); },
        .SmGetTargetFbMacrocycle = [] { return shellSide.SmGetTargetFbMacrocycle(); },
        .blockType = [](std::uint8_t slot) { return sBlockInfoStatic[slot].type; },
        .ReleaseChannel = ReleaseChannel,
        .FbkApExecuteFunctionBlock = executeForScan,
    });
}

} // namespace blocks
