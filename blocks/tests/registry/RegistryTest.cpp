// The module's own registry, with the real rack below the blocks.

#include "LivelyBlock.h"
#include <Redund/Redundancy.h>
#include <blocks/Types.h>

#include <gtest/gtest.h>
#include <set>

namespace {

// No two types may share a ddItem. Each mnemonic fills exactly five characters, which with the
// closing zero take up the buffer of six.
TEST(Registry, TypesAreToldApart) {
    std::set<std::uint32_t> items;
    for (const std::uint8_t number : builtTypes()) {
        const BlockType& type = *FunctionInfoAccess(number);
        EXPECT_TRUE(items.insert(type.ddItem).second) << type.mnemonic;
        char mnemonic[6];
        EXPECT_EQ(getFBlockMnemonic(number, mnemonic), type.profile);
        EXPECT_EQ(std::string(mnemonic).size(), 5u);
    }
    char mnemonic[6];
    // A number without a type gives profile 0 and a filler, which has five characters as well.
    EXPECT_EQ(getFBlockMnemonic(47, mnemonic), 0);
    EXPECT_STREQ(mnemonic, "MMMM ");
}

enum Action : std::uint8_t { DIRECT, REVERSE };
// The same two words with their values exchanged: 0 means direct above and reverse here.
enum LaterAction : std::uint8_t { LATER_REVERSE, LATER_DIRECT };

// Each of the other rows differs from the first in one respect: its name, its member or the words
// for its values. Each must change the fingerprint, while being shown in a view must not.
TEST(Registry, ParameterMeansSomethingElseWithAnotherNameMemberOrWords) {
    const auto row = parameter<&BlockStatic::strategy>(names::STRATEGY, rules::any).means<Action>();
    const Parameter others[] = {
        parameter<&BlockStatic::strategy>(names::ST_REV, rules::any).means<Action>(),
        parameter<&BlockStatic::stRev>(names::STRATEGY, rules::any).means<Action>(),
        parameter<&BlockStatic::strategy>(names::STRATEGY, rules::any).means<LaterAction>(),
    };
    // A failure prints the position of the row in others, counted from 0.
    for (const Parameter& other : others)
        EXPECT_NE(fingerprintOf(other), fingerprintOf(row)) << &other - others;
    EXPECT_EQ(fingerprintOf(row.in(VIEW_1)), fingerprintOf(row));
}

/// A view's relative indexes, with runs of three or more as "first-last".
std::string listOf(const BlockType& type, unsigned view) {
    std::vector<int> indexes;
    type.forEachInView(view, [&](int index) { indexes.push_back(index); });
    std::string list;
    for (std::size_t i = 0; i < indexes.size(); ++i) {
        // Inside a run, a number is replaced by a single dash, and the last one is written
        // straight after it: 5 6 7 8 9 gives "5-9". In 38 39 the second has no successor, so both
        // are written out. An index that is repeated, as in "39-53 53-55", starts a new run.
        const bool follows = i > 0 && indexes[i - 1] + 1 == indexes[i];
        if (follows && i + 1 < indexes.size() && indexes[i] + 1 == indexes[i + 1])
            list += list.ends_with('-') ? "" : "-";
        else
            list += (i == 0 || list.ends_with('-') ? "" : " ") + std::to_string(indexes[i]);
    }
    return list;
}

TEST(Registry, ViewsAreAsHostsKnowThem) {
    // The lists keep the order in which a view is sent, which need not ascend: "25-38 10-13" is
    // not the same view as "10-13 25-38". Repeated indexes count too.
    const std::pair<const BlockType&, std::array<const char*, 4>> types[] = {
        {kPidBlock,
         {"1 5-9 18 38 39 45", "1 10-12 17 21 22 28 29", "1 5-9 15 18 27 31-33 35 36 38-40 45",
          "1 3 4 13 14 16 19 20 23-26 30 34 37 41 42 46-59"}},
        {kApidBlock,
         {"1 5-9 18 38 39 45 66 70", "1 10-12 17 21 22 28 29 74 75 77 78 80-82",
          "1 5-9 15 18 27 31-33 35 36 38-40 45 66 70",
          "1 3 4 13 14 16 19 20 23-26 30 34 37 41 42 46-59 67-69 73 75 76 79"}},
        {kStepBlock,
         {"1 5-9 18 41", "1 10-12 21 22", "1 5-9 15 18 31 32 34 41",
          "1 3 4 13 14 16 17 19 20 23-30 33 35-38 42-55"}},
        {kAequBlock, {"1 5 6 8-17", "1 7 26 27", "1 5 6 8-17", "1 3 4 18-25"}},
        {kFfetBlock, {"1 5 6 9-13", "1", "1 5 6 9-13", "1 3 4 7 8"}},
        {kFmthBlock, {"1 5 6 25-38 10-13", "1", "1 5 6 25-38 10-13", "1 3 4"}},
        {kCtrwBlock,
         {"1 5-14 41-46 51 52 57 58 62 63 79 80", "1 3 4 15-22 25-28",
          "1 5-14 41-46 51 52 57 58 62 63 79 80", "1 3 4 29-40 50 56 81"}},
        {kAdtBlock, {"1 5 6 56 57 7-22", "1 39-53 53-55", "1 5 6 56 57 23-38", "1 3 4"}},
        {kDdtBlock, {"1 5 6 56 57 7-22", "1 39-53 53-55", "1 5 6 56 57 23-38", "1 3 4"}},
    };
    for (const auto& [type, views] : types)
        for (unsigned view = 0; view < views.size(); ++view)
            EXPECT_EQ(listOf(type, view), views[view]) << type.mnemonic;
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
// For type 2, for example, index 1 must be refused as read-only and index 4 as out of range. Index
// 8 is written without a new revision, and index 3, which is in none of the sets, is written and
// raises the revision.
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
    {7,
     {1, 6, 7, 31, 35, 36, 66},
     {4},
     {60, 61, 62, 63, 64, 65},
     {8, 9, 12, 15, 18, 27, 32, 33, 38, 39, 40, 43, 44, 70}},
    {12, {1, 6}, {4}, {}, {9, 10, 11, 12, 13, 14, 15}},
    {13, {1, 6, 7, 31, 34}, {4}, {56, 57, 58, 59, 60, 61}, {8, 9, 12, 15, 18, 32, 39, 40}},
    {20, {1, 6}, {4}, {}, {8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 28}},
    {22, {1, 6, 7, 8, 9, 42}, {}, {}, {10, 11, 12, 13, 14, 25, 26, 27, 28, 29, 30,
                                       31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 43}},
    {25, {1, 6, 79, 80}, {4}, {}, {7,  8,  9,  10, 11, 12, 13, 14, 23, 24, 41,
                                   42, 43, 44, 45, 46, 51, 52, 57, 58, 62, 63}},
    {15, {1, 6, 7, 23, 24, 25, 26}, {4}, {}, {27, 28}},
    {45, {1, 6, 7, 19, 37}, {4}, {33, 34, 35, 36}, {8, 9, 12, 20, 21, 38}},
};

TEST(Registry, EveryParameterAnswersWrites) {
    redundancy().RedundancyFirstStartUp();
    for (const Answers& answers : ANSWERS) {
        const BlockType& type = *FunctionInfoAccess(answers.type);
        SCOPED_TRACE(type.mnemonic);
        for (std::uint16_t i = 0; i < type.numberOfParameters; ++i) {
            // Starts anew for every parameter, so that the revision counts from 0 and no earlier
            // write influences the answer.
            FBFirstTime();
            const std::uint8_t slot = instanceOf(answers.type);
            std::vector<std::uint8_t> value(type.find(i)->type->size);
            // Subindex 255 addresses the whole parameter, here and in the writes below.
            readParameter(slot, i, 255, value);
            const int expected = answers.readOnly.contains(i)     ? WRITE_READ_ONLY
                                 : answers.outOfRange.contains(i) ? WRITE_OUT_OF_RANGE
                                 : answers.badValue.contains(i)   ? WRITE_BAD_INDEX
                                                                  : WRITE_DONE;
            EXPECT_EQ(writeParameter(slot, i, 255, value), expected) << i;
            const bool counts = expected == WRITE_DONE && !answers.dynamic.contains(i);
            // One accepted write to a fresh block: the revision is 1 if it counts and 0 if it was
            // refused or the parameter is dynamic.
            EXPECT_EQ(blockAt(slot).staticArea.stRev, counts) << i;
            value.push_back(0);
            // One byte too many is refused with the same answer for every parameter, read-only
            // ones included, so the length takes precedence over the right to write.
            EXPECT_EQ(writeParameter(slot, i, 255, value), WRITE_BAD_INDEX) << i;
        }
    }
}

} // namespace
