// Discrete alarms: a block's alarm on a discrete value, or on the removal of the write lock.
#pragma once

#include <blocks/BlockType.h>

/// What a block keeps for its discrete alarm besides ALARM_SUM.
struct DiscreteAlarmUse {
    ParameterName name;
    DiscreteAlarm& alarm;
    std::uint8_t priority;
    std::uint16_t ackOption;
};

/// Makes the alarm active or clear, whatever it was, and reports it unless ALARM_SUM disables it.
void setDiscreteAlarm(const Block& block, const DiscreteAlarmUse& use, std::uint8_t value,
                      bool active);
