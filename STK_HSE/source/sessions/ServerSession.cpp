// An open server session: the way of requests to the VCRs, of answers back, and how it closes.

#include "sessions/ServerSession.h"

#include "nma/Lists.h"
#include "vcrs/ServerVcr.h"
#include <CommLib/Trace.h>
#include <HseNma/NmibImages.h>
#include <HseSmk/State.h>

namespace hse {
namespace {

HSE_KEPT_COUNTER(numOfCSFramesReceivedAndSentToSession);
HSE_KEPT_COUNTER(numOfFramesReceivedByServerSession);
HSE_KEPT_COUNTER(numOfOpenSessionsReceivedOnSession);
HSE_KEPT_COUNTER(numOfCloseStates);
HSE_KEPT_COUNTER(numOfErrorsOnGettingFmsTransactions);

/// Whether the VCR is that session's, under the FDA address.
bool isReachable(const CHseVcr& vcr, std::uint32_t session, std::uint32_t fdaAddress) {
    const SHseVcrEntry& entry = vcr.entry();
    if (!vcr.isOpen())
        trace(Log::RefusedDispatch,
              "CServerSession::ProcessDownward: HSE VCR OD Index %u is not OPEN.", vcr.odIndex);
    else if (entry.RelatedSession != session)
        trace(Log::RefusedDispatch,
              "CServerSession::ProcessDownward: SessionOdIndex=%u NOT_EQUAL_TO "
              "vcr.SessionOdIndex=%u for vcr %u.",
              session, entry.RelatedSession.get(), vcr.odIndex);
    else if (entry.FdaAddress != fdaAddress)
        trace(Log::RefusedDispatch,
              "CServerSession::ProcessDownward: ReceivedFdaAddress=0x%X NOT_EQUAL_TO "
              "vcr.FdaAddress=0x%X for vcr %u.",
              fdaAddress, entry.FdaAddress.get(), vcr.odIndex);
    else
        return true;
    return false;
}

} // namespace

// --- from the host -------------------------------------------------------------------------------

void CServerSession::ConveyDownward(Message message) {
    ++numOfCSFramesReceivedAndSentToSession;
    if (!smkIsOperational())
        return trace(Log::Queueing,
                     "CServerSession::ConveyDownward: SMK not OPERATIONAL. Discarding message for "
                     "session %u. ",
                     odIndex);
    // Only a connection can bring messages to a session that is not open.
    if (!isOpen() && message->header.service == FDA_OPEN_SESSION)
        return OpenSessionReq(std::move(message));
    if (!isOpen())
        return trace(Log::Queueing,
                     "CServerSession::ConveyDownward: Session %u not OPEN. Discarding message.",
                     odIndex);
    if (const Refusal refusal = validate(*message)) {
        trace(Log::Errors, "CServerSession[%u]::validate: terminating the session.", odIndex);
        message->header.options = _entry.options;
        return Terminate(std::move(message), *refusal);
    }
    if (message->header.type() != MessageType::Request || _queue->Insert(std::move(message)))
        return;
    HSE_FAILURE(MODULE_SESSIONS,
                "CServerSession::ConveyDownward: %s message was not enqueued for Session %u due to "
                "full queue.",
                message->header.confirmed() ? "Confirmed" : "Unconfirmed", odIndex);
    refuse(std::move(message), errors::QUEUE_FULL);
}

CServerSession::Refusal CServerSession::validate(const CMessage& message) const {
    if (const auto sound = message.CheckMsg(); !sound)
        return *sound.fault;
    if (message.header.protocol() != Protocol::Fda && message.header.protocol() != Protocol::Fms)
        return errors::UNEXPECTED_PROTOCOL;
    if (message.header.options != _entry.options)
        return errors::OPTIONS_MISMATCH;
    return {};
}

void CServerSession::ProcessDownward(Message request) {
    if (!smkIsOperational())
        return;
    ++numOfFramesReceivedByServerSession;
    if (request->header.service == FDA_OPEN_SESSION) {
        ++numOfOpenSessionsReceivedOnSession;
        return Terminate(std::move(request), errors::CLOSING_SESSION);
    }
    _inactivity.noteActivity();

    const bool initiates = request->header.service == FMS_INITIATE;
    const std::uint32_t fdaAddress = request->header.fdaAddress;
    CHseVcr* const vcr = nmibLists().automaticVcrs.getEntry(fdaAddress & 0xFFFF);
    Refusal refusal = initiates ? Refusal{} : checkVcr(vcr, fdaAddress);
    if (!refusal)
        refusal = BuildTransaction(*request);
    if (refusal)
        refuse(std::move(request), *refusal);
    else if (initiates)
        CHseServerVcr::ConveyDownward(std::move(request), *this);
    else
        vcr->ConveyDownward(std::move(request));
}

CServerSession::Refusal CServerSession::checkVcr(const CHseVcr* vcr,
                                                 std::uint32_t fdaAddress) const {
    if (vcr && isReachable(*vcr, odIndex, fdaAddress))
        return {};
    trace(Log::RefusedDispatch,
          "CServerSession::ProcessDownward: Error when conveying to HSE VCR OD Index = 0x%X.",
          fdaAddress & 0xFFFF);
    return vcr ? errors::VCR_UNREACHABLE : errors::UNKNOWN_VCR;
}

CServerSession::Refusal CServerSession::BuildTransaction(CMessage& request) const {
    if (!request.header.confirmed())
        return {};
    // With a limit of 0 no host could ever set another one.
    const std::size_t limit = std::max(sNmCharacteristics.maxOutstanding.get(), 1U);
    if (const std::size_t outstanding = xactionManager.Outstanding(odIndex); outstanding >= limit) {
        trace(Log::Dispatch,
              "CServerSession::BuildTransaction: Max Outstanding Error on session %u. Current "
              "outstanding = %zu.",
              odIndex, outstanding);
        return errors::MAX_OUTSTANDING;
    }
    request.transaction = xactionManager.Get(odIndex);
    if (!request.transaction) {
        ++numOfErrorsOnGettingFmsTransactions;
        return errors::NO_TRANSACTION;
    }
    return {};
}

// --- to the host ---------------------------------------------------------------------------------

void CServerSession::ConveyUpward(Message message) {
    if (!isOpen())
        return trace(Log::Queueing, "CServerSession[%u]::ConveyUpward: not open.", odIndex);
    // A device that loses its configuration still tells its hosts.
    const bool isAbort = message->header.service == FMS_ABORT;
    if (!smkIsOperational() && !(isAbort && _theNma->IsReinitializing()))
        return;
    if (isAbort)
        trace(Log::Aborts,
              "CServerSession::ConveyUpward: Session %u sent Abort for FDA Address 0x%08X.",
              odIndex, message->header.fdaAddress.get());
    message->header.options = _entry.options;
    _endpoint->Send(std::move(message));
}

void CServerSession::refuse(Message message, const SCommonError& error) {
    if (message->header.isConfirmedRequest())
        _endpoint->Send(BuildError(std::move(message), error));
}

// --- closing -------------------------------------------------------------------------------------

void CServerSession::Terminate(Message cause, const SCommonError& error) {
    nmibLists().automaticVcrs.CloseObject(odIndex, AbortReason::SessionClosed);
    refuse(std::move(cause), error);
    ++numOfCloseStates;
    Close(AbortReason::SessionClosed);
}

void CServerSession::ErrorToArpm() {
    trace(Log::Errors, "CFdaSession::ErrorToArpm has happened. Closing session OD Index = %u.",
          odIndex);
    abandon();
}

void CServerSession::abandon() {
    _entry.state = EntryState::Closed;
    Close(AbortReason::SessionClosed);
}

void CServerSession::CleanUp(AbortReason reason) {
    trace(Log::SessionCleanUp, "CServerSession::Close: closing session %u.", odIndex);
    _inactivity.stop();
    nmibLists().automaticVcrs.CloseObject(odIndex, reason);
    _endpoint.reset();
    // What this host still wanted must not be done in the name of the next one.
    if (_queue)
        std::exchange(_queue, nullptr)->Clear();
    if (std::exchange(_entry.configurationUse, 0) != 0)
        _theNma->SetConfigurationStatus(false);
}

} // namespace hse
