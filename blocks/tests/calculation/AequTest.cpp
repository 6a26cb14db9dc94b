/*
 * Checks the equation block by value, status and block error. A helper takes the block out of
 * service, chooses the equation, places the inputs and starts the block, which computes at once.
 * The limits are written to the running block and hold for the computations after it.
 */
#include "TestBlocks.h"
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <gtest/gtest.h>

namespace {

using namespace names;

class Aequ : public testing::Test {
protected:
    // EQ_TYPE is refused in service, hence the start in OOS before the write. The answer refers to
    // OUT in the block itself, so the next call changes it.
    FloatStatus& compute(std::uint8_t equation, FloatStatus first, FloatStatus second = NO_VALUE) {
        block.start(OOS);
        EXPECT_EQ(block.write(EQ_TYPE, equation), WRITE_DONE);
        block.at<FloatStatus>(IN_1) = first;
        block.at<FloatStatus>(IN_2) = second;
        block.start();
        return block.at<FloatStatus>(OUT);
    }

    LoneBlock block{kAequBlock};
};

TEST_F(Aequ, ComputesLogarithmsAndTheExponential) {
    EXPECT_FLOAT_EQ(compute(0, {GOOD, 2.7182818f}).value, 1);
    EXPECT_FLOAT_EQ(compute(1, {GOOD, 1000.0f}).value, 3);
    EXPECT_FLOAT_EQ(compute(2, {UNCERTAIN, 2.0f}).value, 7.389056f);
    EXPECT_EQ(block.at<FloatStatus>(OUT).status, UNCERTAIN);
    EXPECT_EQ(block.errors(), 0);
    EXPECT_EQ(block.write(EQ_TYPE, std::uint8_t{0}), WRITE_WRONG_MODE);
}

TEST_F(Aequ, ComputesTheDewPoint) {
    EXPECT_NEAR(compute(3, {GOOD, 80.0f}, {GOOD, 60.0f}).value, 64.917, 1e-3);
    EXPECT_NEAR(block.at<FloatStatus>(OUT_1).value, 0.50736, 1e-5);
    // OUT_2 is the second input in percent of OUT_1: 60 % of 0.50736. OUT_1 needs the first input
    // alone and so stays GOOD when the second one fails.
    EXPECT_NEAR(block.at<FloatStatus>(OUT_2).value, 0.30441, 1e-5);
    EXPECT_EQ(compute(3, {GOOD, 70.0f}, {BAD_SENSOR_FAILURE, 50.0f}).status, BAD_SENSOR_FAILURE);
    EXPECT_EQ(block.at<FloatStatus>(OUT_1).status, GOOD);
    EXPECT_EQ(block.at<FloatStatus>(OUT_2).status, BAD_SENSOR_FAILURE);
}

TEST_F(Aequ, LimitsItsResultAndTellsOfOneThatIsNoNumber) {
    EXPECT_EQ(compute(0, {GOOD, 0.0f}).value, -INFINITE);
    EXPECT_EQ(block.errors(), ERR_CONFIGURATION);
    block.write(OUT_LO_LIM, befloat{-5.0f});
    block.write(OUT_HI_LIM, befloat{5.0f});
    // The logarithm of 0 is minus infinity. Without limits that is a configuration error; with
    // them it ends at -5, and the error goes.
    EXPECT_EQ(compute(0, {GOOD, 0.0f}).status, GOOD | LOW_LIMITED);
    EXPECT_EQ(block.errors(), 0);
    EXPECT_EQ(compute(2, {GOOD, 1000.0f}).value, 5);
    EXPECT_EQ(compute(255, {GOOD, 1.0f}).status, BAD_CONFIGURATION_ERROR);
}

} // namespace
