// Three one-shot timers whose expiry is handled in the thread "Match1msTask".
#pragma once

#include <cstdint>

inline constexpr std::uint8_t FIRST_SOFT_TIMER = 16;
inline constexpr std::uint8_t LAST_SOFT_TIMER = 18;

/// Runs with the timers locked: it may set and stop them.
using SoftTimerExpiry = void (*)(std::uint8_t id);

/// Makes the timers and their thread; called by the application start.
void SoftTimerInit();
/// (Re)starts a timer; 0 ms or an id that no timer has does nothing.
void HrdwSoftTimerSet(std::uint8_t id, std::uint32_t ms, SoftTimerExpiry expired);
void HrdwSoftTimerStop(std::uint8_t id);
