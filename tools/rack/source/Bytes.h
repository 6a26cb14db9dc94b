// Numbers as the temperature and HART modules send them: high byte first.
#pragma once

#include <bit>
#include <cstdint>

namespace backplane {

/// Each answers the place behind the number.
inline std::uint8_t* putWord(std::uint8_t* to, std::uint16_t value) {
    *to++ = static_cast<std::uint8_t>(value >> 8);
    *to++ = static_cast<std::uint8_t>(value);
    return to;
}
inline std::uint8_t* putFloat(std::uint8_t* to, double value) {
    const auto bits = std::bit_cast<std::uint32_t>(static_cast<float>(value));
    return putWord(putWord(to, static_cast<std::uint16_t>(bits >> 16)),
                   static_cast<std::uint16_t>(bits));
}

inline float floatAt(const std::uint8_t* from) {
    return std::bit_cast<float>(std::uint32_t{from[0]} << 24 | from[1] << 16 | from[2] << 8 |
                                from[3]);
}

} // namespace backplane
