// The redundancy of a module that stands alone.

#include <Redund/Redundancy.h>

#include <Platform/Rtos.h>
#include <rackio/ModuleBus.h>

namespace {

bool started = false;
bool hasTheBus = false; ///< the answer of the last IMBTryAcquireBus
std::uint8_t hasJustTakenOver = RED_FALSE;

std::uint8_t redBoolean(bool value) {
    return value ? RED_TRUE : RED_FALSE;
}

/// Another module may have the bus of a shared rack. It passes on when that one gives it up or
/// dies: ask again until then.
void askForTheBus(std::uintptr_t) {
    static RtosTimer* const retry =
        RTOS_CreateTimer("Bus request", askForTheBus, 0, 1000, 0, false);
    hasTheBus = IMBTryAcquireBus();
    if (!hasTheBus)
        RTOS_TimerChangeState(retry, true);
}

void startAlone() {
    started = true;
    askForTheBus(0);
}

} // namespace

void RedundancyFirstStartUp() {
    startAlone();
}
void RedundancyNotFirstStartUp() {
    startAlone();
}
void RedWaitSynchronismComplete() {}
void RedSignalizeEndOfInitHseStack() {}

std::uint8_t RedCanExecuteBlock(std::uint8_t) {
    return redBoolean(started);
}
std::uint8_t RedDeviceRoleIsPrimary() {
    return redBoolean(started);
}
std::uint8_t RedDeviceRoleIsSecondary() {
    return RED_FALSE;
}
std::uint8_t RedDeviceRoleIsPrimaryAndHasTheBus() {
    return started && hasTheBus ? 2 : 0;
}
std::uint8_t RedundDeviceIsStandAlone() {
    return redBoolean(started);
}
std::uint8_t RedIsCommunicatingWithPartner() {
    return RED_FALSE;
}
std::uint8_t RedGetRole() {
    return started ? 2 : 0;
}
std::uint32_t RedGetRemoteSerialNumber() {
    return 0;
}

std::uint8_t RedGetHasJustTakenOver() {
    return hasJustTakenOver;
}
void RedSetHasJustTakenOver(std::uint8_t flag) {
    hasJustTakenOver = flag;
}

std::uint8_t ucFB_Sch_Sync = RED_FALSE;

std::uint8_t RedIs1131CyclicTransferAllowed(std::uint8_t) {
    return RED_FALSE;
}
std::uint8_t RedMake1131CyclicTransfer() {
    return RED_FALSE;
}
std::uint32_t RedGetTimeInMsToSync1131() {
    return 1000000;
}
std::uint32_t Red1131DifRef() {
    return 10;
}
void RedSetLS_TransferencePending() {}
void RedSetFS_TransferencePending() {}
void RedSetStartOf1131Download() {}
void RedSetEndOf1131Download() {}
