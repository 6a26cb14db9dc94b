/*
 * Checks a block that applies a second-order transfer function, (A s² + B s + C) / (D s² + E s +
 * F), to its input. startStep writes the six coefficients out of service, sets OUT to 0 and IN_1
 * to 1 and goes to Auto; expectCourse then compares one value of OUT per execution, the first at
 * time zero. The expected numbers are those of the continuous function, so they depend on the
 * elapsed time and not on how many executions it took. The later tests disturb this course with
 * failed inputs, other periods or an operator's value.
 */
#include "CoreTest.h"
#include "TestShell.h"
#include <blocks/names/Control.h>

namespace {

using namespace names;

class Tf : public CoreTest<kTfBlock> {
protected:
    /// Written as a host does, with executions in between. The next execution sees a unit step.
    void startStep(const Values& function, float period) {
        // Out of service, so that the half-written functions executed in between leave no trace in
        // OUT.
        block.start(OOS);
        setPeriod(period);
        for (std::size_t i = 0; const ParameterName name : {TF_A, TF_B, TF_C, TF_D, TF_E, TF_F}) {
            set(name, function[i++]);
            block.execute();
        }
        setValue(OUT, 0);
        feed(IN_1, 1);
        block.mode().target = AUTO;
        block.execute();
    }
};

TEST_F(Tf, MeetsTheStepResponseAtEveryExecution) {
    const struct {
        Values function;
        float period;
        Values response;
    } cases[] = {
        {{1, 2, 3, 1, 4, 0}, 0.5f, {1, 0.781f, 1.075f, 1.439f, 1.813f}},
        {{1, 2, 3, 1, 2, 5}, 0.5f, {1, 0.833f, 0.606f, 0.518f, 0.544f}},
        {{1, 2, 3, 1, 4, 4}, 0.5f, {1, 0.566f, 0.581f, 0.650f}},
        {{2, 4, 6, 2, 10, 8}, 0.5f, {1, 0.470f, 0.522f, 0.604f}},
        {{1, 2, 4, 1, 0, 0}, 0.5f, {1, 2.5f, 5, 8.5f}},
        {{0, 0, 1, 0, 1, 1}, 1, {0, 0.632f, 0.865f, 0.950f}},
        {{0, 4, 1, 0, 2, 0}, 1, {2, 2.5f, 3}},
        {{7, 0, 1, 0, 0, 0}, 1, {0, 1, 2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        startStep(c.function, c.period);
        expectCourse(OUT, c.response, 6e-4f);
    }
    // The last row has a denominator of zeros. The block itself sets TF_E to 1 and drops TF_A,
    // which leaves 1/s and its ramp 0, 1, 2.
    EXPECT_EQ(number(TF_A), 0);
    EXPECT_EQ(number(TF_E), 1);
}

// 3600 s² + 120 s + 1 is a double pole at 60 s; the neighbouring dampings split it into two real
// poles or a complex pair. Rounding must not spoil these close cases.
TEST_F(Tf, SlowPolesSettleWhereTheyShouldAtAShortPeriod) {
    for (const float damping : {120.0f, 120.00001f, 119.99999f}) {
        startStep({0, 0, 1, 3600, damping, 1}, 0.02f);
        // The first execution is time zero, so 3001 make 3000 * 0.02 = 60 s, one time constant.
        block.execute(3001);
        EXPECT_NEAR(value(OUT), 1 - 2 * std::exp(-1), 1e-4);
        block.execute(50000);
        EXPECT_NEAR(value(OUT), 1, 1e-4);
    }
}

// One second gives 0.632; with half a second more it is 1 - exp(-1.5) = 0.777.
TEST_F(Tf, KeepsItsTimeConstantWhenOnlyThePeriodChanges) {
    startStep({0, 0, 1, 0, 1, 1}, 1);
    expectCourse(OUT, {0, 0.632f}, 1e-3f);
    setPeriod(0.5f);
    expectCourse(OUT, {0.777f, 0.865f}, 1e-3f);
}

// The function alone would be at 10 at once. The balance takes the difference of 40 away in four
// steps of 10.
TEST_F(Tf, LeavesTheOperatorsValueWithinTheBalanceTime) {
    set(TF_BAL_TIME, 4);
    startStep({0, 10, 1e7f, 0, 1, 1e6f}, 1); // a gain of 10
    setValue(OUT, 50);
    expectCourse(OUT, {40, 30, 20, 10, 10});
}

// Time stands still while IN_1 or a coefficient is NAN: OUT is held and then goes on with 0.865,
// the value for 2 s.
TEST_F(Tf, WaitsOutWhatIsNoNumber) {
    startStep({0, 0, 1, 0, 1, 1}, 1);
    expectCourse(OUT, {0, 0.632f}, 1e-3f);
    feed(IN_1, NAN);
    expectCourse(OUT, {0.632f}, 1e-3f);
    EXPECT_EQ(status(OUT), BAD);
    feed(IN_1, 1, UNCERTAIN);
    expectCourse(OUT, {0.865f}, 1e-3f);
    EXPECT_EQ(status(OUT), UNCERTAIN);
    set(TF_C, NAN);
    expectCourse(OUT, {0.865f}, 1e-3f);
    EXPECT_EQ(status(OUT), BAD);
    set(TF_C, 1);
    expectCourse(OUT, {0.950f}, 1e-3f);
}

// A linked input that fails is replaced by its last good value, 1, so -25 never shows and the
// course runs on to 1 - exp(-4) = 0.982.
TEST_F(Tf, GoesOnWithTheLastMeasurementWhileTheInputFails) {
    testShell::inputsLinked = true;
    startStep({0, 0, 1, 0, 1, 1}, 1);
    expectCourse(OUT, {0, 0.632f}, 1e-3f);
    feed(IN_1, -25, BAD_SENSOR_FAILURE);
    expectCourse(OUT, {0.865f, 0.950f}, 1e-3f);
    EXPECT_EQ(status(OUT), BAD_SENSOR_FAILURE);
    feed(IN_1, 1);
    expectCourse(OUT, {0.982f}, 1e-3f);
    EXPECT_EQ(status(OUT), GOOD);
}

// Without a link the value is used whatever its status. The new input shows an execution later: 2
// - (2 - 0.865) * exp(-1) = 1.582.
TEST_F(Tf, FollowsAnInputThatIsWrittenWithoutAStatus) {
    startStep({0, 0, 1, 0, 1, 1}, 1);
    feed(IN_1, 1, BAD_OUT_OF_SERVICE);
    expectCourse(OUT, {0, 0.632f}, 1e-3f);
    feed(IN_1, 2, BAD_OUT_OF_SERVICE);
    expectCourse(OUT, {0.865f, 1.582f}, 1e-3f);
    EXPECT_EQ(status(OUT), BAD_OUT_OF_SERVICE);
}

// OUT stays at 3 until the input works, and then the function must start as if it had settled at
// that value.
TEST_F(Tf, KeepsTheOperatorsValueUntilTheInputWorks) {
    testShell::inputsLinked = true;
    startStep({0, 0, 1, 0, 1, 1}, 1);
    for (const FloatStatus failed : {FloatStatus{BAD_SENSOR_FAILURE, 1000.0f}, {GOOD, NAN}})
        for (const std::uint8_t before : {MAN, OOS}) {
            block.start(before);
            setValue(OUT, 3);
            feed(IN_1, failed.value, failed.status);
            block.start();
            expectCourse(OUT, {3, 3});
            EXPECT_LT(status(OUT), UNCERTAIN);
            feed(IN_1, 3);
            expectCourse(OUT, {3, 3});
            EXPECT_EQ(status(OUT), GOOD);
        }
    set(TF_BAL_TIME, 4);
    block.start(MAN);
    setValue(OUT, 50);
    feed(IN_1, NAN);
    block.start();
    feed(IN_1, 10);
    set(TF_E, 1e-3f); // OUT would be there at once
    expectCourse(OUT, {40, 30, 20, 10});
}

TEST_F(Tf, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 18 | 1 9 10 11 12 13 14 16 | 1 5 6 7 8 18 | "
                       "1 3 4 9 10 11 12 13 14 16");
}

} // namespace
