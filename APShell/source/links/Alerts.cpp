// An alert that is to be sent takes the alert object of its kind and keeps it until a host
// confirms, or until the time for that is over where nobody is linked. What is to be sent follows
// from the blocks' records (blocks/AlarmReports.h); here is only what is on its way.
//
// Several threads come here without a lock: each of them finishes its changes before it logs or
// sends.

#include <APShell/Alerts.h>

#include "Log.h"
#include "links/AlertObjects.h"
#include "links/LinkLists.h"
#include <APShell/ApplicationTime.h>
#include <HseNma/NmibRecords.h>
#include <HseOd/ObjectServer.h>
#include <Redund/Redundancy.h>
#include <blocks/AlarmReports.h>
#include <blocks/FBAccess.h>
#include <blocks/names/Device.h>

using namespace blocks;

namespace shell {

AnalogAlert analogAlert;
DiscreteAlert discreteAlert;
UpdateAlert updateAlert;
DeviceStatusAlert deviceStatusAlert;

namespace {

/// The alarms and events of all blocks, one block's after another's.
std::array<Alarm, BLOCK_SLOTS * MOST_ALARMS> aasFbsAlert;

std::span<Alarm> alarmsOf(std::uint8_t slot) {
    return std::span(aasFbsAlert).subspan(slot * MOST_ALARMS, MOST_ALARMS);
}

struct AlertObject {
    hse::Bytes value;
    const Alarm* holder = nullptr;
    AlarmReport report{}; ///< what the holder's record said
    std::size_t next = 0; ///< place of the alarm that comes first when the object is free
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

std::size_t objectFor(Alert kind) {
    if (kind <= Alert::DvHi)
        return ANALOG;
    if (kind == Alert::DeviceStatus)
        return DEVICE_STATUS;
    const bool discrete = kind == Alert::Discrete || kind == Alert::Block || kind == Alert::Write;
    return discrete ? DISCRETE : UPDATE;
}

/// What the alarm's hosts have still to be told.
AlarmReport untold(const Alarm& alarm) {
    return blocks::untold(alarm, vcrs[objectFor(alarm.kind)]);
}

/// A quick look at a block's records, with which most executions end.
bool alarmsRest(std::uint8_t slot) {
    if (!isOccupied(slot))
        return true;
    const Block block = blockAt(slot);
    return block.type.alarmsRest(block);
}

/// An alarm that came and went before a host heard of it, and that none has to hear of.
bool endedUnheard(const Alarm& alarm) {
    const std::size_t number = objectFor(alarm.kind);
    return untold(alarm).message == AlertMessage::Cleared && !endMatters(alarm, vcrs[number]) &&
           sAlertObj[number].holder != &alarm;
}

// --- sending -------------------------------------------------------------------------------------

/// Makes the alert in its object; false while the block cannot be read.
bool EvNotification2Nbo(const Alarm& alarm, const AlarmReport& report) {
    std::array<std::uint8_t, sizeof(DeviceStatusAlert)> room;
    ByteReader in(readValue(FbsGetIdxFromPosAndRelIdx(alarm.slot, alarm.parameter), room));
    if (in.left() == 0)
        return false;
    in.skip(sizeof(AlarmHead));
    const AlertHead head{.block = FbsGetIdxFromPosAndRelIdx(alarm.slot, 0),
                         .alertKey = blockAt(alarm.slot).staticArea.alertKey,
                         .standardType = static_cast<std::uint8_t>(alarm.kind),
                         .messageType = static_cast<std::uint8_t>(report.message),
                         .priority = priorityOf(alarm),
                         .timeStamp = report.timeStamp};
    switch (objectFor(alarm.kind)) {
    case ANALOG:
        analogAlert = {head, report.code, in.take<befloat>(), alarm.parameter};
        break;
    case DISCRETE:
        discreteAlert = {head, report.code, in.byte(), alarm.parameter};
        break;
    case UPDATE:
        updateAlert = {head, report.code, in.take<be16>().get()};
        break;
    default:
        deviceStatusAlert = {head, report.code, in.take<decltype(DeviceStatusAlert::status)>(),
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
    if (vcrs[number] != 0)
        hse::FbapHseEventNotificationReq(
            {.vcr = vcrs[number],
             .index = static_cast<std::uint32_t>(ALERT_OBJECTS.first + number),
             .eventNumber = object.eventNumber,
             .data = object.value});
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertSendNotifyReq - Set Timeout for AlertObj = %zu, Timeout = %u", number,
                  object.countdown);
}

/// Gives a free object to the alarm and sends its alert.
void report(std::size_t number, const Alarm& alarm) {
    AlertObject& object = sAlertObj[number];
    const AlarmReport news = untold(alarm);
    if (!EvNotification2Nbo(alarm, news))
        return;
    noteSent(alarm, news, vcrs[number]);
    object.holder = &alarm;
    object.report = news;
    object.next = static_cast<std::size_t>(&alarm - aasFbsAlert.data()) + 1;
    object.eventNumber = ++ucAlertCounter;
    FbsAlertSendNotifyReq(number);
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsAlertReport - Call FbsAlertSendNotifyReq AlObj = %zu, Vcr = %d, Link = 0, "
                  "BlkN = %d, Idx = %d",
                  number, vcrs[number], alarm.slot, alarm.parameter);
}

} // namespace

void routeAlerts(const AlertVcrs& linked) {
    for (std::size_t number = 0; number < std::size(sAlertObj); ++number) {
        const bool exists = hse::CONFIGURED_VCRS.hasEntry(linked[number]);
        const std::uint16_t vcr = exists ? linked[number] : std::uint16_t{0};
        if (std::exchange(vcrs[number], vcr) != vcr)
            sAlertObj[number].holder = nullptr;
    }
}

bool hasAlerts(std::uint8_t slot) {
    return !alarmsRest(slot) && !redundancy().RedDeviceRoleIsSecondary() &&
           std::ranges::any_of(alarmsOf(slot), [](const Alarm& alarm) {
               return untold(alarm) &&
                      (!sAlertObj[objectFor(alarm.kind)].holder || endedUnheard(alarm));
           });
}

void FbsAlertReport() {
    if (redundancy().RedDeviceRoleIsSecondary())
        return;
    for (const Alarm& alarm : aasFbsAlert)
        if (endedUnheard(alarm))
            noteUnheard(alarm, untold(alarm));
    // An object serves the alarms in turn: none waits for ever while others come and go.
    for (std::size_t number = 0; number < std::size(sAlertObj); ++number) {
        const std::size_t next = sAlertObj[number].next;
        for (std::size_t i = 0; !sAlertObj[number].holder && i < aasFbsAlert.size(); ++i) {
            const Alarm& alarm = aasFbsAlert[(next + i) % aasFbsAlert.size()];
            if (alarm.kind != Alert::None && objectFor(alarm.kind) == number && untold(alarm))
                report(number, alarm);
        }
    }
}

void FbsAlertTimeout() {
    for (std::size_t number = 0; number < std::size(sAlertObj); ++number) {
        AlertObject& object = sAlertObj[number];
        if (!object.holder || --object.countdown != 0)
            continue;
        if (vcrs[number] != 0)
            FbsAlertSendNotifyReq(number);
        else
            noteUnheard(*std::exchange(object.holder, nullptr), object.report);
        if (logs(LOG_DEBUG))
            UdpLogMsg("FbsAlertTimeoutProcessing - Timeout for AlertObj = %zu, Timeout = %u",
                      number, object.countdown);
    }
    FbsAlertReport(); // also for blocks that are not executed
}

Refusal FbsFmsAlertAckInd(std::uint32_t index, std::uint32_t eventNumber) {
    if (!ALERT_OBJECTS.has(index))
        return hse::refusal(6, 1, 15, "Bad Alert Index");
    AlertObject& object = sAlertObj[index - ALERT_OBJECTS.first];
    if (!object.holder || eventNumber != object.eventNumber)
        return hse::refusal(6, 5, 16, "Bad event number");
    const Alarm& alarm = *std::exchange(object.holder, nullptr);
    noteConfirmed(alarm, object.report);
    if (logs(LOG_DEBUG))
        UdpLogMsg("FbsFmsAlertAckInd - ucBlkN = %d, Idx = %d, Msg = %d", alarm.slot,
                  alarm.parameter, static_cast<int>(object.report.message));
    return DONE;
}

} // namespace shell

using namespace shell;

void FbAlertInit(std::uint8_t slot) {
    for (const Alarm& alarm : alarmsOf(slot)) {
        AlertObject& object = sAlertObj[objectFor(alarm.kind)];
        if (object.holder == &alarm)
            object.holder = nullptr;
    }
    std::ranges::copy(declaredAlarms(slot), alarmsOf(slot).begin());
}

void FbAlertInit() {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        FbAlertInit(slot);
}
