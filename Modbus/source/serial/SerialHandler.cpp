#include "serial/SerialHandler.h"

#include <bsp/Descriptor.h>
#include <bsp/KeptMemory.h>
#include <bsp/Settings.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <termios.h>
#include <unistd.h>
#include <utility>

using namespace modbus;

namespace {

settings::Path device("modbus-line", "",
                      "serial device on which Modbus RTU is served; without one a pseudo-terminal, "
                      "linked as com1 in the state directory");

constexpr int OPEN_FLAGS = O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC;
constexpr std::int32_t TIME_OUT_MS = 10000;
constexpr std::uint32_t SILENT_BITS = 4 * 11; ///< with start, parity and stop bit
constexpr std::int32_t LEAST_HOLE_MS = 30;

struct Rate {
    std::uint32_t bitsPerSecond;
    speed_t speed;
};
constexpr Rate RATES[] = {{110, B110},     {300, B300},     {600, B600},      {1200, B1200},
                          {2400, B2400},   {4800, B4800},   {9600, B9600},    {19200, B19200},
                          {38400, B38400}, {57600, B57600}, {115200, B115200}};

const Rate& rateOf(std::uint32_t index) {
    return RATES[index < std::size(RATES) ? index : blocks::STANDARD_BAUD_RATE];
}

struct PseudoTerminal {
    PseudoTerminal() {
        if (unlockpt(moduleEnd) != 0)
            return;
        path = ptsname(moduleEnd);
        mastersEnd = open(path.c_str(), OPEN_FLAGS);
        if (!bsp::stateDirectory())
            return;
        const auto link = std::filesystem::path(bsp::stateDirectory()) / "com1";
        if (std::error_code ignored; is_symlink(symlink_status(link, ignored)))
            unlink(link.c_str());
        if (symlink(path.c_str(), link.c_str()) == 0)
            path = link;
    }

    const int moduleEnd = posix_openpt(OPEN_FLAGS);
    int mastersEnd = -1; ///< held open: without that the module's end fails between two masters
    std::string path;
};

const PseudoTerminal& ownLine() {
    static const PseudoTerminal line;
    return line;
}

int openLine() {
    return device.value().empty() ? fcntl(ownLine().moduleEnd, F_DUPFD_CLOEXEC, 0)
                                  : open(device.value().c_str(), OPEN_FLAGS);
}

} // namespace

std::string modbus::linePath() {
    return device.value().empty() ? ownLine().path : device.value();
}

void LineSettings::applyTo(termios& options) const {
    cfmakeraw(&options);
    cfsetspeed(&options, rateOf(baudRate).speed);
    options.c_iflag &= ~(IXOFF | IXANY);
    options.c_cflag &= ~(PARODD | CSTOPB | CRTSCTS);
    options.c_cflag |= CLOCAL | CREAD | (twoStopBits ? CSTOPB : 0);
    if (parity != blocks::PARITY_NONE)
        options.c_cflag |= PARENB | (parity == blocks::PARITY_ODD ? PARODD : 0);
}

std::int32_t LineSettings::silenceMs() const {
    return static_cast<std::int32_t>(SILENT_BITS * 1000 / rateOf(baudRate).bitsPerSecond + 1);
}

/// A port holds up to eleven characters back, a USB adapter 16 ms.
std::int32_t LineSettings::holeMs() const {
    return std::max(LEAST_HOLE_MS, 2 * silenceMs());
}

bool CSerialHandler::Init(const LineSettings& settings) {
    _descriptor = openLine();
    termios options;
    if (tcgetattr(_descriptor, &options) != 0) {
        close();
        return false;
    }
    settings.applyTo(options);
    // A pseudo-terminal has no parity, and takes the rest.
    if (tcsetattr(_descriptor, TCSANOW, &options) != 0 && errno != EINVAL)
        std::printf("\nSIO_HW_OPTS_SET, can't set option\n");
    tcflush(_descriptor, TCIFLUSH);
    _silenceMs = settings.silenceMs();
    _holeMs = settings.holeMs();
    return true;
}

void CSerialHandler::close() {
    if (!isOpen())
        return;
    processor::wakeWaiters(_descriptor);
    tcflush(_descriptor, TCOFLUSH); // or closing a slow device would wait for it
    ::close(std::exchange(_descriptor, -1));
}

std::optional<std::size_t> CSerialHandler::SerialRead(std::span<std::uint8_t> buffer) {
    return read(buffer, TIME_OUT_MS);
}

std::optional<std::size_t> CSerialHandler::SerialReadOn(std::span<std::uint8_t> buffer) {
    return read(buffer, _holeMs);
}

std::optional<std::size_t> CSerialHandler::read(std::span<std::uint8_t> buffer,
                                                std::int32_t firstByteMs) {
    std::size_t size = 0;
    while (size < buffer.size() && isOpen() &&
           processor::awaitDescriptor(_descriptor, POLLIN, size == 0 ? firstByteMs : _silenceMs)) {
        const ssize_t count = ::read(_descriptor, &buffer[size], buffer.size() - size);
        if (count > 0)
            size += static_cast<std::size_t>(count);
        else if (count == 0 || errno != EAGAIN)
            return std::nullopt;
    }
    return size;
}

bool CSerialHandler::SerialWrite(std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        if (const ssize_t count = write(_descriptor, bytes.data(), bytes.size()); count > 0)
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        else if (errno != EAGAIN || !processor::awaitDescriptor(_descriptor, POLLOUT, TIME_OUT_MS))
            return false;
    }
    return true;
}
