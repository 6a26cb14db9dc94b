#include "CommPort.h"

#include <Platform/Rtos.h>
#include <Redund/ModbusControls.h>
#include <blocks/Instances.h>

using namespace modbus;

namespace {

constexpr std::uint32_t STACK_SIZE = 10000;
constexpr std::uint32_t TIME_SLICE = 10;
constexpr std::uint32_t LINE_PRIORITY = 7, TCP_PRIORITY = 8;

} // namespace

const blocks::MbcfStatic& modbus::presentSettings() {
    static constexpr blocks::MbcfStatic DEFAULTS{};
    const blocks::MbcfStatic* const settings = blocks::modbusSettings();
    return settings ? *settings : DEFAULTS;
}

CCommPort::CCommPort(const blocks::MbcfStatic& record)
    : _slaveAddress(record.deviceAddress), _serial(record), _server(record.deviceAddress) {}

template <CCommPort::Task Body>
void CCommPort::startThread(const char* name, std::uint32_t priority) {
    using Share = std::shared_ptr<CCommPort>;
    const auto entry = [](std::uintptr_t given) {
        const std::unique_ptr<Share> share(reinterpret_cast<Share*>(given));
        (share->get()->*Body)();
    };
    RTOS_CreateThread(entry, reinterpret_cast<std::uintptr_t>(new Share(shared_from_this())), name,
                      STACK_SIZE, TIME_SLICE, priority);
}

void CCommPort::CreateModbusThreads() {
    _running = true;
    startThread<&CCommPort::Serial_Slave_Task>("MB_SER_SLAV", LINE_PRIORITY);
    startThread<&CCommPort::Accept_TCP_Task>("MB_ACCEPTCP", TCP_PRIORITY);
}

void CCommPort::TerminateModbusThreads() {
    _running = false;
    _serial.close();
    _server.close();
}

void CCommPort::Serial_Slave_Task() {
    Buffer request, answer;
    while (_running) {
        const std::size_t length = _serial.Receive_Frame_Serial(request);
        if (!_running)
            break;
        modbusControls().RedCheckSlaveCommunication(length);
        if (!modbusControls().RedAbleToAnswerSerialSlave())
            continue;
        if (const auto size = respond(Form::Rtu, _slaveAddress, {request.data(), length}, answer))
            _serial.Send_Frame_Serial(size, answer);
    }
}

void CCommPort::Accept_TCP_Task() {
    for (bool receiving = false; _running;)
        if (_server.acceptNext() && !std::exchange(receiving, true))
            startThread<&CCommPort::Receive_TCP_Task>("MB_RECV_TCP", TCP_PRIORITY);
}

void CCommPort::Receive_TCP_Task() {
    while (_running)
        _server.serveNext();
}
