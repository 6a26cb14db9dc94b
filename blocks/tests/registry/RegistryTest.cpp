// The module's own registry, with the real rack below the blocks.

#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>

#include <gtest/gtest.h>
#include <set>

using namespace blocks;

namespace {

/// Parameters of the types 1 to 46, as configuration tools know them.
constexpr std::uint16_t NUMBER_OF_PARAMETERS[] = {
    46, 31, 37, 66, 37, 35, 84, 23, 69, 27, 25, 16, 62, 37, 29, 42, 25, 21, 43, 29, 40, 44, 17,
    19, 82, 20, 52, 41, 13, 37, 25, 19, 41, 50, 25, 40, 30, 19, 29, 29, 18, 18, 58, 58, 41, 71};
static_assert(std::size(NUMBER_OF_PARAMETERS) == 46);

/// The slot of a new instance, alone beside the resource block.
std::uint8_t freshBlock(std::uint8_t number) {
    FBFirstTime();
    const auto isOfType = [number](std::uint8_t slot) {
        return isOccupied(slot) && sBlockInfoStatic[slot].type == number;
    };
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOfType(slot))
            return slot;
    return FBInstantiate(FunctionInfoAccess(number)->ddItem);
}

template <typename Action>
void forEachBuiltType(Action action) {
    RedundancyFirstStartUp();
    for (std::uint8_t number = 1; number < BLOCK_TYPES; ++number) {
        const BlockType& type = *FunctionInfoAccess(number);
        SCOPED_TRACE(type.mnemonic);
        if (type.dynamicSize != 0)
            action(number, type);
    }
}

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

TEST(Registry, EveryBlockHasItsParameters) {
    forEachBuiltType([](std::uint8_t number, const BlockType& type) {
        EXPECT_EQ(GetBlockNrParam(number), NUMBER_OF_PARAMETERS[number - 1]);
        for (std::uint16_t i = 0; i < type.numberOfParameters; ++i)
            EXPECT_NE(type.find(i), nullptr) << i;
    });
}

TEST(Registry, EveryParameterReadsWholeAndByElement) {
    forEachBuiltType([](std::uint8_t number, const BlockType& type) {
        const std::uint8_t slot = freshBlock(number);
        ASSERT_LT(slot, BLOCK_SLOTS);
        for (std::uint16_t i = 0; i < type.numberOfParameters; ++i) {
            const DataType& data = *type.find(i)->type;
            std::vector<std::uint8_t> whole(data.size), elements(data.size);
            ASSERT_EQ(readParameter(slot, i, 255, whole), data.size) << i;
            std::size_t read = 0;
            for (std::uint8_t element = 1; element <= data.elements.size(); ++element)
                read += readParameter(slot, i, element, std::span(elements).subspan(read));
            EXPECT_TRUE(elements == whole || data.code == ObjectCode::Simple) << i;
        }
    });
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
            const std::uint8_t slot = freshBlock(answers.type);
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
