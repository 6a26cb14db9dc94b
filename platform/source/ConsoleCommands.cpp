// The console's own commands: one row each in the table at the end.

#include "ConsoleSession.h"
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/NvRam.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <Platform/Traceback.h>
#include <bsp/Threads.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <malloc.h>
#include <string>
#include <string_view>
#include <vector>

namespace {

// --- what goes on --------------------------------------------------------------------------------

std::vector<bsp::ThreadInfo> allThreads() {
    std::vector<bsp::ThreadInfo> threads(bsp::MAXIMUM_THREADS);
    threads.resize(std::min(bsp::listThreads(threads), threads.size()));
    return threads;
}

const char* stateText(bsp::ThreadState state) {
    constexpr std::size_t LAST = std::size(dbgcmd_thread_states) - 1;
    return dbgcmd_thread_states[std::min(static_cast<std::size_t>(state), LAST)];
}

bool showThreads(int connection, char* const*) {
    DbgAddReply(connection, "%6s %-27s %-14s %8s %5s %6s %10s", "Number", "Name", "State",
                "Priority", "Slice", "Stack", "Runs");
    for (const bsp::ThreadInfo& thread : allThreads())
        DbgAddReply(connection, "%6u %-27s %s %8u %5u %6u %10u", thread.number, thread.name,
                    stateText(thread.state), thread.priority, thread.timeSlice, thread.stackSize,
                    thread.runs);
    return true;
}

bool showWatchedThreads(int connection, char* const*) {
    DbgAddReply(connection, "The module restarts when one of these threads hangs:");
    for (const bsp::ThreadInfo& thread : allThreads())
        if (HrdwIsThreadWatched(thread.number))
            DbgAddReply(connection, "%s", thread.name);
    return true;
}

bool showLoad(int connection, char* const*) {
    const std::uint32_t seconds = GetRunningTimeSec();
    DbgAddReply(connection, "CPU load %.1f %%, running for %u:%02u:%02u", GetCPULoad(),
                seconds / 3600, seconds / 60 % 60, seconds % 60);
    return true;
}

bool showHeaps(int connection, char* const*) {
    const auto show = [&](const char* name, std::size_t size, std::size_t available) {
        DbgAddReply(connection, "%-20s %8zu bytes, %8zu free (%zu %%)", name, size, available,
                    size == 0 ? 0 : available * 100 / size);
    };
    const struct mallinfo2 heap = mallinfo2();
    show("RTOS heap", heap.arena + heap.hblkhd, heap.fordblks);
    show("Non-volatile heap", get_heap_X_size(), get_heap_X_available());
    show("System memory pool", System_Memory.size, System_Memory.available);
    return true;
}

bool showSockets(int connection, char* const*) {
    DbgAddReply(connection, "Failed sends: %u", socketSendErrors());
    return true;
}

void showEvent(int connection, const TracebackEvent& event) {
    const std::uint32_t date = event.date;
    const std::uint32_t time = event.time;
    DbgAddReply(connection, "%04u-%02u-%02u %02u:%02u:%02u %4d %6u 0x%08X %5u %.*s", date / 10000,
                date / 100 % 100, date % 100, time / 10000, time / 100 % 100, time % 100,
                event.code.get(), event.thread.get(), event.pc.get(), event.line.get(),
                static_cast<int>(sizeof event.file), event.file);
}

bool traceback(int connection, char* const* arguments) {
    const std::string_view wish = arguments[1];
    if (wish == "erase")
        EraseTraceback();
    else if (!wish.empty())
        return false;
    DbgAddReply(connection, "Restarts: %u, events lost: %u", GetTraceBackHeader().restarts.get(),
                GetTraceBackHeader().lost.get());
    DbgAddReply(connection, "%-19s %4s %6s %-10s %5s %s", "Time", "Code", "Thread", "Position",
                "Line", "File or event");
    for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
        if (const TracebackEvent event = GetTraceBack(*i); event.code != TRACEBACK_EMPTY)
            showEvent(connection, event);
    return true;
}

// --- clock and log -------------------------------------------------------------------------------

/// Reads a date and a time of day into `time`; false when they are none that the clock can take.
bool readTime(const std::string& text, RtcTime& time) {
    int year, hours, minutes, seconds;
    unsigned month, day;
    int end = 0;
    if (std::sscanf(text.c_str(), "%4d-%2u-%2u %2d:%2d:%2d%n", &year, &month, &day, &hours,
                    &minutes, &seconds, &end) != 6 ||
        static_cast<std::size_t>(end) != text.size())
        return false;
    time.year = year - 1900;
    time.month = static_cast<int>(month) - 1;
    time.day = static_cast<int>(day);
    time.hours = hours;
    time.minutes = minutes;
    time.seconds = seconds;
    const auto within = [](int value, int last) { return value >= 0 && value <= last; };
    return isDayOfClock(year, month, day) && within(hours, 23) && within(minutes, 59) &&
           within(seconds, 59);
}

bool clock(int connection, char* const* arguments) {
    RtcTime time;
    GetRtcTmTimeLocal(&time);
    if (arguments[1][0] != '\0') {
        if (!readTime(std::string(arguments[1]) + " " + arguments[2], time))
            return false;
        SetRtcTmTimeLocal(time);
        GetRtcTmTimeLocal(&time);
    }
    DbgAddReply(connection, "%04d-%02d-%02d %02d:%02d:%02d", time.year + 1900, time.month + 1,
                time.day.get(), time.hours.get(), time.minutes.get(), time.seconds.get());
    return true;
}

bool logStream(int connection, char* const* arguments) {
    const std::string_view wish = arguments[1];
    const std::string_view how = arguments[2];
    if (wish == "on" || wish == "off") {
        UdpLogEnable(wish == "on");
    } else if ((wish == "a" || wish == "b") && (how.empty() || how == "multicast")) {
        const auto mode = how.empty() ? UdpLogMode::Broadcast : UdpLogMode::Multicast;
        if (!UdpLogSelect(wish == "b", mode))
            DbgAddReply(connection, "This interface cannot reach the multicast group.");
    } else if (!wish.empty()) {
        return false;
    }
    DbgAddReply(connection, "The log stream is %s.", UdpLogEnabled() ? "on" : "off");
    UdpLogMsg("The console asks for the log stream.");
    return true;
}

// --- ends ----------------------------------------------------------------------------------------

bool reset(int connection, char* const*) {
    DbgAddReply(connection, "The module restarts.");
    HrdwShutdownNow();
}

bool factoryStart(int connection, char* const* arguments) {
    const char* answer = consoleAsk(connection, "This erases the configuration and all retentive "
                                                "data. Type \"yes\" to go on: ");
    if (answer && std::strcmp(answer, "yes") == 0) {
        HrdwEraseNVRamSignature();
        reset(connection, arguments);
    }
    DbgAddReply(connection, "Nothing was erased.");
    return true;
}

bool leave(int connection, char* const*) {
    consoleClose(connection);
    return true;
}

constexpr ConsoleCommand COMMANDS[] = {
    {"tasks", "", "threads and their states", showThreads},
    {"watchdog", "", "threads that must not hang", showWatchedThreads},
    {"cpuload", "", "load of the processor and time since the start", showLoad},
    {"heap", "", "size and free part of each memory", showHeaps},
    {"sockstat", "", "errors of the sockets", showSockets},
    {"traceback", "[erase]", "why the module restarted and what failed before", traceback},
    {"clock", "[YYYY-MM-DD HH:MM:SS]", "shows or sets the local time", clock},
    {"log", "[on | off | a [multicast] | b [multicast]]",
     "switches the log stream or chooses its interface", logStream},
    {"net", "[a ADDRESS MASK | b ADDRESS MASK | gateway ADDRESS | dhcp on | dhcp off]",
     "shows or changes the module's own network set-up", networkCommand},
    {"login", "", "changes the user and password of the console and the web pages", loginCommand},
    {"reset", "", "restarts the module", reset},
    {"factory", "", "restarts the module without its configuration", factoryStart},
    {"exit", "", "ends the connection", leave},
};

} // namespace

std::span<const ConsoleCommand> consoleCommands() {
    return COMMANDS;
}
