// The kernel's objects: what threads wait on and wake each other with.
//
// The RTOS_ calls and the HSE OS layer are made of them. Only code that has the processor may call
// them (see Processor.h); a call from any other host thread ends the program with a message,
// because it would corrupt the kernel silently.
//
// Waiting threads are served by priority, equal ones in the order of their arrival. Time-outs are
// in milliseconds and end at a tick, so a loop that sleeps n ms runs every n ms exactly.
//
// A call that could wait, whether or not it has to, ends the program when it is made in an
// interrupt handler, in a timer's callback or with interrupts disabled. A time-out of 0 is allowed
// there.
#pragma once

#include <cstdint>

namespace kernel {

struct Thread;
class Mutex;

/// Nanoseconds since power on.
using Time = std::int64_t;
inline constexpr Time MILLISECOND = 1'000'000;
inline constexpr Time NEVER = INT64_MAX;

inline constexpr std::int32_t FOREVER = -1;

enum class Wait : std::uint8_t {
    Done,
    TimedOut,
    Deleted, ///< the object went away
};

/// Threads in a row, linked through themselves; a thread is in one list at a time.
class ThreadList {
public:
    constexpr ThreadList() = default;
    ThreadList(const ThreadList&) = delete;
    ThreadList& operator=(const ThreadList&) = delete;

    Thread* first() const { return _first; }
    void prepend(Thread& thread);
    void append(Thread& thread);
    void insertByPriority(Thread& thread); ///< behind its equals
    void remove(Thread& thread);

private:
    Thread* _first = nullptr;
    Thread* _last = nullptr;
};

// --- threads -------------------------------------------------------------------------------------

/// Names a thread for as long as the program runs: the number of an ended thread is no other's.
using ThreadId = std::uint32_t;

struct ThreadSettings {
    const char* name;
    unsigned priority;                      ///< 0 is the highest, 31 the lowest
    void (*entry)(std::uintptr_t argument); ///< the thread ends when it returns
    std::uintptr_t argument = 0;
    std::uint32_t stackSize = 0;   ///< as the module accounts it; the host's stack is larger
    std::uint32_t timeSliceMs = 0; ///< 0: runs until it waits or a higher thread is ready
    bool preemptable = true;       ///< false: no other thread runs until this one waits
    void (*ended)(std::uintptr_t argument) = nullptr; ///< the thread's last act, however it ends
};

/// Creates a suspended thread; 0 when the host has no thread left.
ThreadId createThread(const ThreadSettings& settings);
/// Starts a suspended thread; false when there is none of that number or it was not suspended.
bool resumeThread(ThreadId id);
/// Ends a thread: the calling one at once, one that waits, for a socket too, before the call
/// returns, any other at its next kernel call. The thread's objects are destroyed and its mutexes
/// released. A host thread that visits the processor cannot be ended.
bool endThread(ThreadId id);
ThreadId currentThread(); ///< 0 in an interrupt and without the processor
/// The thread that got the processor last. Callable from every host thread.
ThreadId lastRunningThread();

void sleep(std::uint32_t ms);
/// Lets ready threads of the same priority run first.
void relinquish();

/// How the calling thread competes for the processor.
struct Urgency {
    std::uint8_t priority;
    bool preemptable;
};
Urgency urgency();
void setUrgency(Urgency urgency);

/// Keeps interrupts from being served and with them threads from switching; does not nest.
void disableInterrupts();
void enableInterrupts();
bool interruptsDisabled();

// --- objects -------------------------------------------------------------------------------------

class Semaphore {
public:
    constexpr explicit Semaphore(std::uint32_t count) : _count(count) {}
    ~Semaphore(); ///< waiting threads answer Deleted, as with every object
    Wait take(std::int32_t ms);
    void give();
    std::uint32_t count() const { return _count; }

private:
    std::uint32_t _count;
    ThreadList _waiting;
};

/// A lock that its owner may enter again. The owner runs at least as urgently as every thread that
/// waits for it, also through a chain of locks.
class Mutex {
public:
    Mutex() = default;
    ~Mutex();
    Wait enter(std::int32_t ms = FOREVER);
    bool leave(); ///< false when the caller does not own it
    Thread* owner() const { return _owner; }

private:
    friend void inheritPriority(Thread& thread);
    friend void releaseMutexes(Thread& thread);
    void giveTo(Thread& thread);
    void release();

    Thread* _owner = nullptr;
    std::uint32_t _depth = 0;
    Mutex* _nextHeld = nullptr; ///< by the same owner
    ThreadList _waiting;
};

class EventFlags {
public:
    enum class Until { Any, All };

    EventFlags() = default;
    ~EventFlags();
    /// Waits until any or all of the wanted flags are set. `seen` gets all that were set then.
    Wait wait(std::uint32_t wanted, Until until, bool consume, std::uint32_t* seen,
              std::int32_t ms);
    void set(std::uint32_t flags);
    void clear(std::uint32_t flags) { _flags &= ~flags; }
    std::uint32_t flags() const { return _flags; }

private:
    std::uint32_t _flags = 0;
    ThreadList _waiting;
};

// --- time ----------------------------------------------------------------------------------------

Time now();
/// The share of it in which no thread wanted the processor.
Time idleTime();

/// Something to do at a time, as an interrupt: it runs on the processor ahead of every thread, at
/// once when the processor is idle, otherwise at the running thread's next kernel call, and never
/// while interrupts are disabled. It must not wait.
struct Deadline {
    using Expire = void (*)(Deadline& deadline);

    explicit Deadline(Expire action) : expire(action) {}
    ~Deadline() { disarm(); }
    Deadline(const Deadline&) = delete;
    Deadline& operator=(const Deadline&) = delete;

    void arm(Time time); ///< again: replaces the time
    void disarm();
    bool armed() const { return place >= 0; }

    Expire expire; ///< finds the deadline disarmed
    Time when = NEVER;
    std::uint64_t order = 0; ///< among equal times, the one armed first
    std::int32_t place = -1;
};

/// Calls back from the timer thread, which runs above every application thread; a callback must not
/// wait. Periods are counted from the first call on and none is skipped.
class Timer : Deadline {
public:
    using Callback = void (*)(std::uintptr_t argument);

    Timer(Callback callback, std::uintptr_t argument);
    ~Timer();
    /// The first call after `initialMs`, at least 1, then one every `periodMs`; 0: only the first.
    void start(std::uint32_t initialMs, std::uint32_t periodMs);
    void stop();

private:
    friend class TimerThread;

    Callback _callback;
    std::uintptr_t _argument;
    Time _period = 0;
    std::uint32_t _callsDue = 0;
    Timer* _nextDue = nullptr;
};

} // namespace kernel
