// The one processor of the module.
//
// Every firmware thread is a host thread, but only one of them runs at a time: the ready one of the
// highest priority (0 is the highest, 31 the lowest). The processor changes hands inside kernel
// calls only: when the running thread blocks, when it wakes a thread of higher priority, when its
// time slice is over and an equal one is ready, and when an interrupt is pending. Code between two
// kernel calls is therefore never interleaved with other firmware code.
//
// Host threads that are not firmware (hardware models, timers, helper threads of libraries) run
// beside the processor. They touch firmware state only through the doors below.
#pragma once

#include <cstdint>

namespace processor {

/// True while an interrupt handler runs, which is a deadline's action (see Kernel.h).
bool inInterrupt();

/// Ends the program when the calling thread does not have the processor, and names `what` it tried.
/// For the entries to data that has no lock.
void require(const char* what);

/// Ends the program with the rule that the calling thread has broken, and names the thread.
[[noreturn]] void breakRule(const char* what);

/// A place in a thread's way, from which on no other thread may have run.
class SwitchMark {
public:
    void set();
    /// Ends the program when there was a kernel call since, in which another thread could have run.
    /// `where` completes "A kernel call".
    void requireNoneSince(const char* where) const;

private:
    std::uint32_t _switchPoints = 0;
};

/// A scope that relies on making no such call.
class Undivided {
public:
    explicit Undivided(const char* where) : _where(where) { _mark.set(); }
    ~Undivided() { _mark.requireNoneSince(_where); }

private:
    SwitchMark _mark;
    const char* _where;
};

/// A preemption point for long computations: runs pending interrupts and lets a thread of higher
/// priority, or an equal one once the time slice is over, have the processor. Costs a few
/// nanoseconds when nothing waits.
void poll();

/// For the last words before a reset, from whatever host thread sees the end coming: the caller has
/// the processor like an interrupt handler, at once, and no other thread gets it any more. The one
/// that had it stops at its next kernel call, so touch no more than the words need.
void seize();

/// Gives the processor away while the calling firmware thread blocks on the outside (a socket, a
/// serial line, a file flush) and takes it back by priority at the end of the scope, which keeps
/// errno. Between the two the thread must not touch firmware state. It counts as a wait (see
/// Kernel.h), and does nothing in a thread without the processor.
///
/// Start a library's host threads in such a scope, on I/O: it leaves them the choice of their core,
/// while the firmware's threads share one. A long computation belongs in one on a file, which keeps
/// it off that core.
///
/// Jumping time stands still for threads that are away on I/O or a file, or on a computation, which
/// all end by themselves, but not for those that wait for the network.
class Away {
public:
    /// What the console shows for the thread meanwhile.
    enum class On { Io, File, Network };

    explicit Away(On on = On::Network);
    ~Away() noexcept(false); ///< a thread that was ended meanwhile unwinds from here
    Away(const Away&) = delete;
    Away& operator=(const Away&) = delete;

private:
    bool _left;
};

/// Makes the calling host thread a firmware thread for the life of the object: the way in for the
/// threads of a library (a web server's, an agent's) and for a test's main thread. Waits for the
/// processor by priority; nests. A firmware thread that is away gets its own processor back, so a
/// library's callbacks can use a Visitor whatever thread they run in.
class Visitor {
public:
    Visitor(const char* name, unsigned priority);
    ~Visitor();
    Visitor(const Visitor&) = delete;
    Visitor& operator=(const Visitor&) = delete;

private:
    enum class Was : std::uint8_t { Inside, Away, Outside };
    Was _was;
    std::uint8_t _awayOn = 0;
};

} // namespace processor
