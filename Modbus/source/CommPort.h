// The slave of one applied configuration: its line, its TCP server and their threads.
//
// Ending it waits for nobody, so it does not hold the blocks up. It closes everything at once,
// which wakes the threads; one that waits for the partner still finishes its write. They leave when
// they have the processor again, and the last of them takes the object along.
#pragma once

#include "serial/ModbusSerial.h"
#include "tcp/TcpServer.h"
#include <blocks/ModbusBlocks.h>

#include <memory>

class CCommPort : public std::enable_shared_from_this<CCommPort> {
public:
    /// Opens the line with the settings of the record.
    explicit CCommPort(const blocks::MbcfStatic& record);

    void CreateModbusThreads();
    void TerminateModbusThreads();
    bool hasThreads() const { return _running; }

private:
    using Task = void (CCommPort::*)();
    template <Task Body>
    void startThread(const char* name, std::uint32_t priority);

    void Serial_Slave_Task();
    void Accept_TCP_Task();
    void Receive_TCP_Task();

    const std::uint8_t _slaveAddress;
    CModbusSerial _serial;
    modbus::TcpServer _server;
    bool _running = false;
};

namespace modbus {

/// The settings as they are now: the MBCF block's, or without one the defaults. Good until the next
/// kernel call.
const blocks::MbcfStatic& presentSettings();

} // namespace modbus
