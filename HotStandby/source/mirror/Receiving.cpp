// What a STANDBY does with the items that arrive. Those of an application are taken only while it
// waits for that application, and a group of tables is restored only when all of it has come.

#include "mirror/Services.h"

#include "ladder/LadderMirror.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Diagnostics.h"
#include "mirror/IoServerImage.h"
#include "mirror/Mirror.h"
#include "mirror/Tables.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Log.h>

#include <algorithm>
#include <utility>

namespace redund {
namespace {

constexpr std::uint32_t SILENT_PATIENCE = 2000; ///< ms between two segments
RedTimer LastSilentSegment;

TransferCounters& counters = transferCounters;
LoopWatch applicationWatch("ulMaxCntApp: %d - WARNING: LOOP APP");

/// The table behind those of its group that have arrived without a gap.
const MirroredTable* nextTable = nullptr;

bool awaits(int application) {
    return localState() == MAINTENANCE && own.analysis.ucApp == application;
}

/// Tells the partner that the transfer is over. Whether it has helped is found by comparing again.
void confirmTransfer() {
    own.analysis.ucServConf = own.analysis.ucApp;
    ucCA_Pending = true;
}

// --- tables --------------------------------------------------------------------------------------

bool isSilent(Group group) {
    return group == Group::Links || group == Group::Versions;
}

void logMismatch(const char* databases, std::uint8_t service, std::size_t length) {
    UdpLogMsg(" !!! Error Update%s Serv:%d  length mismatch !!! ", databases, service);
    UdpLogMsg(" !!! DiLength:%zu ", length);
}

void logRefusal(const MirroredTable& table, std::size_t length) {
    if (isH1Table(table))
        logMismatch("FFStackDatabases", table.service, length);
    else if (table.group != Group::Stack)
        logMismatch(isSilent(table.group) ? "MVCAndLinkObject" : "FBSchDatabases", table.service,
                    length);
}

/// Puts the item into the table's backup. True when the group has no gap up to here.
bool collect(const MirroredTable& table, Bytes item) {
    const bool follows = &table == &tablesOf(table.group).front() || &table == nextTable;
    nextTable = nullptr;
    if (item.size() != table.backup.size()) {
        logRefusal(table, item.size());
        return false;
    }
    if (!follows || (ucFakeUpdFail && isH1Table(table)))
        return false;
    std::ranges::copy(item, table.backup.begin());
    nextTable = &table + 1;
    return true;
}

const char* nameOf(Group group) {
    return isSilent(group) ? "MVC_LINK_OBJ" : group == Group::Stack ? "STK_HSE_FF" : "FB_SCH";
}

void takeTable(const MirroredTable& table, Bytes item) {
    const Group group = table.group;
    if (!isSilent(group) && !awaits(group == Group::Stack ? RED_STK_HSE_FF : RED_FB_SCHEDULE))
        return;
    if (isSilent(group) && &table == &tablesOf(group).front())
        RedundDisableCheckOfConfiguration();
    const bool whole = collect(table, item);
    if (&table != &tablesOf(group).back())
        return;
    if (whole)
        restore(group);
    if (isSilent(group))
        stopReceiving();
    else if (group == Group::Stack ? !std::exchange(ucFakeUpdFail, false) : whole)
        confirmTransfer();
    trace(DBG_UNPACK, " End Un %s ", nameOf(group));
}

std::uint16_t& failuresOf(const MirroredTable& table) {
    if (table.group == Group::Stack)
        return isH1Table(table) ? counters.uiCntH1Stk_Tr_Er : counters.uiCntHSEStk_Tr_Er;
    return isSilent(table.group) ? counters.uiCntMVC_LO_Tr_Er : counters.uiCntFB_SCH_Tr_Er;
}

// --- the services --------------------------------------------------------------------------------

/// True when the segment completes an item. Those of a failed one are counted.
template <typename... Counters>
bool takeSegment(const RedSyncFrame& segment, Counters&... failures) {
    const CDataSeg::Status status = dataSeg.GetTransaction(segment);
    if (status == CDataSeg::Status::Failed)
        (++failures, ...);
    return status == CDataSeg::Status::Complete;
}

void receiveTable(const MirroredTable& table, const RedSyncFrame& segment) {
    if (isSilent(table.group)) {
        (table.group == Group::Links ? ucMVC_OnProgress : ucLVN_OnProgress) = true;
        LastSilentSegment.start();
    }
    if (takeSegment(segment, failuresOf(table)))
        takeTable(table, dataSeg.item());
}

/// Some tables of the bridge and of the H1 ports have services, but are not mirrored.
void refuseH1Table(const RedSyncFrame& segment) {
    if (!takeSegment(segment, counters.uiCntH1Stk_Tr_Er))
        return;
    UdpLogMsg(" !!! UpdateFFStackDatabases default: %d ", segment.ucService);
    logMismatch("FFStackDatabases", segment.ucService, dataSeg.item().size());
}

void receiveBlocks(const RedSyncFrame& segment) {
    if (!takeSegment(segment, counters.uiCntFBP_Tr_Er, counters.ulCntFBP_TidRecFAIL))
        return;
    ++counters.ulCntFBP_TidRecOK;
    trace(DBG_UNPACK, "  Un FB Service = %d  lDiLength = %zu  ", segment.ucService,
          dataSeg.item().size());
    const bool fullCopyEnds = TransfAppAddressee(dataSeg.item());
    if (fullCopyEnds)
        confirmTransfer();
    ++counters.ulCntFblk_Treat;
}

void receiveIoServer(const RedSyncFrame& segment) {
    if (!takeSegment(segment, counters.uiCntIO_S_Tr_Er) || !awaits(IO_S))
        return;
    if (!RedUpdateIO_S(dataSeg.item()))
        UdpLogMsg(" !!! Error UpdateIO_S DiLength:%zu ", dataSeg.item().size());
    confirmTransfer();
    trace(DBG_UNPACK, "  End Un IO_S Service = %d  lDiLength = %zu ", segment.ucService,
          dataSeg.item().size());
}

void receiveLadder(const RedSyncFrame& segment) {
    const bool awaited =
        localState() == MAINTENANCE && segment.ucService == serviceOf1131(own.analysis.ucApp);
    if (!(awaited || segment.ucService == RED_1131_DYNAMIC) || !treat1131Segment(segment))
        return;
    confirmTransfer();
    trace(DBG_UNPACK, " End Un 1131_CONFIG App:%d ", own.analysis.ucApp);
}

} // namespace

void DbServicesTreatment(const RedSyncFrame& segment) {
    if (!isStandby()) // what was still on its way at a change of role is older than this module
        return;
    applicationWatch.see(own.analysis.ucApp, true);
    const std::uint8_t service = segment.ucService;
    if (const MirroredTable* table = findTable(service))
        receiveTable(*table, segment);
    else if (service == RED_FB_PARAMETERS)
        receiveBlocks(segment);
    else if (service == RED_IO_SERVER)
        receiveIoServer(segment);
    else if (service >= FIRST_1131_SERVICE && service <= RED_1131_DYNAMIC)
        receiveLadder(segment);
    else if (service > RED_SYNC_AND_SCHEDULING && service < RED_VCR_STATIC)
        refuseH1Table(segment);
}

void stopReceiving() {
    nextTable = nullptr;
    ucMVC_OnProgress = ucLVN_OnProgress = false;
}

void superviseReceiving() {
    if (isStandby() && RedSilentSyncOnProgress() && LastSilentSegment.timeout(SILENT_PATIENCE))
        stopReceiving();
}

} // namespace redund
