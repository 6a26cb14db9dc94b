// Alarms and events, from the block to the host's confirmation.

#include "Peer.h"

#include <APShell/Alerts.h>
#include <APShell/Shell.h>
#include <OwnRack.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

using namespace blocks::names;
using namespace shell;

namespace {

constexpr std::uint16_t RESOURCE = 1200;
constexpr std::uint32_t ANALOG = 19968, DISCRETE = 19969, UPDATE = 19970, DEVICE_STATUS = 19971;

// Lets a PID and the resource block raise alarms and plays the host that hears and confirms them.
// Changing the input with measure raises or ends an alarm, analog waits for the alert, and confirm
// answers it. The member last carries the raw alert from one to the other, so confirm(last)
// belongs to the latest call of analog.
class Alerts : public PeerTest {
protected:
    /// The PID is in Man, at 50 %, with high alarms at 70 and 90 %.
    Alerts() {
        connect(SessionKind::ReportSource, VcrKind::LocalReportSource);
        set(PID, ALERT_KEY, "09");
        set(PID, HI_LIM, "428C0000");
        set(PID, HI_PRI, "04");
        set(PID, HI_HI_LIM, "42B40000");
        set(PID, HI_HI_PRI, "05");
        set(PID, ALARM_SUM, "0100", 4);
        set(PID, MODE_BLK, digitsOf(blocks::bits8{blocks::MAN}), 1);
        set(RESOURCE, ALERT_KEY, "07");
        set(RESOURCE, WRITE_PRI, "03");
        set(RESOURCE, ALARM_SUM, "0000", 4);
        // A value below both limits, so that the tests begin without an alarm.
        measure(50);
        run({PID});
        RTOS_Sleep(5000); // until the redundancy transducer has nothing more to tell
        set(RESOURCE, FEATURE_SEL, "FFFF");
    }

    void set(std::uint16_t block, blocks::ParameterName name, const std::string& value,
             std::uint32_t subindex = 0) {
        // A failed ASSERT leaves only this helper, and the test goes on with its next line.
        ASSERT_EQ(application.write(at(block, name), value, subindex), "ok") << name.text;
    }
    // A status byte of 80 goes before the big-endian float.
    void measure(float value) { set(PID, IN, "80" + digitsOf(befloat{value})); }
    std::string alarmState(blocks::ParameterName name) {
        return application.read(at(PID, name), 2);
    }

    /// The next analog alert in short, as "standard type, message type, value"; or nothing.
    std::string analog(std::uint32_t ms = 1000) {
        last = heard(ms);
        const Datagram bytes = hex(last);
        ByteReader in(bytes);
        // An alert of another kind is returned as it came, so that it shows up in the comparison.
        if (in.take<EventParameters>().index != ANALOG)
            return last;
        const auto alert = in.take<AnalogAlert>();
        EXPECT_TRUE(in.done());
        return std::to_string(alert.head.standardType) + " " +
               std::to_string(alert.head.messageType) + " " + std::to_string(int(alert.value));
    }
    std::string confirm(const std::string& alert) {
        // The first 16 hex digits are the index of the event object and the number of the alert,
        // which is what a confirmation has to name.
        return application.ask(FMS_ACKNOWLEDGE_EVENT_NOTIFICATION, alert.substr(0, 16));
    }

    std::string last;
};

TEST_F(Alerts, OneThatIsNotConfirmedIsRepeatedUnderItsNumber) {
    ASSERT_EQ(link(0, LinkService::Alert, DISCRETE), "ok");
    set(RESOURCE, WRITE_LOCK, "02");
    EXPECT_EQ(heard(2000), "");
    set(RESOURCE, WRITE_LOCK, "01");
    const std::string alert = heard();
    // Lengths are in hex digits: 8 bytes for index and number, 26 for the alert itself.
    ASSERT_EQ(alert.size(), 2u * (8 + 26));
    EXPECT_EQ(alert.substr(0, 8), words({DISCRETE}));
    // Block index 1200 is 04B0; then come the alert key 07, standard type 0A, message type 03 and,
    // last, the priority 03 set as WRITE_PRI. The alarm's own time stamp follows.
    EXPECT_EQ(alert.substr(16), "000004B0070A000303" +
                                    application.read(at(RESOURCE, WRITE_ALM), 3) +
                                    "000001000000280000");
    // Silence for 18.9 s and then the same alert within 1.2 s puts the repetition at about 20 s.
    EXPECT_EQ(heard(18900), "");
    EXPECT_EQ(heard(1200), alert);

    const std::uint32_t number = std::stoul(alert.substr(8, 8), nullptr, 16);
    // Neither a wrong number, nor an index beyond the four event objects, nor a number of 0 may
    // count as the confirmation; the alarm stays at 04, not yet reported.
    EXPECT_EQ(confirm(words({DISCRETE, number + 256})), "6/5/16");
    EXPECT_EQ(confirm(words({19972, number})), "6/1/15");
    EXPECT_EQ(confirm(words({ANALOG, 0})), "6/5/16");
    EXPECT_EQ(application.read(at(RESOURCE, WRITE_ALM), 2), "04");
    EXPECT_EQ(confirm(alert), "ok");
    EXPECT_EQ(application.read(at(RESOURCE, WRITE_ALM), 2), "03");
    // Once confirmed, the number is no longer valid, and the 60 s below show that the repetition
    // has ended.
    EXPECT_EQ(confirm(alert), "6/5/16");
    EXPECT_EQ(heard(60000), "");
}

TEST_F(Alerts, TwoOfAKindLeaveOneAfterTheOtherAndLowPrioritiesNever) {
    ASSERT_EQ(link(0, LinkService::Alert, ANALOG), "ok");
    // 95 lies above both limits at once. The alarm at 90 % has priority 5 and leaves first; the
    // one at 70 % with priority 4 has to wait for the confirmation.
    measure(95);
    EXPECT_EQ(analog(), "4 3 95");
    EXPECT_EQ(last.substr(16, 18), "000006CC0904000305");
    const std::string first = last;
    EXPECT_EQ(analog(5000), "");
    EXPECT_EQ(confirm(first), "ok");
    EXPECT_EQ(analog(), "2 3 95");
    EXPECT_EQ(confirm(last), "ok");

    set(PID, HI_HI_PRI, "01");
    measure(50);
    for (const char* alert : {"4 2 50", "2 2 50"}) { // who knows of an alarm is told its end
        EXPECT_EQ(analog(), alert);
        EXPECT_EQ(confirm(last), "ok");
    }
    EXPECT_EQ(alarmState(HI_ALM), "01");
    // Both limits are passed again, but the upper alarm now has priority 1 and is not reported.
    measure(95);
    EXPECT_EQ(analog(), "2 3 95");
    EXPECT_EQ(confirm(last), "ok");
    EXPECT_EQ(analog(30000), "");
}

TEST_F(Alerts, AnAnalogAlarmBlockNeedsNoReports) {
    ASSERT_EQ(link(0, LinkService::Alert, ANALOG), "ok");
    const std::uint16_t saalm = make(blocks::kSaalmBlock);
    set(saalm, HI_LIM, "428C0000");
    set(saalm, HI_PRI, "02");
    set(saalm, OUT_ALM_SUM, "04");
    set(saalm, ALARM_SUM, "0000", 4);
    set(saalm, MODE_BLK, digitsOf(blocks::bits8{blocks::AUTO}), 1);
    set(saalm, IN, "80" + digitsOf(befloat{80}));
    set(RESOURCE, FEATURE_SEL, "0000");
    // The PID is above its own limit of 70 as well, yet with no features selected only the alarm
    // block may be heard.
    measure(80);
    ASSERT_EQ(download(od::FIRST_SCHEDULE_DOMAIN + 1, schedule(2, 1000, {PID, saalm})), DOWNLOADED);
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({2})), "ok");
    EXPECT_EQ(analog(3000), "2 3 80");
    EXPECT_EQ(last.substr(16, 8), words({saalm}));
    EXPECT_EQ(confirm(last), "ok");
    EXPECT_EQ(heard(30000), "") << "of the controller, and of the blocks' own alarms and events";
}

TEST_F(Alerts, WhatHappensBeforeTheConfirmationIsToldAfterIt) {
    ASSERT_EQ(link(0, LinkService::Alert, ANALOG), "ok");
    measure(80);
    ASSERT_EQ(analog(), "2 3 80");
    measure(50);
    RTOS_Sleep(3000);
    EXPECT_EQ(confirm(last), "ok");
    // The confirmation was for the beginning of the alarm. It has ended meanwhile, and 02 means
    // that this end is still to be reported.
    EXPECT_EQ(alarmState(HI_ALM), "02");
    EXPECT_EQ(analog(1100), "2 2 50");
    measure(75);
    RTOS_Sleep(3000);
    EXPECT_EQ(confirm(last), "ok");
    EXPECT_EQ(analog(1100), "2 3 75");
}

TEST_F(Alerts, AnAlarmThatComesAndGoesWhileItWaitsIsToldIfAnOperatorHasToAcknowledgeIt) {
    ASSERT_EQ(link(0, LinkService::Alert, ANALOG), "ok");
    measure(80);
    ASSERT_EQ(analog(), "2 3 80");
    // Both values stay above 70, so the alarm already reported does not change and its unconfirmed
    // alert holds back the others. The answer is the first two bytes of HI_HI_ALM: whether it is
    // acknowledged, then its state.
    const auto comeAndGo = [&](const char* priority) {
        set(PID, HI_HI_PRI, priority);
        for (const float value : {95, 80}) {
            measure(value);
            RTOS_Sleep(1100);
        }
        return application.read(at(PID, HI_HI_ALM)).substr(0, 4);
    };
    EXPECT_EQ(comeAndGo("02"), "0101") << "which acknowledges itself";
    EXPECT_EQ(comeAndGo("05"), "0202");
    set(PID, HI_HI_ALM, "01", 1);
    RTOS_Sleep(1100);
    EXPECT_EQ(application.read(at(PID, HI_HI_ALM)).substr(0, 4), "0101") << "an operator has";

    EXPECT_EQ(comeAndGo("05"), "0202");
    EXPECT_EQ(confirm(last), "ok");
    // Only the end is told, since the alarm was over before its turn came.
    EXPECT_EQ(analog(1100), "4 2 80");
    EXPECT_EQ(confirm(last), "ok");
    // Confirming is not acknowledging: the state moves on to 01, while the first byte stays 02
    // until an operator writes it.
    EXPECT_EQ(application.read(at(PID, HI_HI_ALM)).substr(0, 4), "0201");
    EXPECT_EQ(analog(30000), "");
}

TEST_F(Alerts, ALinkWithoutAnObjectTakesAllAndUpdatesSayWhatChanged) {
    ASSERT_EQ(link(0, LinkService::Alert, 0), "ok");
    for (const blocks::ParameterName name : {GAIN, RATE}) {
        set(PID, name, "40000000"); // the first one before any block has run with the link
        if (name == RATE) {
            // The second change has to wait, because the update for GAIN is not confirmed yet.
            EXPECT_EQ(heard(2000), "");
            EXPECT_EQ(confirm(last), "ok");
        }
        last = heard(1100);
        EXPECT_EQ(last.substr(0, 8) + last.substr(16, 18), words({UPDATE}) + "000006CC0909000102");
        // Digit 50 is byte 25: 8 bytes of index and number, 9 from block to priority, and 8 of
        // time. What follows is the block's static revision and the relative index of the
        // parameter that changed.
        EXPECT_EQ(last.substr(50),
                  application.read(at(PID, ST_REV)) + words({std::uint32_t(at(PID, name) - PID)}));
    }
    // Reading the event object gives the same alert without index and number.
    EXPECT_EQ(application.read(UPDATE), last.substr(16));
}

/// Is there before the module starts.
struct RackWithHartDevice {
    RackWithHartDevice() {
        rack->plug(0, 1, backplane::ModuleType::HART_IN8);
        rack->setDevice(108, backplane::HartDevice{});
        IMBInit();
        IOSInitPointerMioAreas(StartKind::Cold);
    }
    const OwnRack rack;
};
// Bases are built in the order named here, so the rack is filled before the fixture starts the
// module. Turned round, the module would start without the device.
struct HartAlerts : RackWithHartDevice, Alerts {};

TEST_F(HartAlerts, EachAnswerOfADeviceGoesOutWhole) {
    // RRSGP 109 reaches the device that was set at 108, so the block counts from 1.
    const std::uint16_t hc = make(blocks::kHcBlock), tbh = make(blocks::kTbhBlock);
    set(hc, IO_TYPE_R0, "000B0000");
    set(tbh, RRSGP, digitsOf(be16{109}));
    set(tbh, ALERT_KEY, "0C");
    set(tbh, HART_IND_PRI, "02");
    for (const std::uint16_t block : {hc, tbh})
        set(block, MODE_BLK, digitsOf(blocks::bits8{blocks::AUTO}), 1);
    ASSERT_EQ(download(od::FIRST_SCHEDULE_DOMAIN + 1, schedule(2, 1000, {hc})), DOWNLOADED);
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({2})), "ok");
    ASSERT_EQ(link(0, LinkService::Alert, DEVICE_STATUS), "ok");

    for (const std::string data : {"11", "22"}) {
        // One byte that differs and 254 zeros. The device answers with the same bytes behind 86
        // instead of 82, so a cut or a stale answer would show.
        const std::string rest = data + std::string(2 * 254, '0');
        set(tbh, HART_CMD, "82" + rest);
        const std::string alert = heard(15000);
        ASSERT_EQ(application.read(at(tbh, HART_RESP)), "86" + rest);
        // 279 is 9 from block to priority, 8 of time, 2, then 256 of the answer and a last word of
        // 4.
        ASSERT_EQ(alert.size(), 2u * (8 + 279));
        EXPECT_EQ(alert.substr(0, 8), words({DEVICE_STATUS}));
        EXPECT_EQ(alert.substr(16), words({tbh}) + "0C14000102" +
                                        application.read(at(tbh, HART_IND), 3) + "0001" + "86" +
                                        rest + words({18}));
        EXPECT_EQ(application.read(at(tbh, HART_IND), 2), "02");
        EXPECT_EQ(confirm(alert), "ok");
        EXPECT_EQ(application.read(at(tbh, HART_IND), 2), "01");
    }
}

TEST_F(Alerts, WithoutALinkAnAlarmCountsAsReportedAfterTheConfirmationTime) {
    set(RESOURCE, CONFIRM_TIME, words({96000}));
    // CONFIRM_TIME is in 1/32 ms, so 96000 is 3 s: after 2 s the alarm still counts as unreported
    // (04), after 4 s as reported (03).
    measure(80);
    RTOS_Sleep(2000);
    EXPECT_EQ(application.read(at(PID, HI_ALM)).substr(0, 4), "0204");
    RTOS_Sleep(2000);
    EXPECT_EQ(application.read(at(PID, HI_ALM)).substr(0, 4), "0103");
}

TEST_F(Alerts, AModuleThatTakesOverOrRestartsTellsWhatNoHostHasConfirmedAndNothingElse) {
    ASSERT_EQ(link(0, LinkService::Alert, ANALOG), "ok");
    const auto warmStart = [] { APShellInit(StartKind::Warm); };
    // The plus turns each lambda into a plain function pointer, which gives the list a single
    // type.
    for (void (*goOn)() : {+[] { FbAlertInit(); }, +warmStart})
        for (const auto& [value, alert] : {std::pair{80, "2 3 80"}, {50, "2 2 50"}}) {
            measure(value);
            ASSERT_EQ(analog(1100), alert);
            // Before the confirmation the same alert has to come again; after it, nothing may come
            // for longer than a repetition takes.
            goOn();
            EXPECT_EQ(analog(1100), alert);
            EXPECT_EQ(confirm(last), "ok");
            goOn();
            EXPECT_EQ(analog(30000), "");
        }
}

TEST_F(Alerts, ThoseOfADeletedBlockEndWithIt) {
    ASSERT_EQ(link(0, LinkService::Alert, ANALOG), "ok");
    measure(80);
    ASSERT_EQ(analog(), "2 3 80");
    set(PID, MODE_BLK, digitsOf(blocks::bits8{blocks::OOS}), 1);
    RTOS_Sleep(1000);
    ASSERT_EQ(application.write(ACTION_INDEX, "02800202B00001"), "ok");
    // The alert went with its block, so its number is refused as unknown and it is not repeated,
    // although it was never confirmed.
    EXPECT_EQ(confirm(last), "6/5/16");
    EXPECT_EQ(analog(30000), "");
}

} // namespace
