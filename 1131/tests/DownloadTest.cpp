// Downloads from their session to the program that runs: whole, broken off, repeated.

#include "Downloads.h"
#include <rackio/Downloads.h>

// DownloadTest::command empties this before each request and OnDataChangeKT fills it, so a value
// that is already there means a second reply to the same command.
std::optional<Reply> lastReply;

// The engine hands its replies to this function. 77 is the client number that
// DownloadTest::command passes in, and the data are copied so that they outlive the span.
HostResult OnDataChangeKT(const SVRHEADER& head, std::span<const std::uint8_t> data) {
    EXPECT_EQ(head.client, 77);
    EXPECT_FALSE(lastReply) << "one reply for each command";
    lastReply = Reply{head.kind, head.result, head.count, {data.begin(), data.end()}};
    return LADDER_DONE;
}

namespace {

// Every block is sent twice where a tool might repeat it, and the program must still hold each
// instruction once. The timer has 1000 in LS[0]: after 200 ms B[10240] is on and B[10241] is not,
// after 1500 ms both are. B[10242] is not touched by the program and shows the downloaded 0xFF.
TEST_F(DownloadTest, AProjectComesInBlocksAndRuns) {
    EXPECT_EQ(session("DEMO"), LADDER_DONE);
    EXPECT_EQ(program(0, "LDFF 0; STM 10240"), LADDER_DONE);
    EXPECT_EQ(program(0, "LDFF 0; STM 10240"), LADDER_DONE) << "a repetition";
    EXPECT_EQ(program(255, "_TONr 10240,10241,0,0; _END"), LADDER_DONE);
    EXPECT_EQ(program(255, "_TONr 10240,10241,0,0; _END"), LADDER_DONE);
    EXPECT_EQ(parameters(0, {0}, {1000}), LADDER_DONE);
    EXPECT_EQ(parameters(255, {}, {}), LADDER_DONE);
    // The count comes first, then all indexes, then all values. Index 12287 is the last place, as
    // the count of 12288 below confirms.
    EXPECT_EQ(result(COMMAND_FLOAT_VALUES,
                     wire(le16(2), le16(3), le16(12287), lefloat(1.5f), lefloat(-2.5f))),
              LADDER_DONE);
    EXPECT_EQ(result(COMMAND_INTERNAL_BOOLS, wire(le16(1), le16(10242), std::uint8_t{0xFF})),
              LADDER_DONE);
    EXPECT_EQ(result(COMMAND_KEEP_B, wireList<le16>({10240, 10241, 10242})), LADDER_DONE);
    EXPECT_EQ(result(COMMAND_IO_COUNTS, Bytes(40)), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[0], 0) << "nothing changes before the commit";
    EXPECT_EQ(commit(0x12345678), LADDER_DONE);
    pLadder->ChooseMode(RunMode::Run);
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
    // This download is left unfinished in each of its parts: an input, an open program, an open
    // list of parameters, an odd byte and the start of an image. The session that follows must
    // drop them all, and the checks after the commit look for each one.
    session("A", {0}, {10});
    program(0, "LDM 8; STM 9");
    parameters(0, {7}, {70});
    result(COMMAND_KEEP_LD, Bytes{5}, 0);                               // half a number
    result(COMMAND_PROJECT_IMAGE, wire(le16(0), std::uint8_t{'a'}), 0); // half an image

    session("A");
    program(0, "LDM 1");
    program(255, "STM 2; _END");
    nvol1131.LD[9] = 90;
    // If the single byte 5 from before were still waiting, the bytes 5, 9, 0 would be read and
    // index 9 would be lost. LD[9] is written directly beforehand, and it keeps its 90 over the
    // commit only because this list names it.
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
    // The counts lie around the point where the block numbers wrap. Numbers run from 0 to 254 and
    // start again at 0, while 255 is kept for the last block. With 257 blocks the one at i = 255
    // has number 0 again and must continue the list, not begin a new one.
    for (const std::size_t blocks : {1, 2, 255, 256, 257, 600}) {
        std::vector<std::uint8_t> numbers(blocks, LAST_BLOCK);
        for (std::size_t i = 0; i + 1 < blocks; ++i)
            numbers[i] = static_cast<std::uint8_t>(i % 255);
        session("A");
        std::vector<std::uint16_t> wanted;
        for (std::size_t i = 0; i < blocks; ++i) {
            const auto bit = static_cast<std::uint16_t>(i);
            // Each block has its own operand, so a block that is lost, doubled or out of order
            // shows in the comparison. The last block is a single word: 600 blocks give 599 * 2 +
            // 1 = 1199 words.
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
    // 255 is left out here because a list of one block begins and ends with it, which other tests
    // use.
    for (const std::uint8_t first : {1, 7, 254})
        EXPECT_EQ(program(first, "_END"), LADDER_FAILED);
    EXPECT_EQ(program(0, "LDM 1"), LADDER_DONE);
    // A refused block leaves the list where it was, so block 1 is still accepted after this. Block
    // 0 then discards both blocks before it, and only LDM 3 and the end are left.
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
    // The program drives 301 and 302, but only 301 is listed, and after the commit only that point
    // is held by the ladder.
    result(COMMAND_KEEP_POINTS, wireList<le16>({301}));
    ASSERT_EQ(commit(5), LADDER_DONE);
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(200);
    const auto claimed = [](std::uint8_t point) {
        return chkPointAvailable(0, 3, 0, point, IO_LADDER) == PointHolder::ThisClient;
    };
    EXPECT_TRUE(claimed(1) && !claimed(2));

    // These values are written behind the download's back, as a running program or another master
    // would do. The next commit has no session before it, so it may change only LS[1] and
    // B[10241]; LS[2] must stay 22 and not return to the downloaded 12.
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

    // Without a session the list adds to the points already held: 301 stays claimed when only 302
    // is named.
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
    // LS[0] is the count of inputs and is read while the program runs. With 2, only FS[0] and
    // FS[1] are added, 1.5 + 2 = 3.5. With 14 the places numbered 65535 take part as well and add
    // 0, so the sum stays the same. The commit cannot refuse them, since the count may change
    // later.
    program(255, "LDFF 0; STM 0; _ADD 0,1,0,0,1,65535,65535,0,65535,65535,65535,65535,65535,65535,"
                 "65535,65535,65535,65535; _END");
    parameters(255, {0}, {2});
    result(COMMAND_FLOAT_VALUES, wire(le16(2), le16(0), le16(1), lefloat(1.5f), lefloat(2)));
    ASSERT_EQ(commit(), LADDER_DONE);
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(200);
    EXPECT_EQ(nvol1131.FD[0], 3.5f);
    nvol1131.LS[0] = 14;
    RTOS_Sleep(200);
    EXPECT_EQ(nvol1131.FD[0], 3.5f) << "what does not exist is 0";

    session("A");
    // The eighth operand is the place of the sum. It was 0 above, hence FD[0]; here it is 65535,
    // and no count can switch an output off.
    program(255, "_ADD 0,1,0,0,1,0,0,65535,0,0,0,0,0,0,0,0,0,0; _END");
    EXPECT_EQ(commit(), LADDER_FAILED) << "an output must exist";
}

// --- several hosts -------------------------------------------------------------------------------

const HostLink A{{10, 0, 0, 1}, 1}, A_AGAIN{{10, 0, 0, 1}, 2}, B{{10, 0, 0, 2}, 3};

/// Two hosts at a module that restarts.
class OwnerTest : public DownloadTest {
protected:
    // The engine asks this hook which link a host has now. For A's host the answer is the newer
    // link 2, or none while `gone` is set. The project committed here, with LS[0] = 1 and stamp 1,
    // is what expectFirstProject looks for later.
    OwnerTest() {
        linkOfHost = [](const HostAddress& host) {
            const bool isGone = gone && host == A.host;
            return isGone ? std::nullopt : std::optional(host == A.host ? A_AGAIN : B);
        };
        sender = A;
        session("FIRST");
        program(255, "LDFF 0; STM 10240; _END");
        parameters(255, {0}, {1});
        EXPECT_EQ(commit(1), LADDER_DONE);
    }
    // The sender stays changed after the request, so calls that follow without `from` come over
    // this link too. Several tests rely on that; others set `sender` back by hand.
    template <typename Request>
    static auto from(const HostLink& link, Request request) {
        sender = link;
        return request();
    }
    /// Tags of LS from `first` on.
    static HostResult tags(std::uint8_t block, std::uint16_t first, std::size_t count) {
        std::vector<SWireTag> list(count);
        for (SWireTag& tag : list)
            tag = {{'T'}, first++, DATA_LS};
        return pLadder->DownloadTag(sender, block, list);
    }
    /// The end of a download that has begun with a session. It would do alone, too.
    static std::vector<HostResult> rest() {
        // The elements of a braced list are evaluated from left to right, so the values go out
        // before the two commits. The second commit is a repetition and must get the same answer
        // as the first.
        return {result(COMMAND_FLOAT_VALUES, wire(le16(1), le16(0), lefloat(9))),
                parameters(255, {0}, {9}), commit(9), commit(9)};
    }
    // rest() would put 9 in all three of these places, so the old values prove that nothing of it
    // got through, not even in part.
    static void expectFirstProject() {
        EXPECT_EQ(wire(nvol1131.LS[0], nvol1131.FS[0], nvol1131.sVar1131.ulHostStamp),
                  wire(be32(1), befloat(0), be32(1)));
        EXPECT_EQ(nvol1131.sVar1131.aucIdentity[0], 'F');
    }
    // It is static because the hook has no capture. It also outlives a test, so whoever sets it
    // must clear it again before the end.
    static inline bool gone = false;
    const std::vector<HostResult> allRefused = std::vector(4, LADDER_FAILED);
};

// A waiting download does not run out while no other host wants to write. Even after an hour and
// on a new link, block 0 is recognised as a repetition: the program has 5 words in the end, not 9.
// The counts show that A reads its staged project, which has no LS yet, while B reads the one in
// force.
TEST_F(OwnerTest, AHostKeepsItsDownloadOverPausesAndNewLinks) {
    session("SECOND");
    EXPECT_EQ(program(0, "LDFF 0; STM 10241"), LADDER_DONE);
    gone = true;
    RTOS_Sleep(3'600'000);
    gone = false;
    sender = A_AGAIN;
    EXPECT_EQ(program(0, "LDFF 0; STM 10241"), LADDER_DONE) << "it has missed the answer";
    EXPECT_EQ(program(255, "_END"), LADDER_DONE);
    RTOS_Sleep(60'000);
    EXPECT_EQ(number(COMMAND_COUNT_LS), 0) << "it reads back what it has sent";
    EXPECT_EQ(from(B, [] { return number(COMMAND_COUNT_LS); }), 1);
    sender = A_AGAIN;
    EXPECT_EQ(commit(2), LADDER_DONE);
    EXPECT_EQ(running(5), assemble("LDFF 0; STM 10241; _END").words);
    EXPECT_EQ(commit(2), LADDER_DONE) << "repeated";
}

TEST_F(OwnerTest, OnlyALeftDownloadIsTakenOverAndItsRestIsRefused) {
    // The first round keeps A's link and lets it be silent for 29 s + 1 s = 30 s. In the second
    // round the link is gone, and B may take over at once, after 29 s.
    for (const bool loses : {false, true}) {
        ASSERT_EQ(from(A, [] { return session("SECOND"); }), LADDER_DONE);
        program(255, "LDFF 0; STM 10241; _END");
        RTOS_Sleep(29'000);
        const auto write = [] { return parameters(255, {1}, {5}); };
        EXPECT_EQ(from(B, write), LADDER_FAILED) << "A has a link and is not silent";
        EXPECT_EQ(from(B, [] { return commit(1); }), LADDER_FAILED) << "its block was refused";
        gone = loses;
        RTOS_Sleep(loses ? 0 : 1'000);
        // An index past the end is refused before the owner changes. Otherwise a faulty request
        // could end another host's download without bringing anything itself.
        EXPECT_EQ(from(B, [] { return parameters(255, {NUM_VALUES}, {5}); }), LADDER_FAILED);
        EXPECT_TRUE(pLadder->staged.isOf(A)) << "what is refused takes nothing over";
        EXPECT_EQ(from(B, write), LADDER_DONE);
        gone = false;
        EXPECT_EQ(from(A_AGAIN, rest), allRefused);
        EXPECT_EQ(from(B, [] { return commit(1); }), LADDER_DONE);
        // The refusal must hold before and after B's commit. After it no download is open, and A's
        // late blocks would otherwise begin a new one and mix with B's values. Only a new session,
        // sent below, ends the refusal.
        EXPECT_EQ(from(A_AGAIN, rest), allRefused);
        expectFirstProject();
        EXPECT_EQ(nvol1131.LS[1], 5);
    }
    EXPECT_EQ(session("SECOND"), LADDER_DONE);
    EXPECT_EQ(rest(), std::vector(4, LADDER_DONE)) << "it has begun again";
}

TEST_F(OwnerTest, ARestartEndsADownloadForGood) {
    session("SECOND");
    program(0, "LDFF 0; STM 10241");
    // This stands for the restart: the staged download is gone, but the engine still knows that
    // there was one. The host cannot tell that its first blocks are lost, so its remaining blocks
    // must fail until it begins again.
    pLadder->staged.loseAtStart();
    EXPECT_EQ(from(A_AGAIN, rest), allRefused);
    EXPECT_EQ(program(0, "LDFF 0; STM 10241"), LADDER_FAILED);
    expectFirstProject();

    // Who only writes values sends no session.
    RTOS_Sleep(3'600'000);
    EXPECT_EQ(parameters(0, {0}, {3}), LADDER_DONE) << "it is not kept out for ever";
    EXPECT_EQ(parameters(1, {1}, {3}), LADDER_DONE);
    pLadder->staged.loseAtStart();
    const auto single = {COMMAND_TYPE_OF_RACK, COMMAND_MODULE_IDS};
    for (const LadderCommandCode code : single)
        EXPECT_EQ(result(code, wire(le32(LOCAL_RACK))), LADDER_DONE) << "it means something alone";
    EXPECT_EQ(result(COMMAND_SAVE_MODES, wire(le16(300), std::uint8_t{0x0F})), LADDER_DONE);
    // The commands accepted just before this do not count as a new beginning, so the rest is still
    // refused. Block 0 of the parameters does count, because the lost download had begun in the
    // same way without a session.
    EXPECT_EQ(rest(), allRefused);
    EXPECT_EQ(nvol1131.ucSaveMode[6], 0x0F);
    EXPECT_EQ(parameters(0, {0}, {3}), LADDER_DONE) << "it begins as it had begun";
    EXPECT_EQ(parameters(255, {1}, {4}), LADDER_DONE);
    EXPECT_EQ(commit(1), LADDER_DONE);
    EXPECT_EQ(wire(nvol1131.LS[0], nvol1131.LS[1]), wire(be32(3), be32(4)));
}

TEST_F(OwnerTest, ASeparateToolAtTheSameAddressDoesNotMixWithTheOther) {
    session("SECOND");
    program(255, "LDFF 0; STM 10241; _END");
    sender = A_AGAIN;
    // From here on link 2 is not taken for the host's first tool, although the address is the
    // same. The count of 1 shows it: the staged project of the first tool would give 0.
    EXPECT_EQ(result(COMMAND_SEPARATE_LINK), LADDER_DONE);
    EXPECT_EQ(number(COMMAND_COUNT_LS), 1) << "it reads what is in force";
    EXPECT_EQ(parameters(255, {0}, {1}), LADDER_DONE);
    EXPECT_EQ(commit(1), LADDER_DONE);
    // Many other writers come and go, and the engine must still refuse the first tool afterwards.
    // Each writes the value 1 and the stamp 1 that are already in force, so expectFirstProject can
    // still be used at the end.
    for (std::uint8_t i = 0; i < 20; ++i) {
        sender = {{10, 0, 1, i}, static_cast<std::uint16_t>(100 + i)};
        result(COMMAND_SEPARATE_LINK);
        EXPECT_EQ(parameters(255, {0}, {1}), LADDER_DONE);
        EXPECT_EQ(commit(1), LADDER_DONE);
    }
    EXPECT_EQ(from({A.host, 4}, rest), allRefused) << "the first one comes back";
    expectFirstProject();
}

TEST_F(OwnerTest, ACommitIsNotRepeatedForAnothersProject) {
    ASSERT_EQ(from(B, [] { return session("SECOND"); }), LADDER_DONE);
    ASSERT_EQ(commit(2), LADDER_DONE);
    // Stamp 1 is the one that A itself committed in the constructor, and a repeated commit is
    // normally confirmed. Here B's project has come into force since then, and a confirmation
    // would tell A that its own project runs.
    EXPECT_EQ(from(A, [] { return commit(1); }), LADDER_FAILED);
    EXPECT_EQ(nvol1131.sVar1131.ulHostStamp, 2);
    EXPECT_EQ(parameters(255, {0}, {7}), LADDER_DONE);
    EXPECT_EQ(commit(3), LADDER_DONE);
}

// None of these requests leaves anything staged, so A must not become the owner through them. B
// can write at once, without waiting for A to be silent.
TEST_F(OwnerTest, ARefusedRequestKeepsNobodyOut) {
    EXPECT_EQ(parameters(255, {NUM_VALUES}, {1}), LADDER_FAILED);
    EXPECT_EQ(result(COMMAND_PULSE_MODULES, {1, 2, 3}), LADDER_FAILED);
    EXPECT_EQ(program(7, "_END"), LADDER_FAILED);
    EXPECT_EQ(commit(9), LADDER_FAILED) << "nothing has come";
    EXPECT_EQ(from(B, [] { return parameters(255, {0}, {4}); }), LADDER_DONE);
    EXPECT_EQ(commit(1), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[0], 4);
}

TEST_F(OwnerTest, TheEndOfARefusedListIsNone) {
    const auto image = [](std::uint8_t block) {
        const std::uint16_t place = block == LAST_BLOCK ? 0xFFFF : block;
        return result(COMMAND_PROJECT_IMAGE, wire(le16(place), std::uint8_t{7}), block);
    };
    // B's open session makes A's request fail, and B's commit then closes that download. What A
    // sends next therefore meets a free engine and is judged only by what A has lost.
    const auto refusedBesideB = [&](auto request) {
        EXPECT_EQ(from(B, [] { return session("FIRST"); }), LADDER_DONE);
        EXPECT_EQ(from(A, request), LADDER_FAILED);
        EXPECT_EQ(from(B, [] { return commit(2); }), LADDER_DONE);
        sender = A;
    };
    refusedBesideB([&] { return image(LAST_BLOCK); });
    EXPECT_EQ(image(LAST_BLOCK), LADDER_DONE) << "it is whole";
    refusedBesideB([] { return program(0, "LDM 1"); });
    // Taken alone, this block would be a complete program with nothing but its end, and a commit
    // would put it in place of the running one. The lost block 0 has to be remembered to prevent
    // that.
    EXPECT_EQ(program(LAST_BLOCK, "_END"), LADDER_FAILED) << "the plant would stand still";
    refusedBesideB([&] { return image(0); });
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(image(LAST_BLOCK), LADDER_FAILED) << "also when it is repeated";
    EXPECT_EQ(image(0), LADDER_DONE);
    EXPECT_EQ(image(LAST_BLOCK), LADDER_DONE);

    refusedBesideB([] { return parameters(0, {0}, {3}); });
    // Each value carries its own index, so the end of this list is useful without its beginning. A
    // program or an image is not.
    EXPECT_EQ(parameters(LAST_BLOCK, {0}, {4}), LADDER_DONE) << "values mean something alone";
}

TEST_F(OwnerTest, TablesThatComeAloneNeedNoCommit) {
    EXPECT_EQ(result(COMMAND_SAVE_MODES, wire(le16(300), std::uint8_t{0x0F})), LADDER_DONE);
    EXPECT_EQ(from(B, [] { return parameters(255, {0}, {1}); }), LADDER_DONE) << "nobody waits";
    EXPECT_EQ(commit(1), LADDER_DONE);
    EXPECT_EQ(nvol1131.ucSaveMode[6], 0x0F);

    IOSIniDownload(IO_BLOCKS);
    sender = A;
    const Bytes last = wire(le16(0xFFFF), std::uint8_t{'c'});
    // The first block carries two bytes, 'a' and 'b', because 0x6261 goes out with its low byte
    // first. B sees a size of 0 until the last block has come.
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, wire(le16(0), le16(0x6261)), 0), LADDER_DONE);
    EXPECT_EQ(from(B, [] { return number(COMMAND_PROJECT_IMAGE_SIZE); }), 0);
    sender = A;
    // The last block arrives twice at once and again 100 ms later, when the image may already be
    // in force. Each time it must count as a repetition: the size stays 3 and does not become 4 or
    // 1.
    for (int i = 0; i < 2; ++i) { // repeated
        EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, last), LADDER_DONE);
        RTOS_Sleep(i * 100);
    }
    EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, last), LADDER_DONE);
    EXPECT_EQ(from(B, [] { return number(COMMAND_PROJECT_IMAGE_SIZE); }), 3);
    EXPECT_EQ(command(COMMAND_PROJECT_IMAGE_READ, wire(le32(3))).data, (Bytes{'a', 'b', 'c'}));
    IOSEndDownload(IO_BLOCKS);
    expectFirstProject();

    sender = A;
    EXPECT_EQ(tags(0, 1, 50), LADDER_DONE);
    EXPECT_EQ(nvol1131.asTag1131[0].index, 0) << "a part of them is not in force";
    for (int i = 0; i < 2; ++i) // repeated
        EXPECT_EQ(tags(LAST_BLOCK, 51, 2), LADDER_DONE);
    RTOS_Sleep(100);
    EXPECT_EQ(wire(nvol1131.asTag1131[0].index, nvol1131.asTag1131[51].index),
              wire(be16(1), be16(52)));
    // A new list of one block replaces all 52 tags, so the second entry is empty again.
    EXPECT_EQ(tags(LAST_BLOCK, 7, 1), LADDER_DONE);
    RTOS_Sleep(100);
    EXPECT_EQ(wire(nvol1131.asTag1131[0].index, nvol1131.asTag1131[1].index),
              wire(be16(7), be16(0)));
}

TEST_F(OwnerTest, TablesBehindADownloadThatWasGivenUpAreInForce) {
    const auto savesAndImage = [](std::uint8_t pattern) {
        EXPECT_EQ(result(COMMAND_SAVE_MODES, wire(le16(300), pattern)), LADDER_DONE);
        EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, wire(le16(0), pattern), 0), LADDER_DONE);
        EXPECT_EQ(result(COMMAND_PROJECT_IMAGE, wire(le16(0xFFFF), pattern)), LADDER_DONE);
        // The result tells which tables are in force right after the commands, without a commit:
        // the save mode, the second byte of the image and its size.
        return wire(nvol1131.ucSaveMode[6], nvol1131.ucPgx[1], nvol1131.sVar1131.ulPgxSize);
    };
    const Bytes none = wire(std::uint8_t{0}, std::uint8_t{0}, be32(0));
    session("SECOND");
    program(0, "LDFF 0; STM 10241");
    program(255, "_END");
    EXPECT_EQ(savesAndImage(1), none) << "they belong to the download that is coming";
    // After this pause the download no longer holds back save modes and image, and they take
    // effect as they arrive. Tags are still held back.
    RTOS_Sleep(6'000);
    EXPECT_EQ(savesAndImage(2), wire(std::uint8_t{2}, std::uint8_t{2}, be32(2)));
    EXPECT_EQ(tags(LAST_BLOCK, 7, 1), LADDER_DONE);
    EXPECT_EQ(nvol1131.asTag1131[0].index, 0) << "the tool may be slow, and hosts write by tags";
    session("THIRD");
    result(COMMAND_PROJECT_IMAGE, wire(le16(0), std::uint8_t{0}), 0);
    result(COMMAND_SAVE_MODES, wire(le16(301), std::uint8_t{9}));
    EXPECT_EQ(nvol1131.ucSaveMode[6], 9);
    program(0, "LDFF 0; STM 10241");
    // The size is 2 although a block 0 was already sent after the session: a new block 0 begins
    // the image again. This time no pause comes before, and the tags below take effect too.
    EXPECT_EQ(savesAndImage(3), wire(std::uint8_t{3}, std::uint8_t{3}, be32(2)));
    EXPECT_EQ(tags(LAST_BLOCK, 7, 1), LADDER_DONE);
    EXPECT_EQ(nvol1131.asTag1131[0].index, 7);
    EXPECT_EQ(program(255, "_END"), LADDER_DONE) << "it may go on all the same";
    EXPECT_EQ(commit(3), LADDER_DONE);
    EXPECT_EQ(nvol1131.ucSaveMode[6], 3);
    EXPECT_EQ(running(5), assemble("LDFF 0; STM 10241; _END").words);

    sender = B;
    result(COMMAND_SEPARATE_LINK);
    session("THIRD");
    RTOS_Sleep(6'000);
    EXPECT_EQ(savesAndImage(4), wire(std::uint8_t{3}, std::uint8_t{3}, be32(2)))
        << "a download that ends with its link is never given up before";
}

TEST_F(OwnerTest, ChangesInQuickSuccessionWaitForALongScan) {
    pLadder->SetBackForeGroundTimes(3000, 10);
    RTOS_Sleep(100);
    for (std::uint32_t i = 1; i < 5; ++i) {
        EXPECT_EQ(parameters(255, {0}, {i}), LADDER_DONE) << i;
        // The commit is sent directly because commit() would sleep afterwards. Each new value thus
        // meets a commit that is still waiting for the scan, and it must be neither refused nor
        // lost.
        EXPECT_EQ(result(COMMAND_COMMIT, wire(le32(1))), LADDER_DONE) << i;
    }
    EXPECT_TRUE(pLadder->awaitActivation());
    EXPECT_EQ(nvol1131.LS[0], 4);
}

// --- commits -------------------------------------------------------------------------------------

TEST_F(DownloadTest, ACommitThatCannotBeTakenOverIsRefused) {
    const std::vector<std::uint16_t> wanted = assemble("LDFF 0; STM 8192; _END").words;
    session("A");
    program(255, "LDFF 0; STM 8192; _END");
    EXPECT_EQ(commit(1), LADDER_DONE);
    const auto buffer = nvol1131.sVar1131.ulActiveBuffer;
    EXPECT_EQ(commit(2), LADDER_DONE) << "repeated: nothing to take over";

    session("B");
    program(0, "LDM 1");
    // A refused commit changes nothing, so the stamp stays at 2 from the repeated commit. The
    // staged blocks stay as well, and the missing end alone makes the next attempt succeed.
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
    // The programs of B and then A have each changed the buffer, which leads back to the first
    // one. The commit of C brings no program and must not change it again.
    EXPECT_EQ(nvol1131.sVar1131.ulActiveBuffer, buffer);
    EXPECT_EQ(running(wanted.size()), wanted);
    EXPECT_EQ(nvol1131.LS[1], 10);
}

TEST_F(DownloadTest, TheNextDownloadWaitsForTheCommittedOne) {
    const auto commitNow = [] { EXPECT_EQ(result(COMMAND_COMMIT, wire(le32(1))), LADDER_DONE); };
    session("A");
    parameters(255, {1}, {10});
    commitNow();
    // commitNow does not sleep, so this session itself has to wait until the commit is in force.
    // That is why LS[1] can be checked at once.
    session("A");
    EXPECT_EQ(nvol1131.LS[1], 10);

    // While the function blocks are being configured no download is taken over.
    IOSIniDownload(IO_BLOCKS);
    parameters(255, {1}, {11});
    commitNow();
    // One confirmed commit is still waiting, and a new value or session would overwrite what it is
    // to bring into force. Both are refused until the function blocks are finished.
    EXPECT_EQ(parameters(255, {1}, {12}), LADDER_FAILED);
    EXPECT_EQ(session("A"), LADDER_FAILED);
    EXPECT_EQ(nvol1131.LS[1], 10);

    IOSEndDownload(IO_BLOCKS);
    RTOS_Sleep(100);
    EXPECT_EQ(session("A"), LADDER_DONE);
    EXPECT_EQ(nvol1131.LS[1], 11) << "a commit that was confirmed comes into force";
    parameters(255, {1}, {12});
    commit();

    IOSIniDownload(IO_BLOCKS);
    // Unlike the blocked download above, this one has no session: the last commit has closed the
    // one before.
    parameters(255, {1}, {13});
    commit();
    EXPECT_EQ(nvol1131.LS[1], 13) << "values alone do not wait for the function blocks";
    IOSEndDownload(IO_BLOCKS);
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
    // The request counts bytes, so 4 of them are LS[0]. It follows the commit without a pause and
    // must already show the new 5.
    EXPECT_EQ(command(COMMAND_READ_LS, wire(le32(4))).data, wire(le32(5)));

    parameters(255, {0}, {6});
    result(COMMAND_KEEP_B, wireList<le16>({10240, 10241}));
    program(255, "LDFF 0; STM 10240; _END");
    result(COMMAND_COMMIT, wire(le32(1)));
    // The mode is chosen right after a commit, while the program with STM 10241 may still be the
    // active one. If that program ran for even one scan, B[10241] would be on, and the list above
    // would keep it.
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(100);
    EXPECT_EQ(nvol1131.B[10240], BOOL_ON);
    EXPECT_EQ(nvol1131.B[10241], BOOL_OFF) << "the program before did not run";
}

TEST_F(DownloadTest, TagsReplaceThoseOfTheDownloadBefore) {
    // The array type makes the compiler insist on names of exactly 16 characters, padded with
    // blanks; the 17th is the closing zero, which is not sent.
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
    // The repeated block 0 is counted once, so this tag is the third and not the fifth.
    EXPECT_EQ(std::string(nvol1131.asTag1131[2].name, 16), "PRESSURE        ");
    EXPECT_EQ(nvol1131.asTag1131[2].index, 3);
    EXPECT_EQ(nvol1131.asTag1131[2].type, DATA_LS);

    session("A");
    pLadder->DownloadTag({}, 255, second);
    commit();
    EXPECT_EQ(nvol1131.asTag1131[0].index, 3);
    // The shorter list also clears the places behind it; their names become blanks.
    EXPECT_EQ(std::string(nvol1131.asTag1131[1].name, 16), std::string(16, ' '));
}

} // namespace
