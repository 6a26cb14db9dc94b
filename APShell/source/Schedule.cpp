// The interrupt side of the block schedule: a one-shot timer that queues blocks when they are due.
//
// Every expiry arms the next one at an absolute time, counted from when it was due itself, so
// neither late interrupts nor weeks add up to a drift; but a group of the fast schedule follows the
// execution of the one before. A new start list or macrocycle waits until all starts of the running
// macrocycle are queued.

#include <APShell/Schedule.h>

#include "Cycle.h"
#include "Log.h"
#include "NodeTime.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Shell.h>
#include <Platform/Hardware.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>

#include <algorithm>
#include <array>
#include <ranges>
#include <utility>

using namespace blocks;

namespace {

constexpr std::uint32_t SHORTEST_MACROCYCLE = TICKS_PER_MS;
/// What passes between two starts with the same offset.
constexpr std::uint32_t BETWEEN_EQUAL_STARTS = 10 * TICKS_PER_MS;

struct StartList {
    std::uint16_t count;
    std::array<FbStart, FB_STARTS> starts; ///< in the order of their offsets
};

NV_COLDZ struct {
    ScheduleState state;
    std::uint32_t targetMacrocycle;
    std::uint32_t actualMacrocycle;
    StartList list;
} sFbSchedulerObject;

// What the next macrocycle changes.
StartList newList;
bool listChanged = false;
bool macrocycleSet = false;

std::uint16_t nextStart = 0; ///< place in the start list
std::uint64_t due = 0;       ///< node time of the expiry that was armed last
std::uint64_t startedAt = 0;

// Of the fast schedule.
bool groupRuns = false;                 ///< the timer is armed when "FB-TSK" has executed the group
std::uint16_t firstRefused = FB_STARTS; ///< place of the first block that found the ring full

// --- queueing ------------------------------------------------------------------------------------

/// Queues a block or marker for execution; false when the ring is full.
bool SetExeBlock(std::uint16_t index, std::uint8_t slot) {
    if (!queuedBlocks.put(slot)) {
        if (logs(LOG_WARNING))
            UdpLogMsg(" SetExeBlock - Queue is full to put Idx = %d, Prod = %d, Cons = %d", index,
                      queuedBlocks.producer(), queuedBlocks.consumer());
        return false;
    }
    HrdwSetEvents(EVENT_BLOCK_QUEUED);
    return true;
}
bool SetExeBlock(std::uint16_t index) {
    return SetExeBlock(index, index == NO_BLOCK_INDEX ? MARKER : FbsGetBlockPos(index));
}

/// Queues the next group of the fast schedule.
void queueGroup() {
    for (int left = std::max<int>(ucNumBlksSeq, 1);
         left > 0 && nextStart < sFbSchedulerObject.list.count; --left, ++nextStart)
        if (!SetExeBlock(sFbSchedulerObject.list.starts[nextStart].index))
            firstRefused = std::min(firstRefused, nextStart);
}

// --- the timer -----------------------------------------------------------------------------------

enum class Expiry : std::uintptr_t { Macrocycle, NextStart };
void FbsSmTimerExpInt(std::uintptr_t expiry);

void arm(Expiry expiry, std::uint64_t nodeTime) {
    due = nodeTime;
    groupRuns = false;
    HRTimers_Program1_32ms_Timer(FbsSmTimerExpInt, nodeTime, static_cast<std::uintptr_t>(expiry));
}

/// Arms the first start of a macrocycle after the given node time.
void armMacrocycle(std::uint64_t after) {
    const std::uint64_t length = sFbSchedulerObject.actualMacrocycle;
    arm(Expiry::Macrocycle, after + length - applicationTimeAt(after) % length);
}

/// Arms the macrocycle after the running one. It starts at once when it should have begun already,
/// but what passed before is skipped. The middle of the running one counts as its end, because a
/// small correction of the application time must not start it twice.
void armFollowingMacrocycle() {
    const std::uint64_t length = sFbSchedulerObject.actualMacrocycle;
    const std::uint64_t now = DltfpDlTime31msc();
    armMacrocycle(std::max(startedAt + length / 2, now - std::min(now, length)));
}

/// Puts the new start list and macrocycle into force, from the next macrocycle on.
void applyChanges() {
    auto& [state, target, actual, list] = sFbSchedulerObject;
    if (std::exchange(listChanged, false))
        list = newList;
    macrocycleSet = false;
    if (target == 0)
        return;
    if (state == ScheduleState::Idle)
        FBResume();
    state = ScheduleState::AllQueued;
    const bool changed = std::exchange(actual, target) != target;
    armMacrocycle(DltfpDlTime31msc());
    if (changed)
        HrdwSetEvents(EVENT_MACROCYCLE_CHANGED);
}

/// Arms what follows the starts that were queued.
void armNext() {
    const StartList& list = sFbSchedulerObject.list;
    if (nextStart == list.count) {
        const bool stops = sFbSchedulerObject.state == ScheduleState::Stopping;
        sFbSchedulerObject.state = stops ? ScheduleState::Idle : ScheduleState::AllQueued;
        if (stops)
            return;
        if (listChanged || macrocycleSet)
            applyChanges();
        else
            armFollowingMacrocycle();
    } else if (ucFastSchedule) {
        groupRuns = true;
    } else {
        const std::uint32_t last = nextStart == 0 ? 0 : list.starts[nextStart - 1].offset;
        const std::uint32_t delay = list.starts[nextStart].offset - last;
        arm(Expiry::NextStart, due + (delay == 0 ? BETWEEN_EQUAL_STARTS : delay));
    }
}

void startMacrocycle() {
    sFbSchedulerObject.state = ScheduleState::Queueing;
    startedAt = due;
    nextStart = 0;
    SetExeBlock(FbsGetIdxFromPosAndRelIdx(0, 0), MACROCYCLE_BEGINS);
    if (ucHC_position < BLOCK_SLOTS)
        SetExeBlock(FbsGetIdxFromPosAndRelIdx(ucHC_position, 0));
    const StartList& list = sFbSchedulerObject.list;
    if (ucFastSchedule)
        queueGroup();
    else if (list.count > 0 && list.starts[0].offset == 0)
        SetExeBlock(list.starts[nextStart++].index);
    armNext();
}

/// The schedule timer's interrupt.
void FbsSmTimerExpInt(std::uintptr_t expiry) {
    if (sFbSchedulerObject.state == ScheduleState::Idle)
        return;
    if (static_cast<Expiry>(expiry) == Expiry::Macrocycle) {
        startMacrocycle();
    } else {
        if (ucFastSchedule)
            queueGroup();
        else
            SetExeBlock(sFbSchedulerObject.list.starts[nextStart++].index);
        armNext();
    }
}

// --- changes -------------------------------------------------------------------------------------

/// The changes wait for the end of a macrocycle that is being queued, which then is not the last.
void applyInTime() {
    ScheduleState& state = sFbSchedulerObject.state;
    if (state == ScheduleState::Stopping)
        state = ScheduleState::Queueing;
    if (state != ScheduleState::Queueing)
        applyChanges();
}

/// Sorts the starts that lie within the macrocycle into the list; equal ones keep their order.
void sortStarts(std::span<const FbStart> starts, std::uint32_t macrocycle, StartList& list) {
    list.count = 0;
    for (const FbStart& start : starts) {
        if (start.offset >= macrocycle || list.count == FB_STARTS ||
            (start.index != NO_BLOCK_INDEX && !FbsIsValidBlockIndex(start.index)))
            continue;
        const auto end = list.starts.begin() + list.count++;
        const auto place =
            std::ranges::upper_bound(list.starts.begin(), end, start.offset, {}, &FbStart::offset);
        std::move_backward(place, end, end + 1);
        *place = start;
    }
}

} // namespace

Ring<std::uint8_t, EXECUTION_RING> queuedBlocks;

void OrderFBStart(std::span<const FbStart> starts) {
    sortStarts(starts, sFbSchedulerObject.targetMacrocycle, newList);
    listChanged = true;
    applyInTime();
}

std::span<const FbStart> startList() {
    return std::span{sFbSchedulerObject.list.starts}.first(sFbSchedulerObject.list.count);
}

std::uint32_t executionTimeOf(std::uint16_t index) {
    if (!FbsIsValidBlockIndex(index) || !isOccupied(FbsGetBlockPos(index)))
        return 0;
    return blockAt(FbsGetBlockPos(index)).staticArea.header.executionTime;
}

void SmSetTargetFbMacrocycle(std::uint32_t macrocycle) {
    sFbSchedulerObject.targetMacrocycle = std::max(macrocycle, SHORTEST_MACROCYCLE);
    macrocycleSet = true;
    applyInTime();
}

std::uint32_t SmGetTargetFbMacrocycle() {
    return sFbSchedulerObject.targetMacrocycle;
}
std::uint32_t SmGetActualFbMacrocycle() {
    return sFbSchedulerObject.actualMacrocycle;
}

std::uint32_t shortestPeriodOf(std::uint8_t slot) {
    const std::uint16_t index = FbsGetIdxFromPosAndRelIdx(slot, 0);
    auto starts =
        startList() | std::views::filter([=](auto& start) { return start.index == index; });
    const std::uint32_t macrocycle = sFbSchedulerObject.actualMacrocycle;
    std::uint32_t shortest = macrocycle, previous = 0;
    for (const FbStart& start : starts)
        previous = start.offset - macrocycle; // the last one, in the macrocycle before
    for (const FbStart& start : starts)
        shortest = std::min(shortest, start.offset - std::exchange(previous, start.offset));
    return shortest;
}

void stopSchedule() {
    ScheduleState& state = sFbSchedulerObject.state;
    if (state != ScheduleState::Stopping)
        state = state == ScheduleState::Queueing ? ScheduleState::Stopping : ScheduleState::Idle;
}

void SmInitializeFbScheduler(StartKind start) {
    if (start == StartKind::Cold) {
        sFbSchedulerObject = {};
    } else if (sFbSchedulerObject.state == ScheduleState::Stopping) {
        sFbSchedulerObject.state = ScheduleState::Idle;
    } else if (sFbSchedulerObject.state != ScheduleState::Idle) {
        // Ordered anew, because a power loss may have hit the replacement of the list.
        const StartList& kept = sFbSchedulerObject.list;
        sFbSchedulerObject.state = ScheduleState::AllQueued;
        OrderFBStart(std::span{kept.starts}.first(std::min<std::size_t>(kept.count, FB_STARTS)));
    }
}

// --- for "FB-TSK" --------------------------------------------------------------------------------

ScheduleState scheduleState() {
    return sFbSchedulerObject.state;
}

void groupExecuted() {
    if (groupRuns)
        arm(Expiry::NextStart, DltfpDlTime31msc() + ucOptimizLevel * TICKS_PER_MS);
}

void suggestMacrocycle() {
    std::uint32_t missing = 0;
    for (std::uint16_t i = std::exchange(firstRefused, FB_STARTS);
         i < sFbSchedulerObject.list.count; ++i)
        missing += ucOptimizLevel * TICKS_PER_MS +
                   executionTimeOf(sFbSchedulerObject.list.starts[i].index);
    if (missing != 0 && logs(LOG_WARNING))
        UdpLogMsg("SmFastScheduleMacrocycleDelay - Suggested macrocycle = %d ms",
                  (missing + sFbSchedulerObject.actualMacrocycle) / TICKS_PER_MS);
}
