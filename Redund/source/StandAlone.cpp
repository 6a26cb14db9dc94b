// The answers of a module without the machinery of a pair: it acts as soon as it has the bus.

#include <Redund/Machinery.h>

#include <Platform/Eeprom.h>
#include <Platform/HostInterface.h>
#include <Platform/Rtos.h>

namespace redund {
namespace {

bool (*tryAcquireBus)() = nullptr;
bool started = false;
bool hasTheBus = false; ///< the last answer of the bus

/// Another module may have the bus of a shared rack. It passes on when that one gives it up or
/// dies: ask again until then.
void askForTheBus(std::uintptr_t) {
    static RtosTimer* const retry =
        RTOS_CreateTimer("Bus request", askForTheBus, 0, 1000, 0, false);
    hasTheBus = tryAcquireBus();
    if (!hasTheBus)
        RTOS_TimerChangeState(retry, true);
}

} // namespace

void connectBus(bool (*tryAcquire)()) {
    tryAcquireBus = tryAcquire;
}

void StandAlone::startUp(bool) {
    started = true;
    if (tryAcquireBus)
        askForTheBus(0);
}

bool StandAlone::isPrimary() const {
    return started;
}

Readiness StandAlone::readiness() const {
    return started && hasTheBus ? Readiness::ActiveWithBus : Readiness::None;
}

PairStatus StandAlone::pairStatus() const {
    if (!started)
        return {};
    static const auto address = std::to_array(hostInterface(0).address);
    return {
        RedSyncStatus::StandAlone,
        {.serialNumber = static_cast<std::uint16_t>(HrdwGetSerialNumber()), .address = address}};
}

} // namespace redund
