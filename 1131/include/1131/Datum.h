// One element of the ladder's data, as tags, locators and hosts name it: a kind and an index.
#pragma once

#include <1131/NvData.h>

#include <compare>
#include <cstdint>

namespace ladder {

/// One that does not exist is neither a bit nor a word. Reading it gives 0, writing does nothing.
struct Datum {
    std::uint8_t kind = 0;   ///< DataKind
    std::uint16_t index = 0; ///< of a point its channel number

    auto operator<=>(const Datum&) const = default;

    bool isBit() const;  ///< a point or a bool
    bool isWord() const; ///< a long or a float
    bool isFloat() const { return kind == DATA_FS || kind == DATA_FD; }

    bool bit() const;
    void setBit(bool on) const;
    /// The 32 bits as they are.
    std::uint32_t word() const;
    void setWord(std::uint32_t bits) const;
    /// Longs count as unsigned: they take the integer part, within their range.
    float number() const;
    void setNumber(float value) const;
};

} // namespace ladder
