// Reading what was typed into a field.
#pragma once

#include <bsp/IpAddress.h>
#include <bsp/Text.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace web {

/// At least one part; they may be empty.
inline std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (std::size_t next = 0; next <= text.size(); next += parts.back().size() + 1)
        parts.push_back(text.substr(next, text.find(separator, next) - next));
    return parts;
}

/// So many decimal numbers with the separator between them, and nothing else.
template <typename Number, std::size_t COUNT>
std::optional<std::array<Number, COUNT>> parseNumbers(std::string_view text, char separator) {
    const auto parts = split(bsp::trimmed(text), separator);
    std::array<Number, COUNT> numbers;
    for (std::size_t i = 0; i < COUNT; ++i) {
        const auto number =
            parts.size() == COUNT ? bsp::parseNumber<Number>(parts[i]) : std::nullopt;
        if (!number)
            return std::nullopt;
        numbers[i] = *number;
    }
    return numbers;
}

/// Takes blanks around the address and leading zeros, which `bsp::parseAddress` refuses.
inline std::optional<bsp::IpAddress> parseIp(std::string_view text) {
    return parseNumbers<std::uint8_t, 4>(text, '.');
}

} // namespace web
