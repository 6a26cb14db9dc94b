/*
 * Checks the arithmetic block: its equations, the blending of two transmitters, which terms count
 * by their status, and the return from Man. The fixture feeds values that give an easy result in
 * each equation and starts the block; a test then changes single inputs or parameters and compares
 * the outputs after further executions.
 */
#include "CoreTest.h"
#include "TestShell.h"
#include <blocks/names/Calculation.h>

namespace {

using namespace names;

/// PV 10 and the terms 8, 2 and 1, without limits.
class Arth : public CoreTest<kSarthBlock> {
protected:
    // The first term is 2 * (3 + 1) = 8, gain after bias. An infinite limit is none.
    Arth() {
        for (const ParameterName gain : {GAIN, GAIN_IN_2, GAIN_IN_3})
            set(gain, 1);
        for (const ParameterName limit : {COMP_HI_LIM, COMP_LO_LIM, OUT_HI_LIM, OUT_LO_LIM})
            set(limit, INFINITE);
        set(GAIN_IN_1, 2);
        set(BIAS_IN_1, 1);
        feed(IN, 10);
        feed(IN_1, 3);
        feed(IN_2, 2);
        feed(IN_3, 1);
        block.start();
    }
};

TEST_F(Arth, SolvesItsEquations) {
    // With PV 10 and the terms 8, 2 and 1 these are 10 * 8 / 2, 10 * sqrt(8 / (2 * 1)), 10 *
    // sqrt(8 * 2 * 1), 10 * (8 - 2), 10 * (8 / 2 + 1), 21 / 4, 10 + 8 + 2 + 1, 10 + 8^2 + 2^3 +
    // 1^4 and (10 - 8) / (10 - 2).
    for (std::uint8_t type = 1;
         const float result : {40., 20., 40., 60., 50., 5.25, 21., 83., .25}) {
        choose(ARITH_TYPE, type++);
        expectCourse(OUT, {result});
    }
    choose(ARITH_TYPE, 2);
    feed(IN_3, -1);
    // The root keeps the sign of what is under it: -4 gives -2. Limited to -1.5, with gain 2 and
    // bias 1, the result is 10 * -1.5 * 2 + 1 = -29.
    expectCourse(OUT, {-20});
    set(COMP_LO_LIM, -1.5f);
    set(GAIN, 2);
    set(BIAS, 1);
    expectCourse(OUT, {-29});
}

TEST_F(Arth, ADivisionByZeroEndsAtALimit) {
    set(OUT_HI_LIM, 100);
    set(OUT_LO_LIM, 5);
    set(GAIN, -1); // does not turn an infinity
    feed(IN_2, 0);
    expectCourse(OUT, {100});
    EXPECT_EQ(status(OUT), GOOD | HIGH_LIMITED);
    // The first term becomes 2 * (-1 + 1) = 0, and 0 / 0 ends at the low limit.
    feed(IN_1, -1);
    expectCourse(OUT, {5});
    EXPECT_EQ(status(OUT), GOOD | LOW_LIMITED);
    choose(ARITH_TYPE, 9);
    feed(IN_2, 10);
    expectCourse(OUT, {100});
}

TEST_F(Arth, BlendsTwoTransmitters) {
    set(RANGE_LO, 50);
    set(RANGE_HI, 100);
    // Between the range ends the high transmitter weighs (high - 50) / 50: 75 and 65 give 70,
    // while 70 and 60 give 0.4 * 70 + 0.6 * 60 = 64. The status is that of the one that weighs
    // more, at equal weights the high one's. One without a usable value leaves the other alone.
    const struct {
        FloatStatus high, low, pv;
    } cases[] = {
        {{0x80, 75.0f}, {0x84, 65.0f}, {0x80, 70.0f}},
        {{0x80, 70.0f}, {0x84, 60.0f}, {0x84, 64.0f}},
        {{0x80, 40.0f}, {0x84, 45.0f}, {0x84, 45.0f}},
        {{0x10, NAN}, {0x84, 90.0f}, {0x84, 90.0f}},
        {{0x80, 60.0f}, {0x40, NAN}, {0x80, 60.0f}},
        {{0x80, 100.0f}, {0x84, INFINITE}, {0x80, 100.0f}},
        {{0x80, -1.0f}, {BAD_OUT_OF_SERVICE, 9.0f}, {0x80, -1.0f}},
        {{0x40, 75.0f}, {BAD_NOT_CONNECTED, 9.0f}, {0x40, 75.0f}},
    };
    for (const auto& [high, low, pv] : cases) {
        feed(IN, high.value, high.status);
        feed(IN_LO, low.value, low.status);
        expectCourse(PV, {pv.value});
        EXPECT_EQ(status(PV), pv.status);
    }
    set(RANGE_HI, -INFINITE); // only the low range is measured
    expectCourse(PV, {9});
}

TEST_F(Arth, LacksItsLowRangeWhileThatTransmitterIsRepaired) {
    testShell::inputsLinked = true;
    feed(IN, -1);
    block.execute();
    EXPECT_EQ(status(OUT), BAD_OUT_OF_SERVICE);
}

TEST_F(Arth, CountsTermsByTheirStatusAndShowsTheWorst) {
    choose(ARITH_TYPE, 6);
    feed(IN_2, NAN, BAD_NOT_CONNECTED);
    // The term that is not connected also leaves the divisor: (10 + 8 + 1) / 3.
    expectCourse(OUT, {19 / 3.0f});
    EXPECT_EQ(status(OUT), GOOD);
    feed(IN_1, 3, UNCERTAIN | 4);
    feed(IN_3, 1, BAD_SENSOR_FAILURE);
    expectCourse(OUT, {10});
    EXPECT_EQ(status(OUT), BAD_SENSOR_FAILURE);
    options(INPUT_OPTS, 0x80);
    // The option lets the failed IN_3 count: (10 + 1) / 2. The next ones let the uncertain IN_1
    // count instead: (10 + 8) / 2.
    expectCourse(OUT, {5.5f});
    options(INPUT_OPTS, 0x04 | 0x20 | 0x40);
    expectCourse(OUT, {9});
    feed(IN_3, NAN);
    block.execute();
    EXPECT_EQ(status(OUT), BAD);
}

TEST_F(Arth, AnAverageIsThatOfTheOtherTransmittersWhileOneIsRepaired) {
    testShell::inputsLinked = true;
    choose(ARITH_TYPE, 6);
    feed(IN_1, 3, BAD_OUT_OF_SERVICE);
    expectCourse(OUT, {13 / 3.0f});
    EXPECT_EQ(status(OUT), GOOD);
}

TEST_F(Arth, ReturnsFromManWithinTheBalanceTime) {
    set(BAL_TIME, 4);
    block.start(MAN);
    setValue(OUT, 48);
    expectCourse(PRE_OUT, {40});
    EXPECT_EQ(status(OUT), GOOD | CONSTANT);
    block.mode().target = AUTO;
    // The difference of 8 goes in four equal steps of 2.
    expectCourse(OUT, {48, 46, 44, 42, 40, 40});
}

TEST_F(Arth, AnInfiniteResultLeavesTheOperatorsValueAlone) {
    block.start(MAN);
    setValue(OUT, 48);
    feed(IN_2, 0);
    expectCourse(OUT, {48});
    EXPECT_EQ(status(OUT), GOOD | CONSTANT);
    EXPECT_EQ(value(PRE_OUT), INFINITE);
    block.mode().target = AUTO;
    block.execute();
    // An infinite result reaches OUT in the first execution in Auto, without a balance from 48.
    EXPECT_EQ(value(OUT), INFINITE);
}

TEST_F(Arth, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 9 | 1 10 11 12 | 1 5 6 7 8 9 14 15 16 17 18 | "
                       "1 3 4 13 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33 34");
}

} // namespace
