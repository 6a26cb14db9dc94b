// Battery-backed bytes that hold another record from time to time.
//
// Declared as mere bytes they would tell the build nothing, and a record that is laid out anew
// would be misread after an update. OneOf names the records (tools/layout).
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>

namespace records {

template <typename... Records>
union Alternatives {};
template <typename First, typename... Others>
union Alternatives<First, Others...> {
    First first;
    Alternatives<Others...> others;
};

/// Room for any of the records, none of which is larger.
template <std::size_t Size, typename... Records>
union OneOf {
    constexpr OneOf() : bytes{} {}

    std::array<std::uint8_t, Size> bytes;
    Alternatives<Records...> records;
};

template <typename T>
struct ElementOf {
    using Type = T;
};
template <typename T, std::size_t Size>
struct ElementOf<std::array<T, Size>> : ElementOf<T> {};

/// Whether the room names the record; an array counts as its elements.
template <typename Room, typename Record>
inline constexpr bool holds = false;
template <std::size_t Size, typename... Records, typename Record>
inline constexpr bool holds<OneOf<Size, Records...>, Record> =
    (std::same_as<typename ElementOf<Record>::Type, Records> || ...);

} // namespace records
