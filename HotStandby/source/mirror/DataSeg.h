// Transactions: an item that is larger than a frame travels as a numbered series of segments, and
// is put together and checked on the other side.
//
// Nothing is acknowledged or repeated: a segment that is lost fails the whole transaction. An
// object either sends (on the ACTIVE) or receives (on the STANDBY).
#pragma once

#include "link/Frame.h"

#include <cstdint>
#include <span>

namespace redund {

/// What a segment's payload begins with.
struct SegmentHead {
    std::uint8_t ucTransId;
    be16 uiPacket;  ///< number of the segment from 0, with MORE_SEGMENTS
    be32 lDiLength; ///< of the whole item
    be32 ulDiCrc;   ///< of the whole item
};
static_assert(sizeof(FrameHead) + sizeof(SegmentHead) == 19);

inline constexpr std::uint16_t MORE_SEGMENTS = 0x8000;
inline constexpr std::size_t SEGMENT_PAYLOAD = MAX_PAYLOAD - sizeof(SegmentHead);

class CDataSeg {
public:
    enum class Status : std::uint8_t { Complete, Pending, Failed };

    /// Items are built in the buffer and received into it.
    constexpr explicit CDataSeg(std::span<std::uint8_t> buffer) : _buffer(buffer) {}

    std::span<std::uint8_t> buffer() const { return _buffer; }
    /// Segments are still to be sent, or to come.
    bool inProgress() const { return _status == Status::Pending; }
    /// Of the whole item that is, or was last, on its way.
    std::uint32_t crc() const { return _crc; }

    /// Makes the first bytes of the buffer the next transaction, in place of one in progress. False
    /// when there are none, and while ucDisableFBP is set.
    bool begin(std::size_t length);
    /// The next segment of the transaction in progress.
    RedSyncFrame GenerateTransaction(std::uint8_t service);
    /// Sends no more of it. The partner drops its part when the next one begins.
    void abandon() { _status = Status::Complete; }

    /// Takes a segment. After Complete, item() is whole and checked.
    Status GetTransaction(const RedSyncFrame& segment);
    Bytes item() const { return _buffer.first(_done); }

    /// Forgets the transaction of either side, and its number.
    void ReinitTransactionControls() { *this = CDataSeg(_buffer); }

private:
    bool belongsToItem(const SegmentHead& head) const;
    bool isNext(const SegmentHead& head) const;
    bool append(Bytes data);
    bool isIntact() const;
    Status take(const SegmentHead& head, Bytes data);

    std::span<std::uint8_t> _buffer;
    Status _status = Status::Complete;
    std::uint8_t _service = 0;
    std::uint8_t _id = 0;
    std::uint16_t _packet = 0; ///< the next one
    std::uint32_t _length = 0;
    std::uint32_t _crc = 0;
    std::size_t _done = 0; ///< bytes sent or received
};

} // namespace redund
