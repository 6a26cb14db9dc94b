// The ACTIVE's side of the comparison: it answers the STANDBY's indications, and follows it.

#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Comparison.h"
#include "mirror/Services.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Trace.h"
#include <1131/ModbusAccess.h>

#include <utility>

namespace redund {
namespace {

/// The application whose CRC the partner compares now.
std::uint8_t answered = RED_NONE;
bool versionsDiffer = false;

/// From an application that was equal the partner goes on to the next one.
void notePartnersStep() {
    const bool linksDiffer =
        answered == RED_MVC_LINK_OBJ && own.analysis.ulMvcCrc != partner.analysis.ulMvcCrc;
    if (answered != RED_NONE && partner.analysis.ucApp == answered + 1 && !linksDiffer)
        noteEqual();
}

void compareSilentGroups() {
    if (!maySendSilently())
        return;
    versionsDiffer = own.analysis.ulLvnCrc != partner.analysis.ulLvnCrc;
    ucMVC_Pending = own.analysis.ulMvcCrc != partner.analysis.ulMvcCrc;
}

/// Puts the application's CRC into this module's record. False when it must not be compared yet:
/// the last application would make the partner complete.
bool fillAnswer() {
    if (awaitsComparisonOfLadder(own.analysis.ucApp))
        return false;
    const bool completes = own.analysis.ucApp == RED_1131_LAST && partnerState() == SYNCHRONIZING;
    return RedGetAppInfo() && !(completes && hasChangedSinceCompared());
}

void answer() {
    own.analysis.ucApp = partner.analysis.ucApp;
    own.analysis.ulCAId = partner.analysis.ulCAId;
    const bool ready = partner.analysis.ucConfConclusion == CONF_DIFFERENT &&
                       !dataSeg.inProgress() && !is1131TransferInProgress();
    own.analysis.ucConfConclusion =
        ready ? CONF_READY_TO_UPDATE : partner.analysis.ucConfConclusion;
    if (own.analysis.ucConfConclusion != CONF_NOT_READY && !fillAnswer()) {
        own.analysis.ucConfConclusion = CONF_NOT_READY;
        trace(DBG_CA, " !!! Rec CA Ind - RedGetAppInfo not ready App: %d ", own.analysis.ucApp);
    }
    answered = own.analysis.ucConfConclusion == CONF_NOT_READY ? std::uint8_t{RED_NONE}
                                                               : own.analysis.ucApp;
    if (own.analysis.ucApp == RED_MVC_LINK_OBJ)
        compareSilentGroups();
    ucCA_Pending = true;
}

void endRound() {
    trustSettledLink();
    markAllBlocksChanged(); // nobody knows which messages were lost
    // The version numbers' arrival makes the walk start over: earlier, a busy host would keep it
    // from its end.
    ucLVN_Pending = std::exchange(versionsDiffer, false);
}

void RedGoToStateUpdatingSecondary() {
    stopSending();
    beginTransfer(UPDATING_SECONDARY);
    if (own.analysis.ucApp == RED_FB_CONFIG) {
        ucConFinished = FullCopy::UnderWay;
        TransfAppInit(TransferPhase::List);
    }
    if (is1131Application(own.analysis.ucApp))
        RedRestart1131ConfigService(own.analysis.ucApp);
    logTransfer("UPDATING_SECONDARY");
}

void followPartner() {
    const Conclusion conclusion = own.analysis.ucConfConclusion;
    if (localState() == UPDATING_SECONDARY) {
        if (own.analysis.ucServConf != RED_NONE &&
            own.analysis.ucServConf == partner.analysis.ucServConf)
            endTransfer("UPDATING_SECONDARY");
    } else if (localState() == SYNCHRONIZING && !standbyLacksProgram() &&
               partnerHasEntered(SYNC_STANDBY)) {
        noteFollowed();
        ladder::markLowHalvesUnshared();
        RedGoToStateSyncActive();
        recordEvent("R: PriSynchronized");
    } else if (isComparing() && partnerHasEntered(MAINTENANCE)) {
        noteFollowed();
        RedGoToStateUpdatingSecondary();
    } else if (isComparing() && own.analysis.ucApp == RED_1131_LAST &&
               (conclusion == CONF_EQUAL || conclusion == CONF_NOT_READY)) {
        endRound();
    }
}

} // namespace

void treatIndication() {
    // This module has stepped down just as its partner became unable to take over.
    if (localState() == SYNC_STANDBY && partnerState() == MAINTENANCE)
        RedGoToStateSyncActive();
    if (!isActive())
        return trace(DBG_CA_EVS, "### Rec Mismatch CA Ind ###");
    notePartnersStep();
    answer();
    followPartner();
}

void resetAnswers() {
    answered = RED_NONE;
    versionsDiffer = ucMVC_Pending = ucLVN_Pending = false;
}

void noteLadderDownload() {
    if (!isActive())
        return;
    noteNewLadder();
    answered = RED_NONE; // that answer was of the ladder before
    if (localState() != SYNC_ACTIVE)
        return;
    RedGoToStateSynchronizing();
    ucCA_Pending = true;
}

} // namespace redund
