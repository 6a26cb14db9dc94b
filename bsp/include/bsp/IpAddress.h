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

/// Whether it is neither a group nor of the ranges that name no host.
constexpr bool isOfAHost(IpBytes address) {
    constexpr std::uint8_t FIRST_GROUP = 224;
    return address[0] != 0 && address[0] < FIRST_GROUP;
}

/// Whether no one follows a zero among its bits, and it leaves some network.
constexpr bool isMask(IpBytes mask) {
    const std::uint32_t hosts = ~numberOf(mask);
    return mask[0] != 0 && (hosts & (hosts + 1)) == 0;
}

/// An interface's address with the mask of its network.
struct Network {
    IpAddress address;
    IpAddress mask;

    /// Whether a host can have this address in a network so masked.
    bool isUsable() const {
        const std::uint32_t hosts = ~numberOf(mask);
        const std::uint32_t host = numberOf(address) & hosts;
        return isMask(mask) && isOfAHost(address) && host != 0 && host != hosts;
    }
    bool holds(IpBytes other) const {
        return ((numberOf(other) ^ numberOf(address)) & numberOf(mask)) == 0;
    }
    bool overlaps(const Network& other) const {
        return holds(other.address) || other.holds(address);
    }
    bool operator==(const Network&) const = default;
};

} // namespace bsp
