#include <Redund/Redundancy.h>

#include <Platform/Records.h>
#include <Redund/Machinery.h>

namespace {

redund::StandAlone standAlone;
redund::StandAlone* machinery = &standAlone;
redund::AnswerListener stackListener = nullptr;
std::uint8_t hasJustTakenOver = RED_FALSE;

std::uint8_t redBoolean(bool value) {
    return value ? RED_TRUE : RED_FALSE;
}

template <typename Record>
void askPartner(redund::PartnerCommand command, const Record& values) {
    machinery->askPartner(command, memoryOf(values));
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
void RedMacrocycleBegins() {
    machinery->macrocycleBegins();
}
void RedLadderBlockHasExecuted() {
    machinery->ladderBlockHasExecuted();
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
bool RedIsPartnersAddress(const std::array<std::uint8_t, 4>& address) {
    return machinery->isPartnersAddress(address);
}
redund::PairStatus RedGetPairStatus() {
    return machinery->pairStatus();
}

std::uint8_t RedHasMirroredSchedule() {
    return redBoolean(machinery->hasMirroredSchedule());
}
std::uint8_t RedGetHasJustTakenOver() {
    return hasJustTakenOver;
}
void RedSetHasJustTakenOver(std::uint8_t flag) {
    hasJustTakenOver = flag;
}

std::uint8_t RedundGetDeviceRedundancyState() {
    return machinery->isPrimary() ? 6 : machinery->isSecondary() ? 10 : 255;
}
void RedundHSESubscriptionTimeoutInd() {
    machinery->hseSubscriptions(false);
}
void RedundHSESubscriptionRecoveryInd() {
    machinery->hseSubscriptions(true);
}

void redund::connectStack(AnswerListener listener) {
    stackListener = listener;
}
void redund::answerStack(PartnerCommand command, std::uint32_t result, std::uint32_t reason) {
    if (stackListener)
        stackListener(command, result, reason);
}
void RedundRemoteSetAssignInfoReq(const redund::Assignment& assignment) {
    askPartner(redund::PartnerCommand::SetAssignment, assignment);
}
void RedundRemoteClearAssignmentInfReq() {
    machinery->askPartner(redund::PartnerCommand::ClearAssignment, {});
}
void RedundSwitchOverReq() {
    machinery->askPartner(redund::PartnerCommand::SwitchOver, {});
}
void RedundRemoteLanPutInfReq(const redund::LanInformation& information) {
    askPartner(redund::PartnerCommand::LanPut, information);
}
void RedundLocalSetAssignmentFinishInd() {
    machinery->assignmentFinished();
}
void RedundLocalSetAssignmentInfResp(std::uint32_t result, std::uint32_t reason) {
    machinery->answerPartner(redund::PartnerCommand::SetAssignment, result, reason);
}
void RedundLocalClearAssignmentInfResp(std::uint32_t result, std::uint32_t reason) {
    machinery->answerPartner(redund::PartnerCommand::ClearAssignment, result, reason);
}
void RedundLocalLanPutInfResp(std::uint32_t result, std::uint32_t reason) {
    machinery->answerPartner(redund::PartnerCommand::LanPut, result, reason);
}

std::uint8_t RedIs1131CyclicTransferAllowed(std::uint8_t run) {
    return redBoolean(machinery->is1131CyclicTransferAllowed(run));
}
std::uint8_t RedMake1131CyclicTransfer() {
    return redBoolean(machinery->make1131CyclicTransfer());
}
void RedApply1131Data() {
    machinery->apply1131Data();
}
std::uint32_t RedGetTimeInMsToSync1131() {
    return machinery->timeInMsToSync1131();
}
std::uint32_t Red1131DifRef() {
    return machinery->difRef1131();
}
bool RedLogs1131Commands() {
    return machinery->logs1131Commands();
}
void RedNote1131Write(std::uint8_t kind, std::uint16_t index) {
    machinery->note1131Write(kind, index);
}
std::uint8_t RedForward1131WriteToPrimary(const Write1131& write) {
    return machinery->forward1131Write(write) ? RED_TRUE : RED_FALSE;
}
std::uint8_t Red1131Write(const Write1131& write) {
    return machinery->mirror1131Write(write) ? RED_TRUE : RED_FALSE;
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
