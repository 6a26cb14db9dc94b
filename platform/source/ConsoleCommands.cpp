// The console's own commands: one row each in the table at the end.

#include "ConsoleSession.h"
#include <Platform/Console.h>
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/HostInterface.h>
#include <Platform/Log.h>
#include <Platform/NvRam.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <Platform/Traceback.h>
#include <bsp/Threads.h>

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <malloc.h>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace {

struct Command {
    const char* name;
    const char* arguments;
    const char* help;
    /// `arguments[1]` is the first one; those that were not given are empty.
    void (*run)(int connection, char* const* arguments);
};

void replyUsage(int connection, const char* command);

// --- what goes on
// ----------------------------------------------------------------------------------

const char* stateText(bsp::ThreadState state) {
    constexpr std::size_t last = std::size(dbgcmd_thread_states) - 1;
    return dbgcmd_thread_states[std::min(static_cast<std::size_t>(state), last)];
}

void showThreads(int connection, char* const*) {
    std::vector<bsp::ThreadInfo> threads(bsp::maximumThreads);
    threads.resize(std::min(bsp::listThreads(threads), threads.size()));
    DbgAddReply(
        connection,
        "Number Name                        State          Priority Slice  Stack       Runs");
    for (auto& thread : threads)
        DbgAddReply(connection, "%6u %-27s %s %8u %5u %6u %10u", thread.number, thread.name,
                    stateText(thread.state), thread.priority, thread.timeSlice, thread.stackSize,
                    thread.runs);
}

void showLoad(int connection, char* const*) {
    std::uint32_t seconds = GetRunningTimeSec();
    DbgAddReply(connection, "CPU load %.1f %%, running for %u:%02u:%02u", GetCPULoad(),
                seconds / 3600, seconds / 60 % 60, seconds % 60);
}

void showHeap(int connection, char* const*) {
    auto show = [&](const char* name, std::size_t size, std::size_t available) {
        DbgAddReply(connection, "%-20s %8zu bytes, %8zu free (%zu %%)", name, size, available,
                    size == 0 ? 0 : available * 100 / size);
    };
    struct mallinfo2 heap = mallinfo2();
    show("RTOS heap", heap.arena + heap.hblkhd, heap.fordblks);
    show("Non-volatile heap", get_heap_X_size(), get_heap_X_available());
    show("System memory pool", System_Memory.size, System_Memory.available);
}

void showSockets(int connection, char* const*) {
    DbgAddReply(connection, "Failed sends: %u", socketSendErrors());
}

void traceback(int connection, char* const* arguments) {
    std::string_view wish = arguments[1];
    if (wish == "erase")
        return EraseTraceback();
    if (!wish.empty())
        return replyUsage(connection, arguments[0]);
    DbgAddReply(connection, "Restarts: %u, events lost: %u", GetTraceBackHeader().restarts.get(),
                GetTraceBackHeader().lost.get());
    DbgAddReply(connection, "Date       Time     Code Thread PC         Line  Source or event");
    for (std::int32_t i = GetFirstTraceBackIdx(); i != -1; i = GetNextTraceBackIdx(i)) {
        TracebackEvent event = GetTraceBack(i);
        std::uint32_t date = event.date;
        std::uint32_t time = event.time;
        if (event.code != TRACEBACK_EMPTY)
            DbgAddReply(connection, "%04u-%02u-%02u %02u:%02u:%02u %4d %6u 0x%08X %5u %.*s",
                        date / 10000, date / 100 % 100, date % 100, time / 10000, time / 100 % 100,
                        time % 100, event.code.get(), event.thread.get(), event.pc.get(),
                        event.line.get(), static_cast<int>(sizeof event.file), event.file);
    }
}

void watchdog(int connection, char* const*) {
    DbgAddReply(connection, "Threads that the software watchdog checks:");
    std::vector<bsp::ThreadInfo> threads(bsp::maximumThreads);
    threads.resize(std::min(bsp::listThreads(threads), threads.size()));
    for (auto& thread : threads)
        if (HrdwIsThreadWatched(thread.number))
            DbgAddReply(connection, "%s", thread.name);
}

// --- clock and log
// ---------------------------------------------------------------------------------

void clock(int connection, char* const* arguments) {
    RtcTime time;
    GetRtcTmTimeLocal(&time);
    if (arguments[1][0] != '\0') {
        unsigned year, month, day, hour, minute, second;
        std::string text = std::string(arguments[1]) + " " + arguments[2];
        int end = 0;
        bool read = std::sscanf(text.c_str(), "%4u-%2u-%2u %2u:%2u:%2u%n", &year, &month, &day,
                                &hour, &minute, &second, &end) == 6 &&
                    text[static_cast<std::size_t>(end)] == '\0';
        if (!read || year < 1973 || year > 2035 || month < 1 || month > 12 || day < 1 || day > 31 ||
            hour > 23 || minute > 59 || second > 59)
            return replyUsage(connection, arguments[0]);
        time.year = static_cast<std::int32_t>(year) - 1900;
        time.month = static_cast<std::int32_t>(month) - 1;
        time.day = static_cast<std::int32_t>(day);
        time.hours = static_cast<std::int32_t>(hour);
        time.minutes = static_cast<std::int32_t>(minute);
        time.seconds = static_cast<std::int32_t>(second);
        SetRtcTmTimeLocal(time);
        GetRtcTmTimeLocal(&time);
    }
    DbgAddReply(connection, "%04d-%02d-%02d %02d:%02d:%02d", time.year + 1900, time.month + 1,
                time.day.get(), time.hours.get(), time.minutes.get(), time.seconds.get());
}

void log(int connection, char* const* arguments) {
    std::string_view wish = arguments[1];
    std::string_view how = arguments[2];
    if (wish == "on" || wish == "off") {
        UdpLogEnable(wish == "on");
    } else if ((wish == "a" || wish == "b") && (how.empty() || how == "multicast")) {
        if (!UdpLogSelect(wish == "b", how.empty() ? UdpLogMode::Broadcast : UdpLogMode::Multicast))
            return DbgAddReply(connection, "The interface cannot send to the multicast group.");
    } else if (!wish.empty()) {
        return replyUsage(connection, arguments[0]);
    }
    DbgAddReply(connection, "The log stream is %s.", UdpLogEnabled() ? "on" : "off");
}

// --- the EEPROM record
// -----------------------------------------------------------------------------

using Ip = std::array<std::uint8_t, 4>;

std::string text(const Ip& ip) {
    char result[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, ip.data(), result, sizeof result);
}

bool parse(const char* text, Ip& ip) {
    return inet_pton(AF_INET, text, ip.data()) == 1;
}

std::uint32_t number(const Ip& ip) {
    return records::load<std::uint32_t, std::endian::big>(ip.data());
}

void showNetwork(int connection) {
    Ip address, mask;
    std::array<std::uint8_t, 6> mac;
    for (std::uint32_t interface = 0; interface < 2; ++interface) {
        HrdwGetIpAddress(address.data(), interface);
        HrdwGetSubnetMask(mask.data(), interface);
        HrdwGetMacAddr(mac.data(), interface);
        Ip host = std::to_array(hostInterface(interface).address);
        DbgAddReply(connection,
                    "Interface %c: address %s, mask %s, MAC %02X:%02X:%02X:%02X:%02X:%02X; "
                    "services at %s",
                    interface == 0 ? 'A' : 'B', text(address).c_str(), text(mask).c_str(), mac[0],
                    mac[1], mac[2], mac[3], mac[4], mac[5], text(host).c_str());
    }
    HrdwGetDefaultGateway(address.data());
    DbgAddReply(connection, "Gateway: %s", text(address).c_str());
    DbgAddReply(connection, "DHCP: %s", HrdwGetStartUpConditions() & START_DHCP ? "on" : "off");
}

/// Whether a host can have the address in a network with that mask.
bool isHostAddress(const Ip& address, const Ip& mask) {
    std::uint32_t host = ~number(mask);
    bool maskInOnePiece = (host & (host + 1)) == 0;
    std::uint32_t own = number(address) & host;
    return maskInOnePiece && host != 0 && own != 0 && own != host;
}

bool sameNetwork(const Ip& one, const Ip& other, const Ip& mask) {
    return ((number(one) ^ number(other)) & number(mask)) == 0;
}

void setInterface(int connection, std::uint32_t interface, const Ip& address, const Ip& mask) {
    Ip otherAddress, otherMask;
    HrdwGetIpAddress(otherAddress.data(), 1 - interface);
    HrdwGetSubnetMask(otherMask.data(), 1 - interface);
    if (!isHostAddress(address, mask))
        return DbgAddReply(connection,
                           "No module can have this address in a network with that mask.");
    if (sameNetwork(address, otherAddress, otherMask) || sameNetwork(address, otherAddress, mask))
        return DbgAddReply(connection, "The interfaces need two separate networks.");
    HrdwSetIpAddress(address.data(), interface);
    HrdwSetSubnetMask(mask.data(), interface);
}

void setGateway(int connection, const Ip& gateway) {
    Ip address, mask;
    for (std::uint32_t interface = 0; interface < 2; ++interface) {
        HrdwGetIpAddress(address.data(), interface);
        HrdwGetSubnetMask(mask.data(), interface);
        if (sameNetwork(gateway, address, mask)) {
            HrdwSetDefaultGateway(gateway.data());
            return;
        }
    }
    DbgAddReply(connection, "The gateway must be in the network of one of the interfaces.");
}

void setDhcp(bool on) {
    std::uint16_t others = HrdwGetStartUpConditions() & ~START_DHCP;
    HrdwSetStartUpConditions(on ? others | START_DHCP : others);
}

void network(int connection, char* const* arguments) {
    std::string_view what = arguments[1];
    std::string_view value = arguments[2];
    Ip address, mask;
    if ((what == "a" || what == "b") && parse(arguments[2], address) && parse(arguments[3], mask))
        setInterface(connection, what == "b", address, mask);
    else if (what == "gateway" && parse(arguments[2], address))
        setGateway(connection, address);
    else if (what == "dhcp" && (value == "on" || value == "off"))
        setDhcp(value == "on");
    else if (!what.empty())
        return replyUsage(connection, arguments[0]);
    showNetwork(connection);
}

void login(int connection, char* const*) {
    const char* answer = consoleAsk(connection, "New user, at most 8 characters: ");
    std::string user = answer ? answer : "";
    answer = consoleAskSecret(connection, "New password, of which 8 characters count: ");
    std::string password = answer ? answer : "";
    answer = consoleAskSecret(connection, "The password again: ");
    if (!answer || user.empty() || user.size() > 8 || password.empty() || password != answer)
        DbgAddReply(connection, "The login stays as it was.");
    else if (HrdwSetPassword(password.c_str()) && HrdwSetUsername(user.c_str()))
        DbgAddReply(connection, "The login is changed.");
}

// --- restarts
// --------------------------------------------------------------------------------------

void reset(int connection, char* const*) {
    DbgAddReply(connection, "The module restarts.");
    HrdwShutdownNow();
}

void factoryStart(int connection, char* const* arguments) {
    const char* answer = consoleAsk(connection, "This erases the configuration and all retentive "
                                                "data. Type \"yes\" to go on: ");
    if (!answer || std::strcmp(answer, "yes") != 0)
        return DbgAddReply(connection, "Nothing was erased.");
    HrdwEraseNVRamSignature();
    reset(connection, arguments);
}

void leave(int connection, char* const*) {
    consoleClose(connection);
}

constexpr Command COMMANDS[] = {
    {"tasks", "", "threads and their states", showThreads},
    {"cpuload", "", "load of the processor and time since the start", showLoad},
    {"watchdog", "", "threads that must not hang", watchdog},
    {"traceback", "[erase]", "why the module restarted and what failed before", traceback},
    {"heap", "", "size and free part of each memory", showHeap},
    {"sockstat", "", "errors of the sockets", showSockets},
    {"clock", "[YYYY-MM-DD HH:MM:SS]", "shows or sets the local time", clock},
    {"log", "[on | off | a [multicast] | b [multicast]]",
     "switches the log stream or chooses its interface", log},
    {"net", "[a ADDRESS MASK | b ADDRESS MASK | gateway ADDRESS | dhcp on | dhcp off]",
     "shows or changes the network set-up, which counts from the next start on", network},
    {"login", "", "changes the user and password of the console and the web pages", login},
    {"reset", "", "restarts the module", reset},
    {"factory", "", "restarts the module without its configuration", factoryStart},
    {"exit", "", "ends the connection", leave},
};

void replyUsage(int connection, const char* name) {
    for (auto& command : COMMANDS)
        if (std::strcmp(command.name, name) == 0)
            DbgAddReply(connection, "Usage: %s %s", command.name, command.arguments);
}

} // namespace

bool runConsoleCommand(int connection, char* const* arguments) {
    for (auto& command : COMMANDS)
        if (std::strcmp(command.name, arguments[0]) == 0) {
            command.run(connection, arguments);
            return true;
        }
    return false;
}

void helpConsoleCommands(int connection) {
    for (auto& command : COMMANDS)
        DbgAddReply(connection, "%s %s\n    %s", command.name, command.arguments, command.help);
    DbgAddReply(connection, "help [all]\n    these commands, or those of every subsystem");
}
