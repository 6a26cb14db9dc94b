// An input is out of service because nobody uses it, or because the block that feeds it is: only
// then does it count.

#include "TestBlocks.h"
#include <blocks/ModeCalc.h>
#include <blocks/Shell.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Logic.h>

#include <gtest/gtest.h>

namespace {

using namespace names;

std::uint16_t linked = 0;

TEST(DeadSource, MakesTheResultBad) {
    shellSide.FbsCheckInputLinked = [](auto, auto index) { return index == linked; };
    const struct {
        const BlockType& type;
        ParameterName used, input, output;
    } cases[] = {{kFmthBlock, IN_1, IN_10, OUT_2},      {kFmthBlock, IN_1, IN_D4, OUT_D1},
                 {kSarthBlock, IN, IN_3, OUT},          {kStimeBlock, IN_D1, IN_D4, OUT_D},
                 {kStimeBlock, IN_D1, RESET_IN, OUT_D}, {kSaalmBlock, IN, PSP, OUT_ALM}};
    for (const auto& [type, used, input, output] : cases) {
        linked = 0;
        LoneBlock block(type);
        const auto statusOf = [&](ParameterName name) -> std::uint8_t& {
            const std::uint16_t index = type.indexOf(name);
            return *type.find(index)->place(block.block(), index);
        };
        statusOf(used) = GOOD;
        block.start();
        block.execute();
        EXPECT_TRUE(isUsable(statusOf(output))) << type.mnemonic;
        linked = type.indexOf(input);
        block.execute();
        EXPECT_FALSE(isUsable(statusOf(output))) << type.mnemonic << ' ' << input.text;
    }
}

} // namespace
