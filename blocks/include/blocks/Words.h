// What the values of an enumeration are called: its enumerators, as a person reads them.
//
//     enum BlockError : std::uint16_t { ERR_OTHER = 1, ERR_OUT_OF_SERVICE = 1 << 15 };
//     wordsOf<BlockError>    // "1 other 32768 out-of-service"
//
// So what the code calls a value is what hosts' tools call it, and nobody keeps a second list. A
// first word that all enumerators share is left out.
#pragma once

#include <array>
#include <cstddef>
#include <string_view>
#include <utility>

namespace blocks {

namespace words {

inline constexpr std::size_t OCTETS = 256, HIGHER_BITS = 8;

/// All values of an octet, and the bits above it.
constexpr std::size_t valueAt(std::size_t place) {
    return place < OCTETS ? place : std::size_t{1} << (place - OCTETS + 8);
}

/// The compiler writes each value here: as its enumerator, or as a number with a cast.
template <typename Enum, Enum... Values>
consteval const char* spell() {
    return __PRETTY_FUNCTION__;
}
template <typename Enum, std::size_t... Places>
consteval std::string_view spellAll(std::index_sequence<Places...>) {
    const std::string_view all = spell<Enum, static_cast<Enum>(valueAt(Places))...>();
    constexpr std::string_view BEFORE = "Values = ", BRACKETS = "{}]";
    const std::size_t first = all.rfind(BEFORE) + BEFORE.size() + 1;
    return all.substr(first, all.size() + 1 - BRACKETS.size() - first);
}

/// Calls `visit` with each value that has an enumerator, and that one's name.
template <typename Enum, typename Visit>
constexpr void forEachEnumerator(Visit visit) {
    constexpr std::size_t COUNT = sizeof(Enum) == 1 ? OCTETS : OCTETS + HIGHER_BITS;
    std::string_view rest = spellAll<Enum>(std::make_index_sequence<COUNT>{});
    for (std::size_t place = 0; place < COUNT; ++place) {
        std::string_view name = rest.substr(0, rest.find(','));
        rest.remove_prefix(name.size() + (place + 1 < COUNT ? 2 : 0));
        name.remove_prefix(name.rfind(':') + 1);
        if (name.find(')') == name.npos)
            visit(valueAt(place), name);
    }
}

/// The length of the first word that all enumerators share, with what stands behind it.
template <typename Enum>
consteval std::size_t sharedLength() {
    std::string_view shared;
    bool isFirst = true;
    forEachEnumerator<Enum>([&](std::size_t, std::string_view name) {
        const std::string_view word = name.substr(0, name.find('_') + 1);
        shared = isFirst || word == shared ? word : std::string_view{};
        isFirst = false;
    });
    return shared.size();
}

/// Gives `put` the text, letter by letter.
template <typename Enum, typename Put>
constexpr void write(Put put) {
    forEachEnumerator<Enum>([&](std::size_t value, std::string_view name) {
        std::size_t unit = 1;
        while (value / unit >= 10)
            unit *= 10;
        for (; unit > 0; unit /= 10)
            put(static_cast<char>('0' + value / unit % 10));
        put(' ');
        char before = '_';
        for (const char letter : name.substr(sharedLength<Enum>())) {
            const bool isCapital = letter >= 'A' && letter <= 'Z';
            if (isCapital && before >= 'a' && before <= 'z')
                put('-');
            put(letter == '_' ? '-' : isCapital ? static_cast<char>(letter - 'A' + 'a') : letter);
            before = letter;
        }
        put(' ');
    });
}

template <typename Enum>
inline constexpr auto text = [] {
    constexpr std::size_t length = [] {
        std::size_t letters = 0;
        write<Enum>([&](char) { ++letters; });
        return letters;
    }();
    std::array<char, length> result;
    write<Enum>([next = result.begin()](char letter) mutable { *next++ = letter; });
    result.back() = '\0';
    return result;
}();

} // namespace words

template <typename Enum>
inline constexpr const char* wordsOf = words::text<Enum>.data();

} // namespace blocks
