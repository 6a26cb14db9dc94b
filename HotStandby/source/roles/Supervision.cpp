#include "roles/Supervision.h"

#include "link/Link.h"
#include "mirror/Applications.h"
#include "roles/Bus.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <bsp/Clock.h>
#include <rackio/ModuleBus.h>
#include <rackio/RemoteIo.h>

#include <algorithm>

namespace redund {
namespace {

constexpr std::uint32_t SERIAL_SILENCE = 8000; ///< ms

bool ucSerSyncCableFail;
unsigned uiNSyncCableFail;

bool bothSynchronised() {
    return own.status.ucSyncStatus == RedSyncStatus::Synchronized &&
           partner.status.ucSyncStatus == RedSyncStatus::Synchronized;
}

void superviseSerialCable() {
    const RedState state = localState();
    const bool noPartner = state == INITIAL_RESET || state == INITIAL_FACT ||
                           state == STAND_ALONE || state == UPDATING_SECONDARY_FAIL;
    if (!isOn(DBG_SER) || noPartner || ucSerSyncCableFail ||
        !SerialSyncTimer.timeout(SERIAL_SILENCE))
        return;
    SerialSyncTimer.start();
    ucSerSyncCableFail = true;
    setBadCondition(BAD_SERIAL_SYNC, true);
    showOnLed(SYNC_CABLE_FAIL);
    recordEvent("SerialSyncCable Fail");
    trace(DBG_RDSM_EVS, " !!! SER CABLE FAIL !!!  No %3d ",
          ++statistics.badConditions.ucCntSerCableFail);
}

void superviseRack() {
    own.analysis.ucRackType = IMBRackType();
    // The heartbeat also carries the state of the supplies, so it beats in every state of a pair.
    if (own.analysis.ucRackType == RACK_SHARED && partner.analysis.ucRackType == RACK_SHARED &&
        !IMBIsAnotherCPUModulePresent() && bothSynchronised())
        RedGoToStateStandAloneOrUpdSecFail("Fast ", " HC");
    if (own.analysis.ucRackType == RACK_REMOTE_IO && bothSynchronised() &&
        IOR_GetRemoteStatus() == RemotePartner::Failed) {
        RedGoToStateStandAloneOrUpdSecFail("Fast ", " IO_R");
        trace(DBG_RDSM_EVS, " !!! IOR_GetRemoteStatus remote cpu failed ");
    }
}

/// The passes of silence, beyond its limit, after which the cables have failed. Limit and passes
/// together take their 4.5 s of the machine's time under any time factor: a busy machine holds the
/// partner up no shorter for it, and a partner that hangs is reset in the meantime
/// (HARDWARE_WATCHDOG).
unsigned silentPasses() {
    constexpr unsigned PASSES = 101, PASSES_BEFORE = FAST_SYNC_TIMEOUT / PASS_PAUSE;
    const double speed = std::max(bsp::timeSpeed(), 1.0);
    return static_cast<unsigned>((PASSES_BEFORE + PASSES) * speed) - PASSES_BEFORE;
}

/// An ACTIVE that has been reset has left the bus, and is in the rack again long before it speaks.
bool inheritBusOfActive() {
    return isStandby() && own.analysis.ucCAPhase != PHASE_INITIAL && canTakeOver() && inheritBus();
}

/// A module that was ACTIVE before its restart is it again, unless the bus belongs to a partner
/// that has taken its place. Remote I/O has no bus to tell that: there it waits.
void resumeLastRole() {
    if (own.status.ucRole == NO_ROLE && own.identity.ucLastRole == ACTIVE_RED &&
        IMBRackType() == RACK_SHARED && acquireBus())
        SetRedundRole(ACTIVE_RED);
}

/// The next look may find another answer, so whoever decides looks once.
RemotePartner lookForPartner() {
    if (IMBRackType() == RACK_REMOTE_IO)
        return IOR_GetRemoteStatus();
    return IMBIsAnotherCPUModulePresent() ? RemotePartner::Runs : RemotePartner::Failed;
}

/// A module of remote I/O that reaches no rack has nothing to do there, and cannot know whether its
/// partner acts. Unless it does so itself, it waits until it can.
bool isGone(RemotePartner found) {
    return found == RemotePartner::Failed || (found == RemotePartner::Unknown && isActive());
}

/// A STANDBY that cannot see its partner may have to take over yet, and is only not synchronised
/// any more. Every other module tells of the cable.
void endSilence(RemotePartner found) {
    if (!isStandby() || found != RemotePartner::Unknown)
        RedGoToStateSyncCableFail();
    else if (localState() != SYNCHRONIZING)
        RedGoToStateSynchronizing();
}

void superviseSilence() {
    if (!LastSyncTimer.timeout(uiSyncTimeout)) {
        uiNSyncCableFail = 0;
    } else if (const RemotePartner found = lookForPartner();
               isGone(found) || inheritBusOfActive()) {
        uiNSyncCableFail = 0;
        if (!isStandby() || localState() != SYNC_CABLE_FAIL)
            RedGoToStateStandAloneOrUpdSecFail();
    } else if (localState() == SYNC_CABLE_FAIL) {
        resumeLastRole();
    } else {
        if (++uiNSyncCableFail == 1)
            RedForceSerial();
        if (uiNSyncCableFail == silentPasses()) {
            uiNSyncCableFail = 0;
            endSilence(found);
        }
    }
}

} // namespace

bool RedCheckPartnerPresence() {
    return lookForPartner() == RemotePartner::Runs;
}

void RedSynchronismAnalysis() {
    superviseSerialCable();
    superviseRack();
    superviseSilence();
}

void serialCableWorks() {
    SerialSyncTimer.start();
    if (!ucSerSyncCableFail)
        return;
    forgetSerialFailure();
    RedSetLedBehaviour();
    trace(DBG_RDSM_EVS, " *** SER CABLE Connected *** ");
}

bool serialCableHasFailed() {
    return ucSerSyncCableFail;
}

void forgetSerialFailure() {
    ucSerSyncCableFail = false;
    setBadCondition(BAD_SERIAL_SYNC, false);
}

} // namespace redund
