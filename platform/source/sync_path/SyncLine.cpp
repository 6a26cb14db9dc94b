#include "sync_path/SyncLine.h"

#include <Platform/Rtos.h>
#include <bsp/Clock.h>
#include <bsp/Descriptor.h>

#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>
#include <utility>

namespace {

using namespace std::chrono;

constexpr nanoseconds BYTE_TIME = 11 * nanoseconds(1s) / 115200;
constexpr std::uint32_t FULL_PAUSE_MS = 40;
constexpr int FULL_RETRIES = 10;
constexpr std::uint32_t MISSING_PAUSE_MS = 100;

} // namespace

bool SyncLine::open(const std::string& device) {
    _device = device;
    return SerInit();
}

bool SyncLine::SerInit() {
    const int opened = ::open(_device.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    termios line;
    if (tcgetattr(opened, &line) != 0) {
        close(opened);
        return false;
    }
    cfmakeraw(&line);
    cfsetspeed(&line, B115200);
    line.c_cflag = (line.c_cflag | CSTOPB | CLOCAL | CREAD) & ~CRTSCTS;
    tcsetattr(opened, TCSANOW, &line);
    tcflush(opened, TCIFLUSH);
    _hCh0 = opened;
    return true;
}

void SyncLine::write(std::span<const std::uint8_t> bytes) {
    // The machine's driver would take seconds' worth, behind which urgent frames would wait.
    if (const auto busy = floor<milliseconds>(_freeAt - bsp::now()); busy > 0ms)
        RTOS_Sleep(static_cast<std::uint32_t>(busy.count()));
    _freeAt = std::max(_freeAt, bsp::now()) + BYTE_TIME * std::ssize(bytes);
    for (int retries = FULL_RETRIES; !bytes.empty();) {
        if (const ssize_t written = ::write(_hCh0, bytes.data(), bytes.size()); written > 0)
            bytes = bytes.subspan(static_cast<std::size_t>(written));
        else if (errno == EAGAIN && retries-- > 0)
            RTOS_Sleep(FULL_PAUSE_MS);
        else
            return;
    }
}

std::uint8_t SyncLine::SerGetByte() {
    while (_unread.empty())
        fill();
    return std::exchange(_unread, _unread.subspan(1)).front();
}

void SyncLine::fill() {
    if (_hCh0 < 0) {
        RTOS_Sleep(MISSING_PAUSE_MS);
        SerInit();
        return;
    }
    processor::awaitDescriptor(_hCh0, POLLIN);
    if (const ssize_t count = read(_hCh0, _received.data(), _received.size()); count > 0) {
        _unread = std::span(_received).first(static_cast<std::size_t>(count));
    } else if (count == 0 || (errno != EAGAIN && errno != EINTR)) {
        processor::wakeWaiters(_hCh0);
        close(std::exchange(_hCh0, -1));
    }
}
