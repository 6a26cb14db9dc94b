// The PID controllers.

#include "TestInstruction.h"

using namespace ladder;

namespace {

namespace basic {

// The values are operand positions, and a name without a number takes the one after its
// predecessor. A name put in between therefore shifts all that follow, up to the next explicit
// number.
enum {
    MANUAL = 3,
    OUT,
    SP,
    PV,
    MANUAL_VALUE,
    KP,
    BIAS,
    LOW,
    HIGH,
    TI,
    TD,
    TYPE = 15,
    GAIN_ON_ALL,
    DIRECT,
    BUMPLESS,
    HUNDREDTHS,
    INTEGRAL = 24
};
// The error is 10 and the gain 2, so the proportional term is 20 in the cases that do not change
// these operands.
const Operands LOOP = {{SP, 50}, {PV, 40}, {KP, 2}, {TI, 10}, {HIGH, 100}};

TEST(Pid, ComputesItsTerms) {
    // TI counts in minutes and a scan lasts 0.1 s, so the integral adds 10 x 0.1 / 600 = 0.0017,
    // or twice that when the gain acts on all terms. Type 2 takes the proportional term from the
    // measurement alone: 90 - 2 x 40 = 10. The output may pass its limits by 2, hence -2 and 102,
    // but the integral, kept in hundredths, fills only what is left below HIGH: 20 + 80 = 100. If
    // the proportional term alone exceeds the limit, the integral stays as it was.
    check(
        {
            {"_PID", {}, {{OUT, 20.0017}}},
            {"_PID", {{GAIN_ON_ALL, ON}, {BIAS, 5}}, {{OUT, 25.0033}}},
            {"_PID", {{DIRECT, ON}}, {{OUT, -2}}},
            {"_PID", {{TYPE, 2}, {BIAS, 90}, {TI, 0}}, {{OUT, 10}}},
            {"_PID", {{HUNDREDTHS, ON}, {SP, 5000}, {PV, 4000}, {TI, 0}}, {{OUT, 2000}}},
            {"_PID", {{TI, 1e-6}}, {{OUT, 100}, {INTEGRAL, 8000}}},
            {"_PID", {{KP, 20}, {INTEGRAL, 7}}, {{OUT, 102}, {INTEGRAL, 7}}},
        },
        LOOP);
}

TEST(Pid, DifferentiatesChangesOnly) {
    for (const double type : {0, 1}) {
        TestInstruction pid("_PID", {{KP, 1},
                                     {TD, 1},
                                     {BIAS, 50},
                                     {TYPE, type},
                                     {SP, 40},
                                     {PV, 40},
                                     {OUT, 9},
                                     {INTEGRAL, 9}});
        // The first scan must ignore the 9s left in OUT and INTEGRAL and take the measurement as
        // its starting point, so that only BIAS remains.
        nvol1131.sVar1131.ulFirstScan = FLAG_ON;
        EXPECT_EQ(pid.scan()[OUT], 50);
        nvol1131.sVar1131.ulFirstScan = FLAG_OFF;
        // The step from 40 to 39 adds 1 by the gain and 7.5949 by the derivative, which then fades
        // slowly: 7.4988 one scan later.
        EXPECT_TRUE(near(pid.trace(OUT, PV, {40, 39, 39}), {50, 58.5949, 58.4988}));
    }
    // All memories are 0 here, without a first scan being flagged. A measurement of 40 must not
    // pass for a jump from 0.
    const Operands cleared = {{TD, 1}, {BIAS, 50}};
    EXPECT_TRUE(near(TestInstruction("_PID", cleared).trace(OUT, PV, {40}), {50}))
        << "after a stop";
    // A real change from 0 to 1 does count. Without a gain only the derivative is left: 50 -
    // 7.5949.
    EXPECT_TRUE(near(TestInstruction("_PID", cleared).trace(OUT, PV, {0, 1}), {50, 42.4051}));
}

TEST(Pid, ComesBackFromManualByItsBumplessType) {
    // A row holds the outputs in manual with 130, in manual with 70 and back in automatic. With TI
    // at 0 the loop by itself gives 2 x 10 + 5 = 25, which type 4 returns to, while type 1 stays
    // at the manual 70 and type 3 adds the proportional 20 to it.
    const Series outputs[] = {
        {130, 5, 5}, {130, 70, 70}, {130, 25, 95}, {130, 70, 90}, {130, 102, 25}};
    for (int type = 0; type < 5; ++type) {
        TestInstruction pid("_PID", LOOP);
        pid.set({{TI, 0}, {BIAS, 5}, {BUMPLESS, type}});
        // The order matters, as each scan starts from the state that the one before left. A braced
        // list guarantees it.
        const Series seen = {pid.scan({{MANUAL, ON}, {MANUAL_VALUE, 130}})[OUT],
                             pid.scan({{MANUAL_VALUE, 70}})[OUT], pid.scan({{MANUAL, OFF}})[OUT]};
        EXPECT_TRUE(near(seen, outputs[type])) << type;
    }
}

TEST(Pid, HoldsItsOutputWhileTheMeasurementIsNoNumber) {
    TestInstruction pid("_PID", LOOP);
    pid.set({{TD, 1}});
    // The fourth value is only one integral step above the first, so the two scans without a
    // usable measurement neither integrate nor disturb the derivative.
    EXPECT_TRUE(near(pid.trace(OUT, PV, {40, NO_NUMBER, INFINITY, 40}),
                     {20.0017, 20.0017, 20.0017, 20.0033}));
}

} // namespace basic

namespace enhanced {

// These are the positions for _EPID. _EPID2 and _APID have two more operands in the middle, so
// their tests add 2 to the positions behind the gap.
enum {
    TRACK = 3,
    DEVIATES,
    KP,
    TI,
    TD,
    WINDUP_LOW,
    WINDUP_HIGH,
    LOW,
    HIGH,
    BIAS,
    TYPE,
    BUMPLESS = 16,
    FREE_IN_MANUAL,
    TRACK_IN_MANUAL,
    LOCAL_SP,
    RANGE_LOW,
    RANGE_HIGH,
    BAND = 24,
    LOCAL,
    ALARM_1,
    BAND_GAIN,
    SQUARE = 29,
    DEVIATION,
    DELAY,
    PERIOD,
    ACTIVE,
    INTEGRAL = 40,
    AUTO = 43,
    ALARM_2,
    SOURCE_1,
    TYPE_1,
    HYSTERESIS_1,
    LIMIT_1,
    LIMIT_2 = 52,
    SP,
    PV,
    MANUAL_VALUE,
    TRACK_VALUE,
    OUT,
    REVERSE
};

/// An error of 10 %.
const Operands LOOP = {{AUTO, ON}, {RANGE_HIGH, 200},  {SP, 120},  {PV, 100},
                       {KP, 2},    {WINDUP_HIGH, 100}, {HIGH, 100}};

/// The same operands in a variant that has two more before operand `gap`.
Operands shifted(Operands operands, int gap) {
    // The operands are a copy, so LOOP itself stays unchanged. With the gap at BIAS, position 21
    // becomes 23 while KP stays at 5.
    for (auto& [n, value] : operands)
        n += n >= gap ? 2 : 0;
    return operands;
}

TEST(EnhancedPid, ShapesItsErrorAndLimitsItsInputs) {
    // The error is taken in percent of the range: (120 - 100) / 200 = 10 %. Squared it is 1 %,
    // hence an output near 2. Within BAND the error counts by BAND_GAIN, and only the part beyond
    // counts fully: 4 x 0.5 + 6 = 8, so 50 - 2 x 8 = 34. A local set point is cut to the range and
    // written back. An empty range gives 0 instead of a division by zero. With EN off the alarms
    // clear, but the output stays.
    check(
        {
            {"_EPID", {{TI, 2}}, {{OUT, 20.0083}, {REVERSE, 79.9917}}},
            {"_EPID", {{TI, 2}, {SQUARE, 1}}, {{OUT, 2.0008}}},
            {"_EPID", {{TD, 1}}, {{OUT, 20}}},
            {"_EPID", {{BAND, 20}, {BAND_GAIN, 0.5}}, {{OUT, 10}}},
            {"_EPID", {{BAND, 4}, {BAND_GAIN, 0.5}, {PV, 140}, {BIAS, 50}}, {{OUT, 34}}},
            {"_EPID", {{LOCAL, ON}, {LOCAL_SP, 300}, {HIGH, 90}}, {{LOCAL_SP, 200}, {OUT, 90}}},
            {"_EPID", {{RANGE_HIGH, 0}}, {{OUT, 0}, {PV, 100}}},
            {"_EPID", {{TI, 1e-6}, {WINDUP_HIGH, 60}}, {{OUT, 60}}},
            {"_EPID", {{PV, NO_NUMBER}, {OUT, 33}, {TI, 2}}, {{OUT, 33}, {INTEGRAL, 0}}},
            {"_EPID",
             {{SOURCE_1, 1}, {TYPE_1, 1}, {LIMIT_1, 19}, {LIMIT_2, 101}},
             {{ALARM_1, ON}, {ALARM_2, ON}}},
            {"_EPID",
             {{EN, OFF}, {ALARM_1, ON}, {DEVIATES, ON}, {OUT, 33}},
             {{ALARM_1, OFF}, {DEVIATES, OFF}, {OUT, 33}}},
        },
        LOOP);
}

TEST(EnhancedPid, TimesItsDeviationAlarmAndItsSamples) {
    TestInstruction pid("_EPID", LOOP);
    // 19 scans are 1.9 s, just short of the delay of 2 s; the next one raises the alarm. At 112
    // the deviation is 8 of 200, or 4 %, which is below 5 and starts the time anew.
    EXPECT_EQ(pid.scan({{DEVIATION, 5}, {DELAY, 2}}, 19)[DEVIATES], OFF);
    EXPECT_EQ(diagram(pid.trace(DEVIATES, PV, {100, 112, 100})), "100");

    // A scan now lasts 1 s and TI is 10 s, so an active scan adds 10 x 1 / 10 = 1. Integration
    // runs for 2 s of each 4 s, which gives the pause at 22.
    pid.set({{TYPE, 3}, {PERIOD, 4}, {ACTIVE, 2}, {TI, 1 / 6.0}}).delta = 1000;
    EXPECT_TRUE(near(pid.trace(OUT, 6), {21, 22, 22, 22, 23, 24}));
}

TEST(EnhancedPid, TakesOverFromManualAndTrackingByItsBumplessType) {
    // In manual, back in automatic, and after tracking to 40.
    const Series outputs[] = {{25, 25, 40}, {25, 5, 40},  {70, 70, 40}, {25, 45, 60}, {25, 25, 60},
                              {70, 90, 60}, {25, 25, 40}, {25, 5, 40},  {70, 70, 40}, {25, 25, 25}};
    // Automatic alone gives 20 + 5 = 25, and the first manual scan keeps it whatever the type.
    // Types 2, 5 and 8 then take MANUAL_VALUE. Types 3 to 5 add the proportional 20 to the tracked
    // value, 40 + 20 = 60, and type 9 falls back to 25.
    for (int type = 0; type < 10; ++type) {
        TestInstruction pid("_EPID", LOOP);
        pid.scan({{BIAS, 5}, {BUMPLESS, type}, {MANUAL_VALUE, 70}});
        EXPECT_EQ(pid.scan({{AUTO, OFF}})[OUT], 25);
        const Series seen = {pid.scan()[OUT], pid.scan({{AUTO, ON}})[OUT],
                             pid.scan({{TRACK, ON}, {TRACK_VALUE, 40}}).scan({{TRACK, OFF}})[OUT]};
        EXPECT_TRUE(near(seen, outputs[type])) << type;
    }
}

TEST(EnhancedPid, InManualTheOperatorWritesTheOutput) {
    PartnerMarks marks;
    TestInstruction pid("_EPID", LOOP);
    pid.scan({{AUTO, OFF}, {BUMPLESS, 6}}, 2);
    // A value beyond HIGH is refused, not cut to 100: the output goes back to 60. FREE_IN_MANUAL
    // lifts this check.
    EXPECT_EQ(pid.trace(OUT, OUT, {60, 130}), (Series{60, 60}));
    EXPECT_EQ(pid.scan({{FREE_IN_MANUAL, 1}, {OUT, 130}})[OUT], 130);
    // Tracking does nothing in manual until TRACK_IN_MANUAL allows it.
    EXPECT_EQ(pid.scan({{TRACK, ON}, {TRACK_VALUE, 40}})[OUT], 130);
    EXPECT_EQ(pid.scan({{TRACK_IN_MANUAL, 1}})[OUT], 40);
    // In manual the local set point follows the measurement, 100, and not SP, which is 120.
    EXPECT_EQ(pid[LOCAL_SP], 100);
    EXPECT_EQ(marks.fs, 0);
    pid.scan({{AUTO, ON}}, 3);
    EXPECT_EQ(marks.fs, 1);
}

TEST(EnhancedPid, AnOutputInUnitsStaysAtTheSwitchToManual) {
    PartnerMarks marks;
    TestInstruction pid("_EPID2", shifted(LOOP, BIAS));
    // Operands 12 and 13 are the output's range in units: 20 % of 100 to 600 is 200, and REVERSE
    // is 600 - 100 = 500. Once both ends are equal the output is 0.
    pid.set({{12, 100}, {13, 600}});
    // The parentheses make five values of 200; braces would make a list of two.
    EXPECT_EQ(pid.trace(OUT + 2, AUTO + 2, {ON, OFF, OFF, OFF, ON}), Series(5, 200));
    EXPECT_EQ(pid[REVERSE + 2], 500);
    EXPECT_EQ(pid[LOCAL_SP + 2], 100);
    EXPECT_EQ(marks.fs, 1);
    EXPECT_EQ(pid.scan({{13, 100}})[OUT + 2], 0);
}

TEST(EnhancedPid, TheAdaptiveGainComesFromItsCurve) {
    enum { ACTION = 32, SOURCE, EXTERNAL = 61, CURVE, RESULT = OUT + 2 };
    Operands loop = shifted(LOOP, PERIOD);
    // The curve has ten points (0, 1), (50, 2) up to (450, 10), and values between them are
    // interpolated.
    for (int i = 0; i < 10; ++i) {
        loop.push_back({CURVE + 2 * i, 50 * i});
        loop.push_back({CURVE + 2 * i + 1, 1 + i});
    }
    // With action 3 the curve multiplies KP. Source 1 reads the measurement: 100 gives 3, and 2 x
    // 3 x 10 = 60. Source 2 reads the error: 10 gives 1.2, hence 24. The external 75 gives 2.5,
    // hence 50. A negative curve value counts as 0. Action 4 leaves the proportional 20 alone and
    // raises only the integral step, from 0.0083 to 2.5, which is 300 times and not 1000 times as
    // much.
    check(
        {
            {"_APID", {}, {{RESULT, 20}}},
            {"_APID", {{ACTION, 3}, {SOURCE, 1}}, {{RESULT, 60}}},
            {"_APID", {{ACTION, 3}, {SOURCE, 2}}, {{RESULT, 24}}},
            {"_APID", {{ACTION, 3}, {SOURCE, 4}, {EXTERNAL, 75}}, {{RESULT, 50}}},
            {"_APID", {{ACTION, 3}, {SOURCE, 9}, {CURVE + 1, -5}}, {{RESULT, 0}}},
            {"_APID", {{ACTION, 4}, {SOURCE, 9}, {CURVE + 1, 1000}, {TI, 2}}, {{RESULT, 22.5}}},
        },
        loop);
}

} // namespace enhanced

} // namespace
