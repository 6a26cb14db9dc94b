// The stack's commands in the maintenance console. They do without the stack's lock: a reply may
// wait for the user's connection, and a value that is a moment old harms nobody.

#include "stack/Ean.h"
#include <CommLib/Trace.h>
#include <HseOd/Smib.h>
#include <Platform/Console.h>
#include <bsp/Text.h>

#include <cstdio>
#include <map>
#include <string>

namespace hse {
namespace {

std::optional<std::uint32_t> hexadecimal(std::string_view text) {
    if (text.starts_with("0x"))
        text.remove_prefix(2);
    return bsp::parseNumber<std::uint32_t>(text, 16);
}

bool showDevice(int connection, char* const*) {
    const DeviceIdentification& device = sDeviceIdentification;
    DbgAddReply(connection, "Device id:  %.32s", device.deviceId.data());
    DbgAddReply(connection, "Tag:        %.32s", device.pdTag.data());
    DbgAddReply(connection, "Index:      %d of %d", device.deviceIndex.get(),
                sNonVolRedSmParams.max_dev_index.get());
    DbgAddReply(connection, "State:      %d, time %s, duplicates %d", static_cast<int>(smkState()),
                smkStateCode & TIME_SYNCHRONISED ? "synchronised" : "not synchronised",
                sNonVolSmkAttribs.dup_detection_state);
    const Interface sending = _theEPAgent->interfaceFor(_theEPAgent->getMulticastIp());
    for (const Interface interface : INTERFACES)
        DbgAddReply(connection, "Network %c:  %s%s", 'A' + interface,
                    pEan->lre().isHealthy(interface) ? "healthy" : "at fault",
                    interface == sending ? ", sending" : "");
    return true;
}

bool HseDebugGetStatistics(int connection, char* const*) {
    std::size_t transactions = 0;
    for (std::uint32_t session = 0; session < CTransactionManager::SESSIONS; ++session)
        transactions += xactionManager.Outstanding(CTransactionManager::FIRST_SESSION + session);
    std::map<std::string_view, std::size_t> values{{"messagesInUse", msgPool.InUse()},
                                                   {"transactionsInUse", transactions}};
    for (const Counter* counter = Counter::first; counter; counter = counter->next)
        values[counter->name] += counter->value;
    for (const auto& [name, value] : values)
        DbgAddReply(connection, "%-48s %zu", name.data(), value);
    return true;
}

bool setLog(int connection, char* const* arguments) {
    LogStatus& status = HseGetLogStatus();
    if (*arguments[1]) {
        const auto mask = hexadecimal(arguments[1]);
        if (!mask)
            return false;
        status = {.level = *mask != 0, .mask = *mask};
    }
    DbgAddReply(connection, "HSE log mask: 0x%X", status.mask);
    return true;
}

bool track(int connection, char* const* arguments) {
    const auto address = *arguments[1] ? hexadecimal(arguments[1]) : ulTrackedFdaAddress;
    if (!address)
        return false;
    ulTrackedFdaAddress = *address;
    DbgAddReply(connection, "Tracked FDA address: 0x%08X", ulTrackedFdaAddress);
    return true;
}

bool showFile(int connection, char* const* arguments) {
    constexpr std::size_t LINES = 16;
    constexpr std::size_t PER_LINE = 16;
    const auto offset = *arguments[1] ? hexadecimal(arguments[1]) : 0;
    if (!offset)
        return false;
    ByteReader in(mjfMirror());
    in.skip(*offset);
    if (in.left() == 0)
        DbgAddReply(connection, "The file had %zu bytes at the start.", mjfMirror().size());
    for (std::size_t line = 0; line < LINES && in.left() > 0; ++line) {
        char text[3 * PER_LINE + 1];
        char* end = text;
        for (const std::uint8_t byte : in.bytes(std::min(in.left(), PER_LINE)))
            end += std::sprintf(end, " %02X", byte);
        DbgAddReply(connection, "%04zX %s", *offset + line * PER_LINE, text);
    }
    return true;
}

// clang-format off
constexpr ConsoleCommand COMMANDS[] = {
    {"hse",      "",          "the HSE device: tag, index, state, networks",                showDevice},
    {"hsestat",  "",          "the HSE stack's pools and counters",                         HseDebugGetStatistics},
    {"hselog",   "[MASK]",    "which HSE log lines are sent; hexadecimal, 1: errors",       setLog},
    {"hsetrack", "[ADDRESS]", "the FDA address whose reports are counted; hexadecimal",     track},
    {"hsefile",  "[OFFSET]",  "the stored HSE configuration as of the start; hexadecimal",  showFile},
};
// clang-format on

bool HseDebugCallback(int connection, char* const* arguments) {
    return runConsoleCommand(COMMANDS, connection, arguments);
}

void HseDebugHelpCallback(int connection, char* const*) {
    helpConsoleCommands(COMMANDS, connection);
}

} // namespace

void registerConsoleCommands() {
    RegisterDebugCallBack(HseDebugCallback, HseDebugHelpCallback);
}

} // namespace hse
