// The way of publications and reports out of the device and into it.

#include "sessions/ReportSessions.h"

#include "nma/Lists.h"
#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <HseSmk/State.h>
#include <Platform/RealTimeClock.h>

namespace hse {
namespace {

HSE_KEPT_COUNTER(numOfTdtSets);
HSE_KEPT_COUNTER(numOfTdtStops);
HSE_KEPT_COUNTER(numOfTdtExpirations);
HSE_COUNTER(numOfLostSubscriptions);
HSE_KEPT_COUNTER(numOfInfoRepReceivedAtSession);
HSE_KEPT_COUNTER(numOfInfoRepSentToHseVcr);

/// What senders and receivers both need.
bool isComplete(const SSessionEpEntry& entry) {
    return entry.remotePort != 0 && entry.remoteAddress != IpField{} && entry.options != 0 &&
           entry.maxBufferSize != 0;
}

} // namespace

// --- sending -------------------------------------------------------------------------------------

bool CReportSourceSession::IsConfigured() const {
    return isComplete(_entry) && _entry.maxBufferSize <= MAX_MESSAGE_LENGTH;
}

bool CReportSourceSession::MaySessionConveyTheMessage(std::uint16_t service) const {
    return isInformationReport(service) || service == FMS_EVENT_NOTIFICATION;
}

bool CPublisherSession::MaySessionConveyTheMessage(std::uint16_t service) const {
    return isInformationReport(service);
}

std::optional<Interface> CPublisherSession::detour() const {
    return _theEPAgent->detourFor(remote().ip);
}

void CReportSourceSession::ConveyUpward(Message message) {
    if (!smkIsOperational() || !isOpen() || !MaySessionConveyTheMessage(message->header.service))
        return;
    message->header.options = _entry.options;
    if (_entry.options & WITH_MESSAGE_NUMBER)
        message->trailer.messageNumber = ++_messageNumber;
    if (_entry.options & WITH_TIME_STAMP)
        message->trailer.timeStamp = HseGet_SmCurrentTime();
    XmtOrBufferMsg(message->pdu());
}

void CReportSourceSession::XmtOrBufferMsg(const Pdu& pdu) {
    const bool delayed = _entry.transmitDelay != 0;
    const std::size_t size = delayed ? _entry.maxBufferSize.get() : _buffer.size();
    const std::size_t length =
        sizeof pdu.header + pdu.params.size() + trailerLength(_entry.options);
    if (length > size)
        return HSE_FAILURE(MODULE_SESSIONS,
                           "CFdaSession::XmtOrBufferMsg: Conveyed message too big for session %u.",
                           odIndex);
    const bool overflows = _datagram.size() + length > size;
    if (overflows)
        XmtBuffer();
    putPdu(_datagram, pdu);
    if (!delayed || (!overflows && _datagram.size() == size))
        return XmtBuffer();
    if (_delay.running())
        return;
    if (_delay.set(_entry.transmitDelay))
        ++numOfTdtSets;
    else
        XmtBuffer();
}

void CReportSourceSession::XmtBuffer() {
    if (_delay.running())
        ++numOfTdtStops;
    _delay.stop();
    if (_datagram.size() > 0 && smkIsOperational()) {
        CreateSndEp().Transmit(_datagram.written(), remote());
        if (const auto other = detour())
            CreateSndEp().Transmit(_datagram.written(), remote(), *other);
    }
    _datagram = ByteWriter(_buffer);
}

void CReportSourceSession::xmtDelayTimerExpiration() {
    ++numOfTdtExpirations;
    XmtBuffer();
}

void CReportSourceSession::CleanUp(AbortReason reason) {
    // What a cleared session has not sent yet goes with it.
    if (reason != AbortReason::SessionClosed)
        _datagram = ByteWriter(_buffer);
    XmtBuffer();
    nmibLists().configuredVcrs.CloseObject(odIndex, reason);
}

// --- receiving -----------------------------------------------------------------------------------

bool CReportSinkSession::IsConfigured() const {
    return isComplete(_entry) && _entry.fixedWord != 0;
}

bool CReportSinkSession::InitializeResources() {
    _endpoint = CreateRcvEp(remote(), *this);
    if (!_endpoint)
        HSE_FAILURE(MODULE_SESSIONS, "CReportSinkSession[%u]: no receive endpoint.", odIndex);
    return _endpoint != nullptr;
}

bool CReportSinkSession::serves(VcrKind kind) const {
    return kind == VcrKind::ReportSink || kind == VcrKind::H1ReportSource;
}

bool CReportSinkSession::validate(const CMessage& message) const {
    return message.CheckMsg() && message.header.options == _entry.options &&
           isInformationReport(message.header.service);
}

void CReportSinkSession::ConveyDownward(Message message) {
    if (!isOpen() || !validate(*message))
        return;
    const std::uint32_t fdaAddress = message->header.fdaAddress;
    const bool tracked = isTrackedReport(message->header);
    if (tracked)
        ++numOfInfoRepReceivedAtSession;
    for (CHseVcr& vcr : nmibLists().configuredVcrs.entries()) {
        if (!vcr.identify(odIndex, fdaAddress) || !serves(vcr.get_type()))
            continue;
        Message copy = msgPool.GetMsg();
        if (!copy) {
            if (const auto lost = ++numOfLostSubscriptions; lost == 1 || lost % 5000 == 0)
                HSE_FAILURE(MODULE_SESSIONS,
                            "CReportSinkSession[%u]::ConveyDownward: message not enqueued.",
                            odIndex);
            continue;
        }
        copy->assign(message->pdu());
        copy->peer = message->peer;
        copy->interface = message->interface;
        vcr.ConveyDownward(std::move(copy));
        if (tracked)
            ++numOfInfoRepSentToHseVcr;
    }
}

void CReportSinkSession::CleanUp(AbortReason reason) {
    _endpoint.reset();
    nmibLists().configuredVcrs.CloseObject(odIndex, reason);
}

} // namespace hse
