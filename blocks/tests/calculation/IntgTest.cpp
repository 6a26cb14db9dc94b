/*
 * Runs the totalizing block through short scenarios and checks its total, trips, saved totals and
 * reset count. A test sets the parameters, then calls begin, which enters Auto and spends the
 * first execution. expectCourse and trips execute the block once more for each value they check,
 * so an expectation rests on all executions before it. Unless setPeriod changes it, an execution
 * stands for one second.
 */
#include "CoreTest.h"
#include <blocks/names/Calculation.h>

namespace {

using namespace names;

constexpr std::uint16_t COUNTER_1 = 1, FORWARD = 4, USE_UNCERTAIN = 0x10, CARRY = 0x40,
                        ADD_ZERO = 0x80, CONFIRM = 0x100;

class Intg : public CoreTest<kSintgBlock> {
protected:
    /// The next execution is the first in Auto.
    void begin(std::uint8_t type, float rate) {
        choose(INTEG_TYPE, type);
        feed(IN_1, rate);
        block.mode().target = AUTO;
        // This execution adds nothing: at a rate of 2, it is the next one that brings OUT to 2.
        block.execute();
    }
    /// OUT_TRIP after each of so many executions.
    std::string trips(int executions) {
        std::string course;
        while (executions-- > 0) {
            block.execute();
            course += std::to_string(discrete(OUT_TRIP));
        }
        return course;
    }
};

TEST_F(Intg, TotalsTwoRatesInTheirUnitsAndDirections) {
    choose(TIME_UNIT1, 2);
    choose(TIME_UNIT2, 3);
    set(UNIT_CONV, 10);
    // 60 in a unit of 60 s adds 1 an execution, and 1800 * 10 in 3600 s adds 5, hence 2 + 1 + 5 =
    // 8. Reversed, the second flow gives 8 + 1 - 5 = 4. FORWARD drops the net step of -4.
    begin(6, 60);
    expectCourse(OUT, {1, 2});
    feed(IN_2, 1800);
    expectCourse(OUT, {8});
    signal(REV_FLOW2, 1);
    expectCourse(OUT, {4});
    signal(REV_FLOW2, 1, BAD_DEVICE_FAILURE);
    expectCourse(OUT, {0});
    options(INTEG_OPTS, FORWARD);
    expectCourse(OUT, {0});
}

TEST_F(Intg, CountsPulsesFromTheFirstReadingOnAndOverTheRollOver) {
    options(INTEG_OPTS, COUNTER_1);
    set(PULSE_VAL1, 0.5f);
    block.start();
    // The first reading is only a reference. The count rolls over at 1000000, so 999990 to 10 is
    // 20 pulses of 0.5.
    feed(IN_1, 999990);
    expectCourse(OUT, {0});
    feed(IN_1, 10);
    expectCourse(OUT, {10, 10});

    block.start(OOS); // what was counted meanwhile is added
    feed(IN_1, 14);
    block.start();
    EXPECT_EQ(value(OUT), 12);
    block.start(MAN); // and this is not
    feed(IN_1, 100);
    block.start();
    EXPECT_EQ(value(OUT), 12);
    // A step of 500000, half the range, is taken as backward.
    feed(IN_1, 500100);
    expectCourse(OUT, {12 - 250000});
}

TEST_F(Intg, AddsNothingThatAFailedInputShowsWhereItBegins) {
    set(PULSE_VAL1, 1);
    begin(6, 2);
    block.execute();
    const auto beginFailed = [this] {
        block.start(MAN);
        setValue(OUT, 0);
        feed(IN_1, 9000, BAD_SENSOR_FAILURE);
        block.mode().target = AUTO;
    };
    // The last usable rate, 2, goes on in place of 9000. An input out of service adds 0 instead,
    // yet leaves that 2 for the next sensor failure.
    beginFailed();
    expectCourse(OUT, {2, 4});
    beginFailed();
    feed(IN_1, NAN, BAD_OUT_OF_SERVICE);
    expectCourse(OUT, {0});
    feed(IN_1, 0, BAD_SENSOR_FAILURE);
    expectCourse(OUT, {2});
    options(INTEG_OPTS, COUNTER_1);
    beginFailed();
    expectCourse(OUT, {0, 0});
    feed(IN_1, 500);
    expectCourse(OUT, {0});
    feed(IN_1, 503);
    expectCourse(OUT, {3});
}

TEST_F(Intg, LosesNothingThatIsSmallBesideTheTotal) {
    setValue(OUT, 1e8f);
    begin(6, 0.25f);
    // Near 1e8 neighbouring floats are 8 apart, so 0.25 added to OUT alone would vanish; 3200 *
    // 0.25 = 800 must show.
    block.execute(3200);
    EXPECT_NEAR(value(OUT), 1e8 + 800, 8);
    EXPECT_EQ(number(N_RESET), 1); // the write
}

TEST_F(Intg, CarriesOverAtItsSetpointAndHoldsTheTrip) {
    set(TOTAL_SP, 100);
    set(PRE_TRIP, 5);
    options(INTEG_OPTS, CARRY);
    begin(1, 51.5f);
    EXPECT_EQ(trips(2), "01");
    EXPECT_EQ((Values{value(OUT), number(STOTAL), number(SSP), number(N_RESET)}),
              (Values{3, 103, 100, 1}));
    feed(IN_1, 0);
    EXPECT_EQ(trips(5), "11110");

    choose(INTEG_TYPE, 3);
    block.execute();
    EXPECT_EQ(discrete(OUT_PTRIP), 1);
    // 3 - 10 = -7 passes zero and is carried over from the setpoint: 100 - 7 = 93. The reset count
    // goes from 999999 to 1.
    feed(IN_1, -10);
    block.at<befloat>(N_RESET) = 999999.0f;
    expectCourse(OUT, {93, 83});
    EXPECT_EQ(number(N_RESET), 1);
}

TEST_F(Intg, EveryPeriodHoldsAllItsFlow) {
    set(CLOCK_PER, 10);
    setPeriod(0.02f);
    begin(5, 1);
    choose(OP_CMD_INT, 1);
    // A period is 10 / 0.02 = 500 executions. begin took one, so 499 end the first period and 500
    // the second; the demand adds no reset.
    block.execute(499 + 500);
    EXPECT_EQ(number(N_RESET), 2);
    EXPECT_NEAR(number(STOTAL), 10, 1e-4);
    EXPECT_EQ(value(OUT), 0);
}

TEST_F(Intg, TheFirstPeriodAfterManIsAsLongAsTheOthers) {
    set(CLOCK_PER, 3);
    choose(INTEG_TYPE, 5);
    feed(IN_1, 1);
    block.start(MAN);
    block.mode().target = AUTO;
    expectCourse(OUT, {1, 2, 0});
    EXPECT_EQ(number(STOTAL), 3);
}

TEST_F(Intg, ADemandWaitsForTheHoldTime) {
    set(TOTAL_SP, 2);
    begin(2, 1);
    choose(OP_CMD_INT, 1); // with nothing to reset
    expectCourse(OUT, {0, 1});
    choose(OP_CMD_INT, 1);
    EXPECT_EQ(trips(2), "10");
    EXPECT_EQ(number(STOTAL), 2);
    signal(RESET_IN, 1);
    expectCourse(OUT, {0, 0});
    EXPECT_EQ(number(N_RESET), 1);

    signal(RESET_IN, 0);
    choose(INTEG_TYPE, 4);
    block.execute(5);
    choose(OP_CMD_INT, 1);
    expectCourse(OUT, {2});
}

TEST_F(Intg, ADemandWaitsForItsConfirmation) {
    options(INTEG_OPTS, CONFIRM);
    begin(6, 1);
    choose(OP_CMD_INT, 1);
    signal(RESET_CONFIRM, 1, BAD_OUT_OF_SERVICE);
    block.execute(9);
    EXPECT_EQ(value(OUT), 9);
    // Out of service, the 1 confirms nothing; not connected, it does, and the reset takes it back
    // to 0.
    signal(RESET_CONFIRM, 1, BAD_NOT_CONNECTED);
    expectCourse(OUT, {0, 1});
    EXPECT_EQ(discrete(RESET_CONFIRM), 0);
}

TEST_F(Intg, RejectedFlowLowersTheQuality) {
    set(GOOD_LIM, 90);
    set(UNCERT_LIM, 50);
    begin(6, 2);
    block.execute();
    feed(IN_1, 99, UNCERTAIN);
    // The last good rate, 2, is added but counts as rejected: 2 of 4 is 50 percent. After NAN it
    // is 2 of 6, below UNCERT_LIM.
    expectCourse(OUT, {4});
    EXPECT_EQ(number(PCT_INCL), 50);
    EXPECT_EQ(status(OUT), UNCERTAIN);
    feed(IN_1, NAN);
    expectCourse(OUT, {6});
    EXPECT_EQ(status(OUT), BAD);
    options(INTEG_OPTS, ADD_ZERO | USE_UNCERTAIN);
    expectCourse(OUT, {6});
    feed(IN_1, 94, UNCERTAIN);
    expectCourse(OUT, {100});
    EXPECT_EQ(number(RTOTAL), 4);
    EXPECT_EQ(status(OUT), GOOD);
}

TEST_F(Intg, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 12 13 14 15 21 22 23 25 32 33 36 38 | 1 9 10 16 17 | "
                       "1 5 6 7 8 12 13 14 15 21 22 23 24 25 26 27 32 33 36 38 | "
                       "1 3 4 11 18 19 20 28 29 30 31 34 35 37");
}

} // namespace
