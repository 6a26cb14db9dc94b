/*
 * Serves hosts that read and write tags and views by ID. A request for an ID makes the user a
 * holder in the shared table asID1131, a cyclic start makes it a reader too, and a periodic thread
 * publishes the entries that have readers. Writes are checked against the same table, then stored
 * here and mirrored to the partner, or forwarded when this device is the secondary. A download of
 * tags outdates the entries, after which hosts must ask for IDs again.
 */
#include <1131/Supervision.h>

#include "supervision/Identifiers.h"
#include <1131/LadderHW.h>
#include <Redund/Redundancy.h>
#include <blocks/Parameter.h>

namespace ladder {
namespace {

// --- reading -------------------------------------------------------------------------------------

void release(ID1131& entry, std::uint16_t users) {
    // users is a bit mask. Both masks are cleared together, so that a reader is also a holder;
    // once no holder is left the entry is free.
    entry.readers &= ~users;
    entry.holders &= ~users;
}

void putRecord(ByteWriter& out, const ID1131& entry) {
    out.put(le16(entry.readers)).put(PublishedValue{.id = entry.id(), .size = entry.size()});
    // The optional is dereferenced unchecked because holdView makes entries only for view numbers
    // that exist.
    if (entry.view)
        View::numbered(entry.view)->put(out);
    else if (entry.tag.isBit())
        out.put(std::uint8_t{entry.tag.bit()});
    else
        out.put(le32(entry.tag.word()));
}

/// In messages of which each fits into a frame. Higher threads run between them.
void publish() {
    // A record is begun while fewer than 488 bytes are used, so the last may start at 487. The
    // room therefore has space for one whole view record beyond FULL.
    constexpr std::size_t FULL = 488;
    std::array<std::uint8_t, FULL + sizeof(le16) + sizeof(PublishedValue) + View::BYTES> room;
    // The inner loop advances the same iterator, so the next message goes on where the last one
    // became full.
    for (auto entry = asID1131.begin(); entry != asID1131.end();) {
        ByteWriter records(room);
        std::uint32_t count = 0;
        for (; entry != asID1131.end() && records.size() < FULL; ++entry)
            if (entry->isValid() && entry->readers) {
                putRecord(records, *entry);
                ++count;
            }
        if (count > 0)
            OnDataChangeKT({.kind = REPLY_PUBLICATION, .count = count}, records.written());
    }
}

/// Publications that are missed are not made up for.
void TaskManager_Main(std::uintptr_t) {
    constexpr std::uint32_t PERIOD_MS = 1000;
    for (std::uint32_t due = RTOS_GetTicks();;) {
        // Unsigned subtraction keeps this right when the tick counter wraps. Being 2300 late moves
        // due on by 3000 and sleeps 700, which stays on the original grid and skips the periods
        // missed.
        const std::uint32_t late = RTOS_GetTicks() - due;
        due += late - late % PERIOD_MS + PERIOD_MS;
        RTOS_Sleep(PERIOD_MS - late % PERIOD_MS);
        publish();
    }
}

// --- writing -------------------------------------------------------------------------------------

std::optional<HostResult> refusalOf(const ID1131* entry) {
    // A number outside the ID range is not writable; an entry that is free or outdated is not
    // allocated. An empty result means that the write may go on.
    if (!entry)
        return ID_NOT_WRITABLE;
    return entry->isValid() ? std::nullopt : std::optional(ID_NOT_ALLOCATED);
}

void writeInBoth(const Datum& datum, const redund::Write1131& forPartner) {
    storeHostsValue(datum, forPartner.value);
    if (redundancy().RedDeviceRoleIsPrimary() && redundancy().RedIsCommunicatingWithPartner())
        redundancy().Red1131Write(forPartner);
}

/// The STANDBY leaves the write to the ACTIVE, which mirrors it.
HostResult write(const Datum& datum, const redund::Write1131& forPartner) {
    if (redundancy().RedDeviceRoleIsSecondary())
        return redundancy().RedForward1131WriteToPrimary(forPartner) ? LADDER_DONE : LADDER_FAILED;
    writeInBoth(datum, forPartner);
    return LADDER_DONE;
}

} // namespace

Datum targetOf(const redund::Write1131& write) {
    // For a view, address is the view's number and offset the element in it. For the other kinds,
    // kind and address name the datum directly.
    if (write.kind != redund::Write1131::VIEW)
        return {write.kind, write.address};
    const std::optional<View> view = View::numbered(write.address);
    return view ? view->element(write.offset) : Datum{};
}

void noteWriteFromOutside(const Datum& datum) {
    stagedDownload.noteHostsValue(datum);
    redundancy().note1131Write(datum.kind, datum.index);
}

void storeHostsValue(const Datum& datum, std::span<const std::uint8_t> value) {
    if (datum.isBit())
        datum.setBit(ByteReader(value).byte() != 0);
    else
        datum.setWord(ByteReader(value).take<le32>());
    // Noted after the store, so that the new value is already in place when the staged download
    // and the redundancy hear of it.
    noteWriteFromOutside(datum);
}

// Stores here in either role, unlike write. The value is a named local because the span points
// into it. Little-endian order puts the lowest byte first, so for a bit only bits 0 to 7 count.
void writeHostsValue(const Datum& datum, std::uint32_t bits) {
    const le32 value = bits;
    writeInBoth(datum, {datum.kind, datum.index, 0,
                        memoryOf(value).first(datum.isBit() ? 1 : sizeof value)});
}

std::optional<STagID2> GetIDReq2_1131(const SupervisedName& name, std::uint16_t user) {
    const ID1131* entry = name.zero == 0 ? holdTag(name, user) : nullptr;
    if (!entry)
        return std::nullopt;
    // holdTag lets only bits and words through, so what is neither a bit nor a float is an
    // integer.
    const std::uint16_t type = entry->tag.isBit()     ? blocks::TYPE_BOOLEAN
                               : entry->tag.isFloat() ? blocks::TYPE_FLOAT
                                                      : blocks::TYPE_INTEGER32;
    return STagID2{
        .name = {.text = name.text}, .id = entry->id(), .dataType = type, .size = entry->size()};
}

std::optional<SViewTagID> GetViewIDReq_1131(const blocks::BlockTag& blockTag, std::uint16_t view,
                                            std::uint16_t user) {
    const ID1131* entry = blocks::getFFBTag() == blockTag ? holdView(view, user) : nullptr;
    if (!entry)
        return std::nullopt;
    return SViewTagID{.blockTag = blockTag, .view = view, .id = entry->id()};
}

/// IDs that are not in use are passed over; only the start of an outdated one is told.
HostResult CyclicReadIDReq_1131(std::span<const le16> ids, CyclicOperation operation,
                                std::uint16_t user) {
    HostResult result = LADDER_DONE;
    for (const std::uint16_t id : ids) {
        ID1131* entry = entryOf(id);
        if (!entry || entry->holders == 0)
            continue;
        if (operation == CYCLIC_STOP) {
            entry->readers &= ~user;
        } else if (operation == CYCLIC_RELEASE) {
            release(*entry, user);
        } else if (operation == CYCLIC_START && entry->isOutdated()) {
            // The remaining IDs are still handled; one outdated ID does not end the loop.
            result = ID_NOT_ALLOCATED;
        } else if (operation == CYCLIC_START) {
            // A start also makes the user a holder, so it can join an ID that another user asked
            // for. A stop leaves it a holder, while a release ends both.
            entry->holders |= user;
            entry->readers |= user;
        }
    }
    return result;
}

HostResult WriteIDReq_1131(std::uint16_t id, std::span<const std::uint8_t> value) {
    const ID1131* entry = entryOf(id);
    if (const auto refusal = refusalOf(entry))
        return *refusal;
    if (entry->view)
        return ID_NOT_WRITABLE;
    // Surplus bytes are ignored: of 5 bytes sent for a word, the first 4 are used. Writes to views
    // need the exact length instead.
    if (value.size() < entry->size())
        return LADDER_FAILED;
    return write(entry->tag, {entry->tag.kind, entry->tag.index, 0, value.first(entry->size())});
}

HostResult WriteViewIDReq_1131(std::uint16_t id, std::uint16_t element,
                               std::span<const std::uint8_t> value) {
    const ID1131* entry = entryOf(id);
    if (const auto refusal = refusalOf(entry))
        return *refusal;
    const Datum datum = entry->view ? View::numbered(entry->view)->element(element) : Datum{};
    if (!(value.size() == 1 ? datum.isBit() : value.size() == sizeof(le32) && datum.isWord()))
        return LADDER_FAILED;
    // Passes on the view and element rather than the resolved datum; targetOf turns them back into
    // one.
    return write(datum, {redund::Write1131::VIEW, entry->view, element, value});
}

void UnregisterUserTargets_1131(std::uint16_t users) {
    for (ID1131& entry : asID1131)
        release(entry, users);
}

void tagsReplaced() {
    // The count stops at its maximum, because wrapping to 0 would make an outdated entry valid
    // again.
    for (ID1131& entry : asID1131)
        if (entry.downloadsSince < UINT16_MAX)
            ++entry.downloadsSince;
}

} // namespace ladder

void TaskManager_Initiate() {
    constexpr std::uint32_t STACK = 16000, TIME_SLICE = 100, PRIORITY = 8;
    RTOS_CreateThread(ladder::TaskManager_Main, 0, "1131 KT Supervision", STACK, TIME_SLICE,
                      PRIORITY);
}
