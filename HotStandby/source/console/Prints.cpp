/*
 * Writes the state and counters of the redundancy to the UDP log as text lines, and sets part of
 * the counters back to zero. The printing functions can be called one by one and in any order:
 * they read the shared records directly, with `own` for this module and `partner` for the other.
 * Where one set of lines serves several reports, a small helper prints it. The reset functions at
 * the end build on each other, from the media counters up to RedResetStats, which also returns a
 * text with the time of the reset.
 */
#include "console/Prints.h"

#include "commands/Commands.h"
#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Diagnostics.h"
#include "mirror/Mirror.h"
#include "mirror/Services.h"
#include "roles/Roles.h"
#include "state/State.h"
#include <APShell/Schedule.h>
#include <HotStandby/HotStandby.h>
#include <Platform/Log.h>
#include <blocks/Instances.h>
#include <bsp/IpAddress.h>

#include <ctime>
#include <functional>

namespace redund {
namespace {

// References and not copies, so that each print shows the counters as they stand at that moment,
// also after a reset.
const TransferCounters& transfers = transferCounters;
const SegmentCounters& segments = transferCounters.segments;

// A flag that is passed as a number becomes true for any nonzero value, so 2 prints the same as 1.
int shown(bool flag) {
    return flag ? RED_TRUE : RED_FALSE;
}

void logIdentity() {
    // The text from dotted() is a temporary that lives until this statement ends. The pointer from
    // c_str() must therefore not be kept for a later line.
    UdpLogMsg(" SN%u  IP1: %s  ", own.identity.ulRedSN,
              bsp::dotted(own.identity.aucIpAddr[0]).c_str());
}

void logItemsReceived() {
    UdpLogMsg(" FBP_TidRecOK     = %7u  FBP_TidRecFAIL     = %7u ", transfers.ulCntFBP_TidRecOK,
              transfers.ulCntFBP_TidRecFAIL);
    UdpLogMsg(" 1131Dyn_TidRecOK = %7u  1131Dyn_TidRecFAIL = %7u ", transfers.ulCnt1131Dyn_TidRecOK,
              transfers.ulCnt1131Dyn_TidRecFAIL);
    UdpLogMsg(" 1131_TidRecOK    = %7u  1131_TidRecFAIL    = %7u ", transfers.ulCnt1131_TidRecOK,
              transfers.ulCnt1131_TidRecFAIL);
}

// The four figures are constant zeros, and only the labels change. The output is one separator and
// three lines for each user, so the four users of logDatabaseLocks give 13 lines.
void logLocks(const char* slot, std::initializer_list<const char*> users) {
    logSeparator();
    for (const char* user : users) {
        UdpLogMsg(" ===  %s cnts %s ===  ", slot, user);
        UdpLogMsg(" Suc    = %7d   Wait  = %7d ", 0, 0);
        UdpLogMsg(" NotAv. = %7d   Other = %7d ", 0, 0);
    }
}

} // namespace

void logSeparator() {
    UdpLogMsg("    ");
}

// With a null heading only the separator and the identity appear, as logEssentialStatistics wants
// it. The heading is passed as an argument to "%s", so a percent sign in it is printed and not
// taken for a format.
void logHeading(const char* heading) {
    logSeparator();
    logIdentity();
    if (heading)
        UdpLogMsg("%s", heading);
}

// --- links and transfers -------------------------------------------------------------------------

void UpdateLog_RedProtocol() {
    logHeading(" Redundancy DLL Stats/Counters ");
    UdpLogMsg(" LengthMismatch = %7d ", refusedFrames.uiLengthMismatch);
    UdpLogMsg(" UnknownMsg     = %7d    CrcMismatch  = %7d ", refusedFrames.uiUnknownMsgRec,
              refusedFrames.uiCrcMismatch);
    PrintRedDllTimeouts();
    logSeparator();
    logSeparator();
}

void UpdateLog_RedServices() {
    logHeading(" RED SERVICES ");
    UdpLogMsg(" 1131Mirror    = %d  ", shown(isMirroringDynamicData()));
    UdpLogMsg(" MVC_OnProgress= %7d   LVN_OnProgress= %7d ", shown(ucMVC_OnProgress),
              shown(ucLVN_OnProgress));
}

void logLadderServices() {
    logHeading(" RED 1131 SERVICES ");
    UdpLogMsg(" 1131Mirror    = %d  ", shown(isMirroringDynamicData()));
}

void UpdateLog_RedTransaction() {
    logHeading(" RED TRANSACTION ");
    UdpLogMsg(" GetDiLength_Er = %7d  GetDiCrc_Er    = %7d  PackOutOfOrder = %7d ",
              segments.uiCntGetDiLength_Er, segments.uiCntGetDiCrc_Er,
              segments.uiCntPackOutOfOrder);
    UdpLogMsg(" DiLength_Er    = %7d  DiCrc_Er       = %7d ", segments.uiCntDiLength_Er,
              segments.uiCntDiCrc_Er);
    UdpLogMsg(" FBP_Tr_Er      = %7d  Fblk_Treat     = %7u  Fblk_Er        = %7d ",
              transfers.uiCntFBP_Tr_Er, transfers.ulCntFblk_Treat, transfers.uiCntFblk_Er);
    UdpLogMsg(" HSEStk_Tr_Er   = %7d  H1Stk_Tr_Er    = %7d ", transfers.uiCntHSEStk_Tr_Er,
              transfers.uiCntH1Stk_Tr_Er);
    UdpLogMsg(" MVC_LO_Tr_Er   = %7d  FB_SCH_Tr_Er   = %7d ", transfers.uiCntMVC_LO_Tr_Er,
              transfers.uiCntFB_SCH_Tr_Er);
    logItemsReceived();
    UdpLogMsg(" IO_S_Tr_Er = %7d ", transfers.uiCntIO_S_Tr_Er);
    UdpLogMsg(" AllDSErrors    = %10u ", segments.ulCntAllDSErrors);
}

// The short form of UpdateLog_RedTransaction: the same lines for the received items, but no
// separator in front and none of the error counters.
void UpdateLog_RedTidCyclic() {
    logIdentity();
    UdpLogMsg(" RED TRANSACTION ");
    logItemsReceived();
}

/// The frames that found their slot full. Those of the other classes are treated as they arrive.
void UpdateLog_RedQueues() {
    logHeading(" RED QUEUES Full ");
    UdpLogMsg(" DI_TxQ      = %9u   DI_RxQ        = %9u ", sDIAGQueueTx.refusals(),
              sDIAGQueueRx.back().refusals());
    UdpLogMsg(" HSECMD_TxQ  = %9u   HSECMD_RxQ    = %9u ", sHSECMDQueueTx.refusals(),
              sHSECMDQueueRx.refusals());
    UdpLogMsg(" DB_TxQ      = %9u ", sDBQueueTx.refusals());
    UdpLogMsg(" 1131CMD_TxQ = %9u ", s1131CMDQueueTx.refusals());
    UdpLogMsg(" Din1131_TxQ = %9u ", sDBDin1131QueueTx.refusals());
    // Two send slots share the first figure. With 3 refusals in one and 4 in the other it shows 7,
    // and the line does not tell which slot was full.
    UdpLogMsg(" ModCMD_TxQ  = %9u   ModCMD_RxQ    = %9u ",
              sModCMDQueueTx.refusals() + sModSCMDQueueTx.refusals(),
              sModCMDQueueRx.back().refusals());
}

void logDatabaseLocks() {
    logLocks("tDBQueueTx", {"RedDll", "MVC_LO", "STK_HSE", "FBP"});
}

void logLadderLocks() {
    logLocks("tDBDin1131QueueTx", {"RedDll", "1131Config", "1131Dyn"});
}

// --- the pair ------------------------------------------------------------------------------------

void UpdateLog_RedModbus() {
    logHeading(" RED MODBUS ");
    logModbusControls();
}

void UpdateLog_RDSM() {
    const Statistics::States& states = statistics.states;
    logHeading(" RED RDSM ");
    UdpLogMsg(" RoleL     : %3d   RedStateL    : %3d ", own.status.ucRole, localState());
    UdpLogMsg(" Alones    : %3d   SwitchOvers  : %3d ", states.ucCntAlone, states.ucCntSwitchOver);
    // The labels count from 1 and the array from 0, so element 0 is Eth1 and element 1 is Eth2.
    // logEssentialStatistics pairs them in the same way.
    UdpLogMsg(" Eth1Bad   : %3d   ", statistics.badConditions.ucCntEthBadCond[0]);
    UdpLogMsg(" Eth2Bad   : %3d   ", statistics.badConditions.ucCntEthBadCond[1]);
    UdpLogMsg(" AbleToAccessIMB : %3d    SyncCableFail : %3d ", ucAbleToAccessIMB,
              states.ucCntSyncCableFail);
    UdpLogMsg(" uiSyncTimeout: %7d ", uiSyncTimeout);
    UdpLogMsg(" ucInitialStateGone: %7d ", shown(ucInitialStateGone));
    UdpLogMsg(" RedRSO.ucRedState: %7d ", partnerState());
    UdpLogMsg(" RedRSO.ucRole: %7d ", partner.status.ucRole);
}

void UpdateLog_ConfigAnalysis() {
    logHeading(" RED Config Analysis ");
    UdpLogMsg(" App         L: %3d  R: %3d ", own.analysis.ucApp, partner.analysis.ucApp);
    UdpLogMsg(" ServConf    L: %3d  R: %3d ", own.analysis.ucServConf, partner.analysis.ucServConf);
    UdpLogMsg(" ConfConcl   L: %3d  R: %3d ", own.analysis.ucConfConclusion,
              partner.analysis.ucConfConclusion);
    UdpLogMsg(" 1131Config  L: %3d  R: %3d ", own.analysis.uc1131DownloadComplete,
              partner.analysis.uc1131DownloadComplete);
    // Each copy's state is asked for once and kept, so that the lines below agree with each other
    // even if a copy moves on while they are printed.
    const Copy blocks = copyOf(RED_FB_CONFIG), schedule = copyOf(RED_FB_SCHEDULE);
    const bool rebuilds = blocks == Copy::Arriving || schedule == Copy::Arriving;
    // With the blocks Arriving and the schedule Equal, FBConnectingEnd is false, FB_Sch_Sync true,
    // FB_Sync false and FB_NeedUpdate true. A copy that is neither Equal nor Arriving shows as not
    // in sync, yet does not ask for an update.
    UdpLogMsg(" AllDBs_Sync  : %3d  FBConnectingEnd : %d ", shown(canTakeOver()),
              shown(blocks != Copy::Arriving));
    UdpLogMsg(" FB_Sch_Sync  : %3d  FB_Sync : %d ", shown(schedule == Copy::Equal),
              shown(blocks == Copy::Equal));
    // ConFinished is printed as its own number and does not go through shown(), so it can have
    // more values than two.
    UdpLogMsg(" FB_NeedUpdate: %3d  ConFinished : %d ", shown(rebuilds),
              static_cast<int>(ucConFinished));
    UdpLogMsg(" ucBuildFbOdCnt: %3d UpdFinished: %d  ", ucBuildFbOdCnt, shown(ucUpdFinished));
}

void UpdateLog_BadCond() {
    // Applies the same accessor to both status objects, which keeps the two columns comparable.
    // std::invoke lets `value` be a pointer to a member or a lambda, as the last two lines need.
    const auto line = [](const char* name, auto value) {
        UdpLogMsg(" %-20s| %.3d       | %.3d      ", name, std::invoke(value, own.status),
                  std::invoke(value, partner.status));
    };
    logHeading(" ------------------|-Local ------|-Remote --- ");
    line("ucBestCond", &StatusObject::ucBestCond);
    line("ucSwitchOverReason", &StatusObject::ucSwitchOverReason);
    line("ucEthernetStatus", &StatusObject::ucEthernetStatus);
    line("ucNoScannersWithFail", &StatusObject::ucNoScannersWithFail);
    line("ucModbusBadComm", &StatusObject::ucModbusBadComm);
    line("ucModbusTBadComm", &StatusObject::ucModbusTBadComm);
    line("ucModbusSBadComm", &StatusObject::ucModbusSBadComm);
    // The one field is shown as two bytes, the low one first. A value of 0x0302 gives 002 for [0]
    // and 003 for [1].
    line("ucBadCondit[0]", [](const StatusObject& status) { return status.ucBadCondit & 0xFF; });
    line("ucBadCondit[1]", [](const StatusObject& status) { return status.ucBadCondit >> 8; });
    UdpLogMsg(" ucCntSwitchOver = %.3d", statistics.states.ucCntSwitchOver);
}

void logLiveLists() {
    logSeparator();
    UdpLogMsg(" N. of devices in Live lists (Local and Remote) ");
    // The length of the own array bounds the reading of the partner's too, so both must have the
    // same number of lists.
    for (std::size_t i = 0; i < own.status.ucNoDevLiveListH1.size(); ++i)
        UdpLogMsg("LiveList %zu   L=%d  R=%d  ", i + 1, own.status.ucNoDevLiveListH1[i],
                  partner.status.ucNoDevLiveListH1[i]);
    logSeparator();
}

void logScanners() {
    for (std::size_t i = 0; i < aucScStatus.size(); ++i)
        UdpLogMsg(" aucScStatus[%zu]: %d ", i, aucScStatus[i]);
}

// --- the blocks ----------------------------------------------------------------------------------

void UpdateLog_FBSch() {
    UdpLogMsg("  ");
    UdpLogMsg("  ");
    UdpLogMsg(" TargetFbMacrocycle = %u ", SmGetTargetFbMacrocycle());
    UdpLogMsg(" ActualFbMacrocycle = %u ", SmGetActualFbMacrocycle());
}

void UpdateLog_SBlock() {
    const auto addressOf = [](const auto& area) { return reinterpret_cast<std::uintptr_t>(&area); };
    logHeading(" Block list: ");
    int count = 0;
    // The counter has 8 bits, so BLOCK_SLOTS must not exceed 255. With 256 it would wrap to 0
    // before it reached the limit, and the loop would not end.
    for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot) {
        if (!blocks::isOccupied(slot))
            continue;
        const blocks::Block block = blocks::blockAt(slot);
        // The format %32.32s reads at most 32 characters, so a tag that fills its field needs no
        // closing zero. The lambda above takes the areas by reference, as a parameter by value
        // would give the address of a copy.
        UdpLogMsg("Pos:%2d  Fun:%2d  pStat:%zXh  pNonStat:%zXh  Tag:%32.32s ", slot,
                  blocks::sBlockInfoStatic[slot].type, addressOf(block.staticArea),
                  addressOf(block.dynamicArea),
                  reinterpret_cast<const char*>(&block.staticArea.header.tag));
        ++count;
    }
    // Empty slots are skipped, so this number can be lower than the last position printed.
    UdpLogMsg(" Instantiated Blocks = %d ", count);
}

void logRestores() {
    logSeparator();
    UdpLogMsg(" FB_Sch uiCntRestore3: %d ", uiCntRestore3);
    UdpLogMsg(" FB_Sch uiCntRestore4: %d ", uiCntRestore4);
    logSeparator();
}

// --- statistics ----------------------------------------------------------------------------------

void RedPrintMediaChangeStats() {
    // Indexed by SyncMedium, so the order of the names must follow the values of that enumeration.
    // The loop below prints in an order of its own, with the serial path first.
    constexpr const char* NAMES[] = {"Eth1", "Eth2", "Serial"};
    const Statistics::MediaChanges& changes = statistics.media;
    UdpLogMsg(" AllMediaChange = %7u ", changes.ulAllMediaChange);
    for (const SyncMedium medium : {SYNC_PATH_SERIAL, SYNC_PATH_ETH1, SYNC_PATH_ETH2})
        UdpLogMsg(" ChangeTo%-6s = %7u ", NAMES[medium], changes.ulChangeTo[medium]);
    UdpLogMsg(" Current Media Path = %s ", NAMES[RedGetMedia()]);
}

void logEssentialStatistics() {
    // The binding needs a name for each member of the statistics, in the order of their
    // declaration. A new member there has to be added here as well.
    const auto& [states, badConditions, changes] = statistics;
    // All values are widened to 32 bits, so that one format serves counters of different sizes.
    const std::pair<const char*, std::uint32_t> counters[] = {
        {"Alones", states.ucCntAlone},
        {"SwitchOvers", states.ucCntSwitchOver},
        {"SyncCableFails", states.ucCntSyncCableFail},
        {"Synchronizing", states.ulCntSynchronizing},
        {"AllDSErrors", segments.ulCntAllDSErrors},
        {"SerCableFail", badConditions.ucCntSerCableFail},
        {"Eth1BadCond", badConditions.ucCntEthBadCond[0]},
        {"Eth2BadCond", badConditions.ucCntEthBadCond[1]},
    };
    // The identity is enough here, as the names in the table explain themselves.
    logHeading(nullptr);
    for (const auto& [name, value] : counters)
        UdpLogMsg(" %-15s = %7u ", name, value);
    RedPrintMediaChangeStats();
}

void RedResetMediaChangeStats() {
    UdpLogMsg(" Reseting stats of Media Change ");
    statistics.media = {};
}

// Clears the three groups of `statistics` one after the other and leaves the data segments to
// RedResetDataSegStats. A group that is added to `statistics` stays as it is until it gets a line
// here.
void resetEssentialStatistics() {
    UdpLogMsg(" Reseting stats of RDSM ");
    statistics.states = {};
    UdpLogMsg(" Reseting stats of BadCond ");
    statistics.badConditions = {};
    RedResetMediaChangeStats();
    RedResetDataSegStats();
}

std::string RedResetStats() {
    RtcTime now;
    // The time is taken before the counters are cleared, so the report names the moment at which
    // the reset began.
    GetRtcTmTimeGmt(&now);
    const std::time_t seconds = secondsOf(now);
    std::tm parts;
    // The variant with a buffer of the caller's is used, because gmtime() returns a pointer to
    // storage that other tasks may overwrite.
    gmtime_r(&seconds, &parts);
    resetEssentialStatistics();
    // The fixed text has 24 characters and the date in the C locale 24 more, so 100 leave ample
    // room. If a longer text did not fit, strftime would return 0 and leave the contents
    // undefined.
    char report[100];
    std::strftime(report, sizeof report, "Redund stats reseted at %a %b %e %H:%M:%S %Y", &parts);
    return report;
}

} // namespace redund
