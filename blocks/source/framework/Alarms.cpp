/*
 * Keeps alarm records and the bits of the alarm summary in step as alarms come and go. Limit and
 * discrete alarms share turn, which marks each change as unreported. The block alarm has a path of
 * its own: one record stands for up to 16 error bits, so it is raised anew for each error that it
 * has not named yet.
 */
#include <blocks/Alarms.h>

#include <blocks/Resource.h>
#include <blocks/Shell.h>

#include <bit>
#include <cmath>

namespace blocks {

namespace {

/// Makes an alarm active or clear. One that nobody needs to see counts as acknowledged.
template <class Alarm, typename Value>
void turn(AlarmBit bit, Alarm& alarm, Value value, bool active, std::uint8_t priority,
          std::uint16_t ackOption, AlarmSummary& summary) {
    alarm.timeStamp = shellSide.ReadAppTime();
    alarm.subcode = 0;
    alarm.value = value;
    alarm.state = active ? ACTIVE_NOT_REPORTED : CLEAR_NOT_REPORTED;
    summary.current.set(bit, active);
    summary.unreported.set(bit, true);
    // A clear alarm keeps its acknowledgement as it was, so one that has ended may still wait for
    // it.
    if (active) {
        const bool acknowledged = (ackOption & bit) || priority <= 2;
        alarm.unacknowledged = acknowledged ? ACKNOWLEDGED : UNACKNOWLEDGED;
        summary.unacknowledged.set(bit, !acknowledged);
    }
}

} // namespace

void AlarmProcessing(const LimitAlarm& limit, float value, float hysteresis, AlarmSummary& summary,
                     std::uint16_t ackOption) {
    const AlarmBit bit = limit.bit;
    FloatAlarm& alarm = limit.alarm;
    // An infinite limit means that there is no limit, and is handled like a disabled alarm.
    if ((summary.disabled & bit) || std::isinf(limit.limit))
        return switchOff(bit, alarm, summary);
    const bool low = bit & (LO_LO_ALARM | LO_ALARM | DV_LO_ALARM);
    const bool active = low ? value <= limit.limit : value >= limit.limit;
    const bool clear = low ? value >= limit.limit + hysteresis : value <= limit.limit - hysteresis;
    const bool wasActive = alarm.state >= ACTIVE_REPORTED;
    // With a high limit of 80 and a hysteresis of 2 the alarm rises at 80, stays at 79 and clears
    // at 78. With a hysteresis of 0 a value of 80 meets both conditions; the last test keeps the
    // alarm from clearing then. A NaN value meets neither and changes nothing.
    if ((active && !wasActive) || (clear && wasActive && !active))
        setLimitAlarm(limit, value, active, summary, ackOption);
}

void setLimitAlarm(const LimitAlarm& limit, float value, bool active, AlarmSummary& summary,
                   std::uint16_t ackOption) {
    turn(limit.bit, limit.alarm, value, active, limit.priority, ackOption, summary);
}

void BlkAlmProcessing(std::uint16_t errors, bits16& named, DiscreteAlarm& alarm,
                      AlarmSummary* summary) {
    if (summary && (summary->disabled & BLOCK_ALARM)) {
        // Forgets the named errors, so those that still last are raised once the alarm is enabled
        // again.
        named = std::uint16_t{0};
        return switchOff(BLOCK_ALARM, alarm, *summary);
    }
    // An error that has gone may be raised again when it returns.
    named &= errors;
    const bool reports = reportsAlerts();
    const bool active = alarm.state >= ACTIVE_REPORTED;
    const auto setAlarm = [&](std::uint8_t state, int number) {
        alarm.state = state;
        alarm.timeStamp = shellSide.ReadAppTime();
        alarm.subcode = static_cast<std::uint16_t>(number);
        alarm.value = 0;
    };
    if (errors == 0 && summary)
        summary->current.set(BLOCK_ALARM, false);
    // The raise must be reported before the record may name another error or clear; otherwise
    // hosts would miss it.
    if (alarm.state == ACTIVE_NOT_REPORTED && reports)
        return;
    if (errors == 0) {
        if (active)
            setAlarm(reports ? CLEAR_NOT_REPORTED : CLEAR_REPORTED, alarm.subcode);
        if (active && summary)
            summary->unreported.set(BLOCK_ALARM, reports);
        return;
    }
    // When the error that the alarm names is over, another that lasts takes its place. Out of
    // service the alarm may be clear nevertheless.
    const auto unnamed = static_cast<std::uint16_t>(errors & ~named);
    const std::uint16_t enough = active ? 1 << alarm.subcode : ERR_OUT_OF_SERVICE;
    // Say the alarm names bit 3, and bits 1 and 3 are both named. While errors is 0x000A nothing
    // happens. When it falls to 0x0002, bit 3 is no longer there and the alarm is raised again
    // with subcode 1.
    if (unnamed == 0 && (errors & enough))
        return;
    // Names one error per call, the lowest bit first. The argument is not 0 here, so the number is
    // at most 15.
    const int number = std::countr_zero(unnamed != 0 ? unnamed : errors);
    named |= static_cast<std::uint16_t>(1 << number);
    alarm.unacknowledged = ACKNOWLEDGED;
    setAlarm(reports ? ACTIVE_NOT_REPORTED : ACTIVE_REPORTED, number);
    if (summary) {
        summary->current.set(BLOCK_ALARM, true);
        summary->unacknowledged.set(BLOCK_ALARM, false);
        summary->unreported.set(BLOCK_ALARM, reports);
    }
}

void setDiscreteAlarm(const Block& block, const DiscreteAlarmUse& use, std::uint8_t value,
                      bool active) {
    // The block's type must have an alarm summary, as the pointer is not tested.
    turn(DISCRETE_ALARM, use.alarm, value, active, use.priority, use.ackOption,
         *alarmSummaryOf(block));
}

void endAlarm(AlarmHead& alarm) {
    if (alarm.state >= ACTIVE_REPORTED)
        alarm.timeStamp = shellSide.ReadAppTime();
    alarm.unacknowledged = ACKNOWLEDGED;
    // Leaves the summary's bits to the caller. Hosts that were told of the alarm still get its
    // end, as untold also looks at told.vcr.
    alarm.state = CLEAR_REPORTED;
}

} // namespace blocks
