// Who has the processor, and who gets it next.
//
// The processor is a right that exactly one host thread holds; everything in here except the doors
// belongs to its holder and needs no lock. It passes from host thread to host thread directly: the
// giver sets the taker's `grant`, a futex, and then waits on its own. When no firmware thread is
// ready, the processor lies free and one host thread, the watch, waits for the next deadline; it is
// the thread that blocked last, or the idle thread when that one left the kernel.
#pragma once

#include <bsp/Kernel.h>
#include <bsp/Processor.h>
#include <bsp/Threads.h>

#include <atomic>
#include <csetjmp>
#include <cstddef>
#include <sys/types.h>

namespace kernel {

using bsp::ThreadState;

struct Thread : Deadline { // the deadline is the time-out of its wait
    Thread(const char* threadName, unsigned threadPriority);

    bool isAway() const {
        return state == ThreadState::Io || state == ThreadState::File ||
               state == ThreadState::Network;
    }
    /// It comes back soon by itself, so jumping time stands still for it.
    bool holdsTime() const { return state == ThreadState::Io || state == ThreadState::File; }
    bool isWaiting() const { return state != ThreadState::Ready && !isAway(); }

    char name[32];
    ThreadId id = 0;

    // How the processor comes and goes. `holds` is only touched by the thread itself.
    std::atomic<std::uint32_t> grant{0};
    bool holds = false;
    Thread* nextArrival = nullptr;
    pid_t hostId = 0;  ///< of a thread that the kernel created
    int hostCore = -1; ///< the only one it runs on, negative for several

    // How it competes.
    ThreadState state = ThreadState::Suspended;
    std::uint8_t priority;     ///< with what it inherits
    std::uint8_t basePriority; ///< without
    bool preemptable = true;
    bool ending = false;
    bool inTimerCallback = false;
    Thread* next = nullptr;
    Thread* previous = nullptr;
    /// The ready threads of its priority, or those that wait for the same object.
    ThreadList* list = nullptr;
    Time slice = 0; ///< 0: none
    Time sliceUsed = 0;
    Time runsSince = 0;
    std::uint32_t runs = 0;

    // What it waits for and holds.
    Wait result = Wait::Done;
    void* request = nullptr;   ///< as the object defines it
    Mutex* waitsFor = nullptr; ///< whose owner inherits its priority
    Mutex* firstHeld = nullptr;

    // A thread that the kernel created.
    ThreadSettings settings{};
    std::jmp_buf* base = nullptr; ///< its first frame
    const std::byte* hostStack = nullptr;
    std::size_t hostStackSize = 0;
};

/// The firmware thread that the calling host thread is, if any.
extern constinit thread_local Thread* self;

bool hasProcessor();
/// Ends the program when the caller does not have the processor.
void requireProcessor(const char* what = "A kernel call");
bool inInterruptHandler();
bool maySwitch(); ///< neither in an interrupt handler nor with interrupts disabled
/// Ends the program when the caller must not wait: without the processor, in an interrupt handler,
/// with interrupts disabled, in a timer's callback.
void requireRightToWait();
/// The same for a call with a time-out, which may be one that does not wait.
inline void requireRightToWait(std::int32_t ms) {
    ms == 0 ? requireProcessor() : requireRightToWait();
}
/// Ends the program with the rule that the calling thread has broken.
[[noreturn]] void breakRule(const char* what, const char* where = "");

// --- ready and waiting ---------------------------------------------------------------------------

/// The end of a wait of `ms` milliseconds: the tick that many ticks from now.
Time tickAfter(std::uint32_t ms);

void makeReady(Thread& thread);
/// Takes the calling thread off the processor until it is woken or `ms` have passed. It waits in
/// `list`, if any; the owner of `mutex`, if any, inherits its priority.
Wait wait(ThreadList* list, ThreadState state, std::int32_t ms, Mutex* mutex = nullptr);
void wake(Thread& thread, Wait result);
void wakeAll(ThreadList& list, Wait result);
/// The end of every kernel call: serves what is pending and lets a more urgent thread run first.
void reschedule();

/// Brings what a thread inherits up to date, and along the chain of owners it waits for.
void inheritPriority(Thread& thread);
/// Lets go of what an ending thread still holds.
void releaseMutexes(Thread& thread);

// --- coming and going ----------------------------------------------------------------------------

/// Makes the idle thread, with which the processor exists.
void startKernel();
/// The first step of a thread that the kernel created: waits until it is resumed and chosen.
void begin(Thread& thread);
/// Waits until the calling thread, which is outside, has the processor.
void enter(Thread& thread);
/// Returns when a thread that is on its way back is ready; no other thread runs meanwhile.
void awaitArrival(const Thread& thread);
/// Gives the calling thread's processor away; it goes on outside.
void leave(Thread& thread, ThreadState state);

/// See processor::SwitchMark.
std::uint32_t switchPoints();

/// The number of the time for which the processor is free; 0 while a thread has it. A host thread
/// that gets the same number before and after it reads firmware state has read that of one moment.
std::uint64_t freeTime();

/// See processor::seize.
void seize();

/// Thrown by kernel calls of a thread that is being ended, so that its objects are destroyed.
struct ThreadEnd {};

/// Ends the calling thread if it is to end. Not while its objects are being destroyed, which may
/// use the kernel as always.
void endIfAsked(const Thread& thread);

/// Gives a thread its number; false when there are too many.
bool registerThread(Thread& thread);
void unregisterThread(Thread& thread);

} // namespace kernel
