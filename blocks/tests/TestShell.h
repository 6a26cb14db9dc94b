// What lies around the blocks, for tests that link neither the shell nor the rack: it notes what
// the blocks ask of it and answers what the test sets.
#pragma once

#include <APShell/Alerts.h>

#include <vector>

namespace testShell {

struct Alert {
    AlertMessage message;
    std::uint16_t relativeIndex;
};
inline std::vector<Alert> alerts;
inline std::uint64_t applicationTime = 0;
inline bool inputsLinked = false;
inline float elapsed = 0; ///< milliseconds that an execution took

inline bool supplyFailed = false; ///< of a rack
inline int downloads = 0;         ///< of the blocks' I/O configuration

} // namespace testShell
