// A right CRC says that a frame is whole; a silence only says that it may be. At a silence without
// a sound frame the bytes are kept, and more may follow. What came ahead of a request does not
// swallow it: another slave's torn answer, or a whole one that the receiver handed over together
// with it.

#include "serial/ModbusSerial.h"

#include <Platform/Crc.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>

#include <algorithm>
#include <cstdio>

namespace {

using Crc = le16;
using Bytes = std::span<const std::uint8_t>;

constexpr std::size_t LONGEST_RTU_FRAME = 255;
constexpr std::uint32_t RETRY_MS = 2000; ///< after the line was lost

ModbusSerialStats serStats;

/// The CRC over a frame with its own CRC is zero.
bool isSound(Bytes frame) {
    return frame.size() > sizeof(Crc) && modbusCrc(frame) == 0;
}

} // namespace

ModbusSerialStats getModbusStats() {
    return serStats;
}

void resetModbusStats() {
    serStats = {};
}

CModbusSerial::CModbusSerial(const blocks::MbcfStatic& record)
    : _settings{record.baudRate, record.parity, record.stopBits != 0} {
    resetModbusStats();
    if (!_handler.Init(_settings))
        std::printf("\n Port NOT opened and CSerialHandler NOT initiated "
                    "\n CModbusSerial::Initiate() -> cannot initialize CSerialHandler\n");
}

void CModbusSerial::close() {
    _closed = true;
    _handler.close();
}

// --- a line that comes and goes ------------------------------------------------------------------

/// Lets go of the device, so that it gets its old name when it is plugged again.
void CModbusSerial::lose() {
    _handler.close();
    if (!std::exchange(_lost, true))
        UdpLogMsg("The Modbus line %s is lost. It is tried again every %u s.",
                  modbus::linePath().c_str(), RETRY_MS / 1000);
}

void CModbusSerial::awaitLine() {
    RTOS_Sleep(RETRY_MS);
    if (!_closed && !_handler.Init(_settings))
        lose();
}

// --- frames --------------------------------------------------------------------------------------

/// All that has been collected, if that is a frame, or the request at its end.
std::span<const std::uint8_t> CModbusSerial::lastFrame() const {
    const Bytes all(_collected.data(), _size);
    if (isSound(all))
        return all;
    for (std::size_t start = 1; start + sizeof(Crc) < all.size(); ++start) {
        const Bytes rest = all.subspan(start);
        const std::size_t length = rest.size() - sizeof(Crc);
        if (modbus::requestLength(rest.first(length)) == length && isSound(rest))
            return rest;
    }
    return {};
}

/// Drops the oldest bytes, and counts them.
void CModbusSerial::forget(std::size_t count) {
    if (count >= sizeof(Crc))
        serStats.bytesReceived += static_cast<std::uint32_t>(count - sizeof(Crc));
    else if (count > 0)
        ++serStats.failedReceptions;
    std::copy(_collected.begin() + count, _collected.begin() + _size, _collected.begin());
    _size -= count;
}

/// Waits for more bytes; false when none come.
bool CModbusSerial::collect() {
    const auto room = std::span(_collected).subspan(_size);
    const auto count = _size == 0 ? _handler.SerialRead(room) : _handler.SerialReadOn(room);
    if (_closed)
        return false;
    if (!count) {
        ++serStats.failedReceptions;
        lose();
        return false;
    }
    _lost = false;
    _size += *count;
    return *count > 0;
}

std::size_t CModbusSerial::Receive_Frame_Serial(modbus::Buffer& frame) {
    if (!_handler.isOpen())
        awaitLine();
    while (_handler.isOpen() && collect()) {
        if (const Bytes found = lastFrame(); !found.empty()) {
            std::ranges::copy(found, frame.begin());
            forget(_size);
            return found.size() - sizeof(Crc);
        }
        if (_size > LONGEST_RTU_FRAME) {
            forget(_size - LONGEST_RTU_FRAME);
            return 0;
        }
    }
    forget(_size);
    return 0;
}

void CModbusSerial::Send_Frame_Serial(std::size_t length, modbus::Buffer& frame) {
    const std::span room(frame);
    ByteWriter(room.subspan(length)).put(Crc{modbusCrc(room.first(length))});
    if (const auto whole = room.first(length + sizeof(Crc)); _handler.SerialWrite(whole))
        serStats.bytesSent += static_cast<std::uint32_t>(whole.size());
}
