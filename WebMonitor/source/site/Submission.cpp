/*
 * Splits a URL-encoded body into names and values and decodes each part. The splitting comes
 * first, so an encoded "%26" or "%3D" stays inside its value.
 */
#include "site/Submission.h"

#include "monitor/Parsing.h"
#include <bsp/Text.h>

#include <algorithm>

namespace web {
namespace {

std::string decoded(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // "%41" becomes "A". A '%' with fewer than two characters after it, as in "100%", is kept
        // as it is.
        const auto byte = text[i] == '%' && i + 2 < text.size()
                              ? bsp::parseNumber<unsigned char>(text.substr(i + 1, 2), 16)
                              : std::nullopt;
        plain += byte ? static_cast<char>(*byte) : text[i] == '+' ? ' ' : text[i];
        i += byte ? 2 : 0;
    }
    return plain;
}

} // namespace

Submission::Submission(std::string_view body) {
    for (const std::string_view field : split(body, '&')) {
        const std::size_t equals = field.find('=');
        if (equals == field.npos)
            continue;
        const std::string name = decoded(field.substr(0, equals));
        // Names are compared decoded, so "A=1&%41=2" leaves one entry, at the place of the last.
        std::erase_if(entries, [&](const Entry& entry) { return entry.name == name; });
        entries.push_back({name, decoded(field.substr(equals + 1))});
    }
}

std::optional<std::string_view> Submission::operator[](std::string_view name) const {
    const auto found = std::ranges::find(entries, name, &Entry::name);
    // The view points into the entries and lasts only as long as they do.
    return found == entries.end() ? std::nullopt : std::optional<std::string_view>(found->value);
}

} // namespace web
