// Sessions of hosts: how they open, what they let through, and how they end.

#include "Device.h"

#include <SoftAssertions.h>
#include <map>

namespace hse::test {
namespace {

using ServerSessionTest = DeviceTest;

TEST_F(ServerSessionTest, ValuesAboveTheirRangesAreLoweredAndGranted) {
    const OpenSessionParameters wanted{.session = 9,
                                       .maxBufferSize = 2000,
                                       .reserved = 1,
                                       .inactivityCloseTime = 4000,
                                       .transmitDelay = 40'000,
                                       .pdTag = TAG};
    one.send(FDA_OPEN_SESSION, 0, bytesOf(wanted), WITH_INVOKE_ID | WITH_MESSAGE_NUMBER);
    // The wanted session 9 is ignored and 901 (0x385) assigned. 2000 becomes 1460 (0x5B4), 4000
    // becomes 3600 (0xE10) and 40,000 becomes 30,000 (0x7530). The reserved byte comes back as 0,
    // and the answer carries the invoke id but no message number.
    EXPECT_EQ(one.receive(), "01400581000000000000004400000385000005B4000000C800000E1000007530" +
                                 digits(bytesOf(TAG)) + "00000007");
    const auto entry = read<SSessionEpEntry>(901);
    EXPECT_EQ(entry.localAddress, aulOperationIpAddress);
    EXPECT_EQ(entry.remoteAddress.ipv4, one.address.ip);
    // The entry must hold the granted values, not the wanted ones. Here the delay stands before
    // the close time, the other way round than in the message.
    EXPECT_EQ(digits(bytesOf(entry).subspan(64)),
              "0540040200000000000005B40000753000000E10000000C800000000");
    EXPECT_EQ(one.initiate(ConnectOption::VfdReference, 1), "ok") << "at once, despite the delay";
}

TEST_F(ServerSessionTest, ValuesBelowTheirRangesGetACounterOffer) {
    // One value out of line is enough for a refusal, and the offer corrects the whole set: 2000 is
    // lowered to 1460 even where only the close time was too low. A word of 0 or 201 both bring
    // 200. A delay of 499 is raised to 500, but 0 stays 0.
    const struct {
        std::uint32_t buffer, word;
        std::uint16_t closeTime;
        std::uint32_t delay;
        const char* offer;
    } cases[] = {
        {100, 200, 4000, 0, "000000C8000000C800000E1000000000"},
        {200, 0, 5, 500, "000000C8000000C800000005000001F4"},
        {200, 201, 5, 500, "000000C8000000C800000005000001F4"},
        {2000, 200, 4, 0, "000005B4000000C80000000500000000"},
        {200, 200, 0, 0, "000000C8000000C80000000500000000"},
        {200, 200, 5, 499, "000000C8000000C800000005000001F4"},
    };
    for (const auto& [buffer, word, closeTime, delay, offer] : cases) {
        EXPECT_EQ(one.open({0, buffer, word, 0, 1, closeTime, delay, TAG}), "5/4/1");
        // After the first four bytes the error carries just these 16: buffer, word, close time
        // padded to four bytes, and delay.
        EXPECT_EQ(digits(one.last.pdu().params.subspan(4)), offer);
    }
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 0u);
    // The lowest values that were offered are themselves accepted.
    EXPECT_EQ(one.open({0, 200, 200, 0, 1, 5, 500, TAG}), "ok");
}

TEST_F(ServerSessionTest, AWrongOpenSessionIsRefused) {
    const Bytes usual = bytesOf(USUAL_SESSION);
    EXPECT_EQ(one.ask(FDA_OPEN_SESSION, 1, usual), "5/4/11");
    EXPECT_EQ(one.ask(FDA_OPEN_SESSION, 0, usual, WITH_MESSAGE_NUMBER), "5/4/11");
    // The parameters take 52 bytes, so this is one byte short.
    EXPECT_EQ(one.ask(FDA_OPEN_SESSION, 0, usual.first(51)), "5/4/11");
    EXPECT_EQ(one.ask(FDA_OPEN_SESSION, 0), "5/4/11");
    // An unconfirmed request gets no answer, not even an error.
    EXPECT_EQ(one.ask(FDA_OPEN_SESSION & ~CONFIRMED, 0, usual), "");
    OpenSessionParameters parameters = USUAL_SESSION;
    parameters.pdTag.back() = 'x';
    EXPECT_EQ(one.open(parameters), "6/3/3");
    // The wrong tag is still in place, so the different answer shows that the configuration use is
    // checked before the tag.
    parameters.configurationUse = 2;
    EXPECT_EQ(one.open(parameters), "6/11/4");
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 0u);
}

TEST_F(ServerSessionTest, ThereAreFiveAndASecondOpenSessionGivesOneBack) {
    std::array<FmsHost, 5> hosts;
    for (FmsHost& each : hosts)
        each.connect();
    // 0 stands for no free entry, and a sixth host is turned away.
    EXPECT_EQ(read<ListRecord>(900).firstUnconfigured, 0u);
    EXPECT_EQ(one.open(), "4/3/1");

    // A host that already has a session loses it by asking for another and gets no new one: first
    // the abort, then the error. The freed entry, 903, goes to the next host, and the neighbours
    // are untouched.
    EXPECT_EQ(hosts[2].open(), "abort 1503 Session Closed.");
    EXPECT_EQ(hosts[2].hear(), "5/1/10");
    EXPECT_EQ(hosts[2].idle(), "");
    EXPECT_EQ(one.open(), "ok");
    EXPECT_EQ(one.last.params<OpenSessionParameters>().session, 903u);
    EXPECT_EQ(hosts[4].idle(), "ok");
}

TEST_F(ServerSessionTest, ARepeatedOpenSessionTakesNoSecondEntry) {
    {
        // Holding the lock puts the second request in the queue before the first has opened
        // anything. The first is then granted, and the second ends that session instead of taking
        // another entry.
        const StackLock lock; // both wait for the FDA agent
        one.send(FDA_OPEN_SESSION, 0, bytesOf(USUAL_SESSION));
        one.send(FDA_OPEN_SESSION, 0, bytesOf(USUAL_SESSION));
    }
    EXPECT_EQ(one.hear(), "ok");
    EXPECT_EQ(one.hear(), "5/1/10");
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 0u);
}

TEST_F(ServerSessionTest, OneConfiguratorAtATimeAndTheLastOneIsRemembered) {
    one.connectAsConfigurator();
    EXPECT_EQ(sCurrentNmaConfigurationAccess.address.ipv4, one.address.ip);
    EXPECT_EQ(other.openAsConfigurator(), "6/11/4");

    // The second Open Session closes the configurator's session, which moves its address from the
    // current record to the previous one and frees the right for the other host.
    one.open();
    EXPECT_EQ(sCurrentNmaConfigurationAccess.address.ipv4, 0u);
    EXPECT_EQ(sPreviousNmaConfigurationAccess.address.ipv4, one.address.ip);
    EXPECT_EQ(other.openAsConfigurator(), "ok");
}

TEST_F(ServerSessionTest, AMessageThatDoesNotFitTheSessionEndsIt) {
    // In order: an option the session was not opened with, a different protocol in the service
    // field, a length of 17 in a datagram of 16 bytes, and version 2. The last two rows are wrong
    // as well, but may not be answered.
    const struct {
        const char* datagram;
        const char* answer;
    } cases[] = {
        {"01C00483000005DD000000140000000100000007", "5/8/13"},
        {"01400883000005DD0000001000000007", "5/9/6"},
        {"01400483000005DD0000001100000007", "5/2/2"},
        {"02400483000005DD0000001000000007", "5/7/3"},
        {"01400803000005DD0000001000000007", ""}, // unconfirmed
        {"01400A83000005DD0000001000000007", ""}, // an error itself
    };
    for (const auto& [datagram, answer] : cases) {
        SCOPED_TRACE(datagram);
        // The session ends in each round, so a new one is needed. That the abort names 1501 each
        // time shows that the VCR entry is freed too.
        one.connect();
        one.sendRaw(hex(datagram));
        EXPECT_EQ(one.hear(), "abort 1501 Session Closed.");
        // The abort goes out before the error that explains it.
        EXPECT_EQ(one.hear(), answer);
        EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 0u);
    }
}

TEST_F(ServerSessionTest, ARequestReachesOnlyAVcrOfItsOwnSession) {
    one.connect();
    other.connect();
    EXPECT_EQ(one.ask(FDA_IDLE, other.vcr), "6/7/5");
    // The low 16 bits are a valid VCR, so this checks that the address is not cut to 16 bits.
    EXPECT_EQ(one.ask(FDA_IDLE, 0x10000 + one.vcr), "6/7/5");
    EXPECT_EQ(one.ask(FDA_IDLE, 1506), "6/7/5");
    // These lie outside the automatic VCRs 1501 to 1506, 1500 being their list head, and get
    // another code than 1506, which is in range but not open.
    for (const std::uint32_t address : {0, 701, 901, 1301, 1500, 1507, 0xFFFF})
        EXPECT_EQ(one.ask(FDA_IDLE, address), "6/7/2") << address;
    // An abort for a foreign VCR is ignored without an answer, and the other host's connection
    // survives.
    EXPECT_EQ(one.ask(FMS_ABORT, other.vcr), "");
    EXPECT_EQ(other.idle(), "ok");
}

TEST_F(ServerSessionTest, OnlyConfirmedRequestsAreServed) {
    one.connect();
    const std::array<be32, 2> params{300, 1};
    for (const std::uint16_t service :
         {withType(FMS_WRITE, MessageType::Response), withType(FMS_WRITE, MessageType::Error),
          std::uint16_t{FMS_WRITE & ~CONFIRMED}, withType(FMS_ABORT, MessageType::Response)})
        EXPECT_EQ(one.ask(service, one.vcr, bytesOf(params)), "") << service;
    EXPECT_TRUE(shell.requests.empty());
    EXPECT_EQ(one.idle(), "ok");
}

TEST_F(ServerSessionTest, OutstandingRequestsAreLimitedForEachSession) {
    one.connect();
    other.connect();
    ASSERT_EQ(write(OD_NM_CHARACTERISTICS, SNmCharacteristics{.maxOutstanding = 2}), "ok");
    // The shell holds its answers back, so the first two reads stay open and the third exceeds the
    // limit.
    for (const char* answer : {"", "", "4/2/9"})
        EXPECT_EQ(one.read(), answer);
    EXPECT_EQ(other.idle(), "ok");

    ASSERT_EQ(write(OD_NM_CHARACTERISTICS, SNmCharacteristics{.maxOutstanding = 0}), "ok");
    // One request is still open after this answer, and that is enough for refusal under a limit of
    // 0. With none open the next is served, so 0 works like 1.
    OdLocalRspPos(shell.requests[1].invokeId);
    EXPECT_EQ(one.hear(), "ok");
    EXPECT_EQ(one.idle(), "4/2/9");
    OdLocalRspPos(shell.requests[0].invokeId);
    EXPECT_EQ(one.hear(), "ok");
    EXPECT_EQ(one.idle(), "ok") << "a limit of 0 locks nobody out";
}

TEST_F(ServerSessionTest, WhatOverflowsTheQueueIsRefusedAndTheRestAnswered) {
    one.connect();
    std::string burst;
    for (int i = 0; i < 60; ++i)
        burst += "01400483000005DD0000001000000007";
    const ExpectedSoftAssertions overflows(6);
    // 60 requests of 16 bytes arrive as one datagram of 960. 54 of them find room, and each of the
    // other 6 raises a soft assertion and is answered with an error. The answers are counted
    // because their order is not fixed here.
    one.sendRaw(hex(burst));
    std::map<std::string, int> answers;
    for (int i = 0; i < 60; ++i)
        ++answers[one.hear()];
    EXPECT_EQ(answers, (decltype(answers){{"ok", 54}, {"4/1/3", 6}}));
}

TEST_F(ServerSessionTest, RequestsBehindTheClosingOneAreDropped) {
    one.connect();
    const std::string close =
        "014004810000000000000044" + digits(bytesOf(USUAL_SESSION)) + "00000007";
    // The first request closes the session. The second one and the idle behind it belong to a
    // session that is gone, so neither gets an answer.
    one.sendRaw(hex(close + close + "01400483000005DD0000001000000007"));
    EXPECT_EQ(one.hear(), "abort 1501 Session Closed.");
    EXPECT_EQ(one.hear(), "5/1/10");
    EXPECT_EQ(one.hear(), "");
}

TEST_F(ServerSessionTest, ItClosesThreeToFourPeriodsAfterTheLastRequest) {
    OpenSessionParameters parameters = USUAL_SESSION;
    parameters.configurationUse = 1;
    parameters.inactivityCloseTime = 31; // periods of 10 s
    ASSERT_EQ(one.open(parameters), "ok");
    RTOS_Sleep(25'000);
    // A request that is refused still counts as activity.
    EXPECT_EQ(one.ask(FDA_IDLE, 0), "6/7/2");
    // The request came at 25 s, within the period that ends at 30. Three silent periods follow, so
    // the session is there at 59.9 s and gone at 60.1 s, about 35 s after the request.
    RTOS_Sleep(34'900);
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 1u);
    RTOS_Sleep(200);
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 0u);
    // The timed-out session had held the configurator's right, which must be free again.
    EXPECT_EQ(other.openAsConfigurator(), "ok");
}

TEST_F(ServerSessionTest, ADeviceThatIsNotOperationalIsSilent) {
    one.connect();
    EXPECT_EQ(one.read(), "");
    const std::uint8_t operational =
        std::exchange(smkStateCode, static_cast<std::uint8_t>(SmkState::NoTag));
    // The answer comes while the device is not operational and is not passed on to the host. The
    // session itself survives, as the last request shows.
    OdLocalRspPos(shell.requests[0].invokeId);
    EXPECT_EQ(one.idle(), "");
    smkStateCode = operational;
    EXPECT_EQ(one.idle(), "ok");
}

TEST_F(ServerSessionTest, SynchronisingWithAPartnerClosesAll) {
    one.connectAsConfigurator();
    other.connect();
    const std::uint16_t major = read<ListRecord>(900).majorRevision;
    _theNma->CloseDynamicSessionsDueToSynchronization();
    EXPECT_EQ(one.hear(), "abort 1501 SecondarySyncing");
    EXPECT_EQ(other.hear(), "abort 1502 SecondarySyncing");
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 0u);
    // Closing the sessions has to count as a change of the list, so that its readers notice.
    EXPECT_EQ(read<ListRecord>(900).majorRevision, major + 1);
    EXPECT_EQ(other.openAsConfigurator(), "ok");
}

} // namespace
} // namespace hse::test
