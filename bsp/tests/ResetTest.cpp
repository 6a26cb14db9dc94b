// Resets, the hardware watchdog and the host's signals.

#include <bsp/Guard.h>
#include <bsp/Kernel.h>
#include <bsp/Output.h>
#include <bsp/Processor.h>
#include <bsp/Reset.h>
#include <bsp/Watchdog.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <string>
#include <string_view>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;
using testing::ExitedWithCode;

namespace {

// --- a module that resets itself -----------------------------------------------------------------

constexpr std::string_view moduleArgument = "--resetting-module";

int openFiles() {
    int count = 0;
    for (int file = STDERR_FILENO + 1; file < 100; ++file)
        count += fcntl(file, F_GETFD) >= 0;
    return count;
}

/// The first start has open files and resets from a thread with few rights; the second one answers
/// 0 when nothing of that has come with it.
int runResettingModule() {
    if (openFiles() > 0) {
        std::thread([] {
            cpu_set_t one;
            CPU_ZERO(&one);
            CPU_SET(sched_getcpu(), &one);
            sched_setaffinity(0, sizeof one, &one);
            sigset_t all;
            sigfillset(&all);
            pthread_sigmask(SIG_SETMASK, &all, nullptr);
            bsp::resetModule();
        }).join();
    }
    sigset_t blocked;
    sigprocmask(SIG_SETMASK, nullptr, &blocked);
    cpu_set_t cores;
    sched_getaffinity(0, sizeof cores, &cores);
    const bool oneCore = CPU_COUNT(&cores) == 1 && sysconf(_SC_NPROCESSORS_ONLN) > 1;
    return sigismember(&blocked, SIGTERM) || oneCore ? 1 : 0;
}

/// Answers the exit code of this program as a module, which is the first argument's.
int runAs(std::string_view argument) {
    const pid_t child = fork();
    if (child == 0) {
        if (open("/dev/null", O_RDONLY) >= 0)
            execl("/proc/self/exe", "module", argument.data(), nullptr);
        _exit(100);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST(Reset, ProgramStartsAgainWithItsArgumentsAndNothingElse) {
    EXPECT_EQ(runAs(moduleArgument), 0);
}

constexpr std::string_view failingArgument = "--failing-module";

/// Its starts lack something twice and then have faults until the memory is suspected; then it is
/// reset by a request. Answers 0 when each start has been told of those before it.
int runFailingModule() {
    using enum bsp::ResetCause;
    struct Start {
        std::string_view told; ///< the exponent of its pause, and the suspicion
        bsp::ResetCause end;
    };
    constexpr Start STARTS[] = {{"10", Outside}, {"20", Fault}, {"01", Fault},  {"12", Fault},
                                {"23", Fault},   {"34", Fault}, {"45", Request}};
    bsp::setStarting(true);
    if (!bsp::startedByReset())
        bsp::resetModule(Outside);
    const std::string_view told = std::getenv("FAILED_STARTS");
    for (const Start& start : STARTS)
        if (start.told == told)
            bsp::resetModule(start.end);
    return told == "00" ? 0 : 1;
}

TEST(Reset, AStartIsToldOfThoseThatFailedBeforeIt) {
    EXPECT_EQ(runAs(failingArgument), 0);
}

TEST(ResetDeathTest, EndsATestRecognisably) {
    EXPECT_EXIT(bsp::resetModule(), ExitedWithCode(bsp::RESET_EXIT_CODE), "The module resets");
}

// --- hardware watchdog ---------------------------------------------------------------------------

std::atomic<int> steps{0}; ///< of the thread that has the processor

/// Says whether the watchdog has the processor to itself. The thread that had it stops at its next
/// kernel call, which on a busy host may take a while.
void bite() {
    bool alone = false;
    for (int i = 0; i < 100 && !alone; ++i) {
        const int before = steps;
        std::this_thread::sleep_for(30ms);
        alone = steps == before;
    }
    std::fputs(processor::inInterrupt() && alone ? "bites\n" : "barks\n", stderr);
    bsp::resetModule();
}

TEST(WatchdogDeathTest, ResetsAModuleThatDoesNotKickIt) {
    EXPECT_EXIT(
        {
            new processor::Visitor("Test", 16);
            bsp::startHardwareWatchdog(200ms, bite);
            for (;; ++steps)
                processor::poll();
        },
        ExitedWithCode(bsp::RESET_EXIT_CODE), "bites");
}

TEST(WatchdogDeathTest, LeavesAModuleAloneThatKicksIt) {
    EXPECT_EXIT(
        {
            bsp::startHardwareWatchdog(1000ms, bite); // a busy host may hold a kick up
            for (int i = 0; i < 150; ++i) {
                std::this_thread::sleep_for(10ms);
                bsp::kickHardwareWatchdog();
            }
            std::_Exit(0);
        },
        ExitedWithCode(0), "");
}

// --- signals -------------------------------------------------------------------------------------

TEST(SignalDeathTest, TerminationEndsTheProgramCleanly) {
    for (const int signal : {SIGTERM, SIGINT}) {
        EXPECT_EXIT(
            {
                bsp::handleHostSignals(nullptr);
                raise(signal);
                std::_Exit(1);
            },
            ExitedWithCode(0), "");
    }
}

TEST(SignalDeathTest, AResetGivesWayToAnEnd) {
    EXPECT_EXIT(
        {
            int unread[2];
            pipe2(unread, O_NONBLOCK);
            while (write(unread[1], "", 1) == 1)
                ;
            dup2(unread[1], STDOUT_FILENO);
            bsp::handleHostSignals(nullptr);
            bsp::endOnReset();
            bsp::decoupleOutput();
            write(STDOUT_FILENO, "", 1); // for which both wait
            std::thread([] { bsp::resetModule(); }).detach();
            std::this_thread::sleep_for(50ms);
            raise(SIGTERM);
        },
        ExitedWithCode(0), "resets");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which report crashes

void trap(std::int32_t exception, std::uintptr_t pc, const char*) {
    std::fprintf(stderr, "exception %d%s\n", exception, pc == 0 ? " at 0" : "");
    bsp::resetModule();
}

int endless(int depth);
int (*volatile next)(int) = endless; // which the compiler cannot see through

int endless(int depth) {
    const volatile char frame[1000] = {};
    return frame[depth % 1000] + next(depth + 1);
}

/// Runs out of stack in a thread of the kernel.
void overflowStack() {
    new processor::Visitor("Test", 16);
    kernel::resumeThread(kernel::createThread(
        {.name = "Deep", .priority = 8, .entry = [](std::uintptr_t) { endless(0); }}));
}

void overflowStackOfVisitor() {
    std::thread([] {
        processor::Visitor visitor("Deep", 8);
        endless(0);
    }).join();
}

/// One frame that is larger than the thread's whole stack, which has another one below it.
void jumpOverEndOfStack() {
    new processor::Visitor("Test", 16);
    const auto jump = [](std::uintptr_t) {
        [[maybe_unused]] volatile char frame[300'000];
        frame[0] = 1;
    };
    const kernel::ThreadId thread =
        kernel::createThread({.name = "Wide", .priority = 8, .entry = jump});
    kernel::createThread({.name = "Neighbour", .priority = 8, .entry = jump});
    kernel::resumeThread(thread);
}

TEST(SignalDeathTest, CrashEntersTheTrapWithItsException) {
    struct Crash {
        void (*cause)();
        const char* message;
    };
    const Crash crashes[] = {
        {[] { __builtin_trap(); }, "exception 1"},
        {[] {
             void (*volatile nowhere)() = nullptr;
             nowhere();
         },
         "exception 3 at 0"},
        {[] {
             int* volatile wild = reinterpret_cast<int*>(8);
             *wild = 1;
         },
         "exception 4"},
        {overflowStack, "exception 4"},
        {overflowStackOfVisitor, "exception 4"},
        {jumpOverEndOfStack, "exception 4"},
        {[] {
             volatile int zero = 0;
             zero = 10 / zero;
         },
         "exception 5"},
        {[] { std::abort(); }, "exception 6"},
    };
    for (const Crash& crash : crashes) {
        EXPECT_EXIT(
            {
                bsp::handleHostSignals(trap);
                crash.cause();
            },
            ExitedWithCode(bsp::RESET_EXIT_CODE), crash.message);
    }
}

#endif

} // namespace

int main(int argc, char** argv) {
    if (argc > 1 && argv[1] == moduleArgument)
        return runResettingModule();
    if (argc > 1 && argv[1] == failingArgument)
        return runFailingModule();
    testing::InitGoogleTest(&argc, argv);
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    bsp::endOnReset();
    return RUN_ALL_TESTS();
}
