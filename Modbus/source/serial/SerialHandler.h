// The slave's serial line: eight data bits, no flow control, bytes between two silences.
//
// A silence ends a frame, but not every silence is the master's: a port hands bytes over by eight
// or so, and a USB adapter every 16 ms.
//
// The setting "modbus-line" names the machine's device. Without one it is a pseudo-terminal of the
// module's own, which lasts as long as the module runs.
#pragma once

#include <blocks/ModbusBlocks.h>

#include <optional>
#include <span>
#include <string>

struct termios;

namespace modbus {

struct LineSettings {
    std::uint32_t baudRate; ///< the index that BAUD_RATE has; 9600 for one that is none
    std::uint32_t parity;
    bool twoStopBits;

    /// Makes a device's options these, and raw.
    void applyTo(termios& options) const;
    /// The time of four characters, in which the line is silent behind a frame; rounded up.
    std::int32_t silenceMs() const;
    /// The longest silence that a receiver may make within a frame, on top of that one.
    std::int32_t holeMs() const;
};

/// Where a master opens the line, or which device it is. Empty when there is none.
std::string linePath();

} // namespace modbus

class CSerialHandler {
public:
    CSerialHandler() = default;
    ~CSerialHandler() { close(); }
    CSerialHandler(const CSerialHandler&) = delete;
    CSerialHandler& operator=(const CSerialHandler&) = delete;

    /// Opens the line and drops what came before; false when it cannot be had.
    bool Init(const modbus::LineSettings& settings);
    /// A thread that waits for the line returns.
    void close();
    bool isOpen() const { return _descriptor >= 0; }

    /// Waits for bytes and answers how many came until the line fell silent, 0 after the time-out.
    /// None when the line is lost.
    std::optional<std::size_t> SerialRead(std::span<std::uint8_t> buffer);
    /// The same for what follows: the wait is only as long as a receiver holds bytes back.
    std::optional<std::size_t> SerialReadOn(std::span<std::uint8_t> buffer);
    /// False when the line has not taken all of it within the time-out.
    bool SerialWrite(std::span<const std::uint8_t> bytes);

private:
    std::optional<std::size_t> read(std::span<std::uint8_t> buffer, std::int32_t firstByteMs);

    int _descriptor = -1;
    std::int32_t _silenceMs = 0;
    std::int32_t _holeMs = 0;
};
