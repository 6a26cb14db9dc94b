// The 100 block instances of the function block application, in battery-backed memory.
//
// An instance exists from the store of its slot's type, which is the last step of making it, to the
// store of 0 there, behind which its memory is given back. Whenever the module is killed, a slot
// holds a whole instance or none.
#pragma once

#include <Platform/NvRam.h>
#include <blocks/BlockType.h>

#include <bitset>

namespace blocks {

inline constexpr std::uint8_t BLOCK_SLOTS = 100;
inline constexpr std::uint8_t NO_SLOT = 100;

/// Copies an output's value to an input of another local block, without the shell. The parameters
/// are found anew at every copy: a link whose output's block was deleted rests.
struct InternalLink {
    std::uint16_t uiIdxBlkOut; ///< OD index of the source
    std::uint16_t uiIdxBlkIn;  ///< OD index of the target
};

struct BlockInfoStatic {
    std::uint8_t type; ///< 0: the slot is free and the rest of it means nothing
    std::uint16_t staticSize;
    std::uint16_t dynamicSize;
    HeapXRef<BlockStatic> staticArea;
    std::uint16_t numberOfLinks;
    std::uint16_t roomForLinks; ///< one for each input
    HeapXRef<InternalLink> links;
};
/// Of BlockInfoNonStatic::staticChanged.
constexpr std::uint8_t WRITTEN_VALUE = 1, WRITTEN_STATIC = 2;

struct BlockInfoNonStatic {
    HeapXRef<BlockDynamic> dynamicArea;
    std::uint8_t staticChanged; ///< what a host has written and the partner lacks; 0: nothing
    std::uint8_t busy;          ///< while an Exe or a Write of the block runs
};
extern BlockInfoStatic sBlockInfoStatic[BLOCK_SLOTS];
extern BlockInfoNonStatic sBlockInfoNonStatic[BLOCK_SLOTS];

/// Slots of blocks that have not executed since the module's restart, neither here nor in the
/// partner.
extern std::bitset<BLOCK_SLOTS> restartedSlots;

/// Slot of the HC block, 255 when there is none.
extern std::uint8_t ucHC_position;

/// Not 0: the global static variables have to go to the partner again.
extern std::uint8_t ucNeedTransfNVGStat;

/// Whether the slot (any number) holds a block.
inline bool isOccupied(std::uint8_t slot) {
    return slot < BLOCK_SLOTS && sBlockInfoStatic[slot].type != FREE_SLOT;
}
/// The instance in an occupied slot.
inline Block blockAt(std::uint8_t slot) {
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    return {*FunctionInfoAccess(info.type), slot, *info.staticArea,
            *sBlockInfoNonStatic[slot].dynamicArea};
}

} // namespace blocks
