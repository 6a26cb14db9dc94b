// How a configured VCR comes from its entry.

#include "vcrs/HseVcr.h"

#include "nma/Lists.h"
#include "vcrs/MulticastVcrs.h"

namespace hse {
namespace {

template <typename Vcr>
std::unique_ptr<CHseVcr> make(std::uint32_t odIndex, CListHeader& list) {
    return std::make_unique<Vcr>(odIndex, list);
}

struct ConfiguredKind {
    VcrKind kind;
    std::unique_ptr<CHseVcr> (*create)(std::uint32_t odIndex, CListHeader& list);
};

/// What may stand in the configured list. The device is nobody's client: that kind never opens.
constexpr ConfiguredKind CONFIGURED_KINDS[] = {
    {VcrKind::Unconfigured, make<CHseVcr>},
    {VcrKind::H1Publisher, make<CHseH1PublisherVcr>},
    {VcrKind::H1ReportSink, make<CHseH1ReportSinkVcr>},
    {VcrKind::H1ReportSource, make<CHseReportSinkVcr>},
    {VcrKind::H1Server, make<CHseVcr>},
    {VcrKind::H1Subscriber, make<CHseLocRepSrcH1SubVcr>},
    {VcrKind::LocalPublisher, make<CHseLocalPublisherVcr>},
    {VcrKind::LocalSubscriber, make<CHseLocalSubscriberVcr>},
    {VcrKind::ReportSink, make<CHseReportSinkVcr>},
    {VcrKind::LocalReportSource, make<CHseLocRepSrcH1SubVcr>},
};

const ConfiguredKind* IsConfiguredEntry(VcrKind kind) {
    const auto* row = std::ranges::find(CONFIGURED_KINDS, kind, &ConfiguredKind::kind);
    return row == std::end(CONFIGURED_KINDS) ? nullptr : row;
}

} // namespace

std::unique_ptr<CHseVcr> CHseVcr::Create(const Entry& entry, std::uint32_t odIndex,
                                         CListHeader& list) {
    const ConfiguredKind* const kind = IsConfiguredEntry(entry.VcrType);
    auto vcr = kind ? kind->create(odIndex, list) : make<CHseVcr>(odIndex, list);
    vcr->Copy(entry);
    return vcr;
}

bool CHseVcr::Copy(const Entry& entry) {
    _entry = entry;
    const CFdaSession* const session = nmibLists().FindFdaSession(_entry.RelatedSession);
    if (!isConfigured() || !session)
        return false;
    _entry.InactivityCloseTime = session->entry().inactivityCloseTime;
    setUp();
    _state = EntryState::Open;
    return true;
}

NmibRefusal CHseVcr::write(const Entry& entry, std::unique_ptr<CHseVcr>& related) {
    set_state(EntryState::Closed);
    if (const NmibRefusal refusal = AttachStats(entry.StatisticsIndex))
        return refusal;
    if (!IsConfiguredEntry(entry.VcrType))
        return NOT_ACCESSIBLE;
    related = Create(entry, odIndex, _list);
    if (!related->isOpen() && entry.VcrType != VcrKind::Unconfigured)
        return ENTRY_REFUSED;
    return {};
}

void CHseVcr::Abort(AbortReason) {
    _bound = false;
    set_state(EntryState::Closed);
}

void CHseVcr::set_state(EntryState state) {
    _state = state;
    _list.update();
}

} // namespace hse
