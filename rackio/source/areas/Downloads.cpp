// How a download of either client comes into use: it is prepared in the backup area, which the scan
// then makes the active one.

#include "areas/Slot.h"
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>
#include <rackio/ScanOwner.h>

#include <optional>

namespace {

/// Since when the download under way is known to wait for an HC block that is not executed.
std::optional<kernel::Time> unconfirmedSince;

/// Counts how long the HC block's word has not come. A host starts the schedule a moment after its
/// download; true when it will not come any more.
bool giveUpHcBlock() {
    constexpr kernel::Time PATIENCE = 10000 * kernel::MILLISECOND;
    if (IOSHcBlockRuns())
        return false;
    unconfirmedSince = unconfirmedSince.value_or(kernel::now());
    return kernel::now() - *unconfirmedSince >= PATIENCE;
}

/// Whether every download that was started is complete. One of the ladder also needs the word of an
/// HC block that runs; one of the blocks does not wait for a ladder that downloads nothing.
bool downloadsComplete() {
    const bool ladder = ladderSide.getFlagLadderNewDownload();
    switch (ucMIOClients) {
    case IO_LADDER:
        return ladder;
    case IO_BLOCKS:
        return ucBlockNewDownload;
    case IO_BOTH:
        if (ladder && !IOSHcBlockRuns())
            return true;
        return ucBlockNewDownload && (ladder || !ladderSide.getLadDownInProg());
    default:
        return false;
    }
}

} // namespace

void IOSIniDownload(IOClient client) {
    // The backup begins with the newest registrations of both clients, which it has already when
    // another download is under way. The ladder then declares all of its modules anew, the blocks
    // what changes.
    ModuleArea& backup = IOSgetMIOArea(MioArea::Backup);
    const ModuleArea& newest = downloadUnderWay() ? backup : IOSgetMIOArea(MioArea::Active);
    for (std::size_t i = 0; i < backup.size(); ++i) {
        ConfModule module = {};
        setType(module, IO_NONE);
        if (client != IO_LADDER)
            copyClient(newest[i], module, IO_LADDER);
        copyClient(newest[i], module, IO_BLOCKS);
        backup[i] = module;
    }
    if (client != IO_LADDER)
        ucHcBlkOnline = 0;
    ucFlagDownloadPending = true;
    unconfirmedSince.reset();
    bsp::orderStores();
    makeBackupTheNext();
}

void IOSChkNewDownload() {
    if (blocksSide.downloadInProgress() || !downloadsComplete())
        return;
    if (downloadUnderWay())
        IOSSwapMIOArea();
    bsp::orderStores();
    ucBlockNewDownload = 0;
    ladderSide.setFlagLadderNewDownload(false);
    ucFlagDownloadPending = false;
}

bool IOSSettleAreas() {
    if (!downloadUnderWay() || blocksSide.downloadInProgress() || ladderSide.getLadDownInProg())
        return !downloadUnderWay();
    if (!(ucMIOClients & IO_BLOCKS) && !ladderSide.getFlagLadderNewDownload())
        IOSSwapMIOArea(); // one of the blocks that has brought no HC block to confirm it
    else if (ladderSide.getLadInScanType() == LadStop && !IOSHcBlockRuns())
        IOSChkNewDownload();
    if (downloadUnderWay() && (ucMIOClients & IO_BLOCKS) && giveUpHcBlock())
        IOSSwapMIOArea();
    return !downloadUnderWay();
}
