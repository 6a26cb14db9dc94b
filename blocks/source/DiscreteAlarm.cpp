#include <blocks/DiscreteAlarm.h>

#include <APShell/Alerts.h>
#include <blocks/Resource.h>

void setDiscreteAlarm(const Block& block, const DiscreteAlarmUse& use, std::uint8_t value,
                      bool active) {
    AlarmSummary& summary = *alarmSummaryOf(block);
    use.alarm.state = active ? ACTIVE_NOT_REPORTED : CLEAR_NOT_REPORTED;
    use.alarm.timeStamp = ReadAppTime();
    use.alarm.subcode = 0;
    use.alarm.value = value;
    summary.current.set(DISCRETE_ALARM, active);
    summary.unreported.set(DISCRETE_ALARM, true);
    if (active) {
        const bool acknowledged = (use.ackOption & DISCRETE_ALARM) || use.priority <= 2;
        use.alarm.unacknowledged = acknowledged ? ACKNOWLEDGED : UNACKNOWLEDGED;
        summary.unacknowledged.set(DISCRETE_ALARM, !acknowledged);
    }
    if (use.priority >= 2 && reportsAlerts() && !(summary.disabled & DISCRETE_ALARM))
        FbsAlertNotifyReq(active ? AlertMessage::Raised : AlertMessage::Cleared,
                          block.type.indexOf(use.name), block.slot);
}
