// The serial line to the partner: 115200 baud, 8 data bits, no parity, 2 stop bits.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <span>
#include <string>

/// A device that cannot be opened, or goes away, is a cable that is not plugged in: it is looked
/// for again and again.
class SyncLine {
public:
    /// False when the device is not there now.
    bool open(const std::string& device);
    /// Returns when the line has carried what was written before and has taken these bytes.
    void write(std::span<const std::uint8_t> bytes);
    /// Waits for the next byte.
    std::uint8_t SerGetByte();

private:
    bool SerInit();
    void fill();

    std::string _device;
    int _hCh0 = -1;
    std::chrono::nanoseconds _freeAt{};
    std::array<std::uint8_t, 100> _received;
    std::span<const std::uint8_t> _unread;
};
