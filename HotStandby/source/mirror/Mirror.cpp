// What the changes of state and role mean for the mirror.

#include "mirror/Mirror.h"

#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Comparison.h"
#include "mirror/Diagnostics.h"
#include "mirror/Services.h"
#include "state/State.h"
#include <1131/Mirrored.h>
#include <APShell/Alerts.h>
#include <APShell/Mirrored.h>
#include <blocks/Mirrored.h>
#include <bsp/KeptLayout.h>

namespace redund {

void startMirror() {
    startSending();
}

/// All that travels raw is among it, or a record of asserted size.
std::uint32_t mirroredLayouts() {
    static const std::uint64_t copied = bsp::copiedLayoutFingerprint();
    return static_cast<std::uint32_t>(copied ^ copied >> 32);
}

bool runsBlocks() {
    return shell::sHseFbScheduleListCharacteristics.activeDomain != 0;
}

bool blocksAreMirrored() {
    return (ucFB_Sync && ucFB_Sch_Sync) || !runsBlocks();
}

Content contentOfMirror() {
    if (!runsBlocks() && !ladder::hasProgram())
        return CONTENT_NONE;
    return RedL.ucLastRole == STANDBY_RED && !mirrorIsWhole ? CONTENT_UNKNOWN : CONTENT_WHOLE;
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
    // A pair that was synchronised before may have run apart in what no CRC covers.
    ucFB_NeedUpdate = ucFB_Sync && ucFB_Sch_Sync;
    ucFB_ForceSync = ucFB_NeedUpdate && isStandby();
    ucFBConnectingEnd = true;
    ucConFinished = 0;
}

void mirrorLosesPartner() {
    resetComparison();
    RedResetDataSegStats();
}

void mirrorStepsDown() {
    // A write that has not reached the partner must not live on here alone.
    ucFB_ForceSync = variablesAreUnsent();
    FbAlertInit(); // the partner tells them now, and gets their confirmations
}

void mirrorTakesOver() {
    forgetTornVariables();
    TransfAppInit(TransferPhase::Mirroring);
    blocks::publishResource();
    blocks::ClearIOBeforeMakeActive();
}

} // namespace redund
