// OD indexes of the 1131 block's inputs and outputs while these get other ones (APShell/Links.h).
#pragma once

#include <blocks/FBAccess.h>
#include <blocks/LadderBlock.h>

namespace shell {

/// Of the first input or output.
inline constexpr std::uint16_t FIRST_MOVING_INDEX =
    blocks::FIRST_FLEXIBLE_INDEX + blocks::FIRST_LADDER_PARAMETER;
/// Is turned in an index that has been lifted: no object has such a one.
inline constexpr std::uint16_t LIFTED = 0x8000;

/// Whether it names one that has no place any more.
inline bool isGone(std::uint32_t index, const blocks::LadderPlaces& places) {
    const std::uint32_t number = index - FIRST_MOVING_INDEX;
    return number < places.size() && places[number] == blocks::NO_LADDER_PLACE;
}

/// Another index stays as it is, and so does one that has been lifted before.
template <typename Index>
void lift(Index& index, const blocks::LadderPlaces& places) {
    const std::uint32_t number = index - FIRST_MOVING_INDEX;
    if (number < places.size())
        index = (FIRST_MOVING_INDEX + places[number]) ^ LIFTED;
}

template <typename Index>
void putDown(Index& index) {
    const std::uint32_t below = index ^ LIFTED;
    if (below - FIRST_MOVING_INDEX < blocks::MOST_LADDER_PARAMETERS)
        index = static_cast<typename Index::value_type>(below);
}

} // namespace shell
