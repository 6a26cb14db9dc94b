/*
 * Turns names and texts into places and values and back, and fetches an area's values from the
 * module. A value is 32 raw bits throughout; parseValue and textOf convert between them and text.
 * The address of the Area object decides the conversion, so callers must pass LS, FS or B
 * themselves and not a copy. parseVariable takes what a host can reach, while findDatum takes more
 * kinds and leaves the ranges of the areas unchecked.
 */
#include "Values.h"

#include <bsp/Text.h>

#include <bit>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace host {
namespace {

constexpr std::pair<std::string_view, ladder::DataKind> PREFIXES[] = {
    {"", DATA_POINT}, {"B", DATA_BOOL}, {"LS", DATA_LS},
    {"LD", DATA_LD},  {"FS", DATA_FS},  {"FD", DATA_FD}};

} // namespace

Variable parseVariable(std::string_view text) {
    for (const Area* area : {&LS, &FS, &B}) {
        if (!text.starts_with(area->name))
            continue;
        const auto index = bsp::parseNumber<std::uint16_t>(text.substr(area->name.size()));
        if (index && *index >= area->first && *index < area->end)
            return {area, *index};
    }
    std::string values;
    for (const Area* area : {&LS, &FS, &B})
        values += " " + textOf({area, area->first}) + ".." + std::to_string(area->end - 1);
    throw Failure("\"" + std::string(text) + "\" is no value; there are" + values);
}

std::string textOf(const Variable& variable) {
    return std::string(variable.area->name) + std::to_string(variable.index);
}

std::optional<ladder::Datum> findDatum(std::string_view text) {
    // "B5" fails under the empty prefix, as the whole of it is no number, and matches under "B"
    // with index 5; "200" is a number at once and so a point.
    for (const auto& [prefix, kind] : PREFIXES)
        if (text.starts_with(prefix))
            if (const auto index = bsp::parseNumber<std::uint16_t>(text.substr(prefix.size())))
                return ladder::Datum{kind, *index};
    return std::nullopt;
}

ladder::Datum parseDatum(std::string_view text) {
    const auto datum = findDatum(text);
    if (!datum || !(datum->isBit() || datum->isWord()))
        throw Failure("\"" + std::string(text) +
                      "\" is no datum such as B5, LS0, LD0, FS0, FD0 or the point 200");
    return *datum;
}

std::string textOf(const ladder::Datum& datum) {
    const auto* prefix =
        std::ranges::find(PREFIXES, datum.kind, [](auto& one) { return one.second; });
    return std::string(prefix->first) + std::to_string(datum.index);
}

std::uint32_t parseValue(const Area& area, const std::string& text) {
    char* end = nullptr;
    std::uint32_t result = 0;
    if (&area == &FS) {
        const float number = std::strtof(text.c_str(), &end);
        result = std::bit_cast<std::uint32_t>(number);
        if (!std::isfinite(number)) // it would freeze a controller's output
            end = nullptr;
    } else {
        // Base 10 and not 0, so that "010" is ten and not eight.
        const long long number = std::strtoll(text.c_str(), &end, text.starts_with("0x") ? 16 : 10);
        result = static_cast<std::uint32_t>(number);
        // Whole numbers may be signed or unsigned 32-bit ones: -1 and 4294967295 both pass and
        // give the same bits, while 4294967296 becomes 0 in both casts and is refused.
        if (&area == &B ? number != 0 && number != 1
                        : number != static_cast<std::int32_t>(number) && number != result)
            end = nullptr;
        if (&area == &B && number == 1)
            result = ladder::BOOL_ON;
    }
    if (!end || end == text.c_str() || *end != '\0')
        throw Failure("\"" + text + "\" is not " + std::string(area.holds));
    return result;
}

std::string textOf(const Area& area, std::uint32_t value) {
    if (&area == &B)
        return value ? "1" : "0";
    if (&area == &LS)
        return std::to_string(static_cast<std::int32_t>(value));
    // The fewest digits that read back the same, but 300000 instead of 3e+05.
    char text[32]{};
    // The zeroed buffer supplies the end that to_chars does not write. The float 0.1 gives "0.1"
    // here; %.9g on the float itself would print 0.100000001.
    std::to_chars(text, std::end(text), std::bit_cast<float>(value));
    std::snprintf(text, sizeof text, "%.9g", std::strtod(text, nullptr));
    return text;
}

std::vector<std::uint32_t> readAll(Link& link, const Area& area) {
    const Bytes values = link.undisturbed([&] {
        const Bytes count = link.command(area.count);
        return link.readBack(area.read, ByteReader(count).take<le32>() * area.bytes, "its values");
    });
    std::vector<std::uint32_t> result;
    // Bools come as one byte each, the others as four, little-endian. Position 0 is the value at
    // area.first.
    for (ByteReader in(values); in.left() > 0;)
        result.push_back(area.bytes == 1 ? in.byte() : in.take<le32>().get());
    return result;
}

} // namespace host
