// What each configured kind needs of its entry, and what it does with a message.

#include "vcrs/MulticastVcrs.h"

#include "nma/Lists.h"
#include <HseNma/NmibImages.h>
#include <HseOd/ObjectServer.h>

namespace hse {
namespace {

constexpr std::uint32_t DEFAULT_SUBSCRIPTION_TIMEOUT = 5000; ///< ms, when no link names the VCR
/// By so many numbers a publication may be late. One that is further behind is of a publisher that
/// has started again, or of its partner.
constexpr std::uint32_t MOST_LATE = 10'000;

HSE_COUNTER(numOfErrorsOnGettiingSubscriptionTimeout);
HSE_KEPT_COUNTER(numOfInfoRepReceivedAtHseVcr);
HSE_KEPT_COUNTER(numOfInfoRepSentToOdWrapper);

} // namespace

bool CHseMulticastVcr::isConfigured() const {
    return _entry.VcrUserId != 0 && _entry.RelatedSession != 0;
}

void CHseMulticastVcr::CheckDataOdIndex(const CMessage& message) {
    ByteReader params(message.params());
    DataOdIndex received{.index = params.take<be32>()};
    if (message.header.service == FMS_INFORMATION_REPORT_WITH_SUBINDEX ||
        message.header.service == FMS_INFORMATION_REPORT_ON_CHANGE_WITH_SUBINDEX)
        received.subindex = params.take<be32>();
    if (_expected == DataOdIndex{})
        _expected = received;
    if (received == _expected)
        return;
    trace(Log::Errors,
          "Invalid data OD Index and/or Subindex (expected x received): %u x %u, %u x %u.",
          _expected.index, received.index, _expected.subindex, received.subindex);
    HSE_FAILURE(MODULE_VCRS,
                "CHseMulticastVcr::CheckDataOdIndex: HSE VCR %u, FDA Address 0x%08X, VCR User Id "
                "0x%08X.",
                odIndex, _entry.FdaAddress.get(), _entry.VcrUserId.get());
}

// --- sending -------------------------------------------------------------------------------------

void CHseH1ReportSinkVcr::ConveyUpward(Message message) {
    CFdaSession* const session = nmibLists().configuredSessions.getEntry(_entry.RelatedSession);
    if (!isOpen() || message->transaction || !session)
        return trace(Log::SendingCheck, "%s::ConveyUpward: invalid msg. Please check me.",
                     className());
    address(*message);
    session->ConveyUpward(std::move(message));
}

bool CHseLocRepSrcH1SubVcr::isConfigured() const {
    return CHseMulticastVcr::isConfigured() && _entry.FdaAddress != 0;
}

void CHseLocRepSrcH1SubVcr::address(CMessage& message) {
    if (get_type() == VcrKind::H1Subscriber)
        CheckDataOdIndex(message);
    message.header.fdaAddress = _entry.FdaAddress;
}

void CHseLocalPublisherVcr::address(CMessage& message) {
    CHseLocRepSrcH1SubVcr::address(message);
    message.header.service =
        _entry.PublishMode != 0 ? FMS_INFORMATION_REPORT_ON_CHANGE : FMS_INFORMATION_REPORT;
}

// --- receiving -----------------------------------------------------------------------------------

bool CHseReportSinkVcr::isConfigured() const {
    return CHseMulticastVcr::isConfigured() && _entry.RemoteAddress != IpField{};
}

void CHseReportSinkVcr::setUp() {
    CHseMulticastVcr::setUp();
    _bound = true;
}

CHseLocalSubscriberVcr::~CHseLocalSubscriberVcr() {
    // The path of one that has never received is bad already, or that of the VCR which it was to
    // replace.
    if (_theNma && _timeout != 0)
        _theNma->EnqueueCommand({.code = nma_command::PATH_REMOVED, .vcr = odIndex});
}

bool CHseLocalSubscriberVcr::isConfigured() const {
    return CHseReportSinkVcr::isConfigured() && _entry.FdaAddress != 0;
}

bool CHseLocalSubscriberVcr::Validate(const CMessage& message) const {
    return ((message.peer.ip ^ _entry.RemoteAddress.ipv4) & sNmCharacteristics.subnetMask.ipv4) ==
           0;
}

bool CHseLocalSubscriberVcr::isOvertaken(const CMessage& message) const {
    return _supervision.running() && message.interface != _cameIn &&
           (message.header.options & WITH_MESSAGE_NUMBER) != 0 &&
           _number - message.trailer.messageNumber < MOST_LATE;
}

void CHseLocalSubscriberVcr::ConveyDownward(Message message) {
    if (!Validate(*message) || isOvertaken(*message))
        return;
    _cameIn = message->interface;
    _number = message->trailer.messageNumber;
    if (_supervision.running())
        _supervision.noteActivity();
    else
        CreateSubscriptionTimer(GetSubscriptionTimeout());
    deliver(std::move(message));
}

void CHseLocalSubscriberVcr::deliver(Message report) {
    const bool tracked = isTrackedReport(report->header);
    if (tracked)
        ++numOfInfoRepReceivedAtHseVcr;
    if (COd::InformationReportInd(std::move(report), odIndex, _entry.VcrUserId) && tracked)
        ++numOfInfoRepSentToOdWrapper;
}

std::uint32_t CHseLocalSubscriberVcr::GetSubscriptionTimeout() const {
    if (const auto timeout = linkId() == 0 ? shellSide.HseH1GetSubscriptionTimeout(linkVcr()) : 0)
        return timeout;
    if (const auto misses = ++numOfErrorsOnGettiingSubscriptionTimeout;
        misses == 1 || misses % 1000 == 0)
        trace(Log::Errors,
              "CHseLocalSubscriberVcr::GetSubscriptionTimeout: Null Subscription Timeout for Link "
              "ID 0x%04X and HSE VCR %u.",
              linkId(), odIndex);
    return DEFAULT_SUBSCRIPTION_TIMEOUT;
}

void CHseLocalSubscriberVcr::CreateSubscriptionTimer(std::uint32_t timeout) {
    _timeout = timeout;
    _supervision.start(timeout);
    _supervision.noteActivity(); // the first period never ends in a time-out
    _theNma->EnqueueCommand({.code = nma_command::PATH_GOOD, .vcr = odIndex});
}

void CHseLocalSubscriberVcr::SubscriptionTimerExpiration() {
    trace(Log::Timers, "SubscriptionTimerExpiration: timer of VCR %u has expired.", odIndex);
    _theNma->EnqueueCommand({.code = nma_command::PATH_BAD, .vcr = odIndex});
}

void CHseLocalSubscriberVcr::UpdateSubscriptionTimeout(std::uint16_t changedLink) {
    if (changedLink != linkId() || !_supervision.running())
        return;
    if (const std::uint32_t timeout = GetSubscriptionTimeout(); timeout != _timeout) {
        trace(Log::Subscriptions,
              "CHseLocalSubscriberVcr::UpdateSubscriptionTimeout called for Link ID 0x%04X.",
              changedLink);
        CreateSubscriptionTimer(timeout);
    }
}

} // namespace hse
