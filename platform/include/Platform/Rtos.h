// The operating-system calls of the application subsystems.
//
// Times are in milliseconds (one tick is 1 ms); a time-out of 0 does not wait and RTOS_FOREVER
// waits without limit. A wait answers whether it got what it waited for; a null handle never has
// it, and the other calls do nothing for one. Running out of memory for a thread, critical section
// or timer is fatal; a semaphore or event group that cannot be created is a soft assertion and a
// null handle.
//
// A call that could wait ends the program when it is made in an interrupt, in a timer's callback or
// with interrupts disabled. Calls that only wake (RTOS_PutSem, RTOS_SetEvents) may be made there.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr std::int32_t RTOS_FOREVER = -1;

struct RtosThread;
struct RtosSemaphore;
struct RtosCriticalSection;
struct RtosEventGroup;
struct RtosTimer;

// --- threads -------------------------------------------------------------------------------------

/// Where the stacks of all threads that RTOS_CreateThread makes are accounted.
struct RtosBytePool {
    const char* name;
    std::uint32_t size;
    std::uint32_t available;
};
extern RtosBytePool System_Memory; ///< "SYSMEM"

using RtosThreadEntry = void (*)(std::uintptr_t argument);
enum class ThreadStart : std::uint8_t { AtOnce, WhenResumed };

/// Creates a thread whose stack is accounted in the byte pool "SYSMEM". `timeSlice` 0 means none.
/// Never answers null: a thread that cannot be created is fatal.
RtosThread* RTOS_CreateThread(RtosThreadEntry entry, std::uintptr_t argument, const char* name,
                              std::uint32_t stackSize, std::uint32_t timeSlice,
                              std::uint32_t priority, ThreadStart start = ThreadStart::AtOnce);
void RTOS_ResumeThread(RtosThread* thread);
void RTOS_Sleep(std::uint32_t ms);
/// The 1 ms tick count; wraps at 2^32.
std::uint32_t RTOS_GetTicks();

// --- semaphores ----------------------------------------------------------------------------------

RtosSemaphore* RTOS_CreateSemaphore(const char* name, std::uint32_t initialCount);
RtosSemaphore* RTOS_CreateBinarySemaphore(const char* name); ///< initial count 1
// A wait for null also records traceback code 35.
bool RTOS_GetSem(RtosSemaphore* semaphore);
bool RTOS_WaitSemTimeout(RtosSemaphore* semaphore, std::int32_t ms);
void RTOS_PutSem(RtosSemaphore* semaphore);

// --- critical sections: mutexes with priority inheritance that their owner may enter again -------

RtosCriticalSection* RTOS_CreateCriticalSection(const char* name);
bool RTOS_EnterCriticalSection(RtosCriticalSection* section);
/// For those who cannot wait for long: false when it does not become free within so many ms.
bool RTOS_TryCriticalSection(RtosCriticalSection* section, std::int32_t ms);
void RTOS_LeaveCriticalSection(RtosCriticalSection* section);

/// Holds a critical section for the life of the object.
class RtosLock {
public:
    explicit RtosLock(RtosCriticalSection* section)
        : _section(RTOS_EnterCriticalSection(section) ? section : nullptr) {}
    ~RtosLock() {
        if (_section)
            RTOS_LeaveCriticalSection(_section);
    }
    RtosLock(const RtosLock&) = delete;
    RtosLock& operator=(const RtosLock&) = delete;
    explicit operator bool() const { return _section != nullptr; }

private:
    RtosCriticalSection* _section;
};

// --- event groups: 32 flags ----------------------------------------------------------------------

RtosEventGroup* RTOS_CreateEventGroup(const char* name);
void RTOS_SetEvents(RtosEventGroup* group, std::uint32_t flags);
void RTOS_ResetEvents(RtosEventGroup* group, std::uint32_t flags);
/// Waits until all flags are set, and consumes them.
bool RTOS_WaitAllEvents(RtosEventGroup* group, std::uint32_t flags, std::int32_t ms);
/// Waits without limit until any of the flags is set, consumes them, and answers which were.
std::uint32_t RTOS_WaitAnyEventForever(RtosEventGroup* group, std::uint32_t flags);

// --- timers: the callback runs in the kernel's timer thread, above every application thread ------

using RtosTimerCallback = void (*)(std::uintptr_t argument);
enum class TimerState : std::uint8_t { Stopped, Running };

RtosTimer* RTOS_CreateTimer(const char* name, RtosTimerCallback callback, std::uintptr_t argument,
                            std::uint32_t initialMs, std::uint32_t periodMs, TimerState state);
/// Stops the timer and sets new times. A period of 0 makes it a one-shot.
void RTOS_TimerChange(RtosTimer* timer, std::uint32_t initialMs, std::uint32_t periodMs);
void RTOS_TimerChangeState(RtosTimer* timer, TimerState state);
