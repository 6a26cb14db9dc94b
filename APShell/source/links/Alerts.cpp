// Every alarm or event parameter has a small state machine. An alert that is to be sent takes the
// alert object of its kind and keeps it until a host confirms, or until it is released because
// nobody is linked who could. What a block marks meanwhile waits for that moment.
//
// "FB-TSK", "SEND_IR", "OdTask" and "Cyclic1s Task" all come here without a lock: each of them
// finishes its changes before it logs or sends.

#include <APShell/Alerts.h>

#include "Log.h"
#include "links/AlertObjects.h"
#include "links/LinkLists.h"
#include <APShell/ApplicationTime.h>
#include <HseNma/NmibRecords.h>
#include <HseOd/ObjectServer.h>
#include <blocks/FBAccess.h>
#include <blocks/Resource.h>
#include <blocks/names/Device.h>

using namespace blocks;

namespace shell {

AnalogAlert analogAlert;
DiscreteAlert discreteAlert;
UpdateAlert updateAlert;
DeviceStatusAlert deviceStatusAlert;

namespace {

constexpr std::uint8_t LOWEST_REPORTED_PRIORITY = 2;

enum class State : std::uint8_t {
    Idle = 1,
    ToBeSent = 2,
    Sent = 3,           ///< it holds its alert object
    Active = 4,         ///< confirmed while the alarm is active
    Unacknowledged = 5, ///< confirmed, and an operator has still to acknowledge it
};

struct Alarm {
    std::uint8_t slot = NO_SLOT;
    std::uint16_t parameter = 0; ///< relative index; 0: this place is not used
    std::uint16_t priority = 0;  ///< relative index; 0: it has the lowest one that is reported
    Alert kind = Alert::None;
    State state = State::Idle;
    AlertMessage mark = AlertMessage::None;    ///< not taken yet
    AlertMessage message = AlertMessage::None; ///< taken last
    bool unacknowledged = false;

    bool active() const { return message == AlertMessage::Raised; }
    std::uint16_t index() const { return FbsGetIdxFromPosAndRelIdx(slot, parameter); }
};
std::array<std::array<Alarm, 8>, BLOCK_SLOTS> aasFbsAlert;

/// Its place among those of its block, for the log.
int placeOf(const Alarm& alarm) {
    return static_cast<int>(&alarm - aasFbsAlert[alarm.slot].data());
}

struct AlertObject {
    hse::Bytes value;
    Alarm* holder = nullptr;
    std::uint8_t eventNumber = 0;
    std::uint32_t countdown = 0; ///< s
};
enum : std::size_t { ANALOG, DISCRETE, UPDATE, DEVICE_STATUS };
AlertObject sAlertObj[ALERT_OBJECTS.count] = {
    {hse::bytesOf(analogAlert)},
    {hse::bytesOf(discreteAlert)},
    {hse::bytesOf(updateAlert)},
    {hse::bytesOf(deviceStatusAlert)},
};
AlertVcrs vcrs;
std::uint8_t ucAlertCounter = 0;
/// An alert may be waiting whose object is free.
bool reportDue = false;

std::size_t objectFor(Alert kind) {
    if (kind <= Alert::DvHi)
        return ANALOG;
    if (kind == Alert::DeviceStatus)
        return DEVICE_STATUS;
    const bool discrete = kind == Alert::Discrete || kind == Alert::Block || kind == Alert::Write;
    return discrete ? DISCRETE : UPDATE;
}

Alarm* find(std::uint16_t relativeIndex, std::uint8_t slot) {
    if (slot >= BLOCK_SLOTS || relativeIndex == 0)
        return nullptr;
    const auto found = std::ranges::find(aasFbsAlert[slot], relativeIndex, &Alarm::parameter);
    return found == aasFbsAlert[slot].end() ? nullptr : &*found;
}

std::uint8_t priorityOf(const Alarm& alarm) {
    std::uint8_t priority = LOWEST_REPORTED_PRIORITY;
    if (alarm.priority != 0)
        readParameter(alarm.slot, alarm.priority, SUB_WHOLE, priority);
    return priority;
}

// --- the end of an alert -------------------------------------------------------------------------

void freeObject(const Alarm& alarm) {
    AlertObject& object = sAlertObj[objectFor(alarm.kind)];
    if (object.holder != &alarm)
        return;
    object.holder = nullptr;
    reportDue = true;
}

/// Keeps only what the block has marked.
void forget(Alarm& alarm) {
    freeObject(alarm);
    alarm.state = State::Idle;
    alarm.message = AlertMessage::None;
    alarm.unacknowledged = false;
}

/// Tells the block that its alarm is reported, unless the block has said something newer.
bool tellReported(const Alarm& alarm) {
    if (alarm.mark != AlertMessage::None)
        return false;
    writeParameter(alarm.slot, alarm.parameter, SUB_INTERNAL,
                   std::uint8_t{alarm.active() ? ACTIVE_REPORTED : CLEAR_REPORTED});
    return true;
}

/// Ends an alert that no host is going to confirm, or to acknowledge.
void FbsDeallocAlert(Alarm& alarm) {
    freeObject(alarm);
    alarm.state = alarm.active() ? State::Active : State::Idle;
    if (tellReported(alarm))
        writeParameter(alarm.slot, alarm.parameter, 1, std::uint8_t{ACKNOWLEDGED});
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsDeallocAlert - ucBlkN = %d, AlertParm = %d", alarm.slot, alarm.parameter);
}

void acknowledge(Alarm& alarm) {
    alarm.unacknowledged = false;
    if (alarm.state == State::Unacknowledged)
        alarm.state = State::Idle;
}

// --- marks ---------------------------------------------------------------------------------------

bool canTakeMark(const Alarm& alarm) {
    return alarm.mark != AlertMessage::None && alarm.state != State::Sent;
}

void FbsAlertStateMachine(Alarm& alarm, AlertMessage mark) {
    const bool cleared = mark == AlertMessage::Cleared;
    if (priorityOf(alarm) < LOWEST_REPORTED_PRIORITY) {
        if (cleared)
            forget(alarm);
        return;
    }
    const bool atRest = alarm.state == State::Idle || alarm.state == State::Unacknowledged;
    if (cleared ? alarm.state == State::Active : atRest) {
        alarm.message = mark;
        alarm.unacknowledged |= !cleared;
        alarm.state = State::ToBeSent;
        reportDue = true;
    } else if (mark != AlertMessage::UpdateEvent && alarm.state != State::Unacknowledged) {
        // As far as the hosts know, the alarm is like that already.
        alarm.message = mark;
        FbsDeallocAlert(alarm);
    }
}

/// Takes up an alarm where its parameter says that the hosts were left.
void resume(Alarm& alarm) {
    constexpr std::uint8_t ALARM_STATE = 2;
    std::uint8_t state = 0;
    if (alarm.parameter == 0 || objectFor(alarm.kind) == UPDATE)
        return;
    readParameter(alarm.slot, alarm.parameter, ALARM_STATE, state);
    if (state == ACTIVE_REPORTED || state == CLEAR_NOT_REPORTED) {
        alarm.state = State::Active;
        alarm.message = AlertMessage::Raised;
    }
    if (state == ACTIVE_NOT_REPORTED)
        alarm.mark = AlertMessage::Raised;
    if (state == CLEAR_NOT_REPORTED)
        alarm.mark = AlertMessage::Cleared;
}

// --- sending -------------------------------------------------------------------------------------

/// Makes the alert in its object; false while the block cannot be read.
bool EvNotification2Nbo(const Alarm& alarm) {
    std::array<std::uint8_t, sizeof(DeviceStatusAlert)> room;
    ByteReader in(readValue(alarm.index(), room));
    if (in.left() == 0)
        return false;
    in.skip(2); // acknowledged, and its state
    const AlertHead head{.block = FbsGetIdxFromPosAndRelIdx(alarm.slot, 0),
                         .alertKey = blockAt(alarm.slot).staticArea.alertKey,
                         .standardType = static_cast<std::uint8_t>(alarm.kind),
                         .messageType = static_cast<std::uint8_t>(alarm.message),
                         .priority = priorityOf(alarm),
                         .timeStamp = in.take<be64>()};
    const auto code = in.take<be16>();
    switch (objectFor(alarm.kind)) {
    case ANALOG:
        analogAlert = {head, code, in.take<befloat>(), alarm.parameter};
        break;
    case DISCRETE:
        discreteAlert = {head, code, in.byte(), alarm.parameter};
        break;
    case UPDATE:
        updateAlert = {head, code, in.take<be16>().get()};
        break;
    default:
        deviceStatusAlert = {head, code, in.take<decltype(DeviceStatusAlert::status)>(),
                             alarm.parameter};
    }
    return true;
}

/// The resource block's CONFIRM_TIME in whole seconds, at least one.
std::uint32_t confirmTime() {
    be32 time = 0;
    if (isOccupied(0))
        readParameter(0, blockAt(0).type.indexOf(names::CONFIRM_TIME), SUB_WHOLE, time);
    return std::max<std::uint32_t>(time / (1000 * TICKS_PER_MS), 1);
}

void FbsAlertSendNotifyReq(std::size_t number) {
    AlertObject& object = sAlertObj[number];
    object.countdown = confirmTime();
    hse::FbapHseEventNotificationReq(
        {.vcr = vcrs[number],
         .index = static_cast<std::uint32_t>(ALERT_OBJECTS.first + number),
         .eventNumber = object.eventNumber,
         .data = object.value});
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertSendNotifyReq - Set Timeout for AlertObj = %zu, Timeout = %u", number,
                  object.countdown);
}

void report(Alarm& alarm) {
    const std::size_t number = objectFor(alarm.kind);
    AlertObject& object = sAlertObj[number];
    if (logs(LOG_DEBUG))
        UdpLogMsg(
            "FbsAlertReport - Unsent Alert j = %d, AlertN = %d, MsgType = %d, Idx = %d, State = %d",
            alarm.slot, placeOf(alarm), static_cast<int>(alarm.message), alarm.index(),
            static_cast<int>(alarm.state));
    if (object.holder || alarm.state != State::ToBeSent)
        return;
    if (!EvNotification2Nbo(alarm)) {
        reportDue = true;
        return;
    }
    object.holder = &alarm;
    object.eventNumber = ++ucAlertCounter;
    alarm.state = State::Sent;
    FbsAlertSendNotifyReq(number);
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertReport - Vacancy Alert info i = %zu, Type = %d, StdType = %d", number,
                  number == DEVICE_STATUS ? 5 : static_cast<int>(number) + 1,
                  static_cast<int>(alarm.kind));
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertReport - Call FbsAlertSendNotifyReq AlObj = %zu, Vcr = %d, Link = 0, "
                  "BlkN = %d, Idx = %d",
                  number, vcrs[number], alarm.slot, alarm.index());
}

void FbsAlertReport() {
    if (!std::exchange(reportDue, false))
        return;
    for (auto& alarms : aasFbsAlert)
        for (Alarm& alarm : alarms)
            if (alarm.state == State::ToBeSent)
                report(alarm);
}

} // namespace

void routeAlerts(const AlertVcrs& linked) {
    ucAlertCounter = 0;
    if (std::exchange(vcrs, linked) != linked)
        for (auto& alarms : aasFbsAlert)
            std::ranges::for_each(alarms, forget);
}

bool hasAlerts(std::uint8_t slot) {
    return reportDue || std::ranges::any_of(aasFbsAlert[slot], canTakeMark);
}

void FbsAlertProcessingTask(std::uint8_t slot) {
    for (Alarm& alarm : aasFbsAlert[slot]) {
        if (!canTakeMark(alarm))
            continue;
        const AlertMessage mark = std::exchange(alarm.mark, AlertMessage::None);
        FbsAlertStateMachine(alarm, mark);
        if (logs(LOG_DEBUG))
            UdpLogMsg("FbsAlertProcessingTask - Processing Alert i = %d after state machine, "
                      "Msg = %d, Idx = %d, BlkN = %d, State = %d",
                      placeOf(alarm), static_cast<int>(mark), alarm.index(), slot,
                      static_cast<int>(alarm.state));
    }
    FbsAlertReport();
}

void FbsAlertTimeout() {
    for (std::size_t number = 0; number < std::size(sAlertObj); ++number) {
        AlertObject& object = sAlertObj[number];
        if (!object.holder || --object.countdown != 0)
            continue;
        Alarm& alarm = *object.holder;
        if (hse::CONFIGURED_VCRS.hasEntry(vcrs[number]))
            FbsAlertSendNotifyReq(number);
        else
            FbsDeallocAlert(alarm);
        if (logs(LOG_DEBUG))
            UdpLogMsg("FbsAlertTimeoutProcessing - Timeout for AlertObj = %zu, Timeout = %u, "
                      "AlarmN = %d, State = %d",
                      number, object.countdown, placeOf(alarm), static_cast<int>(alarm.state));
    }
}

Refusal FbsFmsAlertAckInd(std::uint32_t index, std::uint32_t eventNumber) {
    if (!ALERT_OBJECTS.has(index))
        return hse::refusal(6, 1, 15, "Bad Alert Index");
    const AlertObject& object = sAlertObj[index - ALERT_OBJECTS.first];
    if (!object.holder || eventNumber != object.eventNumber)
        return hse::refusal(6, 5, 16, "Bad event number");
    Alarm& alarm = *object.holder;
    freeObject(alarm);
    alarm.state = alarm.active()         ? State::Active
                  : alarm.unacknowledged ? State::Unacknowledged
                                         : State::Idle;
    if (tellReported(alarm) && logs(LOG_DEBUG))
        UdpLogMsg(
            "FbsFmsAlertAckInd - Write AL_CNF - ucBlkN = %d, Alert = %d, Idx = %d, Value = %d",
            alarm.slot, placeOf(alarm), alarm.index(),
            alarm.active() ? ACTIVE_REPORTED : CLEAR_REPORTED);
    return DONE;
}

} // namespace shell

using namespace shell;

void FbsAlertNotifyReq(AlertMessage message, std::uint16_t relativeIndex, std::uint8_t slot) {
    Alarm* const alarm = find(relativeIndex, slot);
    if (alarm)
        alarm->mark = message;
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertNotificationReq - Msg = %d, Idx = %d, BlkN = %d",
                  static_cast<int>(message), FbsGetIdxFromPosAndRelIdx(slot, relativeIndex), slot);
    if (alarm && logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertNotificationReq - Found Alert - uc = %d, AlertN = %d", slot,
                  placeOf(*alarm));
}

void FbsAlertAck(std::uint16_t relativeIndex, std::uint8_t slot) {
    if (Alarm* alarm = find(relativeIndex, slot))
        acknowledge(*alarm);
}

void FbsClrAllBlkAlerts(std::uint8_t slot) {
    if (slot < BLOCK_SLOTS)
        std::ranges::for_each(aasFbsAlert[slot], acknowledge);
}

void FbAlertInit(std::uint8_t slot) {
    std::array<std::uint8_t, 32 * sizeof(AlertEntry)> room;
    FBAccessRequest request{.command = FBCommand::IndexLists, .slot = slot, .room = room};
    FBAccess(request);
    ByteReader list({room.data(), request.length});
    for (Alarm& alarm : aasFbsAlert[slot]) {
        freeObject(alarm);
        const auto entry = list.take<AlertEntry>(); // zeros behind the last one
        alarm = {slot, entry.parameter, entry.priority, static_cast<Alert>(entry.kind.get())};
    }
}

void FbAlertInit() {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        FbAlertInit(slot);
}

void resumeAlarms() {
    FbAlertInit();
    if (reportsAlerts())
        for (auto& alarms : aasFbsAlert)
            std::ranges::for_each(alarms, resume);
}
