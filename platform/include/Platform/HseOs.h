// The operating-system interface of the HSE stack: handles from fixed pools of 276 timers, 161
// events and 158 tasks. A create call answers a handle or 0; the others are false for a handle of
// nothing. Times are in milliseconds, -1 waits without limit.
#pragma once

#include <cstdint>

using HseHandle = std::uint32_t;

using HseTaskEntry = void (*)(std::uintptr_t argument);
using HseTimerCallback = void (*)(std::uintptr_t argument);

/// Creates and starts a thread (stack 10000 bytes, time slice 10).
HseHandle HseCreateTask(HseTaskEntry entry, std::uintptr_t argument, const char* name,
                        std::uint32_t priority);
HseHandle HseCreateEvent(const char* name);
/// Consumes the event; false at the time-out and when the event is closed.
bool HseWaitForEvent(HseHandle event, std::int32_t timeout);
bool HseSetEvent(HseHandle event);
/// A stopped timer; HseResetTimer starts it. `period` 0 makes it a one-shot.
HseHandle HseCreateTimer(const char* name, HseTimerCallback callback, std::uintptr_t argument);
bool HseResetTimer(HseHandle timer, std::uint32_t initial, std::uint32_t period);
/// Returns any object to its pool.
bool HseCloseHandle(HseHandle handle);

/// A thing the stack cannot do without failed: logs "HSE EXCEPTION at file %s (ID %d), function %s,
/// line %d." and records traceback code 27; the caller goes on.
void HseHighException(const char* file, int module, const char* function, int line);
#define HSE_HIGH_EXCEPTION(module) HseHighException(__FILE__, (module), __func__, __LINE__)
