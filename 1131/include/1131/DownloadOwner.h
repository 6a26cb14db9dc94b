// Whose download the module takes, and who has lost one.
//
//     None --first block--> Arriving --commit--> Committed --activation--> None
//
// A host is known by its address. It keeps its download over pauses and new links, until another
// host begins one while it is silent or has no link, or until the module restarts. It may not know
// of that, and what it goes on sending is no download: so all of it is refused until the host
// begins again, but for tables that mean something alone.
#pragma once

#include <1131/HostProtocol.h>

#include <array>
#include <cstdint>
#include <optional>

namespace ladder {

/// What a host sends of a download.
struct DownloadBlock {
    std::uint8_t kind; ///< DownloadKind
    std::uint8_t number;
    bool operator==(const DownloadBlock&) const = default;
    /// Whether it is a whole table, which means something alone.
    bool isTable() const;
    /// Whether it names data with their values, which need no block before them.
    bool isOfValues() const;
};

class DownloadOwner {
public:
    DownloadState state() const { return _state; }
    /// 0.0.0.0 while there is no download.
    HostAddress host() const;
    bool isOf(const HostLink& link) const { return _state == DownloadState::Arriving && had(link); }
    /// Whether the last download was the host's.
    bool had(const HostLink& link) const { return _owner == nameOf(link); }
    /// Whether it comes or waits now. A host that pauses for long may be gone.
    bool isUnderWay() const;
    /// Whether its host has sent nothing of it for longer than hosts do.
    bool isPaused() const;
    /// Whether it ends with its link.
    bool isOfSeparateLink() const { return _owner.number != 0; }

    /// Whether the host may send this: to its own download, or to begin one.
    bool admits(const HostLink& link, DownloadBlock block) const;
    /// Whether a host without a download may commit: it then repeats the commit of its last one, or
    /// only leaves its stamp.
    bool admitsCommit(const HostLink& link) const;

    /// Makes the download the host's. Another's is lost.
    void begin(const HostLink& link, DownloadBlock first);
    void noteUse();
    /// Whether the block goes on with a list of which the host without a download was refused the
    /// block before. It may not know, and an end is no list.
    bool lacksBeginning(const HostLink& link, DownloadBlock block) const;
    /// A host without a download was refused a block: there is less than it would commit.
    void noteRefusal(const HostLink& link, DownloadBlock block);
    /// Hands it to thread "Ladder".
    void commit();
    /// The same for one that is in force without the host's commit.
    void commitAtOnce();
    /// It is taken over, or nobody's.
    void discard() { _state = DownloadState::None; }
    /// The module gives it up.
    void lose();
    /// The same at a start, with all that belongs to the links before.
    void loseAtStart();

    /// Makes a link a host of its own: the program behind it goes on over no other link, and knows
    /// nothing of what others have begun at its address.
    void separate(const HostLink& link);

private:
    /// What a host has to send before something else is taken.
    enum class Debt : std::uint8_t {
        None,
        NewBlocks, ///< it has nothing to commit
        Beginning, ///< its download is lost: the block with which that began, or a session
    };
    struct Debtor {
        HostLink host;
        Debt debt;
        DownloadBlock first; ///< of the lost download; or what was refused
        std::uint32_t since; ///< tick
    };

    HostLink nameOf(const HostLink& link) const;
    bool isLeft() const;
    const Debtor* findDebtor(const HostLink& host) const;
    void note(const Debtor& debtor);

    DownloadState _state;
    HostLink _owner; ///< link 0: whichever the host has
    DownloadBlock _first;
    std::uint32_t _lastUse;              ///< tick
    HostLink _committer;                 ///< of the last commit
    std::array<Debtor, 16> _debtors;     ///< the latest first
    std::array<HostLink, 16> _separated; ///< the latest first
};

/// The link that a host has now. The configuration service tells; without it every host has one.
extern std::optional<HostLink> (*linkOfHost)(const HostAddress& host);

} // namespace ladder
