/*
 * Cuts an item into numbered segments on the sending side and rebuilds it on the receiving side.
 * begin() fixes the item's number, length and CRC, and GenerateTransaction() then cuts the buffer
 * until the status turns Complete. GetTransaction() opens or continues a transaction; take()
 * checks each segment's head, order and room, and after the last one the length and CRC of the
 * whole. The buffer must stay unchanged from begin() to the last segment, or the receiver's CRC
 * check fails.
 */
#include "mirror/DataSeg.h"

#include "mirror/Diagnostics.h"
#include "state/Trace.h"
#include <Platform/Crc.h>

#include <algorithm>

namespace redund {
namespace {

SegmentCounters& counters = transferCounters.segments;

/// Counts and logs why a transaction fails.
template <typename... Values>
bool refuse(std::uint16_t& counter, const char* format, Values... values) {
    ++counter;
    trace(DBG_DS_EVS, format, values...);
    return false;
}

} // namespace

// --- sending -------------------------------------------------------------------------------------

bool CDataSeg::begin(std::size_t length) {
    // Comes before the checks, so a refused item also ends the transaction in progress.
    abandon();
    if (length == 0 || length > _buffer.size() || ucDisableFBP)
        return false;
    // Wraps from 255 to 0. The receiver only looks for a different number, not a higher one.
    ++_id;
    _packet = 0;
    _done = 0;
    _length = static_cast<std::uint32_t>(length);
    _crc = crc32_calculate(_buffer.data(), length);
    _status = Status::Pending;
    return true;
}

// Call it only while inProgress(). An item of two and a half payloads goes out with the words
// 0x8000, 0x8001 and 0x0002: the top bit says that more follow, the rest is the number.
RedSyncFrame CDataSeg::GenerateTransaction(std::uint8_t service) {
    const Bytes data = _buffer.subspan(_done, std::min(SEGMENT_PAYLOAD, _length - _done));
    _done += data.size();
    const bool more = _done < _length;
    // An item that fits into a single segment is counted in neither.
    if (more || _packet != 0)
        ++(more ? counters.uiCntS_False1 : counters.uiCntS_False2);
    _status = more ? Status::Pending : Status::Complete;
    const auto word = static_cast<std::uint16_t>(_packet++ | (more ? MORE_SEGMENTS : 0));
    return {FrameClass::Database, service, SegmentHead{_id, word, _length, _crc}, data};
}

// --- receiving -----------------------------------------------------------------------------------

bool CDataSeg::belongsToItem(const SegmentHead& head) const {
    // The first segment cannot fail here, as GetTransaction() has just taken length and CRC from
    // it.
    if (head.lDiLength != _length)
        return refuse(counters.uiCntGetDiLength_Er,
                      " [DS] Serv:%d  Different DiLength in the same Tid ", _service);
    return head.ulDiCrc == _crc ||
           refuse(counters.uiCntGetDiCrc_Er, " [DS] Serv:%d  Different DiCrc in the same Tid ",
                  _service);
}

// Both a gap and a duplicate are refused: while 4 is expected, 5 fails the transaction, and so
// does a second 3.
bool CDataSeg::isNext(const SegmentHead& head) const {
    const int packet = head.uiPacket & ~MORE_SEGMENTS;
    if (packet == _packet)
        return true;
    if (_packet == 0)
        return refuse(counters.uiCntInvPack,
                      " [DS] Serv:%d (FIRST PACKET) SegOutOfOrder Packet = %d ", _service, packet);
    return refuse(counters.uiCntPackOutOfOrder,
                  " [DS] Serv:%d  SegOutOfOrder Packet = %d  LastPacket+1 = %d ", _service, packet,
                  _packet);
}

bool CDataSeg::append(Bytes data) {
    const auto size = static_cast<int>(sizeof(FrameHead) + sizeof(SegmentHead) + data.size());
    // The announced length is checked as well as the bytes at hand, so an item that is too long
    // fails at its first segment. _done never exceeds the buffer's size, so the subtraction cannot
    // wrap.
    if (_length > _buffer.size() || data.size() > _buffer.size() - _done)
        return _packet == 0
                   ? refuse(counters.uiCntInvSize_2,
                            " [DS] Serv:%d  (FIRST PACKET) - Invalid segment size received:%d",
                            _service, size)
                   : refuse(counters.uiCntInvSize,
                            " [DS] Serv:%d  Invalid segment size received:%d", _service, size);
    std::ranges::copy(data, _buffer.begin() + static_cast<std::ptrdiff_t>(_done));
    _done += data.size();
    ++_packet;
    return true;
}

bool CDataSeg::isIntact() const {
    // append() holds the bytes against the buffer's size, not against _length, so a sum that is
    // too large is found here as well as one that is too small.
    if (_done != _length)
        return refuse(counters.uiCntDiLength_Er,
                      " [DS] Serv:%d  inconsistent lS_DiLength=%d  lDiLength=%d ", _service,
                      static_cast<int>(_done), _length);
    const std::uint32_t crc = crc32_calculate(_buffer.data(), _done);
    return crc == _crc ||
           refuse(counters.uiCntDiCrc_Er,
                  " [DS] Serv:%d  DiCrc inconsistent ulDiCrc=%d  ulDiCalcCrc=%d lDiLength=%d",
                  _service, _crc, crc, _length);
}

CDataSeg::Status CDataSeg::take(const SegmentHead& head, Bytes data) {
    if (!belongsToItem(head) || !isNext(head) || !append(data))
        return Status::Failed;
    if (head.uiPacket & MORE_SEGMENTS) {
        ++counters.uiCntS_False1;
        return Status::Pending;
    }
    if (_packet > 1)
        ++counters.uiCntS_False2;
    return isIntact() ? Status::Complete : Status::Failed;
}

CDataSeg::Status CDataSeg::GetTransaction(const RedSyncFrame& segment) {
    ByteReader in(segment.payload());
    const auto head = in.take<SegmentHead>();
    const std::uint8_t lastId = _id;
    // Any other number is a new transaction: the sender may have abandoned one, or begun to count
    // anew.
    const bool opens =
        _status == Status::Complete || head.ucTransId != _id || segment.ucService != _service;
    if (opens) {
        // Also sets the status to Complete, which lets the new transaction past the test for
        // Failed below. It clears _id too, hence the copy in lastId for the trace.
        ReinitTransactionControls();
        _service = segment.ucService;
        _id = head.ucTransId;
        _length = head.lDiLength;
        _crc = head.ulDiCrc;
    }
    // Failed sticks: the remaining segments with the same number and service are refused without a
    // look, and each is counted below, until another number or service opens a transaction.
    _status = in.good() && _status != Status::Failed ? take(head, in.rest()) : Status::Failed;
    if (_status == Status::Failed) {
        trace(DBG_DS_EVS, " [DS] Service:%d  LastTid:%d  Tid:%d  ", _service, lastId, _id);
        ++counters.ulCntAllDSErrors;
    }
    return _status;
}

} // namespace redund
