#include "Lateness.h"

#include <APShell/ApplicationTime.h>
#include <APShell/Schedule.h>
#include <blocks/Shell.h>
#include <bsp/Clock.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <thread>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Lateness = std::vector<std::chrono::nanoseconds>;

constexpr auto TICK = std::chrono::nanoseconds(1ms) / TICKS_PER_MS;

Lateness ofBlocks; ///< belongs to the processor

/// The resource block is the first of every macrocycle.
void noteStart(std::uint8_t slot) {
    if (slot == 0 && ofBlocks.size() < ofBlocks.capacity())
        ofBlocks.push_back(ReadAppTime() % SmGetActualFbMacrocycle() * TICK + bsp::now() % TICK);
    FbsPreProcessingTask(slot);
}

/// Answers the macrocycle.
std::chrono::nanoseconds beginNoting(std::size_t cycles) {
    const processor::Visitor visitor("Benchmark", 16);
    ofBlocks.reserve(2 * cycles);
    blocks::shellSide.FbsPreProcessingTask = noteStart;
    return SmGetTargetFbMacrocycle() * TICK;
}

Lateness endNoting() {
    const processor::Visitor visitor("Benchmark", 16);
    return std::exchange(ofBlocks, {});
}

Lateness measurePlainThread(std::chrono::nanoseconds macrocycle, std::size_t cycles) {
    Lateness lateness;
    for (auto due = std::chrono::steady_clock::now(); lateness.size() < cycles;) {
        std::this_thread::sleep_until(due += macrocycle);
        lateness.push_back(std::chrono::steady_clock::now() - due);
    }
    return lateness;
}

/// In microseconds.
double percentile(Lateness lateness, std::size_t percent) {
    std::ranges::sort(lateness);
    return static_cast<double>(lateness.at(lateness.size() * percent / 100) / 1us);
}

} // namespace

Target measureLateness(const std::string& what, std::size_t cycles) {
    const std::chrono::nanoseconds macrocycle = beginNoting(cycles);
    const Lateness plain = measurePlainThread(macrocycle, cycles);
    Lateness blocks = endNoting();
    const std::size_t started = std::min(blocks.size(), cycles);
    blocks.resize(cycles, macrocycle);
    const Target limit = atMost(2 * percentile(plain, 99) + 200);
    report("blocks late, " + what, percentile(blocks, 99), "us", limit,
           worded("median %.0f, %zu of %zu macrocycles; a plain thread %.0f, median %.0f",
                  percentile(blocks, 50), started, cycles, percentile(plain, 99),
                  percentile(plain, 50)));
    return limit;
}
