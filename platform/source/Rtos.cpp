// The RTOS_ calls: the kernel's objects under their names, and the reports when one cannot be had.

#include <Platform/Rtos.h>

#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/Traceback.h>
#include <bsp/Kernel.h>

#include <cstring>
#include <new>

using kernel::Wait;

// --- threads -------------------------------------------------------------------------------------

RtosBytePool System_Memory{"SYSMEM", 1536 * 1024, 1536 * 1024};

namespace {

struct ThreadStart {
    RtosThreadEntry entry;
    std::uintptr_t first;
    std::uintptr_t second;
    std::uint32_t stackSize;
};

/// A thread's handle is its number, so that a late call for an ended thread finds none.
RtosThread* handleOf(kernel::ThreadId id) {
    return reinterpret_cast<RtosThread*>(static_cast<std::uintptr_t>(id));
}
kernel::ThreadId idOf(RtosThread* thread) {
    return static_cast<kernel::ThreadId>(reinterpret_cast<std::uintptr_t>(thread));
}

void runThread(std::uintptr_t argument) {
    const ThreadStart& start = *reinterpret_cast<ThreadStart*>(argument);
    start.entry(start.first, start.second);
}

void threadEnded(std::uintptr_t argument) {
    auto* start = reinterpret_cast<ThreadStart*>(argument);
    System_Memory.available += start->stackSize;
    delete start;
}

int resultOf(Wait wait) {
    return wait == Wait::Done ? 0 : -1;
}

} // namespace

RtosThread* RTOS_CreateThread(RtosThreadEntry entry, std::uintptr_t first, std::uintptr_t second,
                              const char* name, std::uint32_t stackSize, std::uint32_t timeSlice,
                              std::uint32_t priority, bool preemptable, bool autoStart) {
    if (stackSize > System_Memory.available)
        FATAL(TRACEBACK_MEMORY);
    auto* start = new ThreadStart{entry, first, second, stackSize};
    const kernel::ThreadId id = kernel::createThread({
        .name = name,
        .priority = priority,
        .entry = runThread,
        .argument = reinterpret_cast<std::uintptr_t>(start),
        .stackSize = stackSize,
        .timeSliceMs = timeSlice,
        .preemptable = preemptable,
        .ended = threadEnded,
    });
    if (id == 0)
        FATAL(TRACEBACK_THREAD_CREATION);
    System_Memory.available -= stackSize;
    if (autoStart)
        kernel::resumeThread(id);
    return handleOf(id);
}

void RTOS_ResumeThread(RtosThread* thread) {
    kernel::resumeThread(idOf(thread));
}
void RTOS_KillThread(RtosThread* thread) {
    kernel::endThread(idOf(thread));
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

RtosSemaphore* RTOS_CreateSemaphore(const char*, std::uint32_t initialCount) {
    auto* semaphore = new (std::nothrow) RtosSemaphore(initialCount);
    SoftAssertion(semaphore != nullptr);
    return semaphore;
}

RtosSemaphore* RTOS_CreateBinarySemaphore(const char* name) {
    return RTOS_CreateSemaphore(name, 1);
}

int RTOS_GetSem(RtosSemaphore* semaphore) {
    return RTOS_WaitSemTimeout(semaphore, RTOS_FOREVER);
}

int RTOS_WaitSemTimeout(RtosSemaphore* semaphore, std::int32_t ms) {
    if (!semaphore) {
        LogTracebackEvent(TRACEBACK_NULL_SEMAPHORE, GetCurPC(), HrdwGetThreadID(), __FILE__,
                          __LINE__);
        return -1;
    }
    return resultOf(semaphore->take(ms));
}

int RTOS_PutSem(RtosSemaphore* semaphore) {
    if (!semaphore)
        return -1;
    semaphore->give();
    return 0;
}

void RTOS_DeleteSemaphore(RtosSemaphore* semaphore) {
    delete semaphore;
}

// --- critical sections ---------------------------------------------------------------------------

struct RtosCriticalSection : kernel::Mutex {};

/// A new object; running out of memory for it is fatal.
template <typename Object, typename... Arguments>
static Object* createOrFail(Arguments... arguments) {
    auto* object = new (std::nothrow) Object(arguments...);
    if (!object)
        FATAL(TRACEBACK_MEMORY);
    return object;
}

RtosCriticalSection* RTOS_CreateCriticalSection(const char*) {
    return createOrFail<RtosCriticalSection>();
}

int RTOS_EnterCriticalSection(RtosCriticalSection* section) {
    if (!SoftAssertion(section != nullptr))
        return -1;
    const bool entered = section->enter() == Wait::Done;
    SoftAssertion(entered);
    return entered ? 0 : -1;
}

void RTOS_LeaveCriticalSection(RtosCriticalSection* section) {
    if (SoftAssertion(section != nullptr))
        SoftAssertion(section->leave());
}

void RTOS_DeleteCriticalSection(RtosCriticalSection* section) {
    delete section;
}

// --- event groups --------------------------------------------------------------------------------

struct RtosEventGroup : kernel::EventFlags {};

RtosEventGroup* RTOS_CreateEventGroup(const char*) {
    auto* group = new (std::nothrow) RtosEventGroup;
    SoftAssertion(group != nullptr);
    return group;
}

int RTOS_SetEvents(RtosEventGroup* group, std::uint32_t flags) {
    if (!group)
        return -1;
    group->set(flags);
    return 0;
}

int RTOS_ResetEvents(RtosEventGroup* group, std::uint32_t flags) {
    if (!group)
        return -1;
    group->clear(flags);
    return 0;
}

int RTOS_WaitAllEvents(RtosEventGroup* group, std::uint32_t flags, std::uint32_t* seen,
                       std::int32_t ms) {
    if (!group)
        return -1;
    switch (group->wait(flags, kernel::EventFlags::Until::All, true, seen, ms)) {
    case Wait::Done:
        return 0;
    case Wait::TimedOut:
        return 1;
    case Wait::Deleted:
        break;
    }
    return -1;
}

int RTOS_WaitAnyEventForever(RtosEventGroup* group, std::uint32_t flags, std::uint32_t* seen,
                             bool consume) {
    if (!group)
        return -1;
    return resultOf(
        group->wait(flags, kernel::EventFlags::Until::Any, consume, seen, RTOS_FOREVER));
}

void RTOS_DeleteEventGroup(RtosEventGroup* group) {
    delete group;
}

// --- message boxes -------------------------------------------------------------------------------

struct RtosMsgBox : kernel::MessageQueue {
    using MessageQueue::MessageQueue;
};

RtosMsgBox* RTOS_CreateMsgBox(std::uint32_t depth, const char*) {
    return depth == 0 ? nullptr : createOrFail<RtosMsgBox>(depth);
}

int RTOS_PostMsg(RtosMsgBox* box, std::uintptr_t word, std::int32_t ms) {
    return box && SoftAssertion(word != 0) ? resultOf(box->post(word, ms)) : -1;
}

std::uintptr_t RTOS_RecvMsg(RtosMsgBox* box, std::int32_t ms) {
    std::uintptr_t word = 0;
    return box && box->receive(word, ms) == Wait::Done ? word : 0;
}

// --- timers --------------------------------------------------------------------------------------

struct RtosTimer : kernel::Timer {
    using Timer::Timer;
    std::uint32_t initialMs = 0;
    std::uint32_t periodMs = 0;
};

RtosTimer* RTOS_CreateTimer(const char*, RtosTimerCallback callback, std::uintptr_t argument,
                            std::uint32_t initialMs, std::uint32_t periodMs, bool activate) {
    auto* timer = createOrFail<RtosTimer>(callback, argument);
    RTOS_TimerChange(timer, initialMs, periodMs);
    RTOS_TimerChangeState(timer, activate);
    return timer;
}

int RTOS_TimerChange(RtosTimer* timer, std::uint32_t initialMs, std::uint32_t periodMs) {
    if (!timer)
        return -1;
    timer->stop();
    timer->initialMs = initialMs;
    timer->periodMs = periodMs;
    return 0;
}

int RTOS_TimerChangeState(RtosTimer* timer, bool activate) {
    if (!timer)
        return -1;
    if (activate)
        timer->start(timer->initialMs, timer->periodMs);
    else
        timer->stop();
    return 0;
}

void RTOS_DeleteTimer(RtosTimer* timer) {
    delete timer;
}

// --- memory pools --------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t LINK_SIZE = 4;
constexpr std::uint32_t IN_USE = 0xFFFFFFFF; ///< the link of an allocated block

std::uint32_t stride(const RtosMemoryPool& pool) {
    return LINK_SIZE + pool.blockSize;
}
std::byte* linkOf(const RtosMemoryPool& pool, std::uint32_t block) {
    return pool.first + std::size_t{block} * stride(pool);
}
std::uint32_t readLink(const std::byte* link) {
    std::uint32_t value;
    std::memcpy(&value, link, LINK_SIZE);
    return value;
}
void writeLink(std::byte* link, std::uint32_t value) {
    std::memcpy(link, &value, LINK_SIZE);
}

} // namespace

void RTOS_CreateMemoryPool(RtosMemoryPool* pool, const char* name, void* buffer,
                           std::uint32_t bufferSize, std::uint32_t blockSize) {
    *pool = {};
    pool->name = name;
    if (!SoftAssertion(buffer && reinterpret_cast<std::uintptr_t>(buffer) % LINK_SIZE == 0))
        return;
    pool->first = static_cast<std::byte*>(buffer);
    pool->blockSize = (blockSize + LINK_SIZE - 1) / LINK_SIZE * LINK_SIZE;
    pool->total = pool->available = bufferSize / stride(*pool);
    for (std::uint32_t block = 0; block < pool->total; ++block)
        writeLink(linkOf(*pool, block), block + 1);
}

void* RTOS_PoolAlloc(RtosMemoryPool* pool) {
    if (pool->firstFree >= pool->total)
        return nullptr;
    std::byte* link = linkOf(*pool, pool->firstFree);
    pool->firstFree = readLink(link);
    --pool->available;
    writeLink(link, IN_USE);
    return link + LINK_SIZE;
}

void RTOS_PoolFree(RtosMemoryPool* pool, void* block) {
    const auto offset = static_cast<std::byte*>(block) - LINK_SIZE - pool->first;
    const auto size = static_cast<std::ptrdiff_t>(stride(*pool));
    if (!SoftAssertion(pool->first && offset >= 0 && offset % size == 0 &&
                       offset / size < pool->total))
        return;
    std::byte* link = pool->first + offset;
    if (!SoftAssertion(readLink(link) == IN_USE))
        return;
    writeLink(link, pool->firstFree);
    pool->firstFree = static_cast<std::uint32_t>(offset / size);
    ++pool->available;
}
