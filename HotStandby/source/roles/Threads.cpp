// The bodies of the redundancy's six threads.

#include <HotStandby/HotStandby.h>

#include "commands/Commands.h"
#include "console/Options.h"
#include "ladder/LadderMirror.h"
#include "link/Diag.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/Mirror.h"
#include "roles/Bus.h"
#include "roles/HandOver.h"
#include "roles/Health.h"
#include "roles/Roles.h"
#include "roles/StartUp.h"
#include "roles/Supervision.h"
#include "state/Pause.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <rackio/ModuleBus.h>
#include <rackio/RemoteIo.h>

#include <cstdio>
#include <optional>
#include <utility>

namespace redund {
namespace {

// Times in ms.
constexpr std::uint32_t SEND_PAUSE = 10;
constexpr std::uint32_t UNSYNCHRONISED_PAUSE = 70;
constexpr std::uint32_t STATUS_CYCLE = 2000;

RedTimer BC_Cycle;

// Created by whichever thread comes first, the waiting RedSOTask or one that raises an event.
// Initialisation of a function's static runs once, even when threads race for it.
RtosEventGroup* hSOMsgEv() {
    static RtosEventGroup* const group = RTOS_CreateEventGroup("SOMsgEv");
    return group;
}

// --- the status object ---------------------------------------------------------------------------

void sendStatusWhenDue() {
    static StatusObject lastStatus;
    // A difference in any byte sends the status in this pass. An unchanged one is repeated when
    // 2000 ms have gone by since the last request.
    if (!BC_Cycle.timeout(STATUS_CYCLE) &&
        std::memcmp(&own.status, &lastStatus, sizeof own.status) == 0)
        return;
    // Copied before the event is raised. RedSOTask packs `own` later, so a change in between may
    // already travel and still counts as new in the next pass: it is sent twice rather than lost.
    lastStatus = own.status;
    BC_Cycle.start();
    raiseStatusEvents(SEND_STATUS);
}

void logStatus(const RedSyncFrame& frame) {
    const StatusObject& status = own.status;
    const auto& liveLists = status.ucNoDevLiveListH1;
    // The bad-condition word is shown as two bytes, low one first: BAD_SERIAL_SYNC, bit 9, appears
    // as 0 in [0] and 2 in [1].
    const std::pair<const char*, std::uint32_t> fields[] = {
        {"uiPackSize", frame.uiPackSize},
        {"ulPackCrc", frame.ulPackCrc},
        {"ucClass", static_cast<std::uint8_t>(frame.ucClass)},
        {"ucService", frame.ucService},
        {"ucHiPri", status.ucHiPri},
        {"ucRole", status.ucRole},
        {"ucSyncStatus", static_cast<std::uint8_t>(status.ucSyncStatus)},
        {"ucBestCond", status.ucBestCond},
        {"ucBadCondit[0]", status.ucBadCondit & 0xFF},
        {"ucBadCondit[1]", status.ucBadCondit >> 8},
        {"ulInvokeId", status.ulInvokeId},
        {"ucSwitchOverReason", status.ucSwitchOverReason},
        {"ucRedState", status.ucRedState},
        {"ucNoMB_SlaveFail", status.ucNoMB_SlaveFail},
        {"ucModbusBadComm", status.ucModbusBadComm},
        {"ucModbusTBadComm", status.ucModbusTBadComm},
        {"ucModbusSBadComm", status.ucModbusSBadComm},
        {"ucNoDevLiveListH1_1", liveLists[0]},
        {"ucNoDevLiveListH1_2", liveLists[1]},
        {"ucNoDevLiveListH1_3", liveLists[2]},
        {"ucNoDevLiveListH1_4", liveLists[3]},
        {"ucNoH1WithFail", status.ucNoH1WithFail},
        {"ucNoScannersWithFail", status.ucNoScannersWithFail},
        {"ucEthernetStatus", status.ucEthernetStatus},
        {"ucLiveListStatus", status.ucLiveListStatus},
        {"ulRedReserved2", status.deliverySum},
        {"ulRedReserved1", status.configurationSum},
        {"ucRedReserved4", status.silentMedia},
        {"ucRedReserved3", status.question},
        {"ucRedReserved2", status.ucRedReserved2},
        {"ucRedReserved1", status.mirrorsBlockInputs},
    };
    UdpLogMsg(" ++ Event - Local Best Condition changed");
    for (const auto& [name, value] : fields)
        UdpLogMsg(" ++ RedLSO.%s:%u ", name, value);
}

void sendStatus() {
    sBCQueueTx.replace(packDiag(DIAG_STATUS, own));
    if (isOn(DBG_NVOL))
        logStatus(sBCQueueTx.frame());
}

// --- the pass ------------------------------------------------------------------------------------

/// One line for each change, for the person who has started the module.
void showRoleAndStatus() {
    // Indexed by ucRole, so the order of the texts must follow the values of RedundancyRole.
    constexpr const char* ROLES[] = {"no role yet", "ACTIVE", "STANDBY"};
    static std::optional<std::pair<RedundancyRole, RedSyncStatus>> shown;
    const std::pair now{own.status.ucRole, own.status.ucSyncStatus};
    if (std::exchange(shown, now) != now)
        std::printf("%-20s %s, %s\n", "Redundancy", ROLES[now.first], textOf(now.second));
}

// The counter runs from 0 to 40, so passes 41, 82 and so on advance the count of the current role.
// A module without a role advances neither.
void showLife() {
    constexpr int PASSES = 41;
    static int ucRedCount = 0;
    ucRedCount = (ucRedCount + 1) % PASSES;
    if (ucRedCount == 0 && isActive())
        ++ucRedPrimaryWDG;
    if (ucRedCount == 0 && isStandby())
        ++ucRedSecondaryWDG;
}

// The status is compared after the state machine and the interfaces have had their turn, so what
// they change in it is requested in the same pass. The display comes last and shows where the pass
// has ended.
void workWithPartner() {
    followPartnersApply();
    RedServicesMachine();
    RedEvaluateInterfaces();
    proceedWithHandOver();
    sendStatusWhenDue();
    DiagServicesTreatment();
    RedSynchronismAnalysis();
    RedTransfer1131Config();
    if (isStandby() && canTakeOver() && IMBRackType() == RACK_REMOTE_IO)
        IOSTreatSM();
    showRoleAndStatus();
}

// The timers get the tick count once per pass, ahead of the timeouts checked in workWithPartner().
void pass() {
    noteContent();
    RedundSyncCommandControl();
    RedTreatMB_FW_Cmds();
    RedTimer::update(RTOS_GetTicks());
    RedDebug_2();
    RedCheckSlaveModbus();
    showLife();
    if (hasSyncLine())
        workWithPartner();
    // becomeActive() sets the role even if the bus could not be had, so an ACTIVE without it tries
    // again in every pass. This stands outside the check above because a module without a partner
    // needs the bus too.
    if (isActive() && !ucAbleToAccessIMB)
        acquireBus();
}

/// What "Redundancy" does between two passes.
void urgentWork() {
    // Runs in the thread of pass(), from within its pause, so the two never overlap.
    RedTreatMB_FW_Cmds();
    while (isSynchronised() && sDIAGQueueRx[0].full())
        DiagServicesTreatment();
    // A change of roles goes on here without waiting for the next pass.
    if (!isHandingOver())
        return;
    sendNextSegment();
    proceedWithHandOver();
}

} // namespace

// Events are bits: several requests raised before RedSOTask wakes lead to one sending, with the
// status as it is then.
void raiseStatusEvents(std::uint32_t events) {
    RTOS_SetEvents(hSOMsgEv(), events);
}

void RedSOTask(std::uintptr_t) {
    for (;;) {
        const std::uint32_t events =
            RTOS_WaitAnyEventForever(hSOMsgEv(), SEND_STATUS | STATUS_ARRIVED);
        // Outside the synchronised phase status objects are not exchanged, and the events just
        // fetched are dropped. Nothing is lost for long, since sendStatusWhenDue() asks again
        // after 2 s at the latest. The sleep keeps frequent events from occupying the thread.
        if (own.analysis.ucCAPhase != PHASE_SYNCHRONISED) {
            RTOS_Sleep(UNSYNCHRONISED_PAUSE);
            continue;
        }
        if (events & SEND_STATUS)
            sendStatus();
        if (events & STATUS_ARRIVED)
            RedSOStateMachine();
    }
}

void RedAppTask(std::uintptr_t) {
    for (;;) {
        pass();
        // The pause is added to the duration of the pass, so a busy machine makes fewer passes in
        // the same time.
        passPause.take(PASS_PAUSE, urgentWork);
    }
}

// The thread's argument is both the index of the name and the SyncMedium, so it must be 0, 1 or 2.
// Without a sync line the body returns at once.
void RedRxLinkTask(std::uintptr_t medium) {
    constexpr const char* NAMES[] = {"ETHA", "ETHB", "Ser"};
    UdpLogMsg("Starting RX %s Link Task", NAMES[medium]);
    while (hasSyncLine())
        RedundPullingSyncChannel(static_cast<SyncMedium>(medium));
}

void RedTxLinkTask(std::uintptr_t) {
    while (hasSyncLine()) {
        RedundSendSyncChannel();
        sendPause.take(SEND_PAUSE, sendUrgentFrames);
    }
}

} // namespace redund
