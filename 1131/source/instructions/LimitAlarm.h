// The rule of a limit alarm, whose output is its own memory.
#pragma once

#include <1131/Operands.h>

#include <cmath>

namespace ladder {

enum AlarmType : std::uint32_t { LOW_ALARM, HIGH_ALARM, BAND_ALARM };
inline constexpr char ALARM_TYPE[] = "type (0 low, 1 high, 2 within the band) of alarm";

/// A byte that is neither on nor off stays as it is.
inline void switchAlarm(const Bool& alarm, bool sets, bool clears) {
    if (alarm == BOOL_OFF && sets)
        alarm = BOOL_ON;
    else if (alarm == BOOL_ON && clears)
        alarm = BOOL_OFF;
}

/// For a band the hysteresis is its half-width. Other types change nothing.
inline void watchLimit(const Bool& alarm, std::uint32_t type, float value, float limit,
                       float hysteresis) {
    const float distance = std::fabs(value - limit);
    if (type == LOW_ALARM)
        switchAlarm(alarm, (value < limit), (value > limit + hysteresis));
    else if (type == HIGH_ALARM)
        switchAlarm(alarm, (value > limit), (value < limit - hysteresis));
    else if (type == BAND_ALARM)
        switchAlarm(alarm, distance <= hysteresis, distance > hysteresis);
}

} // namespace ladder
