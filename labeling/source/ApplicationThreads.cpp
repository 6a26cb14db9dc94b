#include "ApplicationThreads.h"

#include "StartUp.h"
#include <1131/ConfigurationService.h>
#include <APShell/Shell.h>
#include <APShell/SoftTimers.h>
#include <HotStandby/HotStandby.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>
#include <bsp/Guard.h>

#include <iterator>
#include <utility>

namespace {

using enum AppThread;

/// An event group that wakes one thread, which gets it as its argument.
struct WakeUp {
    const char* name;
    ShellWakeUpEvent event;
    AppThread thread;
};
constexpr WakeUp WAKE_UPS[] = {
    {"ChMacroEv", EVENT_MACROCYCLE_CHANGED, MacrocycleChange},
    {"ApItfEv", EVENT_REQUEST_QUEUED, ObjectRequests},
    {"FbExeEv", EVENT_BLOCK_QUEUED, Blocks},
    {"SendIR", EVENT_BLOCK_EXECUTED, SendReports},
};

struct ApplicationThread {
    AppThread id;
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
    //                    name                  priority  stack slice watched body
    {Father,              "Father",                       31,  6000,   0, false, FatherTask},
    {Blocks,              "FB-TSK",                        4, 40000,   0, true,  FunctionBlocksTask},
    {SendReports,         "SEND_IR",                       8, 40000,   0, true,  SendInfoReportTask},
    {ObjectRequests,      "OdTask",                        8, 10000,  10, false, ApInterfaceTask},
    {MacrocycleChange,    "ApShellChangeMacroIndTask",     8, 10000,  10, false, ApShellChangeMacrocycleTask},
    {Cyclic1s,            "Cyclic1s Task",                 8,  8000,   0, true,  Cyclic1sTask},
    {Fcpi,                "Fcpi",                          8, 16000,  10, true,  FcpiTask},
    {HostDiscovery,       "DEVQKICL",                      8,  5000,  10, false, DiscoveryTask},
    {HostLinks,           "DEVTCPCL",                      8, 18000,  10, false, LinksTask},
    {HostAnnunciation,    "KT_ANNUN",                      8, 16000,  10, true,  AnnunTask},
    {RedundancyStatus,    "RedSOTask",                     7, 16000,   0, false, redund::RedSOTask},
    {Redundancy,          "Redundancy",                    8, 16000,  10, true,  redund::RedAppTask},
    {RedundancySerial,    "Redund Rx Ser Link",            8, 16000,  30, true,  redund::RedRxLinkTask, SYNC_PATH_SERIAL},
    {RedundancyEthernet1, "Redund RxEth1 Link",            8, 16000,  30, false, redund::RedRxLinkTask, SYNC_PATH_ETH1},
    {RedundancyEthernet2, "Redund RxEth2 Link",            8, 16000,  30, false, redund::RedRxLinkTask, SYNC_PATH_ETH2},
    {RedundancyTransmit,  "Redund Tx Link",                8, 16000,  30, true,  redund::RedTxLinkTask},
};
// clang-format on

constexpr std::size_t rowOf(AppThread thread) {
    return static_cast<std::size_t>(thread);
}

static_assert(
    [] {
        for (const ApplicationThread& thread : THREADS)
            if (&thread != &THREADS[rowOf(thread.id)])
                return false;
        return true;
    }(),
    "The rows stand in the order of AppThread");

/// By row, until the thread is resumed.
RtosThread* suspended[std::size(THREADS)];

/// Creates the thread's event group when it has one, and answers the thread's argument.
std::uintptr_t argumentOf(const ApplicationThread& thread) {
    for (const WakeUp& wakeUp : WAKE_UPS) {
        if (wakeUp.thread != thread.id)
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
    for (const ApplicationThread& thread : THREADS) {
        const std::uintptr_t argument = argumentOf(thread);
        suspended[rowOf(thread.id)] =
            RTOS_CreateThread(thread.body, argument, thread.name, thread.stack, thread.slice,
                              thread.priority, ThreadStart::WhenResumed);
    }
    resumeThreads({Father});
}

void resumeThreads(std::initializer_list<AppThread> threads) {
    for (const AppThread id : threads)
        if (RtosThread* thread = std::exchange(suspended[rowOf(id)], nullptr)) {
            RTOS_ResumeThread(thread);
            if (THREADS[rowOf(id)].watched)
                HrdwWatchThread(thread);
        }
}

void requireAllThreadsResumed() {
    for (const ApplicationThread& thread : THREADS)
        if (suspended[rowOf(thread.id)])
            bsp::endForMistake("The thread \"%s\" is never resumed", thread.name);
}
