// What reaching a block costs above the block itself: a PID executed directly, through FBAccess and
// as the schedule does it, with the shell's work around it; and one host access to a parameter.
#include <blocks/FBAccess.h>
#include <blocks/PidBlock.h>
#include <blocks/ResourceBlock.h>

#include <Redund/Redundancy.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace {

using enum ParameterName;

constexpr int rounds = 20;
constexpr int steps = 100'000;

/// Nanoseconds of one step, in the fastest of several rounds.
template <typename Step>
double nanoseconds(Step step) {
    double fastest = 1e9;
    for (int round = 0; round < rounds; ++round) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < steps; ++i)
            step();
        const std::chrono::duration<double, std::nano> time =
            std::chrono::steady_clock::now() - start;
        fastest = std::min(fastest, time.count() / steps);
    }
    return fastest;
}

template <typename T>
void set(std::uint8_t slot, ParameterName name, const T& value) {
    writeParameter(slot, kPidBlock.indexOf(name), SUB_WHOLE, value);
}

/// A PID that controls in Auto.
std::uint8_t makePid() {
    const std::uint8_t slot = FBInstantiate(kPidBlock.ddItem);
    set(slot, IN, FloatStatus{GOOD, 50.0f});
    set(slot, BKCAL_IN, FloatStatus{GOOD_CASCADE, 0.0f});
    set(slot, GAIN, befloat{1.0f});
    set(slot, RESET, befloat{10.0f});
    constexpr std::uint16_t MODE = 5;
    writeParameter(slot, MODE, 1, bits8{AUTO});
    for (int i = 0; i < 3; ++i)
        FbkApExecuteFunctionBlock(slot);
    if (blockAt(slot).staticArea.mode.actual != AUTO)
        std::printf("The PID does not control: its algorithm is not measured.\n");
    return slot;
}

void report(const char* what, double time, double algorithm) {
    std::printf("%-28s %7.1f ns, %6.1f ns above the algorithm\n", what, time, time - algorithm);
}

} // namespace

int main() {
    processor::Visitor visitor("Benchmark", 4);
    RedundancyFirstStartUp();
    FBFirstTime();
    FbkApExecuteFunctionBlock(0);
    const std::uint8_t slot = makePid();
    const Block block = blockAt(slot);

    const double algorithm = nanoseconds([&] { block.type.execute(block); });
    report("PID", algorithm, algorithm);
    report("through FBAccess", nanoseconds([slot] {
               FBAccessRequest request{.command = FBCommand::Execute, .slot = slot};
               FBAccess(request);
           }),
           algorithm);
    report("in a chain, with the shell", nanoseconds([slot] { FbkApExecuteFunctionBlock(slot); }),
           algorithm);

    const std::uint16_t gain = kPidBlock.indexOf(GAIN);
    befloat value = 1.0f;
    std::printf("%-28s %7.1f ns\n", "read of a parameter",
                nanoseconds([&] { readParameter(slot, gain, SUB_WHOLE, value); }));
    std::printf("%-28s %7.1f ns\n", "write of a parameter",
                nanoseconds([&] { writeParameter(slot, gain, SUB_WHOLE, value); }));
}
