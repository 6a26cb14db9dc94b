// The lock, the queues and the timers.

#include <CommLib/Queue.h>
#include <CommLib/Timer.h>
#include <Platform/Rtos.h>

#include <SoftAssertions.h>
#include <gtest/gtest.h>

using namespace hse;

namespace {

TEST(StackLock, AnotherThreadGetsItAfterTheLastRelease) {
    static std::vector<bool> results;
    const auto tryFromAnotherThread = [] {
        HseCreateTask(
            [](std::uintptr_t) {
                results.push_back(PLW_WaitForSemaphore(stackSemaphore(), 5));
                results.push_back(PLW_ReleaseSemaphore(stackSemaphore()));
            },
            0, "Other", STACK_PRIORITY);
        RTOS_Sleep(10);
    };
    {
        const StackLock outer;
        {
            const StackLock inner;
        }
        tryFromAnotherThread();
    }
    tryFromAnotherThread();
    EXPECT_EQ(results, (std::vector<bool>{false, false, true, true}));
}

TEST(Queue, KeepsTheOrderAndLeavesWhatItRefuses) {
    static std::vector<std::uint32_t> seen;
    static CMessageQueue queue(3, [](Message m) { seen.push_back(m->header.fdaAddress); });
    ASSERT_TRUE(queue.AllocateResources("MQueue"));
    {
        const StackLock lock;
        for (std::uint32_t number = 1; number <= 3; ++number) {
            Message message = BuildMessage(FDA_IDLE, {}, number);
            EXPECT_EQ(queue.Insert(std::move(message)), number < 3);
            EXPECT_EQ(message != nullptr, number == 3);
        }
    }
    RTOS_Sleep(1);
    EXPECT_EQ(seen, (std::vector<std::uint32_t>{1, 2}));
}

TEST(Timer, OneThatIsStoppedWhileDueStaysSilent) {
    int shots = 0;
    COneShotTimer shot([&] { ++shots; });
    {
        const StackLock lock;
        shot.set(5);
        RTOS_Sleep(10);
        shot.set(100);
    }
    RTOS_Sleep(99);
    EXPECT_EQ(shots, 0);
    RTOS_Sleep(200);
    EXPECT_EQ(shots, 1);
    EXPECT_FALSE(shot.running());
}

TEST(Timer, ItsFunctionMayDestroyIt) {
    int ticks = 0;
    std::unique_ptr<CCyclicTimer> cyclic;
    cyclic = std::make_unique<CCyclicTimer>([&] {
        if (ticks == 2)
            cyclic.reset();
        ++ticks;
    });
    const ExpectedSoftAssertions notSet;
    EXPECT_FALSE(cyclic->set(0));
    cyclic->set(10);
    RTOS_Sleep(100);
    EXPECT_EQ(ticks, 3);
}

} // namespace
