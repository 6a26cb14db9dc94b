// The six lists of the agent, and what each of them does beyond keeping its entries.
#pragma once

#include "nma/ListHeader.h"
#include "sessions/FdaSession.h"
#include "vcrs/HseVcr.h"

namespace hse {

class CServerSession;
class CHseLocalServerVcr;

using CSessionListHeader = CEntryListHeader<CFdaSession>;

class CStaticSessionListHeader final : public CStaticListHeader<CSessionListHeader> {
public:
    CStaticSessionListHeader();

private:
    void replaced(std::uint32_t odIndex) override;
};

class CDynamicSessionListHeader final : public CSessionListHeader {
public:
    CDynamicSessionListHeader() : CSessionListHeader(AUTOMATIC_SESSIONS) {}

    /// The open session of that host, or null.
    CServerSession* FindFdaSession(Peer host, SessionTransport transport) const;
    /// A free entry as a fresh server session; null when all are open.
    CServerSession* getUnconfiguredFdaSession(SessionTransport transport);
    void CloseFdaSessions(AbortReason reason);
    const CFdaSession* GetDispatcher() const override;
};

class CVcrListHeader : public CEntryListHeader<CHseVcr> {
public:
    using CEntryListHeader::CEntryListHeader;

    /// Aborts the VCRs of that session.
    void CloseObject(std::uint32_t sessionOdIndex, AbortReason reason);
};

class CStaticVcrListHeader final : public CStaticListHeader<CVcrListHeader> {
public:
    CStaticVcrListHeader();

    /// Sets the VCRs of that session up again, as a start would.
    void reopen(std::uint32_t sessionOdIndex);

private:
    void clearEntries(Clearing clearing) override;
};

class CDynamicVcrListHeader final : public CVcrListHeader {
public:
    CDynamicVcrListHeader() : CVcrListHeader(AUTOMATIC_VCRS) {}

    /// A free entry as a server VCR; null when all are in use.
    CHseLocalServerVcr* getUnconfiguredHseVcr();

private:
    const CHseVcr* GetDispatcher() const override;
};

struct NmibLists {
    CStaticSessionListHeader configuredSessions;
    CStaticVcrListHeader configuredVcrs;
    CDynamicSessionListHeader automaticSessions;
    CDynamicVcrListHeader automaticVcrs;
    CStatisticsListHeader vcrStatistics{VCR_STATISTICS};
    CStatisticsListHeader sessionStatistics{SESSION_STATISTICS};

    /// In the order in which they are cleared.
    std::array<CListHeader*, 6> all() {
        return {&configuredSessions, &configuredVcrs, &automaticSessions,
                &automaticVcrs,      &vcrStatistics,  &sessionStatistics};
    }

    /// The object of an entry of either list, or null.
    CFdaSession* FindFdaSession(std::uint32_t odIndex) const;
    CHseVcr* FindHseVcr(std::uint32_t odIndex) const;
};

/// The lists, for their own sessions and VCRs.
inline NmibLists& nmibLists() {
    return _theNma->lists();
}

} // namespace hse
