// Making the texts of a page. Whatever is data goes through `escaped`.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

namespace web {

[[gnu::format(printf, 1, 2)]] std::string formatted(const char* format, ...);

/// Fit for the text of an element and for an attribute in quotes. Control characters become blanks.
std::string escaped(std::string_view data);

/// The text in a record's field, which has no NUL when it is full.
template <std::size_t SIZE>
std::string_view textIn(const char (&field)[SIZE]) {
    return {field, strnlen(field, SIZE)};
}

} // namespace web
