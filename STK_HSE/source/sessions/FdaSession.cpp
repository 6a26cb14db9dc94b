// How a session comes from its entry, and how it ends.

#include "sessions/FdaSession.h"

#include "sessions/ReportSessions.h"
#include <CommLib/Trace.h>

namespace hse {
namespace {

std::unique_ptr<CFdaSession> CreateFdaSession(SessionKind kind, std::uint32_t odIndex,
                                              CListHeader& list) {
    switch (kind) {
    case SessionKind::Publisher:
        return std::make_unique<CPublisherSession>(odIndex, list);
    case SessionKind::ReportSource:
        return std::make_unique<CReportSourceSession>(odIndex, list);
    case SessionKind::Subscriber:
        return std::make_unique<CSubscriberSession>(odIndex, list);
    case SessionKind::ReportSink:
        return std::make_unique<CReportSinkSession>(odIndex, list);
    default:
        return std::make_unique<CFdaSession>(odIndex, list);
    }
}

} // namespace

CFdaSession::CFdaSession(std::uint32_t index, CListHeader& list) : odIndex(index), _list(list) {
    _entry.state = EntryState::Unused;
}

std::unique_ptr<CFdaSession> CFdaSession::Create(const Entry& entry, std::uint32_t odIndex,
                                                 CListHeader& list) {
    auto session = CreateFdaSession(entry.kind, odIndex, list);
    session->_entry = entry;
    session->_entry.state = EntryState::Closed;
    session->_entry.configurationUse = 0;
    session->_entry.reserved = 0;
    if (session->IsConfigured() && session->InitializeResources()) {
        session->_entry.transport = SessionTransport::Udp;
        session->_entry.state = EntryState::Open;
    }
    return session;
}

NmibRefusal CFdaSession::write(Entry entry, std::unique_ptr<CFdaSession>& related) {
    Close(AbortReason::SessionClosed);
    if (const NmibRefusal refusal = AttachStats(entry.statisticsIndex))
        return refusal;
    related = Create(entry, odIndex, _list);
    if (!related->isOpen() && entry.kind != SessionKind::Unconfigured)
        return ENTRY_REFUSED;
    return {};
}

void CFdaSession::Close(AbortReason reason) {
    trace(Log::SessionCleanUp, "CFdaSession::CleanUp called for session %u and reason %d.", odIndex,
          static_cast<int>(reason));
    CleanUp(reason);
    set_state(EntryState::Closed);
}

void CFdaSession::RestoreDefaults(Clearing clearing) {
    trace(Log::Defaults,
          "CSessionListHeader::unprotectedRestoreDefaults: restoring defaults for session %u.",
          odIndex);
    Close(clearing == Clearing::ByHost ? AbortReason::SessionListCleared
                                       : AbortReason::RestoreDefaults);
}

void CFdaSession::set_state(EntryState state) {
    _entry.state = state;
    _list.update();
}

} // namespace hse
