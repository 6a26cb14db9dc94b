// SLIP (RFC 1055): frames on a line of bytes.
#pragma once

#include <Platform/Records.h>

namespace slip {

inline constexpr std::uint8_t END = 0xC0, ESC = 0xDB, ESC_END = 0xDC, ESC_ESC = 0xDD;

/// Needs room for twice the frame and two bytes.
inline void encode(std::span<const std::uint8_t> frame, ByteWriter& out) {
    out.put(END);
    for (const std::uint8_t byte : frame)
        if (byte == END || byte == ESC)
            out.put(ESC).put(byte == END ? ESC_END : ESC_ESC);
        else
            out.put(byte);
    out.put(END);
}

/// Takes bytes from `next` up to the end of a frame that is not empty, and answers how many of them
/// the buffer holds.
std::size_t decode(std::span<std::uint8_t> buffer, auto next) {
    ByteWriter out(buffer);
    for (;;) {
        std::uint8_t byte = next();
        if (byte == END && out.size() > 0)
            return out.size();
        if (byte == ESC) {
            byte = next();
            out.put(byte == ESC_END ? END : byte == ESC_ESC ? ESC : byte);
        } else if (byte != END) {
            out.put(byte);
        }
    }
}

} // namespace slip
