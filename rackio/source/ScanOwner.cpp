#include <rackio/ScanOwner.h>

#include "Handlers.h"
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>

#include <optional>

NV_MIRRORED std::uint8_t ucMIOClients;
NV_MIRRORED ScanOwner ucCallMIOScan;

namespace {

std::optional<kernel::Time> lastHcExecution;

} // namespace

// --- questions -----------------------------------------------------------------------------------

bool IOSHcBlockRuns() {
    constexpr std::uint32_t LATENESS_MS = 100;
    const std::uint32_t patience = 2 * (blocksSide.SmGetTargetFbMacrocycle() / 32) + LATENESS_MS;
    return lastHcExecution && kernel::now() - *lastHcExecution <= patience * kernel::MILLISECOND;
}

ScanOwner IOSchkMIOScanOwner() {
    if (ucMIOClients == IO_BLOCKS)
        return ScanOwner::Blocks;
    const bool ladderIsSlower =
        ladderSide.ladderGetActualMacrocyle() > blocksSide.SmGetTargetFbMacrocycle() / 32;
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
    const bool hasModules = !RedDeviceRoleIsSecondary();
    if (hasModules)
        makeFirstScan();
    ucCallMIOScan = IOSchkMIOScanOwner();
    return hasModules;
}

void IOSBlocksHaveStarted() {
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
    ucCallMIOScan = ScanOwner{ucMIOClients};
}

void IOSLadderScans() {
    ucCallMIOScan = IOSchkMIOScanOwner();
}

void IOSHcBlockExecutes() {
    lastHcExecution = kernel::now();
    ucCallMIOScan = IOSchkMIOScanOwner();
    if (countHeldExecution() && ucCallMIOScan == ScanOwner::Ladder)
        scanOutModulesOfBlocks(); // they have waited two macrocycles already
}

void IOSHcBlockIsDue() {
    lastHcExecution = kernel::now();
}

void IOSTakeClients(std::uint8_t clients, ScanOwner owner) {
    ucMIOClients = clients;
    ucCallMIOScan = owner;
}
