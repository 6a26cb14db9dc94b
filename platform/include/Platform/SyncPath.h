// The three media between the two modules of a pair: UDP port 50000 on each Ethernet interface, and
// the serial line that the setting "sync-line" names, framed with SLIP.
//
// Frames are carried, never looked into. Each medium has one thread that sends and one that
// receives.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

enum SyncMedium : std::uint8_t { SYNC_PATH_ETH1 = 0, SYNC_PATH_ETH2 = 1, SYNC_PATH_SERIAL = 2 };

class SyncPath {
public:
    using Address = std::array<std::uint8_t, 4>;

    virtual ~SyncPath() = default;

    /// Opens the media. False when the module has no sync line, and so no partner; nothing is sent
    /// or received then, as before the call.
    virtual bool open() = 0;
    /// Where the partner is on an Ethernet medium. Datagrams of others are refused.
    virtual void setPartner(SyncMedium medium, const Address& address) = 0;
    /// False when the frame was not sent.
    virtual bool transmit(std::span<const std::uint8_t> frame, SyncMedium medium) = 0;
    /// Waits for a frame and answers its length; none when one was refused. One on the serial line
    /// that is longer than the buffer is cut.
    virtual std::optional<std::size_t> receive(std::span<std::uint8_t> buffer,
                                               SyncMedium medium) = 0;
};

/// The board's.
SyncPath& syncPath();
