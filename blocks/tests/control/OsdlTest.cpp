/*
 * Checks a block that turns one setpoint into two outputs, OUT = GAIN * SP and OUT_1 = GAIN_1 *
 * SP, or passes it to the one that OP_SELECT names. The fixture feeds the inputs, a test changes
 * some of them, and expectOutputs() executes once before it compares values and statuses. The
 * order of the calls matters, since balances and the setpoint carry over from one execution to the
 * next. With the values of the fixture the outputs are 50 and 100.
 */
#include "CoreTest.h"
#include <blocks/ModeCalc.h>
#include <blocks/names/Control.h>

namespace {

using namespace names;

/// Both measurements at 50, so both bands from 45 to 55.
class Osdl : public CoreTest<kOsdlBlock> {
protected:
    Osdl() {
        set(GAIN, 1);
        set(GAIN_1, 2);
        feed(IN, 50);
        feed(IN_1, 50);
        feed(CAS_IN, 50);
        feed(BKCAL_IN, 0, GOOD_CASCADE);
        feed(BKCAL_IN_1, 0, GOOD_CASCADE);
        signal(OP_SELECT, 0);
        setValue(SP, 50);
    }
    void expectOutputs(FloatStatus first, FloatStatus second) {
        block.execute();
        EXPECT_FLOAT_EQ(value(OUT), first.value);
        EXPECT_EQ(status(OUT), first.status);
        EXPECT_FLOAT_EQ(value(OUT_1), second.value);
        EXPECT_EQ(status(OUT_1), second.status);
    }
};

TEST_F(Osdl, LimitsEachOutputByTheOtherMeasurement) {
    options(OSDL_OPTS, 1 << 15);
    block.start();
    setValue(SP, 100);
    feed(IN, 200);
    set(LO_BIAS, 10);
    // OUT is held below 1.1 * IN_1 = 55. OUT_1 is held above the bound from IN, 0.9 * 200 -
    // LO_BIAS 10 = 170, which GAIN_1 turns into 340.
    expectOutputs({GOOD_CASCADE | HIGH_LIMITED, 55.0f}, {GOOD_CASCADE | LOW_LIMITED, 340.0f});
    EXPECT_EQ(value(BKCAL_OUT), 340);
    set(LO_GAIN_1, 3); // the upper bound wins
    expectCourse(OUT, {55});
}

TEST_F(Osdl, BalancesEachPathIn) {
    set(BAL_TIME, 2);
    block.start();
    feed(BKCAL_IN, 30, INITIALIZATION_REQUEST);
    expectOutputs({INITIALIZATION_ACKNOWLEDGE, 30.0f}, {GOOD_CASCADE, 100.0f});
    feed(BKCAL_IN, 30, GOOD_CASCADE);
    feed(BKCAL_IN_1, 60, NOT_INVITED);
    // The gap of 20 between 30 and 50 closes within BAL_TIME, so by 10 a second. OUT_1 meanwhile
    // follows the 60 of a block that does not invite it, and later closes its gap of 40 in two
    // steps of 20.
    expectOutputs({GOOD_CASCADE, 40.0f}, {GOOD_CASCADE, 60.0f});
    feed(BKCAL_IN_1, 60, INITIALIZATION_REQUEST);
    expectOutputs({GOOD_CASCADE, 50.0f}, {INITIALIZATION_ACKNOWLEDGE, 60.0f});
    feed(BKCAL_IN_1, 60, GOOD_CASCADE);
    expectCourse(OUT_1, {80, 100, 100});
}

TEST_F(Osdl, APathThatIsGivenBackGoesOnFromItsValue) {
    set(BAL_TIME, 60);
    block.start();
    // Leaves both paths with a long balance that has barely begun; what is left of it must not
    // show up later.
    for (const ParameterName answer : {BKCAL_IN, BKCAL_IN_1}) {
        feed(answer, 20, INITIALIZATION_REQUEST);
        block.execute();
        feed(answer, 20, GOOD_CASCADE);
        block.execute();
    }
    feed(BKCAL_IN, 20, NOT_INVITED);
    feed(BKCAL_IN_1, 20, NOT_INVITED);
    block.execute(45);
    // With OUT not in use the setpoint can move to 96 / 2 = 48, so OUT_1 has no gap to close and
    // stays.
    feed(BKCAL_IN_1, 96, INITIALIZATION_REQUEST);
    block.execute();
    feed(BKCAL_IN_1, 96, GOOD_CASCADE);
    expectCourse(OUT_1, {96, 96, 96});

    set(BAL_TIME, 5); // a value that no setpoint within the band gives
    // 40 / 2 = 20 lies below the band, so the setpoint stops at 45 and OUT_1 has to get from 40 to
    // 90, in five steps of 10.
    feed(BKCAL_IN_1, 40, INITIALIZATION_REQUEST);
    block.execute();
    feed(BKCAL_IN_1, 40, GOOD_CASCADE);
    expectCourse(OUT_1, {50, 60, 70, 80, 90, 90});

    // OUT is in use again, so the setpoint stays at 45 instead of going to 110 / 2 = 55. The pass
    // through OOS drops the balance, and OUT_1 is at 90 at once.
    feed(BKCAL_IN_1, 110, INITIALIZATION_REQUEST);
    feed(BKCAL_IN, 48, GOOD_CASCADE);
    block.execute();
    feed(BKCAL_IN_1, 110, GOOD_CASCADE);
    block.start(OOS);
    block.start();
    expectCourse(OUT_1, {90});
}

TEST_F(Osdl, FindsItsSetpointFromThePathThatAsks) {
    feed(BKCAL_IN, 7, NOT_INVITED);
    feed(BKCAL_IN_1, 96, INITIALIZATION_REQUEST);
    block.start();
    EXPECT_EQ(actual(), IMAN);
    expectOutputs({GOOD_CASCADE, 7.0f}, {INITIALIZATION_ACKNOWLEDGE, 96.0f});
    EXPECT_EQ(value(BKCAL_OUT), 48);
    // When both paths ask, the first one decides: 7 / GAIN 1 is below the band, so the setpoint
    // goes from 48 to 45.
    feed(BKCAL_IN, 7, INITIALIZATION_REQUEST);
    expectCourse(SP, {45});
}

TEST_F(Osdl, LeavesTheCascadeWithoutAMeasurement) {
    options(OSDL_OPTS, 1 << 11);
    block.start(AUTO | CAS);
    EXPECT_EQ(actual(), CAS);
    feed(IN, 50, BAD_SENSOR_FAILURE);
    expectOutputs({GOOD_CASCADE, 50.0f}, {GOOD_CASCADE, 100.0f});
    EXPECT_EQ(actual(), AUTO);
    EXPECT_EQ(status(BKCAL_OUT), NOT_INVITED);
    // No number counts as no measurement even with a good status. With both measurements gone the
    // outputs keep their values and ask for the fault state.
    feed(IN_1, NAN);
    expectOutputs({INITIATE_FAULT_STATE, 50.0f}, {INITIATE_FAULT_STATE, 100.0f});
}

TEST_F(Osdl, SelectsOneOutput) {
    choose(OUT_TYPE, 1);
    set(NOT_SEL_VAL, 3);
    set(NOT_SEL_VAL_1, 4);
    block.start();
    expectOutputs({GOOD_CASCADE, 50.0f}, {UNCERTAIN, 4.0f});
    signal(OP_SELECT, 1);
    // A selected output carries the setpoint without its gain, 50 and not 100. For the same reason
    // the 20 that comes back below becomes the setpoint undivided.
    expectOutputs({UNCERTAIN, 3.0f}, {GOOD_CASCADE, 50.0f});
    feed(BKCAL_IN_1, 20, INITIALIZATION_REQUEST);
    expectOutputs({UNCERTAIN, 0.0f}, {INITIALIZATION_ACKNOWLEDGE, 20.0f});
    EXPECT_EQ(value(SP), 20);
}

TEST_F(Osdl, ASelectorPassesABadCascadeOnWithoutItsValue) {
    choose(OUT_TYPE, 1);
    options(OSDL_OPTS, 1 << 12);
    block.start(AUTO | CAS);
    signal(OP_SELECT, 1);
    feed(CAS_IN, 60, BAD_SENSOR_FAILURE);
    expectOutputs({UNCERTAIN, 50.0f}, {BAD_SENSOR_FAILURE, 50.0f});
    EXPECT_EQ(actual(), CAS);
    // The options add up from here: first both outputs ask for the fault state, then with bit 13
    // the selected one alone. Leaving the cascade ends it, as CAS_IN no longer counts.
    block.at<bits16>(OSDL_OPTS) |= IFS_IF_BAD_CAS_IN;
    expectOutputs({INITIATE_FAULT_STATE, 50.0f}, {INITIATE_FAULT_STATE, 50.0f});
    block.at<bits16>(OSDL_OPTS) |= 1 << 13;
    expectOutputs({UNCERTAIN, 50.0f}, {INITIATE_FAULT_STATE, 50.0f});
    block.mode().target = AUTO;
    expectOutputs({UNCERTAIN, 50.0f}, {GOOD_CASCADE, 50.0f});
}

TEST_F(Osdl, ChecksItsConfigurationAndHasItsViews) {
    EXPECT_EQ(block.write(OSDL_OPTS, bits16{0xC000}), WRITE_BAD_INDEX);
    choose(OUT_TYPE, 0);
    block.start();
    EXPECT_EQ(block.errors(), ERR_CONFIGURATION | ERR_OUT_OF_SERVICE);
    // The numbers of the parameters in the four views, in their order; moving a parameter to
    // another view changes this string.
    EXPECT_EQ(views(), "1 5 6 7 8 9 10 11 12 13 27 28 29 | 1 14 17 18 19 20 21 22 23 24 25 26 | "
                       "1 5 6 7 8 9 10 11 12 13 27 28 29 | 1 3 4 15 16 30 31 32");
}

} // namespace
