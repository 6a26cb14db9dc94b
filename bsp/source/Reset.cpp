#include <bsp/Reset.h>

#include "DiskWriter.h"
#include "FailedStarts.h"
#include "HostCore.h"
#include "Scheduler.h"
#include "SignalStack.h"
#include <bsp/Output.h>
#include <bsp/Processor.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/prctl.h>
#include <ucontext.h>
#include <unistd.h>

namespace {

char** programArguments;
bool ends = false;
std::atomic<bool> isToldToEnd{false};

/// The C library calls it with main's arguments before main.
[[gnu::constructor]] void rememberStart(int, char** arguments, char**) {
    programArguments = arguments;
    prctl(PR_SET_NAME, program_invocation_short_name); // after a reset it would be "exe"
    kernel::allCores();                                // while this thread still has them
}

void say(const char* text) {
    if (write(STDERR_FILENO, text, std::strlen(text)) < 0)
        return; // nobody listens
}

/// Who was told to end does not begin anew instead, as when a slow disk keeps the processor for
/// longer than the watchdog allows.
void leaveToEnd() {
    constexpr unsigned LONGEST_END = 10;
    if (!isToldToEnd)
        return;
    for (unsigned seconds = LONGEST_END; seconds > 0;)
        seconds = sleep(seconds);
    _exit(EXIT_SUCCESS);
}

[[noreturn]] void restart() {
    // The new program inherits what the calling thread has: its cores, its signal mask, open files.
    sched_setaffinity(0, sizeof(cpu_set_t), &kernel::allCores());
    sigset_t noSignals;
    sigemptyset(&noSignals);
    sigprocmask(SIG_SETMASK, &noSignals, nullptr);
    bsp::giveOutputBack();
    close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
    leaveToEnd();
    execve("/proc/self/exe", programArguments, environ);
    say("The program cannot be started again.\n");
    _exit(EXIT_FAILURE);
}

} // namespace

void bsp::endOnReset() {
    ends = true;
}

void bsp::resetModule(ResetCause cause) {
    static std::atomic<bool> resetting{false};
    while (resetting.exchange(true))
        pause(); // another thread is at it
    kernel::handOnFailedStarts(cause);
    if (ends) {
        say("The module resets.\n");
        finishOutput();
        leaveToEnd();
        _exit(RESET_EXIT_CODE);
    }
    restart();
}

// --- signals -------------------------------------------------------------------------------------

namespace {

bsp::Trap crashTrap;

std::uintptr_t programCounter(const void* context) {
    const auto& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
#if defined(__x86_64__)
    return static_cast<std::uintptr_t>(machine.gregs[REG_RIP]);
#elif defined(__aarch64__)
    return machine.pc;
#else
    return 0;
#endif
}

void crash(int signal, siginfo_t* info, void* context) {
    const std::uintptr_t pc = programCounter(context);
    std::int32_t exception = 4;
    switch (signal) {
    case SIGILL:
        exception = 1;
        break;
    case SIGTRAP:
    case SIGSYS:
        exception = 2;
        break;
    case SIGSEGV:
        exception = reinterpret_cast<std::uintptr_t>(info->si_addr) == pc ? 3 : 4;
        break;
    case SIGFPE:
        exception = 5;
        break;
    case SIGABRT:
        exception = 6;
        break;
    }
    bsp::enterTrap(exception, pc, "EXCEPTION");
}

void end(int) {
    isToldToEnd = true;
    if (!kernel::hasProcessor()) // which the writer needs
        bsp::disk::writeLast();
    bsp::finishOutput();
    _exit(EXIT_SUCCESS);
}

} // namespace

void bsp::enterTrap(std::int32_t exception, std::uintptr_t pc, const char* what) {
    static std::atomic<bool> entered{false};
    if (!crashTrap)
        return;
    if (entered.exchange(true)) // its own last words have failed, or another thread says them
        resetModule(ResetCause::Fault);
    processor::seize();
    crashTrap(exception, pc, what);
}

void bsp::handleHostSignals(Trap trap) {
    struct sigaction action{};
    action.sa_handler = end;
    for (const int signal : {SIGINT, SIGTERM})
        sigaction(signal, &action, nullptr);
    // A module goes on when nobody reads what it says, its terminal lets others speak, or somebody
    // presses Ctrl-Z there.
    for (const int signal : {SIGPIPE, SIGTTOU, SIGTSTP})
        std::signal(signal, SIG_IGN);
    crashTrap = trap;
    if (!trap || !HANDLES_CRASHES)
        return;
    provideSignalStack();
    action = {};
    action.sa_sigaction = crash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESETHAND;
    for (const int signal : {SIGILL, SIGTRAP, SIGSYS, SIGSEGV, SIGBUS, SIGFPE, SIGABRT})
        sigaction(signal, &action, nullptr);
}
