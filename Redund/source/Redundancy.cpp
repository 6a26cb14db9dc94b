#include <Redund/Redundancy.h>

#include <Redund/Machinery.h>

namespace {

redund::StandAlone standAlone;
redund::StandAlone* machinery = &standAlone;
std::uint8_t hasJustTakenOver = RED_FALSE;

std::uint8_t redBoolean(bool value) {
    return value ? RED_TRUE : RED_FALSE;
}

} // namespace

void redund::connect(StandAlone& connected) {
    machinery = &connected;
}

void RedundancyFirstStartUp() {
    machinery->startUp(true);
}
void RedundancyNotFirstStartUp() {
    machinery->startUp(false);
}
void RedWaitSynchronismComplete() {
    machinery->waitSynchronismComplete();
}
void RedSignalizeEndOfInitHseStack() {
    machinery->endOfInitHseStack();
}

std::uint8_t RedCanExecuteBlock(std::uint8_t blockType) {
    return redBoolean(machinery->canExecuteBlock(blockType));
}
std::uint8_t RedDeviceRoleIsPrimary() {
    return redBoolean(machinery->isPrimary());
}
std::uint8_t RedDeviceRoleIsSecondary() {
    return redBoolean(machinery->isSecondary());
}
std::uint8_t RedDeviceRoleIsPrimaryAndHasTheBus() {
    return static_cast<std::uint8_t>(machinery->readiness());
}
std::uint8_t RedundDeviceIsStandAlone() {
    return redBoolean(machinery->isStandAlone());
}
std::uint8_t RedIsCommunicatingWithPartner() {
    return redBoolean(machinery->isCommunicatingWithPartner());
}
std::uint8_t RedGetRole() {
    return machinery->isPrimary() ? 2 : machinery->isSecondary() ? 1 : 0;
}
std::uint32_t RedGetRemoteSerialNumber() {
    return machinery->remoteSerialNumber();
}

std::uint8_t RedGetHasJustTakenOver() {
    return hasJustTakenOver;
}
void RedSetHasJustTakenOver(std::uint8_t flag) {
    hasJustTakenOver = flag;
}

std::uint8_t ucFB_Sch_Sync = RED_FALSE;

std::uint8_t RedIs1131CyclicTransferAllowed(std::uint8_t run) {
    return redBoolean(machinery->is1131CyclicTransferAllowed(run));
}
std::uint8_t RedMake1131CyclicTransfer() {
    return redBoolean(machinery->make1131CyclicTransfer());
}
std::uint32_t RedGetTimeInMsToSync1131() {
    return machinery->timeInMsToSync1131();
}
std::uint32_t Red1131DifRef() {
    return machinery->difRef1131();
}
void RedSetLS_TransferencePending() {
    machinery->lsTransferencePending();
}
void RedSetFS_TransferencePending() {
    machinery->fsTransferencePending();
}
void RedSetStartOf1131Download() {
    machinery->startOf1131Download();
}
void RedSetEndOf1131Download() {
    machinery->endOf1131Download();
}
