// IPv4 addresses: four bytes in the order in which they are written and sent.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace bsp {

using IpAddress = std::array<std::uint8_t, 4>;
/// An address where it lies, also as a plain array in a record.
using IpBytes = std::span<const std::uint8_t, 4>;

/// None unless the text is four decimal numbers with dots, without blanks or leading zeros.
std::optional<IpAddress> parseAddress(const std::string& text);
std::string dotted(IpBytes address);

/// With the first byte highest.
constexpr std::uint32_t numberOf(IpBytes address) {
    return std::uint32_t{address[0]} << 24 | address[1] << 16 | address[2] << 8 | address[3];
}
constexpr IpAddress addressFrom(std::uint32_t number) {
    return {static_cast<std::uint8_t>(number >> 24), static_cast<std::uint8_t>(number >> 16),
            static_cast<std::uint8_t>(number >> 8), static_cast<std::uint8_t>(number)};
}

constexpr bool isLoopback(IpBytes address) {
    return address[0] == 127;
}

/// An interface's address with the mask of its network.
struct Network {
    IpAddress address;
    IpAddress mask;

    bool holds(IpBytes other) const {
        return ((numberOf(other) ^ numberOf(address)) & numberOf(mask)) == 0;
    }
    bool operator==(const Network&) const = default;
};

/// Whether no one follows a zero among its bits.
constexpr bool isMask(IpBytes mask) {
    const std::uint32_t hosts = ~numberOf(mask);
    return (hosts & (hosts + 1)) == 0;
}

} // namespace bsp
