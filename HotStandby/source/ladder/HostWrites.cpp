/*
 * Carries the values that hosts write into the ladder to the other module of the pair. The STANDBY
 * forwards a host's write to the ACTIVE, and the ACTIVE mirrors writes to the STANDBY, one at a
 * time, each waiting for its confirmation. noteHostsWrite records what was written, and
 * sendOwedWrite later sends the current value of whatever did not get through. On the STANDBY the
 * recorded values can also be put back after an image of the ladder's data has come in.
 */
#include "ladder/HostWrites.h"

#include "link/Link.h"
#include "mirror/Applications.h"
#include "state/Pause.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <1131/LadderHW.h>
#include <1131/Supervision.h>
#include <Platform/Log.h>

#include <utility>

namespace redund {

// Noted in SYNC_ACTIVE and not yet sent. mirrorWrite and sendOwedWrite turn them into owed ones.
DatumSet unsentWrites;
DatumSet owedWrites;
// Sent, but not confirmed in time. Their frames may still arrive late, see takeConfirmation.
DatumSet overdueWrites;

namespace {

using ladder::Datum;

// These numbers travel over the link, so both modules must give them the same meaning.
enum Service : std::uint8_t {
    RED_1131CMD_FORWARD_WRITE = 151, ///< to the ACTIVE
    RED_1131CMD_FORWARD_WRITE_CNF = 152,
    RED_1131CMD_WRITE = 153, ///< to the STANDBY
    RED_1131CMD_WRITE_CNF = 154,
};

constexpr std::uint32_t CONFIRMATION_LIMIT = 2000; ///< ms

/// What a confirmation holds.
using Status = records::Field<HostResult, std::endian::big>;

/// The value follows, as a host sends it.
struct WriteRecord {
    std::uint8_t type;
    be16 address, offset, length;
};
// The record goes out byte for byte, so it must have no padding: 1 + 3 * 2 = 7. With its value a
// bit takes 8 bytes and a word 11.
static_assert(sizeof(WriteRecord) == 7);

DatumSet recentWrites;        ///< since the last whole image began
DatumSet writesDuringArrival; ///< since the one that is arriving did
// Indexed by place. An entry counts only while its datum is in one of the two sets above.
std::array<std::uint32_t, DatumSet::PLACES> recentValues;

std::optional<Datum> unconfirmed;
RedTimer confirmationTimer;
std::size_t nextOwed; ///< the search goes round, so that no busy datum holds up the others

std::uint32_t valueOf(const Datum& datum) {
    return datum.isBit() ? datum.bit() : datum.word();
}

bool exchangesData() {
    return isActive() && (localState() == SYNCHRONIZING || localState() == SYNC_ACTIVE);
}

// --- sending -------------------------------------------------------------------------------------

bool send(Service service, const Write1131& write) {
    const WriteRecord record{write.kind, write.address, write.offset,
                             static_cast<std::uint16_t>(write.value.size())};
    // When the slot refuses the frame, nothing has been sent, and the caller must keep the write
    // or report the failure.
    if (!s1131CMDQueueTx.put({FrameClass::LadderCommand, service, record, write.value}))
        return false;
    sendPause.interrupt();
    trace(DBG_1131_CMDS, " Sent %s ",
          service == RED_1131CMD_WRITE ? "Red1131Write" : "RedForward1131WriteToPrimary");
    trace(DBG_1131_CMDS, " TLength:%zu ", sizeof record + write.value.size());
    trace(DBG_1131_CMDS, " Type:%d ", write.kind);
    trace(DBG_1131_CMDS, " Add:%d ", write.address);
    trace(DBG_1131_CMDS, " Off:%d ", write.offset);
    trace(DBG_1131_CMDS, " Length:%zu ", write.value.size());
    return true;
}

// If a WRITE_CNF gets lost, the ACTIVE sends the write again once CONFIRMATION_LIMIT is over.
void confirm(Service service, const char* name, HostResult status) {
    s1131CMDQueueTx.put({FrameClass::LadderCommand, service, Status(status)});
    sendPause.interrupt();
    trace(DBG_1131_CMDS, " Sent %s Status:%d ", name, static_cast<int>(status));
}

// --- receiving -----------------------------------------------------------------------------------

void logWritten(const Datum& datum, const Write1131& write) {
    // The order of the names must follow the numbers of the kinds from DATA_LS on. Bits are
    // handled first, as they have no entry here.
    constexpr const char* AREAS[] = {"LS", "FS", "LD", "FD"};
    if (datum.isBit())
        trace(DBG_1131_CMDS, " RedLocalWrite %s Add:%d  Offs:%d  Val:%d ",
              datum.kind == ladder::DATA_BOOL ? "B" : "SPoint", write.address, write.offset,
              datum.bit());
    else if (datum.isFloat())
        trace(DBG_1131_CMDS, " RedLocalWrite %s Add:%d  Val:%f ",
              AREAS[datum.kind - ladder::DATA_LS], write.address, datum.number());
    else
        trace(DBG_1131_CMDS, " RedLocalWrite %s Add:%d  Val:%d ",
              AREAS[datum.kind - ladder::DATA_LS], write.address, static_cast<int>(datum.word()));
}

// The answer decides what the ACTIVE does next: LADDER_FAILED makes it send again, ID_NOT_WRITABLE
// ends the matter. One byte must hit a bit and four bytes a word. A VIEW may have either length,
// and its target decides. Four bytes for a bool give LADDER_FAILED, while one byte for a VIEW of a
// word gives ID_NOT_WRITABLE.
HostResult statusOf(const Write1131& write, const Datum& datum) {
    const std::size_t length = write.value.size();
    const bool ofBits = write.kind == ladder::DATA_POINT || write.kind == ladder::DATA_BOOL;
    const bool ofWords = write.kind >= ladder::DATA_LS && write.kind <= ladder::DATA_FD;
    if (!ofBits && !ofWords && write.kind != Write1131::VIEW) {
        trace(DBG_1131_CMDS, " RedLocalWrite - no possible Type permitted ");
        SoftAssertion(0);
        return ID_NOT_WRITABLE;
    }
    if (length == 1 && !ofWords)
        return datum.isBit() ? LADDER_DONE : ID_NOT_WRITABLE;
    if (length == sizeof(le32) && !ofBits)
        return datum.isWord() ? LADDER_DONE : ID_NOT_WRITABLE;
    return LADDER_FAILED;
}

HostResult RedLocalWriteDirectlyIn1131Areas(const RedSyncFrame& frame) {
    ByteReader in(frame.payload());
    const auto record = in.take<WriteRecord>();
    const Write1131 write{record.type, record.address, record.offset, in.bytes(record.length)};
    trace(DBG_1131_CMDS, " RedLocalWrite TLength:%d ", frame.uiPackSize.get());
    trace(DBG_1131_CMDS, " RedLocalWrite Type:%d ", write.kind);
    trace(DBG_1131_CMDS, " RedLocalWrite Add:%d ", write.address);
    trace(DBG_1131_CMDS, " RedLocalWrite Off:%d ", write.offset);
    trace(DBG_1131_CMDS, " RedLocalWrite Length:%d ", record.length.get());
    const Datum datum = ladder::targetOf(write);
    // The reader is asked only after the reads. A payload shorter than its record claims gives
    // LADDER_FAILED, and nothing is stored.
    const HostResult status = in.good() ? statusOf(write, datum) : LADDER_FAILED;
    if (status == LADDER_DONE) {
        ladder::storeHostsValue(datum, write.value);
        owedWrites.take(unsentWrites);
        logWritten(datum, write);
    }
    return status;
}

HostResult treatWrite(const RedSyncFrame& frame, bool rightRole, const char* name) {
    // The role can change while a frame is on its way, so it is checked again on arrival.
    if (!rightRole || standbyLacksProgram())
        return LADDER_FAILED;
    trace(DBG_1131_CMDS, " Rec. %s ", name);
    return RedLocalWriteDirectlyIn1131Areas(frame);
}

/// A write that has failed is sent again when its time is over.
void takeConfirmation(HostResult status) {
    trace(DBG_1131_CMDS, " Rec. WRITE_CNF hrStatus:%d ", static_cast<int>(status));
    if (status == LADDER_FAILED)
        return;
    // A confirmation holds a status but no datum. If none is awaited, it cannot be matched to a
    // write, and an older value may have arrived last. All overdue data are therefore owed again
    // with their current values.
    if (!unconfirmed)
        owedWrites.take(overdueWrites);
    unconfirmed.reset();
    sendOwedWrite();
}

} // namespace

/// An ACTIVE without a partner owes nothing: the next one gets all static values.
void noteHostsWrite(const Datum& datum) {
    const auto place = DatumSet::placeOf(datum);
    if (!place)
        return;
    recentWrites.add(datum);
    writesDuringArrival.add(datum);
    // The value is read from the datum itself, so the host's value must have been stored before
    // this call.
    recentValues[*place] = valueOf(datum);
    if (unconfirmed && DatumSet::placeOf(*unconfirmed) == place)
        owedWrites.add(datum); // the older value is on its way, and may be the last to arrive
    if (localState() == SYNC_ACTIVE)
        unsentWrites.add(datum);
    else if (isActive() && own.analysis.ucCAPhase == PHASE_ANALYSIS)
        owedWrites.add(datum);
}

// --- on the ACTIVE -------------------------------------------------------------------------------

bool mirrorWrite(const Write1131& write) {
    // Comes first, so that a noted write stays owed if it cannot be sent now. Success removes it
    // again below.
    owedWrites.take(unsentWrites);
    // The order matters: send() comes last, so no frame leaves while another one awaits its
    // confirmation.
    if (unconfirmed || standbyLacksProgram() || !send(RED_1131CMD_WRITE, write))
        return false;
    unconfirmed = ladder::targetOf(write);
    confirmationTimer.start();
    owedWrites.remove(*unconfirmed);
    return true;
}

bool owesWrites() {
    return unconfirmed || unsentWrites.next(0) || owedWrites.next(0);
}

// Only the LS and FS values become owed. The bits and the LD and FD values are dropped from the
// set.
void giveStaticValuesBack() {
    for (auto place = unsentWrites.next(0); place; place = unsentWrites.next(*place + 1))
        if (const Datum datum = DatumSet::datumAt(*place);
            datum.kind == ladder::DATA_LS || datum.kind == ladder::DATA_FS)
            owedWrites.add(datum);
    unsentWrites.clear();
}

void sendOwedWrite() {
    owedWrites.take(unsentWrites);
    // Done before the check of the state, so that an overdue write becomes owed again even while
    // no data are exchanged.
    if (unconfirmed && confirmationTimer.timeout(CONFIRMATION_LIMIT)) {
        overdueWrites.add(*unconfirmed);
        owedWrites.add(*std::exchange(unconfirmed, std::nullopt));
    }
    if (!exchangesData())
        return;
    // With 3 and 10 owed and nextOwed at 11, the first search finds nothing and the second one
    // returns 3. nextOwed is then 4, and the next turn goes to 10.
    std::optional<std::size_t> place = owedWrites.next(nextOwed);
    if (!place && !(place = owedWrites.next(0)))
        return;
    const Datum datum = DatumSet::datumAt(*place);
    // Little endian puts the low byte first, so for a bit the first byte alone holds the value.
    const le32 value = valueOf(datum);
    const Bytes bytes(reinterpret_cast<const std::uint8_t*>(&value),
                      datum.isBit() ? 1 : sizeof value);
    if (mirrorWrite({datum.kind, datum.index, 0, bytes}))
        nextOwed = *place + 1;
}

// --- on the STANDBY ------------------------------------------------------------------------------

bool forwardWrite(const Write1131& write) {
    constexpr int TRIES = 10;
    constexpr std::uint32_t PAUSE = 5; // ms
    if (own.analysis.ucCAPhase == PHASE_INITIAL || standbyLacksProgram())
        return false;
    // Waits up to 10 * 5 = 50 ms for room, because a forwarded write is not kept for a later try.
    // True means that the frame is in the slot, not that the ACTIVE has stored the value.
    for (int i = 0; i < TRIES && s1131CMDQueueTx.full(); ++i)
        RTOS_Sleep(PAUSE);
    return send(RED_1131CMD_FORWARD_WRITE, write);
}

void imageBegins() {
    writesDuringArrival.clear();
}

void imageHasArrived() {
    // Writes from before the image began are no longer redone. If an image breaks off, this is not
    // reached, and recentWrites still has the older ones too.
    recentWrites = writesDuringArrival;
}

// Puts the saved values over whatever the data hold now. The set stays as it is, so a repeated
// call does the same again.
void redoRecentWrites() {
    for (auto place = recentWrites.next(0); place; place = recentWrites.next(*place + 1)) {
        const Datum datum = DatumSet::datumAt(*place);
        if (datum.isBit())
            datum.setBit(recentValues[*place] != 0);
        else
            datum.setWord(recentValues[*place]);
    }
}

// --- on both -------------------------------------------------------------------------------------

void Red1131CmdsServicesTreatment(const RedSyncFrame& frame) {
    ByteReader confirmation(frame.payload());
    // Read for every service, but used only for the confirmations. treatWrite reads the payload
    // from its start with a reader of its own.
    const HostResult status = confirmation.take<Status>();
    switch (frame.ucService) {
    case RED_1131CMD_FORWARD_WRITE:
        return confirm(RED_1131CMD_FORWARD_WRITE_CNF, "RedForward1131WriteCnf",
                       treatWrite(frame, isActive(), "RED_1131CMD_FORWARD_WRITE"));
    case RED_1131CMD_WRITE:
        return confirm(RED_1131CMD_WRITE_CNF, "Red1131WriteCnf",
                       treatWrite(frame, isStandby(), "RED_1131CMD_WRITE"));
    case RED_1131CMD_FORWARD_WRITE_CNF:
        if (isStandby() && confirmation.good())
            trace(DBG_1131_CMDS, " Rec. FORWARD_WRITE_CNF hrStatus:%d ", static_cast<int>(status));
        return;
    case RED_1131CMD_WRITE_CNF:
        if (isActive() && confirmation.good())
            takeConfirmation(status);
        return;
    }
}

} // namespace redund
