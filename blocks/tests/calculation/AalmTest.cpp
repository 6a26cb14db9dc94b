/*
 * Runs the alarm block with chosen inputs and compares the course of its alarm output, one digit
 * for an execution. The fixture enables the alarms and feeds 50; a test then sets limits or a
 * setpoint, starts the block and feeds further values. State such as a standing alarm carries over
 * from one course to the next within a test.
 */
#include "CoreTest.h"
#include "TestShell.h"
#include <blocks/names/Calculation.h>

namespace {

using namespace names;

/// All four alarms selected and enabled.
class Aalm : public CoreTest<kEaalmBlock> {
protected:
    Aalm() {
        choose(OUT_ALM_SUM, 15);
        accept(ALARM_SUM, 4, bits16{BLOCK_ALARM});
        feed(IN, 50);
    }
    /// OUT_ALM after each of the inputs.
    std::string alarmsAt(const Values& inputs) {
        std::string course;
        for (const float input : inputs) {
            feed(IN, input);
            block.execute();
            course += std::to_string(discrete(OUT_ALM));
        }
        return course;
    }
};

TEST_F(Aalm, RaisesAfterTheIgnoreTimeAndClearsBehindTheHysteresis) {
    set(HI_LIM, 80);
    set(LO_LO_LIM, 10);
    set(ALARM_HYS, 5);
    choose(HI_PRI, 3);
    block.start();
    // An alarm needs a second execution at its limit. It stays at 75.1 and clears at 80 - 5 = 75,
    // and the last 80 is a first one again.
    EXPECT_EQ(alarmsAt({80, 80, 75.1f, 75, 80}), "01100");
    EXPECT_EQ(block.at<FloatAlarm>(HI_ALM).state, CLEAR_NOT_REPORTED);
    EXPECT_EQ(block.at<FloatAlarm>(HI_ALM).unacknowledged, UNACKNOWLEDGED);

    set(IGNORE_TIME, 5);
    // The 50 starts the ignore time anew, so the three zeros before it do not count and the
    // seventh one after it raises the alarm.
    EXPECT_EQ(alarmsAt({0, 0, 0, 50, 0, 0, 0, 0, 0, 0, 0}), "00000000001");
    EXPECT_EQ(block.at<AlarmSummary>(ALARM_SUM).current, LO_LO_ALARM);
    block.start(MAN);
    choose(OUT_ALM_SUM, 6); // without LO_LO
    block.execute();
    EXPECT_EQ(discrete(PRE_OUT_ALM), 0);
}

TEST_F(Aalm, ItsLimitsFollowTheSetpointAndMakeRoomForItsSteps) {
    set(ALM_RATE_DN, 1);
    set(ALM_RATE_UP, 4);
    set(LO_LO_BIAS, INFINITE);
    set(LO_LO_LIM, 7);
    feed(PSP, 50);
    block.start();
    block.execute(50);
    // The step of 10 widens both sides by 10, of which this execution already takes back
    // ALM_RATE_DN 1 above and ALM_RATE_UP 4 below: 9 and 6 are left. The next one leaves 2 below,
    // and a rate of 0 leaves no widening above.
    feed(PSP, 60);
    block.execute();
    EXPECT_EQ(number(EXPAND_UP), 9);
    EXPECT_FLOAT_EQ(number(HI_HI_LIMX), 66 + 1 + 9);
    EXPECT_FLOAT_EQ(number(LO_LIMX), 54 - 6);
    EXPECT_EQ(number(LO_LO_LIMX), 7);
    set(ALM_RATE_DN, 0);
    block.execute();
    EXPECT_EQ(number(EXPAND_UP), 0);
    EXPECT_EQ(number(EXPAND_DN), 2);
    EXPECT_EQ(alarmsAt({60, 50, 50}), "001");

    // A setpoint lost in this way holds the alarm that stands: 60 lies within the limits around
    // 60, yet the alarm does not clear.
    feed(PSP, 60, BAD_NO_COMMUNICATION);
    EXPECT_EQ(alarmsAt({60, 60}), "11");
    EXPECT_EQ(status(OUT_ALM), BAD);
}

TEST_F(Aalm, ItsFixedLimitsStandInForASetpointThatIsOutOfServiceOrGone) {
    testShell::inputsLinked = true;
    set(HI_HI_LIM, 90);
    feed(PSP, 95);
    block.start();
    EXPECT_EQ(alarmsAt({99, 99}), "00");
    feed(PSP, 95, BAD_OUT_OF_SERVICE);
    // The setpoint 95 let 99 pass, the fixed limit 90 does not. The 0 clears the alarm, so that
    // the next course has to raise it anew.
    EXPECT_EQ(alarmsAt({99, 99, 0}), "010");
    feed(PSP, 95, BAD_NOT_CONNECTED);
    EXPECT_EQ(alarmsAt({99, 99}), "01");
}

TEST_F(Aalm, FiltersItsInputAndTellsOfItsFailure) {
    options(INVERT_OPTS, 1 << 5);
    set(PV_FTIME, 3);
    block.start();
    feed(IN, 90);
    // Each execution goes 1 / (3 + 1) of the way: 50 + 40 / 4 = 60, then 60 + 30 / 4 = 67.5. The
    // uncertain 0 that follows does not enter the filter.
    expectCourse(OUT, {60, 67.5f});
    EXPECT_EQ(discrete(OUT_ALM), 1);
    EXPECT_EQ(discrete(OUT_D), 0);
    feed(IN, 0, UNCERTAIN | 4);
    expectCourse(OUT, {67.5f});
    EXPECT_EQ(status(OUT), UNCERTAIN);
    EXPECT_EQ(discrete(OUT_D), 1);
}

TEST_F(Aalm, InManItWatchesTheOperatorsValue) {
    set(HI_LIM, 80);
    setValue(OUT, 90);
    block.start(MAN);
    EXPECT_EQ(discrete(PRE_OUT_ALM), 1);
    EXPECT_EQ(discrete(OUT_ALM), 0);
    EXPECT_EQ(status(OUT_ALM), GOOD | CONSTANT);
}

TEST_F(Aalm, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 14 21 22 26 27 31 36 39 42 45 50 | 1 9 10 15 16 17 18 19 20 | "
                       "1 5 6 7 8 13 14 21 22 26 27 31 36 39 42 45 50 | "
                       "1 3 4 11 12 23 24 25 28 32 33 34 35 37 38 40 41 43 44 51");
}

TEST(AlarmSummaryOutOfService, ShowsNotEvenTheBlockAlarmInSomeBlocks) {
    for (const BlockType* type : {&kSaalmBlock, &kEaalmBlock, &kSspgBlock, &kEspgBlock}) {
        LoneBlock block(*type);
        auto& summary = block.at<AlarmSummary>(ALARM_SUM);
        summary.disabled = 0;
        block.start();
        EXPECT_EQ(block.errors(), 0) << type->mnemonic;
        // Both alarms are set in all three fields, so a zero afterwards comes from the start out
        // of service.
        summary.current = summary.unreported = summary.unacknowledged = BLOCK_ALARM | HI_ALARM;
        block.start(OOS);
        EXPECT_EQ(summary.current | summary.unreported | summary.unacknowledged, 0)
            << type->mnemonic;
    }
}

} // namespace
