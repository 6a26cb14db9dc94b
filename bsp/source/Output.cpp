// Each of the two descriptors becomes a pipe, which refuses what it has no room for. So the order
// of the lines is kept, and everyone can print as ever: libraries, signal handlers, sanitizers.

#include <bsp/Output.h>

#include "HostThread.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace {

struct Way {
    int pipe = -1;
    int file = -1;                 ///< that the program was started with
    std::atomic<bool> busy{false}; ///< has taken something out of the pipe
};
Way outputWay, errorWay;

void await(int file, short event) {
    pollfd polled{file, event, 0};
    poll(&polled, 1, -1);
}

void handOn(int file, const char* text, std::size_t size) {
    while (size > 0) {
        const ssize_t taken = write(file, text, size);
        if (taken < 0 && errno == EAGAIN)
            await(file, POLLOUT);
        else if (taken < 0 && errno != EINTR)
            return;
        if (taken > 0) {
            text += taken;
            size -= static_cast<std::size_t>(taken);
        }
    }
}

template <Way& way>
[[noreturn]] void serve() {
    std::array<char, 4096> text;
    for (;; way.busy = false) {
        await(way.pipe, POLLIN);
        way.busy = true;
        if (const ssize_t size = read(way.pipe, text.data(), text.size()); size > 0)
            handOn(way.file, text.data(), static_cast<std::size_t>(size));
    }
}

/// Puts a pipe in the place of the descriptor.
template <Way& way>
void open(int descriptor) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return; // the program goes on as it was started
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    way.file = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    way.pipe = ends[0];
    dup2(ends[1], descriptor);
    close(ends[1]);
    bsp::startHostThread(serve<way>);
}

bool areOneFile(int first, int second) {
    struct stat a, b;
    return fstat(first, &a) == 0 && fstat(second, &b) == 0 && a.st_dev == b.st_dev &&
           a.st_ino == b.st_ino;
}

/// A line that is refused is lost as a whole; the library would begin the next one with it.
void loseWhatIsRefused() {
    const auto print = [](void*, const char* text, std::size_t size) {
        const ssize_t printed = write(STDOUT_FILENO, text, size);
        return printed < 0 ? static_cast<ssize_t>(size) : printed;
    };
    if (std::FILE* const output = fopencookie(
            nullptr, "w", {.read = nullptr, .write = print, .seek = nullptr, .close = nullptr})) {
        std::setvbuf(output, nullptr, _IOLBF, 0);
        stdout = output;
    }
}

bool isThrough(const Way& way) {
    int waiting = 0;
    return way.pipe < 0 || (ioctl(way.pipe, FIONREAD, &waiting) == 0 && waiting == 0 && !way.busy);
}

} // namespace

void bsp::decoupleOutput() {
    const bool one = areOneFile(STDOUT_FILENO, STDERR_FILENO);
    open<outputWay>(STDOUT_FILENO);
    if (one)
        dup2(STDOUT_FILENO, STDERR_FILENO);
    else
        open<errorWay>(STDERR_FILENO);
    loseWhatIsRefused();
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_set_death_callback(finishOutput);
#endif
}

void bsp::finishOutput() {
    constexpr timespec PAUSE{0, 1'000'000};
    constexpr int MOST_PAUSES = 200;
    for (int pause = 0; pause < MOST_PAUSES; ++pause) {
        if (isThrough(outputWay) && isThrough(errorWay))
            return;
        nanosleep(&PAUSE, nullptr);
    }
}

void bsp::giveOutputBack() {
    finishOutput();
    if (outputWay.file >= 0)
        dup2(outputWay.file, STDOUT_FILENO);
    if (const Way& way = errorWay.file >= 0 ? errorWay : outputWay; way.file >= 0)
        dup2(way.file, STDERR_FILENO);
}

int bsp::outputFile() {
    return outputWay.file >= 0 ? outputWay.file : STDOUT_FILENO;
}
