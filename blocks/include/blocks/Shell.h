// What the blocks ask of the shell that runs them.
//
// The blocks stand below the shell. It connects itself at every start, before the first block is
// initialised, with a record of functions. Until then it counts as absent: no time passes, nothing
// is linked or scheduled.
#pragma once

#include <blocks/LadderBlock.h>

namespace blocks {

/// The shell's functions of the same names.
struct ShellSide {
    std::uint64_t (*ReadAppTime)() = [] { return std::uint64_t{0}; };
    std::uint64_t (*Read25nsTimerClock)() = [] { return std::uint64_t{0}; };
    float (*GetElapsed25nsTimerClock)(std::uint64_t stamp) = [](auto) { return 0.0f; };

    std::uint32_t (*SmGetTargetFbMacrocycle)() = [] { return std::uint32_t{0}; };
    std::uint32_t (*shortestPeriodOf)(std::uint8_t slot) = [](auto) { return std::uint32_t{0}; };
    /// Whether a host's request is inside a block, and none may execute.
    bool (*isBlockAccessed)() = [] { return false; };
    void (*FbsPreProcessingTask)(std::uint8_t slot) = [](auto) {};
    void (*FbsPostProcessingTask)(std::uint8_t slot) = [](auto) {};

    bool (*FbsCheckInputLinked)(std::uint8_t slot, std::uint16_t relativeIndex) = [](auto, auto) {
        return false;
    };
    bool (*isInputFed)(std::uint8_t slot, std::uint16_t relativeIndex) = [](auto, auto) {
        return false;
    };
    void (*liftLinks)(const LadderPlaces& places) = [](auto&) {};
    void (*putLinksDown)() = [] {};
};

inline constinit ShellSide shellSide;

} // namespace blocks
