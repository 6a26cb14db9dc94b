// Remote I/O: four racks of redundant modules, which each controller reaches through scanners of
// its own.
//
// A module is a pair of cards on the same terminals. One card is the active one. A card exchanges
// data only after a controller has started it through the mailbox of its master scanner.
#pragma once

#include <backplane/Rack.h>

#include <array>
#include <cstdint>

namespace backplane {

struct SharedRack;

struct RemoteCard {
    bool pulled;
    bool failed; ///< by command, until it is plugged anew
    bool exchanges;
    bool safeMode;
    std::array<std::uint8_t, 16> behaviours; ///< of the outputs while they are safe
    std::array<std::uint8_t, 16> safeValues; ///< as they stand in the window

    bool works() const { return !pulled && !failed; }
};

struct CardPair {
    std::array<RemoteCard, 2> cards;
    std::uint8_t preferred; ///< the card that was the active one last
    bool bothActive;
    std::array<bool, 16> bad;          ///< points
    std::array<std::uint8_t, 16> data; ///< two bytes of bits, or eight words, low byte first

    /// A card that exchanges goes before one that does not.
    std::uint8_t active() const;
};

/// The master scanner of one controller, with its four slave scanners.
struct Scanner {
    using Page = std::array<std::uint8_t, 64>;
    std::array<Page, 4> pages;
    std::array<Page, REMOTE_RACKS> slaves;
    std::uint8_t result;   ///< of the last request, for its response
    std::uint8_t lateness; ///< reads until the mailbox shows what it has answered
};

struct RemoteIo {
    std::array<Scanner, 2> scanners;
    std::array<double, REMOTE_RACKS> scannedAt; ///< last, in seconds of the host's monotonic clock
    std::array<bool, REMOTE_RACKS> linkLost;
    bool silentScanner, slowMailbox, muteMailbox, noGrant;
};

/// The scanners' side of the module bus, for the controller with that index.
class ScannerPort {
public:
    ScannerPort(SharedRack& shared, unsigned controller);

    /// A controller module has been plugged in.
    void attach();
    bool ready(std::uint8_t rack, std::uint8_t slot) const;
    std::uint8_t read(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset);
    /// Whether that byte tells if the other controller runs.
    static bool showsPartner(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset);
    void write(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset, std::uint8_t value);

private:
    std::uint8_t readControl(std::uint8_t offset) const;
    std::uint8_t readStatus(std::uint8_t offset);
    void writePage(std::uint8_t page, std::uint8_t offset, std::uint8_t value);
    void takeRequest(std::uint8_t length);
    void respond();
    void answer(std::uint8_t offset, std::uint8_t value);

    SharedRack& _shared;
    RemoteIo& _remote;
    Scanner& _scanner;
    const unsigned _controller;
};

/// Notes which racks are being scanned.
void noteScans(SharedRack& shared);
/// What the outputs of a remote module carry, as it would stand in its window.
std::array<std::uint8_t, 16> remoteOutputs(const SharedRack& shared, unsigned rack, unsigned pair);

} // namespace backplane
