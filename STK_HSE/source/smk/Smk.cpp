// The SMK's start, and the ways into its queue.

#include "smk/Smk.h"

#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <HseOd/Smib.h>
#include <labeling/Identity.h>

namespace hse {

Smk* _theGlobalSmk = nullptr;

namespace {

HSE_COUNTER(numOfLostSmMessages);

} // namespace

bool Smk::Ct_LO_InitializeResources() {
    _theSmEp = _theEPAgent->Bind2AutoEp(AutoEp::Sm, *this);
    if (!SoftAssertion(_theSmEp != nullptr) || !_queue.AllocateResources("MQueue"))
        return false;
    _theGlobalSmk = this;
    return true;
}

void Smk::Ct_LO_Powerup() {
    trace(Log::Progress, "Begin Smk Ct_LO_Powerup.");
    sDeviceIdentification.deviceId = std::to_array(aaucSmDevId);
    Se_Set_SmkFromNonVolArea();
    trace(Log::Progress, "SMKP(N2): the powerup var is on. Read from persistence area.");
    smkStateCode = static_cast<std::uint8_t>(SmkState::NoAddress);
    trace(Log::Progress, "@NoAddress: AcRequestAddress for Hse Device.");
    for (const Interface interface : INTERFACES)
        Op_LO_DispatchSevice_In(SmkEventCode::NewIpReceived, _theEPAgent->getIpAddr(interface),
                                interface);
    trace(Log::Progress, "End Smk Powerup.");
}

void Smk::ConveyDownward(Message message) {
    if (!takesRequests()) {
        if (message->header.service != SM_AUD_IDENTIFY)
            return trace(Log::SmServices,
                         "Smk::ConveyDownward: Not valid SM State:%d. Message discarded",
                         static_cast<int>(smkState()));
        trace(Log::SmServices, "Smk::ConveyDownward: SM_AUD_IDENTIFY msg receivd.");
        message->header.service = SM_IDENTIFY;
    }
    if (!message->CheckMsg())
        return trace(Log::SmServices,
                     "Smk::ConveyDownward: Not valid Msg at SM Port. Message discarded");
    if (_queue.Count() >= REQUESTS_WAITING || !_queue.Insert({.request = std::move(message)})) {
        ++numOfLostSmMessages;
        HSE_FAILURE(MODULE_SMK, "Smk::ConveyDownward: message not enqueued.");
    }
}

void Smk::Op_LO_DispatchSevice_In(SmkEventCode code, std::uint32_t first, std::uint32_t second) {
    trace(Log::Events, "Smk::Op_LO_DispatchSevice_In. Enqueue internal msg (service = %d)",
          static_cast<int>(code));
    if (!_queue.Insert({code, first, second}))
        HSE_FAILURE(MODULE_SMK, "Smk::Op_LO_DispatchSevice_In: message not enqueued.");
}

bool Smk::submitLocal(std::uint16_t service, Bytes params) {
    trace(Log::Progress,
          service == SM_SET_ASSIGNMENT_INFO
              ? "Pr_SM_SetAssignmentInfoReq (Local MSG. Dispatch to HSE Queue ConveyDownward)"
              : "Pr_SM_ClearAssignmentInfoReq (HSE SMK Local SM ClearAssignmentInfoReq)");
    Message request = takesRequests() ? BuildMessage(service, params, SMK_FDA_ADDRESS) : nullptr;
    const bool submitted = request != nullptr;
    if (submitted)
        ConveyDownward(std::move(request));
    return submitted;
}

} // namespace hse

void NewSntpConf() {
    const hse::StackLock lock;
    if (hse::_theGlobalSmk)
        hse::_theGlobalSmk->Op_LO_DispatchSevice_In(hse::SmkEventCode::SntpConf);
}
