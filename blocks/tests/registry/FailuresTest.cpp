// A measurement that fails and returns leaves nothing behind: the outputs are those that there
// would be if it had stood still meanwhile.
//
// Every type that computes runs twice through one course of measurements, drawn at random. In the
// second run they fail now and then, and show anything. Controllers wait while they fail, and
// alarms hold their filter: they have tests of their own. With --gtest_repeat each round draws
// anew.

#include "LivelyBlock.h"
#include "RackBlocks.h"
#include "Setting.h"
#include <blocks/Shell.h>
#include <blocks/names/Control.h>
#include <blocks/names/Measurement.h>

#include <random>

namespace {

using namespace names;
using Bytes = std::vector<std::uint8_t>;

std::vector<FloatStatus*> valuesOf(const Block& block, Role role) {
    std::vector<FloatStatus*> values;
    for (std::uint16_t i = COMMON_PARAMETERS; const Parameter* parameter = block.type.find(i); ++i)
        if (parameter->role == role && parameter->type->size == sizeof(FloatStatus))
            values.push_back(reinterpret_cast<FloatStatus*>(parameter->place(block, i)));
    return values;
}

/// The outputs after each execution in which all inputs work.
std::vector<float> run(const Block& block, unsigned seed, bool fails) {
    const auto inputs = valuesOf(block, Role::Input), outputs = valuesOf(block, Role::Output);
    std::mt19937 random(seed);
    std::vector<float> measured(inputs.size(), 10.0f), course;
    std::vector<unsigned> failsFor(inputs.size());
    for (int i = 0; i < 1000; ++i) {
        for (std::size_t k = 0; k < inputs.size(); ++k) {
            const auto shown = static_cast<float>(random() % 1000);
            if (failsFor[k] > 0)
                --failsFor[k];
            else if (random() % 20 == 0)
                failsFor[k] = random() % 10;
            else if (random() % 5 == 0)
                measured[k] = (shown + 1) / 10;
            *inputs[k] = fails && failsFor[k] > 0 ? FloatStatus{BAD_SENSOR_FAILURE, shown}
                                                  : FloatStatus{GOOD, measured[k]};
        }
        executeBlock(block);
        if (std::ranges::count(failsFor, 0u) == std::ssize(failsFor))
            for (const FloatStatus* output : outputs)
                course.push_back(output->value);
    }
    return course;
}

class Failures : public RackBlocks {};

TEST_F(Failures, LeaveNothingBehind) {
    static unsigned seed = 0;
    ++seed;
    shellSide.isInputFed = [](auto, auto) { return true; };
    for (const std::uint8_t number : builtTypes()) {
        const BlockType& type = *FunctionInfoAccess(number);
        const auto has = [&type](ParameterName name) { return type.indexOf(name) != 0; };
        if (type.blockClass != BlockClass::FBFree || has(BKCAL_IN) || has(BKCAL_IN_1) ||
            has(PV_FTIME) || has(NUM_SAMPLES))
            continue;
        const Block block = blockAt(LivelyBlock(number).slot);
        if (has(PRED_SELECTOR))
            put(block, {PRED_SELECTOR, 1});
        if (has(TF_E)) // all being the same, it has no memory
            writeParameter(block.slot, type.indexOf(TF_E), SUB_WHOLE, befloat{30});
        const std::span s(reinterpret_cast<std::uint8_t*>(&block.staticArea), type.staticSize),
            d(reinterpret_cast<std::uint8_t*>(&block.dynamicArea), type.dynamicSize);
        const Bytes before[] = {Bytes(s.begin(), s.end()), Bytes(d.begin(), d.end())};
        const auto expected = run(block, seed, false);
        std::ranges::copy(before[0], s.begin());
        std::ranges::copy(before[1], d.begin());
        const auto course = run(block, seed, true);
        for (std::size_t i = 0; i < course.size(); ++i)
            ASSERT_NEAR(course[i], expected[i], 1e-3f * (1 + std::abs(expected[i])))
                << type.mnemonic << ", value " << i << " of round " << seed;
    }
}

} // namespace
