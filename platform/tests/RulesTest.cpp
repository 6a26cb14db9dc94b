// The rules that end the program when they are broken, and what the kernel promises in return.

#include "TracebackCount.h"
#include <Platform/Console.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/NvRam.h>
#include <Platform/Ring.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <SoftAssertions.h>
#include <StateDirectory.h>
#include <bsp/Clock.h>
#include <bsp/Guard.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>
#include <bsp/Reset.h>

#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <thread>

namespace {

void withoutProcessor(void (*body)()) {
    std::thread([body] {
        pthread_setname_np(pthread_self(), "Library");
        body();
    }).join();
}

void sleepLocked() {
    InterruptLock lock;
    RTOS_Sleep(1);
}

void receiveLocked() {
    Socket socket;
    socket.create(0, Socket::Datagram, std::array<std::uint8_t, 4>{127, 11, 0, 1}.data());
    InterruptLock lock;
    char byte;
    socket.recv(&byte, 1);
}

void lockTwice() {
    InterruptLock outer;
    InterruptLock inner;
}

void sleepInInterrupt() {
    kernel::Deadline interrupt([](kernel::Deadline&) { RTOS_Sleep(1); });
    interrupt.arm(kernel::now());
    processor::poll();
}

void lockInTimer() {
    const auto lock = [](std::uintptr_t) { RtosLock(RTOS_CreateCriticalSection("Free")); };
    RTOS_CreateTimer("Timer", lock, 0, 1, 0, TimerState::Running);
    RTOS_Sleep(10);
}

void stopTimerFromOutside() {
    static RtosTimer* timer = RTOS_CreateTimer("Timer", nullptr, 0, 100, 0, TimerState::Running);
    withoutProcessor([] { RTOS_TimerChangeState(timer, TimerState::Stopped); });
}

void allocateFromOutside() {
    withoutProcessor([] { mallocX(8); });
}

void pollWhilePutting() {
    Ring<int, 4> ring;
    ring.PutStart();
    processor::poll();
    ring.PutEnd();
}

void declareCommandTwice() {
    static constexpr ConsoleCommand COMMANDS[] = {{"twice", "", "", nullptr}};
    RegisterDebugCallBack(
        [](int to, char* const* words) { return runConsoleCommand(COMMANDS, to, words); }, nullptr);
    RegisterDebugCallBack(
        [](int to, char* const* words) { return !runConsoleCommand(COMMANDS, to, words); },
        nullptr);
}

void failAtStart() {
    bsp::setStarting(true);
    FATAL(TRACEBACK_MEMORY);
}

TEST(RulesDeathTest, ABrokenRuleEndsTheProgramAndIsNamed) {
    const std::pair<void (*)(), const char*> MISTAKES[] = {
        {sleepLocked, "Waiting with interrupts disabled, in thread \"Test\""},
        {receiveLocked, "Waiting with interrupts disabled"},
        {lockTwice, "InterruptLock with interrupts disabled"},
        {sleepInInterrupt, "Waiting in an interrupt"},
        {lockInTimer, "timer's callback, in thread \"System Timer Thread\""},
        {stopTimerFromOutside, "Stopping a timer without the processor, in thread \"Library\""},
        {allocateFromOutside, "mallocX without the processor"},
        {pollWhilePutting, "A kernel call between PutStart and PutEnd"},
        {declareCommandTwice, "\"twice\" is declared twice"},
        {failAtStart, "cannot start: Fatal error 13 .*RulesTest.cpp"},
    };
    for (const auto& [mistake, named] : MISTAKES)
        EXPECT_EXIT(mistake(), testing::ExitedWithCode(EXIT_FAILURE), named);
}

TEST(RulesDeathTest, ARunningModuleRecordsABrokenRuleAndResets) {
    const std::string directory = sharedStateDirectory();
    EXPECT_EXIT(
        {
            bsp::attachKeptMemory(directory.c_str());
            bsp::handleHostSignals(HrdwProcessorException);
            sleepLocked();
        },
        testing::ExitedWithCode(bsp::RESET_EXIT_CODE), "Waiting with interrupts disabled");
    ASSERT_TRUE(bsp::attachKeptMemory(directory.c_str()).ok);
    const std::string_view memory(reinterpret_cast<const char*>(bsp::keptMemory().data()),
                                  bsp::keptMemory().size());
    EXPECT_NE(memory.find("Waiting with interrupts d"), std::string::npos);
    removeStateDirectory(directory);
}

bool higherRan = false;

/// Leaves a thread of higher priority that runs at the next switch.
void makeHigherThreadDue() {
    static RtosSemaphore* due = RTOS_CreateSemaphore("Due", 0);
    RTOS_CreateThread([](std::uintptr_t) { higherRan = RTOS_GetSem(due); }, 0, "Higher", 5000, 0,
                      8);
    static kernel::Deadline interrupt([](kernel::Deadline&) { RTOS_PutSem(due); });
    interrupt.arm(kernel::now());
}

TEST(Promises, ASoftAssertionWorksAnywhereAndSwitchesNoThread) {
    ExpectedSoftAssertions expected(2);
    makeHigherThreadDue();
    SoftAssertion(higherRan);
    withoutProcessor([] { SoftAssertion(higherRan); });
    EXPECT_FALSE(higherRan);
    EXPECT_EQ(tracebackCount(TRACEBACK_SOFT_ASSERTION), 2);
}

TEST(Promises, AnUnexpectedSoftAssertionFailsItsTest) {
    EXPECT_NONFATAL_FAILURE(SoftAssertion(1 + 1 == 3), "1 + 1 == 3");
    EXPECT_NONFATAL_FAILURE(ExpectedSoftAssertions(1), "did not fail");
}

TEST(PromisesDeathTest, AThreadThatKeepsTheProcessorForSecondsIsNamed) {
    const auto keepProcessor = [](std::uintptr_t) {
        while (tracebackCount(TRACEBACK_PROCESSOR_KEPT) == 0) // or the watchdog resets
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::fputs(GetTraceBack(0).file, stderr);
        std::_Exit(EXIT_SUCCESS);
    };
    EXPECT_EXIT(
        {
            bsp::setTimeMode(bsp::TimeMode::Real);
            HrdwStartWatchDog();
            RTOS_CreateThread(keepProcessor, 0, "Slow host call", 5000, 0, 8);
        },
        testing::ExitedWithCode(EXIT_SUCCESS), "Slow host call");
}

TEST(Promises, AFailedWaitOfNoTimeLetsHigherThreadsRun) {
    static RtosSemaphore* taken = RTOS_CreateSemaphore("Taken", 0);
    makeHigherThreadDue();
    EXPECT_FALSE(RTOS_WaitSemTimeout(taken, 0));
    EXPECT_TRUE(higherRan);
}

} // namespace
