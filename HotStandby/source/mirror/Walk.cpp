// The STANDBY's side of the comparison: its walk through the applications.

#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Comparison.h"
#include "mirror/Services.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <1131/ModbusAccess.h>
#include <HseSmk/Partner.h>
#include <Platform/Log.h>

#include <utility>

namespace redund {
namespace {

// In ms.
constexpr std::uint32_t RED_CMD_TIMEOUT = 8000;
constexpr std::uint32_t RED_LOOP_APP_TIMEOUT = 300'000;

RedTimer CheckLoopApp; ///< since the walk moved

// --- conclusions ---------------------------------------------------------------------------------

Conclusion compareCrcs() {
    if (own.analysis.ulAppCrc == partner.analysis.ulAppCrc)
        return CONF_EQUAL;
    trace(DBG_CA, " App %d Different Config  Crcs L:%8d  R:%8d ", own.analysis.ucApp,
          own.analysis.ulAppCrc, partner.analysis.ulAppCrc);
    return CONF_DIFFERENT;
}

// Without a complete download in the partner there is nothing to compare, and the walk passes on.
// ucSetLS_FS_Transf makes the static data differ whatever the CRCs say.
Conclusion evaluateLadder() {
    if (!partner.analysis.uc1131DownloadComplete) {
        trace(DBG_CA, " App %d  Has None Config ", own.analysis.ucApp);
        return CONF_EQUAL;
    }
    return own.analysis.ucApp == RED_1131_STATIC_DATA && partner.analysis.ucSetLS_FS_Transf
               ? CONF_DIFFERENT
               : compareCrcs();
}

// Only a round in SYNCHRONIZING can end in BOTH_READY_TO_SYNC. Otherwise, or if allEqual() denies
// it, CONF_EQUAL lets settleApplication() begin the next round. A copy that is still arriving is
// only logged here.
Conclusion evaluateEnd() {
    if (localState() != SYNCHRONIZING)
        return CONF_EQUAL;
    if (copyOf(RED_FB_CONFIG) == Copy::Arriving)
        trace(DBG_CA, " %%%%%% FAKE_APP Awaiting ucFBConnectingEnd %%%%%% ");
    return allEqual() ? BOTH_READY_TO_SYNC : CONF_EQUAL;
}

Conclusion RedEvaluateApp() {
    switch (own.analysis.ucApp) {
    case RED_NONE:
        // CONF_WAIT keeps the walk on RED_NONE until LastCmdTimer has run for 8 s; CONF_EQUAL then
        // lets it move on.
        if (LastCmdTimer.timeout(RED_CMD_TIMEOUT))
            return CONF_EQUAL;
        trace(DBG_CA, " (waiting state) lCmdTimeout < RED_CMD_TIMEOUT ");
        return CONF_WAIT;
    case RED_MVC_LINK_OBJ: // they will come silently
        return CONF_EQUAL;
    case RED_FB_CONFIG:
        return needsFullCopy() ? CONF_DIFFERENT : compareCrcs();
    case FAKE_APP:
        return evaluateEnd();
    default:
        return is1131Application(own.analysis.ucApp) ? evaluateLadder() : compareCrcs();
    }
}

/// What is being changed in this module itself can only be replaced.
Conclusion conclude() {
    // The order matters. A partner that is not ready comes before everything else. A difference
    // already found is kept once the partner is ready to update, without another look at this
    // module's data, so that decide() can begin the transfer.
    if (partner.analysis.ucConfConclusion == CONF_NOT_READY)
        return CONF_NOT_READY;
    if (partner.analysis.ucConfConclusion == CONF_READY_TO_UPDATE &&
        own.analysis.ucConfConclusion == CONF_DIFFERENT)
        return CONF_DIFFERENT;
    if (!RedGetAppInfo())
        return own.analysis.ucApp == IO_S ? CONF_DIFFERENT : CONF_NOT_READY;
    return RedEvaluateApp();
}

// --- the walk ------------------------------------------------------------------------------------

void goTo(std::uint8_t application) {
    if (application == RED_STK_HSE_FF)
        noteNewRound();
    own.analysis.ucApp = application;
    // A CONF_DIFFERENT left from the last application could make conclude() take the new one for
    // different without comparing it.
    own.analysis.ucConfConclusion = CONF_EQUAL;
    if (application == RED_MVC_LINK_OBJ) // the ACTIVE compares these, from the indication
        RedGetAppInfo();
}

/// A download has changed what this round had passed before it found the difference.
bool downloadOvertookRound(Application first) {
    return copyOf(own.analysis.ucApp) == Copy::Arriving && copyOf(first) == Copy::Torn;
}

void settleApplication() {
    const Conclusion conclusion = own.analysis.ucConfConclusion;
    // CONF_DIFFERENT and CONF_WAIT leave the walk where it is, so the same application is treated
    // again with the next confirmation.
    if (conclusion != CONF_EQUAL && conclusion != CONF_NOT_READY)
        return;
    const Application first =
        is1131Application(own.analysis.ucApp) ? RED_1131_CONFIG : RED_STK_HSE_FF;
    const bool startsOver = downloadOvertookRound(first);
    // RedEvaluateApp() answers CONF_EQUAL for the links whatever their CRCs are, so these are
    // compared here. A difference does not stop the walk, but the links are not noted as equal.
    const bool linksDiffer = own.analysis.ucApp == RED_MVC_LINK_OBJ &&
                             own.analysis.ulMvcCrc != partner.analysis.ulMvcCrc;
    conclusion == CONF_EQUAL && !linksDiffer ? noteEqual() : noteNotCompared();
    if (own.analysis.ucApp == RED_1131_LAST)
        trustSettledLink();
    // Starting over leads to the first application of the same part, the ladder's or the rest.
    // Otherwise the number goes up by one, and from FAKE_APP the walk returns to RED_STK_HSE_FF.
    if (startsOver)
        goTo(first);
    else
        goTo(own.analysis.ucApp >= FAKE_APP ? std::uint8_t{RED_STK_HSE_FF}
                                            : static_cast<std::uint8_t>(own.analysis.ucApp + 1));
}

void RedGoToStateMaintenance() {
    // Asked before beginTransfer() changes the state, as the answer is about the module before the
    // transfer.
    const bool isNewsToStack = canTakeOver() || own.analysis.ucApp == RED_STK_HSE_FF;
    stopReceiving();
    beginTransfer(MAINTENANCE);
    // The partner is told at the next chance instead of when the CA cycle of 2000 ms is over.
    ucCA_Pending = true;
    if (own.analysis.ucApp == RED_FB_CONFIG)
        expectFullCopy();
    RedSetLedBehaviour();
    if (isNewsToStack) {
        ucStk_HSE_FF_UnSync = true;
        RedundantDeviceIsSynchronizingInd();
        trace(DBG_CA_EVS, " [DBG_CA_EVS] DeviceIsSynchronizingInd ");
    }
    logTransfer("MAINTENANCE");
}

// A transfer needs both sides. CONF_DIFFERENT alone only keeps the walk in place; when a
// confirmation then brings CONF_READY_TO_UPDATE, conclude() holds on to the difference and
// MAINTENANCE begins.
void decide() {
    own.analysis.ucConfConclusion = conclude();
    if (own.analysis.ucConfConclusion == BOTH_READY_TO_SYNC) {
        ladder::dropLowHalves();
        RedGoToStateSyncStandby();
        recordEvent("R: SecSynchronized");
    } else if (own.analysis.ucConfConclusion == CONF_DIFFERENT &&
               partner.analysis.ucConfConclusion == CONF_READY_TO_UPDATE) {
        RedGoToStateMaintenance();
    } else {
        settleApplication();
    }
}

/// An ACTIVE leaves the synchronised state by itself only for a download.
bool partnerTellsOfDownload() {
    return localState() == SYNC_STANDBY && partnerState() == SYNCHRONIZING &&
           partner.analysis.ucSetLS_FS_Transf;
}

// The round begins again at its first application, since what was equal before the download may no
// longer be.
void lookForDownload() {
    RedGoToStateSynchronizing();
    noteNewLadder();
    goTo(RED_STK_HSE_FF);
    ucCA_Pending = true;
}

// Sets the conclusions as if the stack differed and the partner had agreed to update it. ucApp is
// written directly, because goTo() would set the conclusion back to CONF_EQUAL.
void breakLoop() {
    UdpLogMsg("EXIT from LOOP APP after RED_LOOP_APP_TIMEOUT");
    own.analysis.ucConfConclusion = CONF_DIFFERENT;
    partner.analysis.ucConfConclusion = CONF_READY_TO_UPDATE;
    own.analysis.ucApp = RED_STK_HSE_FF;
    stopReceiving();
    CheckLoopApp.start();
}

} // namespace

void treatConfirmation() {
    if (!isStandby())
        return trace(DBG_CA, "### Rec Mismatch CA Cnf ###");
    // Comes before the applications are matched, or the news of a download would be dropped with a
    // confirmation for another application.
    if (partnerTellsOfDownload())
        return lookForDownload();
    if (partner.analysis.ucApp != own.analysis.ucApp)
        return trace(DBG_CA_EVS, " !!! Rec CA Cnf Wrong App   L:%d   R:%d ", own.analysis.ucApp,
                     partner.analysis.ucApp);

    if (localState() == MAINTENANCE) {
        // A partner in SYNCHRONIZING may not have begun its update yet. The transfer ends only if
        // its last state was UPDATING_SECONDARY or ucServConf names an application.
        const bool done =
            ucRed_LastStateRCA == UPDATING_SECONDARY || own.analysis.ucServConf != RED_NONE;
        if (partnerState() == SYNCHRONIZING && done)
            endTransfer("MAINTENANCE");
    } else if (partner.analysis.ulCAId != own.analysis.ulCAId) {
        // The application is asked for again.
        trace(DBG_CA_EVS, " !!! Rec CA Cnf Wrong Id   L:%d   R:%d ", own.analysis.ulCAId,
              partner.analysis.ulCAId);
    } else if (isComparing()) {
        own.analysis.uc1131DownloadComplete = partner.analysis.uc1131DownloadComplete;
        decide();
    }
}

void superviseWalk() {
    static std::uint8_t ucLastApp = RED_NONE;
    // The exchange stands first, so it runs in every pass and ucLastApp keeps up in other states
    // too. The 300 s therefore count only while the module is in SYNC_STANDBY and stays on one
    // application.
    if (std::exchange(ucLastApp, own.analysis.ucApp) != own.analysis.ucApp ||
        localState() != SYNC_STANDBY)
        CheckLoopApp.start();
    if (CheckLoopApp.timeout(RED_LOOP_APP_TIMEOUT))
        breakLoop();
}

} // namespace redund
