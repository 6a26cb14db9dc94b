// The LAN redundancy entity among other devices.

#include "../TestStack.h"

#include "lan/NetworkStatus.h"
#include <HseNma/NmaAgent.h>
#include <HseOd/ObjectServer.h>
#include <Redund/Redundancy.h>

using namespace hse;
using namespace hse::test;

namespace {

/// A diagnostic message of a device with maximum index 32.
Datagram diagnostics(std::uint16_t index, Interface from, std::uint32_t number,
                     const Tag& tag = padded<32>("OTHER"), std::uint8_t interfaces = 2) {
    // A maximum index of 32 needs one status word per list, so the four lists take 4 * 4 = 16
    // bytes. They stay zero, which means that the sender reports no faults.
    Datagram params(sizeof(SDiagnosticMsgPar) + 16);
    ByteWriter(params).put(SDiagnosticMsgPar{.deviceIndex = index,
                                             .interfaces = interfaces,
                                             .sendingInterface = from,
                                             .interval = 1000,
                                             .pdTag = tag,
                                             .statusWords = 1});
    return encoded({{.options = WITH_MESSAGE_NUMBER, .service = LAN_DIAGNOSTIC_MESSAGE},
                    params,
                    {.messageNumber = number}});
}

// The tests play the other devices by sending diagnostics to the group, and read the module's view
// of them from its own diagnostics, its statistics and the address its annunciations come from.
struct LanRedundancyTest : StackTest {
    const Peer everybody{ownGroup(), LAN_REDUNDANCY_PORT};
    Host group{everybody};
    // The number of the last round of diagnostics. It runs on from one hear() to the next; a test
    // that sets it back makes the other devices look restarted.
    std::uint32_t number = 0;

    Received ask(std::uint16_t service, Bytes params = {}) {
        return host.ask(request(service, params), LAN_REDUNDANCY_PORT);
    }
    using Interfaces = std::vector<Interface>;
    /// For so many seconds device 9 is heard on these interfaces, and 10 and 11 on theirs.
    void hear(int seconds, const Interfaces& nine, const Interfaces& ten = {},
              const Interfaces& eleven = {}) {
        // A round has one number for both interfaces, so a device that is heard on one alone falls
        // behind on the other by one number per round. The pause matches the interval of 1000 that
        // diagnostics() states.
        for (; seconds > 0; --seconds) {
            ++number;
            // The index starts at 9 and is raised after each list, also after an empty one, so
            // that a silent device does not shift its successors.
            for (std::uint16_t index = 9; const Interfaces& interfaces : {nine, ten, eleven}) {
                for (const Interface interface : interfaces)
                    host.send(diagnostics(index, interface, number), everybody);
                ++index;
            }
            RTOS_Sleep(1000);
        }
    }
    /// The first words of the four lists in the module's last message.
    std::array<std::uint32_t, 4> faults() {
        // The group also delivers what the test itself has sent from ownAddress(2). Those messages
        // are skipped, and the last of the others wins. The module must have sent at least one
        // since the previous call.
        Received own;
        while (const Received next = group.receive())
            if (next.from.ip != ownAddress(2))
                own = next;
        ByteReader in(own.pdu().params);
        // The lists follow the parameters, each statusWords long. Reading a whole list and keeping
        // its first word moves the reader on to the next list; indices 0 to 31 are in that first
        // word.
        const std::size_t words = in.take<SDiagnosticMsgPar>().statusWords;
        std::array<std::uint32_t, 4> first;
        for (std::uint32_t& word : first)
            word = in.records<be32>(words)[0];
        return first;
    }
    // The host is opened anew, so it hears an annunciation sent after the call and not one left
    // from an earlier state. The assigned repeat time is 5000, hence the limit.
    std::uint32_t announcingAddress() {
        return Host({ownGroup(), ANNUNCIATION_PORT}).receive(5000).from.ip;
    }
};

using Faults = std::array<std::uint32_t, 4>;
// Bits count from the top: index 0 is bit 31, so index 9 is bit 31 - 9 = 22, which is 0x00400000.
constexpr std::uint32_t DEVICE_9 = 0x00400000;

TEST_F(LanRedundancyTest, SendsOnBothInterfacesWhileItIsAssigned) {
    start();
    EXPECT_FALSE(group.receive(5000));
    assign();
    // Both interfaces carry the same message number within a round, and the next round comes one
    // interval later. The limit of 1001 is the interval of 1000 and one tick.
    for (const std::uint32_t round : {1, 2})
        for (const Interface interface : INTERFACES) {
            const Received message = group.receive(1001);
            // Header 12, parameters 44, four lists of 256 / 32 = 8 words or 32 bytes each, and a
            // message number of 4 make 188 bytes, the 0xBC in the header below.
            ASSERT_EQ(message.bytes.size(), 12u + 44 + 4 * 32 + 4);
            EXPECT_EQ(message.from, (Peer{ownAddress(interface), LAN_REDUNDANCY_PORT}));
            EXPECT_EQ(message.pdu().trailer.messageNumber, round);
            EXPECT_EQ(
                Datagram(&message.bytes[0], &message.bytes[20]),
                hex("01801001 00000000 000000BC 0007020" + std::to_string(interface) + "000003E8"));
        }
    EXPECT_EQ(identify().duplicateState, 0) << "it does not take itself for another";

    Host otherPort({ownGroup(), 4000});
    auto moved = assignment();
    // A new port in the assignment has to move both the sending and the listening, so the old port
    // falls silent.
    moved.lanRedundancyPort = 4000;
    assign(moved);
    EXPECT_TRUE(otherPort.receive(1001));
    EXPECT_FALSE(ask(LAN_GET_INFORMATION));

    // Giving up the assignment ends the diagnostics on both ports, but the entity goes back to
    // listening on its standard port.
    askSmk(SM_CLEAR_ASSIGNMENT_INFO, bytesOf(SClearAssignReqMsgPar{moved.deviceId, TAG}));
    otherPort.latest();
    EXPECT_FALSE(otherPort.receive(5000));
    EXPECT_FALSE(group.receive());
    EXPECT_TRUE(ask(LAN_GET_INFORMATION));
}

TEST_F(LanRedundancyTest, LeavesANetworkOnWhichNobodyIsHeardAndComesBack) {
    startOperational();
    hear(3, {ITF_A, ITF_B});
    // The last number on A is 3 and on B 7. A gap of 4 is still within the standard limit of 5.
    hear(4, {ITF_B});
    EXPECT_EQ(faults(), Faults{});
    // Now A stands at 3 and B at 10, a gap of 7. The first list tells what is missed from A on A;
    // the fourth does the same for B.
    hear(3, {ITF_B});
    EXPECT_EQ(faults(), (Faults{DEVICE_9, 0, 0, 0}));
    Host annunciations({ownGroup(), ANNUNCIATION_PORT});
    // Five rounds last as long as the repeat time of 5000, so an annunciation falls into them and
    // shows the interface in use.
    hear(5, {ITF_B});
    EXPECT_EQ(annunciations.latest().from.ip, ownAddress(ITF_B));
    EXPECT_EQ(ask(LAN_GET_STATISTICS).params<SLanStatistics>().interfaces[ITF_A].devicesAtFault,
              1u);

    host.send(diagnostics(256, ITF_A, 1), everybody); // the maximum is no device's index
    hear(6, {ITF_A, ITF_B});
    EXPECT_EQ(faults(), Faults{});
    EXPECT_EQ(annunciations.latest().from.ip, ownAddress(ITF_A));
    // Device 9 was heard 3 + 6 = 9 times on A and 3 + 4 + 3 + 5 + 6 = 21 times (0x15) on B, so 12
    // messages (0x0C) were missed on A. The message with index 256 is not counted. The last word,
    // 8, is the number of status words that follow.
    const Received statistics = ask(LAN_GET_STATISTICS);
    EXPECT_EQ(Datagram(statistics.bytes.begin(), statistics.bytes.begin() + 40),
              hex("01401183 00000000 0000004C 00000009 0000000C 00000000"
                  "00000015 00000000 00000000 00000008"));
}

/// Alerts go by one network, as ever.
TEST_F(LanRedundancyTest, PublicationsAlsoReachADeviceThatHasLostOneNetwork) {
    startOperational();
    Host subscriber({ownGroup(), FMS_PORT});
    // Session and VCR are written at the same place in their two ranges, and the entry names its
    // session by index. The session goes first, so the VCR refers to something that is already
    // there. Access yields nothing on success.
    const auto configure = [](std::uint32_t place, SessionKind session, VcrKind vcr) {
        const std::uint32_t related = CONFIGURED_SESSIONS.first() + place;
        const std::uint32_t odIndex = CONFIGURED_VCRS.first() + place;
        const SSessionEpEntry carrier{.remoteAddress = Convert_IP4_To_IP6(ownGroup()),
                                      .kind = session,
                                      .options = WITH_MESSAGE_NUMBER,
                                      .remotePort = FMS_PORT,
                                      .maxBufferSize = 1000};
        const SHseVcrEntry entry{.VcrType = vcr,
                                 .FdaAddress = odIndex,
                                 .RelatedSession = related,
                                 .VcrUserId = FUNCTION_BLOCK_VFD};
        EXPECT_FALSE(HseNmibAccess(related, 0, bytesOf(carrier)));
        EXPECT_FALSE(HseNmibAccess(odIndex, 0, bytesOf(entry)));
        return odIndex;
    };
    const auto publisher = configure(0, SessionKind::Publisher, VcrKind::LocalPublisher);
    const auto alerts = configure(1, SessionKind::ReportSource, VcrKind::LocalReportSource);

    const Interfaces a{ITF_A}, b{ITF_B}, both{ITF_A, ITF_B}, off;
    // Sends one publication and one alert and compares the interfaces they came by, in the order
    // of arrival. With both interfaces wanted, A has to come first, and front() then asks for the
    // alert on A alone.
    const auto expect = [&](const char* when, const Interfaces& wanted) {
        // Reads until nothing more arrives, so the publication's copies are gone before the alert
        // is sent.
        const auto senders = [&] {
            Interfaces found;
            while (const Received next = subscriber.receive())
                found.push_back(next.from.ip == ownAddress(ITF_B) ? ITF_B : ITF_A);
            return found;
        };
        FbapHseInformationReportReq({publisher, 1, hex("80")});
        EXPECT_EQ(senders(), wanted) << when;
        FbapHseEventNotificationReq({alerts, 1, 1, hex("80")});
        EXPECT_EQ(senders(), Interfaces{wanted.front()}) << when;
    };
    expect("before anybody is heard", a);
    // Eight rounds exceed the limit of 5, so an interface left out of a list counts as lost for a
    // device that was heard there before.
    hear(8, both, both, a);
    expect("while one device has A alone", a);
    // Device 9 can be reached by B alone and device 11 by A alone, so neither network is enough.
    hear(8, b, both, a);
    expect("while another one has lost A", both);
    hear(2, both, both, a);
    expect("when its cable is back", a);
    // A device that is heard nowhere gives no reason to publish twice; the remaining ones are
    // reached by A.
    hear(8, off, both, a);
    expect("while it is off", a);
    // Devices 9 and 10 are left on B and 11 is silent, so a copy on A would reach nobody.
    hear(8, b, b, off);
    expect("while nobody is on A", b);
    host.send(diagnostics(7, ITF_B, 1), everybody);
    hear(8, b, both, a);
    expect("while a device with its index may have subscribers there", a);
}

TEST_F(LanRedundancyTest, OnlyAChangeMakesItForgetWhichNetworkIsDead) {
    startOperational();
    hear(3, {ITF_A, ITF_B});
    // A lags by 8, more than the limit of 5, so the module leaves it for B.
    hear(8, {ITF_B});
    Host annunciations({ownGroup(), ANNUNCIATION_PORT});
    const auto assignAgain = [&] {
        EXPECT_EQ(assign().outcome(), "ok");
        return annunciations.latest().from.ip;
    };
    auto information = ask(LAN_GET_INFORMATION).params<SLanInformation>();
    EXPECT_EQ(assignAgain(), ownAddress(ITF_B));
    // Putting back the very values that were read counts as no change, so what was learnt about A
    // survives.
    EXPECT_EQ(ask(LAN_PUT_INFORMATION, bytesOf(information)).outcome(), "ok");
    EXPECT_EQ(assignAgain(), ownAddress(ITF_B));
    EXPECT_TRUE(ask(LAN_GET_STATISTICS)) << "it still listens";
    // A different aging time is a real change. The module starts afresh, has nothing against A and
    // returns to it.
    information.agingTime = 30000;
    EXPECT_EQ(ask(LAN_PUT_INFORMATION, bytesOf(information)).outcome(), "ok");
    EXPECT_EQ(assignAgain(), ownAddress(ITF_A));
}

TEST_F(LanRedundancyTest, ASilentDeviceIsAtFaultUntilItIsForgottenOrStartsAgain) {
    startOperational();
    // The high start matters further down, where the numbers fall back to 1.
    number = 1000;
    hear(2, {ITF_A, ITF_B});
    // With silence on both interfaces there is no gap between them to compare, so the faults have
    // to come from the time that passes. Both lists name the device, and as neither network is
    // better, A stays in use.
    hear(8, {});
    EXPECT_EQ(faults(), (Faults{DEVICE_9, 0, 0, DEVICE_9}));
    EXPECT_EQ(announcingAddress(), ownAddress(ITF_A));
    // The next messages bear 1 and 2 after 1001 and 1002. They must be taken as a restart and
    // clear the faults, not be dropped as old ones.
    number = 0;
    hear(2, {ITF_A, ITF_B});
    EXPECT_EQ(faults(), Faults{});
    // 62 seconds exceed the aging time of 60000, so the device is forgotten instead of being kept
    // as a fault.
    hear(62, {});
    EXPECT_EQ(faults(), Faults{});

    for (std::uint32_t round = 1; round < 10; ++round) {
        // Nine rounds on A alone would exceed the limit of 5 if the device had not stated that it
        // has one interface.
        host.send(diagnostics(9, ITF_A, round, padded<32>("OTHER"), 1), everybody);
        RTOS_Sleep(1000);
    }
    EXPECT_EQ(faults(), Faults{}) << "a device with one interface is not missed on B";
}

TEST_F(LanRedundancyTest, FindsItsIndexAndItsTagInAnotherDevice) {
    // Static, so that the connected object outlives the test body.
    static struct : redund::Redundancy {
        bool isPartnersAddress(const std::array<std::uint8_t, 4>& address) const override {
            return address == bsp::addressFrom(ownAddress(3));
        }
    } pair;
    redund::connect(pair);
    startOperational();
    // The message bears both the module's index and its tag, which would count twice as a
    // duplicate if it came from another address than the partner's.
    Host({ownAddress(3), 0}).send(diagnostics(7, ITF_A, 1, TAG), everybody);
    RTOS_Sleep(1);
    EXPECT_EQ(identify().duplicateState, 0) << "the partner is about to take its new index";
    const std::uint32_t counter = identify().stateCounter;
    host.send(diagnostics(7, ITF_A, 1), everybody);
    RTOS_Sleep(1);
    EXPECT_EQ(identify().duplicateState, DUPLICATE_DEVICE_INDEX);
    // The same news arrives by both interfaces but counts once: the state counter rises by one for
    // the index and one for the tag.
    host.send(diagnostics(8, ITF_A, 1, TAG), everybody);
    host.send(diagnostics(8, ITF_B, 1, TAG), everybody);
    RTOS_Sleep(1);
    EXPECT_EQ(identify().duplicateState, DUPLICATE_DEVICE_INDEX | DUPLICATE_PD_TAG);
    EXPECT_EQ(identify().stateCounter, counter + 2);
}

TEST_F(LanRedundancyTest, TakesTheInformationThatAHostPuts) {
    startOperational();
    const Received standard = ask(LAN_GET_INFORMATION);
    // Length 0x60 is 12 + 80 + 4. Then follow version 0, the limit of 5, the interval 0x3E8 = 1000
    // and the aging time 0xEA60 = 60000.
    EXPECT_EQ(Datagram(standard.bytes.begin(), standard.bytes.begin() + 28),
              hex("01401181 00000000 00000060 00000000 05000000 000003E8 0000EA60"));
    auto wanted = standard.params<SLanInformation>();
    EXPECT_EQ(wanted.addresses[ITF_B].receive.ipv4, ownGroup());

    // Each copy has one value set to zero and is otherwise acceptable, so the refusal must come
    // from that value. The 79 bytes further down are one short of the whole structure.
    std::array spoilt{wanted, wanted, wanted};
    spoilt[0].maxSeqNumDiff = 0;
    spoilt[1].diagMsgInterval = 0;
    spoilt[2].agingTime = 0;
    for (const SLanInformation& information : spoilt)
        EXPECT_EQ(ask(LAN_PUT_INFORMATION, bytesOf(information)).outcome(), "5/4/11");
    EXPECT_EQ(ask(LAN_PUT_INFORMATION, bytesOf(wanted).first(79)).outcome(), "5/4/11");
    EXPECT_EQ(ask(0x1084).outcome(), "5/6/5");
    // An unknown service is refused when requested, but an error message gets no reply, or two
    // devices could answer each other's errors without end.
    EXPECT_EQ(ask(withType(0x1084, MessageType::Error)).outcome(), "silence");

    Host collector({ownAddress(3), LAN_REDUNDANCY_PORT});
    wanted.flags = 0x12;
    wanted.diagMsgInterval = 200;
    // With B's diagnostics sent to an address of its own, whatever the collector receives must
    // have left by B. The limit of 201 is the new interval of 200 and one tick.
    wanted.addresses[ITF_B].send = Convert_IP4_To_IP6(ownAddress(3));
    const auto put = ask(LAN_PUT_INFORMATION, bytesOf(wanted)).params<SLanInformation>();
    // The first four bytes hold the version, which the module counts itself, so they are left out
    // of the comparison.
    EXPECT_TRUE(std::ranges::equal(bytesOf(put).subspan(4), bytesOf(wanted).subspan(4)));
    EXPECT_EQ(collector.receive(201).params<SDiagnosticMsgPar>().sendingInterface, ITF_B);
    wanted.agingTime = 5000;
    ask(LAN_PUT_INFORMATION, bytesOf(wanted));
    EXPECT_EQ(ask(LAN_GET_INFORMATION).params<SLanInformation>().version, put.version + 1);
}

TEST_F(LanRedundancyTest, Fuzzed) {
    startOperational();
    // Spoilt addresses would make it send to strangers.
    const SLanInformation information{.maxSeqNumDiff = 5, .diagMsgInterval = 100, .agingTime = 500};
    const auto addresses = sizeof(SMsgHeader) + offsetof(SLanInformation, addresses);
    for (Fuzzer fuzzer({diagnostics(9, ITF_A, 1), diagnostics(255, ITF_B, 0xFFFFFFFF, TAG),
                        request(LAN_GET_INFORMATION), request(LAN_GET_STATISTICS),
                        request(LAN_PUT_INFORMATION, bytesOf(information))});
         fuzzer.more();) {
        Datagram datagram = fuzzed(fuzzer);
        // Byte 3 is the low byte of the service, so the message type in the high byte does not
        // matter. The size check keeps the start of the fill inside the datagram.
        if (datagram.size() > addresses && datagram[3] == (LAN_PUT_INFORMATION & 0xFF))
            std::fill(datagram.begin() + addresses, datagram.end(), 0);
        host.send(datagram, {fuzzer.below(2) ? ownGroup() : ownAddress(1), LAN_REDUNDANCY_PORT});
        RTOS_Sleep(static_cast<std::uint32_t>(1 + fuzzer.below(50)));
        host.latest();
    }
    EXPECT_EQ(ask(LAN_GET_STATISTICS).outcome(), "ok");
}

/// On the loopback no message crosses from one network to the other.
TEST(NetworkStatus, TellsCrossedCablesFromJoinedNetworks) {
    static NetworkStatus status;
    for (std::uint32_t number = 1; number < 10; ++number)
        for (const Interface from : INTERFACES) {
            // Device 1 has its cables crossed: what it sends from A arrives on B, and the reverse.
            // Device 2 is heard on both interfaces whichever it sends from, as on joined networks.
            const auto hear = [&](std::uint16_t index, Interface on) {
                status.heard({index, 2, from, 1000}, number, on, 5);
            };
            hear(1, from == ITF_A ? ITF_B : ITF_A);
            hear(2, ITF_A);
            hear(2, ITF_B);
        }
    status.judge(5, 60000);
    Datagram bytes(48);
    ByteWriter out(bytes);
    status.putFaults(out, 1);
    status.putStatistics(out, 1);
    // Device 1 is bit 30, 0x40000000. It is missing on both straight paths, the first and fourth
    // lists, and is named again in the last word. Device 2 would be 0x20000000 and appears
    // nowhere. Per interface, 9 messages from device 1 and 18 from device 2 make 27, or 0x1B.
    EXPECT_EQ(bytes, hex("40000000 00000000 00000000 40000000 0000001B 00000000 00000000"
                         "0000001B 00000000 00000000 00000001 40000000"));
    // Messages still arrive on A, if from the wrong side, so it does not count as cut off.
    EXPECT_FALSE(status.isCutOff(ITF_A));
}

} // namespace
