/*
 * Exercises the heap in battery-backed memory: joining of freed blocks, frees that must be
 * refused, detection of damage, and references that name places in the heap. The amount of
 * available room serves as the measure of whether a call has changed anything.
 */
#include <Platform/NvRam.h>
#include <SoftAssertions.h>

#include <bit>
#include <cstdint>
#include <gtest/gtest.h>
#include <vector>

TEST(HeapX, FreedNeighboursJoinWhateverTheOrder) {
    const std::size_t empty = get_heap_X_available();
    for (auto order : {std::vector{0, 1, 2}, {2, 1, 0}, {0, 2, 1}, {1, 0, 2}}) {
        void* blocks[] = {mallocX(100), mallocX(200), mallocX(300)};
        EXPECT_NE(get_heap_X_available(), empty);
        for (const int i : order)
            freeX(blocks[i]);
        EXPECT_EQ(get_heap_X_available(), empty);
    }
    // The sum alone would not show whether the room is in pieces; one allocation of all of it
    // does.
    void* all = mallocX(empty);
    EXPECT_NE(all, nullptr) << "the free room is one block";
    EXPECT_EQ(mallocX(1), nullptr);
    freeX(all);
    EXPECT_EQ(mallocX(empty + 1), nullptr);
    // The largest size would wrap round to a small one if a head's size were simply added.
    EXPECT_EQ(mallocX(SIZE_MAX), nullptr);
    EXPECT_TRUE(checkHeapX());
}

TEST(HeapX, OnlyAllocatedBlocksAreFreed) {
    ExpectedSoftAssertions expected(3);
    auto* block = static_cast<std::byte*>(mallocX(64));
    mallocX(8);
    const std::size_t available = get_heap_X_available();
    freeX(nullptr);
    // A pointer into a block is no block, nor is one to the stack: the available room stays as it
    // was.
    freeX(block + 8);
    int outside;
    freeX(&outside);
    EXPECT_EQ(get_heap_X_available(), available);
    freeX(block);
    // The second free of the same block has to be refused as well.
    freeX(block);
}

TEST(HeapX, DamageIsFound) {
    auto* block = static_cast<std::byte*>(mallocX(16));
    mallocX(16);
    EXPECT_TRUE(checkHeapX());
    block[17] ^= std::byte{1}; // the next block's head
    EXPECT_FALSE(checkHeapX());
    ExpectedSoftAssertions expected;
    // A damaged heap gives out nothing until initHeapX() sets it up anew.
    EXPECT_EQ(mallocX(1000), nullptr);
    initHeapX();
    EXPECT_TRUE(checkHeapX());
    EXPECT_NE(mallocX(1000), nullptr);
}

TEST(HeapX, ReferencesNamePlacesInTheHeap) {
    auto* block = static_cast<std::uint32_t*>(mallocX(16));
    const HeapXRef<std::uint32_t> inside(block + 2);
    *inside = 7;
    EXPECT_EQ(block[2], 7u);
    EXPECT_EQ(heapXPlace(inside.address()), block + 2);
    std::uint32_t outside;
    EXPECT_FALSE(HeapXRef<std::uint32_t>(&outside));
    EXPECT_FALSE(HeapXRef<std::uint32_t>(nullptr));
    // The first place behind the heap. The cast makes a reference from the bare number, as one
    // read from kept memory would be, and it must count as empty.
    const auto end = static_cast<HeapXAddress>(get_heap_X_size());
    EXPECT_EQ(heapXPlace(end), nullptr);
    EXPECT_FALSE(std::bit_cast<HeapXRef<std::uint32_t>>(end)) << "from spoilt memory";
}
