#include "roles/HandOver.h"

#include "ladder/LadderMirror.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Delivery.h"
#include "roles/Health.h"
#include "roles/Roles.h"
#include "state/Pause.h"
#include "state/State.h"
#include "state/Trace.h"
#include <1131/LadderHW.h>
#include <APShell/Schedule.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <Platform/TryLock.h>
#include <Redund/PartnerCommands.h>

#include <optional>
#include <utility>

namespace redund {
namespace {

// In ms.
constexpr std::uint32_t LONGEST = 5000;
constexpr std::uint32_t LONGEST_REST = 500;
constexpr std::uint32_t PATIENCE = 2000; ///< for a moment in which nothing is missing
constexpr std::uint32_t PAUSE = 10'000;  ///< before the next attempt that no host has asked for

/// While it lasts neither the ladder nor the blocks run.
class Rest {
public:
    Rest() {
        constexpr std::int32_t END_OF_SCAN = 100; // ms
        if (pLadder)
            _scans.emplace(pLadder->cycleLock, END_OF_SCAN);
    }

    bool holdsLadder() const { return !_scans || *_scans; }
    std::uint32_t since() const { return _since; }

private:
    std::optional<RtosTryLock> _scans;
    BlockAccess _blocks;
    std::uint32_t _since = RTOS_GetTicks();
};

bool isAsked = false; ///< by a host
std::optional<std::uint32_t> begunAt, failedAt;
std::optional<Rest> rest;
std::optional<std::uint32_t> sumAsked; ///< of the delivery, when the partner was asked in the rest

bool isOver(std::uint32_t since, std::uint32_t limit) {
    return RTOS_GetTicks() - since >= limit;
}

bool isWanted() {
    return isAsked || (localState() == SYNC_ACTIVE && NoBestConditions() &&
                       (!failedAt || isOver(*failedAt, PAUSE)));
}

bool isPossible() {
    return localState() == SYNC_ACTIVE && partnerState() == SYNC_STANDBY && rolesMayChange() &&
           RedCR.ucConfConclusion != CONF_DIFFERENT;
}

void tellStatus() {
    raiseStatusEvents(SEND_STATUS);
    sendPause.interrupt();
}

/// The partner's last answer may be to a question of its own time as the ACTIVE.
void ask() {
    std::uint8_t& question = RedLSO.ucRedReserved3;
    question = RedRSO.ucRedReserved3 + 1;
    sumAsked = rest ? std::optional(delivered.sum()) : std::nullopt;
    tellStatus();
}

void refuse(FailureReason reason) {
    UdpLogMsg("[RedundSwitchOverReq] %s",
              reason == TIMED_OUT
                  ? "The last data do not reach the partner"
                  : "One of the modules is not in the proper state for the SwitchOverReq ");
    answerStack(PartnerCommand::SwitchOver, COMMAND_FAILED, reason);
}

void end() {
    begunAt.reset();
    rest.reset();
}

void fail(FailureReason reason) {
    end();
    failedAt = RTOS_GetTicks();
    if (std::exchange(isAsked, false))
        refuse(reason);
}

/// Until the partner has heard of it nobody acts.
void stepDown() {
    RedGoToStateSyncStandby();
    tellStatus();
    for (int ms = 0; ms < 10 && sBCQueueTx.full(); ++ms)
        RTOS_Sleep(1);
    end();
    if (std::exchange(isAsked, false)) {
        trace(DBG_RDSM_EVS, " => SYNC_STANDBY by RedundSwitchOverReq ");
        answerStack(PartnerCommand::SwitchOver, 0, 0);
    } else {
        trace(DBG_RDSM_EVS, " => SYNC_STANDBY by NoBestConditions ");
        recordEvent("R: Pri => Sec");
    }
}

/// A plant that is never done must not keep its roles for ever: its last changes go in the rest.
void beginRest() {
    const bool waitsLong = isOver(*begunAt, PATIENCE);
    if (!ladderMayRest() || !(waitsLong || blocksAreDelivered()))
        return;
    rest.emplace();
    if (!rest->holdsLadder() || !(waitsLong || isBetweenMacrocycles()))
        rest.reset();
}

void begin() {
    if (standbyLacksChanges())
        return fail(NOT_SYNCHRONISED);
    begunAt = RTOS_GetTicks();
    ask(); // an older partner never answers, and the plant must not rest for it
}

} // namespace

void requestHandOver() {
    if (!isPossible())
        return refuse(NOT_SYNCHRONISED);
    isAsked = true;
    passPause.interrupt();
}

bool isHandingOver() {
    return begunAt.has_value();
}

void proceedWithHandOver() {
    if (!isWanted())
        return end();
    if (!isPossible())
        return fail(NOT_SYNCHRONISED);
    if (!begunAt)
        return begin();
    if (isOver(*begunAt, LONGEST) || (rest && isOver(rest->since(), LONGEST_REST)))
        return fail(TIMED_OUT);
    if (RedRSO.ucRedReserved3 != RedLSO.ucRedReserved3)
        return; // it has not answered yet
    if (!rest)
        beginRest();
    if (rest || !ucEthSync())
        sendLastData();
    if (!rest || !blocksAreDelivered() || !ladderIsDelivered())
        return;
    const std::uint32_t sum = delivered.sum();
    if (RedRSO.ulRedReserved2 != sum) {
        if (sumAsked == sum)
            forgetDelivery(); // a frame was lost
        ask();
    } else if (standbyLacksChanges()) {
        fail(NOT_SYNCHRONISED);
    } else {
        stepDown();
    }
}

void reportDelivery() {
    if (!isStandby() || RedRSO.ucRedReserved3 == RedLSO.ucRedReserved3)
        return;
    RedLSO.ulRedReserved2 = delivered.sum();
    RedLSO.ucRedReserved3 = RedRSO.ucRedReserved3;
    tellStatus();
}

} // namespace redund
