// What the tools of all versions read in a module: these numbers do not change.

#include "module/Notes.h"

#include <gtest/gtest.h>

using namespace hsehost;

namespace {

// The numbers are written out here instead of taken from the enum, so a State that is inserted or
// moved fails the test. A new one can only go behind the others with the next free number.
TEST(Notes, TellTheNextToolWhatThisOneDidWithABlock) {
    const std::pair<State, int> states[] = {{State::Unknown, 0},
                                            {State::Settled, 1},
                                            {State::HalfMade, 2},
                                            {State::Resting, 3},
                                            {State::Waiting, 4}};
    for (const auto& [state, number] : states)
        EXPECT_EQ(static_cast<int>(state), number);
}

// The six settings of the three blocks go through sumOf in the order of the text, over different
// kinds of value: a number, a scale, a mode, an array and a value with its status.
TEST(Notes, TellTheNextToolTheLinesOfThisFile) {
    const Strategy strategy = parseStrategy("device TANK 7\n"
                                            "block LIC PID\n"
                                            "  GAIN = 2\n"
                                            "  SP.VALUE = 60\n"
                                            "  PV_SCALE = 100 0 1342 1\n"
                                            "  MODE_BLK.TARGET = Cas+Auto\n"
                                            "block CURVE SCHAR\n"
                                            "  CURVE_X = 0 20 50\n"
                                            "block LADDER 1131\n"
                                            "  FFB_AI_2 = Good 5\n");
    std::vector<std::uint32_t> sums;
    for (const Strategy::Block& block : strategy.blocks)
        std::ranges::transform(block.settings, std::back_inserter(sums), sumOf);
    // Each sum is below 16777216, so it fits the three bytes that a note has for a line.
    EXPECT_EQ(sums, (std::vector<std::uint32_t>{6517921, 12625053, 15806776, 14692158, 904020,
                                                10472592}));
}

TEST(Notes, TellTheNextToolThreeLinesWithOneNote) {
    // bit_cast compiles only if Note is trivially copyable, and the comparison only if it has 12
    // bytes.
    const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof(Note)>>(
        noteWith({0x010203, 0x040506, 0x070809}));
    // The second sum stands whole in bytes 2 to 4 and the first in 5 to 7, high byte first. The
    // third, 0x070809, is spread: 09 in byte 1, 08 in byte 9, 07 in byte 11.
    EXPECT_EQ(bytes, (std::array<std::uint8_t, 12>{1, 9, 4, 5, 6, 1, 2, 3, 0, 8, 0, 7}));
}

} // namespace
