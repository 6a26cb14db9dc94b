// The HSE stack's commands. A request goes to the partner's stack, whose answer comes back.
//
// Answers carry no number. Each kind of request waits by itself, so that neither another request
// nor an answer to the partner takes its time-out away.

#include "commands/Commands.h"

#include "link/Link.h"
#include "roles/HandOver.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <HseSmk/Partner.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>

#include <algorithm>
#include <utility>

namespace redund {
namespace {

// These numbers travel as the service of the frame, so both modules must give them the same
// meaning.
enum Code : std::uint8_t {
    CMD_CLEAR_REQ = 1,
    CMD_CLEAR_RESP = 2,
    CMD_REV_LOCK = 3,
    CMD_REV_UNLOCK = 4,
    CMD_SWITCHOVER_REQ = 5, ///< only received
    CMD_SWITCHOVER_RESP = 6,
    CMD_SET_ASSIGN_REQ = 7,
    CMD_SET_ASSIGN_RESP = 8,
    CMD_PUT_INF_REQ = 9,
    CMD_PUT_INF_RESP = 10,
};

// Counted for each kind of request from its last sending, and checked once per pass, so the stack
// may hear of a time-out slightly later than this.
constexpr std::uint32_t ANSWER_LIMIT = 5000; ///< ms

// Goes over the link as it stands in memory. The big-endian fields fix the byte order, and
// takeAnswer reads the same layout back.
struct Answer {
    be32 result, reason;
};

/// One kind of command, with its log lines.
struct Command {
    PartnerCommand command;
    Code request, answer;
    // Null for SwitchOver, like answerMissed: sendRequest hands that command to requestHandOver
    // before it reaches its row, so the row never waits and never logs either line.
    const char* requestSent; ///< takes the length
    const char* answerSent;  ///< takes result and reason
    const char* answerHeard; ///< the same
    const char* answerMissed;

    bool waits = false;
    RedTimer CmdTimeToExpire{};
};

Command commands[] = {
    {PartnerCommand::ClearAssignment, CMD_CLEAR_REQ, CMD_CLEAR_RESP,
     "RedundRemoteClearAssignmentInfReq --> Sent", "RedundLocalClearAssignmentInfResp --> Sent",
     "[SyncCommandControl] recv. CMD_CLEAR_RESP  ulResult=%x ulReasonCode=%x",
     "[SyncCommandControl] RemoteClearReq timeout FAIL"},
    {PartnerCommand::SetAssignment, CMD_SET_ASSIGN_REQ, CMD_SET_ASSIGN_RESP,
     "RedundRemoteSetAssignInfoReq --> Sent", "RedundLocalSetAssignmentInfResp --> Sent",
     "[SyncCommandControl] recv. CMD_SET_ASSIGN_RESP result=%d %d",
     "[SyncCommandControl] RemoteSetAssigReq timeout FAIL"},
    {PartnerCommand::LanPut, CMD_PUT_INF_REQ, CMD_PUT_INF_RESP,
     "RedundRemoteLanPutInfReq --> Sent  Length=%d ",
     "RedundLocalLanPutInfResp --> Sent   Result:%d  ReasonCode:%d ",
     "[SyncCommandControl] recv. CMD_PUT_INF_RESP result=%d %d",
     "[SyncCommandControl] RemotePutInfReq timeout FAIL"},
    {PartnerCommand::SwitchOver, CMD_SWITCHOVER_REQ, CMD_SWITCHOVER_RESP, nullptr,
     "RedundRemoteSwitchOverResp --> Sent",
     "[SyncCommandControl] recv. CMD_SWITCHOVER_RESP result=%d %d", nullptr},
};

// The result of the search is used unchecked, so every PartnerCommand that can get here must have
// a row in the table.
Command& rowOf(PartnerCommand command) {
    return *std::ranges::find(commands, command, &Command::command);
}

/// A command that finds the slot full is lost; its request runs into the time-out.
template <typename Payload>
void RedundSendSynchronizationCommand(Code code, const Payload& payload) {
    // Four zero bytes follow each payload. They are taken off again in the logged length, but not
    // in the total length.
    constexpr std::array<std::uint8_t, 4> PADDING{};
    const RedSyncFrame frame(FrameClass::HseCommand, code, payload, PADDING);
    if (sHSECMDQueueTx.put(frame))
        trace(DBG_HSE_CMDS, " SendSyncCommand  ucCommand:%d  Lenght:%zu  TLength:%zu   ", code,
              frame.payload().size() - PADDING.size(), frame.bytes().size());
}

// --- what the partner asks -----------------------------------------------------------------------

/// No module asks for this: an ACTIVE steps down first. To obey would make both ACTIVE.
void refuseTakeOver() {
    // A module that is not a standby only logs the request and sends no answer. A standby refuses
    // with NOT_SYNCHRONISED, so its partner learns the outcome.
    if (!isStandby()) {
        trace(DBG_HSE_CMDS, "[SyncCommandControl] Exception Pri received CMD_SWITCHOVER_REQ ");
        return;
    }
    trace(DBG_RDSM_EVS, "[SyncCommandControl] Sec received/treat CMD_SWITCHOVER_REQ ");
    sendAnswer(PartnerCommand::SwitchOver, COMMAND_FAILED, NOT_SYNCHRONISED);
}

void setAssignment(ByteReader in) {
    const auto assignment = in.take<Assignment>();
    // The reader turns bad when the payload is shorter than an Assignment. Such a frame is dropped
    // without an answer, before anything has been changed.
    if (!in.good())
        return;
    // A missing role is only logged; the assignment is still carried out.
    if (own.status.ucRole == NO_ROLE)
        trace(DBG_HSE_CMDS, " *** Rec. Command in NotDef ***  ");
    RedundDisableCheckOfConfiguration();
    trace(DBG_HSE_CMDS, " [SyncCommandControl] recv. CMD_SET_ASSIGN_REQ  ");
    RedundLocalSetAssignInfoReq(assignment);
}

void putLanInformation(ByteReader in) {
    const auto information = in.take<LanInformation>();
    if (!in.good())
        return;
    trace(DBG_HSE_CMDS, "[SyncCommandControl] recv. CMD_PUT_INF_REQ length=%zu",
          sizeof information);
    // The stack's result does not come back from this call. It reaches the partner later, through
    // answerPartner and sendAnswer.
    RedundLocalLanPutInfReq(information);
}

/// An answer that comes too late is handed on as well.
void takeAnswer(std::uint8_t code, ByteReader in) {
    // The search goes by the code of the answer, so a code that treat does not know ends here as
    // well and is dropped without a row.
    Command* row = std::ranges::find(commands, code, &Command::answer);
    const auto answer = in.take<Answer>();
    if (row == std::end(commands) || !in.good())
        return;
    // Answers are matched by their kind alone. Clearing the flag keeps RedundSyncCommandControl
    // from reporting a time-out on top of this answer.
    row->waits = false;
    trace(code == CMD_SWITCHOVER_RESP ? DBG_RDSM_EVS : DBG_HSE_CMDS, row->answerHeard,
          answer.result.get(), answer.reason.get());
    answerStack(row->command, answer.result, answer.reason);
}

void treat(const RedSyncFrame& frame) {
    // The handlers take the reader by value, so each one starts at the beginning of the payload.
    const ByteReader in(frame.payload());
    trace(DBG_HSE_CMDS, "[RedundSyncCommandControl] ucLength=%d ucCmd=%x", frame.uiPackSize & 0xFF,
          frame.ucService);
    switch (frame.ucService) {
    case CMD_CLEAR_REQ:
        RedundDisableCheckOfConfiguration();
        RedundLocalClearAssignInfoReq();
        return trace(DBG_HSE_CMDS, "[SyncCommandControl] recv. CMD_CLEAR_REQ");
    case CMD_REV_LOCK:
        RedundDisableCheckOfConfiguration();
        return trace(DBG_HSE_CMDS, "[SyncCommandControl] recv. CMD_REV_LOCK");
    case CMD_REV_UNLOCK:
        return trace(DBG_HSE_CMDS, "[SyncCommandControl] recv. CMD_REV_UNLOCK");
    case CMD_SWITCHOVER_REQ:
        return refuseTakeOver();
    case CMD_SET_ASSIGN_REQ:
        return setAssignment(in);
    case CMD_PUT_INF_REQ:
        return putLanInformation(in);
    default:
        return takeAnswer(frame.ucService, in);
    }
}

} // namespace

void sendRequest(PartnerCommand command, Bytes values) {
    // A hand-over is the business of the roles and is not sent as a command, so it needs neither a
    // wait nor a time-out here.
    if (command == PartnerCommand::SwitchOver)
        return requestHandOver();
    // Without a partner no answer could come. The stack is told at once instead of after 5 s.
    if (localState() == STAND_ALONE)
        return answerStack(command, COMMAND_FAILED, NO_PARTNER);
    // A LanPut leaves the check of the configuration running; the requests that clear or set an
    // assignment switch it off first.
    if (command != PartnerCommand::LanPut)
        RedundDisableCheckOfConfiguration();
    Command& row = rowOf(command);
    // The timer starts before the flag is set, or a pass in between could find the row waiting on
    // an old time and expire it at once. Both come before the sending: if the flag were set
    // afterwards, it could undo what a quick answer had cleared, and a false time-out would
    // follow.
    row.CmdTimeToExpire.start();
    row.waits = true;
    RedundSendSynchronizationCommand(row.request, values);
    trace(DBG_HSE_CMDS, row.requestSent, static_cast<int>(values.size()));
}

void sendAnswer(PartnerCommand command, std::uint32_t result, std::uint32_t reason) {
    const Command& row = rowOf(command);
    RedundSendSynchronizationCommand(row.answer, Answer{result, reason});
    trace(DBG_HSE_CMDS, row.answerSent, result, reason);
}

void endAssignment() {
    // Nothing but a log line: the partner gets no message about the end of the assignment.
    trace(DBG_HSE_CMDS, " Fim do Set Assignment na %s", isActive() ? "primaria" : "secundaria");
}

void RedundSyncCommandControl() {
    // The received frame is treated before the time-outs are checked, so an answer that already
    // lies in the slot still counts when its 5 s have just run out. The slot is freed only after
    // treat returns, because treat works on a reference to the frame.
    if (sHSECMDQueueRx.full()) {
        treat(sHSECMDQueueRx.frame());
        sHSECMDQueueRx.free();
    }
    for (Command& row : commands)
        if (row.waits && row.CmdTimeToExpire.timeout(ANSWER_LIMIT)) {
            // Cleared before the stack is told, so that each request reports its time-out once,
            // and a new request made from within answerStack would keep its own flag.
            row.waits = false;
            answerStack(row.command, COMMAND_FAILED, TIMED_OUT);
            trace(DBG_HSE_CMDS, "%s", row.answerMissed);
        }
}

} // namespace redund
