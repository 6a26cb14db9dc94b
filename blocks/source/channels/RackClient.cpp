#include "channels/RackClient.h"

#include <blocks/FBAccess.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>
#include <rackio/Clients.h>

namespace blocks {

namespace {

bool started = false;

/// The scan runs in whichever thread drives it. A block that it leaves out follows the next pass.
void executeForScan(std::uint8_t slot) {
    if (started && !shellSide.isBlockAccessed())
        FbkApExecuteFunctionBlock(slot);
}

} // namespace

RackStart::~RackStart() {
    started = true;
}

RackStart::RackStart() {
    started = false;
    IOSConnectBlocks({
        .downloadInProgress = [] { return sRsPrmUsed.downloadInProgress; },
        .featureSel = [] { return static_cast<std::uint8_t>(sRsPrmUsed.featureSel); },
        .SmGetTargetFbMacrocycle = [] { return shellSide.SmGetTargetFbMacrocycle(); },
        .blockType = [](std::uint8_t slot) { return sBlockInfoStatic[slot].type; },
        .readChannel =
            [](std::uint8_t slot, std::uint16_t relativeIndex, std::uint16_t* channel) {
                be16 value;
                const bool read = readParameter(slot, relativeIndex, SUB_WHOLE, value);
                if (read)
                    *channel = value;
                return read;
            },
        .releaseChannel =
            [](std::uint8_t slot, std::uint16_t relativeIndex) {
                return writeParameter(slot, relativeIndex, SUB_INTERNAL, be16{0}) == WRITE_DONE;
            },
        .FbkApExecuteFunctionBlock = executeForScan,
    });
}

} // namespace blocks
