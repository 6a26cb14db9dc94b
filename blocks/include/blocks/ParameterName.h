// The name of a block parameter: its text, and its number in the device description.
//
// The same name means the same thing in every block, so it has one number n, and its description
// carries the identifiers 0xC0010000 + n (member) and 0x80020000 + n (item). A number never
// changes: hosts keep it. The names are listed in names/, sorted, one file for each family of
// blocks. A name or a number that is declared twice does not build.
#pragma once

#include <cstdint>

namespace blocks {

struct ParameterName {
    std::uint16_t number;
    const char* text;

    constexpr bool operator==(const ParameterName& other) const { return number == other.number; }
};

namespace names {

template <std::uint16_t Number>
struct NumberInUse;

#define PARAMETER_NAME(NAME, NUMBER)                                                               \
    template <>                                                                                    \
    struct NumberInUse<NUMBER> {};                                                                 \
    inline constexpr ParameterName NAME {                                                          \
        NUMBER, #NAME                                                                              \
    }

PARAMETER_NAME(BLOCK, 0); ///< the block header: described by its block type

} // namespace names

} // namespace blocks
