/*
 * Covers the life of block instances: creation, deletion, warm start and reset to defaults, using
 * the types of the test registry. The fixture makes a cold start before each test, so slot 0 holds
 * the resource block and slot 1 is the first one free. Tests then change a block directly in its
 * memory or through the registry's hooks, and check slots, heap and return values.
 */
#include "TestRegistry.h"
#include <Redund/Redundancy.h>

#include <gtest/gtest.h>

namespace {

class Instances : public testing::Test {
protected:
    Instances() {
        // The hook is global and outlives a test. One test stores a lambda that refers to a local
        // counter, so a leftover hook would write to a variable that is gone.
        duringExecution = nullptr;
        redundancy().RedundancyFirstStartUp();
        EXPECT_TRUE(FBFirstTime());
    }
    // Returns a reference into the block's own memory, so assigning to it bypasses the write
    // rules. The result of find is not checked: the slot must hold a type that has GAIN.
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
    // The registry allows two instances of this type, so the third fails although slots are free.
    EXPECT_EQ(FBInstantiate(IO_BLOCK), std::nullopt);
    EXPECT_EQ(FBDelete(1), Deletion::Done);
    EXPECT_EQ(FBInstantiate(PLAIN), 1);
    // The flexible type goes to slot 99 although slot 4 is free, which is why the loop below stops
    // at 98.
    EXPECT_EQ(FBInstantiate(FLEXIBLE), 99);
    EXPECT_EQ(FBInstantiate(RESOURCE), std::nullopt);
    EXPECT_EQ(FBInstantiate(0), std::nullopt);
    EXPECT_EQ(FBInstantiate(0x12345678), std::nullopt);
    for (int slot = 4; slot < 99; ++slot)
        ASSERT_EQ(FBInstantiate(PLAIN), slot);
    EXPECT_EQ(FBInstantiate(PLAIN), std::nullopt);
}

TEST_F(Instances, AFullHeapLeavesNoTrace) {
    std::uint8_t last = 0;
    std::size_t available = get_heap_X_available();
    while (const std::optional slot = FBInstantiate(LARGE)) {
        available = get_heap_X_available();
        last = *slot;
    }
    EXPECT_LT(last, 20);
    // The attempt that ended the loop must give back all it took: the heap is as it was after the
    // last success.
    EXPECT_EQ(get_heap_X_available(), available);
    EXPECT_FALSE(isOccupied(last + 1));
    EXPECT_TRUE(FBPowerUp());
}

TEST_F(Instances, OnlyABlockOutOfServiceIsDeleted) {
    const std::size_t available = get_heap_X_available();
    const std::uint8_t slot = FBInstantiate(PLAIN).value();
    ModeBlock& mode = blockAt(slot).staticArea.mode;
    mode.actual = AUTO;
    EXPECT_EQ(FBDelete(slot), Deletion::NotOutOfService);
    mode.actual = OOS;
    // The mode is out of service by now, so only the running execution can be the reason for
    // refusing.
    duringExecution = [](std::uint8_t running) {
        EXPECT_EQ(FBDelete(running), Deletion::NotOutOfService);
    };
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(FBDelete(slot), Deletion::Done);
    EXPECT_EQ(get_heap_X_available(), available);
    EXPECT_EQ(FBDelete(slot), Deletion::FreeSlot);
    EXPECT_EQ(FBDelete(100), Deletion::FreeSlot);
    EXPECT_EQ(FBDelete(0), Deletion::ResourceBlock);
}

TEST_F(Instances, ABlockDoesNotRunWhileItIsDeleted) {
    const std::uint8_t slot = FBInstantiate(IO_BLOCK).value();
    int executions = 0;
    // The IO type tries to execute its block while it is being deleted. Only the execution before
    // the deletion may count.
    duringExecution = [&executions](std::uint8_t) { ++executions; };
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(FBDelete(slot), Deletion::Done);
    EXPECT_EQ(executions, 1);
}

TEST_F(Instances, AWarmStartKeepsWhatBlocksAreSetTo) {
    const std::uint8_t slot = FBInstantiate(PLAIN).value();
    gain(slot) = 4.5f;
    blockAt(slot).staticArea.mode.target = AUTO;
    sBlockInfoNonStatic[slot].busy = 1; // killed in the middle of an execution
    EXPECT_TRUE(checkBlocks());
    EXPECT_TRUE(FBPowerUp());
    EXPECT_EQ(gain(slot), 4.5f);
    EXPECT_EQ(blockAt(slot).staticArea.mode.target, AUTO);
    EXPECT_EQ(sBlockInfoNonStatic[slot].busy, 0);
}

TEST_F(Instances, AWarmStartDropsWhatCannotStart) {
    const std::size_t available = get_heap_X_available();
    const std::uint8_t refusing = FBInstantiate(IO_BLOCK).value();
    isDamaged = true;
    EXPECT_FALSE(FBPowerUp());
    EXPECT_FALSE(isOccupied(refusing));

    // An instance of a program whose block type was larger, and one of a type that is gone.
    const std::uint8_t larger = FBInstantiate(PLAIN).value();
    const std::uint8_t unknown = FBInstantiate(PLAIN).value();
    // The recorded size no longer equals that of the type, which is enough for the check to fail.
    ++sBlockInfoStatic[larger].staticSize;
    EXPECT_FALSE(checkBlocks());
    // The registry has six entries, so looking up 48 gives no type.
    sBlockInfoStatic[unknown].type = 48;
    EXPECT_FALSE(FBPowerUp());
    EXPECT_FALSE(isOccupied(larger) || isOccupied(unknown));
    EXPECT_EQ(get_heap_X_available(), available);
    EXPECT_TRUE(isOccupied(0));
}

TEST_F(Instances, DefaultsLeaveTheHeader) {
    const std::uint8_t slot = FBInstantiate(PLAIN).value();
    BlockHeader& header = blockAt(slot).staticArea.header;
    header.tag = Text<32>::of("FIC-101");
    header.periodOfExecution = 3200;
    gain(slot) = 4.5f;
    FBDefault();
    EXPECT_EQ(gain(slot), 1.0f);
    EXPECT_TRUE(header.tag.view().starts_with("FIC-101 "));
    EXPECT_EQ(header.periodOfExecution, 3200u);
    // Each slot has six view indexes, so slot 1 starts at 20053.
    EXPECT_EQ(header.startOfViews, 20047u + 6u * slot);
}

} // namespace
