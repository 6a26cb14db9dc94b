#include "monitor/Html.h"

#include <cctype>
#include <cstdarg>
#include <cstdio>

namespace web {

std::string formatted(const char* format, ...) {
    char text[1025];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return length < 0 ? "" : text;
}

std::string escaped(std::string_view data) {
    constexpr std::string_view SPECIAL = "&<>\"'";
    constexpr const char* ENTITIES[] = {"&amp;", "&lt;", "&gt;", "&quot;", "&#39;"};
    std::string html;
    for (const char c : data)
        if (const std::size_t special = SPECIAL.find(c); special != SPECIAL.npos)
            html += ENTITIES[special];
        else
            html += std::iscntrl(static_cast<unsigned char>(c)) ? ' ' : c;
    return html;
}

} // namespace web
