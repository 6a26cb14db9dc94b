#include <blocks/Alarms.h>

#include <blocks/Resource.h>
#include <blocks/Shell.h>

#include <bit>
#include <cmath>

namespace blocks {

namespace {

/// Makes an alarm active or clear. One that nobody needs to see counts as acknowledged. Answers
/// what its priority asks to tell the hosts.
template <class Alarm, typename Value>
AlertMessage turn(AlarmBit bit, Alarm& alarm, Value value, bool active, std::uint8_t priority,
                  std::uint16_t ackOption, AlarmSummary& summary) {
    alarm.timeStamp = shellSide.ReadAppTime();
    alarm.subcode = 0;
    alarm.value = value;
    alarm.state = active ? ACTIVE_NOT_REPORTED : CLEAR_NOT_REPORTED;
    summary.current.set(bit, active);
    summary.unreported.set(bit, true);
    if (active) {
        const bool acknowledged = (ackOption & bit) || priority <= 2;
        alarm.unacknowledged = acknowledged ? ACKNOWLEDGED : UNACKNOWLEDGED;
        summary.unacknowledged.set(bit, !acknowledged);
    }
    if (priority < 2)
        return AlertMessage::None;
    return active ? AlertMessage::Raised : AlertMessage::Cleared;
}

} // namespace

AlertMessage AlarmProcessing(const LimitAlarm& limit, float value, float hysteresis,
                             AlarmSummary& summary, std::uint16_t ackOption) {
    const AlarmBit bit = limit.bit;
    FloatAlarm& alarm = limit.alarm;
    if ((summary.disabled & bit) || std::isinf(limit.limit)) {
        switchOff(bit, alarm, summary);
        return AlertMessage::None;
    }
    const bool low = bit & (LO_LO_ALARM | LO_ALARM | DV_LO_ALARM);
    const bool active = low ? value <= limit.limit : value >= limit.limit;
    const bool clear = low ? value >= limit.limit + hysteresis : value <= limit.limit - hysteresis;
    const bool wasActive = alarm.state >= ACTIVE_REPORTED;
    if (!(active && !wasActive) && !(clear && wasActive && !active))
        return AlertMessage::None;
    const AlertMessage message = setLimitAlarm(limit, value, active, summary, ackOption);
    return reportsAlerts() ? message : AlertMessage::None;
}

AlertMessage setLimitAlarm(const LimitAlarm& limit, float value, bool active, AlarmSummary& summary,
                           std::uint16_t ackOption) {
    return turn(limit.bit, limit.alarm, value, active, limit.priority, ackOption, summary);
}

AlertMessage BlkAlmProcessing(std::uint16_t oldErrors, std::uint16_t newErrors, bits16& pending,
                              DiscreteAlarm& alarm, AlarmSummary* summary) {
    if (summary && (summary->disabled & BLOCK_ALARM)) {
        switchOff(BLOCK_ALARM, alarm, *summary);
        return AlertMessage::None;
    }
    const std::uint16_t changes = (oldErrors ^ newErrors) | pending;
    if (changes == 0)
        return AlertMessage::None;
    // What went away waits until no error is left, so it must not keep new ones waiting.
    const std::uint16_t appeared = changes & newErrors;
    const int number = std::countr_zero(appeared ? appeared : changes);
    const auto change = static_cast<std::uint16_t>(1 << number);
    const bool reports = reportsAlerts();
    const auto record = [&](std::uint8_t state) {
        alarm.state = state;
        alarm.timeStamp = shellSide.ReadAppTime();
        alarm.subcode = static_cast<std::uint16_t>(number);
        alarm.value = 0;
    };

    if (newErrors & change) {
        if (reports && alarm.state >= ACTIVE_REPORTED) {
            pending = changes;
            return AlertMessage::None;
        }
        pending = changes & ~change;
        alarm.unacknowledged = ACKNOWLEDGED;
        record(reports ? ACTIVE_NOT_REPORTED : ACTIVE_REPORTED);
        if (summary) {
            summary->current.set(BLOCK_ALARM, true);
            summary->unacknowledged.set(BLOCK_ALARM, false);
            summary->unreported.set(BLOCK_ALARM, reports);
        }
        return reports ? AlertMessage::Raised : AlertMessage::None;
    }

    const bool unreported = alarm.state == ACTIVE_NOT_REPORTED || alarm.state == CLEAR_NOT_REPORTED;
    const bool waits = unreported || newErrors != 0;
    pending = waits ? changes : static_cast<std::uint16_t>(changes & ~change);
    if (!waits)
        record(reports ? CLEAR_NOT_REPORTED : CLEAR_REPORTED);
    if (summary && newErrors == 0) {
        summary->current.set(BLOCK_ALARM, false);
        summary->unreported.set(BLOCK_ALARM, reports);
    }
    return !waits && reports ? AlertMessage::Cleared : AlertMessage::None;
}

void tellHosts(const Block& block, ParameterName alarm, AlertMessage message) {
    if (message != AlertMessage::None)
        shellSide.FbsAlertNotifyReq(message, block.type.indexOf(alarm), block.slot);
}

void setDiscreteAlarm(const Block& block, const DiscreteAlarmUse& use, std::uint8_t value,
                      bool active) {
    AlarmSummary& summary = *alarmSummaryOf(block);
    const AlertMessage message =
        turn(DISCRETE_ALARM, use.alarm, value, active, use.priority, use.ackOption, summary);
    if (reportsAlerts() && !(summary.disabled & DISCRETE_ALARM))
        tellHosts(block, use.name, message);
}

} // namespace blocks
