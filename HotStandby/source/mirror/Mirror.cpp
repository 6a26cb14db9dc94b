// What the mirror does when the module changes its state or role.

#include "mirror/Mirror.h"

#include <HotStandby/HotStandby.h>

#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Comparison.h"
#include "mirror/Delivery.h"
#include "mirror/Diagnostics.h"
#include "mirror/Services.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <1131/Mirrored.h>
#include <APShell/Alerts.h>
#include <APShell/Mirrored.h>
#include <blocks/FBAccess.h>
#include <blocks/Mirrored.h>
#include <bsp/KeptLayout.h>
#include <rackio/Downloads.h>

#include <utility>

namespace redund {
namespace {

// In ms.
constexpr std::uint32_t LONGEST_TRANSFER = 120'000;
constexpr std::uint32_t SETTLED_LINK = 90'000;

RedTimer LastCnfTimer;           ///< since the transfer began
bool ucStateCAChangeReq = false; ///< the partner has changed its state

/// A STANDBY has no plant until it could have taken over with one.
bool awaitsFirstPlant() {
    return own.identity.ucLastRole == STANDBY_RED && own.identity.ulIcRes2 == CONTENT_NONE &&
           !canTakeOver();
}

/// The STANDBY asks again for what it has not got whole.
void giveUpTransfer() {
    ReinitAll_TransactionControls();
    noteBrokenTransfer();
    if (own.analysis.ucApp == RED_FB_CONFIG)
        recordEvent("R: -- Fuga FB_CONFIG fail 1");
    else if (own.analysis.ucApp == RED_1131_STATIC_DATA && isActive())
        own.analysis.ucSetLS_FS_Transf = RED_TRUE;
    RedGoToStateSynchronizing();
}

} // namespace

void startMirror() {
    startSending();
}

/// All that travels raw is among it, or a record of asserted size.
std::uint32_t mirroredLayoutFingerprint() {
    static const std::uint64_t copied = bsp::copiedLayoutFingerprint();
    return static_cast<std::uint32_t>(copied ^ copied >> 32);
}

bool runsBlocks() {
    return shell::sHseFbScheduleListCharacteristics.activeDomain != 0;
}

bool holdsOnlyPartOfPlant() {
    return awaitsFirstPlant() && (ladder::hasProgram() || blocks::hasApplication());
}

/// Blocks that a host has stopped are a plant too. Those that it is just downloading are none yet.
void noteContent() {
    if (awaitsFirstPlant())
        return;
    const bool replacesBlocks = IOSIsDownloading(IO_BLOCKS);
    if (ladder::hasProgram() || (blocks::hasApplication() && !replacesBlocks))
        own.identity.ulIcRes2 =
            own.identity.ucLastRole == STANDBY_RED && !isWhole() ? CONTENT_UNKNOWN : CONTENT_WHOLE;
    else if (own.identity.ulIcRes2 == CONTENT_WHOLE && !replacesBlocks)
        own.identity.ulIcRes2 = CONTENT_UNKNOWN;
}

void ReinitAll_TransactionControls() {
    stopSending();
    stopReceiving();
    dataSeg.ReinitTransactionControls();
    sDBQueueTx.free();
    reinit1131Transactions();
}

void RedResetDataSegStats() {
    transferCounters = {};
}

void mirrorFindsPartner() {
    forgetComparison();
    askForFullCopy(true); // the two may have run apart in what no CRC covers
    delivered = {};
    ucConFinished = FullCopy::UnderWay;
}

void mirrorLosesPartner() {
    forgetComparison();
    resetAnswers();
    RedResetDataSegStats();
}

void mirrorStepsDown() {
    askForFullCopy(false); // the two have the same
    FbAlertInit();         // the partner tells them now, and gets their confirmations
}

void mirrorTakesOver() {
    forgetTornVariables();
    TransfAppInit(TransferPhase::Mirroring);
    blocks::publishResource();
    blocks::ClearIOBeforeMakeActive();
    blocks::FBResume(); // what their copies remember may be a minute old
}

// --- the comparison ------------------------------------------------------------------------------

void treatConfigurationAnalysis() {
    ucStateCAChangeReq |= partnerState() != ucRed_LastStateRCA;
    if (partner.analysis.ucCAKind == CA_INDICATION)
        treatIndication();
    else if (partner.analysis.ucCAKind == CA_CONFIRMATION)
        treatConfirmation();
}

bool partnerHasEntered(RedState state) {
    return partnerState() == state && ucStateCAChangeReq;
}

void noteFollowed() {
    ucStateCAChangeReq = false;
}

bool isComparing() {
    return localState() == SYNCHRONIZING || isSynchronised();
}

void trustSettledLink() {
    if (ChangeSyncTimeout.timeout(SETTLED_LINK) && ucEthSync())
        uiSyncTimeout = FAST_SYNC_TIMEOUT;
}

void beginTransfer(RedState state) {
    noteTransfer();
    setState(state);
    ++statistics.states.ulCntSynchronizing;
    partner.status.ucRedState = NO_STATE; // so that its next one is a change
    LastCnfTimer.start();
    own.status.ucBestCond = partner.status.ucBestCond = RED_FALSE;
    own.analysis.ucServConf = RED_NONE;
    setBadCondition(BAD_MODBUS, false);
    if (own.analysis.ucApp == RED_1131_STATIC_DATA && copyOf(own.analysis.ucApp) == Copy::Arriving)
        own.analysis.ucSetLS_FS_Transf = RED_FALSE; // another change asks for another transfer
}

void endTransfer(const char* state) {
    if (own.analysis.ucApp == RED_1131_STATIC_DATA)
        partner.analysis.ucSetLS_FS_Transf = RED_FALSE;
    if (isStandby() &&
        (own.analysis.ucApp == RED_FB_CONFIG || own.analysis.ucApp == RED_FB_SCHEDULE)) {
        ++ucBuildFbOdCnt;
        shell::followNewBlocks();
    }
    RedGoToStateSynchronizing();
    trace(DBG_CA_EVS, " 2 :: %s => SYNCHRONIZING by ServConf  RedCL.ucApp = %d ", state,
          own.analysis.ucApp);
}

void superviseTransfer() {
    if ((localState() == UPDATING_SECONDARY || localState() == MAINTENANCE) &&
        LastCnfTimer.timeout(LONGEST_TRANSFER))
        giveUpTransfer();
}

} // namespace redund
