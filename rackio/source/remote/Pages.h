// The pages of the master scanner, and what the files of the remote I/O share.
#pragma once

#include <rackio/IoTypes.h>
#include <rackio/ModuleBus.h>
#include <rackio/RemoteIo.h>

#include <bitset>

namespace remote {

inline constexpr std::uint8_t MASTER_RACK = 15, FIRST_PAGE_SLOT = 2;
inline constexpr std::uint8_t CARDS = IOR_RACKS * IO_SLOTS;
inline constexpr std::uint8_t YES = 0xFF;

/// A byte of the master scanner, or the first of a table.
struct Register {
    std::uint8_t page, offset;

    std::uint8_t get(int index = 0) const {
        return IMBGetByte(MASTER_RACK, FIRST_PAGE_SLOT + page, offset + index);
    }
    void put(std::uint8_t value, int index = 0) const {
        IMBPutByte(value, MASTER_RACK, FIRST_PAGE_SLOT + page, offset + index);
    }
};

inline constexpr Register TRANSFER_REQUEST{0, 8};
inline constexpr Register TRANSFER_GRANT{0, 9};
inline constexpr Register MASTER_STATUS{0, 12};
inline constexpr Register MASTER_RUN{0, 13};
inline constexpr Register LINKS{0, 14};
inline constexpr Register CONFIGURED{0, 15};
inline constexpr Register MODULE_CODES{0, 16};    ///< at rack x 4 + pair
inline constexpr Register IDENTIFICATIONS{0, 32}; ///< at rack x 8 + slot
inline constexpr Register SLAVE_STATUSES{1, 0};
inline constexpr Register CARD_STATUSES{1, 4}; ///< at rack x 8 + slot
inline constexpr Register REQUEST_LENGTH{1, 52};
inline constexpr Register REQUEST_TARGET{1, 53};
inline constexpr Register ACKNOWLEDGE{1, 55};
inline constexpr Register RESPONSE_LENGTH{1, 56};
inline constexpr Register RESPONSE_TARGET{1, 57};
inline constexpr Register RESPONSE_COMMAND{1, 58};
inline constexpr Register RESPONSE_STATUS{1, 59};
inline constexpr Register REQUEST{2, 0};
inline constexpr Register RESPONSE{3, 0};

inline constexpr std::uint8_t STATUS_GOOD = 0x80; ///< of a scanner or a card

/// A scanner goes on by itself, also with what this module gave it before a restart. Stops it,
/// where it may still run, for a module that does not use it.
void restScanner();
/// The same at the start.
void endFormerScan();

/// Pairs whose outputs this module has written since its start, or since it found both cards again:
/// from then on they follow the client also while no card exchanges.
extern std::bitset<CARDS / 2> drivenPairs;
/// Before the scanner begins, replaces the outputs that it would go on with: by those of now, or by
/// the safe ones while the client may have computed none. What is to keep its last value does.
void renewOutputs();

constexpr bool isCard(std::uint8_t rack, std::uint8_t slot) {
    return rack < IOR_RACKS && slot < IO_SLOTS;
}

/// The module scan waits for the mailbox. After a command that has failed it sends none for some
/// times as long, so that a mailbox that does not work cannot bring the scan to a stand.
class ScanCommand {
public:
    static bool allowed();
    ScanCommand();
    /// Hands the answer on.
    IORAnswer ended(IORAnswer answer) const;

private:
    std::uint32_t _start;
};

} // namespace remote
