#include <bsp/Clock.h>

#include "ClockSource.h"
#include "Scheduler.h"

#include <atomic>

namespace {

std::int64_t hostNanoseconds() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return time.tv_sec * 1'000'000'000LL + time.tv_nsec;
}

struct PowerOn {
    std::int64_t time = hostNanoseconds();
    std::chrono::system_clock::time_point wallClock = std::chrono::system_clock::now();
};
// Made before any other static object, so that none of them sees a time before power on.
[[gnu::init_priority(101)]] const PowerOn powerOn;

bsp::TimeMode mode = bsp::TimeMode::Real;
double speedFactor = 1.0;
std::atomic<kernel::Time> jumpedTo{0}; // read by any host thread, written by the processor's holder

/// A thread that has read the jumping clock so often without waiting is waiting for it to go on.
constexpr int PATIENCE = 100'000;
int readings = 0; // by the processor's holder since the last jump or wait with a time-out

kernel::Time readJumpingClock() {
    if (kernel::hasProcessor() && ++readings > PATIENCE)
        kernel::jumpTo(jumpedTo.load(std::memory_order_relaxed) + kernel::MILLISECOND);
    return jumpedTo.load(std::memory_order_relaxed);
}

} // namespace

void bsp::setTimeMode(TimeMode timeMode, double speed) {
    mode = timeMode;
    speedFactor = speed > 0 ? speed : 1.0;
}

bsp::TimeMode bsp::timeMode() {
    return mode;
}
double bsp::timeSpeed() {
    return speedFactor;
}

kernel::Time kernel::now() {
    if (mode == bsp::TimeMode::Jumping)
        return readJumpingClock();
    const Time elapsed = hostNanoseconds() - powerOn.time;
    return speedFactor == 1.0 ? elapsed
                              : static_cast<Time>(static_cast<double>(elapsed) * speedFactor);
}

bool kernel::clockJumps() {
    return mode == bsp::TimeMode::Jumping;
}

void kernel::jumpTo(Time time) {
    readings = 0;
    if (time > jumpedTo.load(std::memory_order_relaxed))
        jumpedTo.store(time, std::memory_order_relaxed);
}

void kernel::forgetReadings() {
    readings = 0;
}

timespec kernel::hostTime(Time time) {
    const std::int64_t elapsed =
        speedFactor == 1.0 ? time
                           : static_cast<std::int64_t>(static_cast<double>(time) / speedFactor) + 1;
    const std::int64_t absolute = powerOn.time + elapsed;
    return {absolute / 1'000'000'000, absolute % 1'000'000'000};
}

std::chrono::nanoseconds bsp::now() {
    return std::chrono::nanoseconds(kernel::now());
}

std::chrono::system_clock::time_point bsp::wallClock() {
    return powerOn.wallClock +
           std::chrono::duration_cast<std::chrono::system_clock::duration>(now());
}
