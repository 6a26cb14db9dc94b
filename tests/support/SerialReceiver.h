// What lies between a master and the module on a real serial line: a receiver that hands the bytes
// over in portions. It holds a frame up in the middle for longer than the line is silent behind
// one.
#pragma once

#include <Platform/Rtos.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <unistd.h>
#include <vector>

class SerialReceiver {
public:
    enum Kind {
        Port,       ///< a PC's: at 8 bytes, or after the time of 4 characters without one
        UsbAdapter, ///< every 16 ms
    };

    /// The descriptor is the sender's end of the module's line. The adapter's period began `phase`
    /// ms before each call.
    SerialReceiver(Kind kind, int descriptor, double bitsPerSecond, double phase = 0)
        : _kind(kind), _descriptor(descriptor), _character(11000 / bitsPerSecond), _phase(phase) {}

    /// Carries the frames, with the time of 4 characters between two. Returns with the last byte.
    void carry(const std::vector<std::vector<std::uint8_t>>& frames) {
        const std::uint32_t start = RTOS_GetTicks();
        double now = 0, due = 0;
        for (const auto& frame : frames) {
            for (const std::uint8_t byte : frame) {
                now += _character;
                if (now > due)
                    handOver(start, due);
                _held.push_back(byte);
                due = _kind == UsbAdapter ? nextPeriod(now) : now + 4 * _character;
                if (_kind == Port && _held.size() == 8)
                    handOver(start, now);
            }
            now += 4 * _character;
        }
        handOver(start, due);
    }

private:
    static constexpr double PERIOD = 16;

    double nextPeriod(double ms) const {
        return std::ceil((ms + _phase) / PERIOD) * PERIOD - _phase;
    }

    void handOver(std::uint32_t start, double ms) {
        if (_held.empty())
            return;
        const auto passed = static_cast<std::int32_t>(RTOS_GetTicks() - start);
        RTOS_Sleep(std::max(static_cast<std::int32_t>(std::ceil(ms)) - passed, 0));
        // A line that takes nothing is the module's fault, and the test sees it by itself.
        [[maybe_unused]] const ssize_t written = write(_descriptor, _held.data(), _held.size());
        _held.clear();
    }

    const Kind _kind;
    const int _descriptor;
    const double _character; ///< ms, with start, parity and stop bit
    const double _phase;
    std::vector<std::uint8_t> _held;
};
