// The services machine: at most one message for the partner in each pass of "Redundancy".
//
// A service that has been chosen is finished before the next one is, and only a confirmation that
// waits goes between its segments. An item is a copy, made when its first segment is due.

#include "mirror/Services.h"

#include "link/Diag.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Comparison.h"
#include "mirror/Diagnostics.h"
#include "mirror/IoServerImage.h"
#include "mirror/Mirror.h"
#include "mirror/Tables.h"
#include "roles/HandOver.h"
#include "state/Pause.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <rackio/Downloads.h>

#include <algorithm>
#include <utility>

namespace redund {
namespace {

// In ms.
constexpr std::uint32_t CA_CYCLE = 2000;
constexpr std::uint32_t BLOCK_CYCLE = 500;
constexpr std::uint32_t SILENT_INTERVAL = 15'000;
constexpr std::uint32_t VERSIONS_DELAY = 120'000;

RedTimer DI_CycleTimer, CA_CycleTimer, FBPMirror_Cycle;
RedTimer MVCCheckTimer; ///< since a silent transfer began

// Stays set from the choice until the last segment has gone, so a full queue or a block message
// that is not yet due only delays it.
RedDbService ucRedService = NO_SERVICE;
LoopWatch serviceWatch("ulMaxCntRedService: %d WARNING: LOOP SERVICE");

// --- choosing ------------------------------------------------------------------------------------

/// True when the period is over. The next one begins then.
bool restartIfOver(RedTimer& timer, std::uint32_t period) {
    const bool due = timer.timeout(period);
    if (due)
        timer.start();
    return due;
}

/// False when none is due.
bool sendDiagMessage() {
    // The order of the branches is their priority. restartIfOver() stands last in its conditions,
    // so a timer is restarted only when its message goes out.
    const bool indicates =
        isStandby() && (localState() == SYNCHRONIZING || localState() == SYNC_STANDBY);
    if (ucCA_Pending) {
        trace(DBG_SERV, " => CA by CA_Pending ");
        PackRedDIMsgs(DIAG_ANALYSIS);
    } else if (IsSomeInInitialState() && restartIfOver(DI_CycleTimer, uiIC_Cycle)) {
        trace(DBG_SERV, " => IC by timer ");
        PackRedDIMsgs(DIAG_IDENTITY);
    } else if (indicates && restartIfOver(CA_CycleTimer, CA_CYCLE)) {
        trace(DBG_SERV, " => CA by timer ");
        PackRedDIMsgs(DIAG_ANALYSIS);
    } else {
        return false;
    }
    return true;
}

RedDbService firstOf(Group group) {
    return tablesOf(group).front().service;
}

// Answers only the first service of an update; followingService() brings the rest of the group.
// IO_S is held back, pass by pass, until IOSSettleAreas() agrees.
RedDbService chooseUpdate() {
    switch (own.analysis.ucApp) {
    case RED_STK_HSE_FF:
        return firstOf(Group::Stack);
    case IO_S:
        return IOSSettleAreas() ? RED_IO_SERVER : NO_SERVICE;
    case RED_FB_CONFIG:
        return RED_FB_PARAMETERS;
    case RED_FB_SCHEDULE:
        return firstOf(Group::Schedule);
    default: // the ladder sends its own
        return NO_SERVICE;
    }
}

// Turns a pending flag into the one for progress, so that a difference is sent once. Links come
// before version numbers: with both pending, this call answers RED_LINK_OBJECT and ucLVN_Pending
// stays set for a later one.
RedDbService chooseSilentGroup() {
    if (std::exchange(ucMVC_Pending, false))
        ucMVC_OnProgress = true;
    else if (localState() == SYNC_ACTIVE && LVNSync.timeout(VERSIONS_DELAY))
        ucLVN_OnProgress = std::exchange(ucLVN_Pending, false);
    if (!RedSilentSyncOnProgress())
        return NO_SERVICE;
    MVCCheckTimer.start();
    return firstOf(ucMVC_OnProgress ? Group::Links : Group::Versions);
}

RedDbService chooseService() {
    if (!isActive() || ucDisableFBP)
        return NO_SERVICE;
    // endItem() enters the application in ucServConf when the update has gone out. Without this
    // test the same update would be chosen again while the state lasts.
    if (localState() == UPDATING_SECONDARY)
        return own.analysis.ucServConf == RED_NONE ? chooseUpdate() : NO_SERVICE;
    // A hand-over does not wait for BLOCK_CYCLE.
    if (isHandingOver())
        return RED_FB_PARAMETERS;
    // A partner that has found a difference waits for the line to be free.
    const bool restIsThere = localState() == SYNCHRONIZING && onlyLinksMayDiffer();
    if (partner.analysis.ucConfConclusion == CONF_DIFFERENT ||
        !(restIsThere || localState() == SYNC_ACTIVE))
        return NO_SERVICE;
    if (const RedDbService silent = chooseSilentGroup())
        return silent;
    // The state is tested first, so the block cycle is not used up outside SYNC_ACTIVE.
    if (localState() != SYNC_ACTIVE || !restartIfOver(FBPMirror_Cycle, BLOCK_CYCLE))
        return NO_SERVICE;
    trace(DBG_SERV, " NO_MSG => FBP ");
    return RED_FB_PARAMETERS;
}

// --- sending -------------------------------------------------------------------------------------

/// Answers its length.
std::size_t buildItem() {
    // The result of findTable() is used without a test for null: what reaches the last branch
    // comes from a row of the table, by firstOf() or followingService(). A new service without a
    // row needs a branch of its own here.
    ByteWriter item(dataSeg.buffer());
    if (ucRedService == RED_FB_PARAMETERS)
        TransfAppSender(item);
    else if (ucRedService == RED_IO_SERVER)
        for (const Bytes piece : ioServerImage())
            item.bytes(piece);
    else
        item.bytes(findTable(ucRedService)->place);
    return item.size();
}

/// After the last segment of an item: the service that goes on, if any.
RedDbService followingService() {
    // Blocks follow themselves until ucUpdFinished or the last message of a full copy, which is
    // marked as sent and goes on to the lookup, where RED_FB_PARAMETERS has no row. A table is
    // followed by the next row of its group: 48 leads to 50, 50 to 51, and 51, the last of Links,
    // to NO_SERVICE.
    if (ucRedService == RED_FB_PARAMETERS) {
        if (ucConFinished != FullCopy::LastMessage)
            return ucUpdFinished ? NO_SERVICE : RED_FB_PARAMETERS;
        ucConFinished = FullCopy::Sent;
    }
    const MirroredTable* table = findTable(ucRedService);
    return table && table != &tablesOf(table->group).back() ? table[1].service : NO_SERVICE;
}

/// Tells which service has followed the one that is done.
void logStep(RedDbService done) {
    constexpr std::pair<RedDbService, const char*> STEPS[] = {
        {RED_FB_PARAMETERS, " FBP => NO MSG "},
        {RED_VCR_NON_VOLATILE, " VCR NV => NO_MSG "},
        {RED_LINK_OBJECT, " LINK_OBJECT =>  MVC_OBJECT "},
        {RED_MVC_OBJECT, " MVC_OBJECT =>  VARLIST "},
        {RED_VARIABLE_LIST, " VARLIST => NO_MSG "},
        {RED_LIST_OF_VERSION_NUMBERS, " LVN => NO_MSG "},
        {RED_FB_DOMAIN, " FBDOMAIN => NO_MSG "},
    };
    const auto* step = std::ranges::find(STEPS, done, [](const auto& row) { return row.first; });
    if (step != std::end(STEPS))
        trace(DBG_SERV, "%s", step->second);
    else if (ucRedService == NO_SERVICE)
        trace(DBG_SERV, " Serv: %d => NO_MSG ", done);
    else if (ucRedService == RED_FB_DOMAIN)
        trace(DBG_SERV, " 1 FB_SCH Service = %d ", ucRedService);
    else
        trace(DBG_SERV, " 1 STKs Service = %d ", ucRedService);
}

void endItem() {
    // followingService() is evaluated before the exchange stores anything, so it still sees the
    // service that is done.
    const RedDbService done = std::exchange(ucRedService, followingService());
    if (ucRedService != done)
        logStep(done);
    // Within a silent group the progress flags stay set, which keeps diagnosis messages back until
    // its last item has gone.
    if (ucRedService != NO_SERVICE)
        return;
    ucMVC_OnProgress = ucLVN_OnProgress = false;
    if (localState() == UPDATING_SECONDARY)
        own.analysis.ucServConf = own.analysis.ucApp;
}

// Sends one segment, and builds the item first if none is under way. ucDisableFBP and
// blockMessageIsDue() hold back only the start of an item; one that has begun goes on. If begin()
// leaves nothing in progress, the item ends at once without a message.
void PackRedDBMsgs() {
    if (!dataSeg.inProgress()) {
        if (ucDisableFBP || (ucRedService == RED_FB_PARAMETERS && !blockMessageIsDue()))
            return;
        dataSeg.begin(buildItem());
    }
    if (dataSeg.inProgress()) {
        sDBQueueTx.put(dataSeg.GenerateTransaction(ucRedService));
        if (isHandingOver())
            sendPause.interrupt();
    }
    if (!dataSeg.inProgress())
        endItem();
}

std::array<std::uint8_t, LONGEST_ITEM> aucTransBuffer;

} // namespace

constinit CDataSeg dataSeg(aucTransBuffer);
bool ucMVC_Pending = false, ucLVN_Pending = false;
bool ucMVC_OnProgress = false, ucLVN_OnProgress = false;

// A steady value is logged after 1 repetition, then after 2 more, then after 3 more, since _count
// starts again with each entry. Once _longest has reached 10000 it grows no further, and the entry
// returns every 10001 passes. Without warns the count goes on silently.
void LoopWatch::see(std::uint8_t value, bool warns) {
    constexpr std::uint32_t LIMIT = 10000;
    _count = std::exchange(_last, value) == value ? _count + 1 : 0;
    if (_count <= _longest || !warns)
        return;
    _longest = std::min(std::exchange(_count, 0), LIMIT);
    trace(DBG_SERV, _format, _longest);
}

bool maySendSilently() {
    return MVCCheckTimer.timeout(SILENT_INTERVAL);
}

bool RedSilentSyncOnProgress() {
    return ucMVC_OnProgress || ucLVN_OnProgress;
}

void startSending() {
    DI_CycleTimer.start();
    CA_CycleTimer.start();
}

// The item has to go together with its service: segments left in dataSeg would otherwise be sent
// under the service chosen next. The pending flags are not touched here, so a difference already
// found can still be sent.
void stopSending() {
    abandonBlockMessages();
    dataSeg.abandon();
    ucRedService = NO_SERVICE;
    ucMVC_OnProgress = ucLVN_OnProgress = false;
}

// A diagnosis message takes the place of the segment in its pass. During a silent transfer
// sendDiagMessage() is not even called, so a pending CA waits for the end of it.
void RedServicesMachine() {
    serviceWatch.see(ucRedService, localState() == SYNC_ACTIVE);
    superviseWalk();
    superviseTransfer();
    superviseReceiving();
    if (RedSilentSyncOnProgress() || !sendDiagMessage())
        sendNextSegment();
}

// The choice is kept when the queue is full, and the next call tries again with it.
void sendNextSegment() {
    if (ucRedService == NO_SERVICE)
        ucRedService = chooseService();
    if (ucRedService != NO_SERVICE)
        trace(DBG_SERV, " Gen Msg RedService:%d ", ucRedService);
    if (ucRedService != NO_SERVICE && !sDBQueueTx.full()) // the role may have changed meanwhile
        PackRedDBMsgs();
}

} // namespace redund
