// How hosts see the blocks: OD indexes and object descriptions.

#include "TestRegistry.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

// Parameters of a slot start at 1200 + 180 * slot, so 1379 is the last index of slot 0 and 1380
// the first of slot 1. Slot 99 can also be reached through a second range from 65266 to 65534,
// which has room for 269 indexes.
TEST(ObjectIndexes, NameSlotsAndParameters) {
    FBFirstTime();
    struct {
        int index;
        int slot;
        int relativeIndex;
    } const cases[] = {{1200, 0, 0},     {1379, 0, 179}, {1380, 1, 0},
                       {19199, 99, 179}, {65266, 99, 0}, {65534, 99, 268}};
    for (const auto& [index, slot, relativeIndex] : cases) {
        const auto i = static_cast<std::uint16_t>(index);
        EXPECT_TRUE(FbsIsValidBlockIndex(i)) << index;
        EXPECT_EQ(FbsGetBlockPos(i), slot) << index;
        EXPECT_EQ(FbsGetRelativeIndex(i), relativeIndex) << index;
    }
    for (const int index : {0, 1199, 19200, 47280, 65265, 65535}) {
        EXPECT_FALSE(FbsIsValidBlockIndex(static_cast<std::uint16_t>(index))) << index;
        EXPECT_EQ(FbsGetBlockPos(static_cast<std::uint16_t>(index)), NO_SLOT) << index;
    }

    // Views take six indexes for each slot from 20047 on. With 100 slots the last one is 20047 +
    // 599 = 20646.
    EXPECT_EQ(FbsGetBlkViewPos(20046), NO_SLOT);
    EXPECT_EQ(FbsGetBlkViewPos(20047), 0);
    EXPECT_EQ(FbsGetBlkViewPos(20646), 99);
    EXPECT_EQ(FbsGetBlkViewPos(20647), NO_SLOT);
    EXPECT_EQ(FbsGetBlkViewPos(65535), NO_SLOT);
    // Slot 1, sixth view index: views follow the 180 parameter indexes, so the relative index is
    // 180 + 5.
    EXPECT_EQ(FbsGetBlkViewRelativeIndex(20047 + 6 + 5), 185);

    EXPECT_EQ(FbsGetIdxFromPosAndRelIdx(99, 7), 19027);
    EXPECT_EQ(FbsGetBlkViewRelativeIndex(20641), 180);
    // An instance of the flexible type moves slot 99 to its second range: parameter 7 goes from
    // 19027 to 65266 + 7, and the views start at 269 instead of 180.
    FBInstantiate(FLEXIBLE);
    EXPECT_EQ(FbsGetIdxFromPosAndRelIdx(99, 7), 65273);
    EXPECT_EQ(FbsGetBlkViewRelativeIndex(20641), 269);
}

class Descriptions : public testing::Test {
protected:
    Descriptions() { FBFirstTime(); }
    // Copies the description, since the returned span must not outlive the local buffer. An index
    // without an object gives an empty result.
    static Bytes describe(std::uint8_t slot, std::uint16_t relativeIndex, bool longForm) {
        std::uint8_t room[255];
        const std::span description = FBGetOd(slot, relativeIndex, longForm, room);
        return {description.begin(), description.end()};
    }
};

TEST_F(Descriptions, OfParameters) {
    const std::uint8_t slot = FBInstantiate(PLAIN).value();
    // The first byte tells the kind of object: 7 a simple value, 8 an array, 9 a record, 10 a
    // view. The two bytes after it give the data type, here 65 for a float with status.
    EXPECT_EQ(describe(slot, OUT, false), (Bytes{9, 0, 65}));
    EXPECT_EQ(describe(slot, OUT, true),
              (Bytes{9,    0, 65, 0xFF, 0xFF, 0xFF, 0xFF, 9,    0x43, 0xC0, 1,    1,   0x2A,
                     0x80, 2, 1,  0x2A, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}));
    EXPECT_EQ(describe(slot, 1, false), (Bytes{7, 0, 6, 0, 2}));
    EXPECT_EQ(describe(slot, 1, true),
              (Bytes{7,    0, 6,    0,    2, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                     0xFF, 9, 0x43, 0xC0, 1, 1,    0x7A, 0x80, 2,    1,    0x7A}));
    // Data type 8, four bytes for each element, three elements: the curve of the plain type.
    EXPECT_EQ(describe(slot, CURVE, false), (Bytes{8, 0, 8, 4, 3}));
    EXPECT_EQ(describe(slot, CURVE, true).size(), 23u);
    const Bytes header = describe(slot, 0, true);
    EXPECT_EQ(header.size(), 17u + 4 * 13);
    EXPECT_EQ(Bytes(header.begin() + 9, header.begin() + 17),
              (Bytes{0, 0, 0, 0, 0x80, 2, 0x10, 7}));
    // Six view indexes are set aside but only four views exist, so 184 and 185 describe nothing.
    for (const std::uint16_t none : {int{PLAIN_PARAMETERS}, 179, 184, 185, 65535})
        EXPECT_EQ(describe(slot, none, false), Bytes{}) << none;
}

TEST_F(Descriptions, OfViews) {
    // Nine OD indexes of two bytes each, high byte first: 0x04B1 is 1201, parameter 1 of slot 0.
    const Bytes entries{0x04, 0xB1, 0x04, 0xB5, 0x04, 0xB6, 0x04, 0xB7, 0x04,
                        0xC9, 0x04, 0xCC, 0x04, 0xD5, 0x04, 0xDC, 0x04, 0xDD};
    Bytes expected{10, 9, 0};
    expected.insert(expected.end(), entries.begin(), entries.end());
    EXPECT_EQ(describe(0, 180, false), expected);

    expected = {10, 9, 0xFF, 0xFF, 0xFF, 0xFF, 0};
    expected.insert(expected.end(), entries.begin(), entries.end());
    for (const int byte : {9, 0x43, 0xC0, 1, 1, 0xA0, 0x80, 2, 3, 0x11})
        expected.push_back(static_cast<std::uint8_t>(byte));
    EXPECT_EQ(describe(0, 180, true), expected);
}

TEST_F(Descriptions, OfParametersThatAreDecidedAtRunTime) {
    const std::uint8_t slot = FBInstantiate(FLEXIBLE).value();
    // Run-time parameters begin at 9 in this type: eight inputs up to 16, two outputs at 17 and
    // 18, and nothing at 19.
    const Bytes input = describe(slot, 16, true);
    EXPECT_EQ(input, (Bytes{9, 0, 66, 0xFF, 0xFF, 0xFF, 0xFF, 9,    'I',  0x40, 2,    5,   0x48,
                            0, 2, 9,  0x11, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}));
    EXPECT_EQ(describe(slot, 17, true)[8], 'O');
    EXPECT_EQ(describe(slot, 17, false), (Bytes{9, 0, 65}));
    EXPECT_EQ(describe(slot, 19, false), Bytes{});
    // The entries use the second range of slot 99: 0xFEF3 is 65267, parameter 1.
    EXPECT_EQ(describe(slot, 269, false), (Bytes{10, 3, 0, 0xFE, 0xF3, 0xFE, 0xF7, 0xFE, 0xF8}));
}

} // namespace
