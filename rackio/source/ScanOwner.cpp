/*
 * Decides whether the blocks or the ladder drive the module scan. Clients join and leave a bit
 * mask, and the owner is derived anew from it whenever the ladder scans or the HC block executes,
 * using both cycle times and the time of the last HC execution. Mask and owner lie in mirrored
 * memory, that time and the start counter do not.
 */
#include <rackio/ScanOwner.h>

#include "Handlers.h"
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>

#include <algorithm>
#include <optional>

NV_MIRRORED std::uint8_t ucMIOClients;
NV_MIRRORED ScanOwner ucCallMIOScan;

namespace {

std::optional<kernel::Time> lastHcExecution;
/// Executions of the HC block until its scan finds outputs that were all computed since the start.
int executionsToBegin = 0;

} // namespace

// --- questions -----------------------------------------------------------------------------------

bool IOSHcBlockRuns() {
    constexpr std::uint32_t LATENESS_MS = 100;
    // The macrocycle counts 1/32 ms: 32000 is 1000 ms, which allows 2100 ms between executions.
    const std::uint32_t patience = 2 * (blocksSide.SmGetTargetFbMacrocycle() / 32) + LATENESS_MS;
    return lastHcExecution && kernel::now() - *lastHcExecution <= patience * kernel::MILLISECOND;
}

ScanOwner IOSchkMIOScanOwner() {
    if (ucMIOClients == IO_BLOCKS)
        return ScanOwner::Blocks;
    const std::uint32_t scan = ladderSide.ladderGetActualMacrocyle();
    // With a macrocycle of 1000 ms, a ladder scan of 1200 ms leaves the modules to the blocks, one
    // of 800 ms or exactly 1000 ms to the ladder.
    const bool ladderIsSlower = // or has not measured itself
        scan == 0 || scan > blocksSide.SmGetTargetFbMacrocycle() / 32;
    const bool ladderRests = ladderSide.getLadInScanType() == LadStop;
    const bool bothRun = ucMIOClients == IO_BOTH && IOSHcBlockRuns();
    return bothRun && (ladderIsSlower || ladderRests) ? ScanOwner::Blocks : ScanOwner::Ladder;
}

// --- events --------------------------------------------------------------------------------------

void awaitFirstScan() {
    ucCallMIOScan = ucMIOClients & IO_BLOCKS ? ScanOwner::PowerUp : ScanOwner::Nobody;
    lastHcExecution.reset();
}

bool IOSPowerUpBlocks() {
    IOSClientJoins(IO_BLOCKS);
    const bool hasModules = !redundancy().RedDeviceRoleIsSecondary();
    if (hasModules) {
        makeFirstScan();
        // The first HC execution lowers this to 1 and the second to 0; until then IOSBlockPutsOut
        // writes outputs at once if the blocks own the scan.
        executionsToBegin = 2;
    }
    ucCallMIOScan = IOSchkMIOScanOwner();
    return hasModules;
}

void IOSBlocksHaveStarted() {
    // PowerUp still standing means that IOSPowerUpBlocks has not run, so the blocks' bit in the
    // mask is withdrawn.
    if (ucCallMIOScan == ScanOwner::PowerUp)
        IOSClientLeaves(IO_BLOCKS);
}

void IOSClientJoins(IOClient client) {
    ucMIOClients |= client;
    if (ucCallMIOScan == ScanOwner::Nobody)
        ucCallMIOScan = ScanOwner{client};
}

void IOSClientLeaves(IOClient client) {
    ucMIOClients &= ~client;
    if (client == IO_BLOCKS)
        lastHcExecution.reset();
    // Relies on ScanOwner having the same numbers as the client bits.
    ucCallMIOScan = ScanOwner{ucMIOClients};
}

void IOSLadderScans() {
    ucCallMIOScan = ladderIsWaiting() ? ScanOwner::Ladder : IOSchkMIOScanOwner();
}

void IOSHcBlockExecutes() {
    // Must precede the choice of owner, which asks IOSHcBlockRuns for this time.
    lastHcExecution = kernel::now();
    executionsToBegin = std::max(executionsToBegin - 1, 0);
    ucCallMIOScan = IOSchkMIOScanOwner();
    readAheadForBlocks();
    const bool holdEnds = countHeldExecution();
    if (holdEnds && ucCallMIOScan == ScanOwner::Ladder)
        scanOutModulesOfBlocks(); // they have waited two macrocycles already
}

void IOSBlockPutsOut(std::uint8_t rack, std::uint8_t slot) {
    if (executionsToBegin > 0 && ucCallMIOScan == ScanOwner::Blocks)
        scanOutModule(placeOf(rack, slot));
}

void IOSHcBlockIsDue() {
    lastHcExecution = kernel::now();
}

void IOSTakeClients(IOClients clients, ScanOwner owner) {
    ucMIOClients = clients;
    ucCallMIOScan = owner;
}
