// The general commands: values, lists and maps that a tool sends beside the program or reads back.

#include "Downloads.h"

#include <cstring>
#include <memory>
#include <numeric>
#include <set>

namespace {

TEST_F(DownloadTest, WhatLiesOutsideItsAreaIsRefusedAndChangesNothing) {
    session("A");
    // The cases lie just past a limit: 12287 is the last value index, 49151 the last bool, 7 the
    // last point of a group and 1 the last group of a slot. The KEEP lists begin with a valid
    // entry, so applying that before the bad one is met would show in the comparison.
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
        // The whole staged download is compared byte by byte, so a partly applied command is
        // noticed as well.
        const auto before = std::make_unique<StagedDownload>(pLadder->staged);
        EXPECT_EQ(result(c.code, c.data, 0), LADDER_FAILED) << c.what;
        EXPECT_EQ(std::memcmp(&pLadder->staged, before.get(), sizeof *before), 0) << c.what;
    }
    // The first block has an index out of range, the second has two indexes for one value. The
    // third uses block number 0 once more and has to pass, so a refusal must not use up the
    // number.
    EXPECT_EQ(parameters(0, {1, 12288}, {1, 2}), LADDER_FAILED);
    EXPECT_EQ(parameters(0, {1, 2}, {1}), LADDER_FAILED);
    EXPECT_EQ(parameters(0, {1}, {11}), LADDER_DONE) << "a refused block can be sent again";

    session("B");
    // Group numbers are made of rack, slot and group digits: 2 has no such group, 40 means slot 4
    // and 1600 means rack 16. The valid group 0 in front must not save the request.
    for (const std::uint16_t group : {2, 40, 1600, 6554, 65535})
        EXPECT_EQ(session("A", {0, group}), LADDER_FAILED) << group;
    EXPECT_EQ(session(std::string(33, 'A')), LADDER_FAILED);
    // The refused sessions were for "A", so a B here shows that none of them replaced the
    // identity.
    EXPECT_EQ(pLadder->staged.aucIdentity[0], 'B') << "the open session goes on";
}

TEST_F(DownloadTest, AreasAreFilledToTheirEndAndNotBeyond) {
    session("A");
    // The program area holds 61505 words: after 61440, another 66 are refused and 65 fit exactly.
    // Block number 1 is used for both, as a refused block has to be sent again.
    std::vector<le16> words(61440);
    EXPECT_EQ(pLadder->DownloadProg({}, 0, words), LADDER_DONE);
    EXPECT_EQ(pLadder->DownloadProg({}, 1, std::span(words).first(66)), LADDER_FAILED);
    EXPECT_EQ(pLadder->DownloadProg({}, 1, std::span(words).first(65)), LADDER_DONE);

    // There is room for 3276 tags. After 3000, another 277 are one too many, while 276 fill the
    // area.
    std::vector<SWireTag> tags(3276);
    EXPECT_EQ(pLadder->DownloadTag({}, 0, std::span(tags).first(3000)), LADDER_DONE);
    EXPECT_EQ(pLadder->DownloadTag({}, 1, std::span(tags).first(277)), LADDER_FAILED);
    // This time the count fits, but the last tag points one past the LS area; the block passes
    // once its index is 12287.
    tags[275] = {{}, 12288, DATA_LS};
    EXPECT_EQ(pLadder->DownloadTag({}, 255, std::span(tags).first(276)), LADDER_FAILED);
    tags[275].index = 12287;
    EXPECT_EQ(pLadder->DownloadTag({}, 255, std::span(tags).first(276)), LADDER_DONE);

    // More blocks than there are numbers.
    std::uint8_t block = 0;
    // Each block is a sequence word of 2 bytes and 1000 bytes of image. The 512 blocks run through
    // the 8-bit block numbers twice, so block is back at 0 after the loop.
    for (std::size_t sent = 0; sent < 512000; sent += 1000)
        ASSERT_EQ(result(COMMAND_PROJECT_IMAGE, Bytes(1002, 0x55), block++), LADDER_DONE) << sent;
    // The sequence word 0xFFFF ends the image. With one more byte behind it the full area would
    // overflow, so the block is refused and the image stays unfinished; the word alone then
    // completes it.
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, Bytes(3, 0xFF), block), LADDER_FAILED);
    EXPECT_EQ(number(COMMAND_PROJECT_IMAGE_SIZE), 0) << "not whole yet";
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, Bytes(2, 0xFF), block), LADDER_DONE);
    EXPECT_EQ(number(COMMAND_PROJECT_IMAGE_SIZE), 512000);
}

TEST_F(DownloadTest, ASettingInUseNeedsNoValue) {
    session("A");
    commit();
    // Set directly in the committed data, not through a download, so that the last check can tell
    // whether the commit left it alone.
    nvol1131.LS[9] = 9; // a Modbus master
    session("A");
    parameters(255, {3}, {1});
    EXPECT_EQ(result(COMMAND_USED_VALUES, wire(le16(NUM_VALUES + 1), le16(0))), LADDER_FAILED);
    // Declares LS 0 to 9 and FS 0 to 1 as used. LS 9 is the last one covered and gets no value in
    // this session, since parameters sends LS 3 alone.
    EXPECT_EQ(result(COMMAND_USED_VALUES, wire(le16(10), le16(2))), LADDER_DONE);
    commit();
    EXPECT_EQ(number(COMMAND_COUNT_LS), 10);
    EXPECT_EQ(number(COMMAND_COUNT_FS), 2);
    EXPECT_EQ(nvol1131.LS[9], 9);
}

TEST_F(DownloadTest, ListsOfNumbersAreCutAnywhere) {
    session("A");
    const Bytes list = wireList<le16>({5, 9000, 12000, 30000});
    // The list has 8 bytes. Cuts at 1, 3 and 5 split a number between blocks, and the cut at 2
    // falls between two numbers.
    for (const std::size_t cut : {1, 2, 3, 5}) {
        const Bytes rest(list.begin() + static_cast<std::ptrdiff_t>(cut), list.end());
        result(COMMAND_KEEP_B,
               Bytes(list.begin(), list.end() - static_cast<std::ptrdiff_t>(rest.size())), 0);
        // An empty block in the middle must not lose the half number that is waiting for its
        // second byte.
        result(COMMAND_KEEP_B, {}, 1);
        EXPECT_EQ(result(COMMAND_KEEP_B, rest), LADDER_DONE);
        const StagedDownload& staged = pLadder->staged;
        EXPECT_EQ(staged.keepB.count(), 4) << cut;
        EXPECT_TRUE(staged.keepB[5] && staged.keepB[9000] && staged.keepB[12000] &&
                    staged.keepB[30000]);
        // Each range is the highest kept index, counted from the start of its area, plus one: 5 +
        // 1 = 6, 9000 - 8192 + 1 = 809, 12000 - 10240 + 1 = 1761 and 30000 - 20480 + 1 = 9521.
        // uiBRetainEnd is the last index itself.
        EXPECT_EQ(staged.uiRangeBoolUser, 6);
        EXPECT_EQ(staged.uiRangeBoolFFB, 809);
        EXPECT_EQ(staged.uiRangeBoolFunction, 1761);
        EXPECT_EQ(staged.uiRangeBoolTemp, 9521);
        EXPECT_EQ(staged.uiBRetainEnd, 30000);
    }
    // 1203 is rack 1, slot 2, group 0, point 3. With four slots to a rack and two groups to a
    // slot, the byte is (1 * 4 + 2) * 2 + 0 = 12, and point 3 is the mask 0x08.
    result(COMMAND_KEEP_POINTS, wireList<le16>({1203}));
    EXPECT_EQ(pLadder->staged.aucRetainPointMask[12], 0x08);
    result(COMMAND_RETENTIVE_BOOLS, wireList<le16>({7, 8}));
    result(COMMAND_RETENTIVE_BOOLS, wireList<le16>({9}));
    // The second list replaces the first instead of adding to it: 9 takes the place of 7, and 8
    // gives way to the filler 0xFFFF.
    EXPECT_EQ(pLadder->staged.uiBoolRetentive[0], 9);
    EXPECT_EQ(pLadder->staged.uiBoolRetentive[1], 0xFFFF);
}

TEST_F(DownloadTest, LocatorsComeAsOneStream) {
    session("A");
    // 512 + 65 x 6 digital ones and 1024 analog ones.
    result(COMMAND_IO_COUNTS, wire(le32(256), le32(0), le32(200), le32(56)) + Bytes(24) +
                                  wire(le32(2), le32(4), le32(6), le32(10), le32(0x8500)));
    constexpr std::size_t DIGITAL = 902, ANALOG = 1024;
    // A locator takes 3 bytes, an address that counts up and a kind from 8 to 248. Blocks of 949
    // bytes hold 316 locators and one byte more, so locators are split between blocks.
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
    // The analog locators are sent first although they are stored behind the digital ones, so
    // their place must come from the counts and not from the order of arrival.
    send(COMMAND_ANALOG_LOCATORS, ANALOG, 20000);
    // One digital locator too many is sent. The block is still accepted, but the surplus must not
    // overwrite the first analog one at index 902.
    send(COMMAND_DIGITAL_LOCATORS, DIGITAL + 1, 500);
    for (std::size_t i = 0; i < DIGITAL + ANALOG; ++i) {
        const SIOLocator& locator = pLadder->staged.sIOLocator[i];
        // Both streams start from 0 in their own part: index 902 is analog place 0, with address
        // 20000 and kind 8.
        const std::size_t place = i < DIGITAL ? i : i - DIGITAL;
        ASSERT_EQ(locator.address, (i < DIGITAL ? 500 : 20000) + place) << i;
        ASSERT_EQ(locator.kind, 8 + place % 241) << i;
    }
}

TEST_F(DownloadTest, LocatorsOfWhatIsNotThereMapNothing) {
    session("A");
    result(COMMAND_IO_COUNTS, wire(le32(3)) + Bytes(36));
    // Pairs of the last element of an area and the one after it. 15317 is rack 15, slot 3, group
    // 1, point 7, and 15318 would be a point 8.
    result(COMMAND_DIGITAL_LOCATORS,
           wire(le16(49151), DATA_BOOL, le16(49152), DATA_BOOL, le16(15317), DATA_POINT,
                le16(15318), DATA_POINT, le16(12287), DATA_FD, le16(12288), DATA_FD));
    std::vector<int> kinds;
    for (int i = 0; i < 6; ++i)
        kinds.push_back(pLadder->staged.sIOLocator[i].kind);
    // A locator without a target gets kind 0 but keeps its place, so those behind it do not move
    // up.
    EXPECT_EQ(kinds, (std::vector<int>{DATA_BOOL, 0, DATA_POINT, 0, DATA_FD, 0}));
}

TEST_F(DownloadTest, ValuesAreReadBackInParts) {
    session("A");
    std::vector<std::uint16_t> indexes(300);
    std::iota(indexes.begin(), indexes.end(), 0);
    parameters(255, indexes, std::vector<std::uint32_t>(indexes.begin(), indexes.end()));
    Bytes image(2000);
    std::iota(image.begin(), image.end(), 0);
    // The sequence word 0xFFFF makes this single block the whole image; it is not part of what is
    // read back.
    result(COMMAND_PROJECT_IMAGE, wire(le16(0xFFFF)) + image);
    result(COMMAND_KEEP_B, wireList<le16>({10240 + 999}));
    commit();

    // The number sent is how many bytes are still wanted, counted from the end of the data. 300
    // words are 1200 bytes, so this starts at LS 0, and the reply is cut to 237 words, or 948
    // bytes.
    const Reply reply = command(COMMAND_READ_LS, wire(le32(1200)));
    EXPECT_EQ(reply.kind, REPLY_LS);
    EXPECT_EQ(reply.count, 1200);
    EXPECT_EQ(reply.data,
              wireList<le32>(std::vector<std::uint32_t>(indexes.begin(), indexes.begin() + 237)));
    // The last 8 bytes are the words 298 and 299.
    EXPECT_EQ(command(COMMAND_READ_LS, wire(le32(8))).data, wireList<le32>({298, 299}));
    EXPECT_EQ(command(COMMAND_READ_FUNCTION_BOOLS, wire(le32(949))).data.size(), 948);
    EXPECT_EQ(command(COMMAND_READ_LS, wire(le32(0))).count, 0);
    EXPECT_EQ(command(COMMAND_PROJECT_IMAGE_READ, wire(le32(951))).data.size(), 950);

    Bytes read;
    // Asking for what remains moves the start forward: 2000 wanted gives 950 bytes, 1050 gives
    // another 950, and 100 gives the rest.
    while (read.size() < image.size()) {
        const auto wanted = static_cast<std::uint32_t>(image.size() - read.size());
        read = std::move(read) + command(COMMAND_PROJECT_IMAGE_READ, wire(le32(wanted))).data;
    }
    EXPECT_EQ(read, image);
}

TEST_F(DownloadTest, FalseCountsLetNoUploadLeaveItsArea) {
    SVar1131& var = nvol1131.sVar1131;
    // Writes the counts straight into the committed data, past the checks of a download. With 0
    // they match the sizes of the areas, with 1 they claim one more than exists.
    const auto claim = [&](std::uint32_t more) {
        var.ulPgxSize = PROJECT_IMAGE_BYTES + more;
        var.ulNumLS = var.ulNumFS = NUM_VALUES + more;
        var.uiRangeBoolFunction =
            static_cast<std::uint16_t>(NUM_BOOLS - FIRST_FUNCTION_BOOL + more);
    };
    for (const LadderCommandCode code : {COMMAND_PROJECT_IMAGE_READ, COMMAND_READ_LS,
                                         COMMAND_READ_FS, COMMAND_READ_FUNCTION_BOOLS}) {
        claim(0);
        // With true counts the last 4 bytes can be read, which shows that the refusal below comes
        // from the false count and not from the position.
        EXPECT_EQ(command(code, wire(le32(4))).data.size(), 4) << "the end of area " << +code;
        claim(1);
        const Reply reply = command(code, wire(le32(4)));
        EXPECT_EQ(reply.result, LADDER_FAILED) << +code;
        EXPECT_EQ(reply.data, Bytes{}) << +code;
    }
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
        // The comparison gives the expected count: 1 for a reply with data, 0 for a bare
        // acknowledgement.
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
    // A mode that was sent as 1 is read back as 0xFF; the three modes not set remain 0.
    EXPECT_EQ(command(COMMAND_READ_MODES).data, (Bytes{0xFF, 0, 0xFF, 0, 0, 0xFF}));
    EXPECT_GE(number(COMMAND_SCAN_TIME) + number(COMMAND_SCAN_TIME), 1000000);
}

TEST_F(DownloadTest, TheToolSeesAndSetsWhatBelongsToTheRack) {
    // Group 131 is an input and groups 10 and 1531 are outputs. 131 is rack 1, slot 3, group 1,
    // and its index is (1 * 4 + 3) * 2 + 1 = 15; 1531 likewise gives 127 and makes 15 the highest
    // active rack.
    EXPECT_EQ(session("A", {131}, {10, 1531}), LADDER_DONE);
    result(COMMAND_MODULE_IDS, Bytes(4) + Bytes{11, 12});
    result(COMMAND_SAVE_MODES, wire(le16(2315), std::uint8_t{0x0F}));
    result(COMMAND_TYPE_OF_RACK, wire(le32(2)));
    // The type of rack is still the old one here and changes with the commit.
    EXPECT_EQ(nvol1131.ulTypeOfRack, 1);
    commit();
    EXPECT_EQ(nvol1131.sPoint[15].input, FLAG_ON);
    EXPECT_EQ(nvol1131.sPoint[127].configured, FLAG_ON);
    EXPECT_EQ(nvol1131.sPoint[127].input, FLAG_OFF);
    EXPECT_EQ(nvol1131.sVar1131.ucMaxRackActive, 15);
    EXPECT_EQ(nvol1131.ucModuleIdDWL[1], 12);
    // Modules for which no identifier was sent read 0xFF.
    EXPECT_EQ(nvol1131.ucModuleIdDWL[2], 0xFF);
    EXPECT_EQ(nvol1131.sVar1131.ulModuleIdsLoaded, FLAG_ON);
    // 2315 is rack 2, slot 3, group 1, point 5, and the save modes are kept by group: (2 * 4 + 3)
    // * 2 + 1 = 23.
    EXPECT_EQ(nvol1131.ucSaveMode[23], 0x0F);
    EXPECT_EQ(nvol1131.ulTypeOfRack, 2);

    // Both modules start with 11 as read from the hardware. The download then names 11 for the
    // first, which keeps its value, and 13 for the second, whose value goes back to 0xFF.
    nvol1131.ucModuleIdHW[0] = nvol1131.ucModuleIdHW[1] = 11;
    session("A", {0, 10});
    result(COMMAND_MODULE_IDS, Bytes(4) + Bytes{11, 13});
    commit();
    EXPECT_EQ(nvol1131.ucModuleIdHW[0], 11) << "frozen inputs are not read again";
    EXPECT_EQ(nvol1131.ucModuleIdHW[1], 0xFF);

    // Rack 15, slot 3 is the last module, so its record also shows that the replies below reach
    // the end of the rack table.
    ConfModule& last = *IOSgetMIOAreaRS(MioArea::Active, 15, 3);
    last.error = SlotUsedBlock;
    last.errorPoints[1] = 4;
    Reply errors = command(COMMAND_MODULE_ERRORS);
    EXPECT_EQ(errors.data[0], 1);
    // The first byte counts the errors, then come 5 bytes for each: rack, slot, error and two
    // bytes of points. Room for 64 modules makes the 321 bytes of the empty reply.
    EXPECT_EQ(Bytes(&errors.data[1], &errors.data[6]), (Bytes{15, 3, SlotUsedBlock, 0, 4}));
    last.blocksType = IO_16DO;
    const Bytes slots = command(COMMAND_READ_SLOTS).data;
    EXPECT_EQ(slots.size(), IO_RACKS * IO_LOCAL_SLOTS * sizeof(SlotRecord));
    // The type is the last byte of a slot's record, and the last slot comes last in the reply.
    EXPECT_EQ(slots.back(), IO_16DO);
}

TEST_F(DownloadTest, ModbusMapsAreFilledFromTheirFirstAddressOn) {
    session("A");
    // The block ends with half a record, the byte 9. It is dropped and not joined to the next
    // block, so entry 3 becomes 104 and not 9 + 104 * 256.
    result(COMMAND_MODBUS_DI, wire(le16(103), le16(0xFFFF), std::uint8_t{9}), 0);
    result(COMMAND_MODBUS_DI, wire(le16(104)));
    result(COMMAND_MODBUS_AO, wire(le16(5), std::uint8_t{DATA_FS}, le16(6), std::uint8_t{0}));
    // The map is filled from entry 1 on and ends at 1999, so the last of the 2000 records finds no
    // place. It is left out without failing the command.
    EXPECT_EQ(result(COMMAND_MODBUS_AI, Bytes(3 * 2000)), LADDER_DONE) << "one too many";
    commit();
    EXPECT_EQ(nvol1131.sModBusDI[1].item, 103);
    // 103 is rack 0, slot 1, group 0, point 3. A slot has 16 channels, so the channel is 1 * 16 +
    // 3 = 19.
    EXPECT_EQ(nvol1131.sModBusDI[1].channel, 19);
    EXPECT_EQ(nvol1131.sModBusDI[2].item, NO_INDEX);
    EXPECT_EQ(nvol1131.sModBusDI[3].item, 104);
    // The count includes the unused entry 0: three records give 4.
    EXPECT_EQ(nvol1131.sVar1131.uiNumModbusDI, 4);
    EXPECT_EQ(nvol1131.sModBusAO[1].index, 5);
    EXPECT_EQ(nvol1131.sModBusAO[1].area, DATA_FS);
    EXPECT_EQ(nvol1131.sVar1131.uiNumModbusAI, 2000);
}

} // namespace
