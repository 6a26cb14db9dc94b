// The one clock of the module. Every tick, sleep, time-out, timer and clock reading comes from it.
#pragma once

#include <chrono>
#include <cstdint>

namespace bsp {

/// How the module's time passes. Chosen once, before the first thread starts.
enum class TimeMode {
    Real,    ///< follows the host's time, multiplied by the speed factor
    Jumping, ///< stands still while a thread is ready and jumps to the next deadline when none is
};

void setTimeMode(TimeMode mode, double speed = 1.0);
TimeMode timeMode();
double timeSpeed();

/// Time since power on. In jumping time a reading does not change until the processor goes idle;
/// only a thread that reads it 100,000 times in a row, waiting for time to pass, sees the next
/// millisecond.
std::chrono::nanoseconds now();

/// The host's wall clock, which shows `start + running`.
struct HostClock {
    std::uint64_t identity; ///< of the host's last start; 0 when the host does not tell
    /// When that was, since 1970: the same until somebody sets the clock, by a second or more.
    std::chrono::nanoseconds start;
    std::chrono::nanoseconds running; ///< since then; since power on in the module's time
};
HostClock hostClock();
/// For tests in jumping time: sets the host's clock.
void moveHostClock(std::chrono::nanoseconds by);

} // namespace bsp
