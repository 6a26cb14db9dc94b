// The operating-system interface of the HSE stack: handles from fixed pools of 276 timers, 292
// semaphores, 161 events and 158 tasks. A create call answers a handle or 0; a wait answers 0 or
// one of the codes below. Times are in milliseconds, -1 waits without limit.
#pragma once

#include <cstdint>

using HseHandle = std::uint32_t;

inline constexpr int HSE_OK = 0;
inline constexpr int HSE_DELETED = 1;
inline constexpr int HSE_ERROR = 4;
inline constexpr int HSE_TIMEOUT = 26; ///< time-out or wait aborted

using HseTaskEntry = void (*)(std::uintptr_t argument);
using HseTimerCallback = void (*)(std::uintptr_t argument);

/// Creates and starts a thread (stack 10000 bytes, time slice 10).
HseHandle HseCreateTask(HseTaskEntry entry, std::uintptr_t argument, const char* name,
                        std::uint32_t priority);
HseHandle HseCreateEvent(const char* name);
int HseWaitForEvent(HseHandle event, std::int32_t timeout); ///< consumes the event
int HseSetEvent(HseHandle event);
HseHandle HseCreateSemaphore(const char* name, std::uint32_t initialCount);
int HseWaitForSemaphore(HseHandle semaphore, std::int32_t timeout);
int HseReleaseSemaphore(HseHandle semaphore);
/// A stopped timer; HseResetTimer starts it. `period` 0 makes it a one-shot.
HseHandle HseCreateTimer(const char* name, HseTimerCallback callback, std::uintptr_t argument);
int HseResetTimer(HseHandle timer, std::uint32_t initial, std::uint32_t period);
int HseStopTimer(HseHandle timer);
/// Returns any object to its pool; its waiters answer HSE_DELETED. 0 done, HSE_ERROR bad handle.
int HseCloseHandle(HseHandle handle);

/// A thing the stack cannot do without failed: logs "HSE EXCEPTION at file %s (ID %d), function %s,
/// line %d." and records traceback code 27; the caller goes on.
void HseHighException(const char* file, int module, const char* function, int line);
#define HSE_HIGH_EXCEPTION(module) HseHighException(__FILE__, (module), __func__, __LINE__)
