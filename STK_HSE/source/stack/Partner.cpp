// The doors through which the hot-standby redundancy enters the stack.

#include <HseSmk/Partner.h>

#include "stack/Ean.h"
#include <CommLib/Persistence.h>
#include <CommLib/Trace.h>
#include <HseNma/NmibImages.h>
#include <HseOd/Smib.h>

using namespace hse;

namespace {

HSE_COUNTER(restartHseTimerCount);

/// Runs the action under the stack's lock, if the stack runs.
template <typename Action>
void inStack(Action action) {
    const StackLock lock;
    if (pEan && pEan->isRunning())
        action(*pEan);
}

void tellSmk(SmkEventCode code, std::uint32_t result = 0, std::uint32_t reason = 0) {
    inStack([=](CEan& stack) { stack.smk().Op_LO_DispatchSevice_In(code, result, reason); });
}

/// Hands the partner's request to the SMK. The partner waits for an answer, so one that the SMK
/// cannot take now is refused at once; the synchronisation brings what this module has missed.
void submit(std::uint16_t service, Bytes params,
            void (*answer)(std::uint32_t result, std::uint32_t reason)) {
    bool taken = false;
    inStack([&](CEan& stack) { taken = stack.smk().submitLocal(service, params); });
    if (!taken)
        answer(redund::COMMAND_FAILED, redund::NOT_SYNCHRONISED);
}

void answered(redund::PartnerCommand command, std::uint32_t result, std::uint32_t reason) {
    switch (command) {
    case redund::PartnerCommand::SetAssignment:
        return tellSmk(SmkEventCode::RemoteSetAssignRsp, result, reason);
    case redund::PartnerCommand::ClearAssignment:
        return tellSmk(SmkEventCode::RemoteClearAssignRsp, result, reason);
    case redund::PartnerCommand::SwitchOver:
        return tellSmk(SmkEventCode::SwitchOverRsp, result, reason);
    case redund::PartnerCommand::LanPut:
        return inStack([](CEan& stack) { stack.lre().partnerHasAnswered(); });
    }
}

/// The state counter is each module's own, and so is its index of the pair's two.
void restoreSmkImages() {
    Smk::beginAssignment();
    sNonVolRedSmParams = sNonVolRedSmParamsBk;
    sNonVolSmkAttribs.hse_repeatTime = sNonVolSmkAttribsBk.hse_repeatTime;
    sNonVolSmkAttribs.dup_detection_state = sNonVolSmkAttribsBk.dup_detection_state;
    odUpdatePdTag(sDeviceIdentificationBk.pdTag);
    sDeviceIdentification.deviceIndex =
        partnersDeviceIndex(sNonVolRedSmParams.deviceIndex, sDeviceIdentificationBk.deviceIndex);
}

void RestoreHseDatabaseAtStartUp() {
    sNmCharacteristics = sNmCharacteristicsBk;
    sNonVolListHeader = sNonVolListHeaderBk;
    sNonVolSessions = sNonVolSessionsBk;
    sNonVolVcrs = sNonVolVcrsBk;
    restoreSmkImages();
}

bool RestoreHseDatabaseAtSteadyState() {
    restoreSmkImages();
    if (!_theNma || !_theNma->UpdateSecondaryDevice()) {
        HSE_FAILURE(MODULE_STANDBY, "Invalid NMA Agent or invalid data was received.");
        return false;
    }
    SetContextChanging();
    return true;
}

} // namespace

void hse::connectPartner() {
    redund::connectStack(answered);
}

void RedundantDeviceIsSynchronizingInd() {
    tellSmk(SmkEventCode::DeviceSynchStarting);
}

void RedundDeviceIsSynchronizedInd() {
    tellSmk(SmkEventCode::DeviceSynchFinished);
}

void RestartHSEAnnunciation() {
    inStack([](CEan& stack) {
        ++restartHseTimerCount;
        stack.smk().announce();
    });
}

void RedundLocalSetAssignInfoReq(const redund::Assignment& assignment) {
    const SSetAssignReqMsgPar params{.deviceId = sDeviceIdentification.deviceId,
                                     .pdTag = assignment.pdTag,
                                     .redundancyState = RED_NOT_USED,
                                     .lanRedundancyPort = assignment.lanRedundancyPort,
                                     .repeatTime = assignment.repeatTime,
                                     .deviceIndex = assignment.deviceIndex,
                                     .maxDeviceIndex = assignment.maxDeviceIndex,
                                     .operationalAddress = aulOperationIpAddress,
                                     .duplicateState = assignment.duplicateState};
    submit(SM_SET_ASSIGNMENT_INFO, bytesOf(params), RedundLocalSetAssignmentInfResp);
}

void RedundLocalClearAssignInfoReq() {
    const SClearAssignReqMsgPar params{sDeviceIdentification.deviceId, sDeviceIdentification.pdTag};
    submit(SM_CLEAR_ASSIGNMENT_INFO, bytesOf(params), RedundLocalClearAssignmentInfResp);
}

void RedundLocalLanPutInfReq(const redund::LanInformation& information) {
    inStack([&](CEan& stack) { stack.lre().Pr_LO_PutRedundancyInfoReq(information); });
}

bool RestoreHseDatabaseIntoSecondaryDevice(HseRestore moment) {
    const StackLock lock;
    if (moment == HseRestore::SteadyState)
        return RestoreHseDatabaseAtSteadyState();
    RestoreHseDatabaseAtStartUp();
    return true;
}
