// Bytes as a test writes them down.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// The bytes of hexadecimal digits; blanks are for the reader.
inline std::vector<std::uint8_t> hex(std::string digits) {
    std::erase(digits, ' ');
    std::vector<std::uint8_t> bytes;
    for (std::size_t at = 0; at < digits.size(); at += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::stoi(digits.substr(at, 2), nullptr, 16)));
    return bytes;
}

/// The bytes in hexadecimal digits.
inline std::string digits(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t byte : bytes)
        text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return text;
}
