// The 1131 flexible block between a running ladder and other blocks.

#include "TestProgram.h"
#include "Wire.h"
#include <1131/Assembler.h>
#include <1131/Datum.h>
#include <1131/LadderHW.h>
#include <APShell/Links.h>
#include <APShell/Shell.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/Mirrored.h>
#include <blocks/ResourceBlock.h>
#include <rackio/ModuleBus.h>

#include <gtest/gtest.h>

using namespace blocks;
using namespace ladder;

namespace {

constexpr std::uint8_t SLOT = LADDER_BLOCK_SLOT;
// MODE is the relative index of the mode; its subindex 1 takes the wanted mode.
constexpr std::uint16_t FIRST = FIRST_LADDER_PARAMETER, MODE = 5;
// The same first parameter as an OD index, which links need; reads and writes take the relative
// one.
constexpr std::uint16_t FIRST_INDEX = FIRST_FLEXIBLE_INDEX + FIRST;

using Counts = std::array<std::uint32_t, 8>;
using Data = std::vector<Datum>;

// Consecutive data of one kind: series(DATA_BOOL, 10, 3) gives the bools 10, 11 and 12.
Data series(DataKind kind, std::uint16_t first, std::size_t count) {
    Data data;
    while (data.size() < count)
        data.push_back({kind, first++});
    return data;
}

// Starts a cold module with a running ladder and an 1131 block for each test. The tests download a
// configuration, set ladder data or parameters by hand, let the block execute with scans between,
// and look at the other side. The block's own mode is left to them, so values can be prepared
// before setMode().
class LadderBlock : public testing::Test {
protected:
    LadderBlock() {
        IMBInit();
        redundancy().RedundancyFirstStartUp();
        connectToBlocks();
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
        FBFirstTime();
        FBInstantiate(k1131Block.ddItem);
        pLadder->ChooseMode(RunMode::Run);
        setMode(0, AUTO);
    }

    // The answer is not looked at, so a test must see from the block whether a download was taken.
    static void command(LadderCommandCode code, const Bytes& data) {
        pLadder->GeneralCommand({}, 0, LAST_BLOCK, wire(code) + data);
    }
    // The counts are DI, DO, AI and AO, then records of 64 bits in and out, then records of 16
    // values in and out. Each list holds the data of the single parameters, then their failure
    // flags, then the data of the records.
    static void download(const Counts& n, const Data& digital, const Data& analog,
                         std::uint32_t deviceType = 0x77) {
        command(COMMAND_IO_COUNTS, wireList<le32>({n[0], n[1], n[2], n[3], 0x8500, 2, deviceType,
                                                   0x1234, 5, 6, n[4], n[5], n[6], n[7], 0x8501}));
        for (const auto& [code, data] :
             {std::pair(COMMAND_DIGITAL_LOCATORS, digital), {COMMAND_ANALOG_LOCATORS, analog}}) {
            Bytes list;
            for (const Datum& datum : data)
                list = list + wire(le16(datum.index), datum.kind);
            command(code, list);
        }
        pLadder->commitDownload({}, 0);
        // The commit alone does not put the new binding in force, and the tests go on to use it at
        // once.
        ASSERT_TRUE(pLadder->awaitActivation());
    }
    /// 2 DI, 1 DO, 1 AI, 1 AO; the failure flags are the bools from 10 on, and LD 0.
    static void downloadUsual() {
        // Bools 10, 11 and 12 are the flags of bool 0, point 3 and bool 2, in that order. LD 0
        // belongs to the AI in LS 1 and bool 14 to the AO in LS 0.
        download({2, 1, 1, 1},
                 Data{{DATA_BOOL, 0}, {DATA_POINT, 3}, {DATA_BOOL, 2}} + series(DATA_BOOL, 10, 3),
                 {{DATA_LS, 1}, {DATA_LS, 0}, {DATA_LD, 0}, {DATA_BOOL, 14}});
    }

    /// DI, DO, AI and AO by their data, without failure flags.
    static void bind(const Data& di, const Data& dO, const Data& ai, const Data& ao,
                     std::uint32_t deviceType = 0x77) {
        const auto size = [](const Data& data) { return static_cast<std::uint32_t>(data.size()); };
        Data digital = di + dO, analog = ai + ao;
        // The empty data appended here stand where the failure flags are expected, one for each
        // datum.
        digital.resize(2 * digital.size());
        analog.resize(2 * analog.size());
        download({size(di), size(dO), size(ai), size(ao)}, digital, analog, deviceType);
    }

    // Executes the block too, as the wanted mode takes effect only then.
    static void setMode(std::uint8_t slot, std::uint8_t mode) {
        EXPECT_EQ(writeParameter(slot, MODE, 1, bits8{mode}), WRITE_DONE);
        cycle(slot);
    }
    /// Executions with scans between them, until a value has gone there and back.
    static void cycle(std::uint8_t slot = SLOT) {
        // One execution hands the inputs over, the scans in the pause work on them, and a later
        // execution fetches the outputs.
        for (int i = 0; i < 3; ++i) {
            RTOS_Sleep(100);
            FbkApExecuteFunctionBlock(slot);
        }
    }
    template <typename T>
    static T read(std::uint16_t relativeIndex, std::uint8_t slot = SLOT) {
        T value{};
        EXPECT_TRUE(readParameter(slot, relativeIndex, SUB_WHOLE, value));
        return value;
    }
    // The local end is the output and the remote end the input, also between two blocks of the
    // same module.
    static void link(std::uint16_t number, std::uint16_t output, std::uint16_t input) {
        const LinkObject object{
            .localIndex = output, .remoteIndex = input, .service = LinkService::Local};
        EXPECT_TRUE(FBWriteLinkObject(FIRST_LINK_INDEX + number, SUB_WHOLE, wire(object)));
    }
};

TEST_F(LadderBlock, CarriesValuesWithTheirStatusBothWaysInAutoOnly) {
    downloadUsual();
    const auto header = read<BlockHeader>(0);
    // 18 parameters are the 13 that the block has without any data and the 5 of this download. The
    // other numbers come from the counts command.
    EXPECT_EQ(wire(header.numberOfParameters, header.profile, ulRManufId, uiRDevType),
              wire(be16(18), be16(0x8500), be32(0x1234), be16(0x77)));
    EXPECT_EQ(read<DiscreteStatus>(FIRST + 2).status, 0x83);

    nvol1131.LS[0] = 7;
    // Bool 12 is the failure flag of the output in bool 2, so that output must arrive as bad but
    // with its value.
    nvol1131.B[2] = nvol1131.B[12] = BOOL_ON;
    writeParameter(SLOT, FIRST, SUB_WHOLE, DiscreteStatus{GOOD, 1});
    writeParameter(SLOT, FIRST + 1, SUB_WHOLE, DiscreteStatus{0x1C, 1});
    writeParameter(SLOT, FIRST + 3, SUB_WHOLE, FloatStatus{UNCERTAIN, 12.7f});
    setMode(SLOT, MAN);
    // In MAN the input stays in the block, though it was written as 1.
    EXPECT_EQ(nvol1131.B[0], BOOL_OFF);
    setMode(SLOT, AUTO);
    // 65283 is the OD index of the AO, FIRST + 4. The bytes are status 0x80 and 7.0 as a
    // big-endian float, taken from LS 0.
    EXPECT_EQ(wire(read<FloatStatus>(FbsGetRelativeIndex(65283))), (Bytes{0x80, 0x40, 0xE0, 0, 0}));
    EXPECT_EQ(wire(read<DiscreteStatus>(FIRST + 2)), (Bytes{0, 1}));
    // The good input leaves its flag, bool 10, off. The second input sets bit 3 of the points,
    // which makes 8, and its status 0x1C sets bool 11.
    EXPECT_EQ(wire(nvol1131.B[0], nvol1131.B[10], nvol1131.sPoint[0].bits, nvol1131.B[11]),
              (Bytes{BOOL_ON, BOOL_OFF, 8, BOOL_ON}));
    // 12.7 is cut to 12 on its way into an integer. A flag that is no bool receives the status
    // itself.
    EXPECT_EQ(wire(nvol1131.LS[1], nvol1131.LD[0]), wire(be32(12), be32(UNCERTAIN)));
    // In AUTO the output belongs to the ladder. FIRST + 5 is one past the last parameter.
    EXPECT_EQ(writeParameter(SLOT, FIRST + 4, 2, befloat{1}), WRITE_WRONG_MODE);
    EXPECT_EQ(writeParameter(SLOT, FIRST + 5, 2, befloat{1}), WRITE_BAD_INDEX);

    pLadder->FreezeIn(true);
    pLadder->FreezeOut(true);
    // LS 0 would go out as 8 and LS 1 would be overwritten with 12 if either direction were not
    // frozen.
    nvol1131.LS[0] = nvol1131.LS[1] = 8;
    cycle();
    EXPECT_EQ(read<FloatStatus>(FIRST + 4).value, 7);
    EXPECT_EQ(nvol1131.LS[1], 8);
    // Leaving service shows even while the values are frozen.
    setMode(SLOT, OOS);
    EXPECT_EQ(read<FloatStatus>(FIRST + 4).status, 0x1C);
}

TEST_F(LadderBlock, CarriesRecordsOf64BitsAnd16Values) {
    // A record takes 65 locators: one for its status, then one for each bit. Bit n is therefore
    // bool 100 + n.
    Data in = Data{{DATA_LS, 99}} + series(DATA_BOOL, 100, 64);
    in[3] = {}; // a gap shifts nothing
    // The output record has its flag in bool 199 and its bits from bool 200 on. Bools 300 to 315
    // are the flags of the 16 inputs, 316 to 331 those of the outputs.
    download({0, 0, 0, 0, 1, 1, 1, 1}, in + series(DATA_BOOL, 199, 65),
             series(DATA_FD, 0, 16) + series(DATA_FS, 0, 16) + series(DATA_BOOL, 300, 32));
    // 0x0C sets bits 2 and 3, and the last byte sets bit 63. Bit 2 falls into the gap.
    writeParameter(SLOT, FIRST, SUB_WHOLE, Discrete64{.bits = {0x0C, 0, 0, 0, 0, 0, 0, 0x80}});
    // Subindex 2 is the status of the whole record, 3 to 18 those of the values, and 19 to 34 the
    // values. So 18 and 34 are status and value of the last one.
    writeParameter(SLOT, FIRST + 2, 2, std::uint8_t{GOOD});
    writeParameter(SLOT, FIRST + 2, 18, std::uint8_t{GOOD});
    writeParameter(SLOT, FIRST + 2, 34, befloat{2.5f});
    // Bool 209 is bit 9 of the output record, hence 2 in its second byte. Bool 317 marks analog
    // output 1 as bad.
    nvol1131.B[209] = nvol1131.B[317] = BOOL_ON;
    nvol1131.FS[15] = 4;
    setMode(SLOT, AUTO);

    // Bool 99 stays off because the first locator names LS 99, not the bool of that number.
    EXPECT_EQ(wire(nvol1131.B[99], nvol1131.B[102], nvol1131.B[103], nvol1131.B[163]),
              (Bytes{BOOL_OFF, BOOL_OFF, BOOL_ON, BOOL_ON}));
    EXPECT_EQ(wire(read<Discrete64>(FIRST + 1)), (Bytes{0, 0, 0, GOOD, 0, 2, 0, 0, 0, 0, 0, 0}));
    // Input 14 never got a good status, so its flag is on; input 15 did, so its flag is off.
    EXPECT_EQ(wire(nvol1131.FD[15], nvol1131.B[314], nvol1131.B[315]),
              wire(befloat{2.5f}, BOOL_ON, BOOL_OFF));
    EXPECT_EQ(writeParameter(SLOT, FIRST + 3, 34, befloat{9}), WRITE_DONE) << "without effect";
    const auto out = read<Analog16>(FIRST + 3);
    // The ladder's 4 from FS 15 has replaced the 9 that was written.
    EXPECT_EQ(wire(out.status, out.statuses[0], out.statuses[1], out.values[15]),
              wire(GOOD, GOOD, std::uint8_t{0}, befloat{4}));

    writeInternally(SLOT, FIRST + 2, std::uint8_t{BAD_NOT_CONNECTED});
    cycle();
    // The status of value 15 itself is still good, so the flag can only come from the record's.
    EXPECT_EQ(nvol1131.B[315], BOOL_ON) << "the status of the whole record";
}

/// As the program's coils do. What its outputs and contacts read has no value from the ladder.
TEST_F(LadderBlock, GivesValuesToThePointsOfItsInputs) {
    // Points 0 and 1 are the DI and the DO, 2 and 3 their flags; 4 and 5 are the flags of the AI
    // and the AO.
    download({1, 1, 1, 1}, series(DATA_POINT, 0, 4),
             {{DATA_LS, 1}, {DATA_LS, 0}, {DATA_POINT, 4}, {DATA_POINT, 5}});
    TestProgram("LDC 10; ANDPEC 11; STC 12; STNC 13; STRC 14; STSC 15; STPEC 16; STNEC 17; STM 3");
    // 0x15 is bits 0, 2 and 4: the input and the flags of the inputs, which the block writes.
    // Points 1, 3 and 5 are only read by it.
    EXPECT_EQ(ladderSide.pointsWithValue(0), 0x15);
    // The first digit of a point names the group and the second the bit. The coils 12 to 17 give
    // bits 2 to 7, which is 0xFC; the contacts 10 and 11 give none.
    EXPECT_EQ(ladderSide.pointsWithValue(1), 0xFC);
}

TEST_F(LadderBlock, LinksReachAPidAndEndWhereTheKindChanges) {
    downloadUsual();
    const std::uint8_t pid = FBInstantiate(kPidBlock.ddItem).value();
    const std::uint16_t in = kPidBlock.indexOf(names::IN), out = kPidBlock.indexOf(names::OUT);
    // The AO feeds the PID's input, and the PID's output feeds the AI.
    link(0, 65283, FbsGetIdxFromPosAndRelIdx(pid, in));
    link(1, FbsGetIdxFromPosAndRelIdx(pid, out), 65282);
    EXPECT_EQ(writeParameter(SLOT, FIRST + 3, 2, befloat{1}), WRITE_BAD_INDEX) << "it is linked";
    // The PID is not put in AUTO, so its output keeps the 40 written here.
    writeParameter(pid, out, 2, befloat{40});
    for (const std::uint8_t fast : {0, 1}) {
        ucFastSchedule = fast;
        downloadUsual(); // the same counts change nothing
        // Another value in each pass, and a cleared target, so that nothing left from the pass
        // before can satisfy the checks.
        nvol1131.LS[0] = 7 + fast;
        nvol1131.LS[1] = 0;
        setMode(SLOT, AUTO);
        cycle(pid);
        EXPECT_EQ(wire(read<FloatStatus>(in, pid)), wire(FloatStatus{GOOD, 7.0f + fast}));
        EXPECT_EQ(nvol1131.LS[1], 40);
    }
}

TEST_F(LadderBlock, KeepsValueStatusAndLinksOfAParameterAtItsDatum) {
    // The parameters from FIRST on are the DI, the DO, the AI and the AO, one each.
    bind({{DATA_BOOL, 5}}, {{DATA_BOOL, 6}}, {{DATA_LS, 1}}, {{DATA_LS, 0}});
    const std::uint8_t pid = FBInstantiate(kPidBlock.ddItem).value();
    const std::uint16_t in = kPidBlock.indexOf(names::IN), out = kPidBlock.indexOf(names::OUT);
    link(0, FIRST_INDEX + 3, FbsGetIdxFromPosAndRelIdx(pid, in));
    link(1, FbsGetIdxFromPosAndRelIdx(pid, out), FIRST_INDEX + 2);
    writeParameter(pid, out, 2, befloat{40});
    writeParameter(SLOT, FIRST, SUB_WHOLE, DiscreteStatus{GOOD, 1});
    nvol1131.LS[0] = 7;
    setMode(SLOT, AUTO);
    cycle(pid);

    // All that are there move, and others stand where they were.
    for (const std::uint8_t fast : {0, 1}) {
        ucFastSchedule = fast;
        const std::uint16_t more = 1 + fast;
        // The old datum comes last in its group, behind 1 and then 2 new ones. The DI moves to
        // FIRST + more and the AI to FIRST + 2 + 3 * more, which is FIRST + 5 and then FIRST + 8.
        bind(series(DATA_BOOL, 50, more) + Data{{DATA_BOOL, 5}},
             series(DATA_BOOL, 60, more) + Data{{DATA_BOOL, 6}},
             series(DATA_FS, 50, more) + Data{{DATA_LS, 1}},
             series(DATA_FS, 60, more) + Data{{DATA_LS, 0}});
        nvol1131.LS[1] = 0;
        // The 1131 block has not executed since the download, so the PID can only get the value
        // that moved along with the parameter.
        FbkApExecuteFunctionBlock(pid); // the first to execute after the download
        // The second pass finds 8, which the first pass has put into LS 0 below.
        EXPECT_EQ(wire(read<FloatStatus>(in, pid)), wire(FloatStatus{GOOD, 7.0f + fast}));
        EXPECT_EQ(wire(read<DiscreteStatus>(FIRST + more)), (Bytes{GOOD, 1}));
        EXPECT_TRUE(CheckInputLinked(SLOT, FIRST + 2 + 3 * more));
        nvol1131.LS[0] = 8 + fast;
        cycle();
        cycle(pid);
        EXPECT_EQ(wire(nvol1131.LS[1], nvol1131.B[5]), wire(be32(40), BOOL_ON));
        EXPECT_EQ(read<FloatStatus>(in, pid).value, 8.0f + fast);
    }

    // A new datum takes the links over of one that is gone, in its place alone.
    bind({}, {}, {{DATA_LS, 1}}, {{DATA_FS, 60}, {DATA_FS, 61}, {DATA_FS, 4}});
    nvol1131.FS[4] = 3;
    cycle();
    cycle(pid);
    EXPECT_EQ(wire(read<FloatStatus>(in, pid)), wire(FloatStatus{GOOD, 3}));
    // With one output left there is no third place. FS 5 stands first, where no link was, so the
    // PID's input loses its source.
    bind({}, {}, {{DATA_LS, 1}}, {{DATA_FS, 5}});
    cycle();
    cycle(pid);
    EXPECT_EQ(read<FloatStatus>(in, pid).status, BAD_NOT_CONNECTED);
    EXPECT_FALSE(CheckInputLinked(SLOT, FIRST + 1));
}

TEST_F(LadderBlock, FollowsItsDataThroughProjectsWithoutDeviceType) {
    constexpr std::uint32_t NONE = 0;
    // The link is made for LS 0; LS 1 is only there to change places with it.
    const Datum one{DATA_LS, 0}, other{DATA_LS, 1};
    bind({}, {}, {}, {one, other});
    const std::uint8_t pid = FBInstantiate(kPidBlock.ddItem).value();
    const std::uint16_t in = kPidBlock.indexOf(names::IN);
    link(0, FIRST_INDEX, FbsGetIdxFromPosAndRelIdx(pid, in));
    nvol1131.LS[0] = 7;
    setMode(SLOT, AUTO);
    const auto value = [&] {
        cycle();
        cycle(pid);
        return read<FloatStatus>(in, pid);
    };
    // The count is the same as before, and so the block goes on without a device type and the link
    // follows LS 0 to the second place.
    bind({}, {}, {}, {other, one}, NONE);
    EXPECT_EQ(wire(value()), wire(FloatStatus{GOOD, 7}));
    EXPECT_TRUE(isLadderBlockDeclared());

    // Three outputs instead of two, again without a device type: now the block goes out of
    // service.
    bind({}, {}, {}, {one, other, {DATA_LS, 2}}, NONE);
    EXPECT_EQ(value().status, BAD_OUT_OF_SERVICE);
    // LS 0 is third now. That the PID gets its 7 again shows that the link outlived the rest.
    bind({}, {}, {}, {{DATA_LS, 2}, other, one});
    EXPECT_EQ(wire(value()), wire(FloatStatus{GOOD, 7}));
}

TEST_F(LadderBlock, HasUpTo256ParametersOfItsOwn) {
    // 200 and 56 make 256; with the block's 13 others that is 269, and 268 is the last relative
    // index.
    download({200, 0, 0, 56}, {}, {});
    setMode(SLOT, AUTO);
    EXPECT_EQ(read<BlockHeader>(0).numberOfParameters, 269);
    EXPECT_EQ(read<FloatStatus>(268).status, GOOD);

    // One more than allowed. The block keeps only its own 13 parameters and reports a
    // configuration error, rather than taking part of the data.
    download({201, 0, 0, 56}, {}, {});
    cycle();
    EXPECT_EQ(read<BlockHeader>(0).numberOfParameters, 13);
    EXPECT_TRUE(read<bits16>(6) & ERR_CONFIGURATION);
}

TEST_F(LadderBlock, CountsFromThePartnerDoNotReachBeyondTheImage) {
    downloadUsual();
    setMode(SLOT, AUTO);
    for (const std::uint16_t outputs : {17, 60000}) {
        // Set directly in the block's counts, past the checks of a download.
        sFfbNumIO.MAO = outputs;
        cycle();
        EXPECT_TRUE(read<bits16>(6) & ERR_CONFIGURATION);
        // After the 5 single parameters, this is the place of the 17th record of outputs.
        EXPECT_EQ(writeParameter(SLOT, FIRST + 5 + 16, 34, befloat{9}), WRITE_BAD_INDEX);
    }
}

TEST_F(LadderBlock, RestsUnderAProjectThatDoesNotDeclareIt) {
    downloadUsual();
    setMode(SLOT, AUTO);
    // Neither data nor a device type: the block is not declared.
    download({}, {}, {}, 0);
    cycle();
    // The old parameters can still be read, but as out of service.
    EXPECT_EQ(read<FloatStatus>(FIRST + 4).status, 0x1C);

    ASSERT_EQ(FBDelete(SLOT), Deletion::Done);
    // Uses up every slot that other blocks may have, until no more can be made.
    while (FBInstantiate(kDiBlock.ddItem)) {
    }
    EXPECT_EQ(FBInstantiate(k1131Block.ddItem), SLOT) << "its slot was kept free";
}

/// The output follows the input, by way of a relay that only the last rung sets.
TEST_F(LadderBlock, GivesNoOutputFromBeforeARestart) {
    downloadUsual();
    // The input reaches bool 30 at the end of one scan and the output in bool 2 only in the next,
    // so a single scan after the restart would give a stale output.
    TestProgram("LDM 30; STM 2; LDM 0; STM 30");
    pLadder->programReplaced();
    setMode(SLOT, AUTO);
    // Restarts the blocks, clears output and relay, and allows a single execution before the
    // output is read.
    const auto outputAfterRestart = [](std::uint8_t input) {
        FBPowerUp();
        writeParameter(SLOT, FIRST, SUB_WHOLE, DiscreteStatus{GOOD, input});
        nvol1131.B[2] = nvol1131.B[30] = BOOL_OFF;
        FbkApExecuteFunctionBlock(SLOT);
        return read<DiscreteStatus>(FIRST + 2).value;
    };
    // The 1 twice, then 0 and 1, so that both keeping and changing the output are seen.
    for (const std::uint8_t input : {1, 1, 0, 1})
        EXPECT_EQ(outputAfterRestart(input), input);

    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    const std::uint32_t before = RTOS_GetTicks();
    // The input is 0 and bool 2 is cleared, so the 1 is the output kept from before the restart.
    EXPECT_EQ(outputAfterRestart(0), 1) << "a stopped ladder gives none";
    // No tick has passed: the block does not wait for scans that a stopped ladder will not make.
    EXPECT_EQ(RTOS_GetTicks(), before);
}

/// A motor that was switched off there does not start again before the ladder says so.
TEST_F(LadderBlock, ReturnsToAutoWithWhatWasSwitchedByHand) {
    // One DO, one AO and one record of 64 outputs. The two empty data are the flags of the DO and
    // of the record, and bool 100 is bit 0 of the record.
    download({0, 1, 0, 1, 0, 1}, Data{{DATA_BOOL, 2}, {}, {}} + series(DATA_BOOL, 100, 64),
             {{DATA_LS, 0}, {}});
    nvol1131.LS[0] = 7;
    const auto outputs = [] {
        return wire(read<DiscreteStatus>(FIRST), read<FloatStatus>(FIRST + 1),
                    read<Discrete64>(FIRST + 2).status, read<Discrete64>(FIRST + 2).bits[0]);
    };
    const auto ofLadder =
        wire(DiscreteStatus{GOOD, 1}, FloatStatus{GOOD, 7}, GOOD, std::uint8_t{1});
    // Only the discrete outputs keep what was set by hand. The analog one shows the ladder's 7 at
    // once, not the 9 written in MAN, and the status is good again though BAD was written.
    const auto byHand = wire(DiscreteStatus{GOOD, 0}, FloatStatus{GOOD, 7}, GOOD, std::uint8_t{0});
    // Four cases: with and without a rest of the block, each with a running and with a stopped
    // ladder.
    for (const bool rests : {false, true})
        for (const RunMode ladder : {RunMode::Run, RunMode::Stop}) {
            pLadder->ChooseMode(RunMode::Run);
            nvol1131.B[2] = nvol1131.B[100] = BOOL_ON; // a stop has switched them off
            setMode(SLOT, AUTO);
            ASSERT_EQ(outputs(), ofLadder);
            pLadder->ChooseMode(ladder);
            setMode(SLOT, MAN);
            writeParameter(SLOT, FIRST, SUB_WHOLE, DiscreteStatus{BAD, 0});
            writeParameter(SLOT, FIRST + 1, 2, befloat{9});
            writeParameter(SLOT, FIRST + 2, SUB_WHOLE, Discrete64{});
            if (rests)
                restFunctionBlock(SLOT);
            // Not by setMode(), whose further executions and scans would hide what the first
            // execution gives out.
            writeParameter(SLOT, MODE, 1, bits8{AUTO});
            FbkApExecuteFunctionBlock(SLOT);
            EXPECT_EQ(outputs(), byHand);
            cycle();
            // After further scans a running ladder takes the outputs back, whereas a stopped one
            // leaves them as they were.
            EXPECT_EQ(outputs(), ladder == RunMode::Run ? ofLadder : byHand);
        }
}

/// It would hand 0 as a good value to a motor that runs.
TEST_F(LadderBlock, HasNoGoodOutputWhenItIsNewBeforeTheLadderGivesIt) {
    downloadUsual();
    ASSERT_EQ(FBDelete(SLOT), Deletion::Done);
    // Bound while there is no block, so the new one has no earlier outputs to go on with.
    bind({}, {{DATA_BOOL, 5}}, {}, {{DATA_FS, 0}});
    nvol1131.B[5] = BOOL_ON;
    ASSERT_EQ(FBInstantiate(k1131Block.ddItem), SLOT);
    writeParameter(SLOT, MODE, 1, bits8{AUTO});
    FbkApExecuteFunctionBlock(SLOT);
    // The first execution stays in MAN, though AUTO is wanted.
    EXPECT_EQ(read<ModeBlock>(MODE).actual, MAN);
    FbkApExecuteFunctionBlock(SLOT);
    // No scan was let through between the two executions, so bool 5 does not count yet although it
    // is on.
    EXPECT_EQ(read<DiscreteStatus>(FIRST).status, BAD);
    EXPECT_EQ(read<FloatStatus>(FIRST + 1).status, BAD);
    cycle();
    EXPECT_EQ(wire(read<DiscreteStatus>(FIRST)), (Bytes{GOOD, 1}));
}

/// Another host's tool may delete the block and make it anew.
TEST_F(LadderBlock, GoesOnWithTheLadderSDiscreteOutputsWhenItIsMadeAnew) {
    bind({}, {{DATA_BOOL, 5}}, {}, {});
    nvol1131.B[5] = BOOL_ON;
    setMode(SLOT, AUTO);
    cycle();
    // No scan follows from here on, so the output of the new block can only be what was kept.
    pLadder->ChooseMode(RunMode::Stop);
    setMode(SLOT, OOS);
    ASSERT_EQ(FBDelete(SLOT), Deletion::Done);
    ASSERT_EQ(FBInstantiate(k1131Block.ddItem), SLOT);
    setMode(SLOT, AUTO);
    EXPECT_EQ(wire(read<DiscreteStatus>(FIRST)), (Bytes{GOOD, 1}));
}

/// The STANDBY's ladder has other ones from before the stop.
TEST_F(LadderBlock, GoesOnWithItsOutputsInAPartnerWhoseLadderIsStopped) {
    bind({}, {{DATA_BOOL, 5}}, {}, {{DATA_FS, 0}});
    nvol1131.FS[0] = 7;
    setMode(SLOT, AUTO);
    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    // Stands for the partner's own state: discrete output on and no analog value, both unlike the
    // block's 0 and 7.
    nvol1131.sMirrorVars.discrete = {};
    nvol1131.sMirrorVars.discrete[0].value = 1;
    nvol1131.sMirrorVars.analog = {};
    ASSERT_TRUE(FBInstantiate(kHcBlock.ddItem));
    // Takes the outputs from the block, against what the ladder's side holds.
    putBackOutputs();
    cycle();
    EXPECT_EQ(wire(read<DiscreteStatus>(FIRST)), (Bytes{GOOD, 0}));
    EXPECT_EQ(wire(read<FloatStatus>(FIRST + 1)), wire(FloatStatus{GOOD, 7}));
}

/// A controller would take 0 for its setpoint. A discrete one is off.
TEST_F(LadderBlock, HasNoAnalogOutputBeforeTheLadderGivesIt) {
    bind({}, {}, {}, {{DATA_FS, 0}});
    setMode(SLOT, AUTO);
    cycle();
    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    // Set after the stop, so no scan has given it, and the 70 must not go out as a good value.
    nvol1131.FS[1] = 70;
    bind({}, {{DATA_BOOL, 5}}, {}, {{DATA_FS, 0}, {DATA_FS, 1}});
    cycle();
    // The new discrete output has no value from the ladder either, but shows 0x83 rather than BAD.
    EXPECT_EQ(read<DiscreteStatus>(FIRST).status, 0x83);
    // FS 0 was given before the stop and stays good through the new binding.
    EXPECT_EQ(read<FloatStatus>(FIRST + 1).status, GOOD);
    EXPECT_EQ(read<FloatStatus>(FIRST + 2).status, BAD);
    pLadder->ChooseMode(RunMode::Run);
    cycle();
    EXPECT_EQ(wire(read<FloatStatus>(FIRST + 2)), wire(FloatStatus{GOOD, 70}));
}

TEST_F(LadderBlock, NeverWaitsForAScan) {
    pLadder->SetBackForeGroundTimes(40, 0);
    // Bool 20 takes the input at the start of the scan, and the last rung sets bool 21 if the
    // input is on while bool 20 is off. Bool 21 is only ever set, so one change within a scan
    // would stay visible.
    std::string text = "LDM 0; STM 20";
    for (int i = 0; i < 60; ++i)
        text += "; LDFF 0";
    const auto words = assemble(text + "; LDM 0; ANDNM 20; STSM 21; _END").words;
    // Only staged here; the commit in downloadUsual() activates it together with the binding.
    pLadder->DownloadProg({}, LAST_BLOCK, std::vector<le16>(words.begin(), words.end()));
    downloadUsual();
    setMode(SLOT, AUTO);
    writeParameter(SLOT, FIRST, SUB_WHOLE, DiscreteStatus{GOOD, 1});
    const std::uint32_t before = RTOS_GetTicks();
    FbkApExecuteFunctionBlock(SLOT);
    // The same tick as before the call: the execution did not wait for the long scan to end.
    EXPECT_EQ(RTOS_GetTicks(), before);
    // Long enough for the slow program to get through whole scans with the new input.
    RTOS_Sleep(6000);
    EXPECT_EQ(nvol1131.B[20], BOOL_ON);
    EXPECT_EQ(nvol1131.B[21], BOOL_OFF) << "the input changed within a scan";
}

} // namespace
