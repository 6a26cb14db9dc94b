// The RTOS_ calls: the kernel's objects under their names, and the reports when one cannot be had.

#include <Platform/Rtos.h>

#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/Traceback.h>
#include <bsp/Kernel.h>

#include <new>

using kernel::Wait;

// --- threads -------------------------------------------------------------------------------------

RtosBytePool System_Memory{"SYSMEM", 1536 * 1024, 1536 * 1024};

namespace {

// What a thread needs to run and to be accounted for. RTOS_CreateThread allocates it and
// threadEnded frees it, so it outlives the thread's entry function.
struct Body {
    RtosThreadEntry entry;
    std::uintptr_t argument;
    std::uint32_t stackSize;
};

/// A thread's handle is its number, so that a late call for an ended thread finds none.
RtosThread* handleOf(kernel::ThreadId id) {
    // The result is a number in the shape of a pointer and must never be dereferenced.
    return reinterpret_cast<RtosThread*>(static_cast<std::uintptr_t>(id));
}
// A null handle becomes 0, the number that kernel::createThread returns for a failure.
kernel::ThreadId idOf(RtosThread* thread) {
    return static_cast<kernel::ThreadId>(reinterpret_cast<std::uintptr_t>(thread));
}

// Fits the kernel's single argument to the caller's entry and argument, both taken from the Body.
void runThread(std::uintptr_t argument) {
    const Body& body = *reinterpret_cast<Body*>(argument);
    body.entry(body.argument);
}

// Gives back exactly what RTOS_CreateThread took from the count, then frees the Body; nothing may
// use it afterwards.
void threadEnded(std::uintptr_t argument) {
    auto* body = reinterpret_cast<Body*>(argument);
    System_Memory.available += body->stackSize;
    delete body;
}

} // namespace

RtosThread* RTOS_CreateThread(RtosThreadEntry entry, std::uintptr_t argument, const char* name,
                              std::uint32_t stackSize, std::uint32_t timeSlice,
                              std::uint32_t priority, ThreadStart start) {
    // Checked first, so that the subtraction below cannot go under zero.
    if (stackSize > System_Memory.available)
        FATAL(TRACEBACK_MEMORY);
    auto* body = new Body{entry, argument, stackSize};
    const kernel::ThreadId id = kernel::createThread({
        .name = name,
        .priority = priority,
        .entry = runThread,
        .argument = reinterpret_cast<std::uintptr_t>(body),
        .stackSize = stackSize,
        .timeSliceMs = timeSlice,
        .ended = threadEnded,
    });
    if (id == 0)
        FATAL(TRACEBACK_THREAD_CREATION);
    // Taken off before the thread is resumed, as one that ends quickly adds its share back in
    // threadEnded. Of the 1572864 bytes at the beginning, a stack of 65536 leaves 1507328. Only
    // the count changes here; no memory is handed out from the pool.
    System_Memory.available -= stackSize;
    // Otherwise the thread rests until somebody calls RTOS_ResumeThread with the handle.
    if (start == ThreadStart::AtOnce)
        kernel::resumeThread(id);
    return handleOf(id);
}

void RTOS_ResumeThread(RtosThread* thread) {
    kernel::resumeThread(idOf(thread));
}
void RTOS_Sleep(std::uint32_t ms) {
    kernel::sleep(ms);
}
std::uint32_t RTOS_GetTicks() {
    return HrdwGet1msTickCounter();
}

// --- semaphores ----------------------------------------------------------------------------------

struct RtosSemaphore : kernel::Semaphore {
    using Semaphore::Semaphore;
};

// The name is not used. Running out of memory is only reported here, and the caller gets null,
// whereas it is fatal for critical sections and timers.
RtosSemaphore* RTOS_CreateSemaphore(const char*, std::uint32_t initialCount) {
    auto* semaphore = new (std::nothrow) RtosSemaphore(initialCount);
    SoftAssertion(semaphore != nullptr);
    return semaphore;
}

RtosSemaphore* RTOS_CreateBinarySemaphore(const char* name) {
    // With a count of 1, the first to take it does not wait.
    return RTOS_CreateSemaphore(name, 1);
}

bool RTOS_GetSem(RtosSemaphore* semaphore) {
    return RTOS_WaitSemTimeout(semaphore, RTOS_FOREVER);
}

// False means either that the semaphore was not obtained in time or that there is none. A null one
// leaves a traceback event and returns at once, even when the caller asked to wait forever.
bool RTOS_WaitSemTimeout(RtosSemaphore* semaphore, std::int32_t ms) {
    if (!semaphore) {
        LogTracebackEvent(TRACEBACK_NULL_SEMAPHORE, GetCurPC(), HrdwGetThreadID(), __FILE__,
                          __LINE__);
        return false;
    }
    return semaphore->take(ms) == Wait::Done;
}

void RTOS_PutSem(RtosSemaphore* semaphore) {
    if (semaphore)
        semaphore->give();
}

// --- critical sections ---------------------------------------------------------------------------

struct RtosCriticalSection : kernel::Mutex {};

/// A new object; running out of memory for it is fatal.
template <typename Object, typename... Arguments>
static Object* createOrFail(Arguments... arguments) {
    // The nothrow form yields null instead of an exception, so that the failure ends in FATAL with
    // its own code.
    auto* object = new (std::nothrow) Object(arguments...);
    if (!object)
        FATAL(TRACEBACK_MEMORY);
    return object;
}

RtosCriticalSection* RTOS_CreateCriticalSection(const char*) {
    return createOrFail<RtosCriticalSection>();
}

// Waits without a limit, so any end of the wait other than success is reported as a soft
// assertion. The caller must look at the result: after false it does not hold the section and must
// not leave it.
bool RTOS_EnterCriticalSection(RtosCriticalSection* section) {
    if (!SoftAssertion(section != nullptr))
        return false;
    const bool entered = section->enter() == Wait::Done;
    SoftAssertion(entered);
    return entered;
}

// Not getting the section in time is an ordinary outcome here and is not reported; only a null
// section is.
bool RTOS_TryCriticalSection(RtosCriticalSection* section, std::int32_t ms) {
    return SoftAssertion(section != nullptr) && section->enter(ms) == Wait::Done;
}

void RTOS_LeaveCriticalSection(RtosCriticalSection* section) {
    // The inner assertion reports a leave that the mutex refused.
    if (SoftAssertion(section != nullptr))
        SoftAssertion(section->leave());
}

// --- event groups --------------------------------------------------------------------------------

struct RtosEventGroup : kernel::EventFlags {};

// Null when memory runs out, after a soft assertion. The calls below accept null: setting and
// clearing do nothing, and waiting returns at once.
RtosEventGroup* RTOS_CreateEventGroup(const char*) {
    auto* group = new (std::nothrow) RtosEventGroup;
    SoftAssertion(group != nullptr);
    return group;
}

void RTOS_SetEvents(RtosEventGroup* group, std::uint32_t flags) {
    if (group)
        group->set(flags);
}

void RTOS_ResetEvents(RtosEventGroup* group, std::uint32_t flags) {
    if (group)
        group->clear(flags);
}

bool RTOS_WaitAllEvents(RtosEventGroup* group, std::uint32_t flags, std::int32_t ms) {
    return group &&
           group->wait(flags, kernel::EventFlags::Until::All, true, nullptr, ms) == Wait::Done;
}

// Returns those of the awaited flags that were seen. Waiting for 0x3 and seeing 0x6 gives 0x2.
// Despite the name it returns 0 without waiting when the group is null.
std::uint32_t RTOS_WaitAnyEventForever(RtosEventGroup* group, std::uint32_t flags) {
    std::uint32_t seen = 0;
    if (group)
        group->wait(flags, kernel::EventFlags::Until::Any, true, &seen, RTOS_FOREVER);
    return seen & flags;
}

// --- timers --------------------------------------------------------------------------------------

struct RtosTimer : kernel::Timer {
    using Timer::Timer;
    // Kept here because the kernel's timer takes its times only when it is started.
    std::uint32_t initialMs = 0;
    std::uint32_t periodMs = 0;
};

RtosTimer* RTOS_CreateTimer(const char*, RtosTimerCallback callback, std::uintptr_t argument,
                            std::uint32_t initialMs, std::uint32_t periodMs, TimerState state) {
    auto* timer = createOrFail<RtosTimer>(callback, argument);
    // The times come first, since starting the timer reads them.
    RTOS_TimerChange(timer, initialMs, periodMs);
    RTOS_TimerChangeState(timer, state);
    return timer;
}

// Leaves the timer stopped, even if it was running. The new times count from the next
// RTOS_TimerChangeState with Running.
void RTOS_TimerChange(RtosTimer* timer, std::uint32_t initialMs, std::uint32_t periodMs) {
    if (!timer)
        return;
    timer->stop();
    timer->initialMs = initialMs;
    timer->periodMs = periodMs;
}

void RTOS_TimerChangeState(RtosTimer* timer, TimerState state) {
    // Each start passes the full initial time, so a stopped timer does not continue where it was.
    if (timer && state == TimerState::Running)
        timer->start(timer->initialMs, timer->periodMs);
    else if (timer)
        timer->stop();
}
