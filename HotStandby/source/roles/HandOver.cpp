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
#include "state/Timers.h"
#include "state/Trace.h"
#include <1131/LadderHW.h>
#include <APShell/Schedule.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <Redund/PartnerCommands.h>

#include <optional>
#include <utility>

namespace redund {
namespace {

// In ms.
constexpr std::uint32_t LONGEST = 15'000, LONGEST_FOR_HOST = 5000;
constexpr std::uint32_t LONGEST_REST = 500, LONGEST_REST_ON_SERIAL = 800;
constexpr std::uint32_t PATIENCE = 2000; ///< for a moment in which nothing is missing

/// While it lasts neither the ladder nor the blocks run.
struct Rest {
    Rest() {
        if (pLadder)
            ladder.emplace(pLadder->cycleLock);
    }
    std::optional<RtosLock> ladder;
    BlockAccess blocks;
    std::uint32_t since = RTOS_GetTicks();
};

bool isAsked = false; ///< by a host
std::optional<std::uint32_t> begunAt;
std::optional<Rest> rest;
std::optional<std::uint32_t> sumAsked; ///< of the delivery, when the partner was asked in the rest
bool blocksWentAgain = false;          ///< because a frame was lost

bool isOver(std::uint32_t since, std::uint32_t limit) {
    return RTOS_GetTicks() - since >= limit;
}

bool isPossible() {
    return localState() == SYNC_ACTIVE && partnerState() == SYNC_STANDBY && rolesMayChange() &&
           partner.analysis.ucConfConclusion != CONF_DIFFERENT;
}

/// A download is not sent here, but by the comparison.
bool hasSameConfiguration() {
    const std::uint32_t sum = sumOfConfiguration();
    return sum != 0 && sum == partner.status.configurationSum;
}

void tellStatus() {
    raiseStatusEvents(SEND_STATUS);
    sendPause.interrupt();
}

/// The partner's last answer may be to a question of its own time as the ACTIVE.
void ask() {
    own.status.question = partner.status.question + 1;
    sumAsked = rest ? std::optional(delivered.sum()) : std::nullopt;
    tellStatus();
}

void answerHost(std::uint32_t result, std::uint32_t reason) {
    if (std::exchange(isAsked, false))
        answerStack(PartnerCommand::SwitchOver, result, reason);
}

void end() {
    begunAt.reset();
    rest.reset();
    blocksWentAgain = false;
}

/// Over the serial line all data take longer than the plant may rest. But nearly always the frame
/// was a block's.
void replaceLostFrame() {
    if (ucEthSync() || std::exchange(blocksWentAgain, true))
        return forgetDelivery();
    delivered.blocks = {};
    rest.reset();
}

/// This module is ACTIVE in every respect, and the better one until it gives up anew.
void fail(FailureReason reason) {
    end();
    if (!isAsked && localState() == SYNC_ACTIVE) {
        own.status.ucBestCond = RED_TRUE;
        SwitchOverTimer.start();
    }
    UdpLogMsg("[RedundSwitchOverReq] %s",
              reason == TIMED_OUT
                  ? "The last data do not reach the partner"
                  : "One of the modules is not in the proper state for the SwitchOverReq ");
    answerHost(COMMAND_FAILED, reason);
}

/// Until the partner has heard of it nobody acts.
void stepDown() {
    RedGoToStateSyncStandby();
    tellStatus();
    for (int ms = 0; ms < 10 && sBCQueueTx.full(); ++ms)
        RTOS_Sleep(1);
    end();
    recordEvent("R: Pri => Sec");
    trace(DBG_RDSM_EVS, " => SYNC_STANDBY by %s ",
          isAsked ? "RedundSwitchOverReq" : "NoBestConditions");
    answerHost(0, 0);
}

/// A plant that is never done must not keep its roles for ever: its last changes go in the rest.
void beginRest() {
    constexpr std::int32_t END_OF_SCAN = 100; // ms
    const bool waitsLong = isOver(*begunAt, PATIENCE);
    if (!(waitsLong || blocksAreDelivered()) ||
        (pLadder && !RTOS_TryCriticalSection(pLadder->cycleLock, END_OF_SCAN)))
        return;
    if (waitsLong || isBetweenMacrocycles())
        rest.emplace();
    if (pLadder)
        RTOS_LeaveCriticalSection(pLadder->cycleLock);
}

} // namespace

void requestHandOver() {
    isAsked = true;
    if (isPossible())
        passPause.interrupt();
    else
        answerHost(COMMAND_FAILED, NOT_SYNCHRONISED);
}

bool isHandingOver() {
    return begunAt.has_value();
}

void proceedWithHandOver() {
    if (!isAsked && !(localState() == SYNC_ACTIVE && NoBestConditions()))
        return end();
    if (!isPossible())
        return fail(NOT_SYNCHRONISED);
    if (!begunAt) {
        begunAt = RTOS_GetTicks();
        return ask(); // an older partner never answers, and the plant must not rest for it
    }
    if (isOver(*begunAt, isAsked ? LONGEST_FOR_HOST : LONGEST) ||
        (rest && isOver(rest->since, ucEthSync() ? LONGEST_REST : LONGEST_REST_ON_SERIAL)))
        return fail(TIMED_OUT);
    if (partner.status.question != own.status.question)
        return; // it has not answered yet
    if (!ladderMayRest())
        rest.reset();
    else if (!rest)
        beginRest();
    if (rest || !ucEthSync())
        sendLastData();
    if (!rest || !blocksAreDelivered() || !ladderIsDelivered())
        return;
    const std::uint32_t sum = delivered.sum();
    if (!hasSameConfiguration()) {
        fail(NOT_SYNCHRONISED);
    } else if (partner.status.deliverySum == sum) {
        stepDown();
    } else {
        if (sumAsked == sum)
            replaceLostFrame();
        ask();
    }
}

void reportDelivery() {
    if (!isStandby() || partner.status.question == own.status.question)
        return;
    own.status.deliverySum = delivered.sum();
    own.status.configurationSum = sumOfConfiguration();
    own.status.question = partner.status.question;
    tellStatus();
}

} // namespace redund
