/*
 * Checks what the input and output scans move between the modules, the ladder's records in
 * nvol1131 and the blocks' image. A typical test plugs and declares a module, claims points, sets
 * records or field signals, runs a scan and compares the other side. The scan type of each client
 * decides whether its outputs follow the record, stay as they are or take a fault or save value.
 * The HC block also writes outputs and reads inputs, so where its executions stand between the
 * scans is part of what is tested.
 */
#include "RackTest.h"

#include <Platform/Rtos.h>
#include <rackio/HartImage.h>

using backplane::ModuleType;
using backplane::Unit;

namespace {

struct ModuleScanTest : RackTest {
    ModuleScanTest() { start(); }

    /// Plugs the module and declares it for the clients of the set.
    void use(std::uint8_t slot, ModuleType module, std::uint8_t type, std::uint8_t users,
             LadderRef record = {}) {
        rack->plug(0, slot, module);
        if (users & IO_LADDER)
            IOSSetModule(0, slot, type, IO_LADDER, record);
        if (users & IO_BLOCKS)
            declareForBlocks(0, slot, type);
        ASSERT_EQ(usersOf(active(0, slot)), users);
    }
    /// The discrete signals of a group as one byte.
    int bits(unsigned channel) {
        int value = 0;
        // Signals are numbered rack * 1000 + slot * 100 + group * 10 + point, so 10 is the start
        // of group 1 in slot 0. A signal without a value counts as off.
        for (unsigned point = 0; point < 8; ++point)
            value |= static_cast<int>(rack->get(channel + point, Unit::Bit).value_or(0)) << point;
        return value;
    }
};

TEST_F(ModuleScanTest, DiscreteInputsReachBothClients) {
    SPoint* points = &nvol1131.sPoint[0];
    for (int group = 0; group < 2; ++group)
        points[group].input = points[group].configured = FLAG_ON;
    use(0, ModuleType::DI16, IO_16DI, IO_BOTH, points);
    // Signal 3 is group 0, point 3, hence 0x08; signal 17 is group 1, point 7, hence 0x80.
    rack->set(3, 1, Unit::Bit);
    rack->set(17, 1, Unit::Bit);
    auto& groups = image<std::array<ImageDI, 2>>(0, 0);
    EXPECT_EQ(groups[1].faults, IO_FAULT) << "not scanned yet";
    IOSMIOScanIn();
    EXPECT_EQ(points[0].bits, 0x08);
    EXPECT_EQ(points[1].bits, 0x80);
    EXPECT_EQ(groups[1].inputs, 0x80);
    EXPECT_EQ(groups[1].faults, 0);
    EXPECT_NE(nvol1131.ucModuleIdHW[0], 0);

    rack->silence(0, 0, true);
    IOSMIOScanIn();
    EXPECT_EQ(groups[1].faults, IO_FAULT);
    EXPECT_EQ(groups[1].inputs, 0x80) << "the last value stays";
    EXPECT_EQ(nvol1131.ucModuleIdHW[0], 0);

    rack->silence(0, 0, false);
    rack->set(3, 0, Unit::Bit);
    clients.ladderInScan = LadFreeze;
    IOSMIOScanIn();
    EXPECT_EQ(points[0].bits, 0x08) << "frozen";
    EXPECT_EQ(groups[0].inputs, 0);
}

TEST_F(ModuleScanTest, SharedOutputsMergePointByPoint) {
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO16, IO_16DO, IO_BOTH, points);
    // In group 1 the ladder owns points 0 to 3 and the blocks 4 to 7, so in the bytes below the
    // low digit is the ladder's and the high digit the blocks'.
    for (std::uint8_t point = 0; point < 8; ++point)
        IOSAddMIOPoint(0, 0, 1, point, point < 4 ? IO_LADDER : IO_BLOCKS);
    auto& groups = image<std::array<ImageDO, 2>>(0, 0);
    const auto scan = [&](int ladder, int blocks) {
        points[1].bits = static_cast<std::uint8_t>(ladder);
        groups[1].outputs = static_cast<std::uint8_t>(blocks);
        IOSMIOScanOut();
        return bits(10);
    };
    // The ladder's part of 0x35 is 0x05 and the blocks' part of 0xCA is 0xC0, together 0xC5. The
    // merged byte goes back into both records.
    EXPECT_EQ(scan(0x35, 0xCA), 0xC5);
    EXPECT_EQ(points[1].bits, 0xC5) << "both see what was written";
    EXPECT_EQ(groups[1].outputs, 0xC5);

    ucBlkOutScanType = BlockStop;
    EXPECT_EQ(scan(0x0A, 0xC5), 0xCA) << "the stopped blocks' points keep their values";
    ucBlkOutScanType = OutScanMirror;
    clients.ladderOutScan = LadFreeze;
    EXPECT_EQ(scan(0xCA, 0x30), 0x3A) << "and so do the frozen ladder's";
    EXPECT_EQ(bits(0), 0) << "nobody owns a point there";

    clients.ladderOutScan = OutScanMirror;
    // At power-up the selected points take fault values, 0x90 & 0x30 = 0x10, while points 6 and 7
    // still follow 0x60 with 0x40. With the ladder's 0x0F that makes 0x5F. In OutScanFault the
    // selection no longer counts: 0x90 | 0x0F = 0x9F.
    groups[1].faultValues = 0x90;
    groups[1].faultSelection = 0x30;
    ucBlkOutScanType = OutScanPowerUp;
    EXPECT_EQ(scan(0x0F, 0x60), 0x5F) << "the selected points take their fault state";
    ucBlkOutScanType = OutScanFault;
    EXPECT_EQ(scan(0x0F, 0x60), 0x9F);
}

/// Point 0 is the blocks', 1 the ladder's and 2 nobody's; of the second group all are nobody's.
TEST_F(ModuleScanTest, ADiscreteOutputFollowsWhoDrivesIt) {
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO16, IO_16DO, IO_BOTH, points);
    IOSAddMIOPoint(0, 0, 0, 0, IO_BLOCKS);
    IOSAddMIOPoint(0, 0, 0, 1, IO_LADDER);
    auto& image = ModuleScanTest::image<std::array<ImageDO, 2>>(0, 0);
    // The frozen ladder shows how to read the rows. Records that are on over a module that is off
    // give 0x01, because the blocks' point 0 alone moves. Records that are off over 0x07 leave
    // 0x06, the two points that stay. With the blocks held it is the ladder's point 1 that moves:
    // 0x02 and 0x05.
    const struct {
        const char* what;
        ScanType ladder, blocks;
        bool held;
        int whenOn, whenOff; ///< by image and record, while the module has the opposite
        int nobodys;         ///< of the second group, in the first case
    } cases[] = {
        {"both run", OutScanMirror, OutScanMirror, false, 0x03, 0, 0},
        {"the ladder saves", LadSafeMode, OutScanMirror, false, 0x03, 0, 0},
        {"the ladder is stopped", LadStop, OutScanMirror, false, 0x07, 0, 0x07},
        {"the blocks are stopped", OutScanMirror, BlockStop, false, 0x03, 0, 0},
        {"frozen", LadFreeze, OutScanMirror, false, 0x01, 0x06, 0},
        {"frozen beside stopped blocks", LadFreeze, BlockStop, false, 0, 0x07, 0},
        {"held", OutScanMirror, OutScanMirror, true, 0x02, 0x05, 0},
        {"held beside a stopped ladder", LadStop, OutScanMirror, true, 0x02, 0x05, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        clients.ladderOutScan = c.ladder;
        ucBlkOutScanType = c.blocks;
        for (const bool on : {true, false}) {
            for (const std::uint8_t group : {0, 1}) {
                // Sets the module, past the scan, to the opposite of the records. A point that
                // ends up like its record was written; one that still has the opposite was left
                // alone.
                IMBPutByte(on ? 0 : 0x07, 0, 0, group);
                points[group].bits = image[group].outputs = on ? 0x07 : 0;
            }
            if (c.held)
                IOSHoldOutputsOfBlocks();
            IOSMIOScanOut();
            EXPECT_EQ(bits(0), on ? c.whenOn : c.whenOff);
            EXPECT_EQ(on ? bits(10) : c.nobodys, c.nobodys);
            // Two executions end the hold, so the next round starts without it.
            for (int i = 0; i < 2; ++i)
                IOSHcBlockExecutes();
        }
    }
}

TEST_F(ModuleScanTest, AGroupThatLosesItsLastPointGoesOff) {
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO8, IO_8DO, IO_BOTH, points);
    for (const IOClient client : {IO_LADDER, IO_BLOCKS}) {
        IOSAddMIOPoint(0, 0, 0, 3, client);
        // Both records ask for the point, whichever client has its turn. The test does not clear
        // them later: the group has to go off because nobody owns a point in it any more.
        points[0].bits = image<ImageDO>(0, 0).outputs = 0x08;
        IOSMIOScanOut();
        ASSERT_EQ(bits(0), 0x08);
        IOSDelMIOPoint(0, 0, 0, 3, client);
        IOSMIOScanOut();
        EXPECT_EQ(bits(0), 0);
    }
}

TEST_F(ModuleScanTest, AModuleThatTheLadderLeavesGoesOffWhenItsOutputsAreNotFrozen) {
    SPoint* points = &nvol1131.sPoint[0];
    // With the ladder as the one client its download comes into use at the next input scan,
    // without views by the HC block.
    ucMIOClients = IO_LADDER;
    for (const ScanType type : {OutScanMirror, LadStop, LadFreeze}) {
        SCOPED_TRACE(int{type});
        use(0, ModuleType::DO16, IO_16DO, IO_LADDER, points);
        IOSAddMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_LADDER);
        points[0].bits = points[1].bits = 0x35;
        IOSMIOScanOut();
        clients.ladderOutScan = type;
        IOSIniDownload(IO_LADDER);
        IOSMIOScanOut();
        EXPECT_EQ(bits(0) & bits(10), 0x35) << "the download may still break off";
        IOSEndDownload(IO_LADDER);
        IOSMIOScanIn();
        EXPECT_EQ(bits(0) | bits(10), type == LadFreeze ? 0x35 : 0);
        // Frozen outputs outlast the ladder's departure; switching them off is made up for as soon
        // as it is no longer frozen.
        clients.ladderOutScan = OutScanMirror;
        IOSMIOScanOut();
        EXPECT_EQ(bits(0) | bits(10), 0);
    }
}

TEST_F(ModuleScanTest, AModuleWhoseSlotGetsInputsGoesOff) {
    SPoint* points = &nvol1131.sPoint[0];
    ucMIOClients = IO_LADDER;
    use(0, ModuleType::DO16, IO_16DO, IO_LADDER, points);
    IOSAddMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_LADDER);
    points[0].bits = 0x35;
    IOSMIOScanOut();
    ASSERT_EQ(bits(0), 0x35);
    IOSIniDownload(IO_LADDER);
    // The slot gets inputs while the output module is still plugged. The next configuration has no
    // outputs there to write, so the module has to go off when the tables change.
    IOSSetModule(0, 0, IO_16DI, IO_LADDER, points);
    IOSEndDownload(IO_LADDER);
    IOSMIOScanIn();
    EXPECT_EQ(bits(0), 0);
}

TEST_F(ModuleScanTest, AModuleThatTheBlocksLeaveGoesOff) {
    clients.ladderOutScan = LadFreeze; // it has nothing there
    for (const ScanType type : {OutScanMirror, BlockStop}) {
        SCOPED_TRACE(int{type});
        use(0, ModuleType::DO16, IO_16DO, IO_BLOCKS);
        IOSAddMIOPoint(0, 0, 1, IO_WHOLE_GROUP, IO_BLOCKS);
        image<std::array<ImageDO, 2>>(0, 0)[1].outputs = 0x35;
        ucBlkOutScanType = OutScanMirror;
        IOSMIOScanOut();
        ucBlkOutScanType = type;
        IOSIniDownload(IO_BLOCKS);
        declareForBlocks(0, 0, IO_NONE);
        IOSEndDownload(IO_BLOCKS);
        IOSMIOScanOut();
        EXPECT_EQ(bits(10), 0x35) << "another client may still declare it";
        IOSHcBlockSeesConfiguration();
        IOSHcBlockSeesConfiguration();
        IOSMIOScanIn();
        EXPECT_EQ(bits(10), 0);
    }
}

/// The module of before is still there. What both types have goes on without a step, and nothing
/// comes on again while the next configuration waits for the HC block.
TEST_F(ModuleScanTest, TheGroupThatTheNextTypeDoesNotHaveGoesOff) {
    constexpr std::uint8_t ON = 0x05;
    SPoint* points = &nvol1131.sPoint[0];
    const auto declare = [&](std::uint8_t type) {
        IOSIniDownload(IO_LADDER);
        IOSSetModule(0, 0, type, IO_LADDER, points);
        for (const std::uint8_t group : {0, 1})
            for (const std::uint8_t point : {0, 2})
                IOSAddMIOPoint(0, 0, group, point, IO_LADDER);
        IOSEndDownload(IO_LADDER);
    };
    const auto scan = [] {
        // One view for each scan keeps the next configuration waiting through the first scan of a
        // round; the second can bring it into use.
        IOSHcBlockSeesConfiguration();
        IOSMIOScanIn();
        IOSMIOScanOut();
    };
    // The mixed type has inputs in group 0 and outputs in group 1. A 16DO that becomes one loses
    // group 0, while a 16DO that becomes an 8DO loses group 1.
    const struct {
        IOType before, next;
        unsigned lost, other; ///< group
    } cases[] = {{IO_16DO, IO_8DO, 1, 0}, {IO_16DO, IO_8DI4DO, 0, 1}, {IO_8DO, IO_8DI4DO, 0, 1}};
    rack->plug(0, 0, ModuleType::DO16);
    for (const auto& c : cases) {
        for (const ScanType ladder : {OutScanMirror, LadStop, LadFreeze}) {
            SCOPED_TRACE(testing::Message() << c.before << " to " << c.next << ", " << ladder);
            clients.ladderOutScan = OutScanMirror;
            declare(c.before);
            for (int i = 0; i < 3; ++i) {
                points[0].bits = points[1].bits = ON;
                scan();
            }
            int lost = bits(10 * c.lost), other = bits(10 * c.other);
            ASSERT_EQ(lost, ON);
            clients.ladderOutScan = ladder;
            declare(c.next);
            for (int i = 0; i < 4; ++i) {
                scan();
                // These are points that are on now and were off after the last scan: from 0x00
                // back to 0x05 would give 0x05. The next check looks the other way, for points
                // that were on and have gone off.
                EXPECT_EQ(bits(10 * c.lost) & ~lost, 0) << "on again";
                EXPECT_EQ(other & ~bits(10 * c.other), 0) << "a step";
                lost = bits(10 * c.lost), other = bits(10 * c.other);
            }
            EXPECT_EQ(lost, 0);
        }
    }
}

/// But not with the HC block, which leaves the outputs in fault state.
TEST_F(ModuleScanTest, WhatAHostTakesOffTheBlocksListByHandGoesOff) {
    for (const bool isDeleted : {false, true}) {
        for (const std::uint8_t next : {IO_NONE, IO_8DO}) {
            use(0, ModuleType::DO16, IO_16DO, IO_BLOCKS);
            IOSAddMIOPoint(0, 0, 1, IO_WHOLE_GROUP, IO_BLOCKS);
            image<std::array<ImageDO, 2>>(0, 0)[1].outputs = 0x35;
            IOSMIOScanOut();
            if (isDeleted)
                IOSClientLeaves(IO_BLOCKS);
            // While the blocks are a client, this declaration switches the outputs off by itself,
            // with no scan in between. Once they have left, it leaves the outputs alone.
            declareForBlocks(0, 0, next);
            EXPECT_EQ(bits(10), isDeleted ? 0x35 : 0);
            IOSClientJoins(IO_BLOCKS);
            declareForBlocks(0, 0, IO_NONE);
        }
    }
}

TEST_F(ModuleScanTest, NothingMovesWhileThePartnerHasTheBus) {
    start(backplane::Kind::Shared);
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO8, IO_8DO, IO_BOTH, points);
    IOSAddMIOPoint(0, 0, 0, 0, IO_LADDER);
    IOSAddMIOPoint(0, 0, 0, 1, IO_BLOCKS);
    points[0].bits = 0x01;
    image<ImageDO>(0, 0).outputs = 0x02;
    IOSMIOScanOut();
    clients.ladderOutScan = LadFreeze;
    auto partner = plugPartner();
    partner->write(backplane::FAIL_LINE, 1);
    IMBReleaseBus();
    IOSMIOScanOut(); // it does not know yet
    EXPECT_FALSE(IMBTryAcquireBus());
    IOSMIOScanOut();
    EXPECT_EQ(bits(0), 0x03);
    partner.reset();
    EXPECT_TRUE(IMBTryAcquireBus());
    // With the bus back, a frozen ladder has to keep what the module has, and a running one has to
    // write the same. Neither may cause a step.
    for (const ScanType type : {LadFreeze, OutScanMirror}) {
        clients.ladderOutScan = type;
        IOSMIOScanOut();
        EXPECT_EQ(bits(0), 0x03);
    }
}

/// Once they have their save values they are a host's, while the blocks are out of service too.
TEST_F(ModuleScanTest, AHostSetsOutputsOfAStoppedProgramThatABlockHasLeft) {
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO8, IO_8DO, IO_BOTH, points);
    IOSAddMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_LADDER);
    IOSAddMIOPoint(0, 0, 0, 3, IO_BLOCKS);
    clients.ladderOutScan = LadStop;
    image<ImageDO>(0, 0).outputs = 0x08;
    IOSMIOScanOut();
    ASSERT_EQ(bits(0), 0x08);
    ucBlkOutScanType = BlockStop;
    IOSDelMIOPoint(0, 0, 0, 3, IO_BLOCKS);
    IOSMIOScanOut();
    EXPECT_EQ(bits(0), 0);
    // The first scan after the block left has switched the point off once. From then on the
    // stopped ladder's record is written as it stands, so a value set by hand reaches the output.
    points[0].bits = 0x08;
    IOSMIOScanOut();
    EXPECT_EQ(bits(0), 0x08);
}

/// It has a coil for point 2 alone, and point 3 has a save value.
TEST_F(ModuleScanTest, WhatABlockLeavesToAProgramThatOnlyReadsItGoesOff) {
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO8, IO_8DO, IO_BOTH, points);
    IOSAddMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_LADDER);
    clients.ladderCoils = 0x04;
    nvol1131.ucSaveMode[0] = 0x08;
    // The first value is expected after one scan in the given mode, the second after another with
    // the ladder running. From 0x0E a running ladder keeps point 2, which has a coil, and drops 1
    // and 3. A frozen one keeps 0x0E until it runs. In the last two modes the save value 0x08
    // takes the place of 0x0E and is still there when the ladder runs again.
    const struct {
        ScanType ladder;
        int left, later;
    } cases[] = {{OutScanMirror, 0x04, 0x04},
                 {LadFreeze, 0x0E, 0x04},
                 {LadSafeMode, 0x08, 0x08},
                 {LadStop, 0x08, 0x08}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ladder);
        clients.ladderOutScan = OutScanMirror;
        IOSAddMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_BLOCKS);
        image<ImageDO>(0, 0).outputs = 0x0E;
        IOSMIOScanOut();
        clients.ladderOutScan = c.ladder;
        IOSDelMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_BLOCKS);
        IOSMIOScanOut();
        EXPECT_EQ(bits(0), c.left);
        clients.ladderOutScan = OutScanMirror;
        IOSMIOScanOut();
        EXPECT_EQ(bits(0), c.later);
    }
}

TEST_F(ModuleScanTest, AfterATakeOverTheBlocksOutputsWaitForTwoMacrocyclesAndNoScanMore) {
    SPoint* points = &nvol1131.sPoint[0];
    use(0, ModuleType::DO16, IO_16DO, IO_BLOCKS);
    use(1, ModuleType::DO16, IO_16DO, IO_LADDER, points);
    IOSAddMIOPoint(0, 0, 0, IO_WHOLE_GROUP, IO_BLOCKS);
    IOSAddMIOPoint(0, 1, 0, IO_WHOLE_GROUP, IO_LADDER);
    image<std::array<ImageDO, 2>>(0, 0)[0].outputs = points[0].bits = 0x35;
    IOSHoldOutputsOfBlocks();
    IOSHcBlockExecutes();
    IOSMIOScanOut();
    EXPECT_EQ(bits(0), 0);
    points[0].bits = 0; // in the middle of a scan of the ladder, which drives
    // The second execution ends the hold and writes the blocks' outputs without waiting for a
    // scan. It must leave slot 1 alone, where the ladder's 0 is a value from the middle of its
    // program.
    IOSHcBlockExecutes();
    EXPECT_EQ(bits(0), 0x35);
    EXPECT_EQ(bits(100), 0x35);
}

TEST_F(ModuleScanTest, MixedModule) {
    SPoint* points = &nvol1131.sPoint[0];
    points[0].input = points[0].configured = points[1].configured = FLAG_ON;
    use(0, ModuleType::DI8DO4, IO_8DI4DO, IO_BOTH, points);
    rack->set(7, 1, Unit::Bit);
    IOSAddMIOPoint(0, 0, 1, IO_WHOLE_GROUP, IO_BLOCKS);
    IOSAddMIOPoint(0, 0, 1, 2, IO_LADDER);
    image<Image8DI4DO>(0, 0).outputs.outputs = 0x09;
    IOSMIOScanOut();
    IOSMIOScanIn();
    EXPECT_EQ(bits(10), 0x09);
    EXPECT_EQ(points[0].bits, 0x80);
    EXPECT_EQ(image<Image8DI4DO>(0, 0).inputs.inputs, 0x80);
}

// Each client declared its own type for the slot: only the one that is right gets data.
TEST_F(ModuleScanTest, AClientThatExpectsAnotherModuleIsLeftAlone) {
    SDataPulse& pulses = nvol1131.sDataPulse[0];
    use(0, ModuleType::PUL16, IO_16PUL, IO_LADDER, &pulses);
    ASSERT_EQ(declareForBlocks(0, 0, IO_8DI), iIOSDone);
    const auto before = uImageIO[0].bytes;
    // Signal 13 is group 1, point 3, which is channel 8 + 3 = 11 of the ladder's record.
    rack->set(13, 7, Unit::Pulses);
    IOSMIOScanIn();
    EXPECT_EQ(pulses.channel[11].untimed, 7);
    EXPECT_EQ(uImageIO[0].bytes, before);
    EXPECT_FALSE(IOSAddMIOPoint(0, 0, 0, 0, IO_BLOCKS));
}

// Tables of local modules have four slots for each rack.
TEST_F(ModuleScanTest, SlotsBeyondTheLocalOnesHaveNoIdentification) {
    // Counted with four slots for each rack, slot 5 of rack 0 would land on the entry of rack 1,
    // slot 1. Slot 6 of rack 15 would land on 15 * 4 + 6 = 66, beyond the 64 entries, which is why
    // ucModuleIdDWL[2] is checked.
    use(5, ModuleType::DI8, IO_8DI, IO_LADDER, &nvol1131.sPoint[0]);
    rack->plug(15, 6, ModuleType::DI8);
    IOSSetModule(15, 6, IO_8DI, IO_LADDER, &nvol1131.sPoint[2]);
    nvol1131.ucModuleIdDWL.fill(0xEA); // stands behind the table
    IOSMIOScanIn();
    EXPECT_EQ(nvol1131.ucModuleIdHW, (std::array<std::uint8_t, 64>{}));
    EXPECT_EQ(nvol1131.ucModuleIdDWL[2], 0xEA);
}

TEST_F(ModuleScanTest, AnalogInputs) {
    SAnalogIn& ladder = nvol1131.sAnalogIn[0];
    ladder.bIsThere = 1;
    use(0, ModuleType::AI8, IO_8AI, IO_BOTH, &ladder);
    auto& blocks = image<Image8AI>(0, 0);
    rack->set(5, 20, Unit::Milliampere);
    IOSMIOScanIn();
    EXPECT_EQ(blocks.raw[5], 16384);
    EXPECT_EQ(ladder.value[5], 16384);
    EXPECT_EQ(blocks.faults, 0);

    rack->setNoisy(0, 0, true);
    rack->set(5, 4, Unit::Milliampere);
    IOSMIOScanIn();
    EXPECT_EQ(blocks.raw[5], 16384) << "a value that moves while it is read keeps the last one";
    EXPECT_EQ(ladder.value[5], 16384);
    rack->remove(0, 0);
    for (int scan = 0; scan < 25; ++scan)
        IOSMIOScanIn();
    EXPECT_EQ(blocks.faults, IO_FAULT);
    EXPECT_EQ(ladder.bIsThere, 2);
}

TEST_F(ModuleScanTest, AnalogInputsOfTheBlocksAlone) {
    use(0, ModuleType::AI8, IO_8AI, IO_BLOCKS);
    auto& blocks = image<Image8AI>(0, 0);
    // The module is noisy from its first scan on, so there is no earlier value to keep and the
    // blocks have to see a fault.
    rack->setNoisy(0, 0, true);
    IOSMIOScanIn();
    EXPECT_EQ(blocks.faults, IO_FAULT) << "no reading yet is no value";
    rack->setNoisy(0, 0, false);
    rack->set(2, 20, Unit::Milliampere);
    IOSMIOScanIn();
    rack->setNoisy(0, 0, true);
    IOSMIOScanIn();
    EXPECT_EQ(blocks.raw[2], 16384);
    EXPECT_EQ(blocks.faults, 0);

    // One scan asks for eight points, so a single silent scan already passes the limit of three.
    rack->silence(0, 0, true);
    IOSMIOScanIn();
    EXPECT_EQ(blocks.faults, IO_FAULT) << "three points without data are tolerated, not the fourth";
    rack->silence(0, 0, false);
    rack->setNoisy(0, 0, false);
    IOSMIOScanIn();
    EXPECT_EQ(blocks.faults, 0);
    EXPECT_EQ(blocks.notReady, 0);
}

TEST_F(ModuleScanTest, AnalogOutputs) {
    SAnalogOut& ladder = nvol1131.sAnalogOut[0];
    use(0, ModuleType::AO4, IO_4AO, IO_BOTH, &ladder);
    auto& blocks = image<Image4AO>(0, 0);
    IOSAddMIOPoint(0, 0, 0, 1, IO_BLOCKS);
    IOSAddMIOPoint(0, 0, 0, 3, IO_LADDER);
    // The counts run from 2048 for 0 mA to 4095 for 20 mA. The ladder's 1228 above 2048 make 1228
    // / 2047 * 20, about 12 mA.
    blocks.outputs[1] = 4095;
    ladder.value[3] = 2048 + 1228;
    IOSMIOScanOut();
    EXPECT_DOUBLE_EQ(rack->get(1, Unit::Milliampere).value(), 20);
    EXPECT_NEAR(rack->get(3, Unit::Milliampere).value(), 12, 0.01);
    EXPECT_EQ(rack->get(0, Unit::Milliampere), 0);

    // These are 409 counts above 2048, about 4 mA, which is 0 percent of the range from 4 to 20
    // mA.
    blocks.faultValues[1] = 2457;
    ucBlkOutScanType = OutScanFault;
    IOSMIOScanOut();
    EXPECT_NEAR(rack->get(1, Unit::Percent).value(), 0, 0.1);

    rack->silence(0, 0, true);
    for (int scan = 0; scan < 3; ++scan)
        IOSMIOScanOut();
    EXPECT_EQ(blocks.faults, 0);
    IOSMIOScanOut();
    EXPECT_EQ(blocks.faults, IO_FAULT);
    rack->silence(0, 0, false);
    IOSMIOScanOut();
    EXPECT_EQ(blocks.faults, 0);
}

TEST_F(ModuleScanTest, WhoGetsAnAnalogOutputGoesOnFromThere) {
    SAnalogOut& analog = nvol1131.sAnalogOut[0];
    SAnalogHart& hart = nvol1131.sAnalogHart[0];
    use(0, ModuleType::AO4, IO_4AO, IO_BOTH, &analog);
    use(1, ModuleType::HART_OUT8, IO_8HARTOUT, IO_BOTH, &hart);
    auto& current = image<ImageHart>(0, 1).loops[0].variables[HART_CURRENT].value;
    const auto expectAfterScans = [&](double milliamperes) {
        for (int scan = 0; scan < 3; ++scan) {
            IOSMIOScanIn();
            IOSMIOScanOut();
        }
        for (const unsigned channel : {0, 108})
            EXPECT_NEAR(rack->get(channel, Unit::Milliampere).value_or(-1), milliamperes, 0.01);
    };
    IOSAddMIOPoint(0, 0, 0, 0, IO_LADDER);
    IOSAddMIOPoint(0, 1, 0, HART_CURRENT, IO_LADDER);
    analog.value[0] = 4095;
    hart.channel[0].value[HART_CURRENT] = 20.0f;
    expectAfterScans(20);
    // The blocks take the outputs over without setting a value. The current has to stay at 20 mA,
    // so their records must already have what is being output.
    IOSAddMIOPoint(0, 0, 0, 0, IO_BLOCKS);
    IOSAddMIOPoint(0, 1, 0, HART_CURRENT, IO_BLOCKS);
    expectAfterScans(20);
    image<Image4AO>(0, 0).outputs[0] = 2457;
    current = 4.0f;
    expectAfterScans(4);
    // The test last set the ladder's records to 20 mA. They must have followed the blocks' 4 mA
    // since then, or the outputs would jump when they return to the ladder.
    IOSDelMIOPoint(0, 0, 0, 0, IO_BLOCKS);
    IOSDelMIOPoint(0, 1, 0, HART_CURRENT, IO_BLOCKS);
    expectAfterScans(4);
}

TEST_F(ModuleScanTest, TheBlocksRecordOfAnAnalogOutputIsWhatIsOnTheWire) {
    SAnalogOut& analog = nvol1131.sAnalogOut[0];
    SAnalogHart& hart = nvol1131.sAnalogHart[0];
    use(0, ModuleType::AO4, IO_4AO, IO_LADDER, &analog);
    use(1, ModuleType::HART_OUT8, IO_8HARTOUT, IO_LADDER, &hart);
    const auto expectAfterScans = [&](int counts, float current) {
        IOSHcBlockExecutes();
        for (int scan = 0; scan < 4; ++scan) {
            IOSMIOScanIn();
            IOSMIOScanOut();
        }
        EXPECT_EQ(image<Image4AO>(0, 0).outputs[0], counts);
        EXPECT_EQ(image<ImageHart>(0, 1).loops[0].variables[HART_CURRENT].value, current);
    };
    IOSAddMIOPoint(0, 0, 0, 0, IO_LADDER);
    IOSAddMIOPoint(0, 1, 0, HART_CURRENT, IO_LADDER);
    analog.value[0] = 4095;
    hart.channel[0].value[HART_CURRENT] = 20.0f;
    IOSIniDownload(IO_BLOCKS);
    // The blocks declare the modules but claim no points, and their new records belong to a
    // configuration that is not in use yet. They have to follow the ladder's outputs all the same.
    declareForBlocks(0, 0, IO_4AO);
    declareForBlocks(0, 1, IO_8HARTOUT);
    {
        SCOPED_TRACE("the ladder drives it while the blocks download");
        expectAfterScans(4095, 20.0f);
    }
    IOSEndDownload(IO_BLOCKS);
    IOSSwapMIOArea();
    for (const std::uint8_t slot : {0, 1})
        IOSDelModule(0, slot, IO_LADDER);
    {
        SCOPED_TRACE("nobody's, beside a moment's silence");
        rack->silence(0, 0, true);
        IOSMIOScanOut();
        rack->silence(0, 0, false);
        expectAfterScans(4095, 20.0f);
    }
    for (const std::uint8_t slot : {0, 1})
        rack->remove(0, slot);
    // Four scans without a module go beyond the three that are tolerated, so the old values are
    // given up. The new modules start at 2048 counts and 0.0, which is no current in both scales.
    for (int scan = 0; scan < 4; ++scan)
        IOSMIOScanOut();
    rack->plug(0, 0, ModuleType::AO4);
    rack->plug(0, 1, ModuleType::HART_OUT8);
    SCOPED_TRACE("nobody's, in another module");
    expectAfterScans(2048, 0.0f);
}

TEST_F(ModuleScanTest, TheBlocksReadNewInputsBeforeTheirOutputsComeIntoUse) {
    IOSMIOScanIn();
    rack->plug(0, 0, ModuleType::DI16);
    rack->plug(0, 1, ModuleType::DO16);
    rack->set(3, 1, Unit::Bit);
    IOSIniDownload(IO_BLOCKS);
    for (const std::uint8_t slot : {0, 1})
        declareForBlocks(0, slot, IO_16DI);
    // One execution in the middle of the download already reads inputs for the next configuration
    // into its image, while the active table still has no client in the slot.
    IOSHcBlockExecutes();
    EXPECT_EQ(active(0, 0).clients, 0);
    EXPECT_EQ(image<ImageDI>(0, 0).inputs, 0x08);
    EXPECT_EQ(image<ImageDI>(0, 0).faults, 0);
    EXPECT_EQ(image<ImageDI>(0, 1).faults, IO_FAULT) << "another module is there";
}

TEST_F(ModuleScanTest, PulsesStayUntilTheirReaderHasTakenThemWhoeverScans) {
    SDataPulse& ladder = nvol1131.sDataPulse[0];
    use(0, ModuleType::PUL16, IO_16PUL, IO_BOTH, &ladder);
    // Signal 11 is group 1, point 1: channel 8 + 1 = 9 for the ladder and channel 1 of the second
    // group for the blocks.
    SPulseChannel& channel = ladder.channel[9];
    ImagePul& group = image<std::array<ImagePul, 2>>(0, 0)[1];
    // There is a bit for each channel of the group. When it is cleared at the end of the test, the
    // blocks' sum goes back to 0.
    group.inUse = 1 << 1;
    ImagePulse& blocks = group.channels[1];
    const auto scanAfter = [&](std::uint32_t wait, double pulses) {
        rack->set(11, pulses, Unit::Pulses);
        RTOS_Sleep(wait);
        clients.ladderScanTime = wait; // so that now the ladder drives, now the HC block
        // The HC block and the scan both come to the module; whichever reads the pulses has to add
        // them to both records.
        IOSHcBlockExecutes();
        IOSMIOScanIn();
    };
    const auto sums = [&] {
        EXPECT_EQ(channel.count, blocks.pulses);
        EXPECT_EQ(channel.untimed, blocks.untimed);
        EXPECT_EQ(channel.elapsed, static_cast<int>(blocks.milliseconds));
        return std::vector<unsigned>{blocks.untimed, blocks.pulses, blocks.milliseconds};
    };
    using Sums = std::vector<unsigned>;
    // The first reading has no known start, so its 7 pulses go into a sum of their own, without a
    // duration.
    scanAfter(500, 7);
    EXPECT_EQ(sums(), (Sums{7, 0, 0})) << "it is not known since when they have come";
    scanAfter(30, 300);
    scanAfter(50, 5);
    EXPECT_EQ(sums(), (Sums{7, 305, 80}));

    rack->silence(0, 0, true);
    // These 100 pulses come while the module does not answer. The next good reading adds them with
    // the whole time since the last one: 305 + 100 = 405 pulses and 80 + 3000 + 20 = 3100 ms.
    scanAfter(3000, 100);
    EXPECT_EQ(sums(), (Sums{7, 305, 80}));
    EXPECT_EQ(group.faults, IO_FAULT);
    rack->silence(0, 0, false);
    ucBlkInScanType = BlockStop;
    scanAfter(20, 0);
    EXPECT_EQ(sums(), (Sums{7, 405, 3100})) << "also for blocks that are stopped";

    group.inUse = 0;
    scanAfter(20, 1);
    EXPECT_EQ(blocks.pulses, 0) << "nobody's";
}

} // namespace
