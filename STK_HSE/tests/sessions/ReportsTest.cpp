// Publications and notifications on their way out, and subscriptions on their way in.

#include "Device.h"

#include <SoftAssertions.h>

namespace hse::test {
namespace {

// 1234 is 0x4D2, which is how it shows up as 000004D2 in the expected datagrams below.
constexpr std::uint32_t OBJECT = 1234;

// Both entries are written as a configurator would write them, reports are handed to the stack,
// and what arrives at the peer is measured in bytes or compared in hex.
class PublisherTest : public DeviceTest {
protected:
    void configure(std::uint32_t transmitDelay) {
        // An ASSERT in a helper leaves only the helper, so a test that calls this runs on after a
        // failed write, with the failure recorded.
        ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::Publisher, one.address, transmitDelay)),
                  "ok");
        ASSERT_EQ(write(VCR, vcrEntry(VcrKind::LocalPublisher)), "ok");
    }
    /// Publishes a message of that length.
    static void publish(std::size_t length = 25) {
        // A message is 20 bytes longer than its data: 12 of header, 4 for the object index and 4
        // for the message number. The default 25 thus carries five bytes of AB. A length below 20
        // would wrap around in the subtraction.
        const std::vector<std::uint8_t> data(length - 20, 0xAB);
        FbapHseInformationReportReq({VCR, OBJECT, data});
    }
    /// The length of the next datagram; 0 when none comes.
    std::size_t sent(std::uint32_t ms = 1) { return one.receive(ms).size() / 2; }
};

TEST_F(PublisherTest, ReportsWithinTheDelayLeaveAsOneDatagram) {
    configure(100);
    // Three waits of 33 ms add up to 99 ms, just inside the delay of 100 that the first report
    // started. The datagram is then due within the next 2 ms.
    for (int i = 0; i < 3; ++i) {
        publish();
        EXPECT_EQ(sent(33), 0u);
    }
    // The last digit is left off because it belongs to the message number, which counts 1, 2, 3
    // within the one datagram. The length 0x19 is 25.
    const std::string report = "01800C000001234500000019000004D2ABABABABAB0000000";
    EXPECT_EQ(one.receive(2), report + "1" + report + "2" + report + "3");
    EXPECT_EQ(sent(1000), 0u);
}

TEST_F(PublisherTest, ADatagramLeavesWhenItIsFullOrTheNextMessageDoesNotFit) {
    configure(100);
    publish(400);
    publish(400);
    EXPECT_EQ(sent(60), 0u);
    // 800 bytes are waiting and a third 400 would make 1200, so the first two leave and the third
    // stays behind. It arrived at 60 ms; were it still bound to the first delay, it would leave 40
    // ms later and break the 90 ms of silence expected next.
    publish(400);
    EXPECT_EQ(sent(), 800u);
    EXPECT_EQ(sent(90), 0u) << "the third has a delay of its own";
    publish(400);
    // 400 + 400 + 200 fill the buffer to exactly 1000 bytes, which sends it without waiting for
    // the delay.
    publish(200);
    EXPECT_EQ(sent(), 1000u);

    SSessionEpEntry small = sessionEntry(SessionKind::Publisher, one.address, 100);
    small.maxBufferSize = 200;
    ASSERT_EQ(write(SESSION, small), "ok");
    // A message that fills the empty buffer on its own leaves at once.
    publish(200);
    EXPECT_EQ(sent(), 200u);
    publish(25);
    const ExpectedSoftAssertions tooBig;
    // Refusing the oversized message must not disturb the 25 bytes already waiting, so nothing is
    // sent here.
    publish(201); // never fits
    EXPECT_EQ(sent(), 0u);
    // 25 + 200 exceed the buffer of 200, so the 25 leave first. The new message fills the buffer
    // as well, yet it is expected to wait for its own delay: silence for 90 ms, then 200 bytes
    // within the next 20.
    publish(200);
    EXPECT_EQ(sent(), 25u);
    EXPECT_EQ(sent(90), 0u);
    EXPECT_EQ(sent(20), 200u);
}

TEST_F(PublisherTest, TheEntriesShapeTheMessage) {
    SSessionEpEntry session = sessionEntry(SessionKind::Publisher, one.address);
    session.options = WITH_TIME_STAMP;
    SHseVcrEntry vcr = vcrEntry(VcrKind::LocalPublisher);
    // The publish mode ends up in the service field of the header, which reads 0C11 below instead
    // of the 0C00 of the other reports.
    vcr.PublishMode = 1;
    ASSERT_EQ(write(VCR, vcr), "ok");
    ASSERT_EQ(write(SESSION, session), "ok");
    std::array<std::uint64_t, 2> stamps;
    for (std::uint64_t& stamp : stamps) {
        RTOS_Sleep(1000);
        publish();
        ASSERT_NE(one.hear(), "");
        stamp = one.last.pdu().trailer.timeStamp;
    }
    // With a time stamp alone the options byte is 20 instead of 80. The length 0x1D is 29: 12 of
    // header, 4 of index, 5 of data and 8 of time stamp in place of the 4-byte message number.
    EXPECT_EQ(digits(bytesOf(one.last.pdu().header)), "01200C11000123450000001D");
    // The stamp counts in 1/32 ms, so 1000 ms make 32,000.
    EXPECT_EQ(stamps[1] - stamps[0], 32'000u);
}

TEST_F(PublisherTest, ARewrittenSessionSendsWhatItHeldAndGoesOn) {
    configure(100);
    publish();
    // The report still waiting belongs to the old session and goes to the old peer. The new
    // session starts numbering at 1 again, and the VCR stays attached without being written anew.
    ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::Publisher, other.address)), "ok");
    EXPECT_EQ(sent(), 25u);
    publish();
    EXPECT_EQ(other.receive(), "01800C000001234500000019000004D2ABABABABAB00000001");
    EXPECT_EQ(inUse(CONFIGURED_VCRS), 1u);
}

TEST_F(PublisherTest, ARefusedRewriteStopsItUntilOneIsAccepted) {
    configure(0);
    EXPECT_EQ(write(SESSION, be32{0}, 15) + write(VCR, be32{0}, 8), "okok");
    publish();
    EXPECT_EQ(sent(), 25u) << "detaching the statistics is no rewrite";

    // A refused entry does not leave the previous one running: publishing stops until both entries
    // are written again.
    EXPECT_EQ(write(VCR, vcrEntry(VcrKind::H1Server)), "4/4");
    publish();
    EXPECT_EQ(sent(), 0u);
    configure(0);
    // A publisher needs a remote address. Refusing the session also takes the VCR out of use, as
    // the sum of 0 shows, while the stored copy keeps the last accepted entry.
    EXPECT_EQ(write(SESSION, sessionEntry(SessionKind::Publisher, {})), "4/4");
    publish();
    EXPECT_EQ(sent(), 0u);
    EXPECT_EQ(inUse(CONFIGURED_SESSIONS) + inUse(CONFIGURED_VCRS), 0u);
    EXPECT_EQ(sNonVolSessions[0].remotePort, one.address.port) << "a restart brings it back";
}

TEST_F(PublisherTest, NotificationsNeedAReportSourceSession) {
    const auto notify = [&] {
        // 19,969 is 0x4E01 and is followed by the 5 and the data byte: 12 + 4 + 4 + 1 + 4 = 25
        // bytes.
        FbapHseEventNotificationReq({VCR, 19'969, 5, hex("AB")});
        return one.receive();
    };
    ASSERT_EQ(write(VCR, vcrEntry(VcrKind::LocalReportSource)), "ok");
    ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::Publisher, one.address)), "ok");
    EXPECT_EQ(notify(), "");
    // Rewriting the session is enough; the VCR written before it is picked up again.
    ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::ReportSource, one.address)), "ok");
    EXPECT_EQ(notify(), "01800C02000123450000001900004E0100000005AB00000001");

    // For this kind the address field of the header is zero. The number goes on to 2 because the
    // session itself was not rewritten.
    ASSERT_EQ(write(VCR, vcrEntry(VcrKind::H1ReportSink)), "ok");
    EXPECT_EQ(notify(), "01800C02000000000000001900004E0100000005AB00000002");
}

// The fixture starts with one subscriber session on PORT and one VCR listening for FDA_ADDRESS.
// Tests add VCRs with subscribe() and send with deliver(), which reads back what the shell was
// given.
class SubscriberTest : public DeviceTest {
protected:
    static constexpr std::uint16_t PORT = 4090;

    SubscriberTest() {
        EXPECT_EQ(write(SESSION, sessionEntry(SessionKind::Subscriber, {ownAddress(0), PORT})),
                  "ok");
        subscribe(VCR, FDA_ADDRESS);
    }
    void subscribe(std::uint32_t odIndex, std::uint32_t fdaAddress,
                   VcrKind kind = VcrKind::LocalSubscriber) {
        SHseVcrEntry entry = vcrEntry(kind, one.address.ip);
        entry.FdaAddress = fdaAddress;
        EXPECT_EQ(write(odIndex, entry), "ok");
    }
    /// A report in hex.
    static std::string report(std::uint32_t fdaAddress, const char* start = "01800C00") {
        // The length 0x15 is 21: 12 of header, 4 of index, one data byte and 4 of message number.
        // The start covers the first four bytes, so that a test can vary options and service.
        return start + digits(bytesOf(be32{fdaAddress})) + "00000015000004D2AB00000001";
    }
    /// Answers what the shell gets of the datagram.
    std::vector<std::string> deliver(const std::string& datagram = report(FDA_ADDRESS)) {
        one.sendRaw(hex(datagram), PORT);
        // The pause lets the stack work through the datagram. Taking the reports out afterwards
        // means that the next call sees only its own.
        RTOS_Sleep(1);
        return std::exchange(shell.reports, {});
    }
};
using Reports = std::vector<std::string>;

TEST_F(SubscriberTest, EachReportOfADatagramGoesToAllItsVcrs) {
    subscribe(VCR + 1, 2);
    subscribe(VCR + 2, FDA_ADDRESS);
    subscribe(VCR + 3, 2, VcrKind::ReportSink);
    subscribe(VCR + 4, 2, VcrKind::H1Publisher);
    // Results come in the order of the messages: FDA_ADDRESS serves 1301 and 1303 before address 2
    // serves 1302. Address 77 has no subscriber, the last three messages have other service
    // fields, and the two VCRs of other kinds receive nothing although their address matches.
    EXPECT_EQ(deliver(report(77) + report(FDA_ADDRESS) + report(2, "01400C00") +
                      report(2, "01800C02") + report(2, "01800D00") + report(2, "01800C11")),
              (Reports{"1301 1234 AB", "1303 1234 AB", "1302 1234 AB"}));
}

TEST_F(SubscriberTest, ABurstForEveryVcrIsDeliveredWhole) {
    std::array<std::string, 3> datagrams;
    // Each VCR listens to its own index as address, and the reports are spread over three
    // datagrams by the remainder of that index. These are sent back to back with no pause, so the
    // stack has to hold the burst.
    for (std::uint32_t odIndex = VCR; odIndex <= CONFIGURED_VCRS.last(); ++odIndex) {
        subscribe(odIndex, odIndex);
        datagrams[odIndex % 3] += report(odIndex);
    }
    one.sendRaw(hex(datagrams[0]), PORT);
    one.sendRaw(hex(datagrams[1]), PORT);
    EXPECT_EQ(deliver(datagrams[2]).size(), CONFIGURED_VCRS.capacity);
}

TEST_F(SubscriberTest, ItHearsThePublishersSubnetOnly) {
    // Flipping the low eight bits names another host of the same subnet, which still matches.
    // Flipping the next bit leaves the subnet, until an empty mask makes the comparison accept it.
    ASSERT_EQ(write(VCR, vcrEntry(VcrKind::LocalSubscriber, one.address.ip ^ 0x0FF)), "ok");
    EXPECT_EQ(deliver().size(), 1u);
    ASSERT_EQ(write(VCR, vcrEntry(VcrKind::LocalSubscriber, one.address.ip ^ 0x100)), "ok");
    EXPECT_EQ(deliver().size(), 0u);
    ASSERT_EQ(write(OD_NM_CHARACTERISTICS, SNmCharacteristics{.subnetMask = {}}), "ok");
    EXPECT_EQ(deliver().size(), 1u);
}

TEST_F(SubscriberTest, TheSlowerNetworkBringsNothingAgain) {
    // Overwrites the message number in the last four bytes, sends by the chosen interface and
    // tells whether the shell received the report.
    const auto takes = [&](Interface interface, std::uint32_t number) {
        std::vector<std::uint8_t> datagram = hex(report(FDA_ADDRESS));
        std::ranges::copy(bytesOf(be32{number}), datagram.end() - sizeof number);
        one.sendRaw(datagram, PORT, interface);
        RTOS_Sleep(1);
        return !std::exchange(shell.reports, {}).empty();
    };
    EXPECT_TRUE(takes(ITF_A, 50000));
    EXPECT_FALSE(takes(ITF_B, 50000));
    EXPECT_FALSE(takes(ITF_B, 49999));
    EXPECT_TRUE(takes(ITF_B, 50001)) << "A has lost it";
    EXPECT_FALSE(takes(ITF_A, 50001));
    EXPECT_TRUE(takes(ITF_A, 50002));
    EXPECT_TRUE(takes(ITF_B, 7)) << "the publisher's partner has taken over, and sends by B";
    // A step back from 7 to 1 on the interface that has just delivered counts as a restart, unlike
    // 49999 above, which came by B while A was delivering.
    EXPECT_TRUE(takes(ITF_B, 1)) << "it has started again";
    EXPECT_TRUE(takes(ITF_A, 50003));
    RTOS_Sleep(10'000);
    EXPECT_TRUE(takes(ITF_B, 50003)) << "what comes late is all that there is";
}

TEST_F(SubscriberTest, ItFollowsItsSession) {
    ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::Subscriber, {ownAddress(0), PORT})), "ok");
    EXPECT_EQ(deliver().size(), 1u);
    ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::ReportSink, {ownAddress(0), PORT})), "ok");
    EXPECT_EQ(deliver().size(), 0u) << "a report sink serves no subscribers";
    ASSERT_EQ(write(SESSION, SSessionEpEntry{}), "ok");
    // The VCR refers to its session by index, so an equal session in the next entry does not serve
    // it.
    ASSERT_EQ(write(SESSION + 1, sessionEntry(SessionKind::Subscriber, {ownAddress(0), PORT})),
              "ok");
    EXPECT_EQ(deliver().size(), 0u);
}

TEST_F(SubscriberTest, APublisherMayHaveASessionThroughTheSameSocket) {
    // The subscriber listens on the port that hosts connect to, so the one socket has to tell
    // reports from requests.
    ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::Subscriber, {ownAddress(0), FMS_PORT})),
              "ok");
    one.connect();
    one.sendRaw(hex(report(FDA_ADDRESS)));
    RTOS_Sleep(1);
    EXPECT_EQ(shell.reports, (Reports{"1301 1234 AB"}));
    EXPECT_EQ(one.idle(), "ok");
}

TEST_F(SubscriberTest, TheRedundancyHearsOfTheFirstRecoveryAndTheLastTimeOut) {
    shell.subscriptionTimeout = 1000;
    subscribe(VCR + 1, 2);
    // Silence before the first report is no time-out, since nothing has been received that could
    // be lost.
    RTOS_Sleep(10'000);
    EXPECT_EQ(pair.told, "");
    deliver(report(FDA_ADDRESS) + report(2));
    EXPECT_EQ(std::exchange(pair.told, {}), "recovery ");

    // Each round takes 899 + 1 ms, so the second VCR gets its last report 3600 ms after the first
    // one. The first VCR's loss is not told, because the second still receives.
    for (int i = 0; i < 4; ++i) { // the first VCR times out meanwhile
        RTOS_Sleep(899);
        deliver(report(2));
    }
    EXPECT_EQ(write(VCR + 1, vcrEntry(VcrKind::LocalSubscriber, 0)), "4/4");
    // The refused write must not be told as a time-out by itself. By now 4991 ms have passed since
    // the first report, and the time-out is expected at 5000: the fifth period of 1000 ms is the
    // first without a report.
    RTOS_Sleep(1390);
    EXPECT_EQ(pair.told, "");
    RTOS_Sleep(20); // 5 s after the first
    EXPECT_EQ(std::exchange(pair.told, {}), "time-out ");
    deliver();
    EXPECT_EQ(pair.told, "recovery ");
}

TEST_F(SubscriberTest, ARemovedOneNoLongerCountsAsReceiving) {
    subscribe(VCR + 1, 2);
    deliver(report(FDA_ADDRESS) + report(2));
    // If the removed VCR still counted as receiving, the loss on the remaining one would not be
    // the last and would never be told.
    ASSERT_EQ(write(VCR + 1, SHseVcrEntry{}), "ok");
    // The loss is told after two periods of 5 s, as the first one still contains the report.
    RTOS_Sleep(9990); // without a link the time-out is 5 s
    EXPECT_EQ(pair.told, "recovery ");
    RTOS_Sleep(20);
    EXPECT_EQ(pair.told, "recovery time-out ");
}

TEST_F(SubscriberTest, ANewMacrocycleChangesARunningTimeOut) {
    deliver();
    shell.subscriptionTimeout = 100;
    H1HseChangeMacrocycleInd(1);
    // The indication with 1 does not touch this subscription: the 1000 ms pass without a time-out.
    // The one with 0 applies the new value, and the loss follows two periods of 100 ms later.
    RTOS_Sleep(1000);
    H1HseChangeMacrocycleInd(0);
    RTOS_Sleep(190);
    EXPECT_EQ(pair.told, "recovery ");
    RTOS_Sleep(20);
    EXPECT_EQ(pair.told, "recovery time-out ");
}

} // namespace
} // namespace hse::test
