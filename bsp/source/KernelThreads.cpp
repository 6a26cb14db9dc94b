// Threads from their creation to their end, and the register of their numbers.

#include "Descriptor.h"
#include "HostCore.h"
#include "Scheduler.h"
#include "SignalStack.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <exception>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

namespace kernel {

namespace {

// --- the register --------------------------------------------------------------------------------

constexpr std::size_t SLOTS = bsp::MAXIMUM_THREADS;
constinit Thread* threads[SLOTS] = {};
// The number given last. It grows from thread to thread and may wrap around; 0 is skipped, since
// it stands for no thread.
constinit ThreadId lastId = 0;

// Numbers that differ by SLOTS share a slot. Comparing the whole number keeps that of an ended
// thread from finding the slot's next user.
Thread* find(ThreadId id) {
    Thread* thread = threads[id % SLOTS];
    return thread && thread->id == id ? thread : nullptr;
}

// --- the host's side -----------------------------------------------------------------------------

/// The accounted sizes were measured on a processor with small frames.
std::size_t hostStackSize(std::uint32_t accounted) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return std::max<std::size_t>(1024 * 1024, accounted * 32);
#else
    // An accounted 4096 bytes would make 32 KiB, so the minimum of 256 KiB applies; 64 KiB become
    // 512 KiB.
    return std::max<std::size_t>(256 * 1024, accounted * 8);
#endif
}

void findHostStack(Thread& thread) {
    pthread_attr_t attributes;
    void* stack;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return;
    if (pthread_attr_getstack(&attributes, &stack, &thread.hostStackSize) == 0)
        thread.hostStack = static_cast<std::byte*>(stack);
    pthread_attr_destroy(&attributes);
}

/// How far down the stack the host has ever given it pages.
std::size_t hostStackUsed(const Thread& thread) {
    const auto page = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    const std::size_t pages = thread.hostStackSize / page;
    std::vector<unsigned char> resident(pages);
    if (!thread.hostStack ||
        mincore(const_cast<std::byte*>(thread.hostStack), pages * page, resident.data()) != 0)
        return 0;
    std::size_t unused = 0;
    // The array begins with the lowest address, and a stack grows down towards it. If the lowest
    // 60 of 64 pages are not resident, 4 pages count as used.
    while (unused < pages && !(resident[unused] & 1))
        ++unused;
    return (pages - unused) * page;
}

// --- a thread's life -----------------------------------------------------------------------------

/// A thread that is ended unwinds. Where it cannot, because it waits in a destructor or another
/// function that must not throw, it ends here and leaves the rest of its stack as it is.
std::terminate_handler terminateProgram;

[[noreturn]] void terminateThreadOrProgram() {
    // Only a thread that was told to end and is still inside run() may jump. Everything else goes
    // to the handler that was installed before.
    if (self && self->ending && self->base) {
        abi::__cxa_end_catch(); // ThreadEnd, with which the run-time library has come here
        std::longjmp(*self->base, 1);
    }
    terminateProgram();
    std::abort();
}

void run(Thread& thread) {
    std::jmp_buf base;
    // The jump target lies in this frame, so the pointer is withdrawn below before the function
    // returns.
    thread.base = &base;
    if (setjmp(base) == 0) {
        try {
            // It stands inside the try block because it throws ThreadEnd for a thread that was
            // ended before its first turn; its entry function is then not called.
            begin(thread);
            findHostStack(thread);
            thread.settings.entry(thread.settings.argument);
        } catch (const ThreadEnd&) {
        }
    }
    thread.base = nullptr;
    // What follows in hostThread makes kernel calls too. With the flag still set they would throw
    // ThreadEnd where nobody catches it.
    thread.ending = false;
}

void* hostThread(void* argument) {
    bsp::SignalStack signalStack; // lies above the thread's frames
    Thread& thread = *static_cast<Thread*>(argument);
    self = &thread;
    run(thread);
    // The order counts: mutexes, callback and register need the processor, which leave() gives up.
    // By then the number can no longer be found, so the object can be deleted without it.
    releaseMutexes(thread);
    if (thread.settings.ended)
        thread.settings.ended(thread.settings.argument);
    unregisterThread(thread);
    leave(thread, ThreadState::Terminated);
    self = nullptr;
    delete &thread;
    return nullptr;
}

bool startHostThread(Thread& thread) {
    // Done once, at the first start. A second exchange of the handlers would make terminateProgram
    // point to our own one, which would then call itself.
    static const bool prepared = [] {
        terminateProgram = std::set_terminate(terminateThreadOrProgram);
        return true;
    }();
    static_cast<void>(prepared);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    // A host thread inherits the cores of its creator, which may have been confined to one.
    pthread_attr_setaffinity_np(&attributes, sizeof(cpu_set_t), &allCores());
    pthread_attr_setstacksize(&attributes, hostStackSize(thread.settings.stackSize));
    pthread_t host;
    const bool started = pthread_create(&host, &attributes, hostThread, &thread) == 0;
    pthread_attr_destroy(&attributes);
    // The new thread cannot have ended yet: it waits in begin() for the processor, which the
    // creator holds.
    if (started) {
        char name[16]; // what the host's tools show
        std::strncpy(name, thread.name, sizeof name - 1);
        name[sizeof name - 1] = '\0';
        pthread_setname_np(host, name);
    }
    return started;
}

} // namespace

// As a deadline the thread wakes itself with TimedOut. Priorities above 31 become 31, the least
// urgent, since the scheduler has 32 ready lists.
Thread::Thread(const char* threadName, unsigned threadPriority)
    : Deadline([](Deadline& timeOut) { wake(static_cast<Thread&>(timeOut), Wait::TimedOut); }),
      priority(static_cast<std::uint8_t>(std::min(threadPriority, 31u))), basePriority(priority) {
    std::strncpy(name, threadName, sizeof name - 1);
    name[sizeof name - 1] = '\0';
}

bool registerThread(Thread& thread) {
    // The search goes on after the last number instead of taking the first gap, so an old number
    // stays unknown for longer. After SLOTS tries it gives up.
    for (std::size_t tries = 0; tries < SLOTS; ++tries) {
        if (++lastId != 0 && !threads[lastId % SLOTS]) {
            thread.id = lastId;
            threads[lastId % SLOTS] = &thread;
            return true;
        }
    }
    return false;
}

void unregisterThread(Thread& thread) {
    // Number 0 means that registration failed or never happened. Without the check, slot 0 would
    // be cleared, which may belong to another thread.
    if (thread.id != 0)
        threads[thread.id % SLOTS] = nullptr;
}

ThreadId createThread(const ThreadSettings& settings) {
    requireProcessor();
    auto* thread = new Thread(settings.name, settings.priority);
    thread->settings = settings;
    thread->preemptable = settings.preemptable;
    thread->slice = settings.timeSliceMs * MILLISECOND;
    if (registerThread(*thread) && startHostThread(*thread))
        return thread->id;
    // Reached with the number still 0 if the register was full, or with a slot to free if the host
    // refused the thread.
    unregisterThread(*thread);
    delete thread;
    return 0;
}

bool resumeThread(ThreadId id) {
    requireProcessor();
    Thread* thread = find(id);
    if (!thread || thread->state != ThreadState::Suspended)
        return false;
    makeReady(*thread);
    // The resumed thread may run, and even end, before this call returns.
    reschedule();
    return true;
}

bool endThread(ThreadId id) {
    requireProcessor();
    Thread* thread = find(id);
    // Threads without an entry function are refused; they do not run inside run(), which catches
    // ThreadEnd.
    if (!thread || !thread->settings.entry)
        return false;
    // From now on endIfAsked() throws in the thread's own kernel calls, which is how a thread that
    // is merely ready comes to its end.
    thread->ending = true;
    if (thread == self && !inInterruptHandler())
        throw ThreadEnd{};
    // The thread comes back inside wait(), which throws ThreadEnd instead of returning the result.
    if (thread->isWaiting())
        wake(*thread, Wait::Deleted);
    else if (endDescriptorWait(*thread) && maySwitch())
        awaitArrival(*thread);
    else
        return true;
    thread->basePriority = 0; // its end comes before anything else
    inheritPriority(*thread);
    reschedule();
    return true;
}

ThreadId currentThread() {
    return hasProcessor() && !inInterruptHandler() ? self->id : 0;
}

void sleep(std::uint32_t ms) {
    if (ms == 0)
        return relinquish();
    requireRightToWait();
    // The limit keeps the value positive: 0xFFFFFFFF would turn into -1, and wait() sets no
    // deadline for negative times.
    wait(nullptr, ThreadState::Sleep, static_cast<std::int32_t>(std::min(ms, 0x7FFFFFFFu)));
}

Urgency urgency() {
    requireProcessor();
    // This is the thread's own priority, not one lent by a waiter, so that handing it to
    // setUrgency() later does not make the loan permanent.
    return {self->basePriority, self->preemptable};
}

void setUrgency(Urgency urgency) {
    requireProcessor();
    self->basePriority = std::min<std::uint8_t>(urgency.priority, 31);
    self->preemptable = urgency.preemptable;
    // A waiter's claim outlasts the change: with base 20 and a waiter of priority 5 at a held
    // mutex, the thread stays at 5.
    inheritPriority(*self);
    reschedule();
}

} // namespace kernel

std::size_t bsp::listThreads(std::span<ThreadInfo> list) {
    using namespace kernel;
    requireProcessor();
    std::vector<const Thread*> present;
    for (const Thread* thread : threads)
        if (thread)
            present.push_back(thread);
    // The slots follow the number modulo SLOTS, so their order is not that of the numbers once
    // these have gone round.
    std::sort(present.begin(), present.end(),
              [](const Thread* a, const Thread* b) { return a->id < b->id; });
    for (std::size_t i = 0; i < std::min(list.size(), present.size()); ++i) {
        const Thread& thread = *present[i];
        ThreadInfo& info = list[i];
        info = {};
        info.number = thread.id;
        std::memcpy(info.name, thread.name, sizeof info.name);
        info.state = thread.state;
        info.priority = thread.priority;
        info.preemptable = thread.preemptable;
        info.timeSlice = static_cast<std::uint32_t>(thread.slice / MILLISECOND);
        info.runs = thread.runs;
        info.stackSize = thread.settings.stackSize;
        info.hostStackSize = static_cast<std::uint32_t>(thread.hostStackSize);
        info.hostStackUsed = static_cast<std::uint32_t>(hostStackUsed(thread));
    }
    // This may exceed what was filled in: with room for 10 and 12 threads present, 10 are
    // described and 12 is returned.
    return present.size();
}

bsp::ThreadProgress bsp::threadProgress(std::uint32_t number) {
    const kernel::Thread* thread = kernel::find(number);
    if (!thread)
        return {};
    return {true, thread->state, thread->runs, thread->name};
}
