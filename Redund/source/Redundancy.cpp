#include <Redund/Redundancy.h>

namespace {

bool started = false;
bool hasTheBus = false;
std::uint8_t hasJustTakenOver = RED_FALSE;

std::uint8_t redBoolean(bool value) { return value ? RED_TRUE : RED_FALSE; }

void startAlone() {
    started = true;
    hasTheBus = true;
}

} // namespace

void RedundancyFirstStartUp() { startAlone(); }
void RedundancyNotFirstStartUp() { startAlone(); }
void RedWaitSynchronismComplete() {}
void RedSignalizeEndOfInitHseStack() {}

std::uint8_t RedCanExecuteBlock(std::uint8_t) { return redBoolean(started); }
std::uint8_t RedDeviceRoleIsPrimary() { return redBoolean(started); }
std::uint8_t RedDeviceRoleIsSecondary() { return RED_FALSE; }
std::uint8_t RedDeviceRoleIsPrimaryAndHasTheBus() { return started && hasTheBus ? 2 : 0; }
std::uint8_t RedundDeviceIsStandAlone() { return redBoolean(started); }
std::uint8_t RedIsCommunicatingWithPartner() { return RED_FALSE; }
std::uint8_t RedGetRole() { return started ? 2 : 0; }
std::uint32_t RedGetRemoteSerialNumber() { return 0; }

std::uint8_t RedGetHasJustTakenOver() { return hasJustTakenOver; }
void RedSetHasJustTakenOver(std::uint8_t flag) { hasJustTakenOver = flag; }

std::uint8_t ucFB_Sch_Sync = RED_FALSE;

std::uint8_t RedIs1131CyclicTransferAllowed(std::uint8_t) { return RED_FALSE; }
std::uint8_t RedMake1131CyclicTransfer() { return RED_FALSE; }
std::uint32_t RedGetTimeInMsToSync1131() { return 1000000; }
std::uint32_t Red1131DifRef() { return 10; }
void RedSetLS_TransferencePending() {}
void RedSetFS_TransferencePending() {}
void RedSetStartOf1131Download() {}
void RedSetEndOf1131Download() {}
