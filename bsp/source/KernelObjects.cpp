// Semaphores, mutexes and event flags.
//
// What a thread waits for is handed to it by the thread that provides it, so nobody can come first
// in between.

#include "Scheduler.h"

namespace kernel {

namespace {

/// `request` says what the thread waits for, to the one that wakes it.
Wait waitUnlessPolling(ThreadList& list, ThreadState state, std::int32_t ms,
                       void* request = nullptr, Mutex* mutex = nullptr) {
    // A poll is still a kernel call: threads that have become due may run first, though the answer
    // is settled already.
    if (ms == 0) {
        reschedule();
        return Wait::TimedOut;
    }
    // The pointer leads to a variable of the waiting function, which stays alive because its
    // thread does not leave wait() before it is woken.
    self->request = request;
    return wait(&list, state, ms, mutex);
}

} // namespace

// --- Semaphore -----------------------------------------------------------------------------------

Semaphore::~Semaphore() {
    wakeAll(_waiting, Wait::Deleted);
}

Wait Semaphore::take(std::int32_t ms) {
    requireRightToWait(ms);
    // A count above zero means that nobody waits, because give() raises it only when the list is
    // empty.
    if (_count > 0) {
        --_count;
        reschedule();
        return Wait::Done;
    }
    return waitUnlessPolling(_waiting, ThreadState::Semaphore, ms);
}

void Semaphore::give() {
    requireProcessor();
    // The unit does not pass through _count. A thread that calls take() before the woken one runs
    // therefore finds zero and queues.
    if (Thread* thread = _waiting.first())
        wake(*thread, Wait::Done);
    else
        ++_count;
    reschedule();
}

// --- Mutex ---------------------------------------------------------------------------------------

Mutex::~Mutex() {
    // The waiters go first, so that release() does not find them in the list and make one of them
    // the owner.
    wakeAll(_waiting, Wait::Deleted);
    if (_owner)
        release();
}

void Mutex::giveTo(Thread& thread) {
    _owner = &thread;
    _depth = 1;
    _nextHeld = thread.firstHeld;
    thread.firstHeld = this;
}

void Mutex::release() {
    Thread& thread = *_owner;
    // Mutexes may be left in any order. After entering A and then B the list is B, A, and
    // releasing A has to step over B.
    Mutex** link = &thread.firstHeld;
    while (*link != this)
        link = &(*link)->_nextHeld;
    *link = _nextHeld;
    _owner = nullptr;
    if (Thread* next = _waiting.first()) {
        // Ownership changes before the wake, because wake() recomputes the priority of the mutex's
        // owner, which must be the new one by then.
        giveTo(*next);
        wake(*next, Wait::Done);
    }
    // The former owner may have run at a waiter's priority. It keeps only what the mutexes it
    // still holds lend it.
    inheritPriority(thread);
}

Wait Mutex::enter(std::int32_t ms) {
    requireRightToWait(ms);
    if (inInterruptHandler()) // which is no thread, and cannot own
        return Wait::TimedOut;
    if (_owner == self) {
        ++_depth;
        return Wait::Done;
    }
    if (_owner)
        return waitUnlessPolling(_waiting, ThreadState::Mutex, ms, nullptr, this);
    giveTo(*self);
    reschedule();
    return Wait::Done;
}

bool Mutex::leave() {
    requireProcessor();
    if (_owner != self)
        return false;
    // After two calls of enter() the first leave() takes the depth from 2 to 1 and keeps the
    // mutex; the second one releases it.
    if (--_depth == 0) {
        release();
        reschedule();
    }
    return true;
}

void releaseMutexes(Thread& thread) {
    // release() unlinks the first mutex whatever its depth, so the list shrinks with each round.
    while (thread.firstHeld)
        thread.firstHeld->release();
}

// --- EventFlags ----------------------------------------------------------------------------------

namespace {

struct FlagsRequest {
    std::uint32_t wanted;
    EventFlags::Until until;
    bool consume;
    std::uint32_t seen;

    bool isMetBy(std::uint32_t flags) const {
        // With wanted 6 and flags 2, Any is met and All is not. With wanted 0, All is met at once
        // and Any never.
        return until == EventFlags::Until::All ? (flags & wanted) == wanted : (flags & wanted) != 0;
    }
};

} // namespace

EventFlags::~EventFlags() {
    wakeAll(_waiting, Wait::Deleted);
}

Wait EventFlags::wait(std::uint32_t wanted, Until until, bool consume, std::uint32_t* seen,
                      std::int32_t ms) {
    requireRightToWait(ms);
    // Until set() writes to it, seen holds the flags at the time of the call; a time-out reports
    // these.
    FlagsRequest request{wanted, until, consume, _flags};
    Wait result = Wait::Done;
    if (request.isMetBy(_flags)) {
        if (consume)
            _flags &= ~wanted;
        reschedule();
    } else {
        result = waitUnlessPolling(_waiting, ThreadState::EventFlag, ms, &request);
    }
    if (seen)
        *seen = request.seen;
    return result;
}

void EventFlags::set(std::uint32_t flags) {
    requireProcessor();
    _flags |= flags;
    std::uint32_t consumed = 0; // only afterwards: one flag wakes all who want it
    for (Thread *thread = _waiting.first(), *next; thread; thread = next) {
        // Read before wake(), which moves the thread to a ready list and so changes its links.
        next = thread->next;
        auto& request = *static_cast<FlagsRequest*>(thread->request);
        if (!request.isMetBy(_flags))
            continue;
        request.seen = _flags;
        if (request.consume)
            consumed |= request.wanted;
        wake(*thread, Wait::Done);
    }
    // If two threads wait for flag 1 and one consumes it, set(1) wakes both, both see 1, and only
    // then is it cleared.
    _flags &= ~consumed;
    reschedule();
}

} // namespace kernel
