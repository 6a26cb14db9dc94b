// A block out of service takes no other one with it, unless the result would be wrong without its
// value.

#include "TestBlocks.h"
#include "TestShell.h"
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Logic.h>

#include <gtest/gtest.h>

namespace {

using namespace names;

enum Outcome : std::uint8_t { GOES_ON, TURNS_BAD };

// Each case has a block of its own, in which one input goes out of service after an execution with
// good ones. A sum without one of its terms would be wrong, an average of the others is not.
TEST(DeadSource, CountsOnlyWhereTheResultWouldBeWrong) {
    enum : std::uint8_t { FLOW = 1, AVERAGE = 6, SUM = 7 }; // ARITH_TYPE
    enum : std::uint8_t { AND, OR, TWO_OF_THEM };           // COMB_TYPE
    const struct {
        const BlockType& type;
        ParameterName choice;
        std::uint8_t chosen;
        ParameterName input, output;
        Outcome outcome;
    } cases[] = {
        {kFmthBlock, OP_CMD_FMTH, 0, IN_10, OUT_2, TURNS_BAD},
        {kFmthBlock, OP_CMD_FMTH, 0, IN_D4, OUT_D1, TURNS_BAD},
        {kSarthBlock, ARITH_TYPE, SUM, IN_3, OUT, TURNS_BAD},
        {kSarthBlock, ARITH_TYPE, AVERAGE, IN_3, OUT, GOES_ON},
        {kSarthBlock, ARITH_TYPE, FLOW, IN_1, OUT, GOES_ON},
        {kStimeBlock, COMB_TYPE, AND, IN_D4, OUT_D, TURNS_BAD},
        {kStimeBlock, COMB_TYPE, AND, RESET_IN, OUT_D, GOES_ON},
        {kStimeBlock, COMB_TYPE, OR, IN_D4, OUT_D, GOES_ON},
        {kStimeBlock, COMB_TYPE, TWO_OF_THEM, IN_D4, OUT_D, GOES_ON},
        {kSaalmBlock, OUT_ALM_SUM, 15, PSP, OUT_ALM, GOES_ON},
    };
    // The inputs have to count as linked, so that BAD_OUT_OF_SERVICE tells of a source and not of
    // an unused input.
    testShell::inputsLinked = true;
    for (const auto& [type, choice, chosen, input, output, outcome] : cases) {
        LoneBlock block(type);
        // The status is the first octet of a value with status, whether a float or a discrete one,
        // so one helper serves both.
        const auto statusOf = [&](std::uint16_t index) -> std::uint8_t& {
            return *type.find(index)->place(block.block(), index);
        };
        // Goes through the block's own parameters until find has no more. Discrete inputs are told
        // by their size and also get the value 1; the others get a good status and keep their
        // value.
        for (std::uint16_t i = COMMON_PARAMETERS; const Parameter* parameter = type.find(i); ++i)
            if (parameter->role == Role::Input && parameter->type->size == sizeof(DiscreteStatus))
                *reinterpret_cast<DiscreteStatus*>(&statusOf(i)) = {GOOD, 1};
            else if (parameter->role == Role::Input)
                statusOf(i) = GOOD;
        // Placed in the block directly, not through write, and before the start that takes it up.
        block.at<std::uint8_t>(choice) = chosen;
        block.start();
        block.execute();
        // Without this an output that was bad from the beginning would pass as TURNS_BAD.
        EXPECT_TRUE(isUsable(statusOf(type.indexOf(output)))) << type.mnemonic;
        statusOf(type.indexOf(input)) = BAD_OUT_OF_SERVICE;
        block.execute();
        EXPECT_EQ(isUsable(statusOf(type.indexOf(output))), outcome == GOES_ON)
            << type.mnemonic << ' ' << int{chosen} << ' ' << input.text;
    }
}

} // namespace
