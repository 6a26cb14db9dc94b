/*
 * Checks when blocks run: a list of block starts goes in with a macrocycle, time passes, and the
 * recorded executions are compared with what the offsets call for. startSchedule answers when the
 * first macrocycle begins, runUntil lets the module run up to a time and returns what ran
 * meanwhile, and duringExecution makes a block take time or change a setting while it runs. Slot 0
 * runs at the start of a macrocycle too, so it stands in the expected lists beside the blocks
 * under test. Times have to be asked for in rising order, because runUntil counts from the present
 * application time.
 */
#include "TestBlocks.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Shell.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <blocks/ResourceBlock.h>

using ScheduleTest = ShellTest;

namespace {

// Application time counts 1/32 ms, so SECOND is 32000 ticks; offsets and macrocycles use the same
// unit.
constexpr std::uint32_t MS = TICKS_PER_MS;
constexpr std::uint32_t SECOND = 1000 * MS;

std::vector<std::uint8_t> slotsOf(const std::vector<Execution>& list) {
    std::vector<std::uint8_t> slots;
    for (const Execution& execution : list)
        slots.push_back(execution.slot);
    return slots;
}

// A negative difference becomes a huge unsigned number, and the sum wraps back: -96 ticks is added
// as 2^64 - 96 and sets the clock 3 ms earlier.
void correctClock(std::int64_t difference) {
    FbsTimeSync(ReadAppTime() + static_cast<std::uint64_t>(difference));
}

} // namespace

TEST_F(ScheduleTest, BlocksStartAtTheirOffsetsForDays) {
    const std::uint8_t first = makeBlock();
    const std::uint8_t second = makeBlock();
    const std::uint8_t hc = makeBlock(0, HC);
    // No part of any power of two, so a wrap of any shorter count shows.
    constexpr std::uint32_t macrocycle = 7 * SECOND;
    std::uint64_t start = startSchedule(macrocycle, {{1001, index(second)}, {0, index(first)}});
    // Integer division gives 51428 macrocycles, or 359996 s. A 32-bit count of 1/32 ms wraps after
    // about 37 hours, so the run crosses two such wraps. It ends one second before the next
    // macrocycle, which keeps that one out of the list.
    constexpr std::uint32_t macrocycles = 100 * 3600 / 7;
    const auto list = runUntil(start + std::uint64_t{macrocycles} * macrocycle - SECOND);
    std::vector<Execution> expected;
    for (std::uint32_t i = 0; i < macrocycles; ++i, start += macrocycle)
        expected.insert(expected.end(),
                        {{0, start}, {hc, start}, {first, start}, {second, start + 1001}});
    EXPECT_EQ(list, expected);
}

TEST_F(ScheduleTest, StartsAreOrderedByTheirOffsets) {
    // The 20 ms execution time of a does not push b back: b still starts at 5 ms, and an a at 85
    // ms still runs although it would end beyond the macrocycle.
    const std::uint8_t a = makeBlock(20 * MS);
    const std::uint8_t b = makeBlock();
    const std::uint8_t c = makeBlock();
    const std::uint8_t d = makeBlock();
    constexpr std::uint32_t macrocycle = 100 * MS;
    struct {
        std::vector<FbStart> starts;
        std::vector<Execution> expected; ///< with offsets in ms
    } const cases[] = {
        // equal ones 10 ms apart
        {{{60 * MS, index(c)}, {5 * MS, index(b)}, {60 * MS, index(d)}, {0, index(a)}},
         {{0, 0}, {a, 0}, {b, 5}, {c, 60}, {d, 70}}},
        {{{0, index(c)}, {0, index(d)}}, {{0, 0}, {c, 0}, {d, 10}}},
        // what lies beyond the macrocycle is dropped, and what names no block
        {{{85 * MS, index(a)}, {90 * MS, index(c)}, {macrocycle, index(d)}, {0, 5}, {0, 19200}},
         {{0, 0}, {a, 85}, {c, 90}}},
        {{}, {{0, 0}}},
    };
    for (const auto& [starts, expected] : cases) {
        const std::uint64_t start = startSchedule(macrocycle, starts);
        // One millisecond short of the end, so slot 0 of the next macrocycle is not recorded.
        auto list = runUntil(start + macrocycle - MS);
        for (Execution& execution : list)
            execution.applicationTime = (execution.applicationTime - start) / MS;
        EXPECT_EQ(list, expected);
    }
}

TEST_F(ScheduleTest, TellsTheShortestPeriodOfABlock) {
    const std::uint8_t once = makeBlock();
    const std::uint8_t often = makeBlock();
    const std::uint8_t never = makeBlock();
    startSchedule(100 * MS, {{30 * MS, index(once)},
                             {10 * MS, index(often)},
                             {50 * MS, index(often)},
                             {95 * MS, index(often)}});
    EXPECT_EQ(shortestPeriodOf(once), 100 * MS);
    // The starts at 10, 50 and 95 ms lie 40 and 45 ms apart, but from 95 ms to 10 ms of the next
    // macrocycle it is 15 ms. A block that starts once, or not at all, gets the whole macrocycle.
    EXPECT_EQ(shortestPeriodOf(often), 15 * MS) << "into the next macrocycle";
    EXPECT_EQ(shortestPeriodOf(never), 100 * MS);
}

TEST_F(ScheduleTest, ChangesWaitForTheEndOfTheMacrocycle) {
    const std::uint8_t a = makeBlock();
    const std::uint8_t b = makeBlock();
    // Static, so that the lambda can count without a capture.
    static int changes = 0;
    setMacrocycleListener([] { ++changes; });
    const std::uint64_t start = startSchedule(100 * MS, {{0, index(a)}, {50 * MS, index(b)}});
    runUntil(start + 20 * MS);
    EXPECT_EQ(changes, 1);

    // The new schedule begins at a multiple of its own macrocycle, once the last start of the old
    // one is past. As start is a multiple of 100 ms, this is start + 60 ms or start + 80 ms: after
    // b at 50 ms, but before the old 100 ms are over.
    const std::uint64_t newStart = (start / (40 * MS) + 2) * 40 * MS;
    startSchedule(40 * MS, {{10 * MS, index(a)}});
    // The target changes at once, the actual macrocycle only when the new schedule takes over.
    EXPECT_EQ(SmGetActualFbMacrocycle(), 100 * MS);
    EXPECT_EQ(SmGetTargetFbMacrocycle(), 40 * MS);
    EXPECT_EQ(runUntil(newStart + 51 * MS), (std::vector<Execution>{{b, start + 50 * MS},
                                                                    {0, newStart},
                                                                    {a, newStart + 10 * MS},
                                                                    {0, newStart + 40 * MS},
                                                                    {a, newStart + 50 * MS}}));
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(SmGetActualFbMacrocycle(), 40 * MS);

    stopSchedule();
    EXPECT_TRUE(run(SECOND).empty());
    // With no schedule running the target is taken over at once, and a single tick is raised to
    // one millisecond.
    SmSetTargetFbMacrocycle(1);
    EXPECT_EQ(SmGetActualFbMacrocycle(), MS);
}

// An output block late in the macrocycle still gets its turn after a stop, so what the input block
// began is finished. A second stop changes nothing.
TEST_F(ScheduleTest, AStopWaitsForTheEndOfTheMacrocycle) {
    const std::uint8_t input = makeBlock();
    const std::uint8_t output = makeBlock();
    const std::vector<FbStart> starts = {{0, index(input)}, {50 * MS, index(output)}};
    std::uint64_t start = startSchedule(100 * MS, starts);
    runUntil(start + 20 * MS);
    stopSchedule();
    stopSchedule();
    EXPECT_EQ(run(SECOND), (std::vector<Execution>{{output, start + 50 * MS}}));

    start = startSchedule(100 * MS, starts);
    runUntil(start + 20 * MS);
    stopSchedule();
    start = startSchedule(100 * MS, {{0, index(output)}});
    // The first output is the old list's start at 50 ms; then the new list begins with slot 0 and
    // output at offset 0.
    EXPECT_EQ(slotsOf(runUntil(start + 20 * MS)), (std::vector<std::uint8_t>{output, 0, output}))
        << "a new list goes on";

    runUntil(startSchedule(100 * MS, starts) + 20 * MS);
    stopSchedule();
    // The restart comes 20 ms into the macrocycle, so even the start still due at 50 ms is
    // dropped.
    APShellInit(StartKind::Warm);
    EXPECT_TRUE(run(SECOND).empty()) << "a restart does not bring it back";
}

TEST_F(ScheduleTest, ClockCorrectionsNeitherRepeatNorLoseAMacrocycle) {
    runUntil(startSchedule(SECOND, {}) + SECOND / 2);
    for (const int correction : {-3, 3, -40, 40}) {
        // The 64-bit signed factor matters: -3 times the unsigned MS would be 4294967200, a jump
        // of some 37 hours forward. The corrections are made in the middle of a macrocycle and
        // cancel in pairs, so none of them crosses a boundary.
        correctClock(correction * std::int64_t{MS});
        EXPECT_EQ(run(SECOND).size(), 1u) << correction;
    }
    // The extra 300 ms would shift the starts if the schedule merely counted on from the old ones.
    // After one second to settle, they have to lie on whole seconds of the new time.
    correctClock(3600 * std::int64_t{SECOND} + 300 * MS);
    run(SECOND);
    for (const Execution& execution : run(5 * SECOND))
        EXPECT_EQ(execution.applicationTime % SECOND, 0u);
}

TEST_F(ScheduleTest, AMacrocycleThatIsHeldUpStartsLate) {
    const std::uint8_t a = makeBlock();
    const std::uint8_t b = makeBlock();
    const std::uint64_t start = startSchedule(10 * MS, {{0, index(a)}, {5 * MS, index(b)}});
    // Block a once keeps the processor until an interrupt is late.
    int busyMs = 12;
    duringExecution = [&](std::uint8_t slot) {
        const std::uint32_t began = HrdwGet1msTickCounter();
        while (slot == a && HrdwGet1msTickCounter() - began < static_cast<std::uint32_t>(busyMs))
            ;
        // Slot 0 runs before a and must leave the 12 ms untouched; the first run of a uses them
        // up, so later ones do not wait.
        busyMs = slot == a ? 0 : busyMs;
    };
    std::vector<std::uint64_t> starts;
    for (const Execution& execution : runUntil(start + 49 * MS))
        if (execution.slot == 0)
            starts.push_back((execution.applicationTime - start) / MS);
    // The second macrocycle is due at 10 ms and starts at 12, when a lets go. The third is back at
    // 20, not 22, so the delay is not carried on.
    EXPECT_EQ(starts, (std::vector<std::uint64_t>{0, 12, 20, 30, 40}));
}

TEST_F(ScheduleTest, BlocksWaitWhileAHostIsInsideOne) {
    const std::uint8_t a = makeBlock();
    const std::uint64_t start = startSchedule(SECOND, {{0, index(a)}});
    {
        BlockAccess access;
        {
            // Access nests: giving up the inner one must not let the blocks run while the outer
            // one is held.
            const BlockAccess another;
        }
        EXPECT_TRUE(runUntil(start + SECOND / 2).empty());
        EXPECT_FALSE(isBetweenMacrocycles());
    }
    EXPECT_TRUE(isBetweenMacrocycles());
    // Reads the global list, since the blocks ran after runUntil had returned its copy, as soon as
    // the outer access ended.
    EXPECT_EQ(slotsOf(executions), (std::vector<std::uint8_t>{0, a})) << "nothing woke them again";

    // What the ring has no room for is lost; the schedule goes on.
    {
        BlockAccess access;
        EXPECT_TRUE(run(200 * SECOND).empty());
    }
    // In 200 macrocycles slot 0 and a come due 400 times, and 249 of these starts were kept.
    EXPECT_EQ(executions.size(), 249u);
    EXPECT_EQ(run(SECOND).size(), 2u);
}

TEST_F(ScheduleTest, RedundancyTransducerRunsEverySecond) {
    const std::uint8_t transducer = makeBlock(0, TRANSDUCER);
    RTOS_CreateThread(Cyclic1sTask, 0, "Cyclic1s Task", 8000, 0, 8);
    // Three copies of the slot: the runs of three full seconds. Without a schedule slot 0 does not
    // run.
    EXPECT_EQ(slotsOf(run(3500 * MS)), std::vector<std::uint8_t>(3, transducer));
}

TEST_F(ScheduleTest, OverloadIsReported) {
    const std::uint8_t a = makeBlock();
    ucOptimizLevel = 5;
    duringExecution = [&](std::uint8_t slot) { RTOS_Sleep(slot == a ? 30 : 0); };
    startSchedule(20 * MS, {{0, index(a)}});
    run(SECOND);
    EXPECT_EQ(ucSchedOverFlow & OVERLOAD_MACROCYCLE, OVERLOAD_MACROCYCLE);
    // The 30 ms that a sleeps and the 5 of ucOptimizLevel make 35. While overloaded only this
    // lower bound is checked; with 100 ms to run in, the figure is exact and the flags clear.
    EXPECT_GE(ulMinMCycleCalculated, 35u);

    SmSetTargetFbMacrocycle(100 * MS);
    run(2 * SECOND);
    EXPECT_EQ(ucSchedOverFlow, 0);
    EXPECT_EQ(ulMinMCycleCalculated, 35u);
}

// --- the fast schedule ---------------------------------------------------------------------------

class FastScheduleTest : public ShellTest {
protected:
    // The shell is already started by the base class, so the settings here take effect before the
    // first schedule is ordered.
    FastScheduleTest() {
        ucFastSchedule = 1;
        ucNumBlksSeq = 2;
        ucOptimizLevel = 5;
        for (std::uint8_t& slot : slots)
            slot = makeBlock();
    }
    std::uint64_t start() {
        // These offsets are ticks, not milliseconds. All five lie within the first 2 ms, so later
        // times can only come from the grouping.
        return startSchedule(100 * MS, {{10, index(slots[0])},
                                        {20, index(slots[1])},
                                        {30, index(slots[2])},
                                        {40, index(slots[3])},
                                        {50, index(slots[4])}});
    }
    /// When each block runs, in ms from the start of the macrocycle.
    std::vector<std::uint64_t> times(std::uint64_t macrocycle) {
        // Slot 0 is left out, and the run ends 1 ms before the next macrocycle. Successive calls
        // therefore need successive macrocycles.
        std::vector<std::uint64_t> result;
        for (const Execution& execution : runUntil(macrocycle + 99 * MS))
            if (execution.slot != 0)
                result.push_back((execution.applicationTime - macrocycle) / MS);
        return result;
    }
    std::array<std::uint8_t, 5> slots;
};

TEST_F(FastScheduleTest, GroupsFollowEachOtherAfterTheGap) {
    // Each gap begins when the group has run.
    duringExecution = [&](std::uint8_t slot) { RTOS_Sleep(slot == slots[1] ? 7 : 0); };
    const std::uint64_t first = start();
    // Blocks run in pairs, as ucNumBlksSeq is 2. The first pair takes 7 ms because slots[1]
    // sleeps, and 5 ms of gap make 12; the second pair takes no time, so the last block follows at
    // 17.
    for (const std::uint64_t macrocycle : {first, first + 100 * MS})
        EXPECT_EQ(times(macrocycle), (std::vector<std::uint64_t>{0, 0, 12, 12, 17}));
}

TEST_F(FastScheduleTest, TurningItOffInsideAGroupKeepsTheScheduleRunning) {
    duringExecution = [&](std::uint8_t slot) {
        ucFastSchedule = slot == slots[1] ? 0 : ucFastSchedule;
    };
    const std::uint64_t first = start();
    EXPECT_EQ(times(first).size(), 5u);
    // The ordinary offsets are back: 10, 20, 30, 40 and 50 ticks divided by 32 give 0, 0, 0, 1 and
    // 1 ms.
    EXPECT_EQ(times(first + 100 * MS), (std::vector<std::uint64_t>{0, 0, 0, 1, 1}));
}

TEST_F(FastScheduleTest, ALostWakeUpHoldsItUpForASecondOnly) {
    RTOS_CreateThread(Cyclic1sTask, 0, "Cyclic1s Task", 8000, 0, 8);
    const std::uint64_t first = start();
    // Without an event nobody is woken for the queued blocks, so they stay queued for this
    // macrocycle.
    registerWakeUpEvent(EVENT_BLOCK_QUEUED, nullptr);
    EXPECT_TRUE(times(first).empty());
    registerWakeUpEvent(EVENT_BLOCK_QUEUED, blockQueuedEvent);
    run(SECOND);
    // Slot 0 and the five blocks, so a full macrocycle runs again.
    EXPECT_EQ(run(100 * MS).size(), 6u);
}
