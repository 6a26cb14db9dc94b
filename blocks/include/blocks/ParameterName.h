// The name of a block parameter: its text, its number in the device description, and its meaning.
//
// The same name means the same thing in every block, so it has one number n, and its description
// carries the identifiers 0xC0010000 + n (member) and 0x80020000 + n (item). A number never
// changes: hosts keep it. The names are listed in names/, sorted, one file for each family of
// blocks. A name or a number that is declared twice does not build, nor does one without a meaning.
//
// The meaning is for people, one line on a terminal behind an indent: what the parameter does, its
// unit, and what a special value stands for. Defaults and ranges are not in it, as tools take them
// from the blocks' tables. The module has no use for it, and no room is spent on it there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace blocks {

struct ParameterName {
    std::uint16_t number;
    const char* text;

    constexpr bool operator==(const ParameterName& other) const { return number == other.number; }
};

namespace names {

template <std::uint16_t Number>
struct Meaning;

inline constexpr std::size_t LONGEST_MEANING = 74;

#define PARAMETER_NAME(NAME, NUMBER, MEANING)                                                      \
    template <>                                                                                    \
    struct Meaning<NUMBER> {                                                                       \
        static constexpr std::string_view text = MEANING;                                          \
        static_assert(!text.empty() && text.size() <= LONGEST_MEANING);                            \
    };                                                                                             \
    inline constexpr ParameterName NAME {                                                          \
        NUMBER, #NAME                                                                              \
    }

/// The meaning of one of several that are numbered through: that of the first.
#define SAME_AS(NAME) Meaning<NAME.number>::text

PARAMETER_NAME(BLOCK, 0, "the block's tag and how often it runs; the rest describes its type");

} // namespace names

} // namespace blocks
