#include <bsp/Guard.h>

#include <bsp/Output.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

namespace {

constinit std::atomic<bool> startingNow{false};

} // namespace

void (*bsp::softAssertionListener)(const char*, const char*, int) = nullptr;

void bsp::endForMistake(const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    dprintf(STDERR_FILENO, "The module %s: %s\n", isStarting() ? "cannot start" : "stops", text);
    finishOutput();
    _exit(EXIT_FAILURE);
}

void bsp::setStarting(bool starting) {
    startingNow = starting;
}

bool bsp::isStarting() {
    return startingNow;
}
