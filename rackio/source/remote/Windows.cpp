// The bytes of the scanners and of the remote modules.

#include "remote/Pages.h"

#include <algorithm>

using namespace remote;

namespace {

template <typename Byte>
std::span<Byte> inWindow(std::span<Byte> bytes, std::uint8_t offset) {
    // An offset at or past the end leaves no room. A run that starts two bytes short of the end
    // and holds five keeps two; the other three are neither read nor written.
    const std::size_t room = IO_WINDOW_SIZE - std::min(offset, IO_WINDOW_SIZE);
    return bytes.first(std::min(bytes.size(), room));
}

void read(int rack, int slot, std::uint8_t offset, std::span<std::uint8_t> bytes) {
    // The range is worked out once, before offset begins to move.
    for (std::uint8_t& byte : inWindow(bytes, offset))
        byte = IMBGetByte(rack, slot, offset++);
}

/// No other thread runs meanwhile, so the wait is short.
bool obtainGrant(std::uint8_t rack, std::uint8_t window) {
    constexpr int TRIES = 100;
    for (int i = 0; i < TRIES; ++i) {
        // The rack goes into the upper four bits and the window into the lower: slot 5 of rack 2
        // has window 3 and asks with 35.
        TRANSFER_REQUEST.put(window + 16 * rack);
        if (TRANSFER_GRANT.get() == YES)
            return true;
    }
    return false;
}

/// Lets `move` reach the window of the card's pair. The scanner keeps away from a block.
template <typename Move>
IORResult transfer(std::uint8_t rack, std::uint8_t slot, std::size_t count, Move move) {
    if (!isCard(rack, slot))
        return IOR_OUT_OF_RANGE;
    if (count == 0)
        return IOR_NO_BYTES;
    if (!IOR_CheckMSReady())
        return IOR_SILENT;
    // The two cards of a pair share a window: slots 4 and 5 both give 3. Window 0 is the slave
    // scanner's own.
    const std::uint8_t window = slot / 2 + 1;
    // A single byte is moved without asking for a grant.
    const bool granted = count == 1 || obtainGrant(rack, window);
    if (granted)
        move(window);
    // Written after a refusal as well, so that the request does not stay in the register.
    if (count > 1)
        TRANSFER_REQUEST.put(YES);
    return granted ? IOR_DONE : IOR_NO_GRANT;
}

/// Reads the window of a scanner, which is there when its number is.
IORResult readScanner(bool isThere, int rack, int slot, std::uint8_t offset,
                      std::span<std::uint8_t> bytes) {
    if (!isThere)
        return IOR_OUT_OF_RANGE;
    if (!IOR_CheckMSReady())
        return IOR_SILENT;
    read(rack, slot, offset, bytes);
    return IOR_DONE;
}

/// 0 when there is no card.
std::uint8_t identification(std::uint8_t rack, std::uint8_t slot) {
    const bool there = isCard(rack, slot) && IOR_CheckMSReady();
    return there ? IDENTIFICATIONS.get(rack * IO_SLOTS + slot) : 0;
}

} // namespace

bool IOR_CheckMSReady() {
    return IMBRackType() == RACK_REMOTE_IO && IMBCheckReadyStatus(MASTER_RACK, FIRST_PAGE_SLOT);
}

IORResult IOR_GetMSBytes(std::uint8_t page, std::uint8_t offset, std::span<std::uint8_t> bytes) {
    constexpr std::uint8_t PAGES = 8;
    return readScanner(page < PAGES, MASTER_RACK, FIRST_PAGE_SLOT + page, offset, bytes);
}

IORResult IOR_GetSSIOBytes(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                           std::span<std::uint8_t> bytes) {
    // Slot 0 is the slave scanner and 1 to IOR_PAIRS are the windows of the pairs, so IOR_PAIRS
    // itself is still valid.
    return readScanner(rack < IOR_RACKS && slot <= IOR_PAIRS, rack, slot, offset, bytes);
}

IORResult IOR_GetModuleBytes(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                             std::span<std::uint8_t> bytes) {
    return transfer(rack, slot, bytes.size(),
                    [&](std::uint8_t window) { read(rack, window, offset, bytes); });
}

IORResult IOR_PutModuleBytes(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                             std::span<const std::uint8_t> bytes) {
    return transfer(rack, slot, bytes.size(), [&](std::uint8_t window) {
        for (const std::uint8_t byte : inWindow(bytes, offset))
            IMBPutByte(byte, rack, window, offset++);
    });
}

bool IOR_CheckModuleReady(std::uint8_t rack, std::uint8_t slot) {
    const std::uint8_t code = identification(rack, slot);
    // A pair without configuration has code 0, which an empty slot would match, so 0 is ruled out
    // first. Both cards of a pair share one code: slots 4 and 5 look at entry 2 of their rack.
    return code != 0 && code == MODULE_CODES.get(rack * IOR_PAIRS + slot / 2);
}

bool IOR_CheckStatusModule(std::uint8_t rack, std::uint8_t slot) {
    // Comes first because it makes sure of the range and of the master before the status is read.
    return identification(rack, slot) != 0 &&
           (CARD_STATUSES.get(rack * IO_SLOTS + slot) & STATUS_GOOD);
}
