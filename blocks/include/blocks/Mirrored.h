// Block instances as a STANDBY has them: copies of its partner's, which nothing initialises and of
// which only IDSH is executed. They have no effect on the rack until this module takes over.
#pragma once

#include <cstdint>
#include <span>

namespace blocks {

struct BlockAreas {
    std::span<std::uint8_t> staticArea, dynamicArea;
};
/// Of an occupied slot.
BlockAreas areasOf(std::uint8_t slot);

struct BlockCopy {
    std::uint8_t slot;
    std::uint8_t type;                        ///< one of which instances can be made
    std::span<const std::uint8_t> staticArea; ///< of the type's size; none to keep the slot's
    std::span<const std::uint8_t> dynamicArea;
};

/// Whether there are more than a first start makes.
bool hasApplication();
/// Empties every slot but the resource block's.
void dropCopies();
/// Puts the copy into its slot, where an instance is made if it is free. False when it holds
/// another type, or the memory is used up.
bool takeCopy(const BlockCopy& copy);
/// The global static variables have been overwritten with the partner's.
void globalsWereCopied();
/// Sets sRsPrmUsed from the resource block without executing it.
void publishResource();

/// At a take-over, with the module bus: reads the inputs, and lets the blocks take part in the
/// module scan as the HC block would. Their outputs are written once they have computed them.
void ClearIOBeforeMakeActive();
/// Before a STANDBY acts: its images of the rack and of a stopped ladder are older than its blocks,
/// and get their outputs.
void putBackOutputs();

} // namespace blocks
