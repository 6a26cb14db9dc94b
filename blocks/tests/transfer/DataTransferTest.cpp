/*
 * Runs two transfer blocks on their own, through LoneBlock, to check which source ends up in an
 * output: the input, a constant or a value written by hand.
 */
#include "TestBlocks.h"
#include <blocks/Types.h>
#include <blocks/names/Transfer.h>

#include <gtest/gtest.h>

namespace {

using namespace names;

TEST(Adt, PassesInputsOnOrConstantsInTheirPlace) {
    LoneBlock block(kAdtBlock);
    // Bit 15 selects the constant for the 16th output; OUT_2, whose bit is clear, takes over its
    // input, bad status included.
    block.write(MO_CT_OPTS, bits16{1 << 15});
    block.write(CT_VAL_16, befloat{5.0f});
    block.write(IN_2, FloatStatus{BAD_SENSOR_FAILURE, 7.0f});
    block.execute(2); // a new one starts by itself
    EXPECT_EQ(block.at<FloatStatus>(OUT_2).status, BAD_SENSOR_FAILURE);
    EXPECT_EQ(block.at<FloatStatus>(OUT_2).value, 7);
    EXPECT_EQ(block.at<FloatStatus>(OUT_16).status, GOOD);
    EXPECT_EQ(block.at<FloatStatus>(OUT_16).value, 5);
    EXPECT_EQ(block.write(IN_1, 3, std::uint8_t{1}), WRITE_BAD_INDEX);
}

TEST(Ddt, TakesOutputsByHandInManOnly) {
    LoneBlock block(kDdtBlock);
    block.write(IN_D16, DiscreteStatus{GOOD, 9});
    block.start();
    EXPECT_EQ(block.at<DiscreteStatus>(OUT_D16).value, 9);
    EXPECT_EQ(block.write(OUT_D16, DiscreteStatus{GOOD, 1}), WRITE_WRONG_MODE);
    EXPECT_EQ(block.write(IN_D1, 3, std::uint8_t{1}), WRITE_DONE);
    block.start(MAN);
    EXPECT_EQ(block.write(OUT_D16, DiscreteStatus{GOOD, 1}), WRITE_DONE);
    // IN_D16 still holds 9, yet the value written in Man survives the execution, marked as
    // constant.
    block.execute();
    EXPECT_EQ(block.at<DiscreteStatus>(OUT_D16).status, GOOD | CONSTANT);
    EXPECT_EQ(block.at<DiscreteStatus>(OUT_D16).value, 1);
}

} // namespace
