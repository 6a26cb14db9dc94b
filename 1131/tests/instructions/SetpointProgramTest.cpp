// The setpoint program.

#include "TestInstruction.h"

using namespace ladder;

namespace {

// A ramp program is run scan by scan, and its output, flags and clock are compared with values
// worked out by hand. Most tests begin with started(), which loads PROFILE and spends one scan on
// the start, so that a following trace shows whole steps of delta. The others go through check(),
// where the starting scan itself is examined. The numbers are operand positions: setpoints lie
// from S0 on, durations from D1 on.
enum {
    START = 3,
    ENDED,
    HOLD,
    HELD,
    RESET,
    SEGMENT,
    IN_SEGMENT,
    IN_PROGRAM,
    S0,
    D1 = 22,
    POSITION = 32,
    MEASUREMENT,
    OUT,
    CYCLE,
    UNIT,
    OPTION,
    START_SEGMENT,
    DEVIATION,
    CLOCK,
    STARTED = 45,
    RUNNING
};

/// From 0 to 100 in 10 units, and to 50 in 4 more.
const Operands PROFILE = {{S0 + 1, 100}, {S0 + 2, 50}, {D1, 10}, {D1 + 1, 4}, {START, ON}};

// The starting scan runs with the default delta, and the new one counts from the next scan on. The
// start leaves the time at 0: with 2000 ms the next output is 20, not 21.
TestInstruction started(const Operands& changes = {}, std::int32_t delta = 2000) {
    TestInstruction program("_SPG", PROFILE);
    program.scan(changes).delta = delta;
    return program;
}

TEST(SetpointProgram, FollowsItsProfileToTheEndOrAgain) {
    TestInstruction once = started();
    EXPECT_EQ(once.trace(OUT, 8), (Series{20, 40, 60, 80, 100, 75, 50, 50}));
    // Eight scans make 16 units, but the time stops at the 14 of the profile.
    EXPECT_EQ((Series{once[ENDED], once[SEGMENT], once[IN_SEGMENT], once[IN_PROGRAM]}),
              (Series{ON, 2, 4, 14}));
    EXPECT_TRUE(once.ladder().wantsLongScans);
    EXPECT_EQ(once.scan({{START, OFF}}).scan({{START, ON}}, 2)[OUT], 50) << "only after a reset";
    EXPECT_EQ(once.scan({{RESET, ON}, {START, OFF}}).scan({{RESET, OFF}, {START, ON}}, 2)[OUT], 20);
    // The seventh scan reaches 14 units and still shows 75; time begins again from 0, so the
    // eighth shows 20.
    EXPECT_EQ(started({{CYCLE, ON}}).trace(OUT, 8), (Series{20, 40, 60, 80, 100, 75, 75, 20}));
    EXPECT_EQ(started({{STARTED, ON}}).trace(OUT, 2), (Series{20, 40})) << "not by this program";
}

TEST(SetpointProgram, StaysAtItsEndWhateverItsRecipeBecomes) {
    TestInstruction program = started();
    program.scan({}, 8);
    // A third segment is added after the end; it must neither resume the program nor move the
    // output.
    program.set({{S0 + 3, 600}, {D1 + 2, 1000}});
    EXPECT_EQ(program.trace(OUT, START, {ON, OFF, ON}), (Series{50, 50, 50}));
    EXPECT_EQ((Series{program[ENDED], program[SEGMENT]}), (Series{ON, 2}));
    EXPECT_EQ(program.scan({{S0 + 2, 55}})[OUT], 55) << "where its last segment ends";
    // The one scan with CYCLE on puts the time back to 0, and two scans of 2 units then give 40.
    EXPECT_EQ(program.scan({{CYCLE, ON}}).scan({{CYCLE, OFF}}, 2)[OUT], 40) << "from the beginning";
}

TEST(SetpointProgram, StartsAtATimeOrAValue) {
    // PROFILE lasts 14 units, so position 15 starts without running. Value 75 is first met at 7.5
    // units on the way up; searched from segment 2, it is met on the way down at 10 + 2 = 12
    // units.
    check(
        {
            {"_SPG", {{OPTION, 1}, {POSITION, 5}}, {{CLOCK, 5000}, {IN_PROGRAM, 5}, {RUNNING, ON}}},
            {"_SPG",
             {{OPTION, 1}, {POSITION, 1}, {UNIT, 2}},
             {{CLOCK, 3'600'000}, {IN_PROGRAM, 1}}},
            {"_SPG", {{OPTION, 1}, {POSITION, 15}}, {{RUNNING, OFF}, {STARTED, ON}}},
            {"_SPG", {{OPTION, 2}, {POSITION, 75}}, {{CLOCK, 7500}}},
            {"_SPG", {{OPTION, 2}, {POSITION, 101}}, {{RUNNING, OFF}}},
            {"_SPG", {{OPTION, 2}, {S0, 100}, {POSITION, 100}}, {{CLOCK, 0}, {RUNNING, ON}}},
            {"_SPG", {{OPTION, 3}, {START_SEGMENT, 2}, {POSITION, 75}}, {{CLOCK, 12000}}},
            {"_SPG", {{OPTION, 3}, {START_SEGMENT, 11}}, {{RUNNING, OFF}}},
        },
        PROFILE);
}

TEST(SetpointProgram, IsHeldByItsInputOrADeviation) {
    TestInstruction program = started({}, 5000);
    EXPECT_EQ(program.trace(OUT, HOLD, {OFF, 1}), (Series{50, 50}));
    program.set({{HOLD, OFF}, {DEVIATION, 10}});
    // The output stands at 50. A distance of 10 holds the time, 6 still holds it, and 4 lets it
    // go, so the release needs a smaller distance than the hold.
    EXPECT_EQ(diagram(program.trace(HELD, MEASUREMENT, {40, 56, 46})), "110");
    EXPECT_EQ(program[OUT], 100);
}

TEST(SetpointProgram, ADeviationHoldsItsTimeAndNotItsOutput) {
    TestInstruction program = started({{DEVIATION, 10}, {MEASUREMENT, 20}});
    // Time stands at 4 units from the second scan on, yet the output follows the changed setpoint:
    // 4/10 of 1000 is 400, and 4/10 of 100 is 40.
    EXPECT_EQ(program.trace(OUT, S0 + 1, {100, 1000, 1000, 100, 100}),
              (Series{20, 400, 400, 40, 40}));
    EXPECT_EQ(program.scan({{D1, 0}, {D1 + 1, 0}})[ENDED], OFF);

    // From 20 to 100 in 10 units the output rises by 8 a unit, so a scan of 2 units leads from 60
    // to 76.
    program.scan({{RESET, ON}, {START, OFF}, {D1, 10}, {S0, 20}, {MEASUREMENT, 60}});
    program.scan({{RESET, OFF}, {START, ON}, {OPTION, 2}, {POSITION, 60}});
    EXPECT_EQ(program.trace(OUT, 2), (Series{60, 76})) << "from where a warm process is";
}

TEST(SetpointProgram, ADeviationHoldsNeitherItsStartNorAPassThroughZero) {
    // At the start the output is 20 away from the measurement and time still runs; at 40 the same
    // distance holds it.
    EXPECT_EQ(started({{DEVIATION, 10}, {MEASUREMENT, 20}}).trace(OUT, 3), (Series{20, 40, 40}));
    EXPECT_EQ(started({{DEVIATION, 10}, {S0, -20}, {S0 + 1, 80}, {MEASUREMENT, 20}}).trace(OUT, 3),
              (Series{0, 20, 40}));
}

TEST(SetpointProgram, WaitsForAStartAfterAStopOfTheLadder) {
    // These counts stop the ladder right after the start, within the profile at 6 units, and after
    // its end.
    for (const int scans : {0, 3, 9}) {
        TestInstruction program = started({{OPTION, 0}});
        program.scan({}, scans);
        nvol1131.LD.fill(0);
        nvol1131.FD.fill(0); // its bools are kept
        EXPECT_EQ(program.trace(OUT, 3), (Series{0, 0, 0})) << scans;
        EXPECT_EQ(program.scan({{START, OFF}}).scan({{START, ON}}, 2)[OUT], 20);
    }
}

TEST(SetpointProgram, KeepsTimeBeyond32BitsAndBelowAScan) {
    constexpr std::int32_t DAY = 86'400'000;
    TestInstruction ended = started({}, DAY);
    // In 32 bits this sum would wrap to 4999 ms and give 49.99 instead of the final 50.
    EXPECT_EQ(ended.scan({{CLOCK, 0xFFFFFFFF - DAY + 5000}, {42, 0xFFFFFFFF - DAY}})[OUT], 50);

    // The ramp lasts 2400 hours, or 100 days; 75 days are 6.48e9 ms, more than 32 bits hold.
    TestInstruction slow = started({{UNIT, 2}, {D1, 100 * 24}}, DAY);
    EXPECT_NEAR(slow.scan({}, 75)[OUT], 75, 1e-4);

    // The second scan reaches 12 units in a program of 11 and must land on the final setpoint.
    EXPECT_EQ(started({{D1 + 1, 1}}, 6000).trace(OUT, 2), (Series{60, 50}));
    EXPECT_EQ(started({{D1, -10}}).trace(OUT, 1), Series{75}) << "a negative duration skips";
}

} // namespace
