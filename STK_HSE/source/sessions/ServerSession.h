// The session of a host, in the automatic list.
//
// Its endpoint's messages are checked in the receive thread and queued. The queue's thread hands an
// Initiate to the generic VCR, and every other request to the VCR that the FDA address names.
// Answers leave at once, whatever transmit delay was granted. The session ends with a second Open
// Session, a malformed message, silence, the loss of its connection, or when the agent closes all.
#pragma once

#include "nma/Supervision.h"
#include "sessions/FdaSession.h"
#include <Ethernet/Endpoints.h>

namespace hse {

class CServerSession final : public CFdaSession {
public:
    static constexpr SessionKind KIND = SessionKind::Server;

    using CFdaSession::CFdaSession;

    /// Makes a closed session ready for the next host.
    void initialize(SessionTransport transport);
    /// Opens the closed session, or refuses.
    void OpenSessionReq(Message request);

    Peer remote() const override { return _endpoint ? _endpoint->GetRemoteEp() : Peer{}; }
    bool isConnected() const override { return _endpoint != nullptr; }

    void ConveyDownward(Message message) override;
    /// Answers and aborts of its VCRs.
    void ConveyUpward(Message message) override;
    bool AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>& connection) override;
    void ErrorToArpm() override;

private:
    using Refusal = std::optional<SCommonError>;

    void ProcessDownward(Message request) override;
    void CleanUp(AbortReason reason) override;

    bool ConfigurationSessionCheckOk(const CMessage& request) const;
    /// Grants the request as far as it can be, and on success takes its values into the entry.
    Refusal Negociate(CMessage& request, OpenSessionParameters& granted);
    Refusal InitializeEndpoint(const CMessage& request);

    Refusal validate(const CMessage& message) const;
    /// Why that VCR is not this session's to talk to under the FDA address.
    Refusal checkVcr(const CHseVcr* vcr, std::uint32_t fdaAddress) const;
    Refusal BuildTransaction(CMessage& request) const;
    /// Answers a confirmed request with the error, and drops anything else.
    void refuse(Message message, const SCommonError& error);
    /// Closes the session because of that message.
    void Terminate(Message cause, const SCommonError& error);
    /// Closes it without a word: the host is no longer there.
    void abandon();

    std::unique_ptr<CliSerEp> _endpoint;
    CMessageQueue* _queue = nullptr; ///< the agent's; there while the session is open
    InactivityCloseTimer _inactivity{[this] { abandon(); }};
};

} // namespace hse
