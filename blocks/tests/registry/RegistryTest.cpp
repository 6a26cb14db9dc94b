// The module's own registry, with the real rack below the blocks.

#include "LivelyBlock.h"
#include <Redund/Redundancy.h>

#include <gtest/gtest.h>
#include <set>

namespace {

TEST(Registry, TypesAreToldApart) {
    std::set<std::uint32_t> items;
    for (std::uint8_t number = 1; number < BLOCK_TYPES - 1; ++number) {
        const BlockType& type = *FunctionInfoAccess(number);
        EXPECT_TRUE(items.insert(type.ddItem).second) << type.mnemonic;
        char mnemonic[6];
        EXPECT_EQ(getFBlockMnemonic(number, mnemonic), type.profile);
        EXPECT_EQ(std::string(mnemonic).size(), 5u);
    }
    EXPECT_EQ(FunctionInfoAccess(48), nullptr);
    char mnemonic[6];
    EXPECT_EQ(getFBlockMnemonic(47, mnemonic), 0);
    EXPECT_STREQ(mnemonic, "MMMM ");
}

/// What a new block, out of service, answers when a parameter's own value is written to it: 0 where
/// nothing else is said.
struct Answers {
    std::uint8_t type;
    std::set<std::uint16_t> readOnly;
    std::set<std::uint16_t> outOfRange;
    std::set<std::uint16_t> badValue;
    std::set<std::uint16_t> dynamic; ///< writable without a new static revision
};
const Answers ANSWERS[] = {
    {1,
     {1, 6, 7, 9, 10, 11, 12, 13, 15, 17, 19, 21, 22, 23, 24, 25, 28, 31, 41, 45},
     {4},
     {40},
     {8, 14, 16, 29, 30, 35, 36, 44}},
    {2, {1, 6, 7, 16, 25, 28}, {4}, {}, {8, 9, 10, 13, 17, 26, 29, 30}},
    {3, {1, 6, 7, 19}, {4}, {33, 34, 35, 36}, {8, 9, 12, 20, 21}},
    {4,
     {1, 6, 7, 31, 35, 36},
     {4},
     {60, 61, 62, 63, 64, 65},
     {8, 9, 12, 15, 18, 27, 32, 33, 38, 39, 40, 43, 44}},
    {9,
     {1, 6, 7, 31, 35, 36},
     {4},
     {60, 61, 62, 63, 64, 65},
     {8, 9, 12, 15, 18, 27, 32, 33, 38, 39, 40, 43, 44}},
    {10, {1, 6, 7, 16, 21, 24}, {4}, {}, {8, 9, 10, 13, 17, 22, 25, 26}},
    {11, {1, 6, 7, 17}, {4}, {24}, {8, 9, 12, 18, 19}},
    {15, {1, 6, 7, 23, 24, 25, 26}, {4}, {}, {27, 28}},
    {45, {1, 6, 7, 19, 37}, {4}, {33, 34, 35, 36}, {8, 9, 12, 20, 21, 38}},
};

TEST(Registry, EveryParameterAnswersWrites) {
    RedundancyFirstStartUp();
    for (const Answers& answers : ANSWERS) {
        const BlockType& type = *FunctionInfoAccess(answers.type);
        SCOPED_TRACE(type.mnemonic);
        for (std::uint16_t i = 0; i < type.numberOfParameters; ++i) {
            FBFirstTime();
            const std::uint8_t slot = instanceOf(answers.type);
            std::vector<std::uint8_t> value(type.find(i)->type->size);
            readParameter(slot, i, 255, value);
            const int expected = answers.readOnly.contains(i)     ? WRITE_READ_ONLY
                                 : answers.outOfRange.contains(i) ? WRITE_OUT_OF_RANGE
                                 : answers.badValue.contains(i)   ? WRITE_BAD_INDEX
                                                                  : WRITE_DONE;
            EXPECT_EQ(writeParameter(slot, i, 255, value), expected) << i;
            const bool counts = expected == WRITE_DONE && !answers.dynamic.contains(i);
            EXPECT_EQ(blockAt(slot).staticArea.stRev, counts) << i;
            value.push_back(0);
            EXPECT_EQ(writeParameter(slot, i, 255, value), WRITE_BAD_INDEX) << i;
        }
    }
}

} // namespace
