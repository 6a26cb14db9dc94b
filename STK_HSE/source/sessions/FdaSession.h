// An FDA session is this device's end of its relation with one other node, and one entry of a
// session list. This class is the unconfigured entry, and the base of the kinds:
//
//     CReportSourceSession, CPublisherSession   send what their VCRs hand them
//     CReportSinkSession, CSubscriberSession    hand what they receive to their VCRs
//     CServerSession                            answers a host
//
// The device is nobody's client, so an entry of that kind never opens. Everything here runs under
// the stack's lock.
#pragma once

#include "nma/ListHeader.h"

namespace hse {

class CFdaSession : public Client {
public:
    using Entry = SSessionEpEntry;
    static constexpr std::uint32_t STATISTICS_ELEMENT = 15;

    CFdaSession(std::uint32_t index, CListHeader& list);
    /// The object of a configured entry; it is open if the entry and the resources allow.
    static std::unique_ptr<CFdaSession> Create(const Entry& entry, std::uint32_t odIndex,
                                               CListHeader& list);

    const std::uint32_t odIndex;

    const Entry& entry() const { return _entry; }
    SessionKind get_type() const { return _entry.kind; }
    EntryState get_state() const { return _entry.state; }
    bool isOpen() const { return _entry.state == EntryState::Open; }
    /// Whether it is the configurator's session.
    bool ConfigurationUse() const { return isOpen() && _entry.configurationUse != 0; }
    virtual Peer remote() const { return {_entry.remoteAddress.ipv4, _entry.remotePort}; }
    /// Whether it has a connection with a host, open or not.
    virtual bool isConnected() const { return false; }

    /// A host writes the entry. The session closes in any case; unless the entry is refused,
    /// `related` is the object that takes its place.
    NmibRefusal write(Entry entry, std::unique_ptr<CFdaSession>& related);
    /// Aborts its VCRs and gives its endpoint and timers back.
    void Close(AbortReason reason);
    /// Closes it because it is about to be replaced.
    void RestoreDefaults(Clearing clearing);

protected:
    void set_state(EntryState state);

    Entry _entry;

private:
    /// Whether the entry has all that its kind needs.
    virtual bool IsConfigured() const { return false; }
    virtual bool InitializeResources() { return false; }
    /// What Close does for the kind.
    virtual void CleanUp(AbortReason) {}

    CListHeader& _list;
};

} // namespace hse
