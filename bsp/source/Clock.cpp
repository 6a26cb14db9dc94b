#include <bsp/Clock.h>

#include "ClockSource.h"
#include "Scheduler.h"

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>

namespace {

std::int64_t hostNanoseconds(clockid_t clock = CLOCK_MONOTONIC) {
    timespec time;
    clock_gettime(clock, &time);
    return time.tv_sec * 1'000'000'000LL + time.tv_nsec;
}

/// The wall-clock time of the host's start.
std::int64_t measureHostStart() {
    constexpr std::int64_t INTERRUPTED = 100'000'000;
    for (;;) {
        const std::int64_t before = hostNanoseconds(CLOCK_BOOTTIME);
        const std::int64_t start = hostNanoseconds(CLOCK_REALTIME) - before;
        if (hostNanoseconds(CLOCK_BOOTTIME) - before < INTERRUPTED)
            return start;
    }
}

/// For how long the host has been suspended since its start, which the other readings do not count.
/// The same until the next time.
std::int64_t hostSuspended() {
    static std::atomic<std::int64_t> known{0};
    const std::int64_t before = hostNanoseconds();
    const std::int64_t withIt = hostNanoseconds(CLOCK_BOOTTIME);
    const std::int64_t after = hostNanoseconds();
    if (const std::int64_t last = known; last < withIt - after || last > withIt - before)
        known = withIt - before;
    return known;
}

struct PowerOn {
    std::int64_t time = hostNanoseconds();
};
// Made before any other static object, so that none of them sees a time before power on.
[[gnu::init_priority(101)]] const PowerOn powerOn;

bsp::TimeMode mode = bsp::TimeMode::Real;
double speedFactor = 1.0;
std::atomic<kernel::Time> jumpedTo{0}; // read by any host thread, written by the processor's holder

/// A thread that has read the jumping clock so often without waiting is waiting for it to go on.
constexpr int PATIENCE = 100'000;
/// As it was when the host's clock was set last.
std::atomic<std::int64_t> hostStart{measureHostStart()};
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

bsp::HostClock bsp::hostClock() {
    static const std::uint64_t identity = [] {
        std::string text;
        std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), text);
        return text.empty() ? 0 : std::uint64_t{std::hash<std::string>{}(text)};
    }();
    constexpr std::int64_t SECOND = 1'000'000'000;
    if (mode != TimeMode::Jumping)
        if (const std::int64_t start = measureHostStart(); std::abs(start - hostStart) >= SECOND)
            hostStart = start;
    return {identity, std::chrono::nanoseconds(hostStart),
            std::chrono::nanoseconds(powerOn.time + hostSuspended()) + now()};
}

void bsp::moveHostClock(std::chrono::nanoseconds by) {
    hostStart += by.count();
}
