// Downloads and general commands as the configuration tool sends them, up to the running program.

#include "TestProgram.h"
#include "Wire.h"
#include <1131/HostProtocol.h>
#include <1131/LadderHW.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/Temperature.h>

#include <OwnRack.h>
#include <cstring>
#include <numeric>
#include <optional>
#include <set>

using namespace ladder;

namespace {

struct Reply {
    std::uint32_t kind, result, count;
    Bytes data;
};
std::optional<Reply> lastReply;

} // namespace

std::uint32_t OnDataChangeKT(const SVRHEADER& head, std::span<const std::uint8_t> data) {
    EXPECT_EQ(head.client, 77);
    EXPECT_FALSE(lastReply) << "one reply for each command";
    lastReply = Reply{head.kind, head.result, head.count, {data.begin(), data.end()}};
    return LADDER_DONE;
}

namespace {

class DownloadTest : public testing::Test {
protected:
    DownloadTest() {
        IMBInit();
        RedundancyFirstStartUp();
        pLadder = new CLadderHW;
        pLadder->InitLadder(0);
    }

    static std::uint32_t session(std::string_view identity, std::vector<std::uint16_t> inputs = {},
                                 std::vector<std::uint16_t> outputs = {}) {
        std::vector<le16> in(inputs.begin(), inputs.end()), out(outputs.begin(), outputs.end());
        return pLadder->DownloadConf(
            {}, {reinterpret_cast<const std::uint8_t*>(identity.data()), identity.size()}, in, out);
    }
    static std::uint32_t program(std::uint8_t block, std::string_view text) {
        std::vector<std::uint16_t> words = assemble(text).words;
        return pLadder->DownloadProg({}, block, std::vector<le16>(words.begin(), words.end()));
    }
    static std::uint32_t parameters(std::uint8_t block, std::vector<std::uint16_t> indexes,
                                    std::vector<std::uint32_t> values) {
        return pLadder->DownloadParam({}, block, std::vector<le16>(indexes.begin(), indexes.end()),
                                      std::vector<le32>(values.begin(), values.end()));
    }

    static Reply command(LadderCommandCode code, const Bytes& data = {},
                         std::uint8_t block = LAST_BLOCK) {
        lastReply.reset();
        EXPECT_EQ(pLadder->GeneralCommand({}, 77, block, wire(std::uint8_t{code}) + data),
                  LADDER_DONE);
        EXPECT_TRUE(lastReply);
        return *lastReply;
    }
    static std::uint32_t result(LadderCommandCode code, const Bytes& data = {},
                                std::uint8_t block = LAST_BLOCK) {
        const Reply reply = command(code, data, block);
        EXPECT_EQ(reply.kind, REPLY_ACKNOWLEDGE);
        EXPECT_EQ(reply.count, 0);
        return reply.result;
    }
    static std::uint32_t number(LadderCommandCode code) {
        Reply reply = command(code);
        EXPECT_EQ(reply.result, LADDER_DONE);
        EXPECT_EQ(reply.count, 1);
        return ByteReader(reply.data).take<le32>();
    }
    static std::uint32_t commit(std::uint32_t stamp = 1) {
        const std::uint32_t answer = result(COMMAND_COMMIT, wire(le32(stamp)));
        RTOS_Sleep(100);
        return answer;
    }
    /// The first words of the program that runs.
    static std::vector<std::uint16_t> running(std::size_t words) {
        const auto program = CLadder::activeProgram();
        return {program.begin(), program.begin() + static_cast<std::ptrdiff_t>(words)};
    }
};

TEST_F(DownloadTest, AProjectComesInBlocksAndRuns) {
    EXPECT_EQ(session("DEMO"), LADDER_DONE);
    EXPECT_EQ(program(0, "LDFF 0; STM 10240"), LADDER_DONE);
    EXPECT_EQ(program(0, "LDFF 0; STM 10240"), LADDER_DONE) << "a repetition";
    EXPECT_EQ(program(255, "_TONr 10240,10241,0,0; _END"), LADDER_DONE);
    EXPECT_EQ(program(255, "_TONr 10240,10241,0,0; _END"), LADDER_DONE);
    EXPECT_EQ(parameters(0, {0}, {1000}), LADDER_DONE);
    EXPECT_EQ(parameters(255, {}, {}), LADDER_DONE);
    EXPECT_EQ(result(COMMAND_FLOAT_VALUES,
                     wire(le16(2), le16(3), le16(12287), lefloat(1.5f), lefloat(-2.5f))),
              LADDER_DONE);
    EXPECT_EQ(result(COMMAND_INTERNAL_BOOLS, wire(le16(1), le16(10242), std::uint8_t{0xFF})),
              LADDER_DONE);
    EXPECT_EQ(result(COMMAND_KEEP_B, wireList<le16>({10240, 10241, 10242})), LADDER_DONE);
    EXPECT_EQ(result(COMMAND_IO_COUNTS, Bytes(40)), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[0], 0) << "nothing changes before the commit";
    EXPECT_EQ(commit(0x12345678), LADDER_DONE);
    pLadder->ChooseMode(1);
    RTOS_Sleep(200);
    EXPECT_EQ(command(COMMAND_READ_FUNCTION_BOOLS, wire(le32(3))).data, (Bytes{0xFF, 0, 0xFF}));
    RTOS_Sleep(1300);
    EXPECT_EQ(command(COMMAND_READ_FUNCTION_BOOLS, wire(le32(3))).data, (Bytes{0xFF, 0xFF, 0xFF}));
    EXPECT_EQ(nvol1131.FS[3], 1.5f);
    EXPECT_EQ(nvol1131.FS[12287], -2.5f);
    EXPECT_EQ(number(COMMAND_COUNT_LS), 1);
    EXPECT_EQ(number(COMMAND_COUNT_FS), 12288);
    EXPECT_EQ(number(COMMAND_READ_STAMP), 0x12345678);
    EXPECT_EQ(command(COMMAND_READ_IDENTITY).data.size(), 64);
}

TEST_F(DownloadTest, NothingStaysOfABrokenDownload) {
    const std::vector<std::uint16_t> wanted = assemble("LDM 1; STM 2; _END").words;
    session("A", {0}, {10});
    program(0, "LDM 8; STM 9");
    parameters(0, {7}, {70});
    result(COMMAND_KEEP_LD, Bytes{5}, 0);                               // half a number
    result(COMMAND_PROJECT_IMAGE, wire(le16(0), std::uint8_t{'a'}), 0); // half an image

    session("A");
    program(0, "LDM 1");
    program(255, "STM 2; _END");
    nvol1131.LD[9] = 90;
    EXPECT_EQ(result(COMMAND_KEEP_LD, wireList<le16>({9})), LADDER_DONE);
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, wire(le16(0xFFFF), std::uint8_t{'b'})), LADDER_DONE);
    pLadder->staged.aucIdentity[0] = ' '; // the project in force
    commit();
    EXPECT_EQ(running(wanted.size()), wanted);
    EXPECT_EQ(nvol1131.LS[7], 0);
    EXPECT_EQ(nvol1131.LD[9], 90);
    EXPECT_EQ(command(COMMAND_PROJECT_IMAGE_READ, wire(le32(1))).data, Bytes{'b'});
    EXPECT_FALSE(nvol1131.sPoint[0].configured);

    // Without a session the first block begins the program anew.
    program(0, "LDM 8; STM 9");
    program(1, "LDM 8; STM 9");
    program(0, "LDM 1");
    program(255, "STM 2; _END");
    commit();
    EXPECT_EQ(running(wanted.size()), wanted);
    EXPECT_EQ(nvol1131.sVar1131up.ulBytesCode, 2 * wanted.size() + 130);
}

TEST_F(DownloadTest, AListIsWholeHoweverManyBlocksItHas) {
    for (const std::size_t blocks : {1, 2, 255, 256, 257, 600}) {
        std::vector<std::uint8_t> numbers(blocks, LAST_BLOCK);
        for (std::size_t i = 0; i + 1 < blocks; ++i)
            numbers[i] = static_cast<std::uint8_t>(i % 255);
        session("A");
        std::vector<std::uint16_t> wanted;
        for (std::size_t i = 0; i < blocks; ++i) {
            const auto bit = static_cast<std::uint16_t>(i);
            const std::vector<le16> words = i + 1 < blocks ? std::vector<le16>{le16(35), le16(bit)}
                                                           : std::vector<le16>{le16(2)};
            ASSERT_EQ(pLadder->DownloadProg({}, numbers[i], words), LADDER_DONE) << i;
            wanted.insert(wanted.end(), words.begin(), words.end());
            const SWireTag tag{{}, le16(bit), DATA_LS};
            ASSERT_EQ(pLadder->DownloadTag({}, numbers[i], {&tag, 1}), LADDER_DONE) << i;
        }
        EXPECT_EQ(commit(), LADDER_DONE);
        EXPECT_EQ(running(wanted.size()), wanted) << blocks;
        EXPECT_EQ(nvol1131.asTag1131[blocks - 1].index, blocks - 1);
    }
}

TEST_F(DownloadTest, AListWithoutItsBeginningIsRefused) {
    for (const std::uint8_t first : {1, 7, 254})
        EXPECT_EQ(program(first, "_END"), LADDER_FAILED);
    EXPECT_EQ(program(0, "LDM 1"), LADDER_DONE);
    EXPECT_EQ(program(2, "_END"), LADDER_FAILED) << "block 1 is missing";
    EXPECT_EQ(program(1, "LDM 2"), LADDER_DONE);
    EXPECT_EQ(program(0, "LDM 3"), LADDER_DONE) << "the tool begins again";
    EXPECT_EQ(program(255, "_END"), LADDER_DONE);
    commit();
    EXPECT_EQ(running(3), assemble("LDM 3; _END").words);
}

TEST_F(DownloadTest, WithoutASessionOnlyWhatIsNamedChanges) {
    session("A", {}, {30});
    program(255, "LDFF 0; STC 301; STC 302; _END");
    parameters(255, {0, 1, 2}, {10, 11, 12});
    result(COMMAND_KEEP_POINTS, wireList<le16>({301}));
    ASSERT_EQ(commit(5), LADDER_DONE);
    pLadder->ChooseMode(1);
    RTOS_Sleep(200);
    const auto claimed = [](std::uint8_t point) {
        return chkPointAvailable(0, 3, 0, point, IO_LADDER) == PointHolder::ThisClient;
    };
    EXPECT_TRUE(claimed(1) && !claimed(2));

    nvol1131.LD[3] = nvol1131.B[40] = nvol1131.B[10240] = 1;
    nvol1131.FD[4] = 4;
    EXPECT_EQ(parameters(255, {1}, {21}), LADDER_DONE);
    nvol1131.LS[2] = 22; // a Modbus master
    EXPECT_EQ(result(COMMAND_INTERNAL_BOOLS, wire(le16(1), le16(10241), BOOL_ON)), LADDER_DONE);
    ASSERT_EQ(commit(5), LADDER_DONE);
    EXPECT_EQ(wire(nvol1131.LS[0], nvol1131.LS[1], nvol1131.LS[2], nvol1131.LD[3], nvol1131.FD[4]),
              wire(be32(10), be32(21), be32(22), be32(1), befloat(4)));
    EXPECT_EQ(wire(nvol1131.B[40], nvol1131.B[10240], nvol1131.B[10241]), (Bytes{1, 1, BOOL_ON}));
    EXPECT_TRUE(claimed(1) && !claimed(2));

    EXPECT_EQ(result(COMMAND_KEEP_POINTS, wireList<le16>({302})), LADDER_DONE);
    ASSERT_EQ(commit(5), LADDER_DONE);
    RTOS_Sleep(100);
    EXPECT_TRUE(claimed(1) && claimed(2)) << "a further output moves";

    // A session without a name is one of the project in force.
    session("");
    ASSERT_EQ(commit(5), LADDER_DONE);
    EXPECT_EQ(nvol1131.sVar1131.aucIdentity[0], 'A');
    EXPECT_EQ(nvol1131.LS[1], 21);
}

TEST_F(DownloadTest, AnInputThatItsCountSwitchesOffMayNameAnything) {
    session("A");
    program(255, "LDFF 0; STM 0; _ADD 0,1,0,0,1,65535,65535,0,65535,65535,65535,65535,65535,65535,"
                 "65535,65535,65535,65535; _END");
    parameters(255, {0}, {2});
    result(COMMAND_FLOAT_VALUES, wire(le16(2), le16(0), le16(1), lefloat(1.5f), lefloat(2)));
    ASSERT_EQ(commit(), LADDER_DONE);
    pLadder->ChooseMode(1);
    RTOS_Sleep(200);
    EXPECT_EQ(nvol1131.FD[0], 3.5f);
    nvol1131.LS[0] = 14;
    RTOS_Sleep(200);
    EXPECT_EQ(nvol1131.FD[0], 3.5f) << "what does not exist is 0";

    session("A");
    program(255, "_ADD 0,1,0,0,1,0,0,65535,0,0,0,0,0,0,0,0,0,0; _END");
    EXPECT_EQ(commit(), LADDER_FAILED) << "an output must exist";
}

TEST_F(DownloadTest, AToolThatGoesAwayHidesNothingFromTheOthers) {
    session("DEMO");
    program(255, "_END");
    parameters(255, {1}, {7});
    ASSERT_EQ(commit(), LADDER_DONE);
    session("GONE");
    EXPECT_EQ(number(COMMAND_COUNT_LS), 0) << "the tool reads back what it has sent";
    RTOS_Sleep(29'000);
    pLadder->endLostDownload(true);
    EXPECT_EQ(number(COMMAND_COUNT_LS), 0);
    RTOS_Sleep(1'000);
    pLadder->endLostDownload(true);
    EXPECT_EQ(number(COMMAND_COUNT_LS), 2);
    EXPECT_EQ(command(COMMAND_READ_IDENTITY).data[0], 'D');
}

TEST_F(DownloadTest, WhatLiesOutsideItsAreaIsRefusedAndChangesNothing) {
    session("A");
    struct {
        const char* what;
        LadderCommandCode code;
        Bytes data;
    } cases[] = {
        {"float index", COMMAND_FLOAT_VALUES, wire(le16(1), le16(12288), lefloat(1))},
        {"more floats than there are", COMMAND_FLOAT_VALUES, wire(le16(2), le16(1), lefloat(1))},
        {"user bool", COMMAND_INTERNAL_BOOLS, wire(le16(1), le16(10239), std::uint8_t{1})},
        {"bool beyond B", COMMAND_INTERNAL_BOOLS, wire(le16(1), le16(49152), std::uint8_t{1})},
        {"LD index", COMMAND_KEEP_LD, wireList<le16>({1, 12288})},
        {"FD index", COMMAND_KEEP_FD, wireList<le16>({1, 65535})},
        {"B index", COMMAND_KEEP_B, wireList<le16>({1, 49152})},
        {"point 8", COMMAND_KEEP_POINTS, wireList<le16>({101, 108})},
        {"group 2", COMMAND_KEEP_POINTS, wireList<le16>({101, 121})},
        {"slot 4", COMMAND_SAVE_MODES, wire(le16(400), std::uint8_t{1})},
        {"rack 16", COMMAND_SAVE_MODES, wire(le16(16000), std::uint8_t{1})},
        {"more inputs than the block has", COMMAND_IO_COUNTS, wire(le32(257)) + Bytes(36)},
        {"more locators than there are", COMMAND_IO_COUNTS,
         wire(le32(256), le32(0), le32(256)) + Bytes(28) + wire(le32(16), le32(0), le32(16)) +
             Bytes(8)},
        {"half a record", COMMAND_IO_COUNTS, Bytes(50)},
        {"no module identifiers", COMMAND_MODULE_IDS, Bytes(3)},
        {"image without its sequence word", COMMAND_PROJECT_IMAGE, Bytes(1)},
        {"register beyond FD", COMMAND_MODBUS_AO, wire(le16(12288), std::uint8_t{DATA_FD})},
        {"no stamp", COMMAND_COMMIT, Bytes(3)},
        {"no mode", COMMAND_FREEZE_INPUTS, {}},
        {"LS that are not there", COMMAND_READ_LS, wire(le32(4))},
        {"FS that are not there", COMMAND_READ_FS, wire(le32(4))},
        {"bools that are not there", COMMAND_READ_FUNCTION_BOOLS, wire(le32(1))},
        {"image that is not there", COMMAND_PROJECT_IMAGE_READ, wire(le32(1))},
    };
    for (const auto& c : cases) {
        const auto before = std::make_unique<StagedDownload>(pLadder->staged);
        EXPECT_EQ(result(c.code, c.data, 0), LADDER_FAILED) << c.what;
        EXPECT_EQ(std::memcmp(&pLadder->staged, before.get(), sizeof *before), 0) << c.what;
    }
    EXPECT_EQ(parameters(0, {1, 12288}, {1, 2}), LADDER_FAILED);
    EXPECT_EQ(parameters(0, {1, 2}, {1}), LADDER_FAILED);
    EXPECT_EQ(parameters(0, {1}, {11}), LADDER_DONE) << "a refused block can be sent again";

    session("B");
    for (const std::uint16_t group : {2, 40, 1600, 6554, 65535})
        EXPECT_EQ(session("A", {0, group}), LADDER_FAILED) << group;
    EXPECT_EQ(session(std::string(33, 'A')), LADDER_FAILED);
    EXPECT_EQ(pLadder->staged.aucIdentity[0], 'B') << "the open session goes on";
}

TEST_F(DownloadTest, AreasAreFilledToTheirEndAndNotBeyond) {
    session("A");
    std::vector<le16> words(61440);
    EXPECT_EQ(pLadder->DownloadProg({}, 0, words), LADDER_DONE);
    EXPECT_EQ(pLadder->DownloadProg({}, 1, std::span(words).first(66)), LADDER_FAILED);
    EXPECT_EQ(pLadder->DownloadProg({}, 1, std::span(words).first(65)), LADDER_DONE);

    std::vector<SWireTag> tags(3276);
    EXPECT_EQ(pLadder->DownloadTag({}, 0, std::span(tags).first(3000)), LADDER_DONE);
    EXPECT_EQ(pLadder->DownloadTag({}, 1, std::span(tags).first(277)), LADDER_FAILED);
    tags[275] = {{}, 12288, DATA_LS};
    EXPECT_EQ(pLadder->DownloadTag({}, 255, std::span(tags).first(276)), LADDER_FAILED);
    tags[275].index = 12287;
    EXPECT_EQ(pLadder->DownloadTag({}, 255, std::span(tags).first(276)), LADDER_DONE);

    // More blocks than there are numbers.
    std::uint8_t block = 0;
    for (std::size_t sent = 0; sent < 512000; sent += 1000)
        ASSERT_EQ(result(COMMAND_PROJECT_IMAGE, Bytes(1002, 0x55), block++), LADDER_DONE) << sent;
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, Bytes(3, 0xFF), block), LADDER_FAILED);
    EXPECT_EQ(number(COMMAND_PROJECT_IMAGE_SIZE), 0) << "not whole yet";
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, Bytes(2, 0xFF), block), LADDER_DONE);
    EXPECT_EQ(number(COMMAND_PROJECT_IMAGE_SIZE), 512000);
}

TEST_F(DownloadTest, ASettingInUseNeedsNoValue) {
    session("A");
    commit();
    nvol1131.LS[9] = 9; // a Modbus master
    session("A");
    parameters(255, {3}, {1});
    EXPECT_EQ(result(COMMAND_USED_VALUES, wire(le16(NUM_VALUES + 1), le16(0))), LADDER_FAILED);
    EXPECT_EQ(result(COMMAND_USED_VALUES, wire(le16(10), le16(2))), LADDER_DONE);
    commit();
    EXPECT_EQ(number(COMMAND_COUNT_LS), 10);
    EXPECT_EQ(number(COMMAND_COUNT_FS), 2);
    EXPECT_EQ(nvol1131.LS[9], 9);
}

TEST_F(DownloadTest, ListsOfNumbersAreCutAnywhere) {
    session("A");
    const Bytes list = wireList<le16>({5, 9000, 12000, 30000});
    for (const std::size_t cut : {1, 2, 3, 5}) {
        const Bytes rest(list.begin() + static_cast<std::ptrdiff_t>(cut), list.end());
        result(COMMAND_KEEP_B,
               Bytes(list.begin(), list.end() - static_cast<std::ptrdiff_t>(rest.size())), 0);
        result(COMMAND_KEEP_B, {}, 1);
        EXPECT_EQ(result(COMMAND_KEEP_B, rest), LADDER_DONE);
        const StagedDownload& staged = pLadder->staged;
        EXPECT_EQ(staged.keepB.count(), 4) << cut;
        EXPECT_TRUE(staged.keepB[5] && staged.keepB[9000] && staged.keepB[12000] &&
                    staged.keepB[30000]);
        EXPECT_EQ(staged.uiRangeBoolUser, 6);
        EXPECT_EQ(staged.uiRangeBoolFFB, 809);
        EXPECT_EQ(staged.uiRangeBoolFunction, 1761);
        EXPECT_EQ(staged.uiRangeBoolTemp, 9521);
        EXPECT_EQ(staged.uiBRetainEnd, 30000);
    }
    result(COMMAND_KEEP_POINTS, wireList<le16>({1203}));
    EXPECT_EQ(pLadder->staged.aucRetainPointMask[12], 0x08);
    result(COMMAND_RETENTIVE_BOOLS, wireList<le16>({7, 8}));
    result(COMMAND_RETENTIVE_BOOLS, wireList<le16>({9}));
    EXPECT_EQ(pLadder->staged.uiBoolRetentive[0], 9);
    EXPECT_EQ(pLadder->staged.uiBoolRetentive[1], 0xFFFF);
}

TEST_F(DownloadTest, LocatorsComeAsOneStream) {
    session("A");
    // 512 + 65 x 6 digital ones and 1024 analog ones.
    result(COMMAND_IO_COUNTS, wire(le32(256), le32(0), le32(200), le32(56)) + Bytes(24) +
                                  wire(le32(2), le32(4), le32(6), le32(10), le32(0x8500)));
    constexpr std::size_t DIGITAL = 902, ANALOG = 1024;
    const auto send = [](LadderCommandCode code, std::size_t count, std::uint16_t first) {
        Bytes stream;
        for (std::size_t i = 0; i < count; ++i)
            stream = std::move(stream) + wire(le16(static_cast<std::uint16_t>(first + i)),
                                              static_cast<std::uint8_t>(8 + i % 241));
        for (std::size_t at = 0, block = 0; at < stream.size(); at += 949, ++block) {
            const bool last = stream.size() - at <= 949;
            const auto from = stream.begin() + static_cast<std::ptrdiff_t>(at);
            EXPECT_EQ(result(code, Bytes(from, last ? stream.end() : from + 949),
                             last ? LAST_BLOCK : static_cast<std::uint8_t>(block)),
                      LADDER_DONE);
        }
    };
    send(COMMAND_ANALOG_LOCATORS, ANALOG, 20000);
    send(COMMAND_DIGITAL_LOCATORS, DIGITAL + 1, 500);
    for (std::size_t i = 0; i < DIGITAL + ANALOG; ++i) {
        const SIOLocator& locator = pLadder->staged.sIOLocator[i];
        const std::size_t place = i < DIGITAL ? i : i - DIGITAL;
        ASSERT_EQ(locator.address, (i < DIGITAL ? 500 : 20000) + place) << i;
        ASSERT_EQ(locator.kind, 8 + place % 241) << i;
    }
}

TEST_F(DownloadTest, LocatorsOfWhatIsNotThereMapNothing) {
    session("A");
    result(COMMAND_IO_COUNTS, wire(le32(3)) + Bytes(36));
    result(COMMAND_DIGITAL_LOCATORS,
           wire(le16(49151), DATA_BOOL, le16(49152), DATA_BOOL, le16(15317), DATA_POINT,
                le16(15318), DATA_POINT, le16(12287), DATA_FD, le16(12288), DATA_FD));
    std::vector<int> kinds;
    for (int i = 0; i < 6; ++i)
        kinds.push_back(pLadder->staged.sIOLocator[i].kind);
    EXPECT_EQ(kinds, (std::vector<int>{DATA_BOOL, 0, DATA_POINT, 0, DATA_FD, 0}));
}

TEST_F(DownloadTest, ValuesAreReadBackInParts) {
    session("A");
    std::vector<std::uint16_t> indexes(300);
    std::iota(indexes.begin(), indexes.end(), 0);
    parameters(255, indexes, std::vector<std::uint32_t>(indexes.begin(), indexes.end()));
    Bytes image(2000);
    std::iota(image.begin(), image.end(), 0);
    result(COMMAND_PROJECT_IMAGE, wire(le16(0xFFFF)) + image);
    result(COMMAND_KEEP_B, wireList<le16>({10240 + 999}));
    commit();

    const Reply reply = command(COMMAND_READ_LS, wire(le32(1200)));
    EXPECT_EQ(reply.kind, REPLY_LS);
    EXPECT_EQ(reply.count, 1200);
    EXPECT_EQ(reply.data,
              wireList<le32>(std::vector<std::uint32_t>(indexes.begin(), indexes.begin() + 237)));
    EXPECT_EQ(command(COMMAND_READ_LS, wire(le32(8))).data, wireList<le32>({298, 299}));
    EXPECT_EQ(command(COMMAND_READ_FUNCTION_BOOLS, wire(le32(949))).data.size(), 948);
    EXPECT_EQ(command(COMMAND_READ_LS, wire(le32(0))).count, 0);
    EXPECT_EQ(command(COMMAND_PROJECT_IMAGE_READ, wire(le32(951))).data.size(), 950);

    Bytes read;
    while (read.size() < image.size()) {
        const auto wanted = static_cast<std::uint32_t>(image.size() - read.size());
        read = std::move(read) + command(COMMAND_PROJECT_IMAGE_READ, wire(le32(wanted))).data;
    }
    EXPECT_EQ(read, image);
}

TEST_F(DownloadTest, FalseCountsLetNoUploadLeaveItsArea) {
    SVar1131& var = nvol1131.sVar1131;
    const auto claim = [&](std::uint32_t more) {
        var.ulPgxSize = PROJECT_IMAGE_BYTES + more;
        var.ulNumLS = var.ulNumFS = NUM_VALUES + more;
        var.uiRangeBoolFunction =
            static_cast<std::uint16_t>(NUM_BOOLS - FIRST_FUNCTION_BOOL + more);
    };
    for (const LadderCommandCode code : {COMMAND_PROJECT_IMAGE_READ, COMMAND_READ_LS,
                                         COMMAND_READ_FS, COMMAND_READ_FUNCTION_BOOLS}) {
        claim(0);
        EXPECT_EQ(command(code, wire(le32(4))).data.size(), 4) << "the end of area " << +code;
        claim(1);
        const Reply reply = command(code, wire(le32(4)));
        EXPECT_EQ(reply.result, LADDER_FAILED) << +code;
        EXPECT_EQ(reply.data, Bytes{}) << +code;
    }
}

TEST_F(DownloadTest, ACommitThatCannotBeTakenOverIsRefused) {
    const std::vector<std::uint16_t> wanted = assemble("LDFF 0; STM 8192; _END").words;
    session("A");
    program(255, "LDFF 0; STM 8192; _END");
    EXPECT_EQ(commit(1), LADDER_DONE);
    const auto buffer = nvol1131.sVar1131.ulActiveBuffer;
    EXPECT_EQ(commit(2), LADDER_DONE) << "repeated: nothing to take over";

    session("B");
    program(0, "LDM 1");
    EXPECT_EQ(commit(3), LADDER_FAILED) << "a program without an end";
    EXPECT_EQ(nvol1131.sVar1131.ulHostStamp, 2);
    program(255, "_END");
    EXPECT_EQ(commit(3), LADDER_DONE);

    session("A");
    program(255, "LDFF 0; STM 8192; _END");
    commit(1);
    session("C");
    parameters(255, {1}, {10});
    EXPECT_EQ(commit(4), LADDER_DONE) << "without a program";
    EXPECT_EQ(nvol1131.sVar1131.ulActiveBuffer, buffer);
    EXPECT_EQ(running(wanted.size()), wanted);
    EXPECT_EQ(nvol1131.LS[1], 10);
}

TEST_F(DownloadTest, TheNextDownloadWaitsForTheCommittedOne) {
    const auto commitNow = [] { EXPECT_EQ(result(COMMAND_COMMIT, wire(le32(1))), LADDER_DONE); };
    session("A");
    parameters(255, {1}, {10});
    commitNow();
    session("A");
    EXPECT_EQ(nvol1131.LS[1], 10);

    // While the function blocks are being configured no download is taken over.
    blocksSide.downloadInProgress = [] { return std::uint8_t{1}; };
    parameters(255, {1}, {11});
    commitNow();
    EXPECT_EQ(parameters(255, {1}, {12}), LADDER_FAILED);
    EXPECT_EQ(session("A"), LADDER_FAILED);
    EXPECT_EQ(nvol1131.LS[1], 10);

    blocksSide.downloadInProgress = [] { return std::uint8_t{0}; };
    RTOS_Sleep(100);
    EXPECT_EQ(session("A"), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[1], 11) << "a commit that was confirmed comes into force";
    parameters(255, {1}, {12});
    commit();

    blocksSide.downloadInProgress = [] { return std::uint8_t{1}; };
    parameters(255, {1}, {13});
    commit();
    EXPECT_EQ(nvol1131.LS[1], 13) << "values alone do not wait for the function blocks";
    blocksSide.downloadInProgress = [] { return std::uint8_t{0}; };
}

TEST_F(DownloadTest, WhatFollowsACommitMeetsTheNewProgram) {
    session("A");
    program(255, "LDFF 0; STM 10240; _END");
    commit();
    session("A");
    program(255, "LDFF 0; STM 10241; _END");
    parameters(255, {0}, {5});
    result(COMMAND_KEEP_B, wireList<le16>({10240, 10241}));
    result(COMMAND_COMMIT, wire(le32(1)));
    EXPECT_EQ(command(COMMAND_READ_LS, wire(le32(4))).data, wire(le32(5)));

    parameters(255, {0}, {6});
    result(COMMAND_KEEP_B, wireList<le16>({10240, 10241}));
    program(255, "LDFF 0; STM 10240; _END");
    result(COMMAND_COMMIT, wire(le32(1)));
    pLadder->ChooseMode(1);
    RTOS_Sleep(100);
    EXPECT_EQ(nvol1131.B[10240], BOOL_ON);
    EXPECT_EQ(nvol1131.B[10241], BOOL_OFF) << "the program before did not run";
}

TEST_F(DownloadTest, CommandsAnswer) {
    struct {
        LadderCommandCode code;
        std::uint32_t kind;
        Bytes data;
    } cases[] = {
        {COMMAND_READ_MODES, REPLY_MODES, Bytes(6)},
        {COMMAND_READ_48, REPLY_48, wire(le32(2))},
        {COMMAND_READ_59, REPLY_59, wire(le32(4))},
        {COMMAND_READ_RACK_KIND, REPLY_RACK_KIND, wire(le32(1))},
        {COMMAND_READ_IDENTITY, REPLY_IDENTITY, Bytes(64, ' ')},
        {COMMAND_MODULE_ERRORS, REPLY_MODULE_ERRORS, Bytes(321)},
        {COMMAND_READ_MODULE_IDS, REPLY_MODULE_IDS, Bytes(64)},
        {COMMAND_ANALOG_MODULES, REPLY_ACKNOWLEDGE, {}},
        {COMMAND_HART_IN, REPLY_ACKNOWLEDGE, {}},
        {LadderCommandCode{50}, REPLY_ACKNOWLEDGE, {}},
        {LadderCommandCode{100}, REPLY_ACKNOWLEDGE, {}},
    };
    for (const auto& c : cases) {
        const Reply reply = command(c.code);
        EXPECT_EQ(reply.result, LADDER_DONE) << int{c.code};
        EXPECT_EQ(reply.kind, c.kind) << int{c.code};
        EXPECT_EQ(reply.count, c.kind != REPLY_ACKNOWLEDGE) << int{c.code};
        EXPECT_EQ(reply.data, c.data) << int{c.code};
    }
    command(COMMAND_WRITE_HOST_WORDS, wire(le32(1), le32(2), le32(3)));
    EXPECT_EQ(command(COMMAND_READ_HOST_WORDS).data, wire(le32(1), le32(2), le32(3)));
    command(COMMAND_TIMES, wire(le32(50), le32(20)));
    EXPECT_EQ(nvol1131.sVar1131.ulBackgroundTime, 50);
    EXPECT_EQ(nvol1131.sVar1131.ulForegroundTime, 20);
    for (auto mode : {COMMAND_FREEZE_INPUTS, COMMAND_SAVE_MODE, COMMAND_ONLINE_EDITION})
        command(mode, {1});
    EXPECT_EQ(command(COMMAND_READ_MODES).data, (Bytes{0xFF, 0, 0xFF, 0, 0, 0xFF}));
    EXPECT_GE(number(COMMAND_SCAN_TIME) + number(COMMAND_SCAN_TIME), 1000000);
}

TEST_F(DownloadTest, TheToolSeesAndSetsWhatBelongsToTheRack) {
    EXPECT_EQ(session("A", {131}, {10, 1531}), LADDER_DONE);
    result(COMMAND_MODULE_IDS, Bytes(4) + Bytes{11, 12});
    result(COMMAND_SAVE_MODES, wire(le16(2315), std::uint8_t{0x0F}));
    result(COMMAND_TYPE_OF_RACK, wire(le32(2)));
    EXPECT_EQ(nvol1131.ulTypeOfRack, 1);
    commit();
    EXPECT_EQ(nvol1131.sPoint[15].input, FLAG_ON);
    EXPECT_EQ(nvol1131.sPoint[127].configured, FLAG_ON);
    EXPECT_EQ(nvol1131.sPoint[127].input, FLAG_OFF);
    EXPECT_EQ(nvol1131.sVar1131.ucMaxRackActive, 15);
    EXPECT_EQ(nvol1131.ucModuleIdDWL[1], 12);
    EXPECT_EQ(nvol1131.ucModuleIdDWL[2], 0xFF);
    EXPECT_EQ(nvol1131.sVar1131.ulModuleIdsLoaded, FLAG_ON);
    EXPECT_EQ(nvol1131.ucSaveMode[23], 0x0F);
    EXPECT_EQ(nvol1131.ulTypeOfRack, 2);

    ConfModule& last = *IOSgetMIOAreaRS(1, 15, 3);
    last.error = SlotUsedBlock;
    last.errorPoints[1] = 4;
    Reply errors = command(COMMAND_MODULE_ERRORS);
    EXPECT_EQ(errors.data[0], 1);
    EXPECT_EQ(Bytes(&errors.data[1], &errors.data[6]), (Bytes{15, 3, SlotUsedBlock, 0, 4}));
}

TEST_F(DownloadTest, ModbusMapsAreFilledFromTheirFirstAddressOn) {
    session("A");
    result(COMMAND_MODBUS_DI, wire(le16(103), le16(0xFFFF), std::uint8_t{9}), 0);
    result(COMMAND_MODBUS_DI, wire(le16(104)));
    result(COMMAND_MODBUS_AO, wire(le16(5), std::uint8_t{DATA_FS}, le16(6), std::uint8_t{0}));
    EXPECT_EQ(result(COMMAND_MODBUS_AI, Bytes(3 * 2000)), LADDER_DONE) << "one too many";
    commit();
    EXPECT_EQ(nvol1131.sModBusDI[1].item, 103);
    EXPECT_EQ(nvol1131.sModBusDI[1].channel, 19);
    EXPECT_EQ(nvol1131.sModBusDI[2].item, NO_INDEX);
    EXPECT_EQ(nvol1131.sModBusDI[3].item, 104);
    EXPECT_EQ(nvol1131.sVar1131.uiNumModbusDI, 4);
    EXPECT_EQ(nvol1131.sModBusAO[1].index, 5);
    EXPECT_EQ(nvol1131.sModBusAO[1].area, DATA_FS);
    EXPECT_EQ(nvol1131.sVar1131.uiNumModbusAI, 2000);
}

TEST_F(DownloadTest, TagsReplaceThoseOfTheDownloadBefore) {
    const auto tag = [](const char(&name)[17], std::uint16_t index) {
        SWireTag wire{{}, index, DATA_LS};
        std::memcpy(wire.name, name, sizeof wire.name);
        return wire;
    };
    session("A");
    const SWireTag first[] = {tag("LEVEL           ", 1), tag("FLOW            ", 2)};
    const SWireTag second[] = {tag("PRESSURE        ", 3)};
    pLadder->DownloadTag({}, 0, first);
    pLadder->DownloadTag({}, 0, first);
    pLadder->DownloadTag({}, 255, second);
    commit();
    EXPECT_EQ(std::string(nvol1131.asTag1131[2].name, 16), "PRESSURE        ");
    EXPECT_EQ(nvol1131.asTag1131[2].index, 3);
    EXPECT_EQ(nvol1131.asTag1131[2].type, DATA_LS);

    session("A");
    pLadder->DownloadTag({}, 255, second);
    commit();
    EXPECT_EQ(nvol1131.asTag1131[0].index, 3);
    EXPECT_EQ(std::string(nvol1131.asTag1131[1].name, 16), std::string(16, ' '));
}

// --- analog, HART, temperature and pulse modules -------------------------------------------------

using backplane::ModuleType;
using backplane::Unit;

template <backplane::Kind Kind>
struct RackOfKind {
    RackOfKind() { rack->rebuild(Kind); }
    OwnRack rack;
};

template <backplane::Kind Kind>
struct RackDownloadTest : RackOfKind<Kind>, DownloadTest {
    RackDownloadTest() {
        IOSInitPointerMioAreas(0);
        IOSInitMIOArea(1);
        IOSInitMIOArea(2);
        session("A");
    }
    /// The answer to the first block that is refused, else to the last.
    static std::uint32_t stream(LadderCommandCode code, const Bytes& bytes) {
        std::uint32_t answer = LADDER_DONE;
        for (std::uint8_t n = 0; answer == LADDER_DONE && n * formats::STREAM_BLOCK < bytes.size();
             ++n)
            answer = result(code, part(bytes, n), n);
        return answer;
    }
    static Bytes part(const Bytes& bytes, std::size_t number) {
        const auto rest = std::span(bytes).subspan(number * formats::STREAM_BLOCK);
        return {rest.begin(), rest.begin() + std::min(rest.size(), formats::STREAM_BLOCK)};
    }
    static void run(std::string_view text, std::vector<std::uint32_t> codes) {
        std::vector<std::uint16_t> indexes(codes.size());
        std::iota(indexes.begin(), indexes.end(), 0);
        ASSERT_EQ(program(255, text), LADDER_DONE);
        parameters(255, indexes, codes);
        ASSERT_EQ(commit(), LADDER_DONE);
        pLadder->ChooseMode(1);
        RTOS_Sleep(2000);
    }
};
using ModulesTest = RackDownloadTest<backplane::Kind::Standard>;
using RemoteModulesTest = RackDownloadTest<backplane::Kind::Remote>;

std::uint16_t codeOf(int number) {
    return static_cast<std::uint16_t>(number / 4 * 1000 + number % 4 * 100);
}

/// Modules of 4 to 20 mA at these places; a channel's range ends at 100 + the number of its place.
Bytes analogModules(const std::vector<int>& inputs, const std::vector<int>& outputs) {
    Bytes head, records;
    auto add = [&](const std::vector<int>& places, auto record) {
        head.push_back(static_cast<std::uint8_t>(places.size()));
        for (const int place : places) {
            head = head + wire(le16(codeOf(place)));
            std::ranges::fill(record.scale, formats::Scale{0.0f, 100.0f + place});
            records = records + wire(record);
        }
    };
    add(inputs, formats::AnalogIn{});
    add(outputs, formats::AnalogOut{});
    return head + records;
}

std::vector<int> places(int first, int count) {
    std::vector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

Bytes pulseModules(std::uint8_t count, std::uint32_t low = 10) {
    Bytes bytes{count};
    for (std::uint8_t i = 0; i < count; ++i) {
        formats::Pulse module{codeOf(i)};
        for (auto& channel : module.channel)
            channel = {100, low, 1000u + i};
        bytes = bytes + wire(module);
    }
    return bytes;
}

TEST_F(ModulesTest, AStreamMayBeCutAnywhere) {
    for (const auto& [inputs, outputs] : {std::pair{13, 15}, {30, 23}, {1, 0}, {0, 40}}) {
        session("A");
        ASSERT_EQ(stream(COMMAND_ANALOG_MODULES,
                         analogModules(places(0, inputs), places(inputs, outputs))),
                  LADDER_DONE);
        ASSERT_EQ(commit(), LADDER_DONE);
        for (int i = 0; i < 40; ++i) {
            EXPECT_EQ(nvol1131.sAnalogIn[i].scale[7].E100, i < inputs ? 100 + i : 0);
            EXPECT_EQ(nvol1131.sAnalogOut[i].scale[3].E100, i < outputs ? 100 + inputs + i : 0);
        }
    }
    session("A");
    EXPECT_EQ(part(pulseModules(5), 1).size(), 22);
    EXPECT_EQ(stream(COMMAND_PULSE_MODULES, pulseModules(5)), LADDER_DONE);
    commit();
    EXPECT_EQ(findModule(nvol1131.sDataPulse, 1000)->channel[15].P, 1004);
    EXPECT_FALSE(isPresent(nvol1131.sAnalogOut[0])) << "a session declares all modules anew";
}

TEST_F(ModulesTest, AFamilyCountsOnlyWhenItIsWholeAndSound) {
    const struct {
        const char* what;
        LadderCommandCode code;
        Bytes data;
    } cases[] = {
        {"41 modules", COMMAND_ANALOG_MODULES, analogModules(places(0, 41), {})},
        {"rack 16", COMMAND_ANALOG_MODULES, analogModules({64}, {})},
        {"range without a span", COMMAND_REMOTE_ANALOG_IN, Bytes{1} + wire(formats::RemoteIn{})},
        {"limits the wrong way round", COMMAND_PULSE_MODULES, pulseModules(1, 101)},
        {"no sensor", COMMAND_TEMPERATURE_MODULES, Bytes{1} + wire(formats::Temperature{})},
        {"ends early", COMMAND_PULSE_MODULES, Bytes{2} + wire(formats::Pulse{})},
    };
    for (const auto& c : cases) {
        session("A");
        EXPECT_EQ(stream(c.code, c.data), LADDER_FAILED) << c.what;
        pLadder->staged.forEachModuleTable(
            [&](auto&, auto& table, IOType) { EXPECT_FALSE(isPresent(table[0])) << c.what; });
    }

    const Bytes three = analogModules(places(0, 30), {});
    session("A");
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(three, 0), 0), LADDER_DONE);
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(three, 0), 0), LADDER_FAILED) << "repeated";
    EXPECT_EQ(commit(), LADDER_FAILED) << "not all have come";
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(three, 2), 2), LADDER_FAILED)
        << "one is left out";
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, three), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, analogModules({5}, {})), LADDER_FAILED) << "twice";
    EXPECT_EQ(result(COMMAND_RESET_MODULES, {0}), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, analogModules({5}, {})), LADDER_DONE);
    EXPECT_EQ(commit(), LADDER_DONE);
    EXPECT_EQ(nvol1131.sAnalogIn[0].code, 1100);
    EXPECT_FALSE(isPresent(nvol1131.sAnalogIn[1]));
}

TEST_F(ModulesTest, SayingThatThereAreNoRemoteModulesLeavesTheLocalOnes) {
    stream(COMMAND_ANALOG_MODULES, analogModules({0, 1}, {2}));
    for (const auto code : {COMMAND_REMOTE_ANALOG_IN, COMMAND_REMOTE_ANALOG_OUT})
        EXPECT_EQ(result(code, {}), LADDER_DONE);
    ASSERT_EQ(commit(), LADDER_DONE);
    EXPECT_EQ(nvol1131.sVar1131.ucNumberOfAnalogInModules, 2);
    EXPECT_EQ(nvol1131.sVar1131.ucNumberOfAnalogOutModules, 1);
}

TEST_F(ModulesTest, AnOutputKeepsItsSignalThroughADownloadThatMovesItsRecord) {
    rack->plug(0, 0, ModuleType::AI8);
    for (const unsigned slot : {1, 2})
        rack->plug(0, slot, ModuleType::AO4);
    rack->set(0, 12, Unit::Milliampere);
    stream(COMMAND_ANALOG_MODULES, analogModules({0}, {2}));
    result(COMMAND_FLOAT_VALUES, wire(le16(1), le16(1), lefloat(51)));
    run("LDFF 0; STM 10240; _MAI 10240,10241,0,1,2,3,4,5,6,7,0;"
        "_MAO 10240,10242,0,0,0,0,1,0,0,0,1; _END",
        {0, 200});
    EXPECT_NEAR(nvol1131.FD[0], 50, 0.1);
    EXPECT_NEAR(*rack->get(200, Unit::Milliampere), 12, 0.02);

    const auto writtenDuring = [&](auto action) {
        const std::uint64_t before = rack->writes();
        action();
        std::set<int> values;
        for (const auto& write : rack->writesSince(before))
            if (write.rack == 0 && write.slot == 2)
                values.insert(write.value);
        return values;
    };
    const std::set<int> steady = writtenDuring([] { RTOS_Sleep(200); });
    EXPECT_FALSE(steady.empty());
    session("A");
    stream(COMMAND_ANALOG_MODULES, analogModules({0}, {1, 2}));
    EXPECT_EQ(writtenDuring([] { run("_END", {}); }), steady);
    EXPECT_NEAR(*rack->get(200, Unit::Milliampere), 12, 0.02);
}

TEST_F(ModulesTest, TheProgramReadsTheTemperaturesOfItsModule) {
    rack->plug(1, 2, ModuleType::TEMP8);
    rack->set(1201, 100, Unit::Celsius);
    rack->setFault(backplane::Fault::BrokenSensor, 1202, true);
    formats::Temperature module{1200};
    const SConfigTemp& usual = ksData8Temp.channel[0];
    for (auto& channel : module.channel)
        channel = {0, usual.SensorClass,           usual.Connection,
                   1, ConvertTempUnit(FAHRENHEIT), {0.0f, 400.0f}};
    EXPECT_EQ(stream(COMMAND_TEMPERATURE_MODULES, Bytes{1} + wire(module)), LADDER_DONE);
    run("LDFF 0; STM 10240; _TEMP 10240,10241,0,1,2,3,4,5,6,7,0,0; _END", {1200});
    EXPECT_EQ(nvol1131.FD[1], 212);
    EXPECT_GT(nvol1131.FD[2], 400);
    EXPECT_EQ(nvol1131.LD[0], 0x04);
}

TEST_F(ModulesTest, HartModulesComeWithOrWithoutScales) {
    rack->plug(0, 1, ModuleType::HART_IN8);
    rack->setDevice(138, backplane::HartDevice{});
    rack->set(138, 12, Unit::Milliampere);
    formats::WithScales<formats::HartIn> input{};
    input.code = 100;
    std::memset(input.variables, 250, sizeof input.variables);
    input.variables[3][0] = 7;
    std::ranges::fill(input.scale, formats::Scale{-50.0f, 150.0f});
    EXPECT_EQ(result(COMMAND_HART_IN, Bytes{1} + wire(input)), LADDER_DONE);
    formats::HartOut output{{200}, {1, 2}};
    EXPECT_EQ(result(COMMAND_HART_OUT, Bytes{2} + wire(output), 0), LADDER_DONE);
    output.code = 300;
    EXPECT_EQ(result(COMMAND_HART_OUT, wire(output)), LADDER_DONE);
    run("LDFF 0; STM 10240; _MAIx 10240,10241,0,1,2,3,4,5,6,7,0,0; _END", {100});
    EXPECT_EQ(nvol1131.FD[3], 50);
    EXPECT_EQ(rack->loop(138)->codes[0], 7);
    const SHart& loop = findModule(nvol1131.sAnalogOutHart, 300)->channel[1];
    EXPECT_EQ(loop.sb, 2);
    EXPECT_EQ(loop.f100, 20);
}

TEST_F(RemoteModulesTest, APairIsDrivenAndMadeToChangeOver) {
    using backplane::CardState;
    rack->plug(1, 2, ModuleType::AO8_REMOTE);
    formats::RemoteOut module{1200};
    for (auto& channel : module.channel)
        channel = {formats::TAKE_SAFE_VALUE, 1, {-50.0f, 150.0f}, 0.0f};
    result(COMMAND_TYPE_OF_RACK, wire(le32(REMOTE_RACK)));
    EXPECT_EQ(result(COMMAND_REMOTE_ANALOG_OUT, Bytes{1} + wire(module)), LADDER_DONE);
    result(COMMAND_FLOAT_VALUES, wire(le16(1), le16(1), lefloat(50)));
    run("LDFF 0; STM 10240; _MAOx 10240,10241,1,0,0,0,0,0,0,0,0,0; _END", {1200});
    EXPECT_EQ(nvol1131.sAnalogOutX[0].safeValue[0], 1560);
    EXPECT_NEAR(*rack->get(1200, Unit::Milliampere), 12, 0.02);

    ASSERT_EQ(rack->card(1, 2, 0), CardState::Active);
    EXPECT_EQ(result(COMMAND_FORCE_FAIL, {1, 4}), LADDER_DONE);
    EXPECT_EQ(rack->card(1, 2, 1), CardState::Active);
    EXPECT_NEAR(*rack->get(1200, Unit::Milliampere), 12, 0.02);
    EXPECT_EQ(result(COMMAND_FORCE_FAIL, {9, 4}), LADDER_FAILED) << "no such rack";
}

} // namespace
