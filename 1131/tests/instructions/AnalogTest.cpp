// Roots, filters, limiters, totalisers and ramps.

#include "TestInstruction.h"

#include <random>

using namespace ladder;

namespace {

TEST(Analog, Roots) {
    // The root of 25 is 5, with switch 5 ten times that and with switch 7 as well a hundred times.
    // A negative input, or one below the cutoff in operand 6, gives 0. The 7 put into ENO shows
    // that the instruction leaves ENO alone there.
    check({
        {"_SQR", {{3, 25}}, {{4, 5}, {ENO, ON}}},
        {"_SQR", {{3, 25}, {5, ON}}, {{4, 50}}},
        {"_SQR", {{3, 25}, {5, ON}, {7, ON}}, {{4, 500}}},
        {"_SQR", {{3, -1}, {4, 9}, {ENO, 7}}, {{4, 0}, {ENO, 7}}},
        {"_SQR", {{3, 1}, {6, 2}}, {{4, 0}}},
    });
    // Operand 12 is scaled by the root of two ratios: 100 * sqrt((3 + 1) / (1 + 1) * (20 + 273) /
    // (40 + 273)) = 136.83. Operand 5 caps the factor, so 1.2 gives 120. A divisor of 0 (-1 + 1)
    // or a negative ratio (-3 + 1) leaves the output at its 7 and turns ENO off.
    check(
        {
            {"_PTC", {}, {{11, 136.8286}, {ENO, ON}}},
            {"_PTC", {{5, 1.2}}, {{11, 120}}},
            {"_PTC", {{8, -1}}, {{11, 7}, {ENO, OFF}}},
            {"_PTC", {{7, -3}}, {{11, 7}, {ENO, OFF}}},
        },
        {{3, 1},
         {4, 273},
         {5, 1.5},
         {6, 0.5},
         {7, 3},
         {8, 1},
         {9, 40},
         {10, 20},
         {11, 7},
         {12, 100}});
}

TEST(Analog, Linearisation) {
    enum { BYPASS = 3, FROM_TABLE, MODE, ROUNDS, X, Y, POINTS };
    Operands curve;
    // Point 0 stays (0, 0), so the curve runs over (10, 100) and (20, 150) to (90, 500). An X of 5
    // gives 50 and 15 gives 125, while -3 and 95 are held at the ends.
    for (int i = 1; i < 10; ++i) {
        curve.push_back({POINTS + 2 * i, 10 * i});
        curve.push_back({POINTS + 2 * i + 1, 50 + 50 * i});
    }
    EXPECT_TRUE(near(TestInstruction("_LIN", curve).trace(Y, X, {5, 10, 15, -3, 95}),
                     {50, 100, 125, 0, 500}));
    // MODE matters outside the points: 1 passes X through, 5 gives 0 with ENO off. At the last
    // point itself, 90, the table still answers. Halves round upwards: 12.5 to 13, -12.5 to -12.
    check(
        {
            {"_LIN", {{X, 95}, {MODE, 1}}, {{Y, 95}, {FROM_TABLE, OFF}, {ENO, ON}}},
            {"_LIN", {{X, 95}, {MODE, 5}}, {{Y, 0}, {ENO, OFF}}},
            {"_LIN", {{X, 90}, {MODE, 5}}, {{Y, 500}, {FROM_TABLE, ON}}},
            {"_LIN", {{X, 1.25}, {ROUNDS, ON}}, {{Y, 13}}},
            {"_LIN", {{X, -12.5}, {ROUNDS, ON}, {BYPASS, ON}}, {{Y, -12}, {FROM_TABLE, ON}}},
        },
        curve);
}

TEST(Analog, Filters) {
    // A scan lasts 0.1 s. With lag 2 and lead 1 the first output is (1 * 10 + 0.1 * 10) / 2.1 =
    // 5.2381. In the second scan the input no longer changes, which leaves (2 * 5.2381 + 0.1 * 10)
    // / 2.1 = 5.4649.
    EXPECT_TRUE(near(TestInstruction("_LEADLAG", {{4, 2}, {5, 1}, {9, 10}}).trace(10, 2),
                     {5.2381, 5.4649}));
    check({
        {"_LEADLAG", {{4, 1}, {5, -3}, {9, 11}}, {{10, 1}, {5, 0}}},
        {"_LEADLAG", {{5, 1}, {6, ON}, {9, 2}}, {{10, 20}}},
        {"_LEADLAG", {{3, ON}, {4, 1}, {9, 11}}, {{10, 11}, {8, 11}, {7, 11}}},
        {"_MATH", {{4, 11}, {7, 1}, {9, 1}, {10, -5}}, {{6, 1}, {5, ON}, {3, OFF}}},
    });
    TestInstruction filter("_MATH", {{8, 2}, {9, 90}, {10, 10}});
    EXPECT_EQ(diagram(filter.trace(3, 4, {11, 10, 11.5, 12})), "0110");
}

TEST(Analog, AnInputThatIsNoNumberSpoilsNothingForGood) {
    struct Case {
        const char* name;
        Operands settings;
        int in, out;
    };
    const Case cases[] = {
        {"_MATH", {{7, 1}}, 4, 6},
        {"_LEADLAG", {{4, 2}, {5, 1}}, 9, 10},
        {"_TOT", {{5, 1}, {7, 1}}, 8, 6},
        {"_ETOT", {{9, 1}, {10, 1}, {11, 1}}, 6, 7},
        {"_STP", {{6, 1}, {7, 60}, {15, ON}}, 4, 3},
    };
    // A scan with a bad input must count for nothing, so the result has to equal exactly that of a
    // run without it. The check for more than 0 keeps two dead outputs from passing as equal.
    for (const Case& c : cases) {
        const double sound =
            TestInstruction(c.name, c.settings).trace(c.out, c.in, {1000, 2000}).back();
        EXPECT_GT(sound, 0) << c.name;
        for (const double none : {NO_NUMBER, std::numeric_limits<double>::infinity()})
            EXPECT_EQ(
                TestInstruction(c.name, c.settings).trace(c.out, c.in, {1000, none, 2000}).back(),
                sound)
                << c.name << " after " << none;
    }
}

TEST(Analog, TheCrossLimiterHoldsLimitsAndRate) {
    enum {
        AT_HIGH = 3,
        X,
        Y,
        AT_LOW,
        TOO_FAST,
        OUT,
        LOW_GAIN,
        LOW_BIAS,
        HIGH_GAIN,
        HIGH_BIAS,
        HYSTERESIS,
        RATE,
        WATCHED = 16
    };
    // With Y at 40 the limits are 40 * 0.5 + 1 = 21 and 40 * 1 + 5 = 45, yet an X of 0 still gives
    // 0. AT_HIGH goes off 2 below its limit, at 43, hence on at 44 and off at 42.
    const Operands limits = {{Y, 40},        {LOW_GAIN, 0.5}, {LOW_BIAS, 1},
                             {HIGH_GAIN, 1}, {HIGH_BIAS, 5},  {HYSTERESIS, 2}};
    EXPECT_TRUE(
        near(TestInstruction("_XLIM", limits).trace(OUT, X, {30, 50, 10, 0}), {30, 45, 21, 0}));
    EXPECT_EQ(diagram(TestInstruction("_XLIM", limits).trace(AT_HIGH, X, {50, 44, 42})), "110");

    TestInstruction rising("_XLIM", limits);
    rising.set({{X, 30}, {RATE, 1}, {WATCHED, 2}}).delta = 10;
    EXPECT_TRUE(near(rising.trace(OUT, 2), {0.01, 0.02}));
    // Now a scan of 10 ms is worth 0.005, less than the 0.01 in which the output moves. The rest
    // is carried over, so the output rises in every second scan.
    rising.set({{RATE, 0.5}});
    EXPECT_TRUE(near(rising.trace(OUT, 4), {0.02, 0.03, 0.03, 0.04})) << "small steps add up";
    EXPECT_EQ(rising[TOO_FAST], ON);
    EXPECT_EQ(rising.scan({{OUT, 40}})[OUT], 30) << "falling is not watched";
}

TEST(Totalisers, WrapAndLoseNothing) {
    enum { RESET = 3, WRAPPED, FACTOR, TOTAL, UNIT, RATE };
    // A rate of 3600 adds 360 per scan: 9'999'860, then 10'000'220, which wraps to 220 with
    // WRAPPED on for that one scan, then 580.
    TestInstruction total("_TOT", {{FACTOR, 1}, {UNIT, 1}, {RATE, 3600}, {TOTAL, 9'999'500}});
    EXPECT_EQ(diagram(total.trace(WRAPPED, 3)), "010");
    EXPECT_EQ(total[TOTAL], 580);
    // From 2'097'152 on a float moves in steps of 0.25, so 0.1 per scan would vanish if it were
    // added directly.
    EXPECT_NEAR(total.scan({{RATE, 1}, {TOTAL, 2'097'152}}, 1000)[TOTAL], 2'097'252, 0.25);
    total.scan({{RESET, ON}, {ENO, 7}});
    EXPECT_EQ(total[TOTAL], 0);
    EXPECT_EQ(total[ENO], 7);
}

TEST(Totalisers, ABatchCountsUpOrDown) {
    enum { RESET = 3, TRIP, PRE_TRIP, RATE, TOTAL, LAST, MODE, UNIT, FACTOR, SETPOINT, PRE };
    const auto batch = [](double mode) {
        return TestInstruction(
            "_ETOT",
            {{MODE, mode}, {RATE, 400}, {UNIT, 1}, {FACTOR, 1}, {SETPOINT, 100}, {PRE, 70}});
    };
    // The reset starts a batch, and each scan then moves the total by 400 * 0.1 = 40. Modes 0 and
    // 1 count up from 0, modes 2 and 3 down from the setpoint. After the end, 0 and 2 start over
    // by themselves, while 1 and 3 stay tripped.
    const auto begun = [&](double mode) {
        TestInstruction instruction = batch(mode);
        instruction.scan({{RESET, ON}}).set({{RESET, OFF}});
        return instruction;
    };
    EXPECT_EQ(begun(0).trace(TOTAL, 5), (Series{40, 80, 120, 0, 0}));
    EXPECT_EQ(begun(0).scan({}, 5)[LAST], 120);
    EXPECT_EQ(diagram(begun(1).trace(TRIP, 4)), "0011");
    EXPECT_EQ(diagram(begun(1).trace(PRE_TRIP, 4)), "0111");
    EXPECT_EQ(begun(2).trace(TOTAL, 4), (Series{60, 20, -20, 100}));
    EXPECT_EQ(diagram(begun(3).trace(TRIP, 4)), "0011");
    EXPECT_EQ(diagram(begun(3).trace(PRE_TRIP, 2)), "11");
    for (const double mode : {1, 3}) {
        TestInstruction slow = begun(mode);
        const double before = slow.scan({{RATE, 90'000}})[TOTAL];
        EXPECT_NEAR(std::abs(slow.scan({{RATE, 0.35}}, 10'000)[TOTAL] - before), 350, 0.01);

        TestInstruction full = begun(mode);
        full.scan({}, 3);
        const auto trips = [&](const Operands& given) {
            return full.scan(given), diagram({full[TRIP], full[PRE_TRIP]});
        };
        be32& firstScan = nvol1131.sVar1131.ulFirstScan;
        // The flag lies in shared memory and has to be switched off again after use. In the first
        // scan after a restart the trips come back from the total, although both were cleared and
        // the rate is 0.
        firstScan = FLAG_ON;
        EXPECT_EQ(trips({{RATE, 0}, {TRIP, OFF}, {PRE_TRIP, OFF}}), "11") << "after a restart";
        firstScan = FLAG_OFF;
        EXPECT_EQ(trips({{SETPOINT, 1000}, {PRE, 1000}}), "11") << "nothing flows";
        EXPECT_EQ(trips({{RESET, ON}, {SETPOINT, 0}, {PRE, 0}}), "00");
        // A total of 0 already meets a setpoint of 0, but a batch that has counted nothing must
        // not trip.
        firstScan = FLAG_ON;
        EXPECT_EQ(trips({{RESET, OFF}}), "00") << "before the first count";
        firstScan = FLAG_OFF;
    }
}

TEST(Ramps, RaiseAndLowerStartSoftly) {
    enum { RAISE = 3, OUT, LOWER, SCANS = 8, RATE, LOW, HIGH };
    // A full step is 10 * 0.1 = 1. The first 4 scans take 1/4, 1/3, 1/2 and 1 of it, and the fifth
    // ends at HIGH.
    TestInstruction ramp("_SMPL", {{RAISE, ON}, {SCANS, 4}, {RATE, 10}, {LOW, -9}, {HIGH, 3}});
    EXPECT_TRUE(near(ramp.trace(OUT, 5), {0.25, 0.58333, 1.08333, 2.08333, 3}));
    ramp.set({{RAISE, OFF}, {LOWER, ON}, {SCANS, 0}});
    EXPECT_TRUE(near(ramp.trace(OUT, 2), {2, 1})) << "0 scans count as 1";
}

TEST(Ramps, StayWhileAValueIsNoNumber) {
    TestInstruction ramp("_SMPL", {{3, ON}, {8, 1}, {9, 10}, {11, 50}});
    EXPECT_EQ(ramp.trace(4, 9, {10, NO_NUMBER, 10}), (Series{1, 1, 2}));
    EXPECT_EQ(ramp.set({{6, ON}}).trace(4, 7, {30, NO_NUMBER}), (Series{30, 30}));

    TestInstruction automatic("_ARAMP", {{7, ON}, {9, ON}, {16, 50}});
    EXPECT_EQ(automatic.trace(8, 11, {30, NO_NUMBER}), (Series{30, 30}));
    EXPECT_EQ(automatic.trace(8, 15, {0, NO_NUMBER, 0}), (Series{30, 30, 30}));

    TestInstruction limiter("_XLIM", {{4, 90}, {5, 50}, {11, 1}});
    EXPECT_EQ(limiter.trace(8, 5, {50, NO_NUMBER, 50}), (Series{50, 50, 50}));
}

TEST(Ramps, TheAutomaticRampCountsHundredths) {
    enum {
        RAISE = 3,
        AT_HIGH,
        LOWER,
        AT_LOW,
        HOLD,
        OUT,
        PRESET,
        DOWN,
        VALUE,
        RATE,
        SCANS,
        TIME,
        LOW,
        HIGH,
        UNIT,
        RAW = 21
    };
    const Operands usual = {{RATE, 10}, {SCANS, 5},   {TIME, 2},
                            {UNIT, 1},  {LOW, -1000}, {HIGH, 1000}};
    EXPECT_TRUE(near(TestInstruction("_ARAMP", usual).set({{RAISE, ON}}).trace(OUT, 5),
                     {0.2, 0.45, 0.78, 1.28, 2.28}));
    TestInstruction automatic("_ARAMP", usual);
    // Without RAISE or LOWER the ramp covers 100 in TIME minutes: 100 / 1200 scans = 0.0833 per
    // scan. The output is cut to hundredths and the sum stays a trace low, hence 0.24 for 0.25 and
    // 99.99 at the end.
    EXPECT_TRUE(near(automatic.trace(OUT, 5), {0.08, 0.16, 0.24, 0.33, 0.41}));
    EXPECT_NEAR(automatic.scan({}, 1195)[OUT], 99.99, 1e-4);
    EXPECT_NEAR(automatic.scan({{HOLD, ON}, {OUT, -0.29}}, 50)[OUT], -0.29, 1e-6) << "it stays";
    automatic.set({{HOLD, OFF}, {HIGH, 1e9}});
    // At 1e6 a float moves in steps of 0.0625. Adding 0.0833 directly would give 0.0625 per scan,
    // and 75 instead of 100.
    for (const double large : {4e4, 1e6})
        EXPECT_NEAR(automatic.scan({{OUT, large}}, 1200)[OUT], large + 100, 0.1);
    EXPECT_NEAR(automatic.scan({{TIME, 0}, {OUT, 3e7}}, 50)[OUT], 0x7FFF'FFFF / 100.0, 1);
    // Presets and limits are cut to whole numbers: 12.34 gives 12, and a HIGH of 80.9 stops the
    // ramp at 80. A TIME of 0 takes the whole 100 in one scan.
    check(
        {
            {"_ARAMP", {{PRESET, ON}, {VALUE, 12.34}}, {{OUT, 12}}},
            {"_ARAMP", {{PRESET, ON}, {VALUE, 12.34}, {RAW, ON}}, {{OUT, 12}}},
            {"_ARAMP", {{TIME, 0}, {DOWN, ON}}, {{OUT, -100}, {AT_LOW, OFF}}},
            {"_ARAMP", {{TIME, 0}, {HIGH, 80.9}}, {{OUT, 80}, {AT_HIGH, ON}}},
            {"_ARAMP", {{RAISE, ON}, {SCANS, 0}, {OUT, 5}}, {{OUT, 6}}},
            {"_ARAMP", {{LOWER, ON}, {RATE, 4e9}, {OUT, -1e30}}, {{OUT, -1000}, {AT_LOW, ON}}},
        },
        usual);
}

/// An input beyond an end is that of a module that is silent.
TEST(Ramps, TheStepControllerPutsItsValveWhereTheInputIs) {
    enum { INCREASE = 3, IN, DECREASE, PULSE, STROKE };
    TestInstruction controller("_STP", {{PULSE, 1}, {STROKE, 60}});
    constexpr double WAY = 100.0 / 60;
    double valve = 50;
    std::string inputs;
    const auto follow = [&](double in, int scans) {
        inputs += std::to_string(in) + " for " + std::to_string(scans) + ", ";
        while (scans-- > 0) {
            controller.scan({{IN, in}});
            valve += controller[INCREASE] == ON ? WAY : controller[DECREASE] == ON ? -WAY : 0;
            valve = std::clamp(valve, 0.0, 100.0);
        }
    };
    std::minstd_rand random;
    follow(50, 1);
    for (int i = 0; i < 200; ++i) {
        for (const double in : {225.0, -25.0, 100.0, 0.0, 50.0})
            if (random() % 3 == 0)
                follow(in, random() % 80);
        // 80 scans are more than the 60 of a full stroke, so the valve can reach its rest from
        // either end.
        const double rest = 5 + random() % 90;
        follow(rest, 80);
        ASSERT_NEAR(valve, rest, 2 * WAY) << inputs;
    }
}

TEST(Ramps, TheStepControllerPulsesForWhatTheInputHasMoved) {
    enum { INCREASE = 3, IN, DECREASE, PULSE, STROKE, MODE, HIGH = 16, LOW };
    const auto controller = [](double pulse) {
        return TestInstruction("_STP", {{PULSE, pulse}, {STROKE, 60}});
    };
    // With a stroke of 60, a move from 50 to 51 is worth 0.6 scans, less than a pulse of 1; at 52
    // it is 1.2 and one pulse follows. A move of 4 is worth 2.4, hence one pulse of 2 scans.
    EXPECT_EQ(diagram(controller(1).trace(INCREASE, IN, {50, 51, 52, 52, 52})), "00100");
    EXPECT_EQ(diagram(controller(2).trace(DECREASE, IN, {50, 46, 46, 46})), "0110");
    EXPECT_EQ(diagram(controller(1).trace(INCREASE, IN, {100, 100, 100})), "111");
    EXPECT_EQ(diagram(controller(0).trace(DECREASE, IN, {50, 50, 40, 0})), "0000");
    EXPECT_EQ(diagram(controller(1)
                          .set({{MODE, 1}, {HIGH, 60}, {LOW, 40}})
                          .trace(INCREASE, IN, {50, 61, 50, 39})),
              "0110");
}

} // namespace
