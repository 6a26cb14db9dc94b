// The clocks of the function block application.
//
// Node time counts from power on. Application time follows the plant's clock: it is the time in
// which macrocycles start and alarms are stamped. Both count 1/32 ms.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t TICKS_PER_MS = 32;

/// Node time.
std::uint64_t DltfpDlTime31msc();
/// Application time.
std::uint64_t ReadAppTime();
/// Sets the application time, in 1/32 ms since 1972.
void FbsTimeSync(std::uint64_t applicationTime);

/// A stamp in units of 25 ns, and the milliseconds since one.
std::uint64_t Read25nsTimerClock();
float GetElapsed25nsTimerClock(std::uint64_t stamp);
