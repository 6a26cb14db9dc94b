// What a module does when it enters a state of the redundancy.
//
// A kernel call lets other threads run, and the blocks and the ladder act as soon as they find the
// role ACTIVE. So a take-over sets the role when everything else is ready.

#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/Mirror.h"
#include "roles/Bus.h"
#include "roles/Health.h"
#include "roles/Roles.h"
#include "roles/Supervision.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <HseSmk/Partner.h>
#include <blocks/BlockType.h>
#include <blocks/LadderBlock.h>
#include <blocks/Mirrored.h>
#include <rackio/ModuleBus.h>
#include <rackio/PowerSupply.h>

#include <cstdio>
#include <utility>

namespace redund {
namespace {

// ms between identity messages
constexpr std::uint16_t IC_CYCLE_SYNCHRONIZING = 1000;
constexpr std::uint16_t IC_CYCLE_LOST = 5000;

/// After a take-over the 1131 block must be the first to execute.
bool ucTakeOverFFBPending;
/// A macrocycle has begun since the take-over, so the next one ends ucTakeOverFFBPending.
bool ladderBlockIsDue;

void tellSmkSynchronised() {
    if (!std::exchange(ucStk_HSE_FF_UnSync, false))
        return;
    RedundDeviceIsSynchronizedInd();
    trace(DBG_CA_EVS, " [DBG_CA_EVS] !!! DeviceIsSynchronizEDInd ");
}

void forgetPartner() {
    partner.identity = {.ucRdsmVersion = RED_RDSM_VERSION_INVALID};
    partner.analysis = {.ucCAPhase = PHASE_INITIAL};
    partner.status = {};
}

/// Identities are exchanged again, on the serial line.
void RedCommonLostOfSync() {
    ucTakeOverFFBPending = false;
    ucInitialStateGone = false;
    ucCA_Pending = false;
    uiSyncTimeout = SAFE_SYNC_TIMEOUT;
    uiIC_Cycle = IC_CYCLE_LOST;
    ChangeSyncTimeout.start();
    own.analysis.ucApp = RED_NONE;
    own.analysis.ucServConf = 0;
    own.status.ucSwitchOverReason = REASON_NONE;
    own.status.ucBestCond = RED_FALSE;
    setBadCondition(BAD_UNABLE_SYNC, false);
    forgetEthernetFailures();
    forgetSerialFailure();
    forgetPartner();
    ReinitAll_TransactionControls();
    ReinitRedDll();
    mirrorLosesPartner();
}

/// The inputs can only be read with the bus.
void becomeActive() {
    acquireBus();
    if (isStandby())
        mirrorTakesOver();
    SetRedundRole(ACTIVE_RED);
}

void RedGoToStateUpdating_Secondary_Fail() {
    releaseBus();
    setState(UPDATING_SECONDARY_FAIL);
    RedCommonLostOfSync();
    RedSetLedBehaviour();
    trace(DBG_RDSM_EVS, " => UPDATING_SECONDARY_FAIL ");
}

bool mayActAlone() {
    const bool supplyFails = IMBRackType() == RACK_SHARED && IsRackProblemPSDetected();
    return !isStandby() || (canTakeOver() && !supplyFails);
}

void countRoleChange() {
    SwitchOverTimer.start();
    ChangeSyncTimeout.start();
    uiSyncTimeout = SAFE_SYNC_TIMEOUT;
    ++statistics.states.ucCntSwitchOver;
    ReinitAll_TransactionControls();
}

void endComparison() {
    if (ucEthSync())
        uiSyncTimeout = FAST_SYNC_TIMEOUT;
}

void showSynchronised(RedState before) {
    RedSetLedBehaviour();
    raiseStatusEvents(SEND_STATUS);
    trace(DBG_RDSM_EVS, " ucCntSwitchOver  = %.3d", statistics.states.ucCntSwitchOver);
    trace(DBG_RDSM_EVS, " ucRed_LastStateL = %.3d", before);
}

} // namespace

void SetRedundRole(RedundancyRole role) {
    const bool active = role == ACTIVE_RED;
    if (active && own.identity.ucLastRole == STANDBY_RED) // perhaps before a restart
        blocks::putBackOutputs();
    if (active && isStandby())
        redundancy().RedSetHasJustTakenOver(true);
    own.identity.ucLastRole = own.status.ucRole = role;
    own.analysis.ucCAKind = active ? CA_CONFIRMATION : CA_INDICATION;
    trace(DBG_RDSM_EVS, " SetRedundRole %s ", active ? "ACTIVE_RED" : "STANDBY_RED");
    if (active)
        tellSmkSynchronised();
    RestartHSEAnnunciation();
}

void RedGoToStateSynchronizing() {
    setState(SYNCHRONIZING);
    RedSetLedBehaviour();
    own.status.ucBestCond = partner.status.ucBestCond = RED_FALSE;
    own.analysis.ucConfConclusion = CONF_WAIT;
    own.analysis.ucServConf = 0;
    LastCmdTimer.start();
    uiIC_Cycle = IC_CYCLE_SYNCHRONIZING;
}

void RedGoToStateSyncActive() {
    const RedState before = localState();
    setState(SYNC_ACTIVE);
    LVNSync.start();
    own.status.ucBestCond = RED_TRUE;
    noteAllEqual();
    if (before == SYNC_STANDBY) {
        countRoleChange();
        ucTakeOverFFBPending = blocks::FB1131Exist();
        ladderBlockIsDue = false;
        becomeActive();
        trace(DBG_RDSM_EVS, " _**** IMB_Calls - SyncActive TryAcquire: %d ", ucAbleToAccessIMB);
    } else {
        endComparison();
    }
    showSynchronised(before);
}

void RedGoToStateSyncStandby() {
    const RedState before = localState();
    setState(SYNC_STANDBY);
    partner.status.ucRedState = NO_STATE;
    own.status.ucBestCond = RED_FALSE;
    if (before == SYNC_ACTIVE) {
        own.status.ucRole = STANDBY_RED; // before any kernel call: no host may write here any more
        mirrorStepsDown();               // before it forgets what is on its way
        countRoleChange();
        queueForBus(); // before the partner can hear of it: it reads the inputs at once
        SetRedundRole(STANDBY_RED);
        trace(DBG_RDSM_EVS, " _**** IMB_Calls - SyncStandby Rel/TryAcquire: %d ",
              ucAbleToAccessIMB);
    } else {
        endComparison();
    }
    showSynchronised(before);
    tellSmkSynchronised();
}

void RedGoToStateStandAlone() {
    setState(STAND_ALONE);
    LastSyncTimer.start();
    RedCommonLostOfSync();
    RedSetLedBehaviour();
    becomeActive();
    own.identity.ucPast = PAST_ALONE;
    trace(DBG_RDSM_EVS, " => STAND_ALONE  No %3d ", ++statistics.states.ucCntAlone);
}

void RedGoToStateStandAloneOrUpdSecFail(const char* before, const char* after) {
    if (localState() == STAND_ALONE)
        return LastSyncTimer.start();
    if (localState() == UPDATING_SECONDARY_FAIL)
        return;
    const bool alone = mayActAlone();
    alone ? RedGoToStateStandAlone() : RedGoToStateUpdating_Secondary_Fail();
    char event[32];
    std::snprintf(event, sizeof event, "R: %s%s%s", before, alone ? "StandAlone" : "UpdSecFail",
                  after);
    recordEvent(event);
}

void RedGoToStateSyncCableFail() {
    setState(SYNC_CABLE_FAIL);
    RedCommonLostOfSync();
    if (!isActive())
        releaseBus(); // it will not act, and must not hold the outputs for nobody
    RedSetLedBehaviour();
    recordEvent("SyncCable Fail");
    trace(DBG_RDSM_EVS, " !!! SYNC CABLE FAIL !!!  No %3d ",
          ++statistics.states.ucCntSyncCableFail);
}

bool canExecute(std::uint8_t blockType) {
    const blocks::BlockType* type = blocks::FunctionInfoAccess(blockType);
    return (type && type->executesOnStandby) ||
           (isActive() && (!ucTakeOverFFBPending || blockType == blocks::LADDER_BLOCK_TYPE));
}

void macrocycleBegins() {
    // A 1131 block that has let a whole one pass is not in the schedule, and the others would wait
    // for ever.
    if (isActive() && std::exchange(ladderBlockIsDue, true))
        ucTakeOverFFBPending = false;
}

void ladderBlockHasExecuted() {
    ucTakeOverFFBPending = false;
}

void RedundDisableCheckOfConfiguration() {
    if (!isSynchronised() && (localState() != SYNCHRONIZING || own.analysis.ucApp == RED_NONE))
        return;
    own.analysis.ucApp = RED_NONE;
    own.analysis.ucConfConclusion = CONF_WAIT;
    LastCmdTimer.start();
    trace(DBG_RDSM_EVS, " DisableCheckOfConfiguration for a while ");
}

} // namespace redund
