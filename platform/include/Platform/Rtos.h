// The operating-system calls of the application subsystems.
//
// Times are in milliseconds (one tick is 1 ms); a time-out of 0 does not wait and RTOS_FOREVER
// waits without limit. A wait answers whether it got what it waited for; that and the other calls
// are false for a null handle. Running out of memory for a thread, critical section or timer is
// fatal; a semaphore or event group that cannot be created is a soft assertion and a null handle.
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
/// Ends a thread: one that waits and the calling one at once, any other at its next kernel call.
void RTOS_KillThread(RtosThread* thread);
void RTOS_Sleep(std::uint32_t ms);
/// The 1 ms tick count; wraps at 2^32.
std::uint32_t RTOS_GetTicks();

// --- semaphores ----------------------------------------------------------------------------------

RtosSemaphore* RTOS_CreateSemaphore(const char* name, std::uint32_t initialCount);
RtosSemaphore* RTOS_CreateBinarySemaphore(const char* name); ///< initial count 1
bool RTOS_GetSem(RtosSemaphore* semaphore);                  ///< null: also traceback code 35
bool RTOS_WaitSemTimeout(RtosSemaphore* semaphore, std::int32_t ms);
bool RTOS_PutSem(RtosSemaphore* semaphore);
void RTOS_DeleteSemaphore(RtosSemaphore* semaphore);

// --- critical sections: mutexes with priority inheritance that their owner may enter again -------

RtosCriticalSection* RTOS_CreateCriticalSection(const char* name);
bool RTOS_EnterCriticalSection(RtosCriticalSection* section);
void RTOS_LeaveCriticalSection(RtosCriticalSection* section);
void RTOS_DeleteCriticalSection(RtosCriticalSection* section);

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
bool RTOS_SetEvents(RtosEventGroup* group, std::uint32_t flags);
bool RTOS_ResetEvents(RtosEventGroup* group, std::uint32_t flags);
/// Waits until all flags are set, and consumes them.
bool RTOS_WaitAllEvents(RtosEventGroup* group, std::uint32_t flags, std::uint32_t* seen,
                        std::int32_t ms);
/// Waits without limit for any of the flags; clears the flags seen when `consume` is set.
bool RTOS_WaitAnyEventForever(RtosEventGroup* group, std::uint32_t flags, std::uint32_t* seen,
                              bool consume);
void RTOS_DeleteEventGroup(RtosEventGroup* group);

// --- timers: the callback runs in the kernel's timer thread, above every application thread ------

using RtosTimerCallback = void (*)(std::uintptr_t argument);

RtosTimer* RTOS_CreateTimer(const char* name, RtosTimerCallback callback, std::uintptr_t argument,
                            std::uint32_t initialMs, std::uint32_t periodMs, bool activate);
/// Sets new times; the timer must be activated again. A period of 0 makes it a one-shot.
bool RTOS_TimerChange(RtosTimer* timer, std::uint32_t initialMs, std::uint32_t periodMs);
bool RTOS_TimerChangeState(RtosTimer* timer, bool activate);
void RTOS_DeleteTimer(RtosTimer* timer);
