// The operating-system calls of both layers: their results, and what is reported when an object
// cannot be had.

#include "TracebackCount.h"
#include <Platform/Hardware.h>
#include <Platform/HseOs.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>
#include <SoftAssertions.h>
#include <bsp/Reset.h>

#include <array>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

std::string steps;

class RtosTest : public testing::Test {
protected:
    RtosTest() { steps.clear(); }
};

RtosThread* startThread(RtosThreadEntry entry, std::uint32_t priority, std::uintptr_t first = 0,
                        std::uint32_t stackSize = 5000) {
    return RTOS_CreateThread(entry, first, "Thread", stackSize, 0, priority);
}

// --- threads -------------------------------------------------------------------------------------

TEST_F(RtosTest, ThreadRunsWithItsArgumentOnceItIsResumed) {
    const auto noteArgument = [](std::uintptr_t argument) { steps += static_cast<char>(argument); };
    RtosThread* thread =
        RTOS_CreateThread(noteArgument, 'a', "Thread", 5000, 10, 8, ThreadStart::WhenResumed);
    RTOS_Sleep(10);
    EXPECT_EQ(steps, "");
    RTOS_ResumeThread(thread);
    EXPECT_EQ(steps, "a");
}

TEST_F(RtosTest, StacksAreTakenFromTheBytePoolAndComeBack) {
    const std::uint32_t available = System_Memory.available;
    startThread([](std::uintptr_t) { RTOS_Sleep(1000); }, 8);
    startThread([](std::uintptr_t) {}, 8);
    EXPECT_EQ(System_Memory.available, available - 5000);
    RTOS_Sleep(1001);
    EXPECT_EQ(System_Memory.available, available);
}

TEST(RtosDeathTest, ThreadWithoutMemoryForItsStackIsFatal) {
    const auto create = [](std::uint32_t stackSize) {
        startThread([](std::uintptr_t) { RTOS_Sleep(1000); }, 8, 0, stackSize);
    };
    EXPECT_EXIT(
        {
            create(System_Memory.available);
            create(1);
        },
        testing::ExitedWithCode(bsp::RESET_EXIT_CODE), "");
}

// --- results -------------------------------------------------------------------------------------

TEST_F(RtosTest, CallsAnswerWhatHappened) {
    static RtosSemaphore* const semaphore = RTOS_CreateBinarySemaphore("Semaphore");
    EXPECT_TRUE(RTOS_GetSem(semaphore));
    EXPECT_FALSE(RTOS_WaitSemTimeout(semaphore, 0));
    EXPECT_FALSE(RTOS_WaitSemTimeout(semaphore, 100));
    RTOS_PutSem(semaphore);
    EXPECT_TRUE(RTOS_WaitSemTimeout(semaphore, 0));

    static RtosEventGroup* const group = RTOS_CreateEventGroup("Group");
    RTOS_SetEvents(group, 5);
    EXPECT_FALSE(RTOS_WaitAllEvents(group, 3, 50));
    EXPECT_TRUE(RTOS_WaitAllEvents(group, 1, 0));
    EXPECT_FALSE(RTOS_WaitAllEvents(group, 1, 0)) << "consumed";
    EXPECT_EQ(RTOS_WaitAnyEventForever(group, 6), 4u);
    EXPECT_FALSE(RTOS_WaitAllEvents(group, 4, 0)) << "consumed";
    RTOS_SetEvents(group, 4);
    RTOS_ResetEvents(group, 4);
    EXPECT_FALSE(RTOS_WaitAllEvents(group, 4, 0));
}

TEST_F(RtosTest, MissingOrMisusedObjectsAreReported) {
    const int before = tracebackCount(TRACEBACK_NULL_SEMAPHORE);
    EXPECT_FALSE(RTOS_GetSem(nullptr));
    EXPECT_EQ(tracebackCount(TRACEBACK_NULL_SEMAPHORE), before + 1);

    static RtosCriticalSection* const section = RTOS_CreateCriticalSection("Section");
    ExpectedSoftAssertions expected(2);
    RTOS_LeaveCriticalSection(section);
    EXPECT_FALSE(RTOS_EnterCriticalSection(nullptr));
}

TEST_F(RtosTest, ChangedTimerWaitsForItsActivation) {
    const auto call = [](std::uintptr_t) { steps += std::to_string(RTOS_GetTicks() % 1000) + ' '; };
    RTOS_Sleep(1000 - RTOS_GetTicks() % 1000);
    static RtosTimer* const timer = RTOS_CreateTimer("Timer", call, 0, 10, 20, TimerState::Running);
    RTOS_Sleep(40);
    RTOS_TimerChange(timer, 5, 0);
    RTOS_Sleep(60);
    RTOS_TimerChangeState(timer, TimerState::Running);
    RTOS_Sleep(100);
    EXPECT_EQ(steps, "10 30 105 ");
}

// --- the HSE stack's layer -----------------------------------------------------------------------

TEST_F(RtosTest, HsePoolsEndAtTheirSizesAndTakeObjectsBack) {
    struct Pool {
        unsigned size;
        HseHandle (*create)();
    };
    const Pool pools[] = {
        {276, [] { return HseCreateTimer("Timer", [](std::uintptr_t) {}, 0); }},
        {161, [] { return HseCreateEvent("Event"); }},
        {158, [] { return HseCreateTask([](std::uintptr_t) { RTOS_Sleep(5); }, 0, "Task", 8); }},
    };
    for (const Pool& pool : pools) {
        std::vector<HseHandle> handles;
        ExpectedSoftAssertions poolIsEmpty;
        while (const HseHandle handle = pool.create())
            handles.push_back(handle);
        EXPECT_EQ(handles.size(), pool.size);
        EXPECT_TRUE(HseCloseHandle(handles[3]));
        EXPECT_FALSE(HseCloseHandle(handles[3]));
        const HseHandle again = pool.create();
        EXPECT_NE(again, 0u);
        EXPECT_NE(again, handles[3]) << "an old handle does not reach the new object";
        handles[3] = again;
        for (const HseHandle handle : handles)
            EXPECT_TRUE(HseCloseHandle(handle));
    }
}

TEST_F(RtosTest, AnHseEventWakesOneWaitAndEndsAllWhenItIsClosed) {
    const HseHandle event = HseCreateEvent("Event");
    EXPECT_FALSE(HseWaitForEvent(event, 10));
    EXPECT_TRUE(HseSetEvent(event));
    EXPECT_TRUE(HseWaitForEvent(event, -1));
    EXPECT_FALSE(HseWaitForEvent(event, 0)) << "consumed";
    const HseHandle timer = HseCreateTimer("Timer", [](std::uintptr_t) {}, 0);
    EXPECT_FALSE(HseSetEvent(timer)) << "not an event";

    HseCreateTask(
        [](std::uintptr_t handle) {
            steps += HseWaitForEvent(static_cast<HseHandle>(handle), -1) ? "set" : "ended";
        },
        event, "Task", 8);
    HseCloseHandle(event);
    EXPECT_EQ(steps, "ended");
    EXPECT_FALSE(HseSetEvent(event));
}

TEST_F(RtosTest, HseTaskMayCloseItself) {
    static HseHandle task;
    task = HseCreateTask(
        [](std::uintptr_t) {
            RTOS_Sleep(1);
            HseCloseHandle(task);
            steps += '!';
        },
        0, "Task", 8);
    RTOS_Sleep(5);
    EXPECT_EQ(steps, "");
    EXPECT_FALSE(HseCloseHandle(task));
}

// --- critical regions and wake-up events ---------------------------------------------------------

TEST_F(RtosTest, PreemptionLockNestsAndLeavesThreadsAbovePriorityThree) {
    static RtosSemaphore* const wake = RTOS_CreateSemaphore("Wake", 0);
    for (const std::uint32_t priority : {2, 3, 8})
        startThread(
            [](std::uintptr_t semaphore) {
                RTOS_GetSem(reinterpret_cast<RtosSemaphore*>(semaphore));
                steps += 't';
            },
            priority, reinterpret_cast<std::uintptr_t>(wake));
    {
        PreemptionLock lock;
        {
            PreemptionLock again;
            for (int i = 0; i < 3; ++i)
                RTOS_PutSem(wake);
            steps += '1';
        }
        steps += '2';
    }
    steps += '3';
    EXPECT_EQ(steps, "t12tt3");
}

TEST_F(RtosTest, WakeUpEventReachesItsGroupAlsoFromTheScheduleTimer) {
    HrdwSetEvents(EVENT_BLOCK_QUEUED); // not there yet
    RtosEventGroup* group = RTOS_CreateEventGroup("FbExeEv");
    registerWakeUpEvent(EVENT_BLOCK_QUEUED, group);
    startThread(
        [](std::uintptr_t events) {
            for (;;) {
                RTOS_WaitAllEvents(reinterpret_cast<RtosEventGroup*>(events), WAKE_UP_FLAG,
                                   RTOS_FOREVER);
                steps += 'w';
            }
        },
        4, reinterpret_cast<std::uintptr_t>(group));
    HrdwSetEvents(EVENT_BLOCK_QUEUED);
    EXPECT_EQ(steps, "w");

    const std::uint64_t due = (HRTimers_Get_1_8192ms_Timer() >> 8) + 5 * 32 + 16;
    HRTimers_Program1_32ms_Timer(
        [](std::uintptr_t event) {
            steps += HrdwGetThreadID() == 0 ? 'i' : '!';
            HrdwSetEvents(static_cast<ShellWakeUpEvent>(event));
        },
        due, EVENT_BLOCK_QUEUED);
    const std::uint32_t start = HrdwGet1msTickCounter();
    RTOS_Sleep(5);
    EXPECT_EQ(steps, "w");
    RTOS_Sleep(1);
    EXPECT_EQ(steps, "wiw");
    EXPECT_EQ(HrdwGet1msTickCounter(), start + 6);
}

// --- time and load -------------------------------------------------------------------------------

TEST_F(RtosTest, TimeBasesAgree) {
    RTOS_Sleep(1);
    const std::uint64_t fine = HRTimers_Get_1_8192ms_Timer(), fast = HRTimers_Get_25ns_Timer();
    const std::uint32_t ticks = HrdwGet1msTickCounter();
    RTOS_Sleep(7'200'000);
    EXPECT_EQ(HrdwGet1msTickCounter(), ticks + 7'200'000);
    EXPECT_EQ(HRTimers_Get_1_8192ms_Timer() - fine, 7'200'000ull * 8192);
    EXPECT_EQ(HRTimers_Get_25ns_Timer() - fast, 7'200'000ull * 40'000);
    EXPECT_GE(GetRunningTimeSec(), 7200u);
}

TEST_F(RtosTest, LoadIsTheBusyShareOfEachSecondSmoothed) {
    HrdwStartTimers();
    const std::uint32_t start = RTOS_GetTicks();
    while (RTOS_GetTicks() - start < 200) {
    }
    RTOS_Sleep(801);
    EXPECT_NEAR(GetCPULoad(), 0.25 * 20, 0.1);
    RTOS_Sleep(1000);
    EXPECT_NEAR(GetCPULoad(), 0.75 * 0.25 * 20, 0.1);
}

// --- software watchdog ---------------------------------------------------------------------------

/// Sleeps, waits for a lock that a sleeping thread holds, or is never given the processor.
void watchThreeThreads(bool deadlock) {
    static RtosCriticalSection* const section = RTOS_CreateCriticalSection("Section");
    HrdwStartWatchDog();
    RtosThread* sleeps = startThread(
        [](std::uintptr_t) {
            RTOS_EnterCriticalSection(section);
            RTOS_Sleep(25'000);
            RTOS_LeaveCriticalSection(section);
            RTOS_Sleep(1'000'000);
        },
        8);
    RtosThread* waits = startThread(
        [](std::uintptr_t holdFor) {
            RTOS_EnterCriticalSection(section);
            RTOS_Sleep(static_cast<std::uint32_t>(holdFor));
            RTOS_LeaveCriticalSection(section);
        },
        8, deadlock ? 1'000'000 : 10);
    RtosThread* waitsLonger = startThread(
        [](std::uintptr_t) {
            RTOS_Sleep(26'000);
            RTOS_EnterCriticalSection(section);
            RTOS_LeaveCriticalSection(section);
        },
        8);
    for (RtosThread* thread : {sleeps, waits, waitsLonger})
        HrdwWatchThread(thread);
    RTOS_Sleep(500'000);
}

TEST_F(RtosTest, WatchdogLeavesThreadsAloneThatWait) {
    watchThreeThreads(false);
}

TEST(RtosDeathTest, WatchdogResetsTheModuleWhenAThreadIsStuck) {
    EXPECT_EXIT(watchThreeThreads(true), testing::ExitedWithCode(bsp::RESET_EXIT_CODE), "");
}

} // namespace
