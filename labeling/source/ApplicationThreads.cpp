#include "ApplicationThreads.h"

#include "StartUp.h"
#include <1131/ConfigurationService.h>
#include <APShell/Shell.h>
#include <APShell/SoftTimers.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>

#include <cstring>
#include <iterator>

namespace {

/// An event group that wakes one thread, which gets it as its argument.
struct WakeUp {
    const char* name;
    ShellWakeUpEvent event;
    const char* thread;
};
constexpr WakeUp WAKE_UPS[] = {
    {"ChMacroEv", EVENT_MACROCYCLE_CHANGED, "ApShellChangeMacroIndTask"},
    {"ApItfEv", EVENT_REQUEST_QUEUED, "OdTask"},
    {"FbExeEv", EVENT_BLOCK_QUEUED, "FB-TSK"},
    {"SendIR", EVENT_BLOCK_EXECUTED, "SEND_IR"},
};

/// A thread without a body is not created: it comes with its subsystem.
struct ApplicationThread {
    const char* name;
    std::uint32_t priority; ///< 0 is the highest
    std::uint32_t stack;
    std::uint32_t slice; ///< ms, 0 none
    bool watched;        ///< by the software watchdog
    RtosThreadEntry body;
    std::uintptr_t argument = 0;
};

// clang-format off
constexpr ApplicationThread THREADS[] = {
    // name                    priority  stack slice watched body
    {"Father",                       31,  6000,   0, false, FatherTask},
    {"FB-TSK",                        4, 40000,   0, true,  FunctionBlocksTask},
    {"SEND_IR",                       8, 40000,   0, true,  SendInfoReportTask},
    {"OdTask",                        8, 10000,  10, false, nullptr},
    {"ApShellChangeMacroIndTask",     8, 10000,  10, false, ApShellChangeMacrocycleTask},
    {"Cyclic1s Task",                 8,  8000,   0, true,  Cyclic1sTask},
    {"Fcpi",                          8, 16000,  10, true,  FcpiTask},
    {"DEVQKICL",                      8,  5000,  10, false, DiscoveryTask},
    {"DEVTCPCL",                      8, 18000,  10, false, LinksTask},
    {"KT_ANNUN",                      8, 16000,  10, true,  AnnunTask},
    {"RedSOTask",                     7, 16000,   0, false, nullptr},
    {"Redundancy",                    8, 16000,  10, true,  nullptr},
    {"Redund Rx Ser Link",            8, 16000,  30, true,  nullptr, 2},
    {"Redund RxEth1 Link",            8, 16000,  30, false, nullptr, 0},
    {"Redund RxEth2 Link",            8, 16000,  30, false, nullptr, 1},
    {"Redund Tx Link",                8, 16000,  30, true,  nullptr},
};
// clang-format on

RtosThread* threads[std::size(THREADS)];

/// Creates the thread's event group when it has one, and answers the thread's argument.
std::uintptr_t argumentOf(const ApplicationThread& thread) {
    for (const WakeUp& wakeUp : WAKE_UPS) {
        if (std::strcmp(wakeUp.thread, thread.name) != 0)
            continue;
        RtosEventGroup* group = RTOS_CreateEventGroup(wakeUp.name);
        if (!group)
            FATAL(TRACEBACK_MEMORY);
        registerWakeUpEvent(wakeUp.event, group);
        return reinterpret_cast<std::uintptr_t>(group);
    }
    return thread.argument;
}

} // namespace

void applicationStart() {
    SoftTimerInit();
    for (std::size_t i = 0; i < std::size(THREADS); ++i) {
        auto& thread = THREADS[i];
        const std::uintptr_t argument = argumentOf(thread);
        if (thread.body)
            threads[i] = RTOS_CreateThread(thread.body, argument, 0, thread.name, thread.stack,
                                           thread.slice, thread.priority, true, false);
    }
    resumeThreads({"Father"});
}

void resumeThreads(std::initializer_list<const char*> names) {
    for (const char* name : names)
        for (std::size_t i = 0; i < std::size(THREADS); ++i)
            if (threads[i] && std::strcmp(THREADS[i].name, name) == 0) {
                RTOS_ResumeThread(threads[i]);
                if (THREADS[i].watched)
                    HrdwWatchThread(threads[i]);
            }
}
