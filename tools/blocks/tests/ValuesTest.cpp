// Whose value a block gets in a download. source/download/README.md has the same rows.

#include "download/Values.h"

#include <gtest/gtest.h>

using namespace hsehost;

namespace {

constexpr bool MEANING = true, OTHER_DEVICE = true;

/// Numbers stand for the values; 0 is none.
struct Row {
    const char* name;
    // Only line and before may be 0 in a row; present and first need a number, since a block
    // always has some value and its type a first one.
    float line, before, present, first;
    Verdict verdict;
    std::string words = {};
    bool isMeaning = false, hasOtherDevice = false;
};

// Two comparisons tell the rows apart. Where line differs from before, as 2 from 4, the file has
// changed and its value goes in. Where both are 2 but the block has 3, somebody changed the block
// since, so 3 stays and the words say so. isMeaning and hasOtherDevice then shift the rows in
// which no line decides.
const Row ROWS[] = {
    {"a new line", 2, 0, 3, 1, Verdict::Line},
    {"a changed line", 2, 4, 3, 1, Verdict::Line},
    {"a changed line that says what others mean", 2, 4, 3, 1, Verdict::Line, "", MEANING},
    {"a line for another device", 2, 2, 3, 1, Verdict::Line, "", MEANING, OTHER_DEVICE},
    {"no line for another device", 0, 0, 3, 1, Verdict::Unknown, " = 3 (a new block has 1)",
     MEANING, OTHER_DEVICE},
    {"no line for another device, and none needed", 0, 3, 1, 1, Verdict::First, "", MEANING,
     OTHER_DEVICE},
    {"a lost line at another device", 0, 3, 3, 1, Verdict::First, "", MEANING, OTHER_DEVICE},
    {"a value that any device may have", 2, 2, 3, 1, Verdict::Present, " stays 3, the file has 2",
     !MEANING, OTHER_DEVICE},
    {"an operator's value", 2, 2, 3, 1, Verdict::Present, " stays 3, the file has 2"},
    {"an operator's scale", 2, 2, 3, 1, Verdict::Present, " stays 3, the file has 2", MEANING},
    {"the file's value", 2, 2, 2, 1, Verdict::Present},
    {"an operator's value that no file has had", 0, 0, 3, 1, Verdict::Present, "", MEANING},
    {"a lost line that said what others mean", 0, 3, 3, 1, Verdict::First, "", MEANING},
    {"a lost line", 0, 3, 3, 1, Verdict::Present, " stays 3, though its line has gone"},
    {"a lost line that said what a new block has", 0, 1, 1, 1, Verdict::Present},
};

TEST(Values, BelongToTheFileTheBlockOrItsType) {
    const Item gain = parseItem(parseType("PID"), "GAIN");
    // Found holds values as bytes, so the row's numbers are turned into the form that GAIN has in
    // a block.
    const auto valueOf = [](float number) { return joined(befloat(number)); };
    const auto lineOf = [&](float number) {
        // 0 becomes an absent value, not a gain of zero.
        return number == 0 ? std::nullopt : std::optional(valueOf(number));
    };
    // wordsFor runs for each row, so a row without words also proves that its verdict is reached
    // silently.
    for (const Row& row : ROWS) {
        SCOPED_TRACE(row.name);
        const Found found{.line = lineOf(row.line),
                          .before = lineOf(row.before),
                          .present = valueOf(row.present),
                          .first = valueOf(row.first),
                          .isMeaning = row.isMeaning,
                          .hasOtherDevice = row.hasOtherDevice};
        EXPECT_EQ(judge(found), row.verdict);
        EXPECT_EQ(wordsFor(gain, found), row.words);
    }
}

TEST(Values, AreNotNamedWhereThePlantChangesThem) {
    // Line and before agree and present differs, as in the row of an operator's value. GAIN gets
    // words for that; IN gets none, because its value changes as the plant runs and a message
    // would come at each download.
    const Item input = parseItem(parseType("PID"), "IN");
    const Buffer line = parseValue(input, "Good 2"), present = parseValue(input, "Good 3");
    EXPECT_EQ(wordsFor(input, {.line = line, .before = line, .present = present}), "");
}

} // namespace
