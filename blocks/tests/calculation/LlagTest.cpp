/*
 * Checks the lead-lag block's output execution by execution, at one second each. settle starts it
 * with input and output equal, so that a later change acts alone. returnWithoutInput brings it
 * back from Man with a failed input, where the output has to stay until a usable input arrives.
 */
#include "CoreTest.h"
#include <blocks/names/Calculation.h>

namespace {

using namespace names;

class Llag : public CoreTest<kSllagBlock> {
protected:
    void settle(float lead, float lag, float at) {
        set(LEAD_TIME, lead);
        set(LAG_TIME, lag);
        feed(IN, at);
        setValue(OUT, at);
        block.start();
    }
    /// An operator puts the value out, and returns the block while its input fails.
    void returnWithoutInput(float output) {
        block.start(MAN);
        setValue(OUT, output);
        feed(IN, 99, BAD_SENSOR_FAILURE);
        block.mode().target = AUTO;
        expectCourse(OUT, {output, output});
    }
};

TEST_F(Llag, LeadsAndLags) {
    settle(1.5f, 3, 20);
    // OUT is (lag * last OUT + (lead + 1) * IN - lead * last IN) / (lag + 1), here (3 * 20 + 2.5 *
    // 30 - 1.5 * 20) / 4 = 26.25.
    feed(IN, 30);
    expectCourse(OUT, {26.25f, 27.1875f, 27.890625f});
    signal(FOLLOW, 1);
    expectCourse(OUT, {30});
    signal(FOLLOW, 2);
    set(LAG_TIME, 0);
    set(LEAD_TIME, 2);
    feed(IN, 31);
    expectCourse(OUT, {33, 31});
}

TEST_F(Llag, EntersAutoFromThePresentInput) {
    settle(10, 5, 50);
    EXPECT_EQ(value(OUT), 50);
    block.start(MAN);
    // The input jumps while the block is in Man, so the lead of 10 must not act on it.
    feed(IN, 80);
    setValue(OUT, 80);
    block.mode().target = AUTO;
    expectCourse(OUT, {80});
}

TEST_F(Llag, GoesOnWithTheLastUsableInput) {
    settle(0, 5, 0);
    feed(IN, 6);
    expectCourse(OUT, {1});
    feed(IN, 99, BAD_SENSOR_FAILURE);
    expectCourse(OUT, {1.83333f});
    EXPECT_EQ(value(IN), 6);
    EXPECT_EQ(status(OUT), GOOD);
    feed(IN, NAN);
    expectCourse(OUT, {2.52778f});

    returnWithoutInput(50);
    feed(IN, 56);
    expectCourse(OUT, {50, 51});
}

TEST_F(Llag, PassesOverTheFirstInputThatComesLateAfterMan) {
    const auto returnBehindAnOldValue = [this] {
        returnWithoutInput(20);
        feed(IN, 10);
        expectCourse(OUT, {20});
        // Had 10 been kept as the last usable input, OUT would now fall by 10 / 6.
        feed(IN, NAN);
        expectCourse(OUT, {20});
        feed(IN, 80);
    };
    settle(10, 5, 80);
    returnBehindAnOldValue();
    // 80 also serves as the last input, so the lead adds nothing: 20 + 60 / 6 = 30.
    expectCourse(OUT, {30, 38.33333f});
    set(LAG_TIME, 0);
    set(BAL_TIME, 5);
    returnBehindAnOldValue();
    expectCourse(OUT, {32, 44, 56, 68, 80, 80});
}

TEST_F(Llag, BalancesOnlyWithoutALag) {
    set(BAL_TIME, 5);
    feed(IN, 40);
    setValue(OUT, 50);
    block.start();
    // The difference of 10 goes in BAL_TIME, 2 an execution. With a lag of 1, half of what is left
    // goes each time instead.
    EXPECT_EQ(value(OUT), 48);
    expectCourse(OUT, {46, 44, 42, 40, 40});
    block.start(MAN);
    set(LAG_TIME, 1);
    setValue(OUT, 50);
    block.mode().target = AUTO;
    expectCourse(OUT, {45, 42.5f});
}

TEST_F(Llag, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 11 12 | 1 8 9 | 1 5 6 7 11 12 | 1 3 4 10 13 14 15 16");
}

} // namespace
