// How a server session opens: the checks of Open Session and the negotiation of its values.

#include "sessions/ServerSession.h"

#include <CommLib/Trace.h>
#include <HseOd/Smib.h>

namespace hse {
namespace {

HSE_KEPT_COUNTER(numOfOpenSessionsReceivedFromFDAOnSession);
HSE_KEPT_COUNTER(numOfOpenSessionsSentToHseNetwork);
HSE_KEPT_COUNTER(numOfOpenStates);

/// A value above its range is lowered and granted; one below makes the request unacceptable.
struct Range {
    std::uint32_t least;
    std::uint32_t most;
};
constexpr Range BUFFER_SIZE{200, MAX_MESSAGE_LENGTH};
constexpr Range INACTIVITY_CLOSE_TIME{5, 3600};
constexpr Range TRANSMIT_DELAY{500, 30'000}; ///< or 0

/// Brings the value into the range, and answers whether it was high enough.
template <typename Field>
bool limit(Field& value, Range range) {
    const bool enough = value >= range.least;
    value = static_cast<typename Field::value_type>(
        std::clamp<std::uint32_t>(value, range.least, range.most));
    return enough;
}

/// Brings all values into their ranges, and answers whether the request is acceptable.
bool adjust(OpenSessionParameters& values) {
    bool acceptable = std::exchange(values.fixedWord, FIXED_SESSION_WORD) == FIXED_SESSION_WORD;
    acceptable &= limit(values.maxBufferSize, BUFFER_SIZE);
    acceptable &= limit(values.inactivityCloseTime, INACTIVITY_CLOSE_TIME);
    acceptable &= values.transmitDelay == 0 || limit(values.transmitDelay, TRANSMIT_DELAY);
    return acceptable;
}

/// Its description tells the host the values that it can have.
SCommonError counterOffer(const OpenSessionParameters& values) {
    const std::array<be32, 4> offer{values.maxBufferSize, values.fixedWord,
                                    values.inactivityCloseTime.get(), values.transmitDelay};
    return {5, 4, 1, std::bit_cast<decltype(SCommonError::description)>(offer)};
}

/// What is wrong with the request as a message, or null.
const char* ValidatePdu(const CMessage& request) {
    if (!(request.header.options & WITH_INVOKE_ID))
        return "Invoke Id not present!";
    if (request.header.fdaAddress != 0)
        return "incorrect fda address!";
    if (request.params().size() != sizeof(OpenSessionParameters))
        return "Unexpected message length!";
    return nullptr;
}

} // namespace

void CServerSession::initialize(SessionTransport transport) {
    _endpoint.reset();
    _entry = {.peerPdTag = {}, .kind = KIND, .transport = transport};
}

bool CServerSession::AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>& connection) {
    _endpoint = std::move(connection);
    _endpoint->ConnectToAnotherClient(*this);
    _entry.remoteAddress = Convert_IP4_To_IP6(remote().ip);
    return true;
}

void CServerSession::OpenSessionReq(Message request) {
    ++numOfOpenSessionsReceivedFromFDAOnSession;
    ++numOfOpenSessionsSentToHseNetwork;
    EPEndpoint& replyEndpoint = _endpoint ? *_endpoint : *request->endpoint;
    if (!ConfigurationSessionCheckOk(*request))
        return replyEndpoint.Send(
            BuildError(std::move(request), errors::CONFIGURATION_ACCESS_OPEN));

    OpenSessionParameters granted;
    if (const Refusal refusal = Negociate(*request, granted)) {
        replyEndpoint.Send(BuildError(std::move(request), *refusal));
        return Close(AbortReason::SessionClosed);
    }
    if (_entry.configurationUse != 0)
        _theNma->SetConfigurationStatus(true);
    _inactivity.startFor(_entry.inactivityCloseTime);
    ++numOfOpenStates;
    set_state(EntryState::Open);
    _endpoint->Send(BuildRsp(std::move(request), bytesOf(granted)));
}

bool CServerSession::ConfigurationSessionCheckOk(const CMessage& request) const {
    ByteReader params(request.params());
    params.skip(offsetof(OpenSessionParameters, configurationUse));
    const std::uint8_t use = params.byte();
    if (use > 1)
        trace(Log::Errors,
              "CServerSession[%u]::ConfigurationSessionCheckOk: Invalid NMA Configuration Use = %d "
              "was received. Returning False.",
              odIndex, use);
    return use == 0 || (use == 1 && !_theNma->IsConfiguratorActive());
}

CServerSession::Refusal CServerSession::Negociate(CMessage& request,
                                                  OpenSessionParameters& granted) {
    if (const char* fault = ValidatePdu(request)) {
        trace(Log::OpenSession, "CServerSession[%u]::ValidatePdu: %s", odIndex, fault);
        return errors::INVALID_PDU;
    }
    const auto refused = [&](const char* why, const SCommonError& error) {
        trace(Log::OpenSession,
              "CServerSession[%u]::Negociate error: %s. Responding with an error.", odIndex, why);
        return error;
    };
    request.header.options = WITH_INVOKE_ID;
    granted = *request.getParams<OpenSessionParameters>();
    if (!adjust(granted))
        return refused("unacceptable parameter", counterOffer(granted));
    if (granted.pdTag != sDeviceIdentification.pdTag)
        return refused("PD Tag does not match", errors::SESSION_TAG_MISMATCH);
    if (const Refusal refusal = InitializeEndpoint(request)) {
        trace(Log::OpenSession,
              "CServerSession[%u]::Negociate: InitializeResources FAILED. Sending OPEN SESSION "
              "ERROR.",
              odIndex);
        return refusal;
    }

    granted.session = odIndex;
    granted.reserved = 0;
    _entry.localAddress = aulOperationIpAddress;
    _entry.remoteAddress = Convert_IP4_To_IP6(remote().ip);
    _entry.options = request.header.options;
    _entry.configurationUse = granted.configurationUse;
    _entry.maxBufferSize = granted.maxBufferSize;
    _entry.transmitDelay = granted.transmitDelay;
    _entry.inactivityCloseTime = granted.inactivityCloseTime.get();
    _entry.fixedWord = granted.fixedWord;
    return {};
}

CServerSession::Refusal CServerSession::InitializeEndpoint(const CMessage& request) {
    const auto failed = [&](const char* what, const SCommonError& error) {
        trace(Log::Errors, "CServerSession[%u]::InitializeResources: %s not created.", odIndex,
              what);
        return error;
    };
    _queue = _theNma->AttachProtectedMessageQueue(odIndex);
    if (!_queue)
        return failed("PMQUEUE", errors::QUEUE_NOT_ATTACHED);
    if (!_endpoint)
        _endpoint = CreateCliSerEp(request.peer, request.interface, *this);
    if (!_endpoint)
        return failed("C/S endpoint", errors::ENDPOINT_NOT_CREATED);
    return {};
}

} // namespace hse
