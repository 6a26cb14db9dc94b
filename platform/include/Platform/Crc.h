// Check sums of records, frames and images.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

/// CRC-32 of IEEE 802.3 over the bytes.
std::uint32_t crc32_calculate(const void* data, std::size_t length);
/// Continues a finished CRC-32 over more bytes; `crc` is 0 when there are none before.
std::uint32_t crc32_buffer_update(const void* data, std::size_t length, std::uint32_t crc);
std::uint32_t crc32_byte_update(std::uint8_t byte, std::uint32_t crc);
/// CRC-16 with the reflected CCITT polynomial, from 0 and with no final XOR.
std::uint16_t CalculateCrc(const void* data, std::size_t length);
/// CRC-16 of a Modbus frame: with the reflected polynomial 0xA001, from 0xFFFF.
std::uint16_t modbusCrc(std::span<const std::uint8_t> frame);
