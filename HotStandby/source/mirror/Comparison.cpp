#include "mirror/Comparison.h"

#include "ladder/Images.h"
#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Diagnostics.h"
#include "mirror/IoServerImage.h"
#include "mirror/Mirror.h"
#include "mirror/Tables.h"
#include "roles/Bus.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <1131/Mirrored.h>
#include <1131/ModbusAccess.h>
#include <APShell/Mirrored.h>
#include <HseSmk/Partner.h>
#include <Platform/Log.h>
#include <blocks/Resource.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <array>
#include <optional>
#include <utility>

namespace redund {
namespace {

// In ms.
constexpr std::uint32_t RED_CMD_TIMEOUT = 8000;
constexpr std::uint32_t LONGEST_TRANSFER = 120'000;
constexpr std::uint32_t RED_LOOP_APP_TIMEOUT = 300'000;
constexpr std::uint32_t SETTLED_LINK = 90'000;

RedTimer LastCnfTimer; ///< since the transfer began
RedTimer CheckLoopApp; ///< since the walk moved

bool ucStateCAChangeReq = false; ///< the partner has changed its state
bool cycleHasGap = false;        ///< an application of this cycle is not known to be equal
bool startsOver = false;         ///< once the present application is settled
bool versionsDiffer = false;

/// How far the walk is with the ladder's last download.
enum class Download { Unseen, BeingCompared, Mirrored } download = Download::Mirrored;

// --- the applications ----------------------------------------------------------------------------

/// None while the application is being changed.
using Information = std::optional<std::uint32_t>;

Information nothing(std::uint8_t) {
    return 0;
}
Information stackInformation(std::uint8_t) {
    return crcOf(Group::Stack);
}
Information ioServerInformation(std::uint8_t) {
    return IOSSettleAreas() ? Information(RedCalculateCrcOverIO_S()) : std::nullopt;
}
Information linksInformation(std::uint8_t) {
    RedCL.ulLvnCrc = crcOf(Group::Versions);
    RedCL.ulMvcCrc = crcOf(Group::Links);
    return 0;
}
/// The resource and HC blocks travel only with a full copy: none is made of half a download.
Information blocksInformation(std::uint8_t) {
    return blocks::sRsPrmUsed.downloadInProgress
               ? std::nullopt
               : Information(CalculateCrcOverInstantiatedBlocks());
}
Information scheduleInformation(std::uint8_t) {
    return crcOf(Group::Schedule);
}
/// A ladder whose next download is under way must not be taken for none.
Information ladderInformation(std::uint8_t application) {
    if (RedCL.uc1131DownloadComplete)
        return RedCalculateCrcOver1131Config(application);
    return isActive() && ladder::hasProgram() ? std::nullopt : Information(0);
}

struct ApplicationRow {
    const char* name; ///< for the log, where it can be transferred
    bool numbered;
    DebugSwitch showsCrcs;
    Information (*information)(std::uint8_t application);
    std::uint16_t transfers = 0;
};
ApplicationRow applications[] = {
    {nullptr, false, DBG_CA, nothing},
    {"STK_HSE_FF", false, DBG_CRC_STK, stackInformation},
    {"IO_S", true, DBG_CRC_IOS, ioServerInformation},
    {"MVC_LINK_OBJ", false, DBG_CRC_MVC, linksInformation},
    {"FB_CONFIG", false, DBG_CRC_FB, blocksInformation},
    {"FB_SCH", false, DBG_CRC_FB_SCH, scheduleInformation},
    {"1131_CONFIG", true, DBG_CRC_1131, ladderInformation},
};

ApplicationRow& rowOf(std::uint8_t number) {
    return applications[number > RED_1131_LAST ? 0 : std::min<int>(number, RED_1131_CONFIG)];
}

Information informationOf(std::uint8_t application) {
    return rowOf(application).information(application);
}

/// As they were compared last, up to the ladder's two programs: every download changes one of them.
std::array<Information, RED_1131_CONFIG + 2> compared;

/// Whether a download has changed what the walk had passed, so that the partner has parts of two.
bool downloadOvertookCycle() {
    for (std::uint8_t application = RED_STK_HSE_FF; application < compared.size(); ++application)
        if (compared[application] && compared[application] != informationOf(application))
            return true;
    return false;
}

/// Fills in the CRC of the present application; false when there is none to be had.
bool RedGetAppInfo() {
    const Information crc = informationOf(RedCL.ucApp);
    if (RedCL.ucApp < compared.size())
        compared[RedCL.ucApp] = crc;
    RedCL.ulAppCrc = crc.value_or(0);
    return crc && RedCL.ucApp <= FAKE_APP;
}

Conclusion compareCrcs() {
    if (RedCL.ulAppCrc == RedCR.ulAppCrc)
        return CONF_EQUAL;
    trace(DBG_CA, " App %d Different Config  Crcs L:%8d  R:%8d ", RedCL.ucApp, RedCL.ulAppCrc,
          RedCR.ulAppCrc);
    return CONF_DIFFERENT;
}

Conclusion evaluateLadder() {
    if (!RedCR.uc1131DownloadComplete) {
        trace(DBG_CA, " App %d  Has None Config ", RedCL.ucApp);
        return CONF_EQUAL;
    }
    return RedCL.ucApp == RED_1131_STATIC_DATA && RedCR.ucSetLS_FS_Transf ? CONF_DIFFERENT
                                                                          : compareCrcs();
}

/// After an update of the firmware a module has its blocks and their schedule, but not the marks
/// that they are the partner's. An equal CRC does not tell that, so they are transferred once.
bool runsUnmirrored(bool mirrored) {
    return !mirrored && runsBlocks();
}

Conclusion RedEvaluateApp() {
    switch (RedCL.ucApp) {
    case RED_NONE:
        if (LastCmdTimer.timeout(RED_CMD_TIMEOUT))
            return CONF_EQUAL;
        trace(DBG_CA, " (waiting state) lCmdTimeout < RED_CMD_TIMEOUT ");
        return CONF_WAIT;
    case RED_MVC_LINK_OBJ: // they will come silently
        cycleHasGap |= RedCL.ulMvcCrc != RedCR.ulMvcCrc;
        return CONF_EQUAL;
    case RED_FB_CONFIG:
        return needsFullCopy() || runsUnmirrored(ucFB_Sync) ? CONF_DIFFERENT : compareCrcs();
    case RED_FB_SCHEDULE:
        return runsUnmirrored(ucFB_Sch_Sync) ? CONF_DIFFERENT : compareCrcs();
    case FAKE_APP:
        if (localState() != SYNCHRONIZING || cycleHasGap || !ucAllDBs_Sync)
            return CONF_EQUAL;
        if (ucFBConnectingEnd)
            return BOTH_READY_TO_SYNC;
        trace(DBG_CA, " %%%%%% FAKE_APP Awaiting ucFBConnectingEnd %%%%%% ");
        return CONF_EQUAL;
    default:
        return is1131Application(RedCL.ucApp) ? evaluateLadder() : compareCrcs();
    }
}

// --- transfers -----------------------------------------------------------------------------------

void markMirrored(bool mirrored) {
    if (RedCL.ucApp == RED_FB_CONFIG)
        ucFB_Sync = mirrored;
    else if (RedCL.ucApp == RED_FB_SCHEDULE)
        ucFB_Sch_Sync = mirrored ? RED_TRUE : RED_FALSE;
    else if (is1131Application(RedCL.ucApp))
        uc1131_Configured = mirrored;
}

void logTransfer(const char* state) {
    ApplicationRow& row = rowOf(RedCL.ucApp);
    if (!row.name)
        return;
    ++row.transfers;
    if (row.numbered)
        trace(DBG_RDSM_EVS, "=>%s App %d:%s%s No %7d", state, RedCL.ucApp,
              RedCL.ucApp == IO_S ? " " : "", row.name, row.transfers);
    else
        trace(DBG_RDSM_EVS, "=>%s App:%s No %7d", state, row.name, row.transfers);
    if (isOn(row.showsCrcs))
        is1131Application(RedCL.ucApp) ? UpdateLog_CRC_1131() : UpdateLog_CRC(RedCL.ucApp);
}

void beginTransfer(RedState state) {
    setState(state);
    ++statistics.states.ulCntSynchronizing;
    RedRSO.ucRedState = NO_STATE; // so that its next one is a change
    LastCnfTimer.start();
    RedLSO.ucBestCond = RedRSO.ucBestCond = RED_FALSE;
    RedCL.ucServConf = RED_NONE;
    uc1131Mirror = ucAllDBs_Sync = false;
    setBadCondition(BAD_MODBUS, false);
    markMirrored(false);
    if (RedCL.ucApp == RED_FB_CONFIG)
        ucFBConnectingEnd = ucFB_ForceSync = false;
    if (RedCL.ucApp == RED_FB_CONFIG || RedCL.ucApp == RED_FB_SCHEDULE)
        ucFB_NeedUpdate = true;
    if (RedCL.ucApp == RED_1131_STATIC_DATA && download != Download::Unseen) {
        RedCL.ucSetLS_FS_Transf = RED_FALSE; // a change from now on asks for another transfer
        download = Download::Mirrored;
    }
}

void RedGoToStateUpdatingSecondary() {
    stopSending();
    beginTransfer(UPDATING_SECONDARY);
    if (RedCL.ucApp == RED_FB_CONFIG) {
        ucConFinished = 0;
        TransfAppInit(TransferPhase::List);
    }
    if (is1131Application(RedCL.ucApp))
        RedRestart1131ConfigService(RedCL.ucApp);
    logTransfer("UPDATING_SECONDARY");
}

void RedGoToStateMaintenance() {
    const bool wasComplete = ucAllDBs_Sync;
    // A download may have changed what this cycle has passed already.
    startsOver |=
        isSynchronised() && RedCL.ucApp > RED_STK_HSE_FF && RedCL.ulAppCrc != RedCR.ulAppCrc;
    stopReceiving();
    mirrorIsWhole = false;
    beginTransfer(MAINTENANCE);
    ucCA_Pending = true;
    if (RedCL.ucApp == RED_FB_CONFIG)
        expectFullCopy();
    RedSetLedBehaviour();
    if (wasComplete) {
        ucStk_HSE_FF_UnSync = true;
        RedundantDeviceIsSynchronizingInd();
        trace(DBG_CA_EVS, " [DBG_CA_EVS] DeviceIsSynchronizingInd ");
    }
    logTransfer("MAINTENANCE");
}

void endTransfer(const char* state) {
    markMirrored(true);
    if (RedCL.ucApp == RED_1131_STATIC_DATA)
        RedCR.ucSetLS_FS_Transf = RED_FALSE;
    RedGoToStateSynchronizing();
    trace(DBG_CA_EVS, " 2 :: %s => SYNCHRONIZING by ServConf  RedCL.ucApp = %d ", state,
          RedCL.ucApp);
}

void giveUpTransfer() {
    ReinitAll_TransactionControls();
    const auto concerns = [](Application one) { return RedCL.ucApp == one || RedCR.ucApp == one; };
    if (concerns(RED_FB_CONFIG)) {
        ucFB_Sync = ucFBConnectingEnd = true;
        ucFB_ForceSync = isStandby();
        recordEvent("R: -- Fuga FB_CONFIG fail 1");
    } else if (concerns(RED_FB_SCHEDULE)) {
        ucFB_Sch_Sync = RED_TRUE;
    } else if (concerns(RED_1131_STATIC_DATA) && isActive()) {
        RedCL.ucSetLS_FS_Transf = RED_TRUE;
    }
    RedGoToStateSynchronizing();
}

// --- the walk ------------------------------------------------------------------------------------

void endCycle() {
    if (ucFB_Sch_Sync && ucFB_Sync && std::exchange(ucFB_NeedUpdate, false) && isStandby()) {
        ++ucBuildFbOdCnt;
        shell::followNewBlocks();
    }
    if (ChangeSyncTimeout.timeout(SETTLED_LINK) && ucEthSync())
        uiSyncTimeout = FAST_SYNC_TIMEOUT;
    ucAllDBs_Sync |= isActive() || !cycleHasGap;
    markAllBlocksChanged(); // nobody knows which messages were lost
    // Their arrival makes the walk start over: earlier, a busy host would keep it from its end.
    ucLVN_Pending = std::exchange(versionsDiffer, false);
}

void nextApplication() {
    const bool again = std::exchange(startsOver, false) || RedCL.ucApp >= FAKE_APP;
    RedCL.ucApp = again ? 1 : static_cast<std::uint8_t>(RedCL.ucApp + 1);
    RedCL.ucConfConclusion = CONF_EQUAL;
    if (RedCL.ucApp == RED_STK_HSE_FF)
        cycleHasGap = false;
    if (RedCL.ucApp == RED_MVC_LINK_OBJ) // the ACTIVE compares these, from the indication
        linksInformation(RedCL.ucApp);
}

void settleApplication() {
    const Conclusion conclusion = RedCL.ucConfConclusion;
    if (conclusion != CONF_EQUAL && conclusion != CONF_NOT_READY)
        return;
    cycleHasGap |= conclusion == CONF_NOT_READY || startsOver;
    // As soon as the STANDBY knows their layout: it must have them when it becomes complete.
    uc1131Mirror |= uc1131_Configured && RedCL.ucApp > RED_1131_STATIC_DATA;
    if (RedCL.ucApp == RED_1131_LAST)
        endCycle();
    if (isStandby())
        nextApplication();
}

bool partnerHasEntered(RedState state) {
    return partnerState() == state && std::exchange(ucStateCAChangeReq, false);
}

bool isComparing() {
    return localState() == SYNCHRONIZING || isSynchronised();
}

// --- the ACTIVE ----------------------------------------------------------------------------------

void decideAsActive() {
    if (localState() == UPDATING_SECONDARY) {
        if (RedCL.ucServConf != RED_NONE && RedCL.ucServConf == RedCR.ucServConf)
            endTransfer("UPDATING_SECONDARY");
    } else if (localState() == SYNCHRONIZING && !standbyLacksDownload() &&
               partnerHasEntered(SYNC_STANDBY)) {
        ladder::markLowHalvesUnshared();
        RedGoToStateSyncActive();
        recordEvent("R: PriSynchronized");
    } else if (isComparing() && partnerHasEntered(MAINTENANCE)) {
        RedGoToStateUpdatingSecondary();
    } else if (isComparing()) {
        settleApplication();
    }
}

void compareSilentGroups() {
    if (!maySendSilently())
        return;
    versionsDiffer = RedCL.ulLvnCrc != RedCR.ulLvnCrc;
    ucMVC_Pending = RedCL.ulMvcCrc != RedCR.ulMvcCrc;
}

/// The last application would make the partner complete. A ladder is compared from its beginning.
bool canAnswer() {
    if (download == Download::Unseen && RedCL.ucApp > RED_1131_CONFIG)
        return false;
    if (download == Download::Unseen && RedCL.ucApp == RED_1131_CONFIG)
        download = Download::BeingCompared;
    const bool completes = RedCL.ucApp == RED_1131_LAST && partnerState() == SYNCHRONIZING;
    return RedGetAppInfo() && !(completes && downloadOvertookCycle());
}

void treatIndication() {
    // This module has stepped down just as its partner became unable to take over.
    if (localState() == SYNC_STANDBY && partnerState() == MAINTENANCE)
        RedGoToStateSyncActive();
    if (!isActive())
        return trace(DBG_CA_EVS, "### Rec Mismatch CA Ind ###");
    if (ucAllDBs_Sync && RedCL.ucRackType == RACK_SHARED && !ucAbleToAccessIMB)
        acquireBus();

    RedCL.ucApp = RedCR.ucApp;
    RedCL.ulCAId = RedCR.ulCAId;
    const bool ready = RedCR.ucConfConclusion == CONF_DIFFERENT && !dataSeg.inProgress() &&
                       !is1131TransferInProgress();
    RedCL.ucConfConclusion = ready ? CONF_READY_TO_UPDATE : RedCR.ucConfConclusion;
    if (RedCL.ucConfConclusion != CONF_NOT_READY && !canAnswer()) {
        RedCL.ucConfConclusion = CONF_NOT_READY;
        trace(DBG_CA, " !!! Rec CA Ind - RedGetAppInfo not ready App: %d ", RedCL.ucApp);
    }
    if (RedCL.ucApp == RED_MVC_LINK_OBJ)
        compareSilentGroups();
    decideAsActive();
    ucCA_Pending = true;
}

// --- the STANDBY ---------------------------------------------------------------------------------

/// What is being changed in this module itself can only be replaced.
Conclusion conclude() {
    if (RedCR.ucConfConclusion == CONF_NOT_READY)
        return CONF_NOT_READY;
    if (RedCR.ucConfConclusion == CONF_READY_TO_UPDATE && RedCL.ucConfConclusion == CONF_DIFFERENT)
        return CONF_DIFFERENT;
    if (!RedGetAppInfo())
        return RedCL.ucApp == IO_S ? CONF_DIFFERENT : CONF_NOT_READY;
    return RedEvaluateApp();
}

void decideAsStandby() {
    RedCL.ucConfConclusion = conclude();
    if (RedCL.ucConfConclusion == BOTH_READY_TO_SYNC) {
        ladder::dropLowHalves();
        RedGoToStateSyncStandby();
        recordEvent("R: SecSynchronized");
    } else if (RedCL.ucConfConclusion == CONF_DIFFERENT &&
               RedCR.ucConfConclusion == CONF_READY_TO_UPDATE) {
        RedGoToStateMaintenance();
    } else {
        settleApplication();
    }
}

/// An ACTIVE leaves the synchronised state by itself only for a download.
bool partnerTellsOfDownload() {
    return localState() == SYNC_STANDBY && partnerState() == SYNCHRONIZING &&
           RedCR.ucSetLS_FS_Transf;
}

void lookForDownload() {
    RedGoToStateSynchronizing();
    download = Download::BeingCompared;
    startsOver = ucCA_Pending = true;
    nextApplication();
}

void treatConfirmation() {
    if (!isStandby())
        return trace(DBG_CA, "### Rec Mismatch CA Cnf ###");
    if (partnerTellsOfDownload())
        return lookForDownload();
    if (RedCR.ucApp != RedCL.ucApp)
        return trace(DBG_CA_EVS, " !!! Rec CA Cnf Wrong App   L:%d   R:%d ", RedCL.ucApp,
                     RedCR.ucApp);

    if (localState() == MAINTENANCE) {
        const bool done = ucRed_LastStateRCA == UPDATING_SECONDARY || RedCL.ucServConf != RED_NONE;
        if (partnerState() == SYNCHRONIZING && done)
            endTransfer("MAINTENANCE");
    } else if (RedCR.ulCAId != RedCL.ulCAId) { // the application is asked for again
        trace(DBG_CA_EVS, " !!! Rec CA Cnf Wrong Id   L:%d   R:%d ", RedCL.ulCAId, RedCR.ulCAId);
    } else if (isComparing()) {
        RedCL.uc1131DownloadComplete = RedCR.uc1131DownloadComplete;
        decideAsStandby();
    }
}

void breakLoop() {
    UdpLogMsg("EXIT from LOOP APP after RED_LOOP_APP_TIMEOUT");
    RedCL.ucConfConclusion = CONF_DIFFERENT;
    RedCR.ucConfConclusion = CONF_READY_TO_UPDATE;
    RedCL.ucApp = RED_STK_HSE_FF;
    stopReceiving();
    CheckLoopApp.start();
}

} // namespace

void treatConfigurationAnalysis() {
    ucStateCAChangeReq |= partnerState() != ucRed_LastStateRCA;
    if (RedCR.ucCAKind == CA_INDICATION)
        treatIndication();
    else if (RedCR.ucCAKind == CA_CONFIRMATION)
        treatConfirmation();
}

void superviseComparison() {
    static std::uint8_t ucLastApp = RED_NONE;
    if (std::exchange(ucLastApp, RedCL.ucApp) != RedCL.ucApp || localState() != SYNC_STANDBY)
        CheckLoopApp.start();
    if (CheckLoopApp.timeout(RED_LOOP_APP_TIMEOUT))
        breakLoop();
    if ((localState() == UPDATING_SECONDARY || localState() == MAINTENANCE) &&
        LastCnfTimer.timeout(LONGEST_TRANSFER))
        giveUpTransfer();
}

void resetComparison() {
    startsOver = versionsDiffer = ucMVC_Pending = ucLVN_Pending = false;
    compared = {};
    download = Download::Mirrored; // the next partner is incomplete anyway
    for (ApplicationRow& row : applications)
        row.transfers = 0;
}

void noteLadderDownload() {
    if (!isActive())
        return;
    download = Download::Unseen;
    if (localState() != SYNC_ACTIVE)
        return;
    RedGoToStateSynchronizing();
    ucCA_Pending = true;
}

bool standbyLacksDownload() {
    return download != Download::Mirrored;
}

} // namespace redund
