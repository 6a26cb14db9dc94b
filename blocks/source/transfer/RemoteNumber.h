// A number in a parameter of another block of this device: a simple variable, an element of an
// array or record, or an octet of a bit string. It is read and written as a host would.
#pragma once

#include <blocks/FBAccess.h>

#include <optional>

namespace blocks {

class RemoteNumber {
public:
    /// Of the block in `slot`, or with NO_SLOT of the one with the tag, whose slot then stays
    /// there. Nothing when there is no such block or no such number in it.
    static std::optional<RemoteNumber> find(const Text<32>& tag, std::uint16_t relativeIndex,
                                            std::uint8_t subindex, std::uint8_t& slot);

    /// Nothing when the block does not answer. Integers of 8 bits count as unsigned.
    std::optional<double> read();
    /// After a read. An integer takes the low bits of the whole part. Answers whether the block
    /// accepts it.
    bool write(double value);

    /// The low octet of the number's whole part.
    std::uint8_t lowOctet(double value) const;

private:
    static std::optional<RemoteNumber> in(std::uint8_t slot, std::uint16_t relativeIndex,
                                          std::uint8_t subindex);
    /// As they are read and written.
    std::span<std::uint8_t> bytes() { return {_bytes.data(), _size}; }

    std::uint8_t _slot;
    std::uint16_t _relativeIndex;
    std::uint8_t _subindex = SUB_WHOLE;
    std::uint16_t _type;     ///< a SimpleTypeIndex
    std::uint16_t _size;     ///< of what is read and written
    std::uint8_t _octet = 0; ///< of a bit string
    std::array<std::uint8_t, 8> _bytes{};
};

} // namespace blocks
