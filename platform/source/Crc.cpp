// Reflected table-driven check sums. The CRC-32 takes eight bytes a step: whole memory images go
// through it in every scan.

#include <Platform/Crc.h>

#include <Platform/Records.h>

#include <array>

namespace {

// Builds its lookup tables at compile time and runs three check sums through them. The two 16-bit
// sums share one loop and differ in table and start value. The 32-bit sum works on an inverted
// register, eight bytes at a time while it can and singly for the rest.
template <typename T>
using Table = std::array<T, 256>;

// Entry b is the register after eight shifts that start from b. With 0xA001, entry 1 goes through
// 0xA001, 0xF001 and 0xD801 and ends at 0xC0C1.
template <typename T>
constexpr Table<T> tableFor(T polynomial) {
    Table<T> table{};
    for (unsigned byte = 0; byte < table.size(); ++byte) {
        T crc = static_cast<T>(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = static_cast<T>(crc & 1 ? (crc >> 1) ^ polynomial : crc >> 1);
        table[byte] = crc;
    }
    return table;
}

/// Table k continues a CRC over a byte that k zero bytes follow.
constexpr auto CRC32_TABLES = [] {
    std::array<Table<std::uint32_t>, 8> tables{tableFor<std::uint32_t>(0xEDB88320)};
    for (std::size_t k = 1; k < tables.size(); ++k)
        for (unsigned byte = 0; byte < 256; ++byte) {
            const std::uint32_t before = tables[k - 1][byte];
            // Takes the former entry through one more zero byte, so table k - 1 must be complete
            // first.
            tables[k][byte] = (before >> 8) ^ tables[0][before & 0xFF];
        }
    return tables;
}();

constexpr auto CRC16_TABLE = tableFor<std::uint16_t>(0x8408);
constexpr auto MODBUS_TABLE = tableFor<std::uint16_t>(0xA001);

std::uint16_t crc16(const Table<std::uint16_t>& table, std::span<const std::uint8_t> data,
                    std::uint16_t crc) {
    for (const std::uint8_t byte : data)
        crc = static_cast<std::uint16_t>((crc >> 8) ^ table[(crc ^ byte) & 0xFF]);
    return crc;
}

} // namespace

std::uint32_t crc32_calculate(const void* data, std::size_t length) {
    return crc32_buffer_update(data, length, 0);
}

// Takes and returns a finished sum: the inversions at both ends cancel between calls, so data may
// come in pieces, and a length of 0 gives `crc` back.
std::uint32_t crc32_buffer_update(const void* data, std::size_t length, std::uint32_t crc) {
    auto& tables = CRC32_TABLES;
    auto byte = static_cast<const std::uint8_t*>(data);
    crc = ~crc;
    for (; length >= 8; length -= 8, byte += 8) {
        crc ^= records::load<std::uint32_t, std::endian::little>(byte);
        // The first byte has seven behind it and so goes through table 7, the last one through
        // table 0.
        crc = tables[7][crc & 0xFF] ^ tables[6][crc >> 8 & 0xFF] ^ tables[5][crc >> 16 & 0xFF] ^
              tables[4][crc >> 24] ^ tables[3][byte[4]] ^ tables[2][byte[5]] ^ tables[1][byte[6]] ^
              tables[0][byte[7]];
    }
    for (; length > 0; --length, ++byte)
        crc = (crc >> 8) ^ tables[0][(crc ^ *byte) & 0xFF];
    return ~crc;
}

std::uint32_t crc32_byte_update(std::uint8_t byte, std::uint32_t crc) {
    return crc32_buffer_update(&byte, 1, crc);
}

std::uint16_t CalculateCrc(const void* data, std::size_t length) {
    return crc16(CRC16_TABLE, {static_cast<const std::uint8_t*>(data), length}, 0);
}

// Starting from 0xFFFF makes leading zero bytes count; from 0 they would leave the register at 0.
std::uint16_t modbusCrc(std::span<const std::uint8_t> frame) {
    return crc16(MODBUS_TABLE, frame, 0xFFFF);
}
