// RTU frames on the line: their CRC, and the statistics.
#pragma once

#include "Engine.h"
#include "serial/SerialHandler.h"

class CModbusSerial {
public:
    /// Opens the line with the block's settings, and clears the statistics. A line that cannot be
    /// opened stays silent.
    explicit CModbusSerial(const blocks::MbcfStatic& record);
    void close() { _handler.close(); }

    /// Waits for a frame and answers its length without the CRC; 0 when no sound one came.
    std::size_t Receive_Frame_Serial(modbus::Buffer& frame);
    /// Puts the CRC behind `length` bytes, and sends them.
    void Send_Frame_Serial(std::size_t length, modbus::Buffer& frame);

private:
    CSerialHandler _handler;
};
