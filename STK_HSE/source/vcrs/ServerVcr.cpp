// An open server VCR: which service goes where, who may change the device, and how it ends.

#include "vcrs/ServerVcr.h"

#include "nma/Lists.h"
#include <HseOd/ObjectServer.h>
#include <HseSmk/State.h>

namespace hse {
namespace {

constexpr std::array<be16, 2> INITIATE_ANSWER{1, 0x5356};
constexpr std::array IDENTIFY_ANSWER{VENDOR_NAME, padded<32>(MODEL_NAME), padded<32>(VFD_REVISION)};

/// The identifier of an abort, in the log and as the host sees it.
constexpr int INTERNAL_ABORT = 86;
constexpr std::uint8_t ABORTED_BY_DEVICE = 1;

struct AbortDetail {
    AbortReason reason;
    std::string_view text;
};

constexpr AbortDetail aosAbortDetails[] = {
    {AbortReason::Inactivity, "VCR ICT Expired."},
    {AbortReason::VcrListCleared, "VCR LH Cleared."},
    {AbortReason::SessionListCleared, "SES LH Cleared."},
    {AbortReason::RestoreDefaults, "Restore Defaults"},
    {AbortReason::SessionClosed, "Session Closed."},
    {AbortReason::Synchronisation, "SecondarySyncing"},
};

std::uint32_t serverVcrIdentifier = 0;

} // namespace

CHseLocalServerVcr::CHseLocalServerVcr(std::uint32_t index, CListHeader& list)
    : CHseVcr(index, list) {
    _entry.VcrType = KIND;
}

void CHseLocalServerVcr::Initialize(Message request, const CFdaSession& session,
                                    std::uint32_t vfdReference) {
    _entry.FdaAddress = odIndex;
    _entry.RelatedSession = session.odIndex;
    _entry.VcrUserId = vfdReference;
    _entry.InactivityCloseTime = session.entry().inactivityCloseTime;
    _identifier = ++serverVcrIdentifier;
    _inactivity.startFor(_entry.InactivityCloseTime);
    if (session.ConfigurationUse())
        CNmaAgent::setConfiguratorInfo(session.remote().ip);
    set_state(EntryState::Open);
    ConveyUpward(BuildRsp(std::move(request), bytesOf(INITIATE_ANSWER)));
}

CFdaSession& CHseLocalServerVcr::session() const {
    return *nmibLists().automaticSessions.getEntry(_entry.RelatedSession);
}

// --- requests and answers ------------------------------------------------------------------------

void CHseLocalServerVcr::ConveyDownward(Message request) {
    trace(Log::Timers, "CHseLocalServerVcr::ConveyDownward: resetting ICT timer.");
    _inactivity.noteActivity();
    if (request->header.confirmed())
        return dispatch(std::move(request));
    if (request->header.service != FMS_ABORT)
        return;
    trace(Log::Aborts,
          "CHseServerVcr::CleanUp: HSE VCR %u aborting due to reception of FMS Abort service.",
          odIndex);
    CleanUp();
}

void CHseLocalServerVcr::dispatch(Message request) {
    const std::uint16_t service = request->header.service;
    if (service == FDA_IDLE) {
        trace(Log::Timers, "CHseServerVcr::IdleAck: resetting ICT timer.");
        const Bytes params = request->params();
        return ConveyUpward(BuildRsp(std::move(request), params));
    }
    if (request->header.protocol() == Protocol::Fda) {
        trace(Log::Errors, "LOCAL SERVER HSE VCR: Service not supported.");
        return ConveyUpward(BuildError(std::move(request), errors::UNSUPPORTED_FDA_SERVICE));
    }
    if (IsUpdateService(service) && !mayUpdate())
        return ConveyUpward(BuildError(std::move(request), errors::UPDATE_REFUSED));
    if (service == FMS_IDENTIFY)
        return ConveyUpward(BuildRsp(std::move(request), bytesOf(IDENTIFY_ANSWER)));
    if (!COd::serves(service)) {
        trace(Log::Errors, "LOCAL SERVER HSE VCR: Service not supported yet.");
        return ConveyUpward(BuildError(std::move(request), errors::UNSUPPORTED_SERVICE));
    }
    request->transaction->vcrOdIndex = odIndex;
    COd::Request(std::move(request), _entry.VcrUserId);
}

/// Nobody changes a STANDBY, and only the configurator changes the management VFD.
bool CHseLocalServerVcr::mayUpdate() const {
    return CoDeviceRedundancyState() == Role::Primary &&
           (session().ConfigurationUse() || CNmaAgent::FindAvfd(_entry.VcrUserId));
}

void CHseLocalServerVcr::ConveyUpward(Message message) {
    message->header.fdaAddress = odIndex;
    session().ConveyUpward(std::move(message));
}

// --- closing -------------------------------------------------------------------------------------

void CHseLocalServerVcr::CleanUp() {
    _inactivity.stop();
    COd::AbortReq(odIndex);
    set_state(EntryState::Closed);
}

void CHseLocalServerVcr::Abort(AbortReason reason) {
    trace(Log::Aborts,
          "CHseServerVcr::Abort: HSE VCR %u aborting due to internal request (Identifier %d, "
          "Reason %d).",
          odIndex, INTERNAL_ABORT, static_cast<int>(reason));
    CleanUp();
    const auto* detail = std::ranges::find(aosAbortDetails, reason, &AbortDetail::reason);
    const SAbortReq params{.detail = padded<16>(detail->text), .identifier = ABORTED_BY_DEVICE};
    trace(Log::Aborts,
          "CHseServerVcr::SendAbortToClient: HSE VCR %u will send Abort on HSE Network.", odIndex);
    if (Message abort = BuildMessage(FMS_ABORT, bytesOf(params)))
        ConveyUpward(std::move(abort));
}

/// When the agent clears its lists, the sessions have aborted their VCRs before.
void CHseLocalServerVcr::RestoreDefaults(Clearing) {
    if (!isInUse(get_state()))
        return;
    trace(Log::Aborts, "CHseServerVcr::RestoreDefaults: Aborting HSE VCR %u with Reason %d.",
          odIndex, static_cast<int>(AbortReason::VcrListCleared));
    Abort(AbortReason::VcrListCleared);
}

void CHseLocalServerVcr::vcrInactivityTimerExpiration() {
    trace(Log::Aborts, "CHseServerVcr::vcrInactivityTimerExpiration: HSE VCR %u will abort.",
          odIndex);
    set_state(EntryState::Reserved);
    _theNma->EnqueueCommand({nma_command::ABORT_INACTIVE_VCR, odIndex, _identifier});
}

} // namespace hse
