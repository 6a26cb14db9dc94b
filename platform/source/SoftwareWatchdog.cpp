// The thread "WatchDog" runs above the application, so it is late only when the whole processor is
// stuck, which is the hardware watchdog's affair.

#include <Platform/Hardware.h>

#include <Platform/Persistency.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>
#include <bsp/Clock.h>
#include <bsp/Reset.h>
#include <bsp/Threads.h>
#include <bsp/Watchdog.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <vector>

namespace {

using bsp::ThreadState;

constexpr std::uint32_t KICK_MS = 100;
constexpr std::uint32_t CHECK_MS = 15'000;

struct Watched {
    std::uint32_t number;
    std::uint32_t runs;
    bool wantedToRun; ///< at the last check
};
std::vector<Watched> watchedThreads;

/// Whether the thread has made no step since the last check and could not have.
bool isHung(Watched& watched, const bsp::ThreadProgress& thread) {
    const bool wantsToRun =
        thread.state == ThreadState::Ready || thread.state == ThreadState::Mutex;
    const bool hung = watched.wantedToRun && wantsToRun && thread.runs == watched.runs;
    watched.runs = thread.runs;
    watched.wantedToRun = wantsToRun;
    return hung;
}

void checkWatchedThreads() {
    for (Watched& watched : watchedThreads) {
        const bsp::ThreadProgress thread = bsp::threadProgress(watched.number);
        if (thread.exists && isHung(watched, thread)) {
            LogTracebackEvent(TRACEBACK_SOFTWARE_WATCHDOG, 0, watched.number, thread.name, 0);
            savePersistencyNow();
            bsp::resetModule(bsp::ResetCause::Fault);
        }
    }
}

void watchDogTask(std::uintptr_t) {
    for (std::uint32_t ms = KICK_MS;; ms += KICK_MS) {
        RTOS_Sleep(KICK_MS);
        HrdwResetWatchDog();
        if (ms % CHECK_MS == 0)
            checkWatchedThreads();
    }
}

void (*awaitStandingRack)() = nullptr;
std::clock_t usedBefore; ///< of the machine's processors, when the kick was overdue

/// Somebody keeps the processor from the thread that kicks, and may still give it back in time.
void kickOverdue() {
    usedBefore = std::clock();
    const kernel::ThreadId number = kernel::lastRunningThread();
    if (const bsp::ThreadProgress thread = bsp::threadProgress(number); thread.exists)
        LogTracebackEvent(TRACEBACK_PROCESSOR_KEPT, 0, number, thread.name, 0);
    if (awaitStandingRack)
        awaitStandingRack();
}

/// A thread that computes for ever is the module's fault; else the machine had no time for it.
void hardwareWatchdogExpired() {
    LogTracebackEvent(TRACEBACK_SOFTWARE_WATCHDOG, 0, kernel::lastRunningThread(), "HW WATCHDOG",
                      0);
    const bool hasComputed = std::clock() - usedBefore > CLOCKS_PER_SEC * 7 / 10;
    bsp::resetModule(hasComputed ? bsp::ResetCause::Fault : bsp::ResetCause::Outside);
}

} // namespace

void HrdwStartWatchDog(void (*awaitRack)()) {
    awaitStandingRack = awaitRack;
    RTOS_CreateThread(watchDogTask, 0, "WatchDog", 20480, 0, 2);
    if (bsp::timeMode() != bsp::TimeMode::Jumping)
        bsp::startHardwareWatchdog(std::chrono::duration_cast<std::chrono::milliseconds>(
                                       HARDWARE_WATCHDOG / std::min(bsp::timeSpeed(), 1.0)),
                                   hardwareWatchdogExpired, kickOverdue);
}

void HrdwResetWatchDog() {
    bsp::kickHardwareWatchdog();
}

void HrdwWatchThread(RtosThread* thread) {
    watchedThreads.push_back(
        {static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(thread)), 0, false});
}

bool HrdwIsThreadWatched(std::uint32_t number) {
    return std::any_of(watchedThreads.begin(), watchedThreads.end(),
                       [number](const Watched& watched) { return watched.number == number; });
}
