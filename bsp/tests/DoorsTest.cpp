// How host threads outside the processor meet the firmware, in real time and with real host
// threads.

#include "Scheduler.h"
#include "Threads.h"
#include <bsp/Clock.h>
#include <bsp/Processor.h>
#include <bsp/Reset.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <gtest/gtest.h>
#include <list>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace kernel;
using namespace std::chrono_literals;
using processor::Away;
using processor::Visitor;

namespace {

/// Lets other threads have the processor for a while of the host's time.
void stayAway(std::chrono::milliseconds time) {
    Away away;
    std::this_thread::sleep_for(time);
}

bool isAsleep(pid_t thread) {
    std::string status;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), status);
    return status.find(") S ") != std::string::npos;
}

TEST(Doors, InterruptRunsAtOnceWhenIdleAndOtherwiseAtTheNextKernelCall) {
    static std::atomic<int> handled;
    static bool insideHandler;
    handled = 0;
    Deadline interrupt([](Deadline&) {
        insideHandler = processor::inInterrupt();
        ++handled;
    });
    interrupt.arm(now());
    std::this_thread::sleep_for(5ms); // with the processor, and without a kernel call
    EXPECT_EQ(handled, 0);
    processor::poll();
    EXPECT_EQ(handled, 1);
    EXPECT_TRUE(insideHandler);
    EXPECT_FALSE(processor::inInterrupt());

    interrupt.arm(now() + 5 * MILLISECOND);
    Away away;
    while (handled != 2) // nobody but the handler itself needs the processor
        std::this_thread::yield();
}

/// Leaves the idle thread behind as the watch: it sleeps until what is the first deadline now,
/// while the caller has the processor again.
void leaveWatch() {
    Away away;
    while (freeTime() == 0)
        std::this_thread::yield();
}

/// Whether it happens while the caller is away. Only what never happens takes the time to the end.
bool happensMeanwhile(const std::atomic<bool>& event) {
    Away away;
    for (int i = 0; i < 2000 && !event; ++i)
        std::this_thread::sleep_for(5ms);
    return event;
}

TEST(Doors, LeavingThreadLetsInWhoWaitsThoughAWatchSleeps) {
    leaveWatch();
    std::atomic<pid_t> waiting{0};
    std::atomic<bool> isInside{false};
    std::thread host([&] {
        waiting = gettid();
        Visitor visitor("Visitor", higher);
        isInside = true;
    });
    while (!isAsleep(waiting))
        std::this_thread::yield();
    EXPECT_TRUE(happensMeanwhile(isInside));
    Away away; // the visitor needs the processor once more, to leave
    host.join();
}

TEST(Doors, InterruptRunsInTimeThoughAWatchSleepsLonger) {
    static std::atomic<bool> isHandled;
    leaveWatch();
    Deadline interrupt([](Deadline&) { isHandled = true; });
    interrupt.arm(now() + 5 * MILLISECOND);
    EXPECT_TRUE(happensMeanwhile(isHandled));
}

TEST(Doors, WatchThatWakesLeavesTheProcessorToItsHolder) {
    static std::atomic<bool> isHandled;
    Deadline interrupt([](Deadline&) { isHandled = true; });
    interrupt.arm(now() + 50 * MILLISECOND);
    leaveWatch();
    const bool wasHandled = isHandled; // on a busy host
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(isHandled, wasHandled);
}

TEST(Doors, HandlersRunInOrderAheadOfTheThreadsTheyWake) {
    static std::string steps;
    static Semaphore wake(0);
    steps.clear();
    spawn(0, [] {
        wake.take(FOREVER);
        steps += 't';
    });
    Deadline first([](Deadline&) { steps += '1', wake.give(), steps += '2'; });
    Deadline second([](Deadline&) { steps += '3'; });
    const Time due = now();
    first.arm(due);
    second.arm(due);
    processor::poll();
    EXPECT_EQ(steps, "123t");
}

TEST(Doors, ReturningThreadTakesTheProcessorByPriority) {
    static std::string steps;
    steps.clear();
    Semaphore done(0);
    std::atomic<pid_t> back[3] = {};
    const auto visit = [&](unsigned priority, char name) {
        return std::thread([&, priority, name] {
            back[name - 'a'] = gettid();
            Visitor visitor("Visitor", priority);
            steps += name;
            Visitor nested("Nested", 0);
            EXPECT_NE(currentThread(), 0u);
            done.give();
        });
    };
    std::thread threads[] = {visit(20, 'c'), visit(10, 'a'), visit(18, 'b')};
    for (const std::atomic<pid_t>& thread : back) // this one has the processor
        while (!isAsleep(thread))
            std::this_thread::yield();
    EXPECT_EQ(steps, "");
    for (int i = 0; i < 3; ++i)
        done.take(FOREVER);
    EXPECT_EQ(steps, "abc");
    Away away; // the visitors need the processor once more, to leave
    for (auto& thread : threads)
        thread.join();
}

TEST(Doors, LibraryCallsBackIntoTheFirmwareFromAThreadThatIsAway) {
    const ThreadId before = currentThread();
    Away away;
    EXPECT_EQ(currentThread(), 0u);
    {
        Visitor visitor("Callback", 3);
        EXPECT_EQ(currentThread(), before);
        kernel::sleep(1);
    }
    EXPECT_EQ(currentThread(), 0u);
}

TEST(Doors, AwayKeepsErrnoAndLetsLowerThreadsRun) {
    {
        Away away;
        errno = EBADF;
    }
    EXPECT_EQ(errno, EBADF);
    bool otherRan = false;
    spawn(20, [&] { otherRan = true; });
    for (int i = 0; i < 1000 && !otherRan; ++i) // a busy host takes its time to start the thread
        stayAway(5ms);
    EXPECT_TRUE(otherRan);
}

TEST(Doors, RealTimeWaitsTakeTheirTime) {
    const auto start = std::chrono::steady_clock::now();
    const auto moduleStart = bsp::now();
    kernel::sleep(50);
    const auto elapsed = std::chrono::steady_clock::now() - start;
    EXPECT_GE(elapsed, 49ms);
    EXPECT_NEAR(std::chrono::duration<double>(bsp::now() - moduleStart).count(),
                std::chrono::duration<double>(elapsed).count(), 0.001);
}

/// So many interrupts, each of which lets a thread go on.
struct Source : Deadline {
    Source(Semaphore& semaphore, int times)
        : Deadline([](Deadline& deadline) { static_cast<Source&>(deadline).raise(); }),
          raised(semaphore), left(times) {
        arm(now());
    }
    void raise() {
        raised.give();
        if (--left > 0)
            arm(when + MILLISECOND / 50);
    }

    Semaphore& raised;
    int left;
};

/// Everything at once, for the thread sanitizer and for lost wake-ups: a wrong step hangs or is
/// counted wrong.
TEST(Doors, NothingIsLostUnderStress) {
    constexpr int rounds = 2000;
    constexpr int sources = 3;
    static Semaphore raised(0);
    static long counter; // no atomic: only the processor's holder touches it
    counter = 0;
    Semaphore done(0);
    Mutex mutex;
    std::atomic<bool> stop{false};

    for (const unsigned priority : {4u, 8u, 8u, 20u}) // handle interrupts and go away
        spawn(priority, [&] {
            for (;;) {
                if (raised.take(FOREVER) != Wait::Done)
                    return;
                ++counter;
                {
                    Away away;
                    std::this_thread::yield();
                }
                done.give();
            }
        });
    for (const unsigned priority : {5u, 8u, 12u}) // keep the processor busy and passing
        spawn(priority,
              [&] {
                  while (!stop) {
                      mutex.enter();
                      relinquish();
                      mutex.leave();
                      kernel::sleep(1);
                  }
                  done.give();
              },
              {.timeSliceMs = 1});

    std::vector<std::thread> host;
    std::list<Source> interrupts;
    for (int source = 0; source < sources; ++source) {
        interrupts.emplace_back(raised, rounds);
        host.emplace_back([&] {
            for (int i = 0; i < rounds; ++i) {
                Visitor visitor("Visitor", 10);
                ++counter;
                done.give();
            }
        });
    }
    for (int i = 0; i < 2 * sources * rounds; ++i)
        ASSERT_EQ(done.take(20'000), Wait::Done) << "after " << i;
    EXPECT_EQ(counter, 2L * sources * rounds);
    stop = true;
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(done.take(20'000), Wait::Done);
    Away away;
    for (auto& thread : host)
        thread.join();
}

} // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    bsp::endOnReset();
    alignas(Visitor) static std::byte visitor[sizeof(Visitor)];
    new (visitor) Visitor("Test", testPriority);
    const int result = RUN_ALL_TESTS();
    disableInterrupts();
    return result;
}
