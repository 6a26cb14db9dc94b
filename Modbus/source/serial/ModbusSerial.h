// RTU frames on the line: where they begin and end, their CRC, and the statistics.
#pragma once

#include "Engine.h"
#include "serial/SerialHandler.h"

class CModbusSerial {
public:
    /// Opens the line with the block's settings, and clears the statistics. A line that cannot be
    /// opened, or is lost, is opened as soon as it is there.
    explicit CModbusSerial(const blocks::MbcfStatic& record);
    /// For good. A thread that waits for the line returns.
    void close();

    /// Waits for a frame and answers its length without the CRC; 0 when no sound one came.
    std::size_t Receive_Frame_Serial(modbus::Buffer& frame);
    /// Puts the CRC behind `length` bytes, and sends them.
    void Send_Frame_Serial(std::size_t length, modbus::Buffer& frame);

private:
    void awaitLine();
    void lose();
    bool collect();
    std::span<const std::uint8_t> lastFrame() const;
    void forget(std::size_t count);

    const modbus::LineSettings _settings;
    CSerialHandler _handler;
    bool _closed = false;
    bool _lost = false; ///< which the log has been told

    modbus::Buffer _collected; ///< bytes that are no frame yet
    std::size_t _size = 0;
};
