// Texts as people write them: settings, arguments, programs.
#pragma once

#include <charconv>
#include <optional>
#include <sstream>
#include <string>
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

/// The text's words in lines of a terminal's width, each with so many blanks before it.
inline std::string paragraph(std::string_view text, std::size_t indent) {
    constexpr std::size_t COLUMNS = 80;
    std::istringstream words{std::string(text)};
    std::string lines, line;
    for (std::string word; words >> word; line += ' ' + word)
        if (indent + line.size() + word.size() > COLUMNS) {
            lines += std::string(indent - 1, ' ') + line + '\n';
            line.clear();
        }
    return lines + std::string(indent - 1, ' ') + line + '\n';
}

} // namespace bsp
