// The frame between the two modules, and the mailbox that holds one.
#pragma once

#include <Platform/Records.h>

#include <array>
#include <cstdint>
#include <span>

namespace redund {

using Bytes = std::span<const std::uint8_t>;

enum class FrameClass : std::uint8_t {
    Diag = 1,
    HseCommand = 2,
    Database = 3,
    IdsCommand = 4,
    LadderCommand = 7,
    ModbusWrite = 8,
    Clock = 9,
    Idle = 0xFD,
};

struct FrameHead {
    be16 uiPackSize; ///< of the whole frame
    be32 ulPackCrc;  ///< over all that follows it
    FrameClass ucClass;
    std::uint8_t ucService;
};
static_assert(sizeof(FrameHead) == 8);

inline constexpr std::size_t MAX_FRAME = 1024;
inline constexpr std::size_t MAX_PAYLOAD = MAX_FRAME - sizeof(FrameHead);

struct RedSyncFrame : FrameHead {
    std::array<std::uint8_t, MAX_PAYLOAD> room;

    RedSyncFrame() = default;
    /// A whole frame with its CRC. The payload is the pieces one behind the other: records and
    /// Bytes. One that does not fit is a soft assertion.
    template <typename... Pieces>
    RedSyncFrame(FrameClass frameClass, std::uint8_t service, const Pieces&... pieces)
        : FrameHead{0, 0, frameClass, service} {
        ByteWriter out(room);
        (append(out, pieces), ...);
        seal(out);
    }

    Bytes payload() const { return bytes().subspan(sizeof(FrameHead)); }
    Bytes bytes() const { return {reinterpret_cast<const std::uint8_t*>(this), uiPackSize}; }
    /// What ulPackCrc should be.
    std::uint32_t crc() const;

private:
    template <typename Piece>
    static void append(ByteWriter& out, const Piece& piece) {
        if constexpr (std::is_convertible_v<const Piece&, Bytes>)
            out.bytes(piece);
        else
            out.put(piece);
    }
    void seal(const ByteWriter& payload);
};
static_assert(sizeof(RedSyncFrame) == MAX_FRAME);

/// No operation is a kernel call, so a slot needs no lock, however many threads fill it.
class RedFrameSlot {
public:
    bool full() const { return _full; }
    /// False, and the frame is dropped, when the slot is full.
    bool put(const RedSyncFrame& frame) {
        if (_full) {
            ++_refusals;
            return false;
        }
        replace(frame);
        return true;
    }
    /// Puts the frame in, also over one that waits: for news of which only the latest counts.
    void replace(const RedSyncFrame& frame) {
        _frame = frame;
        _full = true;
        ++_fillings;
    }
    /// The slot must be full.
    const RedSyncFrame& frame() const { return _frame; }
    void free() { _full = false; }
    /// Tells whether the frame is still the one that was seen before a kernel call.
    std::uint32_t fillings() const { return _fillings; }
    std::uint32_t refusals() const { return _refusals; }

private:
    bool _full = false;
    std::uint32_t _fillings = 0;
    std::uint32_t _refusals = 0;
    RedSyncFrame _frame;
};

} // namespace redund
