/*
 * Plays timing diagrams through the flip-flop block, one column of characters for each execution,
 * and compares the string of outputs with the expected one. A second test covers uncertain inputs
 * and the write lock of the function in service.
 */
#include "TestBlocks.h"
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Logic.h>

#include <gtest/gtest.h>

namespace {

using namespace names;

/// A character for each execution: a good 0 or 1, or x for another value.
struct Diagram {
    std::uint8_t function;
    std::string clock, data, set, reset, out;
};

TEST(Ffet, FollowsItsTimingDiagrams) {
    // Function 0 lets set win when both inputs are 1, function 1 lets reset win. Function 2 takes
    // the data at a rising clock. Functions 3, 4 and 5 give a 1 for one execution at a rising, a
    // falling or either edge; in "0xx11" the edge is found across the bad samples, as 0 is the
    // last good one.
    const Diagram diagrams[] = {
        {0, "xxxxxx", "xxxxxx", "010010", "000110", "011011"},
        {1, "xxxxxx", "xxxxxx", "010110", "000010", "011100"},
        {2, "01101", "11000", "00000", "00000", "01110"},
        {2, "01101", "1x111", "00000", "00010", "0x100"},
        {3, "01100", "xxxxx", "00001", "00000", "01001"},
        {3, "0xx11", "xxxxx", "00000", "00000", "0xx10"},
        {4, "01100", "xxxxx", "00000", "00000", "00010"},
        {5, "01101", "xxxxx", "0000x", "00000", "0101x"},
    };
    for (const Diagram& diagram : diagrams) {
        LoneBlock block(kFfetBlock);
        // Has to come before the start, since the block refuses this write in service.
        ASSERT_EQ(block.write(DISC_OP, diagram.function), WRITE_DONE);
        block.start(MAN);
        // Aimed at Auto only now, so that the first column meets the first execution with that
        // target.
        block.mode().target = AUTO;
        std::string out;
        for (std::size_t i = 0; i < diagram.out.size(); ++i) {
            for (const auto& [name, line] : {std::pair{IN_D1, diagram.clock},
                                             {IN_D2, diagram.data},
                                             {SET_IN, diagram.set},
                                             {RESET_IN, diagram.reset}})
                block.at<DiscreteStatus>(name) = {line[i] == 'x' ? UNCERTAIN : GOOD,
                                                  line[i] == '1'};
            block.execute();
            const auto [status, value] = block.at<DiscreteStatus>(OUT_D);
            // The status must be exactly GOOD; a limit bit would show as x, too.
            out += status == GOOD ? static_cast<char>('0' + value) : 'x';
        }
        EXPECT_EQ(out, diagram.out) << int{diagram.function};
    }
}

TEST(Ffet, UsesUncertainInputsWhenAllowedTo) {
    LoneBlock block(kFfetBlock);
    block.write(STATUS_OPTS, bits16{USE_UNCERTAIN_AS_GOOD});
    block.at<DiscreteStatus>(SET_IN) = {UNCERTAIN, 1};
    block.at<DiscreteStatus>(RESET_IN) = {UNCERTAIN, 0};
    block.start();
    EXPECT_EQ(block.at<DiscreteStatus>(OUT_D).value, 1);
    EXPECT_EQ(block.write(DISC_OP, std::uint8_t{1}), WRITE_WRONG_MODE);
}

} // namespace
