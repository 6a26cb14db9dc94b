// The thread side of the block schedule: "FB-TSK" executes what the schedule's interrupt queued.
// What a block has to tell other devices follows in "SEND_IR", at a lower priority.

#include <APShell/Schedule.h>

#include "Cycle.h"
#include "Log.h"
#include "links/Containers.h"
#include "links/LinkLists.h"
#include "links/ReceivedReports.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Shell.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>

#include <bitset>
#include <utility>

using namespace blocks;
using namespace shell;

namespace {

/// The transducer block that shows the redundancy runs once a second, whatever the schedule.
constexpr std::uint8_t REDUNDANCY_TRANSDUCER = 17;
bool transducerDue = false;

int blockAccesses = 0;
bool blocksExecute = false; ///< "FB-TSK" is inside one, or between two

/// Slots on their way to "SEND_IR", and a MARKER behind those of a macrocycle.
Ring<std::uint8_t, 2000> executedBlocks;
bool containersDue = false; ///< a macrocycle has begun whose containers are not sent yet

void handToPublisher(std::uint8_t slot) {
    executedBlocks.put(slot);
    HrdwSetEvents(EVENT_BLOCK_EXECUTED);
}

void endMacrocycle() {
    if (std::exchange(containersDue, false) && sendsContainers())
        handToPublisher(MARKER);
}

// --- blocks that are in the schedule no more -----------------------------------------------------

constexpr int MACROCYCLES_OF_A_LOOK = 10;

using Slots = std::bitset<BLOCK_SLOTS>;
NV_COLDZ Slots slotsExecutedBefore; ///< and not put to rest since
Slots slotsLeftOut;                 ///< at the last look, and since
int macrocyclesSinceLook = 0;

/// Function blocks run only when the schedule, or a chain, names them.
bool isScheduled(BlockClass type) {
    return type == BlockClass::FBFree || type == BlockClass::FBIo || type == BlockClass::FlexFB;
}

/// The blocks that are executed, some of them rarely: those of the start list, and those that run
/// without a schedule, each with its chain.
Slots slotsInChains() {
    Slots found;
    const auto follow = [&found](std::uint8_t slot) {
        for (; isOccupied(slot) && !found[slot]; slot = nextInChain(blockAt(slot)))
            found[slot] = true;
    };
    for (const FbStart& start : startList())
        follow(FbsGetBlockPos(start.index));
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (slotsExecutedBefore[slot] && isOccupied(slot) &&
            !isScheduled(blockAt(slot).type.blockClass))
            follow(slot);
    return found;
}

/// At the start of a macrocycle. What a block computed last does not look alive for ever when the
/// schedule, or the chain that led to it, is changed. A host may take some time for such a change.
void restBlocksLeftOut() {
    if (++macrocyclesSinceLook < MACROCYCLES_OF_A_LOOK)
        return;
    macrocyclesSinceLook = 0;
    const Slots before = std::exchange(slotsLeftOut, slotsExecutedBefore & ~slotsInChains());
    const Slots resting = before & slotsLeftOut;
    slotsExecutedBefore &= ~resting;
    for (std::uint8_t slot = 0; resting.any() && slot < BLOCK_SLOTS; ++slot)
        if (resting[slot] && isOccupied(slot) && isScheduled(blockAt(slot).type.blockClass))
            restFunctionBlock(slot);
}

// --- load ----------------------------------------------------------------------------------------

constexpr std::uint32_t SAMPLES = 5;
constexpr float HIGH_LOAD = 80.0f;

struct {
    std::uint32_t count;
    std::uint32_t executionTime; ///< ms
    float processorLoad;
} samples;

/// Node time at which the first block of the macrocycle was executed; 0 once its sample was taken.
std::uint64_t beganAt = 0;

/// Takes the sample of a macrocycle whose blocks were executed; every fifth gives new load figures.
void sampleLoad() {
    if (beganAt == 0)
        return;
    const std::uint64_t elapsed = DltfpDlTime31msc() - std::exchange(beganAt, 0);
    samples.executionTime += static_cast<std::uint32_t>(elapsed / TICKS_PER_MS);
    samples.processorLoad += GetCPULoad();
    if (++samples.count < SAMPLES)
        return;
    const std::uint32_t time = samples.executionTime / SAMPLES;
    const float load = samples.processorLoad / SAMPLES;
    samples = {};
    if (logs(LOG_WARNING))
        UdpLogMsg(" ExecuteBlock - AVG ==> ExeTime | %4d |ms  ChainedBlks | %2d | Gap | %3d |ms  "
                  "CpuLoad | %02.2f%% |free|",
                  time, ucNumBlksSeq, ucOptimizLevel, load);
    ulMinMCycleCalculated = ucOptimizLevel + time;
    ucSchedOverFlow = static_cast<std::uint8_t>(
        (time * TICKS_PER_MS > SmGetActualFbMacrocycle() ? OVERLOAD_MACROCYCLE : 0) |
        (load > HIGH_LOAD ? OVERLOAD_PROCESSOR : 0));
}

// --- execution -----------------------------------------------------------------------------------

void executeTransducer() {
    if (logs(LOG_DEBUG))
        UdpLogMsg(" ExecuteBlock - Running Red Trd - BlockProd(%d)/BlockCons(%d)",
                  queuedBlocks.producer(), queuedBlocks.consumer());
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (sBlockInfoStatic[slot].type == REDUNDANCY_TRANSDUCER)
            return FbkApExecuteFunctionBlock(slot);
}

/// Executes all that is queued.
void ExecuteBlock() {
    if (!queuedBlocks.empty() && logs(LOG_DEBUG))
        UdpLogMsg(" ExecuteBlock - BlockProd(%d) NEQ BlockCons(%d)", queuedBlocks.producer(),
                  queuedBlocks.consumer());
    bool executed = false;
    std::uint8_t slot = MARKER;
    while (!isBlockAccessed()) {
        if (std::exchange(transducerDue, false))
            executeTransducer();
        if (!queuedBlocks.take(slot))
            break;
        executed = true;
        if (slot == MARKER)
            continue;
        if (slot == MACROCYCLE_BEGINS) {
            slot = 0;
            // When blocks need longer than the macrocycle, the ring is never empty.
            sampleLoad();
            endMacrocycle();
            redundancy().macrocycleBegins();
            containersDue = true;
            beganAt = DltfpDlTime31msc();
            superviseContainers();
            restBlocksLeftOut();
            suggestMacrocycle();
        }
        FbkApExecuteFunctionBlock(slot);
    }
    if (!executed || !queuedBlocks.empty())
        return;
    const bool ended =
        scheduleState() == ScheduleState::AllQueued || scheduleState() == ScheduleState::Idle;
    if (ended || slot == MARKER)
        sampleLoad();
    if (ended)
        endMacrocycle();
    groupExecuted();
}

} // namespace

void waitForWakeUp(std::uintptr_t eventGroup) {
    auto* group = reinterpret_cast<RtosEventGroup*>(eventGroup);
    while (!RTOS_WaitAllEvents(group, WAKE_UP_FLAG, RTOS_FOREVER))
        RTOS_Sleep(1000);
}

void FunctionBlocksTask(std::uintptr_t eventGroup) {
    for (;;) {
        waitForWakeUp(eventGroup);
        blocksExecute = true;
        ExecuteBlock();
        blocksExecute = false;
    }
}

void SendInfoReportTask(std::uintptr_t eventGroup) {
    for (;;) {
        waitForWakeUp(eventGroup);
        std::uint8_t slot;
        while (executedBlocks.take(slot))
            slot == MARKER ? FbsMVCProcessingTask() : SendInfoReportViaFbsPostProcessingTask(slot);
    }
}

void SetRedTrdExeBlock() {
    transducerDue = true;
    HrdwSetEvents(EVENT_BLOCK_QUEUED);
}

bool isBlockAccessed() {
    return blockAccesses > 0;
}

BlockAccess::BlockAccess() {
    ++blockAccesses;
}
BlockAccess::~BlockAccess() {
    if (--blockAccesses == 0 && (transducerDue || !queuedBlocks.empty()))
        HrdwSetEvents(EVENT_BLOCK_QUEUED);
}

bool isBetweenMacrocycles() {
    const ScheduleState state = scheduleState();
    return !blocksExecute && queuedBlocks.empty() &&
           (state == ScheduleState::AllQueued || state == ScheduleState::Idle);
}

void FbsPreProcessingTask(std::uint8_t slot) {
    if (listsAreOutdated())
        FbLinkTrendInit();
    deliverReports();
    if (slot < BLOCK_SLOTS)
        updateLinkedInputs(slot);
}

void FbsPostProcessingTask(std::uint8_t slot) {
    slotsExecutedBefore[slot] = true;
    slotsLeftOut[slot] = false;
    // A switch to "SEND_IR" for nothing would cost more than the block.
    if (hasNews(slot))
        handToPublisher(slot);
}
