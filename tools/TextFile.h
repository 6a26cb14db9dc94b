// The text files in which people tell the tools what a module is to do.
#pragma once

#include <bsp/Text.h>
#include <tools/CommandLine.h>

#include <memory>
#include <sstream>

namespace tools {

/// All of a file, without a byte order mark; "-" is the standard input.
inline std::string readFile(const std::string& name) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
        name == "-" ? stdin : std::fopen(name.c_str(), "r"), std::fclose);
    if (!file)
        failBy(name);
    std::string text;
    for (int letter; (letter = std::getc(file.get())) != EOF;)
        text += static_cast<char>(letter);
    if (std::ferror(file.get()))
        failBy(name);
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    return text.starts_with(BYTE_ORDER_MARK) ? text.substr(BYTE_ORDER_MARK.size()) : text;
}

inline std::string atLine(int number, const std::string& text) {
    return "line " + std::to_string(number) + ": " + text;
}

/// Does something that a line asks for. Its failure names the line.
template <typename Work>
auto forLine(int number, Work work) {
    return about("line " + std::to_string(number), work);
}

/// The same for a file, around the work on its lines.
template <typename Work>
auto forFile(const std::string& name, Work work) {
    return about(name == "-" ? "standard input" : name, work);
}

/// A "#" begins a comment, but not in a quoted text.
inline std::string_view withoutComment(std::string_view line) {
    std::size_t at = line.find_first_of("#\"");
    while (at < line.size() && line[at] == '"') {
        std::size_t end = at + 1;
        while (end < line.size() && line[end] != '"')
            end += line[end] == '\\' ? 2 : 1;
        at = end < line.size() ? line.find_first_of("#\"", end + 1) : line.find('#', at);
    }
    return line.substr(0, at);
}

/// Gives `take` every line, without its comment and the blanks around it, and its number.
template <typename Take>
void forEachLine(const std::string& text, Take take) {
    std::istringstream lines(text);
    int number = 1;
    for (std::string line; std::getline(lines, line); ++number)
        forLine(number, [&] { take(std::string(bsp::trimmed(withoutComment(line))), number); });
}

} // namespace tools
