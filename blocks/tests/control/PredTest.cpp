/*
 * Drives the block through executions with fed inputs and checks what comes out of it: a pure
 * delay under selector 1, a prediction corrected by the process under selector 2. Each test starts
 * from a fixture with both inputs at 40 and a delay of 3, and changes only what it needs.
 */
#include "CoreTest.h"
#include <blocks/names/Control.h>

namespace {

using namespace names;

class Pred : public CoreTest<kPredBlock> {
protected:
    Pred() {
        feed(IN_1, 40);
        feed(IN_2, 40);
        setValue(DELAY_TIME, 3);
    }
    /// Lets IN_2 count the executions, and answers by how many OUT lags behind in the end.
    float lag(float delayTime) {
        setValue(DELAY_TIME, delayTime);
        // The last value fed is 1199, so a delay of 10 leaves OUT at 1189 and the answer is 10.
        for (float count = 0; count < 1200; ++count) {
            feed(IN_2, count);
            block.execute();
        }
        return value(IN_2) - value(OUT);
    }
};

TEST_F(Pred, DelaysByWholeSamplesWithinItsLine) {
    block.start();
    EXPECT_EQ(value(OUT), 40);
    choose(PRED_SELECTOR, 1);
    // A part of a sample rounds to the nearest, with the half going down: 2.5 gives 2 and 2.51
    // gives 3. The line ends at 999 samples, and a negative time or NAN means no delay.
    for (const auto& [delayTime, samples] :
         {std::pair(10.0f, 10), {2.5f, 2}, {2.51f, 3}, {5000.0f, 999}, {-7.0f, 0}, {NAN, 0}})
        EXPECT_EQ(lag(delayTime), samples) << delayTime;
}

TEST_F(Pred, SamplesNoFasterThanItRuns) {
    choose(PRED_SELECTOR, 1);
    setValue(DELAY_TIME, 0);
    set(SAMPLE_TIME, 3);
    block.mode().target = AUTO;
    for (float count = 1; const float held : {0, 0, 3, 3, 3, 6, 6}) { // the first in Man
        feed(IN_2, count++);
        expectCourse(OUT, {held});
    }
    set(SAMPLE_TIME, 0.5f);
    block.execute();
    EXPECT_EQ(number(SAMPLE_TIME), 1);
}

TEST_F(Pred, PredictsWithoutABumpAfterEveryStart) {
    choose(PRED_SELECTOR, 2);
    set(FILTER, 1);
    feed(IN_1, 42);
    block.start();
    // OUT is IN_2 plus what the process shows above the delayed model, here 40 + (42 - 40).
    expectCourse(OUT, {42, 42, 42, 42});
    feed(IN_2, 50); // the model answers at once, the process three samples later
    expectCourse(OUT, {52, 52, 52});
    feed(IN_1, 56);
    // The correction goes from 2 towards 56 - 50 = 6 and the filter halves the rest each time: 4,
    // then 5.
    expectCourse(OUT, {54, 55});

    feed(DELAY_TIME, 0);
    kPredBlock.init(block.block(), FBInitKind::PowerUp);
    EXPECT_EQ(value(DELAY_TIME), 3);
    expectCourse(OUT, {56, 56, 56, 56, 56});
}

TEST_F(Pred, NeedsOnlyTheInputsThatItUses) {
    feed(IN_1, 40, BAD_SENSOR_FAILURE);
    block.start();
    EXPECT_EQ(actual(), MAN);
    choose(PRED_SELECTOR, 1);
    block.execute();
    EXPECT_EQ(actual(), AUTO);
    feed(IN_2, NAN);
    block.execute();
    EXPECT_EQ(actual(), MAN);
    feed(IN_2, 41);
    expectCourse(OUT, {40, 40, 40, 41});
}

TEST_F(Pred, RemembersNothingThatAFailedInputShows) {
    const std::uint8_t DELAY = 1, PREDICTOR = 2, PREDICTOR_WITHOUT_STATUSES = 3;
    for (const auto& [selector, expected] :
         {std::pair(DELAY, 40.0f), {PREDICTOR, 40.0f}, {PREDICTOR_WITHOUT_STATUSES, 80.0f}}) {
        choose(PRED_SELECTOR, selector);
        block.start();
        block.execute(10);
        feed(IN_2, 0, BAD_SENSOR_FAILURE);
        block.execute(5);
        feed(IN_2, 40);
        // With selector 3 the zeros of the failure enter the line, so OUT is 40 + (40 - 0) = 80
        // until they have left it after three samples.
        expectCourse(OUT, {expected, expected, expected, 40});
    }
}

TEST_F(Pred, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 9 10 | 1 14 15 16 | 1 5 6 7 8 9 10 | 1 3 4 14 15 16");
}

} // namespace
