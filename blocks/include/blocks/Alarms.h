// Alarms of a block: what becomes of the alarm's record, of ALARM_SUM and of the hosts that watch
// it when an alarm is raised or cleared.
#pragma once

#include <blocks/BlockType.h>
#include <blocks/Shell.h>

namespace blocks {

/// A limit alarm of a block, for one evaluation.
struct LimitAlarm {
    AlarmBit bit;
    FloatAlarm& alarm;
    std::uint8_t priority;
    float limit;
};

/// Raises or clears a limit alarm by the value; the hysteresis is in the value's units. Answers
/// what to tell the hosts.
AlertMessage AlarmProcessing(const LimitAlarm& limit, float value, float hysteresis,
                             AlarmSummary& summary, std::uint16_t ackOption);

/// Makes a limit alarm active or clear, whatever it was, for a block that judges the value itself.
/// Answers what its priority asks to tell the hosts, whether or not the resource reports alerts.
AlertMessage setLimitAlarm(const LimitAlarm& limit, float value, bool active, AlarmSummary& summary,
                           std::uint16_t ackOption);

/// Reports one change of BLOCK_ERR through BLOCK_ALM; the others wait in `pending` for the next
/// executions. `summary` is null in a block without one. Answers what to tell the hosts.
AlertMessage BlkAlmProcessing(std::uint16_t oldErrors, std::uint16_t newErrors, bits16& pending,
                              DiscreteAlarm& alarm, AlarmSummary* summary);

/// What a block keeps for an alarm on a discrete value, or on the removal of the write lock,
/// besides ALARM_SUM.
struct DiscreteAlarmUse {
    ParameterName name;
    DiscreteAlarm& alarm;
    std::uint8_t priority;
    std::uint16_t ackOption;
};

/// Makes the alarm active or clear, whatever it was, and tells the hosts unless ALARM_SUM disables
/// it.
void setDiscreteAlarm(const Block& block, const DiscreteAlarmUse& use, std::uint8_t value,
                      bool active);

/// Leaves nothing of an alarm that is disabled.
template <class Alarm>
void switchOff(AlarmBit bit, Alarm& alarm, AlarmSummary& summary) {
    alarm.unacknowledged = ACKNOWLEDGED;
    alarm.state = CLEAR_REPORTED;
    summary.current.set(bit, false);
    summary.unacknowledged.set(bit, false);
    summary.unreported.set(bit, false);
}

/// Tells the hosts of the alarm in the parameter of that name, if there is something to tell.
void tellHosts(const Block& block, ParameterName alarm, AlertMessage message);

} // namespace blocks
