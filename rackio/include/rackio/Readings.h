// What the ladder has read since it began.
//
// A program begins after a start, a stop, a freeze and a take-over, and with modules that the one
// before did not use. What stands in its records was read before that, or never: one scan on it can
// start or stop a motor for good. So the program waits until each module has been read, or has
// turned out to be missing. Local ones are read with the next scan-in, if they answer at once.
// Frozen inputs keep what has been read. Those that no program has had are read once, all the same,
// and while the program is stopped, too.
//
// The blocks cannot wait. Their values are bad until then.
#pragma once

#include <cstdint>

/// From one scan-in to the next while the ladder waits.
inline constexpr std::uint32_t IOS_WAITING_SCAN_MS = 10;

/// The ladder takes part in the next scan-in, and has not in the one before.
void IOSLadderBegins();
/// Asked after each scan-in. A module that never tells anything is awaited once, for 3 s.
bool IOSLadderWaits();
