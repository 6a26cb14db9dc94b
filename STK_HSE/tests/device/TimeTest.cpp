// The module follows its time servers.

#include "../TestStack.h"

#include "time/SntpClient.h"
#include <HseOd/ShellSide.h>
#include <HseSmk/Partner.h>
#include <HseSmk/State.h>
#include <Platform/RealTimeClock.h>

using namespace hse;
using namespace hse::test;

namespace {

// Times are 64-bit fixed point as in NTP, with whole seconds since 1900 in the upper half.
// 4102444800 seconds lead to the start of 2030 and still fit into 32 bits.
constexpr std::uint64_t SECOND = 1ull << 32;
constexpr std::uint64_t YEAR_2030 = 4102444800 * SECOND;

// Two hosts play the time servers. The settings written in `SetUp` take effect only when a test
// calls `NewSntpConf` or reports a finished synchronisation; from then on the client asks and
// `serve` answers.
struct TimeTest : StackTest {
    // Must be declared before `secondary`, which takes over its port: the one setting "sntp-port"
    // holds for both servers, and only their addresses differ.
    Host primary;
    Host secondary{{ownAddress(3), primary.port()}};

    void SetUp() override {
        settings::set("sntp-port", std::to_string(primary.port()));
        startOperational();
        sSyncAndScheduling.primaryServer = Convert_IP4_To_IP6(ownAddress(2));
        sSyncAndScheduling.secondaryServer = Convert_IP4_To_IP6(ownAddress(3));
        // In units of 1/32 ms: 500 ms for an answer, and 10 s from one round of questions to the
        // next.
        sSyncAndScheduling.requestTimeout = 32 * 500;
        sSyncAndScheduling.requestInterval = 32 * 10000;
    }

    // 0x24 means no leap warning, version 4, mode server. The question's transmit time has to come
    // back as `originate`, and equal receive and transmit times say that the server itself took no
    // time.
    static SntpMessage answerTo(const Received& question) {
        return {.leapVersionMode = 0x24,
                .stratum = 2,
                .originate = recordOf<SntpMessage>(question.bytes).value().transmit,
                .receive = YEAR_2030,
                .transmit = YEAR_2030};
    }
    /// The server is asked within so many ms, and answers.
    static void serve(Host& server, std::uint32_t ms) {
        const Received question = server.receive(ms);
        server.send(bytesOf(answerTo(question)), question.from);
        RTOS_Sleep(1);
    }
    // State code 5 stands for operational with a valid time; without one the device falls back to
    // 4.
    bool synchronised() { return identify().stateCode == 5; }
};

TEST_F(TimeTest, TakesTheTimeWithHalfOfTheWay) {
    // Static, so that the lambda can reach it without a capture.
    static std::uint64_t applicationTime = 0;
    shellSide.FbsTimeSync = [](std::uint64_t time) { applicationTime = time; };
    sSyncAndScheduling.localTimeDifference = -3 * 3600 * 32000;
    NewSntpConf();
    const Received question = primary.receive();
    EXPECT_EQ(question.bytes.at(0), 0x23);
    // The 400 ms count as the whole way there and back, of which half is added to the server's
    // time. With the 1 ms slept after the answer that makes 0.201 s.
    RTOS_Sleep(400);
    const SntpMessage answer = answerTo(question);
    primary.send(bytesOf(answer), question.from);
    RTOS_Sleep(1);

    EXPECT_NEAR(double(HseGet_NTPsystime() - YEAR_2030) / SECOND, 0.201, 0.002);
    // This clock counts from 1972, which is 2272060800 s after 1900: 4102444800 - 2272060800 =
    // 1830384000.
    EXPECT_EQ(applicationTime / 32000, 1830384000u);
    RtcTime local;
    GetRtcTmTimeLocal(&local);
    // Midnight at the start of 2030, less three hours.
    EXPECT_EQ(local.hours, 21);
    EXPECT_TRUE(synchronised());
    EXPECT_TRUE(std::ranges::equal(aucLastSNTPMessage, bytesOf(answer)));
    EXPECT_EQ(aulSNTPTimestamps[2], YEAR_2030 / SECOND);
    assign();
    EXPECT_TRUE(synchronised()) << "whatever states it passes";
}

TEST_F(TimeTest, FallsBackToTheSecondaryAndAnnouncesTheLoss) {
    sSyncAndScheduling.targetClass = 1;
    NewSntpConf();
    // The primary is asked at 0 and at 500 ms, and the secondary at 1000 ms, which is why it hears
    // nothing for 490 ms and then a question within 11.
    EXPECT_TRUE(primary.receive());
    EXPECT_TRUE(primary.receive(501));
    EXPECT_FALSE(secondary.receive(490));
    serve(secondary, 11);
    EXPECT_TRUE(synchronised());

    // The interval runs from the first question of a round, not from the answer: about 1000 ms
    // have gone already, so the primary is asked again some 9 s from here.
    EXPECT_FALSE(primary.receive(8900));
    serve(primary, 200);
    EXPECT_FALSE(secondary.receive(10000));

    // Two questions to each of two servers at 500 ms apiece give the 2000 ms. At 1900 the time
    // still counts as valid, and the loss is announced within the next 101 ms.
    RTOS_Sleep(1900); // of the two seconds in which both stay silent
    EXPECT_TRUE(synchronised());
    Host annunciations({ownGroup(), ANNUNCIATION_PORT});
    EXPECT_EQ(annunciations.receive(101).params<SDevAnnunMsgPar>().stateCode, 4);
}

TEST_F(TimeTest, FollowsTheServersThatASynchronisationBroughtAlongWithTheTag) {
    // No `NewSntpConf` here: the end of the synchronisation alone has to make the client ask.
    RedundantDeviceIsSynchronizingInd();
    RedundDeviceIsSynchronizedInd();
    serve(primary, 100);
    EXPECT_TRUE(synchronised());
}

TEST_F(TimeTest, StopsWhenBothServersAreCleared) {
    NewSntpConf();
    serve(primary, 1);
    sSyncAndScheduling.primaryServer = sSyncAndScheduling.secondaryServer = {};
    NewSntpConf();
    // Three intervals long, so a client that had only put off its next question would be caught.
    EXPECT_FALSE(primary.receive(30000));
    EXPECT_FALSE(synchronised());
}

TEST_F(TimeTest, BelievesOnlyTheAnswerOfTheServerThatItAsked) {
    NewSntpConf();
    const Received question = primary.receive();
    const SntpMessage sound = answerTo(question);
    std::array spoilt{sound, sound, sound, sound, sound};
    // In turn: an answer to some other question, a server that is itself not synchronised (leap
    // bits 3), a client's message, stratum 0, and no transmit time.
    spoilt[0].originate += 1;
    spoilt[1].leapVersionMode = 0xE4;
    spoilt[2].leapVersionMode = 0x23;
    spoilt[3].stratum = 0;
    spoilt[4].transmit = 0;
    for (const SntpMessage& answer : spoilt)
        primary.send(bytesOf(answer), question.from);
    // One byte short of the 48. The two after it are sound in content but come from senders that
    // were not asked.
    primary.send(bytesOf(sound).first(47), question.from);
    secondary.send(bytesOf(sound), question.from);
    host.send(bytesOf(sound), question.from);
    RTOS_Sleep(1);
    EXPECT_FALSE(synchronised());

    // 20 bytes more than the message has are accepted. It answers the same question, so the
    // rejected answers must not have used that question up.
    Datagram extended(68);
    ByteWriter(extended).put(sound);
    primary.send(extended, question.from);
    RTOS_Sleep(1);
    EXPECT_TRUE(synchronised());
}

TEST_F(TimeTest, Fuzzed) {
    // Without a secondary each question goes to the primary, and the loop need wait at one host
    // only.
    sSyncAndScheduling.secondaryServer = {};
    NewSntpConf();
    const SntpMessage example = answerTo(primary.receive());
    for (Fuzzer fuzzer({Datagram(bytesOf(example).begin(), bytesOf(example).end())});
         fuzzer.more();) {
        const Received question = primary.receive(10001);
        Datagram answer = fuzzer.next();
        // Echoing the right `originate` most of the time gets the fuzzed answers past that check
        // and on to the later ones; the size is tested first because the copy would otherwise
        // write past the end.
        if (answer.size() >= sizeof example && fuzzer.below(8) > 0)
            std::ranges::copy(bytesOf(answerTo(question).originate),
                              &answer[offsetof(SntpMessage, originate)]);
        primary.send(answer, question.from);
    }
    serve(primary, 10001);
    EXPECT_TRUE(synchronised());
    EXPECT_EQ(HseGet_NTPsystime() / SECOND, YEAR_2030 / SECOND);
}

} // namespace
