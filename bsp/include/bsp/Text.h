// Texts as people write them: settings, arguments, programs.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>

namespace bsp {

/// The number that the text is, as a whole and in decimal unless a base is given; none for
/// another text.
template <typename Number>
std::optional<Number> parseNumber(std::string_view text, auto... base) {
    Number number{};
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number, base...);
    return error == std::errc() && rest == end ? std::optional(number) : std::nullopt;
}

/// The text without the blanks around it.
inline std::string_view trimmed(std::string_view text) {
    constexpr std::string_view BLANKS = " \t\r";
    const std::size_t first = text.find_first_not_of(BLANKS);
    if (first == text.npos)
        return {};
    return text.substr(first, text.find_last_not_of(BLANKS) - first + 1);
}

} // namespace bsp
