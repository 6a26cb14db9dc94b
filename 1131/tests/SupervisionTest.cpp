// Reading and writing by ID, as two hosts see it over their links.

#include "TestHost.h"
#include "Wire.h"
#include <1131/Datum.h>
#include <1131/LadderHW.h>
#include <1131/Supervision.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleBus.h>

#include <map>

using namespace ladder;

namespace {

template <std::size_t Size>
std::array<char, Size> padded(std::string_view text) {
    return blocks::Text<Size>::of(text).characters;
}

// Plays the partner of a redundant pair. Both write paths end in `sent`, which keeps kind,
// address, offset and the first value byte, so a test can see what went over. `standby` picks the
// role and `free` is the answer that a write gets.
struct Pair : redund::Redundancy {
    redund::RedundancyRole role() const override {
        return standby ? redund::STANDBY_RED : redund::ACTIVE_RED;
    }
    bool RedIsCommunicatingWithPartner() const override { return true; }
    bool RedForward1131WriteToPrimary(const redund::Write1131& write) override {
        return Red1131Write(write);
    }
    bool Red1131Write(const redund::Write1131& write) override {
        sent.push_back({write.kind, write.address, write.offset, write.value[0]});
        return free;
    }
    bool standby = false, free = true;
    std::vector<std::array<int, 4>> sent;
};

class Supervisor : public TestHost {
public:
    using Values = std::map<std::uint16_t, Bytes>;

    using TestHost::TestHost;

    /// The reply, or all zeros when the service has gone on to the next request without one.
    TestReply ask(FcpiServiceCode service, const Bytes& data) {
        // The echo on handle 2 goes out right behind the request. Its reply therefore marks the
        // end, and a service that answers nothing costs no ten-second timeout.
        request(1, service, data);
        request(2, SERVICE_ECHO, {0, 0});
        TestReply found{};
        // Frames with other handles are passed over. Of several replies on handle 1 the last one
        // counts, so the reply to an earlier request that nobody has read yet does no harm.
        for (TestReply next = reply(); next.frame.length != 0 && next.frame.handle != 2;
             next = reply())
            if (next.frame.handle == 1)
                found = next;
        return found;
    }
    STagID2 describe(std::string_view name) {
        return ByteReader(
                   ask(SERVICE_TAG_IDS, wire(le16(1), SupervisedName{.text = padded<64>(name)}))
                       .data)
            .take<STagID2>();
    }
    // The middle part of the name stays empty here. An id of 0 means that the name was not found.
    std::uint16_t id(const std::string& tag) { return describe("LOGIC.." + tag).id; }
    std::uint16_t viewId(std::uint16_t view) {
        return ByteReader(
                   ask(SERVICE_VIEW_IDS, wire(padded<32>("LOGIC"), le16(1), le16(view))).data)
            .take<SViewTagID>()
            .id;
    }
    HostResult cyclic(CyclicOperation operation, std::uint16_t id) {
        return ask(SERVICE_CYCLIC_READ, wire(le16(1), operation, le16(id))).head.result;
    }
    template <typename T>
    HostResult write(std::uint16_t id, T value) {
        // The size field comes from the type of the value, so a caller tests a wrong size simply
        // by passing a shorter type.
        return ask(SERVICE_WRITE_ID, wire(le16(id), std::uint8_t{0}, le16(sizeof value), value))
            .head.result;
    }
    template <typename T>
    HostResult writeView(std::uint16_t id, std::uint16_t element, T value) {
        return ask(SERVICE_WRITE_VIEW_2, wire(le16(id), le16(element), le16(sizeof value), value))
            .head.result;
    }
    /// What is published to this host in the next second.
    Values published() {
        // Reading up to the echo of this request also drops publications that were already
        // waiting, so that what is gathered below comes from the second that follows.
        ask(SERVICE_ACCEPTED, {});
        RTOS_Sleep(1000);
        // This echo ends the loop below: it is the first reply that is not a publication.
        request(2, SERVICE_ECHO, {0, 0});
        Values values;
        for (TestReply next = reply(); next.head.kind == REPLY_PUBLICATION; next = reply()) {
            ByteReader in(next.data);
            // Behind the head, each record names an id and a size, followed by that many bytes. If
            // an id comes more than once, the map keeps its last value.
            for (in.take<PublicationHead>(); in.left() > 0;) {
                const auto record = in.take<PublishedValue>();
                const auto bytes = in.bytes(record.size);
                values[record.id].assign(bytes.begin(), bytes.end());
            }
        }
        return values;
    }
};

class SupervisionTest : public testing::Test {
protected:
    using Values = Supervisor::Values;

    // The service and both hosts exist before this body runs, as they are members. The ladder and
    // its block are set up before the hosts connect, and the block gets the tag LOGIC before tags
    // are downloaded, because the tests look up their names through it.
    SupervisionTest() {
        IMBInit();
        redundancy().RedundancyFirstStartUp();
        TaskManager_Initiate();
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
        blocks::FBFirstTime();
        blocks::FBInstantiate(blocks::k1131Block.ddItem);
        EXPECT_TRUE(host.connect() && other.connect());
        EXPECT_EQ(host.ask(SERVICE_GENERAL_COMMAND,
                           wire(std::uint8_t{0}, le16(33), COMMAND_BLOCK_TAG, padded<32>("LOGIC")))
                      .head.result,
                  LADDER_DONE);
        // One tag for each way a lookup can go. Point 1213 is found in bit 3 of `sPoint[13]`,
        // whereas 1243 belongs to no point that gets an id.
        download({{"PRESET", {DATA_LS, 0}},
                  {"LEVEL", {DATA_FD, 3}},
                  {"RELAY", {DATA_BOOL, 5}},
                  {"MOTOR", {DATA_POINT, 1213}},
                  {"NOWHERE", {DATA_POINT, 1243}}});
    }

    static void download(const std::vector<std::pair<const char*, Datum>>& tags) {
        std::vector<SWireTag> records;
        for (const auto& [name, datum] : tags) {
            records.push_back({.index = datum.index, .type = datum.kind});
            std::ranges::copy(padded<16>(name), records.back().name);
        }
        EXPECT_EQ(pLadder->DownloadTag({}, LAST_BLOCK, records), LADDER_DONE);
        // The commit only starts the change. Waiting for the activation makes sure that a test
        // sees the new tags, and no longer the old ones, once this returns.
        pLadder->commitDownload({}, 0);
        EXPECT_TRUE(pLadder->awaitActivation());
    }

    // Declared before the hosts, so that its constructor has called useTestAddresses() before they
    // bind their sockets.
    TestService service;
    Supervisor host{2}, other{3};
};

TEST_F(SupervisionTest, WhatFollowsACommitMeetsItsTags) {
    const auto sendTag = [&](std::uint16_t index) {
        host.ask(SERVICE_DOWNLOAD_TAGS,
                 wire(LAST_BLOCK, le16(1), padded<16>("PRESET"), le16(index), DATA_LS));
        // Sent without waiting for the reply, so that the next request is right behind the commit.
        // The le16 counts the command byte and its four bytes of data.
        host.request(1, SERVICE_GENERAL_COMMAND,
                     wire(LAST_BLOCK, le16(5), COMMAND_COMMIT, le32(1)));
    };
    sendTag(7); // the commit, and what follows, come together
    const std::uint16_t id = host.id("PRESET");
    EXPECT_EQ(host.write(id, le32(1500)), LADDER_DONE);
    RTOS_Sleep(200);
    EXPECT_EQ(wire(nvol1131.LS[0], nvol1131.LS[7]), wire(be32(0), be32(1500)));

    const auto sendProgram = [&] {
        host.ask(SERVICE_DOWNLOAD_PROGRAM, wire(LAST_BLOCK, le16(2), le16(OPCODE_END), le16(0)));
    };
    // Until IOSEndDownload() the new version cannot become active. The host that committed it is
    // refused, since its write would have to wait for the new tags, while the other host still
    // writes to the old PRESET in LS[7].
    IOSIniDownload(IO_BLOCKS);
    sendProgram();
    sendTag(8);
    EXPECT_EQ(host.write(id, le32(1)), LADDER_FAILED) << "nothing waits for ever";
    EXPECT_EQ(nvol1131.LS[7], 1500);
    EXPECT_EQ(other.write(id, le32(1600)), LADDER_DONE) << "an operator goes on";
    EXPECT_EQ(nvol1131.LS[7], 1600);
    IOSEndDownload(IO_BLOCKS);
    RTOS_Sleep(200);
    EXPECT_EQ(host.write(host.id("PRESET"), le32(2)), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[8], 2);

    IOSIniDownload(IO_BLOCKS);
    sendProgram();
    // This version brings a 3 for LS[8] but no tags, so the same host need not wait. Its 4 is
    // written before the activation, which must not put the 3 over it.
    host.ask(SERVICE_DOWNLOAD_PARAMETERS, wire(LAST_BLOCK, le16(1), le16(8), le32(3), le16(0)));
    host.ask(SERVICE_GENERAL_COMMAND, wire(LAST_BLOCK, le16(5), COMMAND_COMMIT, le32(1)));
    EXPECT_EQ(host.write(host.id("PRESET"), le32(4)), LADDER_DONE) << "its tags stay";
    EXPECT_EQ(nvol1131.LS[8], 4);
    IOSEndDownload(IO_BLOCKS);
    RTOS_Sleep(200);
    EXPECT_EQ(nvol1131.LS[8], 4) << "the later value counts";
}

TEST_F(SupervisionTest, ANameIsTheBlocksTagAnyMiddlePartAndATag) {
    // The first id given is 701. The other host gets the same one for the same tag below, as ids
    // are shared between hosts.
    const STagID2 level = host.describe("LOGIC.ANYTHING.LEVEL");
    EXPECT_EQ(wire(level), wire(le16(64), padded<64>("LOGIC.ANYTHING.LEVEL"), le16(0), le16(701),
                                le16(7), le16(8), std::uint8_t{4}, le32(0)));
    EXPECT_EQ(other.id("LEVEL"), 701);
    EXPECT_EQ(host.describe("LOGIC..MOTOR").dataType, 1);
    // A middle part of sixteen characters, here "SIXTEEN_LETTERS_", runs straight into the tag
    // without a second dot.
    EXPECT_EQ(host.describe("LOGIC.SIXTEEN_LETTERS_PRESET").dataType, 4);
    // In turn: another block's tag, no middle part, a tag that does not exist, and a tag whose
    // point does not exist.
    for (const char* name : {"OTHER..LEVEL", "LOGIC.LEVEL", "LOGIC..NONE", "LOGIC..NOWHERE"})
        EXPECT_EQ(host.describe(name).id, 0) << name;
    for (const std::uint16_t view : {0, 65, 969, 4041})
        EXPECT_EQ(host.viewId(view), 0) << view;

    const Bytes identity = host.ask(SERVICE_GENERAL_COMMAND, {0, 1, 0, COMMAND_READ_IDENTITY}).data;
    EXPECT_EQ(identity, wire(padded<32>(""), padded<32>("LOGIC")));
    // Names are resolved through the block, so its tag leads nowhere once the block is deleted,
    // although the downloaded tags are still there.
    EXPECT_EQ(blocks::FBDelete(blocks::LADDER_BLOCK_SLOT), blocks::Deletion::Done);
    EXPECT_EQ(host.id("LEVEL"), 0);
}

TEST_F(SupervisionTest, AValueIsPublishedEverySecondToItsReadersOnly) {
    nvol1131.LS[0] = 1000;
    EXPECT_EQ(host.cyclic(CYCLIC_START, host.id("PRESET")), LADDER_DONE);
    const TestReply first = host.reply();
    const std::uint32_t time = RTOS_GetTicks();
    EXPECT_EQ(first.frame.length, 58);
    EXPECT_EQ(first.head.count, 2);
    // 0xBD, 2 is the id 701 and 4, 0 the size of the value; 0xE8, 3, 0, 0 is 1000, low byte first.
    EXPECT_EQ(first.data, (Bytes{2, 0x80, 0, 0, 1, 0, 2, 0xBD, 2, 0, 0, 4, 0, 0xE8, 3, 0, 0}));
    host.reply();
    EXPECT_EQ(RTOS_GetTicks() - time, 1000);

    nvol1131.B[5] = 1;
    // Both hosts now read 701, and only the other one reads 702. The first must not get 702, and
    // its stop must not end the other's publications of 701.
    other.cyclic(CYCLIC_START, other.id("PRESET"));
    other.cyclic(CYCLIC_START, other.id("RELAY"));
    EXPECT_EQ(host.published(), (Values{{701, wire(le32(1000))}}));
    host.cyclic(CYCLIC_STOP, 701);
    EXPECT_EQ(host.published(), Values{});
    EXPECT_EQ(other.published(), (Values{{701, wire(le32(1000))}, {702, {1}}}));
}

TEST_F(SupervisionTest, WritesReachTheirDatumOrAreRefused) {
    EXPECT_EQ(host.write(host.id("LEVEL"), lefloat(1.5f)), LADDER_DONE);
    EXPECT_EQ(nvol1131.FD[3], 1.5f);
    EXPECT_EQ(host.write(host.id("MOTOR"), std::uint8_t{1}), LADDER_DONE);
    EXPECT_EQ(nvol1131.sPoint[13].bits, 8);
    // Two bytes for a datum of four are refused, rather than written in part.
    EXPECT_EQ(host.write(host.id("LEVEL"), le16(0)), LADDER_FAILED);
    // 700 lies below the first id given out and 1300 has not been given out, which are two
    // different refusals.
    EXPECT_EQ(host.write(700, le32(0)), ID_NOT_WRITABLE);
    EXPECT_EQ(host.write(1300, le32(0)), ID_NOT_ALLOCATED);

    // A view of longs holds 16 of them and view 201 starts at LS[0], so element 15 of view 202 is
    // LS[16 + 15]. A view of points holds 64 bytes: view 51 starts at `sPoint[128]`, and its
    // element 17 is bit 1 of byte 130.
    const std::uint16_t longs = host.viewId(202), points = host.viewId(51);
    EXPECT_EQ(host.writeView(longs, 15, le32(7)), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[31], 7);
    EXPECT_EQ(
        host.ask(SERVICE_WRITE_VIEW, wire(le16(points), le16(17), std::uint8_t{1})).head.result,
        LADDER_DONE);
    EXPECT_EQ(nvol1131.sPoint[130].bits, 2);
    // Past the last element, the wrong size, and the id of a tag instead of a view. The last line
    // tries the reverse, a view's id in the write that is meant for tags.
    EXPECT_EQ(host.writeView(longs, 16, le32(7)), LADDER_FAILED);
    EXPECT_EQ(host.writeView(longs, 0, le16(7)), LADDER_FAILED);
    EXPECT_EQ(host.writeView(host.id("LEVEL"), 0, le32(7)), LADDER_FAILED);
    EXPECT_EQ(host.write(longs, le32(7)), ID_NOT_WRITABLE);
}

TEST_F(SupervisionTest, AllIdsCanBeReadAsViews) {
    // View 2 starts at bool 512 and packs eight bools into a byte, so bool 9 of the view is bit 1
    // of byte 1, which gives the 2 expected below.
    nvol1131.B[512 + 9] = BOOL_ON;
    nvol1131.sPoint[63].bits = 0xA5;
    nvol1131.FD[12287] = 1;
    std::vector<std::uint16_t> views = {2, 49, 4040};
    // Three chosen views and 597 more, from 1228 to 1824, take all 600 ids.
    while (views.size() < 600)
        views.push_back(static_cast<std::uint16_t>(1225 + views.size()));
    for (const std::uint16_t view : views)
        host.cyclic(CYCLIC_START, host.viewId(view));
    EXPECT_EQ(other.id("LEVEL"), 0) << "none is left";

    Values values = host.published();
    ASSERT_EQ(values.size(), 600);
    EXPECT_EQ(values[701][1], 2);
    EXPECT_EQ(values[702][63], 0xA5);
    EXPECT_EQ(Bytes(values[703].end() - 4, values[703].end()), wire(lefloat(1)));
}

TEST_F(SupervisionTest, AnIdMeansTheSameWhileAnyHostHoldsIt) {
    const std::uint16_t preset = host.id("PRESET");
    other.cyclic(CYCLIC_START, other.id("PRESET"));
    const std::uint16_t level = other.id("LEVEL");
    // A new link gives up what the host held over the old one. LEVEL's id is free again and goes
    // to RELAY, whereas PRESET keeps its id because the first host still holds it.
    ASSERT_TRUE(other.connect()); // its first link has gone
    EXPECT_EQ(other.id("RELAY"), level);
    EXPECT_EQ(other.published(), Values{});
    EXPECT_EQ(host.write(preset, le32(5)), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[0], 5);

    host.cyclic(CYCLIC_START, preset);
    download({{"SPEED", {DATA_LS, 1}}});
    // 701 is still held by the first host and 702 by this one, so SPEED gets 703. An id whose tag
    // has gone is refused, but not given a new meaning until its holder releases it.
    EXPECT_EQ(other.id("SPEED"), 703);
    EXPECT_EQ(host.write(preset, le32(6)), ID_NOT_ALLOCATED);
    EXPECT_EQ(host.cyclic(CYCLIC_START, preset), ID_NOT_ALLOCATED);
    EXPECT_EQ(host.published(), Values{});
    host.cyclic(CYCLIC_RELEASE, preset);
    EXPECT_EQ(other.viewId(1), preset);
}

TEST_F(SupervisionTest, AHostThatReleasesNothingUsesUpTheOldestIdsOnly) {
    const std::uint16_t level = other.id("LEVEL");
    for (int round = 0; round < 9; ++round) {
        // Each round ends with a download, after which the same views need new ids. With LEVEL
        // that makes 151 a round: 453 after three rounds, but 604 after four, more than the 600
        // there are.
        for (std::uint16_t view = 0; view < 150; ++view)
            ASSERT_NE(host.viewId(1225 + view), 0) << round;
        EXPECT_NE(other.id("LEVEL"), 0);
        const HostResult outdated = round == 0 ? LADDER_DONE : ID_NOT_ALLOCATED;
        // From the fourth round on, the number in `level` may have been given to something else,
        // so it is no longer written to.
        EXPECT_EQ(round < 3 ? other.write(level, le32(0)) : outdated, outdated);
        download({{"LEVEL", {DATA_FD, 3}}});
    }
}

TEST_F(SupervisionTest, AWriteReachesBothModulesOfAPair) {
    Pair& pair = *new Pair; // asked until the test ends
    redund::connect(pair);
    const std::uint16_t level = host.id("LEVEL"), view = host.viewId(201);
    EXPECT_EQ(host.writeView(view, 2, le32(7)), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[2], 7);

    pair.standby = true;
    EXPECT_EQ(host.write(level, le32(9)), LADDER_DONE);
    EXPECT_EQ(nvol1131.FD[3], 0);
    // A write to a view goes over with the view's number and the element, one to a tag with the
    // datum's kind and index. The first was also carried out here, as the active module does; the
    // standby only passes its write on.
    EXPECT_EQ(pair.sent, (decltype(pair.sent){{8, 201, 2, 7}, {DATA_FD, 3, 0, 9}}));
    pair.free = false;
    EXPECT_EQ(host.write(level, le32(9)), LADDER_FAILED);
}

TEST_F(SupervisionTest, AStandbyRefusesWhatOnlyTheActiveCanDo) {
    Pair& pair = *new Pair;
    redund::connect(pair);
    const Bytes requests[] = {
        {1},
        {LAST_BLOCK, 2, 0, COMMAND_FREEZE_OUTPUTS, 1},
        {LAST_BLOCK, 9, 0, COMMAND_TIMES, 50, 0, 0, 0, 20, 0, 0, 0},
    };
    for (const bool standby : {false, true}) {
        pair.standby = standby;
        // Reset for each role, so that the last check shows whether the mode was really changed,
        // and not just what the reply said.
        nvol1131.sVar1131.ulRun = FLAG_OFF;
        for (const Bytes& data : requests) {
            host.request(5, data.size() == 1 ? SERVICE_CHOOSE_MODE : SERVICE_GENERAL_COMMAND, data);
            EXPECT_EQ(host.reply().head.result, standby ? LADDER_FAILED : LADDER_DONE);
        }
        EXPECT_EQ(nvol1131.sVar1131.ulRun, standby ? FLAG_OFF : FLAG_ON);
    }
}

} // namespace
