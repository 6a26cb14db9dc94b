// An HSE VCR joins a session with a VFD, and is one entry of a VCR list. This class is the
// unconfigured entry, which discards what it gets, and the base of the kinds:
//
//     MulticastVcrs.h   the configured ones: publishers, subscribers, report sources and sinks
//     ServerVcr.h       the automatic ones, on which hosts read and write
//
// A VCR has no thread: everything here runs in the caller's, under the stack's lock.
#pragma once

#include "nma/ListHeader.h"
#include <CommLib/Trace.h>

namespace hse {

/// Whether the console's counters follow that message.
inline bool isTrackedReport(const SMsgHeader& header) {
    return header.service == FMS_INFORMATION_REPORT && header.fdaAddress == ulTrackedFdaAddress;
}

class CHseVcr : public Client {
public:
    using Entry = SHseVcrEntry;
    static constexpr std::uint32_t STATISTICS_ELEMENT = 8;

    CHseVcr(std::uint32_t index, CListHeader& list) : odIndex(index), _list(list) {}
    /// The object of a configured entry; it is open if the entry allows.
    static std::unique_ptr<CHseVcr> Create(const Entry& entry, std::uint32_t odIndex,
                                           CListHeader& list);

    const std::uint32_t odIndex;

    const Entry& entry() const { return _entry; }
    VcrKind get_type() const { return _entry.VcrType; }
    EntryState get_state() const { return _state; }
    bool isOpen() const { return _state == EntryState::Open; }
    /// Whether it wants the reports that come on that session under that FDA address.
    bool identify(std::uint32_t sessionOdIndex, std::uint32_t fdaAddress) const {
        return _bound && _entry.FdaAddress == fdaAddress && _entry.RelatedSession == sessionOdIndex;
    }
    /// Tells one connection of a server VCR from the next.
    virtual std::uint32_t GetIdentifier() const { return 0; }

    /// Takes an entry and sets the VCR up; true when it is open.
    bool Copy(const Entry& entry);
    /// A host writes the entry. The VCR stops sending in any case; unless the entry is refused,
    /// `related` is the object that takes its place.
    NmibRefusal write(const Entry& entry, std::unique_ptr<CHseVcr>& related);
    /// Closes it.
    virtual void Abort(AbortReason reason);
    /// It is about to be replaced.
    virtual void RestoreDefaults(Clearing) {}
    /// The macrocycle of that link has changed.
    virtual void UpdateSubscriptionTimeout(std::uint16_t /*linkId*/) {}

protected:
    void set_state(EntryState state);

    Entry _entry;
    bool _bound = false; ///< to its session, to receive

private:
    /// Whether the entry has all that its kind needs.
    virtual bool isConfigured() const { return false; }
    /// What Copy does for the kind.
    virtual void setUp() {}

    EntryState _state = EntryState::Unused;
    CListHeader& _list;
};

} // namespace hse
