// The block schedule: which block starts when in every macrocycle.
//
// A macrocycle begins at every multiple of its length in application time, so devices that share
// the time start theirs together. The schedule timer's interrupt queues each block at its offset;
// "FB-TSK" executes what is queued, with the chain of blocks that each one names. The resource
// block and the HC block are queued at every start, whatever the start list says.
//
// In the fast schedule (ucFastSchedule) offsets only order the blocks: they run in groups, one
// group a fixed gap after the other, and local links are copied by the blocks' internal links.
//
// All times are in 1/32 ms. The running schedule survives a restart.
#pragma once

#include <cstdint>
#include <span>

inline constexpr std::size_t FB_STARTS = 150;
/// In place of a block's index: marks a place in the start list and executes nothing.
inline constexpr std::uint16_t NO_BLOCK_INDEX = 0xFFFF;

struct FbStart {
    std::uint32_t offset; ///< from the start of the macrocycle
    std::uint16_t index;  ///< OD index of the block
};

/// Replaces the start list from the next macrocycle on, and starts an idle schedule. The target
/// macrocycle is set before; starts beyond it, and those of more than FB_STARTS, are dropped.
void OrderFBStart(std::span<const FbStart> starts);
/// The start list in force, in the order of the offsets. Blocks may be missing yet.
std::span<const FbStart> startList();
/// The EXECUTION_TIME of the block at an OD index, 0 for none.
std::uint32_t executionTimeOf(std::uint16_t index);
/// The macrocycle from the next start on, at least 1 ms. Starts an idle schedule.
void SmSetTargetFbMacrocycle(std::uint32_t macrocycle);
std::uint32_t SmGetTargetFbMacrocycle();
std::uint32_t SmGetActualFbMacrocycle(); ///< the one in force
/// The least time between two starts of a block: the macrocycle, unless it starts several times in
/// it.
std::uint32_t shortestPeriodOf(std::uint8_t slot);
/// Starts no further macrocycle until one of the calls above. The running one goes on to its end:
/// an output that lies behind its input still follows it.
void stopSchedule();

/// Called in a thread of its own after every change of the macrocycle in force, and of the links
/// when some of them subscribe.
void setMacrocycleListener(void (*listener)());

// --- around the execution of blocks --------------------------------------------------------------

/// The shell's work before a block: brings its linked inputs up to date. 255: only what belongs to
/// no block.
void FbsPreProcessingTask(std::uint8_t slot);
/// The shell's work after a block: hands it to "SEND_IR" when it has something to tell other
/// devices.
void FbsPostProcessingTask(std::uint8_t slot);

/// Keeps "FB-TSK" from executing blocks: while "OdTask" reads or writes one, and while the roles of
/// a pair change.
class BlockAccess {
public:
    BlockAccess();
    ~BlockAccess();
    BlockAccess(const BlockAccess&) = delete;
    BlockAccess& operator=(const BlockAccess&) = delete;
};
bool isBlockAccessed();
/// Whether all blocks of the macrocycle have been executed, and the next one has not begun.
bool isBetweenMacrocycles();
