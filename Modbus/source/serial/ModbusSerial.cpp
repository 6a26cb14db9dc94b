#include "serial/ModbusSerial.h"

#include <1131/LadderHW.h>

#include <cstdio>

namespace {

using Crc = le16;

constexpr std::size_t LONGEST_RTU_FRAME = 255;
constexpr std::uint32_t DEAD_LINE_PAUSE_MS = 100;

ModbusSerialStats serStats;

} // namespace

void getModbusStats(ModbusSerialStats* record, std::uint8_t slot) {
    *record = slot == 0 ? serStats : ModbusSerialStats{};
}

void resetModbusStats() {
    serStats = {};
}

CModbusSerial::CModbusSerial(const blocks::MbcfStatic& record) {
    resetModbusStats();
    if (_handler.Init({record.baudRate, record.parity, record.stopBits != 0}) != 0)
        std::printf("\n CModbusSerial::Initiate() -> cannot initialize CSerialHandler\n");
}

std::size_t CModbusSerial::Receive_Frame_Serial(modbus::Buffer& frame) {
    if (!_handler.isOpen()) {
        RTOS_Sleep(DEAD_LINE_PAUSE_MS);
        return 0;
    }
    const int count = _handler.SerialRead(std::span(frame).first(LONGEST_RTU_FRAME));
    if (count == 0 || !_handler.isOpen())
        return 0;
    if (count < int{sizeof(Crc)}) {
        ++serStats.failedReceptions;
        if (count < 0)
            RTOS_Sleep(DEAD_LINE_PAUSE_MS);
        return 0;
    }
    ByteReader in(frame);
    const auto data = in.bytes(count - sizeof(Crc));
    serStats.bytesReceived += static_cast<std::uint32_t>(data.size());
    return in.take<Crc>() == CLadderHW::CRC_Calc(data) ? data.size() : 0;
}

void CModbusSerial::Send_Frame_Serial(std::size_t length, modbus::Buffer& frame) {
    const std::span room(frame);
    ByteWriter(room.subspan(length)).put(Crc{CLadderHW::CRC_Calc(room.first(length))});
    if (const auto whole = room.first(length + sizeof(Crc)); _handler.SerialWrite(whole))
        serStats.bytesSent += static_cast<std::uint32_t>(whole.size());
}
