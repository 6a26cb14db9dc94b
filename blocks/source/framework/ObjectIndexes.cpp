// How the OD indexes of the function block VFD are made of slots and relative indexes.
//
// Every slot has a range of indexes for its parameters. A block whose parameters are decided at run
// time has more than fit there: it lives in the last slot, which has a second, longer range for it.

#include <blocks/FBAccess.h>

namespace blocks {

namespace {

constexpr std::uint16_t FIRST = 1200;
constexpr std::uint16_t END = FIRST + BLOCK_SLOTS * PARAMETER_ROOM;

constexpr std::uint8_t FLEXIBLE_SLOT = BLOCK_SLOTS - 1;
constexpr std::uint16_t END_FLEXIBLE = FIRST_FLEXIBLE_INDEX + FLEXIBLE_PARAMETER_ROOM;

constexpr std::uint16_t FIRST_VIEW = 20047;
constexpr std::uint16_t VIEWS_PER_SLOT = 6;

/// The type of the block in a slot, the registry's first row for a free one.
const BlockType& typeIn(std::uint8_t slot) {
    return *FunctionInfoAccess(isOccupied(slot) ? sBlockInfoStatic[slot].type
                                                : std::uint8_t{FREE_SLOT});
}

} // namespace

bool FbsIsValidBlockIndex(std::uint16_t index) {
    return FbsGetBlockPos(index) != NO_SLOT;
}

std::uint8_t FbsGetBlockPos(std::uint16_t index) {
    if (index >= FIRST_FLEXIBLE_INDEX && index < END_FLEXIBLE)
        return FLEXIBLE_SLOT;
    if (index < FIRST || index >= END)
        return NO_SLOT;
    return static_cast<std::uint8_t>((index - FIRST) / PARAMETER_ROOM);
}

std::uint16_t FbsGetRelativeIndex(std::uint16_t index) {
    return static_cast<std::uint16_t>(index >= FIRST_FLEXIBLE_INDEX
                                          ? index - FIRST_FLEXIBLE_INDEX
                                          : (index - FIRST) % PARAMETER_ROOM);
}

std::uint16_t FbsGetIdxFromPosAndRelIdx(std::uint8_t slot, std::uint16_t relativeIndex) {
    const bool flexible = slot == FLEXIBLE_SLOT && typeIn(slot).blockClass == BlockClass::FlexFB;
    const int first = flexible ? FIRST_FLEXIBLE_INDEX : FIRST + slot * PARAMETER_ROOM;
    return static_cast<std::uint16_t>(first + relativeIndex);
}

std::uint8_t FbsGetBlkViewPos(std::uint16_t index) {
    const int slot = index < FIRST_VIEW ? NO_SLOT : (index - FIRST_VIEW) / VIEWS_PER_SLOT;
    return static_cast<std::uint8_t>(std::min<int>(slot, NO_SLOT));
}

std::uint16_t FbsGetBlkViewRelativeIndex(std::uint16_t index) {
    return static_cast<std::uint16_t>(typeIn(FbsGetBlkViewPos(index)).parameterRoom() +
                                      (index - FIRST_VIEW) % VIEWS_PER_SLOT);
}

} // namespace blocks
