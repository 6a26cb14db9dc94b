// The seam between the schedule's interrupt, which queues blocks, and "FB-TSK", which executes
// them.
#pragma once

#include <Platform/NvRam.h>
#include <Platform/Ring.h>

#include <cstdint>

enum class ScheduleState : std::uint8_t {
    Idle,
    Queueing,  ///< starts of the macrocycle are still to come
    AllQueued, ///< the next macrocycle is to come
    Stopping,  ///< as Queueing, in the last macrocycle
};
ScheduleState scheduleState();

/// Queued in place of a block by a marker of the start list.
inline constexpr std::uint8_t MARKER = 255;
/// Queued for the resource block at the start of a macrocycle; a start list may name it besides.
inline constexpr std::uint8_t MACROCYCLE_BEGINS = 254;
inline constexpr std::uint16_t EXECUTION_RING = 250;
extern Ring<std::uint8_t, EXECUTION_RING> queuedBlocks; ///< slots

/// "FB-TSK" has executed what was queued: in the fast schedule the next group follows after the
/// gap.
void groupExecuted();
/// In the fast schedule, logs the macrocycle into which the blocks would fit that the last one had
/// no room for.
void suggestMacrocycle();

/// Waits until the calling thread's wake-up event is raised.
void waitForWakeUp(std::uintptr_t eventGroup);

/// At the shell's start: a cold one forgets the schedule, a warm one goes on with it.
void SmInitializeFbScheduler(StartKind start);
/// Once a second: has "FB-TSK" execute the transducer block that shows the redundancy.
void SetRedTrdExeBlock();
