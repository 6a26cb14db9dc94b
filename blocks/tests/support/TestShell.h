// A shell for tests of blocks, connected by including it: it notes what the blocks ask of it and
// answers what the test sets.
#pragma once

#include <blocks/Shell.h>

namespace testShell {

inline std::uint64_t applicationTime = 0;
inline bool inputsLinked = false;
inline float elapsed = 0; ///< milliseconds that an execution took

inline const blocks::ShellSide& connected = blocks::shellSide = {
    .ReadAppTime = [] { return applicationTime; },
    .GetElapsed25nsTimerClock = [](auto) { return elapsed; },
    .FbsCheckInputLinked = [](auto, auto) { return inputsLinked; },
    .isInputFed = [](auto, auto) { return inputsLinked; },
};

} // namespace testShell
