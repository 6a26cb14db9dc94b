// The 100 block instances of the function block application, in battery-backed memory.
#pragma once

#include <blocks/BlockType.h>

#include <Platform/NvRam.h>

inline constexpr std::uint8_t BLOCK_SLOTS = 100;
inline constexpr std::uint8_t NO_SLOT = 100;

/// Copies an output's value to an input of another local block, without the shell.
struct InternalLink {
    std::uint16_t uiIdxBlkOut; ///< OD index of the source
    std::uint16_t uiIdxBlkIn;  ///< OD index of the target
    HeapXAddress pvLinkOut;
    HeapXAddress pvLinkIn;
    std::uint16_t uiSizeOfLink;
};

struct BlockInfoStatic {
    std::uint8_t type; ///< 0: the slot is free
    HeapXRef<BlockStatic> staticArea;
    std::uint8_t numberOfLinks;
    std::uint8_t roomForLinks;
    HeapXRef<InternalLink> links;
};
struct BlockInfoNonStatic {
    HeapXRef<BlockDynamic> dynamicArea;
    std::uint8_t staticChanged; ///< since the partner last got the static area
    std::uint8_t busy;          ///< while an Exe or a Write of the block runs
};
extern BlockInfoStatic sBlockInfoStatic[BLOCK_SLOTS];
extern BlockInfoNonStatic sBlockInfoNonStatic[BLOCK_SLOTS];

/// Slot of the HC block, 255 when there is none.
extern std::uint8_t ucHC_position;

/// Whether the slot (any number) holds a block.
bool isOccupied(std::uint8_t slot);
/// The instance in an occupied slot.
Block blockAt(std::uint8_t slot);
