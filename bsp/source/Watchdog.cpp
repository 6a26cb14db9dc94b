#include <bsp/Watchdog.h>

#include <bsp/Processor.h>

#include <atomic>
#include <thread>

namespace {

std::atomic<unsigned> kicks{0};

/// Counts its own rounds, not the time that has passed: when the program was stopped, by a debugger
/// or the machine, the firmware gets its time as well.
void watch(std::chrono::milliseconds timeout, void (*expired)(), void (*overdue)()) {
    constexpr int ROUNDS = 10;
    int missed = 0;
    for (unsigned seen = kicks; missed < ROUNDS;) {
        std::this_thread::sleep_for(timeout / ROUNDS);
        const unsigned now = kicks;
        missed = now == seen ? missed + 1 : 0;
        seen = now;
        if (missed == ROUNDS / 3 && overdue)
            overdue();
    }
    processor::seize();
    expired();
}

} // namespace

void bsp::startHardwareWatchdog(std::chrono::milliseconds timeout, void (*expired)(),
                                void (*overdue)()) {
    std::thread(watch, timeout, expired, overdue).detach();
}

void bsp::kickHardwareWatchdog() {
    kicks.fetch_add(1, std::memory_order_relaxed);
}
