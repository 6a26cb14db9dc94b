// Look-ups in the lists, and how the entries of one list follow those of another.

#include "nma/Lists.h"

#include "sessions/ServerSession.h"
#include "vcrs/ServerVcr.h"
#include "vcrs/SubscriptionPaths.h"
#include <HseNma/NmibImages.h>
#include <HseOd/MibRecords.h>

namespace hse {
namespace {

constexpr auto isFree = [](const auto& object) { return !isInUse(object.get_state()); };

/// The entry's object if it is of that kind, else a new one in its place.
template <typename Server, typename List>
Server* turnInto(List& list, typename List::Object* object) {
    if (!object || object->get_type() == Server::KIND)
        return static_cast<Server*>(object);
    auto server = std::make_unique<Server>(object->odIndex, list);
    Server* const result = server.get();
    list.replaceEntry(std::move(server));
    return result;
}

} // namespace

// --- sessions ------------------------------------------------------------------------------------

CStaticSessionListHeader::CStaticSessionListHeader()
    : CStaticListHeader(CONFIGURED_SESSIONS, sNonVolListHeader.sessions, sNonVolSessions) {}

void CStaticSessionListHeader::replaced(std::uint32_t odIndex) {
    if (getEntry(odIndex)->isOpen())
        nmibLists().configuredVcrs.reopen(odIndex);
}

CServerSession* CDynamicSessionListHeader::FindFdaSession(Peer host,
                                                          SessionTransport transport) const {
    return static_cast<CServerSession*>(find([&](const CFdaSession& session) {
        return session.isOpen() && session.entry().transport == transport &&
               session.remote() == host;
    }));
}

CServerSession* CDynamicSessionListHeader::getUnconfiguredFdaSession(SessionTransport transport) {
    // A connection that has not opened its session yet gives way last.
    CFdaSession* free =
        find([](const CFdaSession& session) { return isFree(session) && !session.isConnected(); });
    CServerSession* const session = turnInto<CServerSession>(*this, free ? free : find(isFree));
    if (session)
        session->initialize(transport);
    return session;
}

void CDynamicSessionListHeader::CloseFdaSessions(AbortReason reason) {
    for (CFdaSession& session : entries())
        if (session.isOpen())
            session.Close(reason);
    updateMajor();
}

const CFdaSession* CDynamicSessionListHeader::GetDispatcher() const {
    return find([](const CFdaSession& session) { return session.ConfigurationUse(); });
}

CFdaSession* NmibLists::FindFdaSession(std::uint32_t odIndex) const {
    CFdaSession* const automatic = automaticSessions.getEntry(odIndex);
    return automatic ? automatic : configuredSessions.getEntry(odIndex);
}

// --- VCRs ----------------------------------------------------------------------------------------

void CVcrListHeader::CloseObject(std::uint32_t sessionOdIndex, AbortReason reason) {
    for (CHseVcr& vcr : entries())
        if (!isFree(vcr) && vcr.entry().RelatedSession == sessionOdIndex)
            vcr.Abort(reason);
}

CStaticVcrListHeader::CStaticVcrListHeader()
    : CStaticListHeader(CONFIGURED_VCRS, sNonVolListHeader.vcrs, sNonVolVcrs) {}

void CStaticVcrListHeader::reopen(std::uint32_t sessionOdIndex) {
    for (CHseVcr& vcr : entries())
        if (vcr.entry().RelatedSession == sessionOdIndex && vcr.Copy(vcr.entry()))
            store(vcr);
    update();
}

void CStaticVcrListHeader::clearEntries(Clearing clearing) {
    CStaticListHeader::clearEntries(clearing);
    InitSubscriptionTimeoutArray();
}

CHseLocalServerVcr* CDynamicVcrListHeader::getUnconfiguredHseVcr() {
    return turnInto<CHseLocalServerVcr>(*this, find(isFree));
}

const CHseVcr* CDynamicVcrListHeader::GetDispatcher() const {
    const CFdaSession* const session = nmibLists().automaticSessions.GetDispatcher();
    return find([&](const CHseVcr& vcr) {
        return session && vcr.isOpen() && vcr.entry().RelatedSession == session->odIndex &&
               vcr.entry().VcrUserId == MANAGEMENT_VFD;
    });
}

CHseVcr* NmibLists::FindHseVcr(std::uint32_t odIndex) const {
    CHseVcr* const automatic = automaticVcrs.getEntry(odIndex);
    return automatic ? automatic : configuredVcrs.getEntry(odIndex);
}

} // namespace hse
