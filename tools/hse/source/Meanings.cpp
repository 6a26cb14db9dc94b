/*
 * Answers what a parameter means from tables of text. The general texts are gathered at compile
 * time in an array indexed by the parameter's number, while texts for particular block types are
 * rows searched by mnemonic and name. A type's own text takes the place of the general one, and
 * remarks follow behind it.
 */
#include "Meanings.h"

#include <blocks/names/InTypes.h>

#include <array>

namespace hsehost {

using namespace blocks::names;

namespace {

constexpr std::size_t NUMBERS = 0x2000; ///< of parameter names

/// Known through the header above, which includes all names.
template <std::uint16_t Number>
constexpr std::string_view generalMeaning() {
    // A number without a text yields an empty view, so that the array has an entry at every index
    // below NUMBERS.
    if constexpr (requires { Meaning<Number>::text; })
        return Meaning<Number>::text;
    return {};
}
constexpr auto GENERAL = []<std::size_t... Number>(std::index_sequence<Number...>) {
    return std::array{generalMeaning<Number>()...};
}(std::make_index_sequence<NUMBERS>{});

std::vector<std::string_view> remarksOn(const blocks::BlockType& type, blocks::ParameterName name) {
    std::vector<std::string_view> lines;
    for (const InTypes& remark : REMARKS)
        if (remark.concerns(type.mnemonic, name))
            lines.push_back(remark.text);
    return lines;
}

} // namespace

std::string_view meaningOf(blocks::ParameterName name) {
    // A number of NUMBERS or more throws std::out_of_range.
    return GENERAL.at(name.number);
}

std::vector<std::string_view> needsOf(const blocks::BlockType& type) {
    return remarksOn(type, BLOCK);
}

std::vector<std::string_view> meaningsIn(const blocks::BlockType& type,
                                         blocks::ParameterName name) {
    const auto* own = std::ranges::find_if(
        OWN_MEANINGS, [&](const InTypes& row) { return row.concerns(type.mnemonic, name); });
    std::vector<std::string_view> lines{own == std::end(OWN_MEANINGS) ? meaningOf(name)
                                                                      : own->text};
    // Remarks on BLOCK itself are left out here, as needsOf gives them.
    if (name != BLOCK)
        std::ranges::copy(remarksOn(type, name), std::back_inserter(lines));
    return lines;
}

} // namespace hsehost
