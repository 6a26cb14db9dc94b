#include <bsp/Watchdog.h>

#include <bsp/Processor.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <thread>

namespace {

std::atomic<unsigned> kicks{0};

/// Counts its own rounds, not the time that has passed: when the program was stopped, by a debugger
/// or the machine, the firmware gets its time as well.
void watch(std::chrono::milliseconds timeout, void (*expired)(), void (*overdue)()) {
    constexpr int ROUNDS = 10, THIRD = ROUNDS / 3;
    const std::chrono::milliseconds round = timeout / ROUNDS;
    std::int64_t missed = 0;
    for (unsigned seen = kicks; missed < ROUNDS;) {
        std::this_thread::sleep_for(round);
        const unsigned now = kicks;
        missed = now == seen ? missed + 1 : 0;
        seen = now;
        if (missed == THIRD && overdue) {
            // Its time counts as well, or a slow disk would put off the reset of a hung module.
            const auto begin = std::chrono::steady_clock::now();
            overdue();
            missed += (std::chrono::steady_clock::now() - begin) / round;
            missed = std::min<std::int64_t>(missed, ROUNDS - THIRD);
        }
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
