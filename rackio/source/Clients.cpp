/*
 * Holds the two tables through which the I/O server calls the ladder and the blocks. Before a
 * client connects, its table answers with a stopped ladder, macrocycles of 0 and empty module
 * lists, so callers need no test for a missing client.
 */
#include <rackio/Clients.h>
#include <rackio/LadderRecords.h>

namespace {

std::uint8_t noModuleIds[IO_RACKS * IO_LOCAL_SLOTS];
std::uint8_t noRemoteModuleIds[32];
constexpr std::uint8_t NO_SAFE_OUTPUTS[NUM_LOCAL_GROUPS] = {};

} // namespace

// What the I/O server finds while a client has not connected itself.
LadderSide ladderSide = {
    .getLadInScanType = [] { return LadStop; },
    .getLadOutScanType = [] { return LadStop; },
    .ladderGetActualMacrocyle = [] { return std::uint32_t{0}; },
    .getTypeOfRack = [] { return std::uint32_t{1}; },
    .ucModuleIdHW = noModuleIds,
    .ucIORModuleIdHW = noRemoteModuleIds,
    .ucSaveMode = NO_SAFE_OUTPUTS,
    .ucSaveIORSafeBehavior = NO_SAFE_OUTPUTS,
    .pointsWithValue = [](std::size_t) { return std::uint8_t{0}; },
};
BlocksSide blocksSide = {
    .featureSel = [] { return std::uint8_t{0}; },
    .SmGetTargetFbMacrocycle = [] { return std::uint32_t{0}; },
    .blockType = [](std::uint8_t) { return std::uint8_t{0}; },
    .ReleaseChannel = [](std::uint8_t, std::uint8_t) { return true; },
    .FbkApExecuteFunctionBlock = [](std::uint8_t) {},
};

void IOSConnectLadder(const LadderSide& side) {
    // The whole table is replaced, so the client has to fill every entry, and the data that its
    // pointers name has to outlive the connection.
    ladderSide = side;
}
void IOSConnectBlocks(const BlocksSide& side) {
    blocksSide = side;
}

ScanType ucBlkInScanType;
ScanType ucBlkOutScanType;
