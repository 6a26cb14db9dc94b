#include "TestRegistry.h"
#include <Redund/Redundancy.h>

#include <gtest/gtest.h>

namespace {

class Instances : public testing::Test {
protected:
    Instances() {
        duringExecution = nullptr;
        redundancy().RedundancyFirstStartUp();
        EXPECT_EQ(FBFirstTime(), 1);
    }
    static befloat& gain(std::uint8_t slot) {
        const Block block = blockAt(slot);
        return *reinterpret_cast<befloat*>(block.type.find(GAIN)->place(block, GAIN));
    }
};

TEST_F(Instances, AColdStartMakesTheResourceBlock) {
    EXPECT_EQ(sBlockInfoStatic[0].type, RESOURCE_TYPE);
    EXPECT_FALSE(isOccupied(1));
    EXPECT_EQ(ucHC_position, 255);
    EXPECT_TRUE(checkBlocks());
}

TEST_F(Instances, TakeTheLowestFreeSlotUpToTheMaximum) {
    EXPECT_EQ(FBInstantiate(PLAIN), 1);
    EXPECT_EQ(FBInstantiate(IO_BLOCK), 2);
    EXPECT_EQ(FBInstantiate(IO_BLOCK), 3);
    EXPECT_EQ(FBInstantiate(IO_BLOCK), 255);
    EXPECT_EQ(FBDelete(1), 0);
    EXPECT_EQ(FBInstantiate(PLAIN), 1);
    EXPECT_EQ(FBInstantiate(FLEXIBLE), 99);
    EXPECT_EQ(FBInstantiate(RESOURCE), 255);
    EXPECT_EQ(FBInstantiate(0), 255);
    EXPECT_EQ(FBInstantiate(0x12345678), 255);
    for (int slot = 4; slot < 99; ++slot)
        ASSERT_EQ(FBInstantiate(PLAIN), slot);
    EXPECT_EQ(FBInstantiate(PLAIN), 255);
}

TEST_F(Instances, AFullHeapLeavesNoTrace) {
    std::uint8_t last = 0;
    std::size_t available = 0;
    for (std::uint8_t slot = 0; slot != 255;) {
        available = get_heap_X_available();
        last = std::exchange(slot, FBInstantiate(LARGE));
    }
    EXPECT_LT(last, 20);
    EXPECT_EQ(get_heap_X_available(), available);
    EXPECT_FALSE(isOccupied(last + 1));
    EXPECT_EQ(FBPowerUp(), 0);
}

TEST_F(Instances, OnlyABlockOutOfServiceIsDeleted) {
    const std::size_t available = get_heap_X_available();
    const std::uint8_t slot = FBInstantiate(PLAIN);
    ModeBlock& mode = blockAt(slot).staticArea.mode;
    mode.actual = AUTO;
    EXPECT_EQ(FBDelete(slot), 3);
    mode.actual = OOS;
    duringExecution = [](std::uint8_t running) { EXPECT_EQ(FBDelete(running), 3); };
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(FBDelete(slot), 0);
    EXPECT_EQ(get_heap_X_available(), available);
    EXPECT_EQ(FBDelete(slot), 6);
    EXPECT_EQ(FBDelete(100), 6);
    EXPECT_EQ(FBDelete(0), 7);
}

TEST_F(Instances, ABlockDoesNotRunWhileItIsDeleted) {
    const std::uint8_t slot = FBInstantiate(IO_BLOCK);
    int executions = 0;
    duringExecution = [&executions](std::uint8_t) { ++executions; };
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(FBDelete(slot), 0);
    EXPECT_EQ(executions, 1);
}

TEST_F(Instances, AWarmStartKeepsWhatBlocksAreSetTo) {
    const std::uint8_t slot = FBInstantiate(PLAIN);
    gain(slot) = 4.5f;
    blockAt(slot).staticArea.mode.target = AUTO;
    sBlockInfoNonStatic[slot].busy = 1; // killed in the middle of an execution
    EXPECT_TRUE(checkBlocks());
    EXPECT_EQ(FBPowerUp(), 0);
    EXPECT_EQ(gain(slot), 4.5f);
    EXPECT_EQ(blockAt(slot).staticArea.mode.target, AUTO);
    EXPECT_EQ(sBlockInfoNonStatic[slot].busy, 0);
}

TEST_F(Instances, AWarmStartDropsWhatCannotStart) {
    const std::size_t available = get_heap_X_available();
    const std::uint8_t refusing = FBInstantiate(IO_BLOCK);
    powerUpResult = 7;
    EXPECT_EQ(FBPowerUp(), 7);
    EXPECT_FALSE(isOccupied(refusing));

    // An instance of a program whose block type was larger, and one of a type that is gone.
    const std::uint8_t larger = FBInstantiate(PLAIN);
    const std::uint8_t unknown = FBInstantiate(PLAIN);
    ++sBlockInfoStatic[larger].staticSize;
    EXPECT_FALSE(checkBlocks());
    sBlockInfoStatic[unknown].type = 48;
    EXPECT_EQ(FBPowerUp(), 0x81);
    EXPECT_FALSE(isOccupied(larger) || isOccupied(unknown));
    EXPECT_EQ(get_heap_X_available(), available);
    EXPECT_TRUE(isOccupied(0));
}

TEST_F(Instances, DefaultsLeaveTheHeader) {
    const std::uint8_t slot = FBInstantiate(PLAIN);
    BlockHeader& header = blockAt(slot).staticArea.header;
    header.tag = Text<32>::of("FIC-101");
    header.periodOfExecution = 3200;
    gain(slot) = 4.5f;
    FBDefault();
    EXPECT_EQ(gain(slot), 1.0f);
    EXPECT_TRUE(header.tag.view().starts_with("FIC-101 "));
    EXPECT_EQ(header.periodOfExecution, 3200u);
    EXPECT_EQ(header.startOfViews, 20047u + 6u * slot);
    EXPECT_EQ(sBlockInfoNonStatic[slot].staticChanged, 1);
}

} // namespace
