// The answers of a module without the machinery of a pair: it acts as soon as it has the bus.

#include <Redund/Redundancy.h>

#include <Platform/Eeprom.h>
#include <Platform/HostInterface.h>
#include <Platform/Rtos.h>

namespace redund {
namespace {

Redundancy standAlone;
Redundancy* connected = &standAlone;

bool (*tryAcquireBus)() = nullptr;
bool started = false;
bool hasTheBus = false; ///< the last answer of the bus

/// Another module may have the bus of a shared rack. It passes on when that one gives it up or
/// dies: ask again until then.
void askForTheBus(std::uintptr_t) {
    static RtosTimer* const retry =
        RTOS_CreateTimer("Bus request", askForTheBus, 0, 1000, 0, TimerState::Stopped);
    hasTheBus = tryAcquireBus();
    if (!hasTheBus)
        RTOS_TimerChangeState(retry, TimerState::Running);
}

} // namespace

void connect(Redundancy& machinery) {
    connected = &machinery;
}

void connectBus(bool (*tryAcquire)()) {
    tryAcquireBus = tryAcquire;
}

void Redundancy::RedundancyFirstStartUp() {
    started = true;
    if (tryAcquireBus)
        askForTheBus(0);
}

RedundancyRole Redundancy::role() const {
    return started ? ACTIVE_RED : NO_ROLE;
}

Readiness Redundancy::RedDeviceRoleIsPrimaryAndHasTheBus() const {
    return started && hasTheBus ? Readiness::ActiveWithBus : Readiness::None;
}

PairStatus Redundancy::pairStatus() const {
    if (!started)
        return {};
    static const auto address = std::to_array(hostInterface(0).address);
    return {
        RedSyncStatus::StandAlone,
        {.serialNumber = static_cast<std::uint16_t>(HrdwGetSerialNumber()), .address = address}};
}

void Redundancy::askPartner(PartnerCommand command, std::span<const std::uint8_t>) {
    answerStack(command, COMMAND_FAILED,
                command == PartnerCommand::SwitchOver ? NOT_SYNCHRONISED : NO_PARTNER);
}

} // namespace redund

redund::Redundancy& redundancy() {
    return *redund::connected;
}
