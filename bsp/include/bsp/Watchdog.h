// The hardware watchdog: a host thread outside the processor.
#pragma once

#include <chrono>

namespace bsp {

/// From now on the watchdog must be kicked more often than every `timeout` of the host's time,
/// whatever the module's clock does. Otherwise it seizes the processor and calls `expired`, which
/// resets the module. Time in which the host stopped the whole program does not count.
/// A kick that is overdue by a third of the time is told to `overdue`, outside the processor. That
/// may wait for what holds the firmware up, which has another third of the time after it.
void startHardwareWatchdog(std::chrono::milliseconds timeout, void (*expired)(),
                           void (*overdue)() = nullptr);
/// Callable from every host thread.
void kickHardwareWatchdog();

} // namespace bsp
