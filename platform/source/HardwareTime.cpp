// The time bases are readings of the one clock in other units; the block schedule's hardware timer
// is a deadline whose callback runs as an interrupt.

#include <Platform/Hardware.h>

#include <bsp/Clock.h>
#include <bsp/Kernel.h>

namespace {

using kernel::Time;

constexpr Time SECOND = 1000 * kernel::MILLISECOND;
constexpr Time FAST_TICK = 25; // ns

// --- the block schedule's timer ------------------------------------------------------------------

HrTimerCallback scheduleCallback;
std::uintptr_t scheduleArgument;
kernel::Deadline scheduleTimer([](kernel::Deadline&) { scheduleCallback(scheduleArgument); });

// --- processor load ------------------------------------------------------------------------------

float load = 0;
Time idleBefore = 0;
Time measuredAt = 0;

/// One quarter new value, three quarters old.
void measureLoad(std::uintptr_t) {
    const Time now = kernel::now();
    const Time idle = kernel::idleTime();
    if (now > measuredAt) {
        const float idleShare =
            static_cast<float>(idle - idleBefore) / static_cast<float>(now - measuredAt);
        load = 0.25f * 100.0f * (1.0f - idleShare) + 0.75f * load;
    }
    idleBefore = idle;
    measuredAt = now;
}

kernel::Timer loadTimer(measureLoad, 0);

} // namespace

std::uint32_t HrdwGet1msTickCounter() {
    return static_cast<std::uint32_t>(kernel::now() / kernel::MILLISECOND);
}

std::uint64_t HRTimers_Get_25ns_Timer() {
    return static_cast<std::uint64_t>(kernel::now() / FAST_TICK);
}

std::uint64_t HRTimers_Get_1_8192ms_Timer() {
    const auto now = static_cast<std::uint64_t>(kernel::now());
    constexpr std::uint64_t ms = kernel::MILLISECOND;
    return now / ms * 8192 + now % ms * 8192 / ms;
}

std::uint32_t GetRunningTimeSec() {
    return static_cast<std::uint32_t>(kernel::now() / SECOND);
}

void HRTimers_Program1_32ms_Timer(HrTimerCallback callback, std::uint64_t time,
                                  std::uintptr_t argument) {
    scheduleTimer.disarm();
    scheduleCallback = callback;
    scheduleArgument = argument;
    if (callback)
        scheduleTimer.arm(static_cast<Time>(time) * (kernel::MILLISECOND / 32));
}

void HrdwStartTimers() {
    measuredAt = kernel::now();
    idleBefore = kernel::idleTime();
    loadTimer.start(1000, 1000);
}

float GetCPULoad() {
    return load;
}
