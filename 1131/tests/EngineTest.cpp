// The engine on a rack: scans in its own thread, run modes, downloads and restarts.

#include "Engine.h"
#include <1131/Mirrored.h>
#include <rackio/Downloads.h>
#include <rackio/ScanOwner.h>

#include <cmath>
#include <cstring>

using namespace ladder;

namespace {

// The scan thread reads and writes this memory while a test runs, so the tests sleep for some
// scans between a change here and the look at its result.
auto& B = nvol1131.B;

// The kind has to go through the constructor, because EngineTest builds the rack and starts the
// bus and the redundancy there, before a test's body runs.
struct RemoteEngineTest : EngineTest {
    RemoteEngineTest() : EngineTest(backplane::Kind::Remote) {}
};

TEST_F(EngineTest, AnOnDelayRunsAfterItsDownload) {
    start();
    StagedDownload& staged = startDownload();
    stage("LDFF 0; STM 10240; _TONr 10240,10241,0,0; _END");
    // The preset of 1000 lies between the two looks at the timer: 200 ms after the start B[10241]
    // is still off, and after 200 + 1300 = 1500 ms it is on. LD[0] then stands at 1000, so the
    // elapsed time stops at the preset.
    staged.LS.put(0, 1000);
    staged.keepB.set(10240);
    staged.keepB.set(10241);
    commit();
    EXPECT_EQ(pLadder->CheckRun(), ladder::RunState::Stopped);
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(200);
    EXPECT_EQ(pLadder->CheckRun(), ladder::RunState::Running);
    EXPECT_EQ(B[10240], BOOL_ON);
    EXPECT_EQ(B[10241], BOOL_OFF);
    RTOS_Sleep(1300);
    EXPECT_EQ(B[10241], BOOL_ON);
    EXPECT_EQ(nvol1131.LD[0], 1000);
}

TEST_F(EngineTest, OutputsFollowTheModes) {
    start();
    // Bit n of byte 2 belongs to output 100 + n, so 0x05 is the save value that switches on 100
    // and 102. The program drives 103 and 107 instead, which shows who is in charge of the
    // outputs.
    startDownload().ucSaveMode[2] = 0x05;
    stage("LDC 3; STC 103; LDFF 0; STC 107; _END"); // output 7 is always on
    commit();
    pLadder->ChooseMode(RunMode::Run);
    input(3, true);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(103));
    EXPECT_FALSE(output(102));

    pLadder->FreezeIn(true);
    RTOS_Sleep(100);
    input(3, false);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(103)) << "inputs are frozen";
    // The outputs have to be frozen before the inputs are released. In the other order the program
    // could read input 3 as off and clear output 103 before the freeze.
    pLadder->FreezeOut(true);
    pLadder->FreezeIn(false);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(103)) << "outputs are frozen";
    pLadder->FreezeOut(false);
    RTOS_Sleep(100);
    EXPECT_FALSE(output(103));

    // Save mode takes over the points that the program writes, too: 107 goes off although its save
    // value is just a 0 bit. When the mode ends, the program's value returns.
    pLadder->SaveMode(true);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(100) && output(102));
    EXPECT_FALSE(output(107));
    pLadder->SaveMode(false);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(107));

    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(100) && output(102)) << "a stopped program leaves its save values";
    EXPECT_FALSE(output(107));
}

TEST_F(EngineTest, OutputsThatAStoppedProjectBringsBackAreOff) {
    start();
    startDownload();
    stage("LDFF 0; STC 103; _END");
    commit();
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(103));
    // The first round leaves groups 2 and 3 unconfigured, the second one makes them inputs. Either
    // way the project in between has no outputs there.
    for (const bool asInputs : {false, true}) {
        StagedDownload& without = startDownload();
        for (const int group : {2, 3}) {
            without.sPoint[group].configured = asInputs ? FLAG_ON : FLAG_OFF;
            without.sPoint[group].input = without.sPoint[group].configured;
        }
        stage("_END");
        commit();
        pLadder->ChooseMode(RunMode::Stop);
        RTOS_Sleep(100);
        // Bit 3 is output 103. startDownload() asks to retain all eight points of groups 2 and 3,
        // so the retain mask alone would carry this bit into the next project and switch an output
        // on in a stopped engine.
        nvol1131.sPoint[2].bits = 0x08; // as read there
        startDownload();
        stage("LDFF 0; STC 103; _END");
        commit();
        EXPECT_EQ(nvol1131.sPoint[2].bits, 0) << asInputs;
    }
}

TEST_F(EngineTest, TheLastScanOfAStoppedProgramRunsWithItsBoolsOff) {
    start();
    startDownload();
    stage("LDM 1; STM 8192; LDFF 0; STM 2; _CUPr 2,3,4,0,0,5,6; _END");
    pLadder->staged.LS.put(0, 5);
    commit();
    B[1] = BOOL_ON;
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(100);
    EXPECT_EQ(B[8192], BOOL_ON);
    // Scans have run for 100 ms with B[2] on, yet the count is 1: the counter takes the change to
    // on, not each scan.
    EXPECT_EQ(nvol1131.LD[0], 1);
    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    // The test never switches B[1] off, and LDFF 0 had kept B[2] on, but in the last scan both
    // stores leave their bools off. The count goes back to 0, while the preset in LS[0] stays.
    EXPECT_EQ(B[8192], BOOL_OFF);
    EXPECT_EQ(B[2], BOOL_OFF);
    EXPECT_EQ(nvol1131.LD[0], 0);
    EXPECT_EQ(nvol1131.LS[0], 5);
}

TEST_F(EngineTest, ADownloadKeepsTheDataThatItNames) {
    start();
    startDownload();
    stage("LDFF 0; STM 1; STM 2; LDPEM 1; STM 3; _END");
    commit();
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(100);
    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    nvol1131.LS[7] = 70;
    nvol1131.LS[8] = 80;
    nvol1131.LD[12287] = 1;
    nvol1131.LD[5] = 2;
    nvol1131.LD[6] = 3;
    nvol1131.FD[0] = 4;
    B[40000] = B[5] = B[20480] = BOOL_ON;
    nvol1131.sPoint[2].bits = 0xFF;

    StagedDownload& staged = startDownload();
    stage("LDFF 0; STM 1; LDPEM 1; STM 3; _END");
    staged.LS.put(9, 9); // in no order
    staged.LS.put(7, 7);
    // What is not named here is cleared: LD[12287] and LD[5] stay, LD[6] and FD[0] become 0. The
    // LS values differ, as LS[8] is not named either and keeps its 80 while the project is the
    // same.
    staged.keepLD.set(12287);
    staged.keepLD.set(5);
    staged.keepB.set(40000);
    staged.internalBools.put(40001, 0x12);
    // A staged value counts for a bool that is also marked in keepB. 40001 is marked and becomes
    // 0x12; 40002 has the same value without the mark and ends off.
    staged.internalBools.put(40002, 0x12);
    staged.keepB.set(40001);
    // The mask works point by point: of the 0xFF in the group, 0x0F keeps points 0 to 3.
    staged.aucRetainPointMask[2] = 0x0F;
    EXPECT_EQ(nvol1131.LS[7], 70) << "nothing changes before the commit";
    commit();
    EXPECT_EQ(nvol1131.LS[7], 7);
    EXPECT_EQ(nvol1131.LS[8], 80);
    EXPECT_EQ(nvol1131.LS[9], 9);
    EXPECT_EQ(nvol1131.LD[12287], 1);
    EXPECT_EQ(nvol1131.LD[5], 2);
    EXPECT_EQ(nvol1131.LD[6], 0);
    EXPECT_EQ(nvol1131.FD[0], 0);
    EXPECT_EQ(B[40000], BOOL_ON);
    EXPECT_EQ(B[40001], 0x12);
    EXPECT_EQ(B[40002], BOOL_OFF);
    EXPECT_EQ(B[5], BOOL_OFF);
    EXPECT_EQ(B[20480], BOOL_ON) << "the memory of the program's edge";
    EXPECT_EQ(nvol1131.sPoint[2].bits, 0x0F);
    EXPECT_EQ(nvol1131.sVar1131.uiRangeBoolTemp, 1);

    startDownload("PLANT B").LS.put(9, 10);
    commit();
    EXPECT_EQ(nvol1131.LS[8], 0) << "another project begins on empty data";
    EXPECT_EQ(nvol1131.LS[9], 10);
}

TEST_F(EngineTest, ANewProgramIsNewInItsFirstScan) {
    start();
    const auto& var = nvol1131.sVar1131;
    // The new-program flag is cleared by hand, so an on that is seen later must have been set by
    // the engine when it began to run.
    const auto restart = [] { // before the program has run
        nvol1131.sVar1131.ulFirstScan = FLAG_ON;
        nvol1131.sVar1131.ulNewProgram = FLAG_OFF;
    };
    for (const int downloads : {1, 2, 3}) {
        for (int i = 0; i < downloads; ++i) {
            startDownload();
            stage("_END");
            commit();
        }
        restart();
        // A pause of 1000 ms between scans makes the look after 500 ms fall between the first scan
        // and the second. With the usual 40 ms many scans would have passed, and the flag would be
        // off again.
        nvol1131.sVar1131.ulBackgroundTime = 1000;
        pLadder->ChooseMode(RunMode::Run);
        RTOS_Sleep(500);
        EXPECT_EQ(var.ulNewProgram, FLAG_ON) << downloads;
        // The long pause may still be going on, so the sleep that follows has to outlast its rest
        // and leave time for further scans.
        nvol1131.sVar1131.ulBackgroundTime = 40;
        RTOS_Sleep(1000);
        EXPECT_EQ(var.ulNewProgram, FLAG_OFF) << downloads;
        pLadder->ChooseMode(RunMode::Stop);
        RTOS_Sleep(100);
    }
}

TEST_F(EngineTest, ADownloadWithoutAProgramLeavesTheRunningOne) {
    start();
    startDownload();
    nvol1131.sVar1131.ulForegroundTime = 0; // a yield after every instruction
    stage("LDC 3; STPEC 103; _END");
    commit();
    pLadder->ChooseMode(RunMode::Run);
    const auto program = nvol1131.ucLadder2;
    for (int i = 0; i < 2; ++i) {
        // Retaining the temporary bools up to offset 9 pushes the memory of the program's one edge
        // to offset 10, and the range becomes 10 + 1 = 11. The second commit names the same end,
        // and the range must not grow again.
        startDownload().uiBRetainEnd = FIRST_TEMPORARY_BOOL + 9;
        commit();
    }
    EXPECT_EQ(nvol1131.sVar1131.ulActiveBuffer, FLAG_OFF);
    EXPECT_TRUE(nvol1131.ucLadder2 == program);
    EXPECT_EQ(nvol1131.sVar1131.uiRangeBoolTemp, 11);
    input(3, true);
    RTOS_Sleep(400);
    EXPECT_EQ(B[FIRST_TEMPORARY_BOOL + 10], BOOL_ON) << "the edge's memory moved on";
}

TEST_F(EngineTest, ANewEdgeBeginsWithoutWhatItsPlaceHasHeldForAPartner) {
    start();
    const auto become = [this](std::string_view program) {
        startDownload();
        stage(program);
        commit();
    };
    become("_ADDr 0,1, 20,1, 0; MOVFF 0,20; _END");
    nvol1131.FS[20] = -1;
    pLadder->results().keep();
    EXPECT_NE(B[FIRST_TEMPORARY_BOOL], BOOL_OFF);
    B[FIRST_TEMPORARY_BOOL + 4] = BOOL_ON; // of a version that it had as a STANDBY
    // Five edges take the offsets 0 to 4, so they inherit both the place that keep() has filled
    // and the one set by hand. An edge is judged against its memory, so a leftover could pass for
    // a change that never happened.
    become("LDNEC 3; LDNEC 3; LDNEC 3; LDNEC 3; LDNEC 3; STSM 1; _END");
    EXPECT_EQ(B[FIRST_TEMPORARY_BOOL], BOOL_OFF);
    EXPECT_EQ(B[FIRST_TEMPORARY_BOOL + 4], BOOL_OFF);
}

TEST_F(EngineTest, ADownloadWithoutAProgramFindsTheBlocksNewInputsForAPartner) {
    start();
    // The second round moves the block input from FS[3] to FS[4], and neither download has a
    // program. What a partner gets must therefore be worked out anew from the locators.
    for (const std::uint16_t index : {3, 4}) {
        StagedDownload& staged = startDownload();
        staged.sNumIO.AI = 1;
        staged.sIOLocator[LocatorLayout(staged.sNumIO).analog] = {index, DATA_FS, 0};
        commit();
        makeRoomForResults(true);
        nvol1131.FS[index] = 80;
        pLadder->results().keep();
        // The 60 is written after keep(), so finding 80 again shows that this FS value was among
        // the kept results and that take() restored it.
        nvol1131.FS[index] = 60;
        pLadder->results().take(true);
        EXPECT_EQ(nvol1131.FS[index], 80);
    }
}

TEST_F(EngineTest, AProgramThatCannotRunIsRefused) {
    start();
    startDownload();
    stage("LDFF 0; STM 8192; _END");
    commit();
    pLadder->ChooseMode(RunMode::Run);
    startDownload("PLANT B").LS.put(1, 1);
    stage("LDM 1; _END");
    // Word 1 is the operand behind the opcode of LDM. It is replaced after stage(), so that the
    // commit, not the assembler, has to refuse the program.
    pLadder->staged.program[1] = 50000;
    EXPECT_EQ(pLadder->commitDownload({}, 0), LADDER_FAILED);
    RTOS_Sleep(100);
    EXPECT_EQ(nvol1131.LS[1], 0);
    // The character at index 6 is where "PLANT A" and "PLANT B" differ.
    EXPECT_EQ(nvol1131.sVar1131.aucIdentity[6], 'A');
    // Switched off by hand, the bool comes on again if the old program is still being scanned.
    B[8192] = BOOL_OFF;
    RTOS_Sleep(100);
    EXPECT_EQ(B[8192], BOOL_ON);
}

TEST_F(EngineTest, ModbusAddressesWithoutAPointStayUnmapped) {
    start();
    StagedDownload& staged = startDownload();
    staged.sModBusDO[1].item = 103;
    staged.sModBusDO[2].item = NO_INDEX;
    staged.sModBusDO[3].item = 1249; // group 4
    auto channels = nvol1131.sChannel;
    commit();
    // Channel 103 is slot 1, group 0, point 3. Its point group is 1 * 2 + 0 = 2, which makes the
    // Modbus channel 2 * 8 + 3 = 19.
    EXPECT_EQ(nvol1131.sModBusDO[1].channel, 19);
    EXPECT_EQ(nvol1131.sModBusDO[2].channel, NO_INDEX);
    EXPECT_EQ(nvol1131.sModBusDO[3].channel, NO_INDEX);
    // The copy from before the commit gets the one entry that should change, group 2 and point 3.
    // The comparison then shows that no other entry did.
    channels[19] = {2, 3, 0};
    EXPECT_EQ(std::memcmp(&channels, &nvol1131.sChannel, sizeof channels), 0);
}

TEST_F(EngineTest, WhatAMasterWritesOutlivesADownloadThatWaited) {
    start();
    const auto download = [] {
        StagedDownload& staged = startDownload();
        stage("_END");
        staged.sModBusAO[1] = staged.sModBusAO[2] = {0, 7, DATA_LS, 0};
        staged.sModBusDO[1025].item = 10240;
        staged.LS.put(7, 20);
        staged.LS.put(8, 30);
        staged.internalBools.put(10240, BOOL_OFF);
        staged.keepB.set(10240);
    };
    // The first download brings the Modbus map, so that the master's writes have targets. The same
    // download again is the one that has to wait for the blocks.
    download();
    commit();
    IOSIniDownload(IO_BLOCKS);
    download();
    commit();
    nvol1131.LS[8] = 0;
    // Address 0 is entry 1 of the map, and entries 1 and 2 both name LS[7]. They are its halves:
    // 77 in the low one and 0 in the high one make 77, which must win over the staged 20. In the
    // same way coil 1024 is entry 1025, B[10240].
    pLadder->Set_1131(0, WRITE_REGISTERS, 77);
    pLadder->Set_1131(1, WRITE_REGISTERS, 0);
    pLadder->Set_1131(1024, WRITE_COIL, 1);
    IOSEndDownload(IO_BLOCKS);
    RTOS_Sleep(200);
    EXPECT_EQ(nvol1131.LS[8], 30) << "it has come";
    EXPECT_EQ(nvol1131.LS[7], 77);
    EXPECT_EQ(B[10240], BOOL_ON);
}

TEST_F(EngineTest, AWarmStartGoesOnWithTheRetentiveBools) {
    start();
    startDownload().ucSaveMode[2] = 0x03;
    pLadder->staged.uiBoolRetentive[0] = 7; // in no order
    pLadder->staged.uiBoolRetentive[1] = 5;
    commit();
    for (const int i : {4, 5, 7, 8191, 8192, 20480, 24575, 24576})
        B[i] = BOOL_ON;
    nvol1131.LD[1] = 5;
    nvol1131.sPoint[0].bits = 0x80;
    pLadder->InitLadder(StartKind::Warm);
    std::string kept;
    for (const int i : {4, 5, 7, 8191, 8192, 20480, 24575, 24576})
        kept += letter(B[i]);
    // Below 8192 the listed bools 5 and 7 stay on, but 4 and 8191 do not. 8192 and 24576 stay
    // without being listed, while 20480 and 24575, in the range of the temporary bools, are
    // cleared.
    EXPECT_EQ(kept, "01101001");
    EXPECT_EQ(nvol1131.LD[1], 5);
    EXPECT_EQ(nvol1131.sPoint[2].bits, 0x03);
}

TEST_F(EngineTest, AProgramRunsOnItsModulesWhenTheModuleRestartsBeforeItsFirstScan) {
    start();
    startDownload();
    stage("LDFF 0; STC 103; _END");
    commit();
    ucMIOClients = IO_BOTH;
    // This macrocycle is far longer than the sleep below, and the block sees its configuration
    // without being executed here. Output 103 therefore depends on the ladder scanning the modules
    // itself.
    blocksSide.SmGetTargetFbMacrocycle = [] { return std::uint32_t{1000000}; };

    static CLadderHW* before = pLadder; // its thread has not ended
    pLadder = new CLadderHW;
    pLadder->InitLadder(StartKind::Warm);
    EXPECT_NE(pLadder, before);
    IOSHcBlockSeesConfiguration();
    IOSHcBlockSeesConfiguration();
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(100);
    EXPECT_TRUE(output(103));
}

TEST_F(RemoteEngineTest, FrozenOutputsOutlastARestart) {
    start();
    nvol1131.ulTypeOfRack = REMOTE_RACK;
    startDownload().ucSaveMode[2] = 0x01;
    stage("LDFF 0; STC 103; _END");
    commit();
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(1000);
    EXPECT_TRUE(output(103));
    pLadder->FreezeOut(true);
    RTOS_Sleep(100);

    // The steps are those of the fixture and start(), but as a restart and with a warm start, so
    // the freeze has to come from what outlives the old CLadderHW.
    IMBInit();
    redundancy().RedundancyNotFirstStartUp();
    static CLadderHW* before = pLadder; // its thread has not ended
    pLadder = new CLadderHW;
    EXPECT_NE(pLadder, before);
    pLadder->InitLadder(StartKind::Warm);
    RTOS_Sleep(1000);
    EXPECT_TRUE(output(103));
    EXPECT_FALSE(output(100)) << "which its save value would switch on";
}

TEST_F(EngineTest, TheLaddersModulesWorkWhetherOrNotTheHcBlockIsExecuted) {
    start();
    ucMIOClients = IO_BOTH; // an HC block without a schedule
    startDownload();
    stage("LDC 0; STC 100; _END");
    commit();
    pLadder->ChooseMode(RunMode::Run);
    const auto follows = [&](unsigned channel, bool on) {
        input(0, on);
        RTOS_Sleep(300);
        return output(channel) == on;
    };
    EXPECT_TRUE(follows(100, true));

    blocksSide.SmGetTargetFbMacrocycle = [] { return std::uint32_t{20 * 32}; };
    // One execution hands the modules to the blocks. No second one follows, so the ladder has to
    // take the scanning back within the 300 ms that follows() waits.
    IOSHcBlockExecutes(); // for the last time
    EXPECT_EQ(ucCallMIOScan, ScanOwner::Blocks);
    EXPECT_TRUE(follows(100, false));

    rack->plug(0, 2, backplane::ModuleType::DO8);
    // The module in slot 2 arrives while the engine runs. Its group 0 is point group 2 * 2 + 0 =
    // 4, and point 0 there is channel 200.
    StagedDownload& staged = startDownload();
    staged.sPoint[4].configured = FLAG_ON;
    staged.aucRetainPointMask[4] = 1;
    stage("LDC 0; STC 200; _END");
    commit();
    EXPECT_TRUE(follows(200, true));
}

TEST_F(EngineTest, SaveModeConvertsTheSafeValuesOfAnalogOutputs) {
    constexpr std::uint16_t MODULE = 2300;
    // Signal 2 ignores the scale and takes 10000 as full: 5000 gives 4095 / 2 = 2047. Signal 0
    // starts at 2457, so 12 in 4..20 gives 2457 + 1638 / 2 = 3276. Signal 1 starts at 2048, so 50
    // in 0..100 gives 2048 + 2047 / 2 = 3071. Values beyond the scale stop at its ends, and an
    // empty range counts as its low end. Signal 3 and NAN leave the word as it was.
    struct {
        std::uint16_t signal;
        float low, high, value;
        std::uint16_t word;
    } cases[] = {
        {2, 0, 1, 5000, 2047},  {2, 0, 1, -1, 0},      {2, 0, 1, 20000, 4095},
        {0, 4, 20, 12, 3276},   {0, 4, 20, 99, 4095},  {1, 0, 100, -5, 2048},
        {0, 5, 5, 5, 2457},     {3, 0, 100, 50, 1234}, {1, 0, 100, 50, 3071},
        {2, 0, 100, NAN, 1234},
    };
    start();
    startDownload();
    commit();
    pLadder->ChooseMode(RunMode::Run);
    pLadder->SaveMode(true);
    RTOS_Sleep(100);
    nvol1131.LS[3] = MODULE;
    // The last member names the LS value with the module's code, here LS[3], and the four before
    // it name the FS values of its channels. Channel 1 thus takes FS[11].
    nvol1131.sSafeModeOut[5] = {{10, 11, 12, 13}, 3};
    SAnalogOut& module = nvol1131.sAnalogOut[0];
    module.code = MODULE;
    module.present = FLAG_ON;
    for (const auto& c : cases) {
        module.scale[1].range = c.signal;
        module.scale[1].E0 = c.low;
        module.scale[1].E100 = c.high;
        // A fresh 1234 for each case tells an output that was left alone from one that was
        // written.
        module.value[1] = 1234;
        nvol1131.FS[11] = c.value;
        RTOS_Sleep(100);
        EXPECT_EQ(module.value[1], c.word) << c.value << " in " << c.low << ".." << c.high;
    }
}

TEST_F(EngineTest, PointsAreReachedByTheirChannelNumbers) {
    start();
    // The digits of 1213 are rack 1, slot 2, group 1 and point 3. The point group is 1 * 8 + 2 * 2
    // + 1 = 13, and point 3 is bit 0x08.
    pLadder->WriteIO(1213, BOOL_ON);
    pLadder->WriteIO(1214, 0x08); // not the bit of point 4
    EXPECT_EQ(nvol1131.sPoint[13].bits, 0x08);
    EXPECT_EQ(pLadder->ReadIO(1213), BOOL_ON);
    EXPECT_EQ(pLadder->ReadIO(1214), BOOL_OFF);
    pLadder->WriteIO(1213, BOOL_OFF);
    EXPECT_EQ(nvol1131.sPoint[13].bits, 0);
    EXPECT_EQ(pLadder->ReadIO(1218), BOOL_OFF) << "there is no point 8";
}

TEST_F(EngineTest, TakesPulses) {
    start();
    // The channel index is group * 8 + point, so the arguments 2, 1, 3 of getPulseVal() reach
    // channel 8 + 3 of entry 2. Taking the pulses empties both the count and the time, and leaves
    // a mark in taken.
    SPulseChannel& pulses = nvol1131.sDataPulse[2].channel[8 + 3];
    pulses.count = 5;
    pulses.elapsed = 40;
    std::uint32_t time = 0;
    EXPECT_EQ(getPulseVal(2, 1, 3, &time), 5);
    EXPECT_EQ(time, 40);
    EXPECT_EQ(pulses.taken, 1);
    EXPECT_EQ(getPulseVal(2, 1, 3, &time), 0);
    EXPECT_EQ(time, 0);
}

TEST_F(EngineTest, PulsesThatNoInstructionTakesDoNotWaitForOne) {
    start();
    nvol1131.sDataPulse[2].present = FLAG_ON;
    SPulseChannel& pulses = nvol1131.sDataPulse[2].channel[5];
    pulses.count = 7;
    RTOS_Sleep(300);
    EXPECT_EQ(pulses.count, 7) << "the program is stopped";
    pLadder->ChooseMode(RunMode::Run);
    RTOS_Sleep(300);
    EXPECT_EQ(pulses.count, 0);
}

TEST_F(EngineTest, AColdStartHoldsAnEmptyStoppedProgram) {
    // Filling the memory with 0xAA first makes sure that the values below were written by the cold
    // start and were not there by chance.
    std::memset(static_cast<void*>(&nvol1131), 0xAA, sizeof nvol1131);
    start();
    EXPECT_EQ(nvol1131.ucLadder1[0], OPCODE_END);
    EXPECT_EQ(nvol1131.ucLadder2[0], OPCODE_END);
    EXPECT_EQ(nvol1131.sVar1131.ulRun, FLAG_OFF);
    EXPECT_EQ(nvol1131.sVar1131.ulBackgroundTime, 40);
    EXPECT_EQ(nvol1131.sVar1131.ulForegroundTime, 10);
    EXPECT_EQ(nvol1131.uiBoolRetentive[0], 0xFFFF);
    EXPECT_EQ(std::string(nvol1131.sVar1131.aucIdentity, 32), std::string(32, ' '));
    EXPECT_EQ(pLadder->CheckRun(), ladder::RunState::Stopped);
}

} // namespace
