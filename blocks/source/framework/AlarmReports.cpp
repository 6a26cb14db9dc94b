/*
 * Decides whether hosts must be sent a report about one alarm of a block, and books what became of
 * it. untold compares the alarm's record with what toldActive keeps for it and answers a report,
 * or an empty one. noteSent has to come before noteConfirmed, as it marks the alarm unreported
 * again. noteConfirmed and noteUnheard compare the report with the record, since the alarm may
 * have changed in the meantime. The state lies in the block, so nothing is kept here between
 * calls.
 */
#include <blocks/AlarmReports.h>

#include <blocks/Resource.h>

namespace blocks {

namespace {

/// Stands in ToldAlarm for a report that may have reached nobody.
constexpr std::uint16_t NO_CODE = 0xFFFF;

bool isEvent(const Alarm& alarm) {
    return alarm.kind == Alert::Update || alarm.kind == Alert::DeviceStatus;
}

/// The alarm's bit in ALARM_SUM; 0 for an event.
std::uint16_t summaryBit(Alert kind) {
    switch (kind) {
    case Alert::Lo:
        return LO_ALARM;
    case Alert::Hi:
        return HI_ALARM;
    case Alert::LoLo:
        return LO_LO_ALARM;
    case Alert::HiHi:
        return HI_HI_ALARM;
    case Alert::DvLo:
        return DV_LO_ALARM;
    case Alert::DvHi:
        return DV_HI_ALARM;
    case Alert::Discrete:
    case Alert::Write:
        return DISCRETE_ALARM;
    case Alert::Block:
        return BLOCK_ALARM;
    default:
        return 0;
    }
}

/// An alarm with what its block keeps for it.
struct Kept {
    // Dereferences what find answers, so the slot must be occupied and the parameter declared. The
    // members refer to the block's own storage: a change to them changes the block.
    explicit Kept(const Alarm& of)
        : alarm(of), block(blockAt(of.slot)), row(*block.type.find(of.parameter)),
          record(*reinterpret_cast<AlarmHead*>(row.place(block, of.parameter))),
          told(block.dynamicArea.toldActive[of.place]) {}

    // Rests on the order of the states: both clear ones lie below ACTIVE_REPORTED.
    bool isActive() const { return !isEvent(alarm) && record.state >= ACTIVE_REPORTED; }
    bool isDisabled() const {
        const AlarmSummary* summary = alarmSummaryOf(block);
        const bool inSummary = alarm.kind != Alert::Block || block.type.blockAlarmInSummary;
        return summary && inSummary && (summary->disabled & summaryBit(alarm.kind));
    }
    AlarmReport says() const {
        const AlertMessage message = isEvent(alarm) ? AlertMessage::UpdateEvent
                                     : isActive()   ? AlertMessage::Raised
                                                    : AlertMessage::Cleared;
        return {message, record.timeStamp, record.code};
    }
    void setReported(bool reported) {
        // Changes only whether the state counts as reported: an active alarm stays active and a
        // clear one stays clear.
        record.state = isActive() ? reported ? ACTIVE_REPORTED : ACTIVE_NOT_REPORTED
                       : reported ? CLEAR_REPORTED
                                  : CLEAR_NOT_REPORTED;
        if (AlarmSummary* summary = alarmSummaryOf(block))
            summary->unreported.set(summaryBit(alarm.kind), !reported);
    }

    const Alarm& alarm;
    const Block block;
    const Parameter& row;
    AlarmHead& record;
    ToldAlarm& told;
};

/// Another block may have the slot by now.
bool exists(const Alarm& alarm) {
    if (alarm.kind == Alert::None || !isOccupied(alarm.slot))
        return false;
    const Parameter* const row = blockAt(alarm.slot).type.find(alarm.parameter);
    return row && row->alert == alarm.kind;
}

} // namespace

std::array<Alarm, MOST_ALARMS> declaredAlarms(std::uint8_t slot) {
    std::array<Alarm, MOST_ALARMS> alarms{};
    if (!isOccupied(slot))
        return alarms;
    const BlockType& type = blockAt(slot).type;
    std::uint8_t place = 0;
    for (std::uint16_t i = 0; const Parameter* parameter = type.find(i); ++i)
        if (parameter->alert != Alert::None) {
            // The place is the index into toldActive and counts alerts only: alerts at parameters
            // 4 and 9 get places 0 and 1.
            alarms[place] = {slot, place, i, type.indexOf(parameter->priority), parameter->alert};
            ++place;
        }
    return alarms;
}

std::uint8_t priorityOf(const Alarm& alarm) {
    // An alarm without a priority parameter has just enough priority to pass the threshold in
    // untold.
    if (alarm.priority == 0)
        return LOWEST_REPORTED_PRIORITY;
    const Block block = blockAt(alarm.slot);
    return *block.type.find(alarm.priority)->place(block, alarm.priority);
}

AlarmReport untold(const Alarm& alarm, std::uint16_t vcr) {
    static_assert(int{UPDATE_NOT_REPORTED} == int{CLEAR_NOT_REPORTED});
    if (!exists(alarm))
        return {};
    const Kept kept(alarm);
    if (!isWanted(kept.row))
        return {};
    const std::uint8_t state = kept.record.state;
    const bool unreported = state == CLEAR_NOT_REPORTED || state == ACTIVE_NOT_REPORTED;
    // Other hosts than those that were told know nothing of the alarm. One that ended without a
    // report, as in a block that went out of service, is still active for those.
    const bool differs =
        vcr != 0 && !isEvent(alarm) &&
        (kept.isActive() ? kept.told.vcr != vcr || kept.told.code != kept.record.code
                         : kept.told.vcr != 0);
    // With state ACTIVE_REPORTED, code 5 and told {3, 5}, a call with vcr 3 stops here, while one
    // with vcr 4 goes on and reports the alarm again. With vcr 0 the state alone decides.
    if (!unreported && !differs)
        return {};
    // Who was told that the alarm is active is told the end, whatever its priority is by then.
    const bool ends = kept.says().message == AlertMessage::Cleared && kept.told.vcr != 0;
    // A disabled alarm is held back only while it is active; its end can still go out.
    if ((priorityOf(alarm) < LOWEST_REPORTED_PRIORITY && !ends) ||
        (kept.isActive() && kept.isDisabled()))
        return {};
    return kept.says();
}

bool endMatters(const Alarm& alarm, std::uint16_t vcr) {
    if (!exists(alarm))
        return false;
    const Kept kept(alarm);
    return kept.told.vcr != 0 || (vcr != 0 && kept.record.unacknowledged == UNACKNOWLEDGED);
}

void noteSent(const Alarm& alarm, const AlarmReport& report, std::uint16_t vcr) {
    if (report.message != AlertMessage::Raised || vcr == 0)
        return;
    Kept kept(alarm);
    // Keeps the code that was sent, not the record's: if the record has moved from code 5 to 6
    // since, untold finds the difference and reports again.
    kept.told = {vcr, report.code};
    kept.setReported(false);
}

void noteConfirmed(const Alarm& alarm, const AlarmReport& report) {
    if (!exists(alarm))
        return;
    Kept kept(alarm);
    if (report.message == AlertMessage::Cleared)
        kept.told = {};
    // A Raised report that is confirmed after the alarm has cleared no longer matches, so the end
    // stays unreported and untold can still offer it.
    if (kept.says() == report)
        kept.setReported(true);
}

void noteUnheard(const Alarm& alarm, const AlarmReport& report) {
    if (!exists(alarm) || Kept(alarm).says() != report)
        return;
    Kept kept(alarm);
    // From here on untold answers nothing for vcr 0, instead of offering the same report again and
    // again.
    kept.setReported(true);
    kept.told.code = NO_CODE; // hosts that come back are told
    kept.record.unacknowledged = ACKNOWLEDGED;
    if (AlarmSummary* summary = alarmSummaryOf(kept.block))
        summary->unacknowledged.set(summaryBit(alarm.kind), false);
}

} // namespace blocks
