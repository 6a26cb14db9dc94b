// The operating-system calls of the application subsystems.
//
// Times are in milliseconds (one tick is 1 ms); a time-out of 0 does not wait and RTOS_FOREVER
// waits without limit. Calls answer 0 for success and -1 for failure unless they say otherwise.
// Running out of memory for a thread, critical section, message box or timer is fatal; a semaphore
// or event group that cannot be created is a soft assertion and a null handle.
//
// A call that could wait ends the program when it is made in an interrupt, in a timer's callback or
// with interrupts disabled. Calls that only wake (RTOS_PutSem, RTOS_SetEvents, RTOS_PostMsg without
// waiting) may be made there.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr std::int32_t RTOS_FOREVER = -1;

struct RtosThread;
struct RtosSemaphore;
struct RtosCriticalSection;
struct RtosEventGroup;
struct RtosMsgBox;
struct RtosTimer;

// --- threads -------------------------------------------------------------------------------------

/// Where the stacks of all threads that RTOS_CreateThread makes are accounted.
struct RtosBytePool {
    const char* name;
    std::uint32_t size;
    std::uint32_t available;
};
extern RtosBytePool System_Memory; ///< "SYSMEM"

using RtosThreadEntry = void (*)(std::uintptr_t first, std::uintptr_t second);

/// Creates a thread whose stack is accounted in the byte pool "SYSMEM". `timeSlice` 0 means none.
/// `preemptable` 0 gives preemption threshold 0 (no other thread runs until this one waits),
/// otherwise the threshold is the priority. With `autoStart` false it waits for RTOS_ResumeThread.
/// Never answers null: a thread that cannot be created is fatal.
RtosThread* RTOS_CreateThread(RtosThreadEntry entry, std::uintptr_t first, std::uintptr_t second,
                              const char* name, std::uint32_t stackSize, std::uint32_t timeSlice,
                              std::uint32_t priority, bool preemptable, bool autoStart);
void RTOS_ResumeThread(RtosThread* thread);
/// Ends a thread: one that waits and the calling one at once, any other at its next kernel call.
void RTOS_KillThread(RtosThread* thread);
void RTOS_Sleep(std::uint32_t ms);
/// The 1 ms tick count; wraps at 2^32.
std::uint32_t RTOS_GetTicks();

// --- semaphores ----------------------------------------------------------------------------------

RtosSemaphore* RTOS_CreateSemaphore(const char* name, std::uint32_t initialCount);
RtosSemaphore* RTOS_CreateBinarySemaphore(const char* name); ///< initial count 1
int RTOS_GetSem(RtosSemaphore* semaphore);                   ///< null: traceback code 35 and -1
int RTOS_WaitSemTimeout(RtosSemaphore* semaphore, std::int32_t ms);
int RTOS_PutSem(RtosSemaphore* semaphore);
void RTOS_DeleteSemaphore(RtosSemaphore* semaphore);

// --- critical sections: mutexes with priority inheritance that their owner may enter again -------

RtosCriticalSection* RTOS_CreateCriticalSection(const char* name);
int RTOS_EnterCriticalSection(RtosCriticalSection* section);
void RTOS_LeaveCriticalSection(RtosCriticalSection* section);
void RTOS_DeleteCriticalSection(RtosCriticalSection* section);

/// Holds a critical section for the life of the object.
class RtosLock {
public:
    explicit RtosLock(RtosCriticalSection* section)
        : _section(RTOS_EnterCriticalSection(section) == 0 ? section : nullptr) {}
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
int RTOS_SetEvents(RtosEventGroup* group, std::uint32_t flags);
int RTOS_ResetEvents(RtosEventGroup* group, std::uint32_t flags);
/// Waits until all flags are set and consumes them: 0 done, 1 time-out, -1 error.
int RTOS_WaitAllEvents(RtosEventGroup* group, std::uint32_t flags, std::uint32_t* seen,
                       std::int32_t ms);
/// Waits without limit for any of the flags; clears the flags seen when `consume` is set.
int RTOS_WaitAnyEventForever(RtosEventGroup* group, std::uint32_t flags, std::uint32_t* seen,
                             bool consume);
void RTOS_DeleteEventGroup(RtosEventGroup* group);

// --- message boxes: queues of one word, which is never 0 -----------------------------------------

RtosMsgBox* RTOS_CreateMsgBox(std::uint32_t depth, const char* name);
int RTOS_PostMsg(RtosMsgBox* box, std::uintptr_t word, std::int32_t ms);
std::uintptr_t RTOS_RecvMsg(RtosMsgBox* box, std::int32_t ms); ///< 0 when the time-out expires

// --- memory pools: fixed blocks inside the caller's buffer ---------------------------------------

struct RtosMemoryPool {
    const char* name;
    std::byte* first;
    std::uint32_t blockSize;
    std::uint32_t total;
    std::uint32_t available;
    std::uint32_t firstFree; ///< block number, `total` when none is free
};

/// Every block is preceded by a 4-byte link, so the pool holds bufferSize / (blockSize + 4) blocks,
/// aligned to 4 bytes. A buffer that is not 4-byte aligned is a soft assertion.
void RTOS_CreateMemoryPool(RtosMemoryPool* pool, const char* name, void* buffer,
                           std::uint32_t bufferSize, std::uint32_t blockSize);
void* RTOS_PoolAlloc(RtosMemoryPool* pool); ///< null when the pool is empty
/// A block outside the pool, misaligned or already free is a soft assertion.
void RTOS_PoolFree(RtosMemoryPool* pool, void* block);

// --- timers: the callback runs in the kernel's timer thread, above every application thread ------

using RtosTimerCallback = void (*)(std::uintptr_t argument);

RtosTimer* RTOS_CreateTimer(const char* name, RtosTimerCallback callback, std::uintptr_t argument,
                            std::uint32_t initialMs, std::uint32_t periodMs, bool activate);
/// Sets new times; the timer must be activated again. A period of 0 makes it a one-shot.
int RTOS_TimerChange(RtosTimer* timer, std::uint32_t initialMs, std::uint32_t periodMs);
int RTOS_TimerChangeState(RtosTimer* timer, bool activate);
void RTOS_DeleteTimer(RtosTimer* timer);
