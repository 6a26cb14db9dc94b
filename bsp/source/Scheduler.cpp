/*
 * Lets one thread at a time run, though each is a thread of the host: the holder of the processor
 * chooses the next one and passes it on through that thread's grant word. The ready lists and the
 * other state of the kernel belong to the holder and need no lock. Threads that come from outside
 * meet it at the doors, which a mutex guards. Kernel calls end in reschedule() or wait(), where
 * arrivals and expired deadlines are served and the next thread is chosen.
 */
#include "Scheduler.h"

#include "ClockSource.h"
#include "DeadlineHeap.h"
#include "Descriptor.h"
#include "HostCore.h"
#include <bsp/Guard.h>

#include <bit>
#include <cerrno>
#include <exception>
#include <linux/futex.h>
#include <mutex>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

namespace kernel {

constinit thread_local Thread* self = nullptr;

namespace {

// --- what belongs to the holder of the processor -------------------------------------------------

constexpr unsigned PRIORITIES = 32;

// Priority 0 is the most urgent. The running thread stays in its list, so a thread is found here
// whenever it is ready.
constinit ThreadList ready[PRIORITIES];
constinit std::uint32_t readyPriorities = 0; ///< bit n: ready[n] is not empty
constinit Thread* running = nullptr;         ///< the thread chosen last; null when it has left
constinit bool interruptsOff = false;
constinit bool inHandler = false;
constinit unsigned holdingTime = 0; ///< threads for which jumping time stands still
constinit Time idleTotal = 0;
constinit std::uint32_t switchPointCount = 0;
/// The number of `running`, for the watchdog.
constinit std::atomic<ThreadId> runningId{0};

/// In jumping time nothing takes time; a time slice is then as many kernel calls as this makes up.
constexpr Time SLICE_OF_ONE_CALL = MILLISECOND / 100;

// --- the doors: what host threads outside the processor share with its holder --------------------

struct Doors {
    std::mutex mutex; ///< guards all that follows; never held while waiting
    bool free = false;
    // Tells one idle period from the next. It is raised as the processor becomes free, so the
    // first period has number 1 and 0 can mean busy.
    std::uint64_t timesFree = 0;
    /// Waits until `watchUntil`; there is one whenever the processor is free.
    Thread* watch = nullptr;
    Time watchUntil = 0;
    Time freeSince = 0;
    // Arrivals queue in their order, linked by nextArrival, until the holder makes them ready.
    Thread* firstArrival = nullptr;
    Thread* lastArrival = nullptr;
};

union Immortal { // host threads use the doors until the program has ended
    constexpr Immortal() : doors() {}
    ~Immortal() {}
    Doors doors;
};
constinit Immortal immortal;
Doors& doors = immortal.doors;

/// Something waits at the doors.
constinit std::atomic<bool> attention{false};

/// The thread that says the last words before a reset.
constinit std::atomic<const Thread*> seizedBy{nullptr};

Thread* idleThread = nullptr;

// --- passing the processor -----------------------------------------------------------------------

enum Grant : std::uint32_t { none, granted, asleep };

long futex(std::atomic<std::uint32_t>& word, int operation, std::uint32_t value,
           const timespec* timeout) {
    // With FUTEX_WAIT_BITSET the time-out is a point in time and not a duration, so waiting again
    // after an early return does not prolong it.
    return syscall(SYS_futex, &word, operation | FUTEX_PRIVATE_FLAG, value, timeout, nullptr,
                   FUTEX_BITSET_MATCH_ANY);
}

void pass(Thread& thread) {
    // Cleared before the grant, because the other thread may run from that moment on.
    if (self)
        self->holds = false;
    // The host is called only if the receiver sleeps. One that has not got that far finds the
    // grant when it tries to announce its sleep.
    if (thread.grant.exchange(granted, std::memory_order_acq_rel) == asleep)
        futex(thread.grant, FUTEX_WAKE, 1, nullptr);
}

/// Waits until the processor has been passed to the calling thread, or the clock shows `until`.
bool awaitProcessor(Thread& thread, Time until) {
    timespec timeout;
    if (until != NEVER)
        timeout = hostTime(until);
    for (;;) {
        std::uint32_t seen = none;
        // Changes none to asleep and leaves a grant alone. After an early return the word still
        // says asleep, and the loop waits again.
        thread.grant.compare_exchange_strong(seen, asleep, std::memory_order_acquire);
        if (seen == granted)
            break;
        // A grant that comes together with the time-out still counts; otherwise the processor
        // would be passed to a thread that believes it has not got it.
        if (futex(thread.grant, FUTEX_WAIT_BITSET, asleep, until == NEVER ? nullptr : &timeout) !=
                0 &&
            errno == ETIMEDOUT && thread.grant.load(std::memory_order_acquire) != granted)
            return false;
    }
    thread.grant.store(none, std::memory_order_relaxed);
    thread.holds = true;
    return true;
}

/// The doors' mutex is held.
void freeProcessor(Thread& thread) {
    thread.holds = false;
    doors.free = true;
    doors.freeSince = now();
    ++doors.timesFree;
}

/// The doors' mutex is held and the processor free.
void takeFreeProcessor() {
    doors.free = false;
    idleTotal += now() - doors.freeSince;
}

// --- choosing ------------------------------------------------------------------------------------

void unready(Thread& thread) {
    ThreadList& list = ready[thread.priority];
    list.remove(thread);
    // The bit must go with the last thread, or choose() would take the first of an empty list.
    if (!list.first())
        readyPriorities &= ~(1u << thread.priority);
}

/// The running thread stays the first of its priority, so it is chosen again until it waits, its
/// slice is over or a more urgent one is ready.
Thread* choose() {
    // A thread that is not preemptable keeps the processor even from more urgent ones for as long
    // as it is ready.
    if (running && running->state == ThreadState::Ready && !running->preemptable)
        return running;
    // The lowest bit set is the most urgent priority: with threads ready at 3 and 5 the bits are
    // 0x28, and 3 is chosen.
    return readyPriorities ? ready[std::countr_zero(readyPriorities)].first() : nullptr;
}

void serveDoors() {
    Thread* arrival;
    {
        std::lock_guard lock(doors.mutex);
        // Cleared under the mutex under which enter() sets it, so an arrival is either in the list
        // taken here or sets the flag anew.
        attention.store(false, std::memory_order_relaxed);
        arrival = std::exchange(doors.firstArrival, nullptr);
    }
    while (arrival) {
        // The link is cleared as well, since the thread may come to the doors again and must then
        // be the end of the queue.
        Thread* next = std::exchange(arrival->nextArrival, nullptr);
        makeReady(*arrival);
        arrival = next;
    }
}

void servePending() {
    if (attention.load(std::memory_order_relaxed))
        serveDoors();
    // Read once for the whole round. A periodic timer that has missed several periods expires for
    // each of them until its next one lies after this time.
    const Time time = now();
    if (deadlines.first() > time)
        return;
    // Expiry wakes threads and gives semaphores, whose reschedule() must not switch away in the
    // middle of the loop.
    inHandler = true;
    while (deadlines.first() <= time) {
        Deadline& deadline = deadlines.takeFirst();
        deadline.expire(deadline);
    }
    inHandler = false;
}

/// Nobody is ready: the calling thread lets time pass and comes back with the processor.
void idle(Thread& thread) {
    Time next = deadlines.first();
    if (!clockJumps())
        letHostChoose(thread);
    const bool mayJump = clockJumps() && next != NEVER && holdingTime == 0 && !descriptorReady();
    {
        std::lock_guard lock(doors.mutex);
        // Looked at again under the mutex: a thread that came since the last look has queued and
        // sleeps, and nobody would serve it once the processor is free.
        if (attention.load(std::memory_order_relaxed))
            return;
        if (clockJumps()) {
            if (mayJump) {
                idleTotal += next - now();
                jumpTo(next);
                return;
            }
            // Jumping time does not move by itself, so there is no point in waiting for a
            // deadline; an arrival has to end the wait.
            next = NEVER;
        }
        freeProcessor(thread);
        // Tells a thread that leaves later that somebody will see to the next deadline, so it can
        // leave the processor free.
        doors.watch = &thread;
        doors.watchUntil = next;
    }
    bool passed = awaitProcessor(thread, next);
    {
        std::lock_guard lock(doors.mutex);
        if (doors.watch == &thread)
            doors.watch = nullptr;
        // The time has come and nobody took the processor meanwhile, so the watcher takes it back
        // itself.
        if (!passed && doors.free) {
            takeFreeProcessor();
            thread.holds = passed = true;
        }
    }
    // A thread from outside took it just as the time ran out. It can only come back by being
    // passed on.
    if (!passed)
        awaitProcessor(thread, NEVER);
    keepHostsChoice();
}

/// Lets others run until it is the calling thread's turn.
void untilChosen(Thread& thread) {
    for (;;) {
        Thread* next = choose();
        if (next == &thread)
            break;
        if (next) {
            sendToHostCore(*next);
            pass(*next);
            awaitProcessor(thread, NEVER);
        } else {
            idle(thread);
        }
        // Whoever gets the processor first looks at what has happened and chooses again, as a more
        // urgent thread may have become ready since.
        servePending();
    }
    running = &thread;
    runningId.store(thread.id, std::memory_order_relaxed);
    ++thread.runs;
    joinHostCore(thread);
    if (thread.slice)
        thread.runsSince = now();
}

/// Ends the thread's turn among its equals when its slice is over.
void useSlice(Thread& thread) {
    if (clockJumps()) {
        // With a slice of 5 ms the turn ends after 500 kernel calls.
        thread.sliceUsed += SLICE_OF_ONE_CALL;
    } else {
        const Time time = now();
        thread.sliceUsed += time - thread.runsSince;
        thread.runsSince = time;
    }
    if (thread.sliceUsed >= thread.slice) {
        thread.sliceUsed = 0;
        // The thread goes behind its equals. The priority's bit can stay, because the list is
        // filled again at once.
        thread.list->remove(thread);
        ready[thread.priority].append(thread);
    }
}

} // namespace

// --- ready and waiting ---------------------------------------------------------------------------

bool hasProcessor() {
    return self && self->holds;
}

void breakRule(const char* what, const char* where) {
    char hostName[16] = "";
    pthread_getname_np(pthread_self(), hostName, sizeof hostName);
    bsp::breakRule("%s%s, in thread \"%s\"", what, where, self ? self->name : hostName);
}

void requireProcessor(const char* what) {
    // After seize() only the thread that says the last words goes on; all others stop here at
    // their next kernel call.
    const Thread* lastHolder = seizedBy.load(std::memory_order_relaxed);
    if (hasProcessor() && (!lastHolder || lastHolder == self)) [[likely]]
        return;
    while (lastHolder)
        pause(); // until the reset
    breakRule(what, " without the processor");
}

bool inInterruptHandler() {
    return inHandler;
}
bool maySwitch() {
    return !inHandler && !interruptsOff;
}

void requireRightToWait() {
    requireProcessor();
    if (inHandler)
        breakRule("Waiting in an interrupt");
    if (interruptsOff)
        breakRule("Waiting with interrupts disabled");
    if (self->inTimerCallback)
        breakRule("Waiting in a timer's callback");
}

void endIfAsked(const Thread& thread) {
    // During unwinding, a second exception that leaves a destructor would terminate the program.
    if (thread.ending && std::uncaught_exceptions() == 0)
        throw ThreadEnd{};
}

Time tickAfter(std::uint32_t ms) {
    // Counts from the start of the current millisecond: at 3.7 ms a wait of 2 ends at 5.0. A wait
    // may thus be shorter by up to one millisecond.
    return (now() / MILLISECOND + ms) * MILLISECOND;
}

void makeReady(Thread& thread) {
    // Asked before the state changes, because giveUpProcessor() counted the thread under the state
    // it still has here.
    if (thread.holdsTime())
        --holdingTime;
    thread.state = ThreadState::Ready;
    ready[thread.priority].append(thread);
    readyPriorities |= 1u << thread.priority;
}

Wait wait(ThreadList* list, ThreadState state, std::int32_t ms, Mutex* mutex) {
    Thread& thread = *self;
    // Asked before the thread leaves its ready list, so that an exception does not leave it half
    // queued.
    endIfAsked(thread);
    unready(thread);
    thread.sliceUsed = 0;
    thread.state = state;
    if (list)
        list->insertByPriority(thread);
    thread.waitsFor = mutex;
    // Only after the thread is in the list, since the owner's priority is worked out from the
    // first waiter. The owner exists: Mutex::enter() waits only for a mutex that has one.
    if (mutex)
        inheritPriority(*mutex->owner());
    // A negative time sets no deadline, and the thread waits until somebody wakes it.
    if (ms >= 0)
        thread.arm(tickAfter(static_cast<std::uint32_t>(ms)));
    ++switchPointCount;
    // Returns once wake() has made the thread ready and it has been chosen; wake() has left the
    // result by then.
    untilChosen(thread);
    endIfAsked(thread);
    return thread.result;
}

void wake(Thread& thread, Wait result) {
    // The time-out must not strike later, when the thread may be waiting for something else.
    thread.disarm();
    if (thread.list)
        thread.list->remove(thread);
    thread.result = result;
    makeReady(thread);
    // After a time-out the owner loses the priority that this waiter lent it. After a handover the
    // owner is the woken thread itself, which inherits from those still waiting.
    if (Mutex* mutex = std::exchange(thread.waitsFor, nullptr); mutex && mutex->owner())
        inheritPriority(*mutex->owner());
}

void wakeAll(ThreadList& list, Wait result) {
    // With nobody waiting no processor is needed, so an unused object can be destroyed without it.
    if (!list.first())
        return;
    while (Thread* thread = list.first())
        wake(*thread, result);
    reschedule();
}

void reschedule() {
    // In a handler or with interrupts off the switch is put off; enableInterrupts() makes up for
    // it.
    if (!maySwitch())
        return;
    Thread& thread = *self;
    ++switchPointCount;
    servePending();
    // A slice is counted only when an equal stands behind the thread in the list.
    if (thread.slice && thread.next)
        useSlice(thread);
    if (choose() != &thread)
        untilChosen(thread);
    endIfAsked(thread);
}

void relinquish() {
    requireProcessor();
    if (!maySwitch())
        return;
    if (self->next) {
        // Going to the end lets each equal run first. Less urgent threads still get no turn.
        self->list->remove(*self);
        ready[self->priority].append(*self);
    }
    reschedule();
}

static void setPriority(Thread& thread, std::uint8_t priority) {
    ThreadList* list = thread.list;
    if (thread.state == ThreadState::Ready) {
        unready(thread);
        thread.priority = priority;
        // At the front it remains the one that choose() finds for this priority; at the end a mere
        // change of priority would cost it its turn.
        if (&thread == running) // keeps its turn
            ready[priority].prepend(thread);
        else
            ready[priority].append(thread);
        readyPriorities |= 1u << priority;
    } else if (list) {
        // Waiting lists are ordered by priority, so the thread has to be put in again at its new
        // place.
        list->remove(thread);
        thread.priority = priority;
        list->insertByPriority(thread);
    } else {
        thread.priority = priority;
    }
}

void inheritPriority(Thread& thread) {
    std::uint8_t priority = thread.basePriority;
    // The first waiter of each mutex is its most urgent one, so the others need no look. With base
    // 20 and first waiters of 12 and 5 the result is 5.
    for (Mutex* mutex = thread.firstHeld; mutex; mutex = mutex->_nextHeld)
        if (Thread* waiting = mutex->_waiting.first(); waiting && waiting->priority < priority)
            priority = waiting->priority;
    // Without a change nothing further along the chain changes either, which also ends the
    // recursion.
    if (priority == thread.priority)
        return;
    setPriority(thread, priority);
    // If the owner itself waits for another mutex, that one's owner must hurry too, or the first
    // waiter would still be held up.
    if (thread.waitsFor && thread.waitsFor->_owner)
        inheritPriority(*thread.waitsFor->_owner);
}

void disableInterrupts() {
    requireProcessor();
    interruptsOff = true;
}

void enableInterrupts() {
    requireProcessor();
    interruptsOff = false;
    reschedule();
}

bool interruptsDisabled() {
    return interruptsOff;
}

std::uint32_t switchPoints() {
    return switchPointCount;
}

ThreadId lastRunningThread() {
    return runningId.load(std::memory_order_relaxed);
}

Time idleTime() {
    return idleTotal;
}

std::uint64_t freeTime() {
    std::lock_guard lock(doors.mutex);
    return doors.free ? doors.timesFree : 0;
}

// --- coming and going ----------------------------------------------------------------------------

namespace {

[[noreturn]] void* idleLoop(void*) {
    self = idleThread;
    settleOnHost(*idleThread);
    awaitProcessor(*idleThread, NEVER);
    for (;;)
        untilChosen(*idleThread); // which it never is
}

} // namespace

void startKernel() {
    static const bool started = [] {
        allCores(); // while the calling thread still has them
        idleThread = new Thread("Idle Task", PRIORITIES - 1);
        // It is marked ready but put in no ready list, so choose() does not return it. It holds
        // the processor only to let time pass when nobody else is ready.
        idleThread->state = ThreadState::Ready;
        registerThread(*idleThread);
        pthread_t host;
        if (pthread_create(&host, nullptr, idleLoop, idleThread) != 0)
            bsp::endForMistake("The host has no thread for the kernel");
        pthread_detach(host);
        // The idle thread is the first holder. The thread that started the kernel has to come in
        // through the doors like any other.
        pass(*idleThread);
        return true;
    }();
    static_cast<void>(started);
}

void begin(Thread& thread) {
    settleOnHost(thread);
    // Another thread passes the processor once this one has been resumed and chosen.
    awaitProcessor(thread, NEVER);
    servePending();
    untilChosen(thread);
    endIfAsked(thread);
}

void enter(Thread& thread) {
    bringToHostCore(thread);
    bool taken = false;
    {
        std::lock_guard lock(doors.mutex);
        if (doors.free) {
            takeFreeProcessor();
            taken = true;
        } else {
            (doors.firstArrival ? doors.lastArrival->nextArrival : doors.firstArrival) = &thread;
            doors.lastArrival = &thread;
            // Makes the holder look at the doors at its next kernel call.
            attention.store(true, std::memory_order_relaxed);
        }
    }
    if (taken) {
        thread.holds = true;
        makeReady(thread);
    } else {
        // The holder makes this thread ready in serveDoors(), and it sleeps until it is chosen.
        awaitProcessor(thread, NEVER);
    }
    servePending();
    untilChosen(thread);
}

void awaitArrival(const Thread& thread) {
    // The caller keeps the processor meanwhile. Each round serves the doors, where the thread
    // turns up and becomes ready, and yields the core so that it can get there.
    for (servePending(); thread.isAway(); servePending())
        sched_yield();
}

static void giveUpProcessor(Thread& thread, ThreadState state) {
    unready(thread);
    thread.state = state;
    thread.sliceUsed = 0;
    // Asked under the new state; makeReady() takes the thread out of the count again.
    if (thread.holdsTime())
        ++holdingTime;
    running = nullptr;
    ++switchPointCount;
    // Switching interrupts off is the leaving thread's affair and would otherwise keep all others
    // from switching.
    interruptsOff = false;
    if (Thread* next = choose()) {
        sendToHostCore(*next);
        return pass(*next);
    }
    if (!clockJumps()) {
        std::lock_guard lock(doors.mutex);
        // Somebody already sleeps until a time no later than the first deadline, so no thread
        // needs waking. Otherwise the idle thread takes over and watches the clock.
        if (doors.watch && doors.watchUntil <= deadlines.first() &&
            !attention.load(std::memory_order_relaxed))
            return freeProcessor(thread);
    }
    pass(*idleThread);
}

void leave(Thread& thread, ThreadState state) {
    // The processor goes first, so the next thread can start before this one's host core is seen
    // to.
    giveUpProcessor(thread, state);
    if (state == ThreadState::File)
        avoidHostCore(thread);
    else if (state != ThreadState::Network) // which wakes it on the core where it is needed
        leaveHostCore(thread);
}

void seize() {
    // Stands in for a host thread that the kernel does not know, so that self is set and kernel
    // calls can be made.
    static Thread lastWords("Reset", 0);
    if (!self)
        self = &lastWords;
    seizedBy.store(self, std::memory_order_relaxed);
    // Claimed without being passed, whoever holds it. Marking this as a handler keeps kernel calls
    // from switching away.
    self->holds = true;
    inHandler = true;
}

} // namespace kernel
