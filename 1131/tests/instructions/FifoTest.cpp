// The queue of values.

#include "TestInstruction.h"
#include <Platform/RealTimeClock.h>

using namespace ladder;

namespace {

enum {
    MODE = 3,
    KIND,
    CAPACITY,
    THRESHOLD,
    BASE,
    REQUEST,
    COUNT,
    SECOND,
    YEAR = 15,
    LOAD,
    EMPTY,
    UNLOAD,
    LEVEL,
    RESET,
    FULL,
    IN
};

// LOAD is on from the start, so each scan stores the current IN. Kind 1 stores the value alone,
// kind 2 a record of 7 floats: the value and its time.
TestInstruction queue(double mode, double kind, double capacity) {
    return TestInstruction("_FIFO", {{MODE, mode},
                                     {KIND, kind},
                                     {CAPACITY, capacity},
                                     {THRESHOLD, 3},
                                     {BASE, 100},
                                     {LOAD, ON}});
}
Series stored(std::size_t first, std::size_t count) {
    return {&nvol1131.FD[first], &nvol1131.FD[first] + count};
}

TEST(Fifo, WhenFullItStopsDropsOrBeginsAgain) {
    // By mode, a fourth value for 3 places is refused, pushes out the oldest, or starts again at
    // the base and leaves 2 and 3 behind it with a count of 1.
    const std::pair<Series, double> results[] = {
        {{1, 2, 3, 0}, 3}, {{2, 3, 4, 0}, 3}, {{4, 2, 3, 0}, 1}};
    for (int mode = 0; mode < 3; ++mode) {
        TestInstruction fifo = queue(mode, 1, 3);
        EXPECT_EQ(diagram(fifo.trace(FULL, IN, {1, 2, 3, 4})), "0011");
        EXPECT_EQ(std::pair(stored(100, 4), fifo[COUNT]), results[mode]);
        EXPECT_EQ(fifo[LEVEL], ON);
        EXPECT_EQ(fifo.scan({{LOAD, OFF}, {REQUEST, 3}})[FULL], mode == 2 ? ON : OFF) << mode;
    }
}

TEST(Fifo, UnloadsFromItsHead) {
    TestInstruction fifo = queue(0, 1, 5);
    fifo.trace(COUNT, IN, {1, 2, 3, 4, 5});
    // REQUEST takes 2 and UNLOAD one more, so 5 values become 2, and those left move down to the
    // base.
    EXPECT_EQ(fifo.scan({{LOAD, OFF}, {REQUEST, 2}, {UNLOAD, ON}})[COUNT], 2);
    EXPECT_EQ(stored(100, 2), (Series{4, 5}));
    fifo.scan({{REQUEST, -1}}, 2);
    EXPECT_EQ((Series{fifo[COUNT], fifo[REQUEST], fifo[EMPTY]}), (Series{0, 0, ON}));
}

TEST(Fifo, GoesOnWhenItHoldsMoreThanItsCapacity) {
    // The capacity shrinks from 4 to 2 while 4 values are held. Mode 0 keeps them and refuses the
    // 5 until 3 are requested, mode 1 drops to 2 at once, and mode 2 starts over with 1.
    const Series counts[] = {{4, 4, 1, 2, 2}, {4, 2, 2, 2, 2}, {4, 1, 2, 1, 2}};
    for (int mode = 0; mode < 3; ++mode) {
        TestInstruction fifo = queue(mode, 1, 4);
        fifo.trace(COUNT, IN, {1, 2, 3, 4});
        Series count = {fifo[COUNT]};
        count.push_back(fifo.scan({{CAPACITY, 2}, {IN, 5}})[COUNT]);
        EXPECT_EQ((Series{fifo[ENO], fifo[FULL]}), (Series{ON, ON}));
        count.push_back(
            fifo.scan({{REQUEST, mode == 0 ? 3 : 0}, {LOAD, mode == 0 ? OFF : ON}})[COUNT]);
        count.push_back(fifo.scan({{LOAD, ON}})[COUNT]);
        count.push_back(fifo.scan()[COUNT]);
        EXPECT_EQ(count, counts[mode]) << mode;
    }
}

TEST(Fifo, RecordsCarryTheLocalTime) {
    SetRtcTmTimeGmt({.seconds = 9, .minutes = 5, .hours = 13, .day = 20, .month = 11, .year = 126});
    setLocalTimeRule({.difference = 3600});
    TestInstruction fifo = queue(1, 2, 2);
    fifo.trace(COUNT, IN, {5, 6, 7});
    // The first record is gone, as there is room for 2. The hour is 13 plus the 3600 s difference,
    // the month counts from 1 instead of 0, and the year keeps two digits. The 7 starts the next
    // record.
    EXPECT_EQ(stored(100, 8), (Series{6, 9, 5, 14, 20, 12, 26, 7}));
    EXPECT_EQ(stored(SECOND, 6), (Series{9, 5, 14, 20, 12, 26}));

    nvol1131.sVar1131.ulNewProgram = FLAG_ON;
    EXPECT_EQ(fifo.scan({{EN, OFF}})[YEAR], 26);
    EXPECT_EQ(stored(100, 1), Series{6});
}

TEST(Fifo, StoresNothingWhereItDoesNotFit) {
    // Two records of 7 floats need 14 places, so a base of NUM_VALUES - 13 is one too high and
    // NUM_VALUES - 14 just fits. ENO starts on to show that the misfit turns it off.
    const Operands misfits[] = {
        {{CAPACITY, 0}}, {{CAPACITY, -1}}, {{BASE, NUM_VALUES - 13}}, {{COUNT, NUM_VALUES}}};
    for (const Operands& misfit : misfits) {
        TestInstruction fifo = queue(1, 2, 2);
        EXPECT_EQ(fifo.set({{IN, 5}, {ENO, ON}}).scan(misfit)[ENO], OFF);
        EXPECT_EQ(stored(0, NUM_VALUES), Series(NUM_VALUES));
    }
    EXPECT_EQ(queue(1, 2, 2).scan({{BASE, NUM_VALUES - 14}}, 3)[ENO], ON);
    check({{"_FIFO", {{RESET, ON}, {COUNT, 9}, {ENO, 7}}, {{COUNT, 0}, {EMPTY, ON}, {ENO, 7}}}});
}

} // namespace
