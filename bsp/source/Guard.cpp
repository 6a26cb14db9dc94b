/*
 * Ends the module with a printed reason. While the starting flag is set, endForMistake skips the
 * trap: it asks for a reset if a reset had started the program, and otherwise exits with failure.
 * Once the flag is clear it fails as breakRule does, through the trap. setStarting changes that
 * flag and restarts the time that hasRunForLong measures.
 */
#include <bsp/Guard.h>

#include <bsp/Output.h>
#include <bsp/Reset.h>

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::minutes LONG(1);

constinit std::atomic<bool> startingNow{false};
constinit std::atomic<Clock::duration> runsSince{};

struct Text {
    Text(const char* format, std::va_list arguments) {
        // A longer message is cut to 1023 characters and still ends in a zero.
        std::vsnprintf(text, sizeof text, format, arguments);
    }
    char text[1024];
};

[[noreturn]] void fail(const Text& why) {
    dprintf(STDERR_FILENO, "The module stops: %s\n", why.text);
    constexpr std::int32_t PROGRAM_ABORTED = 6;
    bsp::enterTrap(PROGRAM_ABORTED, reinterpret_cast<std::uintptr_t>(__builtin_return_address(0)),
                   why.text);
    // _exit flushes no stdio buffers, so pending output has to go out before it.
    bsp::finishOutput();
    _exit(EXIT_FAILURE);
}

} // namespace

void (*bsp::softAssertionListener)(const char*, const char*, int) = nullptr;

void bsp::endForMistake(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const Text why(format, arguments);
    va_end(arguments);
    if (!isStarting())
        fail(why);
    dprintf(STDERR_FILENO, "The module cannot start: %s\n", why.text);
    if (startedByReset())
        resetModule(ResetCause::Outside);
    finishOutput();
    _exit(EXIT_FAILURE);
}

void bsp::breakRule(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const Text why(format, arguments);
    va_end(arguments);
    fail(why);
}

void bsp::setStarting(bool starting) {
    startingNow = starting;
    runsSince = Clock::now().time_since_epoch();
}

bool bsp::isStarting() {
    return startingNow;
}

bool bsp::hasRunForLong() {
    // False throughout a start, and for the first minute after it.
    return !startingNow && Clock::now().time_since_epoch() - runsSince.load() > LONG;
}
