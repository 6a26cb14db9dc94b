// Commands to the remote cards. A request and its response are two exchanges with the master
// scanner, each polled for up to a second.

#include "remote/Pages.h"

#include <Platform/Rtos.h>
#include <rackio/Debug.h>

#include <optional>

using namespace remote;

namespace {

constexpr std::uint32_t POLL_MS = 10;

struct Command {
    std::uint8_t code, rack, slot;

    // Rack 2, slot 3 gives 32 + 3 + 4 = 39.
    std::uint8_t target() const { return static_cast<std::uint8_t>(16 * rack + slot + 4); }
    bool operator==(const Command&) const = default;
};
/// From the first byte of its request on: other threads run while the acknowledge is awaited.
std::optional<Command> outstanding;

// Does nothing when another command, or none, is outstanding, so a late release cannot end
// somebody else's command.
void release(const Command& command) {
    if (outstanding == command)
        outstanding.reset();
}

/// Waits for the scanner to write an answer there; IOR_CMD_RESP_ERROR when that takes too long.
IORAnswer await(Register answer) {
    constexpr int POLLS = 99;
    // Zero means no answer yet, so callers clear the register after each wait; a value left there
    // would pass for the next answer. 99 polls of 10 ms make 990 ms.
    for (int poll = 0; poll < POLLS; ++poll) {
        RTOS_Sleep(POLL_MS);
        if (const std::uint8_t value = answer.get())
            return IORAnswer{value};
    }
    return IOR_CMD_RESP_ERROR;
}

bool readResponse(IORResponse& response) {
    const std::uint8_t size = RESPONSE_LENGTH.get();
    // Refusing an empty response also guarantees the first byte, which
    // IOR_GetModuleCommandResponse returns as the answer.
    if (size == 0 || size > response.bytes.size())
        return false;
    for (std::uint8_t i = 0; i < size; ++i)
        response.bytes[i] = RESPONSE.get(i);
    response.size = size;
    return true;
}

std::uint32_t restStart, restMs; ///< of the module scan's commands

} // namespace

IORAnswer IOR_SendModuleCommandRequest(std::uint8_t rack, std::uint8_t slot, std::uint8_t code,
                                       std::span<const std::uint8_t> data) {
    if (outstanding) {
        logIf(DBG_IOR_MAO,
              "IOR_ACCESS STATE RUN: IOR_SendModuleCommandRequest rack[%d] pair[%d] command[%d] "
              "size[%d] ucRet=%d ucCommandCode=%d",
              rack, slot, code, static_cast<int>(data.size()), IOR_CMD_RESP_NOT_READY,
              outstanding->code);
        return IOR_CMD_RESP_NOT_READY;
    }
    // The code takes one byte of the window, so the data has to be shorter than the window.
    if (data.size() >= IO_WINDOW_SIZE || !isCard(rack, slot) || !IOR_CheckMSReady())
        return IOR_CMD_RESP_ERROR;
    const Command command{code, rack, slot};
    outstanding = command;
    std::uint8_t length = 0;
    REQUEST.put(code, length++);
    for (const std::uint8_t byte : data)
        REQUEST.put(byte, length++);
    REQUEST_TARGET.put(command.target());
    // Written last, when all that it counts is in place. It includes the code: three bytes of data
    // give 4.
    REQUEST_LENGTH.put(length);

    const IORAnswer acknowledge = await(ACKNOWLEDGE);
    ACKNOWLEDGE.put(0);
    // After an OK the command stays outstanding and keeps the mailbox occupied until its response
    // is fetched or it is released.
    if (acknowledge != IOR_CMD_RESP_OK)
        release(command);
    return acknowledge;
}

IORAnswer IOR_GetModuleCommandResponse(std::uint8_t rack, std::uint8_t slot, std::uint8_t code,
                                       IORResponse& response) {
    const Command command{code, rack, slot};
    if (outstanding != command) {
        logIf(DBG_IOR_MAO,
              "IOR_ACCESS: IOR_GetModuleCommandResponse: Incorrect Command or address");
        return IOR_CMD_RESP_ERROR;
    }
    RESPONSE_TARGET.put(command.target());
    RESPONSE_COMMAND.put(code);
    const IORAnswer status = await(RESPONSE_STATUS);
    const bool read = status == IOR_CMD_RESP_OK && readResponse(response);
    RESPONSE_STATUS.put(0);
    RESPONSE_LENGTH.put(0);
    // The command stays outstanding, so the caller can ask for the same response again.
    if (status == IOR_CMD_RESP_NOT_READY)
        return status;
    if (read || status != IOR_CMD_RESP_OK)
        release(command);
    return read ? IORAnswer{response.bytes[0]} : IOR_CMD_RESP_ERROR;
}

IORAnswer IOR_DoSendcmd(std::uint8_t code, std::uint8_t rack, std::uint8_t slot,
                        std::span<const std::uint8_t> data, IORResponse& response) {
    constexpr int TRIES = 30;
    response.size = 0;
    IORAnswer answer = IOR_SendModuleCommandRequest(rack, slot, code, data);
    if (answer != IOR_CMD_RESP_OK)
        return answer;
    // Only NOT_READY is worth another try. The release below also covers the case that all 30
    // tries end so; without it every later request would be refused.
    for (int i = 0; i < TRIES; ++i) {
        answer = IOR_GetModuleCommandResponse(rack, slot, code, response);
        if (answer != IOR_CMD_RESP_NOT_READY)
            break;
        RTOS_Sleep(POLL_MS);
    }
    release({code, rack, slot});
    return answer;
}

void IOR_Release_State_Machine(std::uint8_t rack, std::uint8_t slot) {
    // Taking the code from the outstanding command leaves only rack and slot to decide.
    if (outstanding)
        release({outstanding->code, rack, slot});
}

bool ScanCommand::allowed() {
    // The unsigned difference stays right when the tick counter wraps. Clearing restMs keeps a
    // rest that is over from seeming to run again after a wrap.
    if (RTOS_GetTicks() - restStart >= restMs)
        restMs = 0;
    return restMs == 0;
}

ScanCommand::ScanCommand() : _start(RTOS_GetTicks()) {}

IORAnswer ScanCommand::ended(IORAnswer answer) const {
    constexpr std::uint32_t TIMES_AS_LONG = 9;
    // NOT_READY is no failure and starts no rest. A command that fails after 990 ticks is followed
    // by a rest of 8910, so failing commands take about a tenth of the time at most.
    if (answer != IOR_CMD_RESP_OK && answer != IOR_CMD_RESP_NOT_READY) {
        restStart = RTOS_GetTicks();
        restMs = TIMES_AS_LONG * (restStart - _start);
    }
    return answer;
}
