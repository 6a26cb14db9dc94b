// Small blocks for tests of the shell, and the shell running on them as the module runs it.
#pragma once

#include "StartShell.h"
#include <APShell/Schedule.h>
#include <blocks/FBAccess.h>

#include <functional>
#include <gtest/gtest.h>
#include <vector>

using namespace blocks;

/// One execution of a test block. Every test block has the parameters IN, OUT and PV and records
/// when it runs.
struct Execution {
    std::uint8_t slot;
    std::uint64_t applicationTime; ///< 1/32 ms
    auto operator<=>(const Execution&) const = default;
};
extern std::vector<Execution> executions;
/// What a test block does besides, in its execution.
extern std::function<void(std::uint8_t slot)> duringExecution;

inline constexpr std::uint16_t IN = 7; ///< relative indexes
inline constexpr std::uint16_t OUT = 8;
inline constexpr std::uint16_t PV = 9; ///< neither an input nor an output

enum TestType : std::uint32_t { ///< DD items
    RESOURCE = 101,
    PLAIN = 102,
    OUTPUT_BLOCK = 103, ///< of class FBIo: counts in `announced` what it is told of its links
    HC = 104,
    TRANSDUCER = 105,
    FLEXIBLE = 106, ///< in slot 99; its parameters from 10 on are 259 inputs
};
extern std::vector<int> announced;

/// After a cold start, with the resource block in slot 0.
class ShellTest : public testing::Test {
public:
    ShellTest();

    /// Makes a plain block whose execution time is `executionTime`; answers its slot.
    static std::uint8_t makeBlock(std::uint32_t executionTime = 0, TestType type = PLAIN);
    /// OD index of a parameter.
    static std::uint16_t index(std::uint8_t slot, std::uint16_t relativeIndex = 0) {
        return FbsGetIdxFromPosAndRelIdx(slot, relativeIndex);
    }
    /// Starts a schedule and answers the application time of its first macrocycle.
    static std::uint64_t startSchedule(std::uint32_t macrocycle, std::vector<FbStart> starts);
    /// Lets the module run for whole milliseconds, and answers what was executed.
    static std::vector<Execution> run(std::uint64_t time);
    static std::vector<Execution> runUntil(std::uint64_t applicationTime);
};
