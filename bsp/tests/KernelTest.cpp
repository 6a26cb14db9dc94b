// Who runs when: in jumping time, so every run is the same.

#include "Threads.h"
#include <bsp/Clock.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>
#include <bsp/Threads.h>

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <vector>

using namespace kernel;

namespace {

/// What the threads of a test did, in order.
std::string steps;

std::int64_t ms() {
    return now() / MILLISECOND;
}

// The framework builds a new fixture for each test, so clearing `steps` in the constructor keeps
// the letters of one test out of the next.
class KernelTest : public testing::Test {
protected:
    KernelTest() { steps.clear(); }
};

// --- priorities ----------------------------------------------------------------------------------

TEST_F(KernelTest, WokenThreadRunsBeforeItsWakerOnlyWhenMoreUrgent) {
    Semaphore wake(0);
    // A copy of the letter goes into each thread, because the loop variable is gone before the
    // thread reads it.
    for (auto [priority, name] : {std::pair{higher, 'h'}, {testPriority, 'e'}, {lower, 'l'}})
        spawn(priority, [&wake, name = name] {
            wake.take(FOREVER);
            steps += name;
        });
    kernel::sleep(1); // all wait now
    steps += '1';
    // This goes to h, the most urgent waiter, which runs inside the call and so comes before '2'.
    // The next two make e and l ready, but neither is more urgent than the test, so '3' is written
    // first and both letters follow in the sleep.
    wake.give();
    steps += '2';
    wake.give();
    wake.give();
    steps += '3';
    kernel::sleep(1);
    EXPECT_EQ(steps, "1h23el");
}

// An equal thread does not displace the running one, so 't' comes first although a, b and c are
// ready. Each `relinquish` then puts its caller behind its equals, which gives abc twice and not
// aabbcc.
TEST_F(KernelTest, EqualThreadsRunInTheOrderInWhichTheyBecameReady) {
    for (const char name : {'a', 'b', 'c'})
        spawn(testPriority, [name] {
            for (int i = 0; i < 2; ++i) {
                steps += name;
                relinquish();
            }
        });
    steps += 't';
    kernel::sleep(1);
    EXPECT_EQ(steps, "tabcabc");
}

TEST_F(KernelTest, TimeSliceEndsAThreadsTurnAmongEqualsOnly) {
    const auto work = [](char name) {
        return [name] {
            for (int i = 0; i < 1000; ++i) {
                // A letter is added only when another thread wrote the last one, so `steps` counts
                // turns and not iterations.
                if (steps.empty() || steps.back() != name)
                    steps += name;
                processor::poll();
            }
        };
    };
    spawn(lower, work('a'), {.timeSliceMs = 2});
    spawn(lower, work('b'), {.timeSliceMs = 2});
    // A larger number is less urgent: l gets no turn among the slices of a and b and appears once,
    // after both have ended.
    spawn(lower + 1, work('l'));
    kernel::sleep(1);
    EXPECT_EQ(steps, "abababababl");

    steps.clear();
    spawn(lower, work('a'));
    spawn(lower, work('b'));
    kernel::sleep(1);
    EXPECT_EQ(steps, "ab") << "without a slice each runs to its end";
}

TEST_F(KernelTest, NotPreemptableThreadRunsUntilItWaits) {
    Semaphore wake(0);
    spawn(higher, [&] {
        wake.take(FOREVER);
        steps += 'h';
    });
    spawn(lower,
          [&] {
              // The semaphore makes h ready, and h is more urgent, yet 'l' is still written first.
              // Only the sleep in the next step gives up the processor, so h comes between 'l' and
              // 'L'.
              wake.give();
              steps += 'l';
              kernel::sleep(1);
              steps += 'L';
          },
          {.preemptable = false});
    kernel::sleep(5);
    EXPECT_EQ(steps, "lhL");
}

TEST_F(KernelTest, DisabledInterruptsHoldBackThreadsAndHandlers) {
    Semaphore wake(0);
    spawn(higher, [&] {
        wake.take(FOREVER);
        steps += 'h';
    });
    disableInterrupts();
    // Disabling does not nest: after two calls a single enable lets everything through.
    disableInterrupts();
    wake.give();
    Deadline interrupt([](Deadline&) { steps += 'i'; });
    interrupt.arm(now());
    processor::poll();
    steps += 't';
    // What was held back runs inside this call, the due handler before the woken thread: 'i', then
    // 'h'.
    enableInterrupts(); // one is enough
    EXPECT_EQ(steps, "tih");
}

// Counted from the spawn, the owner sleeps from 0 to 100. The test tries at 1, gives up at 51 and
// sleeps until 100, the same moment. It goes on first only because the owner has lost the urgency
// it had while the test waited; otherwise 'o' could already be there.
TEST_F(KernelTest, WaitForALockEndsAtItsTimeOutAndWithItWhatTheOwnerInherited) {
    Mutex mutex;
    const ThreadId owner = spawn(lower, [&] {
        mutex.enter();
        kernel::sleep(100);
        steps += 'o';
    });
    kernel::sleep(1);
    EXPECT_EQ(mutex.enter(0), Wait::TimedOut);
    EXPECT_EQ(mutex.enter(50), Wait::TimedOut);
    kernel::sleep(49); // both are due
    EXPECT_EQ(steps, "");
    // The owner ends while it still holds the lock, and ending it has to free the lock for the
    // next `enter`.
    endThread(owner);
    EXPECT_EQ(mutex.enter(50), Wait::Done);
}

// --- inheritance ---------------------------------------------------------------------------------

TEST_F(KernelTest, OwnerOfALockRunsAsUrgentlyAsItsWaitersAlsoThroughAChain) {
    Mutex first, second;
    Semaphore go(0);
    spawn(24, [&] { // owns what all wait for
        first.enter();
        go.take(FOREVER);
        steps += '1';
        first.leave();
        steps += '6';
    });
    kernel::sleep(1);
    spawn(20, [&] {
        second.enter();
        first.enter();
        steps += '2';
        first.leave();
        second.leave();
        steps += '5';
    });
    kernel::sleep(1);
    // This thread blocks on `second`, whose owner blocks on `first`, so the urgency 12 passes
    // through the thread of 20 to the one of 24. Without the second link the thread of 18 would
    // run ahead of the one of 24.
    spawn(12, [&] {
        second.enter();
        steps += '3';
        second.leave();
    });
    spawn(18, [] { steps += '4'; }); // would hold up both owners
    // Each owner drops back when it leaves its lock: '1', '2' and '3' are written at urgency 12,
    // before this call returns. What remains runs in the sleep at the threads' own priorities: 18
    // writes '4', 20 writes '5' and 24 writes '6'.
    go.give();                       // the first owner now runs ahead of this thread
    EXPECT_EQ(steps, "123");
    kernel::sleep(1);
    EXPECT_EQ(steps, "123456");
}

TEST_F(KernelTest, MutexBelongsToItsOwnerUntilItHasLeftAsOftenAsItEntered) {
    Mutex mutex;
    EXPECT_FALSE(mutex.leave());
    mutex.enter();
    mutex.enter();
    // It runs at once, is refused the `leave` because it is not the owner, and then blocks until
    // the second `leave` of the test.
    spawn(higher, [&] {
        EXPECT_FALSE(mutex.leave());
        mutex.enter();
        steps += 'h';
    });
    EXPECT_TRUE(mutex.leave());
    EXPECT_EQ(steps, "");
    EXPECT_TRUE(mutex.leave());
    EXPECT_EQ(steps, "h");
    EXPECT_EQ(mutex.owner(), nullptr) << "an ended thread holds nothing";
}

// --- waiting -------------------------------------------------------------------------------------

TEST_F(KernelTest, EveryWaitEndsAtItsTimeOut) {
    Semaphore semaphore(0);
    EventFlags flags;
    std::uint32_t seen = 0;
    // Flag 2 is not in the mask 1 that is waited for, so the wait cannot be met. It asks to
    // consume, and must still leave this flag alone when it times out.
    flags.set(2);
    std::function<Wait(std::int32_t)> waits[] = {
        [&](std::int32_t time) { return semaphore.take(time); },
        [&](std::int32_t time) { return flags.wait(1, EventFlags::Until::Any, true, &seen, time); },
    };
    for (auto& wait : waits) {
        const std::int64_t start = ms();
        EXPECT_EQ(wait(0), Wait::TimedOut);
        EXPECT_EQ(ms(), start);
        EXPECT_EQ(wait(250), Wait::TimedOut);
        EXPECT_EQ(ms(), start + 250);
    }
    // Nothing of them is left behind.
    semaphore.give();
    // A waiter left in the queue would have taken this one, and the count would be 0.
    EXPECT_EQ(semaphore.count(), 1u);
    EXPECT_EQ(flags.flags(), 2u);
}

TEST_F(KernelTest, WaitingThreadsAreServedByPriorityAndThenInOrder) {
    Semaphore semaphore(0);
    for (auto [priority, name] : {std::pair{20u, 'c'}, {18u, 'a'}, {20u, 'd'}, {18u, 'b'}})
        spawn(priority, [&semaphore, name = name] {
            semaphore.take(FOREVER);
            steps += name;
        });
    kernel::sleep(1);
    for (int i = 0; i < 4; ++i) {
        // The sleep after each one lets the woken thread write its letter before the next is
        // served. With all four given at once, the letters would show who runs first and not who
        // was served first.
        semaphore.give();
        kernel::sleep(1);
    }
    EXPECT_EQ(steps, "abcd");
}

TEST_F(KernelTest, EventFlagsWakeEveryThreadWhoseWishIsMet) {
    EventFlags flags;
    std::uint32_t seen = 0;
    const auto waitFor = [&](char name, std::uint32_t wanted, EventFlags::Until until,
                             bool consume) {
        spawn(higher, [&, name, wanted, until, consume] {
            flags.wait(wanted, until, consume, &seen, FOREVER);
            steps += name;
        });
    };
    waitFor('a', 3, EventFlags::Until::Any, true);
    waitFor('b', 1, EventFlags::Until::All, true);
    waitFor('c', 3, EventFlags::Until::All, false);
    // Both a and b are judged by the flags as they were set, so b is woken although a consumes the
    // same flag. For c, which needs 1 and 2 together, this is not enough.
    flags.set(1);
    EXPECT_EQ(steps, "ab");
    EXPECT_EQ(seen, 1u);
    EXPECT_EQ(flags.flags(), 0u);
    flags.set(1);
    // 6 brings flags 2 and 4 to the 1 that is still set: 7 contains the 3 that c wants.
    flags.set(6);
    EXPECT_EQ(steps, "abc");
    EXPECT_EQ(seen, 7u);
    EXPECT_EQ(flags.flags(), 7u) << "not consumed";
}

TEST_F(KernelTest, ThreadsThatWaitForADeletedObjectAreToldSo) {
    auto semaphore = std::make_unique<Semaphore>(0);
    auto mutex = std::make_unique<Mutex>();
    auto flags = std::make_unique<EventFlags>();
    mutex->enter();
    std::vector<Wait> results;
    spawn(higher, [&] { results.push_back(semaphore->take(FOREVER)); });
    spawn(higher, [&] { results.push_back(mutex->enter()); });
    spawn(higher,
          [&] { results.push_back(flags->wait(1, EventFlags::Until::All, false, nullptr, 5000)); });
    // Each waiter is more urgent than the test and stores its result while the object is being
    // deleted. The flags' waiter also has a time-out, which must not be what it reports.
    semaphore.reset();
    mutex.reset();
    flags.reset();
    EXPECT_EQ(results, std::vector<Wait>(3, Wait::Deleted));
}

// --- time ----------------------------------------------------------------------------------------

TEST_F(KernelTest, PeriodicWorkDoesNotDriftInHours) {
    constexpr std::int64_t hours = 5 * 3600 * 1000;
    std::int64_t sleeps = 0, calls = 0, start = ms();
    Timer timer([](std::uintptr_t count) { ++*reinterpret_cast<std::int64_t*>(count); },
                reinterpret_cast<std::uintptr_t>(&calls));
    timer.start(30, 30);
    // Its 180,000th sleep ends at the very moment at which the test wakes. Being more urgent, it
    // counts that one before the test compares.
    const ThreadId sleeper = spawn(higher, [&] {
        for (;; ++sleeps)
            kernel::sleep(100);
    });
    kernel::sleep(hours);
    EXPECT_EQ(ms() - start, hours);
    EXPECT_EQ(sleeps, hours / 100);
    EXPECT_EQ(calls, hours / 30);
    // The thread loops for ever and counts in a local variable of this test, so it must not
    // outlive it.
    endThread(sleeper);
}

TEST_F(KernelTest, TimersCallWhenTheyAreDueAndNotWhenStopped) {
    // Static, because the callback captures nothing and receives only a number.
    static std::int64_t start;
    start = ms();
    const auto log = [](std::uintptr_t name) {
        steps += static_cast<char>(name) + std::to_string(ms() - start) + ' ';
    };
    Timer once(log, 'o'), periodic(log, 'p'), stopped(log, 's'), restarted(log, 'r');
    once.start(7, 0);
    periodic.start(5, 10);
    stopped.start(20, 20);
    restarted.start(1, 1);
    // A second start replaces the first: nothing is called at 1, only at 30.
    restarted.start(30, 0);
    // The test wakes at 19, one before `stopped` is due, and then at 31, after the third periodic
    // call at 25 and before the one at 35.
    kernel::sleep(19);
    stopped.stop();
    kernel::sleep(12);
    periodic.stop();
    kernel::sleep(100);
    EXPECT_EQ(steps, "p5 o7 p15 p25 r30 ");
}

TEST_F(KernelTest, TimerMakesUpForCallsThatCameTooLateAndMayEndInItsOwnCall) {
    static std::unique_ptr<Timer> timer;
    static int calls;
    calls = 0;
    timer = std::make_unique<Timer>(
        [](std::uintptr_t) {
            if (++calls == 1)
                for (const std::int64_t end = ms() + 35; ms() < end;) {
                } // the next three are due before this one has ended
            if (calls == 5)
                timer.reset();
        },
        0);
    timer->start(10, 10);
    // The first call lasts from 10 to 45, and those due at 20, 30 and 40 are made up for right
    // after it. At 46 that makes four; the fifth comes at 50 and destroys the timer from within.
    kernel::sleep(46);
    EXPECT_EQ(calls, 4);
    kernel::sleep(1000);
    EXPECT_EQ(calls, 5);
}

TEST_F(KernelTest, ThreadThatWaitsForTheClockWithoutSleepingSeesItPass) {
    const std::int64_t end = ms() + 20;
    // Nobody waits here, so time cannot jump to a deadline: reading the clock has to move it, and
    // in steps small enough not to pass over `end`.
    while (ms() < end) {
    }
    EXPECT_EQ(ms(), end);
}

// --- ending threads ------------------------------------------------------------------------------

struct Trace {
    char name;
    ~Trace() { steps += name; }
};

TEST_F(KernelTest, EndedThreadDestroysItsObjectsAndFreesItsLocks) {
    Mutex mutex;
    Semaphore semaphore(0);
    const ThreadId waiting = spawn(lower, [&] {
        Trace trace{'w'};
        mutex.enter();
        semaphore.take(FOREVER);
        steps += '!';
    });
    const ThreadId itself = spawn(higher, [] {
        Trace trace{'i'};
        endThread(currentThread());
        steps += '!';
    });
    EXPECT_EQ(steps, "i");
    kernel::sleep(1);
    // The thread is less urgent than the test, yet its objects are destroyed and its lock is freed
    // before this returns.
    EXPECT_TRUE(endThread(waiting));
    EXPECT_EQ(steps, "iw") << "before endThread returned";
    EXPECT_EQ(mutex.owner(), nullptr);
    semaphore.give();
    EXPECT_EQ(semaphore.count(), 1u);
    EXPECT_FALSE(endThread(waiting));
    EXPECT_FALSE(endThread(itself));
    EXPECT_FALSE(resumeThread(waiting));
}

TEST_F(KernelTest, ThreadEndsInEveryState) {
    // Never started.
    static int ended;
    ended = 0;
    const ThreadId suspended = createThread({.name = "Suspended",
                                             .priority = lower,
                                             .entry = [](std::uintptr_t) { steps += '!'; },
                                             .ended = [](std::uintptr_t) { ++ended; }});
    // The entry never runs, but the `ended` function is still called, once.
    endThread(suspended);
    EXPECT_EQ(ended, 1);

    // Waiting where it cannot unwind: the objects of its other functions stay as they are.
    struct WaitsInDestructor {
        // A destructor is `noexcept` by default, so an exception that left it would end the
        // program.
        ~WaitsInDestructor() {
            kernel::sleep(1000);
            steps += '!';
        }
    };
    endThread(spawn(higher, [] { WaitsInDestructor object; }));

    // Ready but not running: at its next kernel call.
    const ThreadId ready = spawn(lower, [] {
        Trace trace{'r'};
        kernel::sleep(1);
        steps += '!';
    });
    endThread(ready);
    EXPECT_EQ(steps, "");

    // Outside: when it comes back.
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    const ThreadId outside = spawn(higher, [&] {
        Trace trace{'o'};
        {
            processor::Away away(processor::Away::On::File);
            char byte;
            EXPECT_EQ(read(pipes[0], &byte, 1), 1);
        }
        steps += '!';
    });
    // This returns while the thread is still in `read`. The byte lets the read finish normally,
    // and the thread ends on its way back to the processor, before the '!'.
    endThread(outside);
    EXPECT_EQ(write(pipes[1], "x", 1), 1);
    kernel::sleep(1); // jumping time waits for threads away on a file
    EXPECT_EQ(steps, "o");
}

// --- views ---------------------------------------------------------------------------------------

TEST_F(KernelTest, ThreadsAreListedAsTheyAre) {
    Mutex mutex;
    mutex.enter();
    spawn(lower, [] { kernel::sleep(1000); });
    ThreadId blocked =
        spawn(higher, [&] { mutex.enter(); }, {.stackSize = 5000, .timeSliceMs = 10});
    kernel::sleep(1);
    bsp::ThreadInfo threads[20];
    const std::size_t count = bsp::listThreads(threads);
    // The count covers all threads, even those that found no room, as the call with an empty span
    // at the end shows. A larger one would put `end` outside the array.
    ASSERT_LE(count, std::size(threads));
    auto* end = threads + count;
    auto* listed = std::find_if(threads, end, [&](auto& info) { return info.number == blocked; });
    ASSERT_NE(listed, end);
    EXPECT_STREQ(listed->name, "Spawned");
    EXPECT_EQ(listed->state, bsp::ThreadState::Mutex);
    EXPECT_EQ(listed->priority, higher);
    EXPECT_EQ(listed->timeSlice, 10u);
    EXPECT_EQ(listed->stackSize, 5000u);
    EXPECT_EQ(listed->runs, 1u);
    EXPECT_GT(listed->hostStackUsed, 0u);
    EXPECT_LT(listed->hostStackUsed, listed->hostStackSize);
    auto* test = std::find_if(threads, end, [](auto& i) { return std::string(i.name) == "Test"; });
    ASSERT_NE(test, end);
    EXPECT_EQ(test->state, bsp::ThreadState::Ready);
    EXPECT_EQ(test->priority, higher) << "inherited from the blocked thread";
    EXPECT_EQ(bsp::listThreads({}), count);
}

} // namespace
