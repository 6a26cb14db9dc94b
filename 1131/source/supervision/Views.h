// Views: numbered blocks of the data areas, each of 64 bytes on the wire.
#pragma once

#include <1131/Datum.h>

#include <optional>

namespace ladder {

struct View {
    static constexpr std::size_t BYTES = 64;

    /// None when the number names no view.
    static std::optional<View> numbered(std::uint16_t number);

    std::uint16_t elements() const; ///< 512 bits, or 16 words
    /// One that does not exist beyond the view's end.
    Datum element(std::uint16_t index) const;
    /// Bits packed from the lowest of a byte on; words little-endian.
    void put(ByteWriter& out) const;

    DataKind kind;
    std::uint16_t first; ///< element of its area; of points counted as in sChannel
};

} // namespace ladder
