// Byte-wise access to values at unaligned addresses inside parameter areas. Device data is
// big-endian. Bytes from outside go through ByteReader, records through their fields (Records.h).
#pragma once

#include <Platform/Records.h>

#include <cstdint>

inline std::uint8_t __get_unaligned8(const void* from) {
    return records::load<std::uint8_t, std::endian::big>(from);
}
inline std::uint16_t __get_unaligned16(const void* from) {
    return records::load<std::uint16_t, std::endian::big>(from);
}
inline std::uint32_t __get_unaligned32(const void* from) {
    return records::load<std::uint32_t, std::endian::big>(from);
}
inline float __get_unalignedfloat(const void* from) {
    return records::load<float, std::endian::big>(from);
}
inline void __put_unaligned8(std::uint8_t value, void* to) {
    records::store<std::uint8_t, std::endian::big>(to, value);
}
inline void __put_unaligned16(std::uint16_t value, void* to) {
    records::store<std::uint16_t, std::endian::big>(to, value);
}
inline void __put_unaligned32(std::uint32_t value, void* to) {
    records::store<std::uint32_t, std::endian::big>(to, value);
}
inline void __put_unalignedfloat(float value, void* to) {
    records::store<float, std::endian::big>(to, value);
}
