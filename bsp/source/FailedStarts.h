// The two digits that a reset hands on, and who changes them.
#pragma once

#include <bsp/Reset.h>

namespace kernel {

/// For the program that a reset starts. Callable from a signal handler.
void handOnFailedStarts(bsp::ResetCause cause);

enum class MemoryToUse {
    Kept,
    New,      ///< what is kept is suspected, and put aside
    PutAside, ///< what was suspected is taken back
};
MemoryToUse memoryToUse();
/// That is done, and no later start does it again.
void memoryIsInUse();
/// What is suspected could not be put aside. The next fault leads to another try.
void memoryStaysInUse();

} // namespace kernel
