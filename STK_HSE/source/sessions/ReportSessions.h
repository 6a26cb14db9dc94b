// The configured sessions, which carry unconfirmed messages one way over UDP.
#pragma once

#include "sessions/FdaSession.h"
#include <CommLib/Timer.h>
#include <Ethernet/Endpoints.h>

namespace hse {

/// Sends reports and event notifications, several in a datagram if the transmit delay allows. A
/// datagram leaves when it is full, when the next message does not fit, or when the delay is over,
/// which runs from its first message.
class CReportSourceSession : public CFdaSession {
public:
    using CFdaSession::CFdaSession;

    void ConveyUpward(Message message) override;

private:
    bool IsConfigured() const override;
    bool InitializeResources() override { return true; }
    void CleanUp(AbortReason reason) override;
    virtual bool MaySessionConveyTheMessage(std::uint16_t service) const;
    virtual std::optional<Interface> detour() const { return std::nullopt; }

    void XmtOrBufferMsg(const Pdu& pdu);
    void XmtBuffer();
    void xmtDelayTimerExpiration();

    std::uint32_t _messageNumber = 0;
    std::array<std::uint8_t, MAX_MESSAGE_LENGTH> _buffer;
    ByteWriter _datagram{_buffer};
    COneShotTimer _delay{[this] { xmtDelayTimerExpiration(); }};
};

/// Sends publications only. Those to a group also reach a device that has lost one of its networks.
class CPublisherSession final : public CReportSourceSession {
public:
    using CReportSourceSession::CReportSourceSession;

private:
    bool MaySessionConveyTheMessage(std::uint16_t service) const override;
    std::optional<Interface> detour() const override;
};

/// Hands each report to the VCRs that are bound to the session under the report's FDA address. That
/// never waits, so it is done in the receive thread, and no burst can overflow a queue.
class CReportSinkSession : public CFdaSession {
public:
    using CFdaSession::CFdaSession;

    void ConveyDownward(Message message) override;

private:
    bool IsConfigured() const override;
    bool InitializeResources() override;
    void CleanUp(AbortReason reason) override;
    virtual bool serves(VcrKind kind) const;

    bool validate(const CMessage& message) const;

    std::unique_ptr<RcvEp> _endpoint;
};

/// Serves every kind of VCR that receives.
class CSubscriberSession final : public CReportSinkSession {
public:
    using CReportSinkSession::CReportSinkSession;

private:
    bool serves(VcrKind) const override { return true; }
};

} // namespace hse
