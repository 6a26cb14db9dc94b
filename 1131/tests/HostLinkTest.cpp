// Discovery, links, frames and requests: what hosts see of the module.

#include "Fuzzer.h"
#include "TestHost.h"
#include <1131/Assembler.h>
#include <1131/LadderHW.h>
#include <1131/Supervision.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <bsp/Clock.h>
#include <labeling/Identity.h>
#include <rackio/ModuleBus.h>

#include <memory>
#include <utility>

using namespace ladder;

namespace {

constexpr std::uint16_t ECHO = SERVICE_ECHO;

// Tests compare these times exactly, so they need the module's own clock, the one that
// RTOS_Sleep() moves on, and not the time that the test itself takes.
std::int64_t milliseconds() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(bsp::now()).count();
}

/// Behind their number, as the payload of an echo is.
Bytes counted(const Bytes& data) {
    // The number is two bytes, low byte first: {1, 2, 3} becomes 3, 0, 1, 2, 3.
    return wire(le16(static_cast<std::uint16_t>(data.size()))) + data;
}
// Steps of 7 wrap around at 256, so pattern(3, 1) is 1, 8, 15, and the bytes repeat after 256
// places at the earliest. A lost or misplaced piece of a message therefore shows in a comparison.
Bytes pattern(std::size_t size, std::uint8_t first) {
    Bytes result(size);
    for (std::size_t i = 0; i < size; ++i)
        result[i] = static_cast<std::uint8_t>(first + i * 7);
    return result;
}

/// A frame as a host may write it, without a CRC.
Bytes frame(std::uint8_t number, std::uint32_t handle, const Bytes& data,
            std::uint16_t service = ECHO) {
    // The length counts the head as well as the data. Three bytes of data behind the head of 16
    // give a length of 19.
    FcpiFrame head{.handle = handle, .number = number, .service = service};
    head.length = static_cast<std::uint16_t>(sizeof head + data.size());
    auto* bytes = reinterpret_cast<const std::uint8_t*>(&head);
    Bytes result(bytes, bytes + sizeof head);
    result.insert(result.end(), data.begin(), data.end());
    return result;
}

// The service and both hosts are members, so they exist before the constructor's body starts the
// bus, the redundancy and the ladder. The hosts differ in their addresses; the module itself
// answers from testAddress(0).
class HostLinkTest : public testing::Test {
protected:
    HostLinkTest() {
        IMBInit();
        redundancy().RedundancyFirstStartUp();
        pLadder = new CLadderHW;
        RTOS_Sleep(12'345); // the module runs for some time
    }

    /// Whether the host is served, whatever replies came before.
    static bool works(TestHost& host) {
        constexpr std::uint16_t HANDLE = 0x1234;
        // Replies with another handle are left over from earlier requests and are skipped. A frame
        // of length 0 means that no reply came, which ends the loop and makes the comparison fail.
        host.request(HANDLE, ECHO, counted({1, 2, 3}));
        TestReply reply;
        do
            reply = host.reply();
        while (reply.frame.length != 0 && reply.frame.handle != HANDLE);
        return reply.data == Bytes{1, 2, 3};
    }

    TestService service;
    TestHost host{2};
    TestHost other{3};
};

} // namespace

TEST_F(HostLinkTest, ModuleTellsWhatItIs) {
    // Takes the next datagram, checks the parts that are the same in each identity, and returns
    // the code, which tells an answer from an announcement.
    const auto identity = [&] {
        HostIdentityRecord record{};
        SocketAddress module;
        EXPECT_EQ(host.datagrams.recvfrom(&record, sizeof record, module), 55);
        EXPECT_EQ(std::to_array(module.ip), testAddress(0));
        EXPECT_EQ(record.serialNumber, MON_GetSerialNumber());
        EXPECT_EQ(record.runningProgram, FIRMWARE_PROGRAM);
        EXPECT_EQ(std::string(record.firmwareVersion, 9), "QKRM 1.00");
        return record.head.code.get();
    };
    // Asked by a broadcast, modules spread their answers; meanwhile others are served.
    const auto start = milliseconds();
    // The answer to this broadcast question is held back, so the keep-alive of the other host,
    // asked later, must be answered first and without any time passing.
    host.ask(HOST_IDENTIFY);
    other.ask(HOST_KEEP_ALIVE);
    HostDatagram answer;
    EXPECT_EQ(other.datagrams.recv(&answer, sizeof answer), Socket::CUT) << "its head is enough";
    EXPECT_EQ(answer.code, MODULE_IDENTITY) << "it has no link to keep alive";
    EXPECT_EQ(milliseconds(), start);
    EXPECT_EQ(identity(), MODULE_IDENTITY);
    // The delay comes from the clock: a question at 12345 ms is answered 12345 % 2000 = 345 ms
    // later.
    EXPECT_EQ(milliseconds() - start, start % 2000);

    ASSERT_TRUE(host.connect());
    EXPECT_EQ(identity(), MODULE_ANNUNCIATION);
    // The first announcement can come after any part of a period. Measuring starts with it, so
    // that the next one has to be exactly 2000 ms away.
    const auto first = milliseconds();
    EXPECT_EQ(identity(), MODULE_ANNUNCIATION);
    EXPECT_EQ(milliseconds() - first, 2000);
}

TEST_F(HostLinkTest, BroadcastsOfTheNetworkAreHeardOnce) {
    const HostDatagram identify{.code = HOST_IDENTIFY};
    host.datagrams.setBroadcast(true);
    host.datagrams.sendto(&identify, sizeof identify, {{127, 255, 255, 255}, HOST_DISCOVERY_PORT});
    HostIdentityRecord record;
    std::size_t answers = 0;
    SocketAddress module;
    // Answers are held back by less than 2000 ms, so 3000 ms of silence means that no further one
    // will come. That timeout is what ends the loop.
    host.datagrams.setReceiveTimeout(3000);
    while (host.datagrams.recvfrom(&record, sizeof record, module) > 0)
        answers += std::to_array(module.ip) == testAddress(0);
    EXPECT_EQ(answers, 1u);
}

TEST_F(HostLinkTest, HostWithoutSignOfLifeLosesItsLink) {
    ASSERT_TRUE(host.connect());
    ASSERT_TRUE(other.connect());
    const auto start = milliseconds();
    // The other host gives a sign of life each 10 s, while the first one is silent for the whole
    // 100 s and has a link just as old.
    for (int i = 0; i < 10; ++i) {
        RTOS_Sleep(10'000);
        other.ask(HOST_KEEP_ALIVE);
    }
    EXPECT_TRUE(works(other));
    EXPECT_TRUE(host.isClosed());
    // The link must already be gone after the 100 s of the loop. The 100 ms on top are for the
    // echo and the check, not for another wait.
    EXPECT_LT(milliseconds() - start, 100'100) << "neither had to be waited for";
    EXPECT_TRUE(host.connect());
    EXPECT_TRUE(works(host));
}

TEST_F(HostLinkTest, HostThatAsksAgainGetsANewLink) {
    ASSERT_TRUE(host.connect());
    EXPECT_TRUE(works(host));
    host.ask(HOST_CONNECT);
    EXPECT_TRUE(host.isClosed()) << "the old one";
    EXPECT_TRUE(host.accept());
    EXPECT_TRUE(works(host));
}

TEST_F(HostLinkTest, HostThatNobodyAnswersKeepsNobodyWaiting) {
    // A listener whose queue is full answers no more connections.
    Socket full, fillers[3];
    const HostAddress silent = testAddress(4);
    ASSERT_TRUE(full.create(HOST_LINK_PORT, Socket::Stream, silent.data()));
    full.listen(0);
    for (Socket& filler : fillers) {
        filler.create(0, Socket::Stream);
        // Without blocking, the test does not get stuck itself on the connection that the full
        // queue leaves unanswered.
        filler.setBlocking(false);
        filler.connect(full.local());
    }
    // If the last filler had got through, the queue would still have room, and the module's own
    // connection would not have to wait.
    ASSERT_FALSE(fillers[2].isconnected());
    Socket datagrams;
    ASSERT_TRUE(datagrams.create(0, Socket::Datagram, silent.data()));
    // The module connects to the host that asks, so this sets it waiting on the silent address.
    // The request of the next host must be served while that attempt is still open.
    askModule(datagrams, HOST_CONNECT);
    const auto start = milliseconds();
    ASSERT_TRUE(host.connect());
    EXPECT_TRUE(works(host));
    EXPECT_LE(milliseconds() - start, 120);
}

TEST_F(HostLinkTest, MessagesOfAnySizeGoBothWays) {
    ASSERT_TRUE(host.connect());
    // The sizes crowd around the limits of a frame. With a head of 16 bytes, a CRC of 4 and the
    // count of 2, data of 1002 bytes fills a frame of 1024, and 1003 needs a second one. Replies
    // have a head of their own in front of the data and reach the limit sooner.
    for (const std::size_t size : {0, 1, 983, 984, 1000, 1002, 1003, 1024}) {
        host.request(0x51234, ECHO, counted(pattern(size, 3)));
        const TestReply reply = host.reply();
        EXPECT_EQ(reply.data, pattern(size, 3)) << size;
        EXPECT_EQ(reply.frame.host, host.address);
        EXPECT_EQ(reply.frame.handle, 0x1234u) << "the low half";
        EXPECT_EQ(reply.frame.service, 1);
        EXPECT_EQ(reply.head.kind, REPLY_ACKNOWLEDGE);
        EXPECT_EQ(reply.head.client, 0x1234u);
        EXPECT_EQ(reply.head.result, LADDER_DONE);
        EXPECT_EQ(reply.head.count, 1u);
    }
}

TEST_F(HostLinkTest, FramesMayComeInPiecesAndTogether) {
    ASSERT_TRUE(host.connect());
    Bytes two = frame(0, 1, counted({1}));
    Bytes second = frame(5, 2, counted({2})); // any number will do for a single frame
    two.insert(two.end(), second.begin(), second.end());
    // Each frame is 16 + 3 = 19 bytes, so the cuts from 1 to 37 fall into both heads and both
    // payloads, and the cut at 19 falls exactly between the frames.
    for (std::size_t cut = 1; cut < two.size(); ++cut) {
        host.send({two.begin(), two.begin() + static_cast<std::ptrdiff_t>(cut)});
        // The pause lets the module read the first piece alone; otherwise both pieces could arrive
        // as one.
        RTOS_Sleep(200);
        host.send({two.begin() + static_cast<std::ptrdiff_t>(cut), two.end()});
        for (const std::uint8_t i : {1, 2}) {
            ASSERT_EQ(host.reply().data, Bytes{i}) << cut;
        }
    }
}

TEST_F(HostLinkTest, RemainsOfABrokenMessageDoNotRun) {
    ASSERT_TRUE(host.connect());
    // In a frame's number the bit 0x80 says that more frames follow, and the rest counts from 0.
    // So 0x80, 0x01 is a whole message of two frames, and in 0x80, 0x02 one is missing.
    struct Case {
        std::vector<std::uint8_t> numbers;
        std::vector<HostResult> results;
    };
    constexpr HostResult GOOD = LADDER_DONE, BAD = LADDER_FAILED;
    // The echo's length is in every frame, so a frame that ran alone would be answered well.
    for (const Case& each : {
             Case{{0x80, 0x02}, {BAD}},
             Case{{0x80, 0x82, 0x03}, {BAD, BAD}},
             Case{{0x80, 0x00, 0x01}, {GOOD, GOOD}}, // a short message ends the one given up
             Case{{0x81}, {BAD}},
             Case{{0x01}, {BAD}}, // the last one of that message
             Case{{0x80, 0x01}, {GOOD}},
         }) {
        // The cases share one link and one handle, so their order matters. A lone 0x01 is answered
        // well in the third case, but is refused after the 0x81 of the fourth, because there it
        // belongs to a message already given up.
        for (const std::uint8_t number : each.numbers)
            host.send(frame(number, 9, counted({number})));
        for (const HostResult result : each.results) {
            const TestReply reply = host.reply();
            EXPECT_EQ(reply.head.result, result);
            // A refusal carries two bytes of its own, while a good echo returns the one byte that
            // was sent.
            EXPECT_EQ(reply.data.size(), result == BAD ? 2u : 1u);
        }
    }
    // Longer than any message may be.
    for (const std::uint8_t number : {0x80, 0x81, 0x82, 0x03})
        host.send(frame(number, 9, pattern(1000, 0)));
    EXPECT_EQ(host.reply().head.result, BAD);
    EXPECT_TRUE(works(host));
}

TEST_F(HostLinkTest, HostsWithTheSameHandlesGetTheirOwnReplies) {
    ASSERT_TRUE(host.connect());
    ASSERT_TRUE(other.connect());
    for (int round = 0; round < 20; ++round) {
        // Both send a message of two frames, one frame in turn.
        Bytes mine = counted(pattern(600, 1)), its = counted(pattern(600, 2));
        for (int part = 0; part < 2; ++part) {
            const std::uint8_t number = part == 0 ? 0x80 : 0x01;
            // The message is 2 + 600 = 602 bytes long: the first frame takes bytes 0 to 299, the
            // second 300 to 601.
            const std::ptrdiff_t from = part * 300, to = part == 0 ? 300 : 602;
            host.send(frame(number, 7, {mine.begin() + from, mine.begin() + to}));
            other.send(frame(number, 7, {its.begin() + from, its.begin() + to}));
            // The module has to read the first halves of both hosts before a second half comes. It
            // then holds two unfinished messages with the handle 7, which it can tell apart by
            // their links.
            RTOS_Sleep(150);
        }
        EXPECT_EQ(host.reply().data, pattern(600, 1));
        EXPECT_EQ(other.reply().data, pattern(600, 2));
    }
    // Without a handle nobody is known to have asked.
    host.request(0, ECHO, counted({5}));
    // A request with the handle 0 is answered to both hosts, although one of them sent it.
    EXPECT_EQ(host.reply().data, Bytes{5});
    EXPECT_EQ(other.reply().data, Bytes{5});
}

TEST_F(HostLinkTest, ManyRequestsAtOnceAreAllAnswered) {
    ASSERT_TRUE(host.connect());
    // Nothing is read until all requests are sent. Their replies make 300 * 2 = 600 packets, far
    // more than the 48 that can be queued at once, so the module has to keep requests waiting
    // instead of dropping replies.
    constexpr std::uint16_t COUNT = 300; // of two frames, and replies of two
    for (std::uint16_t i = 1; i <= COUNT; ++i) {
        host.request(i, ECHO, counted(pattern(1010, static_cast<std::uint8_t>(i))));
        // A reply to this one would stand between the echoes and break the strict order of handles
        // below.
        host.request(i, SERVICE_ACCEPTED); // gets no reply
    }
    for (std::uint16_t i = 1; i <= COUNT; ++i) {
        const TestReply reply = host.reply();
        ASSERT_EQ(reply.frame.handle, i);
        ASSERT_EQ(reply.data, pattern(1010, static_cast<std::uint8_t>(i)));
    }
}

TEST_F(HostLinkTest, RepliesGoWholeOrNotAtAll) {
    ASSERT_TRUE(host.connect());
    const SVRHEADER head{.kind = REPLY_PROJECT_IMAGE};
    const Bytes longest = pattern(3035, 1), tooLong = pattern(3036, 1), two = pattern(1000, 2);
    // The refused reply must leave nothing behind: the next thing that the host reads is the one
    // of 3035 bytes.
    EXPECT_EQ(OnDataChangeKT(head, tooLong), LADDER_FAILED);
    EXPECT_EQ(OnDataChangeKT(head, longest), LADDER_DONE);
    EXPECT_EQ(host.reply().data, longest);

    int queued = 0; // before the service runs again
    // The loop must not sleep, as the service would then send packets and make room. Each reply
    // takes two packets, so 24 replies fill the 48 places.
    while (OnDataChangeKT(head, two) == LADDER_DONE)
        ++queued;
    EXPECT_EQ(queued, 24) << "the 49th packet would be half a reply";
    for (int i = 0; i < queued; ++i)
        ASSERT_EQ(host.reply().data, two);
    EXPECT_TRUE(works(host));
}

TEST_F(HostLinkTest, SixteenHostsHaveLinks) {
    std::vector<std::unique_ptr<TestHost>> hosts;
    for (int i = 0; i < 16; ++i) {
        // The addresses 10 to 25 stay clear of those of the fixture's hosts, 2 and 3, which have
        // no links here. The next host is therefore the seventeenth.
        hosts.push_back(std::make_unique<TestHost>(10 + i));
        ASSERT_TRUE(hosts.back()->connect()) << i;
    }
    EXPECT_FALSE(host.connect());
    hosts[7]->link.close();
    RTOS_Sleep(200); // the module notices
    EXPECT_TRUE(host.connect());
    EXPECT_TRUE(works(host));
    EXPECT_TRUE(works(*hosts[15]));
}

TEST_F(HostLinkTest, LinkThatCannotBeUnderstoodEnds) {
    ASSERT_TRUE(other.connect());
    // Byte 0 is the low half of the length and byte 15 says whether a CRC follows. The frame is
    // really 16 + 2 + 6 = 24 bytes long.
    const auto changed = [](std::uint8_t length, std::uint8_t hasCrc) {
        Bytes bytes = frame(0, 1, counted({1, 2, 3, 4, 5, 6}));
        bytes[0] = length;
        bytes[15] = hasCrc;
        return bytes;
    };
    Bytes tooLong = frame(0, 1, counted({}));
    // The length becomes 4 * 256 + 1 = 1025, one more than a frame may have.
    tooLong[1] = 4;
    tooLong[0] = 1;
    // A length of 15 is less than the head. 16 and 19 leave no room for a CRC of 4 bytes, which
    // needs at least 20. With 24 the length is right, but the last data bytes 3, 4, 5, 6 are not
    // the CRC.
    const Bytes nonsense[] = {changed(15, 0), changed(16, 1), changed(19, 1), changed(24, 1),
                              tooLong};
    for (const Bytes& bytes : nonsense) {
        ASSERT_TRUE(host.connect());
        host.send(bytes);
        EXPECT_TRUE(host.isClosed());
    }
    EXPECT_TRUE(host.connect());
    EXPECT_TRUE(works(host));
    EXPECT_TRUE(works(other));
}

TEST_F(HostLinkTest, RequestsThatCannotBeServedAreRefused) {
    ASSERT_TRUE(host.connect());
    struct Case {
        std::uint16_t service;
        Bytes data;
    };
    // Apart from the unknown service, the data is at odds with its own numbers: 4 bytes announced
    // and one sent, 0xFFFF bytes announced, a value cut to three bytes, a tag of one letter, a
    // command without a code and one with code 0, and an echo of 1025 bytes.
    for (const Case& each : {
             Case{11004, {}},
             Case{SERVICE_CHOOSE_MODE, {}},
             Case{SERVICE_DOWNLOAD_CONFIGURATION, {4, 0, 'D'}},
             Case{SERVICE_DOWNLOAD_PROGRAM, {255, 0xFF, 0xFF, 0, 0}},
             Case{SERVICE_DOWNLOAD_PARAMETERS, {255, 1, 0, 0, 0, 1, 2, 3}},
             Case{SERVICE_DOWNLOAD_TAGS, {255, 1, 0, 'T'}},
             Case{SERVICE_GENERAL_COMMAND, {255, 0, 0}},
             Case{SERVICE_GENERAL_COMMAND, {255, 1, 0, 0}},
             Case{ECHO, {1, 4, 0}},
         }) {
        host.request(3, each.service, each.data);
        const TestReply reply = host.reply();
        EXPECT_EQ(reply.head.kind, REPLY_ACKNOWLEDGE);
        // The number is written out, not taken from LADDER_FAILED, so that the test holds on to
        // the value that hosts see.
        EXPECT_EQ(reply.head.result, HostResult{0x80004005}) << each.service;
        EXPECT_EQ(reply.data, (Bytes{0, 0}));
    }
    host.request(3, SERVICE_CHOOSE_MODE, {1});
    const auto done = host.reply();
    EXPECT_EQ(done.head.result, LADDER_DONE);
    EXPECT_EQ(done.head.length, 21u);
    host.request(4, SERVICE_CHECK_FUNCTIONALITY);
    EXPECT_EQ(host.reply().data, (Bytes{0, 1}));
}

TEST_F(HostLinkTest, PublicationsGoToThoseWhoReadThem) {
    ASSERT_TRUE(host.connect());
    ASSERT_TRUE(other.connect());
    EXPECT_EQ(pFcpi->RegisterSupUser(host.address), 1);
    EXPECT_EQ(pFcpi->RegisterSupUser(other.address), 2);
    EXPECT_EQ(pFcpi->RegisterSupUser(host.address), 1) << "as before";

    // Each value begins with a mask of its readers, built from the numbers that RegisterSupUser()
    // gave: 3 is 1 + 2, so both read it, and 1 is the first host alone. The two bytes before the
    // data are its length, 1 for 0xAA and 2 for 0xBB, 0xCC.
    const Bytes values = {3, 0, 0xBD, 2, 0, 0, 1, 0, 0xAA,        // for both
                          1, 0, 0xBE, 2, 0, 0, 2, 0, 0xBB, 0xCC}; // for the first
    OnDataChangeKT({.kind = REPLY_PUBLICATION, .count = 2}, values);
    const auto first = host.reply();
    // A head is put before the values and is counted too: 1 + 2 = 3 for the first host, and 1 + 1
    // = 2 for the other, which reads one value.
    EXPECT_EQ(first.head.count, 3u);
    EXPECT_EQ(first.data, (Bytes{2,    0x80, 0, 0, 1, 0, 2,    // head with the role ACTIVE
                                 0xBD, 2,    0, 0, 1, 0, 0xAA, // values without their readers
                                 0xBE, 2,    0, 0, 2, 0, 0xBB, 0xCC}));
    EXPECT_EQ(other.reply().head.count, 2u);

    // The end of the link is the end of the reading.
    ASSERT_TRUE(host.connect());
    OnDataChangeKT({.kind = REPLY_PUBLICATION, .count = 2}, values);
    EXPECT_EQ(other.reply().head.count, 2u);
    // A kind of 0 is what an empty reply has. The new link comes from the same address, but has to
    // register again before it gets values.
    EXPECT_EQ(host.reply().head.kind, 0u);
}

// --- downloads -----------------------------------------------------------------------------------

namespace {

// The counted part covers the command's code and its data, so the code is byte 5 of the result:
// two bytes of service, one of block number and two of count come before it.
Bytes generalCommand(std::uint8_t code, const Bytes& data) {
    return wire(le16(SERVICE_GENERAL_COMMAND), LAST_BLOCK) + counted(wire(code) + data);
}

/// Each begins with its service code.
const Bytes SESSION = wire(le16(SERVICE_DOWNLOAD_CONFIGURATION)) + counted({'D'}) + Bytes(4);
const Bytes COMMIT = generalCommand(COMMAND_COMMIT, wire(le32(1)));
const Bytes RACK = generalCommand(COMMAND_TYPE_OF_RACK, wire(le32(LOCAL_RACK)));
Bytes programBlock(std::uint8_t number, const std::vector<std::uint16_t>& words) {
    return wire(le16(SERVICE_DOWNLOAD_PROGRAM), number) + counted(wireList<le16>(words)) + Bytes(2);
}
// A block with a single value. Once committed, it stands in LS[index], where the downloads' test
// looks for it.
Bytes setting(std::uint16_t index, std::uint32_t value) {
    return wire(le16(SERVICE_DOWNLOAD_PARAMETERS), LAST_BLOCK, le16(1), le16(index), le32(value),
                le16(0));
}

} // namespace

TEST_F(HostLinkTest, ADownloadBelongsToTheHostThatBeganIt) {
    pLadder->InitLadder(StartKind::Cold);
    ASSERT_TRUE(host.connect() && other.connect());
    // The prepared requests carry their service in the first two bytes. In a frame the service
    // belongs in the head, so it is split off here and the rest is sent as data.
    const auto takes = [](TestHost& from, const Bytes& request) {
        from.request(1, ByteReader(request).take<le16>(), {request.begin() + 2, request.end()});
        return from.reply().head.result == LADDER_DONE;
    };
    const std::vector<std::uint16_t> part = {35, 1}, end = {2};
    // Tries each kind of step from the other host, up to a commit, which would otherwise finish
    // somebody else's download.
    const auto othersAreKeptOut = [&] {
        for (const Bytes& request :
             {SESSION, programBlock(LAST_BLOCK, end), setting(0, 1), RACK, COMMIT})
            if (takes(other, request))
                return false;
        return true;
    };

    ASSERT_TRUE(takes(host, SESSION) && takes(host, programBlock(0, part)));
    EXPECT_TRUE(othersAreKeptOut());
    EXPECT_TRUE(takes(host, programBlock(LAST_BLOCK, end)) && takes(host, COMMIT));
    RTOS_Sleep(100);
    EXPECT_EQ(CLadder::activeProgram()[1], 1);

    // Two changes of values at the same time: the second one is refused, and then succeeds.
    ASSERT_TRUE(takes(host, setting(0, 10)));
    EXPECT_TRUE(othersAreKeptOut());
    EXPECT_TRUE(takes(host, COMMIT) && takes(other, setting(1, 11)) && takes(other, COMMIT));
    RTOS_Sleep(100);
    // The controller's memory holds its numbers with the high byte first, so the comparison is
    // made with be32.
    EXPECT_EQ(wire(nvol1131.LS[0], nvol1131.LS[1]), wire(be32(10), be32(11)));

    // The session belongs to the host and not to its link: it goes on after a new connection in
    // the first round, and after 40 s with nothing but signs of life in the second.
    for (const bool sleeps : {false, true}) {
        ASSERT_TRUE(takes(host, SESSION));
        if (sleeps) {
            for (int i = 0; i < 4; ++i, RTOS_Sleep(10'000))
                for (TestHost* each : {&host, &other})
                    each->ask(HOST_KEEP_ALIVE);
        } else {
            ASSERT_TRUE(host.connect());
        }
        EXPECT_TRUE(takes(host, setting(0, 12)) && takes(host, COMMIT)) << "it goes on";
    }
    ASSERT_TRUE(takes(host, SESSION));
    // A link that ends without being replaced gives the download free for others.
    host.link.close();
    RTOS_Sleep(200); // the module notices
    EXPECT_TRUE(takes(other, setting(1, 13)) && takes(other, COMMIT));
    ASSERT_TRUE(host.connect());
    // The returned host does not know that its session is gone. Its steps must be refused each
    // time until it begins a new one, so the 99 never reaches LS[0], which keeps the 12.
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(takes(host, setting(0, 99)) || takes(host, COMMIT));
    EXPECT_TRUE(takes(host, SESSION) && takes(host, COMMIT));
    RTOS_Sleep(100);
    EXPECT_EQ(wire(nvol1131.LS[0], nvol1131.LS[1]), wire(be32(12), be32(13)));
}

// --- nonsense ------------------------------------------------------------------------------------

namespace {

/// Whether the bytes may ask for a reset, which any host may do.
bool mayReset(const Bytes& bytes) {
    // The code is searched at any place, because changed input may shift it, and a frame has it
    // inside its head. Some harmless inputs are skipped for that.
    const auto holds = [&](std::uint16_t service) {
        return !std::ranges::search(bytes, wire(le16(service))).empty();
    };
    return holds(SERVICE_FIRMWARE_RESET) || holds(SERVICE_MONITOR_COMMAND);
}

/// Each begins with its service code. Half of them download a project and supervise it, the others
/// are all the general commands.
std::vector<Bytes> soundRequests() {
    const auto tag = blocks::Text<32>::of("LOGIC");
    // The program switches on B[10240] without any condition, which lets the test see that a
    // project built from these requests has really run.
    const auto program = assemble("LDFF 0; STM 10240; _ADDr 0,1,0,1,0; MOVFF 0,0; _END").words;
    const SupervisedName name{.text = blocks::Text<64>::of("LOGIC..LEVEL").characters};
    const Bytes locators = wire(le16(1), DATA_BOOL, le16(3), DATA_POINT, le16(2), DATA_FD);
    const le16 id(701), one(1);
    const std::vector<Bytes> requests = {
        wire(le16(SERVICE_CHOOSE_MODE), BOOL_ON),
        wire(le16(SERVICE_DOWNLOAD_CONFIGURATION)) + counted({'D', 'E', 'M', 'O'}) +
            wireList<le16>({1, 0, 1, 10}),
        wire(le16(SERVICE_DOWNLOAD_PROGRAM), LAST_BLOCK) + counted(wireList<le16>(program)),
        wire(le16(SERVICE_DOWNLOAD_PARAMETERS), LAST_BLOCK, one, le16(0), le32(1000)),
        wire(le16(SERVICE_DOWNLOAD_TAGS), LAST_BLOCK, one, blocks::Text<16>::of("LEVEL"), one,
             DATA_FD),
        generalCommand(COMMAND_IO_COUNTS,
                       wireList<le32>({1, 1, 1, 1, 0x8500, 2, 0x77, 0x1234, 5, 6, 1, 1, 1, 1, 1})),
        generalCommand(COMMAND_DIGITAL_LOCATORS, locators),
        generalCommand(COMMAND_ANALOG_LOCATORS, locators),
        generalCommand(COMMAND_KEEP_B, wireList<le16>({10240, 10241})),
        generalCommand(COMMAND_COMMIT, wire(le32(1))),
        generalCommand(COMMAND_READ_FUNCTION_BOOLS, wire(le32(2))),
        generalCommand(COMMAND_BLOCK_TAG, wire(tag)),
        wire(le16(SERVICE_TAG_IDS), one, name),
        wire(le16(SERVICE_VIEW_IDS), tag, le16(3), one, le16(49), le16(201)),
        wire(le16(SERVICE_CYCLIC_READ), le16(2), CYCLIC_START, id, le16(702)),
        wire(le16(SERVICE_CYCLIC_READ), one, CYCLIC_RELEASE, id),
        wire(le16(SERVICE_WRITE_ID), id, BOOL_OFF, le16(4), le32(7)),
        wire(le16(SERVICE_WRITE_VIEW), le16(702), one, BOOL_ON),
        wire(le16(SERVICE_WRITE_VIEW_2), le16(703), one, le16(4), le32(7)),
        wire(le16(ECHO)) + counted({1, 2, 3}),
    };
    std::vector<Bytes> all;
    for (std::uint8_t code = 1; code <= COMMAND_FORCE_FAIL; ++code)
        for (const std::uint8_t first : {0, 1}) { // a count or a switch
            all.push_back(generalCommand(code, Bytes{first, 0} + Bytes(40, code % 3)));
            // 2 * code + first counts 2, 3, 4 and so on, so the requests keep the order in which
            // they are listed, starting with the third and wrapping around. That order is needed,
            // as a commit has to come after its session and its program.
            all.push_back(requests[(2 * code + first) % requests.size()]);
        }
    return all;
}

} // namespace

TEST_F(HostLinkTest, NonsenseInRequestsHarmsNobody) {
    TaskManager_Initiate();
    pLadder->InitLadder(StartKind::Cold);
    blocks::FBFirstTime();
    blocks::FBInstantiate(blocks::k1131Block.ddItem);
    ASSERT_TRUE(host.connect() && other.connect());
    bool ranAProgram = false;
    for (Fuzzer fuzzer(soundRequests(), 10000); fuzzer.more();) {
        for (int i = 0; i < 20 && fuzzer.more(); ++i) {
            const Bytes input = fuzzer.next();
            // Byte 5 is the place of the code in a general command. The test leaves out whatever
            // has this value there, whichever service it is for.
            const bool pausesScans = input.size() > 5 && input[5] == COMMAND_TIMES; // for weeks
            // The first two bytes are taken as the service, so anything shorter could not be
            // split.
            if (input.size() >= sizeof(le16) && !mayReset(input) && !pausesScans)
                host.request(1, ByteReader(input).take<le16>(), {input.begin() + 2, input.end()});
        }
        for (TestHost* each : {&host, &other}) {
            // Both hosts have to show life in each round, or their links would end for that reason
            // and not because of the input.
            each->ask(HOST_KEEP_ALIVE);
            ASSERT_TRUE(works(*each));
        }
        // Gives the ladder time for scans, so that a project which was just committed gets to run
        // before the next requests replace it.
        RTOS_Sleep(50);
        // The result is collected over all rounds, since a later download may switch the bool off
        // again.
        ranAProgram |= nvol1131.B[10240] == BOOL_ON;
    }
    EXPECT_TRUE(ranAProgram) << "the inputs reach no further than the checks";
}

TEST_F(HostLinkTest, NonsenseInFramesHarmsNobody) {
    ASSERT_TRUE(host.connect() && other.connect());
    const Bytes data = counted(pattern(30, 1));
    std::array<std::uint8_t, LONGEST_FRAME> room;
    // The one frame that is sound down to its CRC comes from MessageCutter, because frame() writes
    // none.
    const auto withCrc = MessageCutter({.handle = 1, .service = ECHO}, data).next(room);
    int links = 0;
    for (Fuzzer fuzzer({frame(0, 1, data), Bytes(withCrc.begin(), withCrc.end()),
                        frame(0x80, 1, data) + frame(0x81, 1, data) + frame(0x02, 1, data),
                        frame(0x80, 2, pattern(1000, 0)), frame(0x81, 2, pattern(1000, 0))},
                       1000);
         fuzzer.more();) {
        for (int i = 0; i < 3 && fuzzer.more(); ++i)
            if (const Bytes input = fuzzer.next(); !mayReset(input))
                host.send(input);
        host.ask(HOST_KEEP_ALIVE);
        // Nonsense may cost the host that sends it its link, which is then opened anew. The other
        // host is never connected again, so its link has to last through the whole test.
        if (!works(host)) {
            ++links;
            ASSERT_TRUE(host.connect());
        }
        other.ask(HOST_KEEP_ALIVE);
        ASSERT_TRUE(works(other));
    }
    // If hardly any link had ended, the changed frames would not have reached the checks that this
    // test is for.
    EXPECT_GT(links, 10);
}

TEST_F(HostLinkTest, NonsenseInTheDiscoveryHarmsNobody) {
    ASSERT_TRUE(other.connect());
    TestHost stranger(4);
    std::vector<Bytes> datagrams;
    for (const auto code : {HOST_IDENTIFY, HOST_CONNECT, HOST_KEEP_ALIVE, MODULE_STARTED})
        datagrams.push_back(wire(HostDatagram{.code = code}));
    for (Fuzzer fuzzer(datagrams, 2000); fuzzer.more();) {
        for (int i = 0; i < 20 && fuzzer.more(); ++i) {
            const Bytes input = fuzzer.next();
            // The nonsense comes from an address of its own, so that whatever the module makes of
            // it cannot be mistaken for a request of the two hosts that are checked.
            stranger.datagrams.sendto(input.data(), input.size(),
                                      socketAddress(testAddress(0), HOST_DISCOVERY_PORT));
        }
        other.ask(HOST_KEEP_ALIVE);
        host.ask(HOST_KEEP_ALIVE); // without a link it is told the identity
        HostIdentityRecord identity;
        // The answer of 55 bytes shows in each round that the discovery still replies, and the
        // echo of the other host shows that existing links are not disturbed.
        ASSERT_EQ(host.datagrams.recv(&identity, sizeof identity), 55);
        ASSERT_TRUE(works(other));
    }
    EXPECT_TRUE(host.connect() && works(host));
}
