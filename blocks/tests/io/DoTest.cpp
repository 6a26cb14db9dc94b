/*
 * Drives a discrete output block against one simulated point and compares what reaches the point
 * with what the block shows. The fixture plugs the point and assigns its channel; each test then
 * sets options, runs the block or restarts it, and looks at both sides.
 */
#include "TestBlocks.h"
#include "TestRack.h"
#include <blocks/Types.h>

#include <gtest/gtest.h>

namespace {

using namespace names;
using testRack::item;

class Do : public testing::Test {
protected:
    // Members are initialised before this body, so the point is plugged by the time the channel is
    // written.
    Do() { EXPECT_EQ(block.write(CHANNEL, be16{3102}), WRITE_DONE); }
    int output() { return point.discrete.value; }

    testRack::Point& point = testRack::plug(3102, IO_16DO);
    LoneBlock block{kDoBlock};
};

TEST_F(Do, WritesItsSetpointAndReadsItBack) {
    block.start(AUTO);
    EXPECT_EQ(block.write(SP_D, 2, std::uint8_t{1}), WRITE_DONE);
    block.execute();
    EXPECT_EQ(output(), 1);
    block.at<bits16>(IO_OPTS) = 1; // inverted
    block.execute();
    EXPECT_EQ(output(), 0);
    block.execute();
    // The readback is the point's raw 0, and PV_D inverts it back to the sense of the setpoint.
    EXPECT_EQ(block.at<DiscreteStatus>(PV_D).value, 1);
    EXPECT_EQ(block.at<DiscreteStatus>(READBACK_D).value, 0);

    // WrDo and RdDi both return this result, hence one error for the output and one for the input.
    point.result = HC_FAULTY;
    block.execute();
    EXPECT_EQ(block.errors(), ERR_OUTPUT_FAILURE | ERR_INPUT_FAILURE);
    block.execute();
    EXPECT_EQ(block.at<DiscreteStatus>(PV_D).status, BAD_DEVICE_FAILURE);
}

TEST_F(Do, TakesItsFaultStateValueFromTheCascade) {
    auto& casIn = block.at<DiscreteStatus>(CAS_IN_D);
    block.at<bits16>(IO_OPTS) = 1 << 6;
    // Differs from the cascade's 0, so an output of 1 shows that the fault state took over.
    block.at<std::uint8_t>(FSAFE_VAL_D) = 1;
    casIn = {GOOD, 0};
    block.start(AUTO | CAS);
    EXPECT_EQ(block.mode().actual, CAS);
    EXPECT_EQ(output(), 0);
    // An input that is bad for another reason than the communication sheds to Auto instead.
    casIn.status = BAD_DEVICE_FAILURE;
    block.execute();
    EXPECT_EQ(block.mode().actual, AUTO);
    casIn.status = INITIATE_FAULT_STATE;
    block.execute();
    EXPECT_EQ(block.mode().actual, LO);
    EXPECT_EQ(output(), 1);
}

TEST_F(Do, TheModuleStartsAsTheBlockWould) {
    EXPECT_EQ(block.write(FSAFE_VAL_D, std::uint8_t{1}), WRITE_DONE);
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_VALUE), 1);
    EXPECT_EQ(block.write(IO_OPTS, bits16{1 | 1 << 7}), WRITE_DONE); // inverted, at restart
    // The inversion turns the 1 written above into a 0 for the module.
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_VALUE), 0);
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_SELECT), 1);
    kDoBlock.init(block.block(), FBInitKind::PowerUp);
    EXPECT_EQ(block.at<DiscreteStatus>(SP_D).value, 1);
    EXPECT_EQ(block.at<DiscreteStatus>(OUT_D).value, 0);
}

} // namespace
