// The values of a ladder program that a host can read and write, by names such as LS5, FS0 and
// B10240.
#pragma once

#include "Link.h"
#include <1131/Datum.h>
#include <1131/Operands.h>

#include <compare>
#include <string_view>

namespace host {

using enum ladder::DataKind;

/// One kind of values. They lie one behind the other, from index `first` on.
struct Area {
    std::string_view name;
    ladder::Kind kind;        ///< of the operands that name them
    std::uint16_t first, end; ///< indexes
    std::size_t bytes;        ///< of a value in the module's answers
    ladder::LadderCommandCode count, read;
    std::string_view holds;
};
inline constexpr Area LS{"LS",
                         ladder::Kind::LongS,
                         0,
                         ladder::NUM_VALUES,
                         4,
                         COMMAND_COUNT_LS,
                         COMMAND_READ_LS,
                         "a whole number"};
inline constexpr Area FS{"FS",
                         ladder::Kind::FloatS,
                         0,
                         ladder::NUM_VALUES,
                         4,
                         COMMAND_COUNT_FS,
                         COMMAND_READ_FS,
                         "a floating-point number"};
inline constexpr Area B{
    "B", ladder::Kind::Bool,           ladder::FIRST_FUNCTION_BOOL, ladder::FIRST_TEMPORARY_BOOL,
    1,   COMMAND_COUNT_FUNCTION_BOOLS, COMMAND_READ_FUNCTION_BOOLS, "0 or 1"};

struct Variable {
    const Area* area;
    std::uint16_t index;
    auto operator<=>(const Variable&) const = default;
};
Variable parseVariable(std::string_view text);
std::string textOf(const Variable& variable);

/// Any datum of the ladder: B5, LS0, LD0, FS0, FD0, or the channel number of a point.
std::optional<ladder::Datum> findDatum(std::string_view text);
ladder::Datum parseDatum(std::string_view text);
std::string textOf(const ladder::Datum& datum);

/// Values are kept as the 32 bits that the module keeps; bools are 0 or 0xFF.
std::uint32_t parseValue(const Area& area, const std::string& text);
std::string textOf(const Area& area, std::uint32_t value);

/// All values of an area that the module's program has.
std::vector<std::uint32_t> readAll(Link& link, const Area& area);

} // namespace host
