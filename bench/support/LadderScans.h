// A ladder that runs in the RunningModule, and how late its scans begin.
#pragma once

#include "RunningModule.h"
#include <1131/LadderHW.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <bsp/Clock.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace scans {

inline constexpr std::uint32_t BACKGROUND_MS = 5;
inline const auto TAG = blocks::Text<32>::of("LOGIC").characters; ///< of the flexible block

inline std::vector<std::chrono::nanoseconds> starts; ///< belongs to the processor

inline void start() {
    const processor::Visitor visitor("Benchmark", 16);
    blocks::FBInstantiate(blocks::k1131Block.ddItem);
    blocks::setFFBTag(TAG);
    pLadder->SetBackForeGroundTimes(BACKGROUND_MS, 10);
    pLadder->ChooseMode(ladder::RunMode::Run);
    static const auto blockType = blocksSide.blockType;
    blocksSide.blockType = [](std::uint8_t slot) { // every pass begins by asking for that block
        if (slot == blocks::LADDER_BLOCK_SLOT)
            starts.push_back(bsp::now());
        return blockType(slot);
    };
}

/// Of each scan since the last call, in microseconds and sorted. A scan is due at a tick of the
/// clock, the background time after the one before.
inline std::vector<long> takeLateness() {
    using namespace std::chrono;
    const auto times = [] {
        const processor::Visitor visitor("Benchmark", 16);
        return std::exchange(starts, {});
    }();
    std::vector<long> late;
    for (std::size_t i = 1; i < times.size(); ++i)
        late.push_back((times[i] - floor<milliseconds>(times[i - 1]) - BACKGROUND_MS * 1ms) / 1us);
    std::ranges::sort(late);
    return late;
}

/// The 99th percentile of `takeLateness`.
inline void report(const std::string& what, const Target& target) {
    const std::vector<long> late = takeLateness();
    ::report("scans late, " + what, static_cast<double>(late.at(late.size() * 99 / 100)), "us",
             target,
             worded("median %ld, at worst %ld, %zu scans %u ms apart", late[late.size() / 2],
                    late.back(), late.size(), BACKGROUND_MS));
}

/// Blocks and ladder under these loads. The ladder is held to the limit of the blocks.
inline void reportPeriods(const RunningModule& module, const char* what,
                          std::initializer_list<RunningModule::Load> loads) {
    takeLateness();
    report(what, module.reportLateness(what, loads));
}

} // namespace scans
