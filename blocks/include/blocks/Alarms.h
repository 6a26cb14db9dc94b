// Alarms of a block: what becomes of the alarm's record and of ALARM_SUM when an alarm is raised or
// cleared. Hosts are told what the record says (AlarmReports.h).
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

/// Raises or clears a limit alarm by the value; the hysteresis is in the value's units.
void AlarmProcessing(const LimitAlarm& limit, float value, float hysteresis, AlarmSummary& summary,
                     std::uint16_t ackOption);

/// Makes a limit alarm active or clear, whatever it was, for a block that judges the value itself.
void setLimitAlarm(const LimitAlarm& limit, float value, bool active, AlarmSummary& summary,
                   std::uint16_t ackOption);

/// Has BLOCK_ALM name an error of BLOCK_ERR that it has not named yet: one in an execution, and the
/// next when that is reported. `named` are those that it has named since they appeared; `summary`
/// is null in a block without one.
void BlkAlmProcessing(std::uint16_t errors, bits16& named, DiscreteAlarm& alarm,
                      AlarmSummary* summary);

/// What a block keeps for an alarm on a discrete value, or on the removal of the write lock,
/// besides ALARM_SUM.
struct DiscreteAlarmUse {
    DiscreteAlarm& alarm;
    std::uint8_t priority;
    std::uint16_t ackOption;
};

/// Makes the alarm active or clear, whatever it was.
void setDiscreteAlarm(const Block& block, const DiscreteAlarmUse& use, std::uint8_t value,
                      bool active);

/// Ends an alarm without a report of its own; who was told that it is active is told the end.
void endAlarm(AlarmHead& alarm);

/// Leaves nothing of an alarm that is disabled.
template <class Alarm>
void switchOff(AlarmBit bit, Alarm& alarm, AlarmSummary& summary) {
    endAlarm(reinterpret_cast<AlarmHead&>(alarm));
    summary.current.set(bit, false);
    summary.unacknowledged.set(bit, false);
    summary.unreported.set(bit, false);
}

} // namespace blocks
