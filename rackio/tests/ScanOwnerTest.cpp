/*
 * Sets up a ladder and a block client on the model rack and checks which of the two ends up in
 * ucCallMIOScan as driver of the I/O scan. A client has to report in, through IOSHcBlockExecutes
 * or IOSLadderScans, before the first two tests read the owner. The last test follows a warm start
 * from PowerUp to a regular owner and also checks what reaches the images and the wires on the
 * way.
 */
#include "RackTest.h"

#include <Platform/Rtos.h>

namespace {

using ScanOwnerTest = RackTest;

TEST_F(ScanOwnerTest, TheSlowerOrStoppedClientLeavesTheScanToTheOther) {
    clients.macrocycle = 1280; // 40 ms
    struct Case {
        std::uint8_t users;
        std::uint32_t scanTime;
        ScanType ladder;
        ScanOwner owner;
    };
    using enum ScanOwner;
    // Equal times go to the ladder: a macrocycle of 40 ms against a scan time of 40 leaves it the
    // owner, 41 hands the scan to the blocks. A client that is alone keeps the scan even when
    // slower or stopped.
    for (const auto& [users, scanTime, ladder, owner] :
         {Case{IO_BOTH, 40, InScan, Ladder}, Case{IO_BOTH, 41, InScan, Blocks},
          Case{IO_BOTH, 40, LadStop, Blocks}, Case{IO_LADDER, 41, LadStop, Ladder},
          Case{IO_BLOCKS, 40, InScan, Blocks}}) {
        ucMIOClients = users;
        clients.ladderScanTime = scanTime;
        clients.ladderInScan = ladder;
        IOSHcBlockExecutes();
        EXPECT_EQ(ucCallMIOScan, owner) << int{users} << " " << scanTime;
    }
}

TEST_F(ScanOwnerTest, AnHcBlockThatIsNotExecutedLeavesTheScanToTheLadder) {
    clients.ladderInScan = LadStop;
    const auto ownerAfter = [](std::uint32_t wait) {
        RTOS_Sleep(wait);
        IOSLadderScans();
        return ucCallMIOScan;
    };
    IOSHcBlockExecutes();
    // One wait of 100 without a block execution is tolerated, a second one in a row is not.
    EXPECT_EQ(ownerAfter(100), ScanOwner::Blocks);
    EXPECT_EQ(ownerAfter(100), ScanOwner::Ladder);

    IOSHcBlockExecutes();
    IOSClientLeaves(IO_BLOCKS);
    IOSClientJoins(IO_BLOCKS);
    EXPECT_EQ(ownerAfter(0), ScanOwner::Ladder) << "a new one has not run yet";
}

// What the module did before the start is still in both images.
TEST_F(ScanOwnerTest, AfterARestartTheBlocksScanFirstAndOnlyWhatIsTheirs) {
    start();
    SPoint* points = &nvol1131.sPoint[0];
    for (unsigned slot : {0, 1, 2})
        rack->plug(0, slot, slot ? backplane::ModuleType::DO16 : backplane::ModuleType::DI16);
    declareForBlocks(0, 0, IO_16DI);
    declareForBlocks(0, 1, IO_16DO);
    IOSAddMIOPoint(0, 1, 0, IO_WHOLE_GROUP, IO_BLOCKS);
    IOSSetModule(0, 2, IO_16DO, IO_LADDER, points);
    IOSAddMIOPoint(0, 2, 0, IO_WHOLE_GROUP, IO_LADDER);
    auto& outputs = sModuleInfo[1].area.as<std::array<ImageDO, 2>>()->front();
    outputs.outputs = points[0].bits = 0xFF;
    outputs.faultSelection = 0x0F;
    rack->set(3, 1, backplane::Unit::Bit);

    IOSInitPointerMioAreas(StartKind::Warm);
    EXPECT_EQ(ucCallMIOScan, ScanOwner::PowerUp);
    IOSClientJoins(IO_LADDER);
    EXPECT_EQ(ucCallMIOScan, ScanOwner::PowerUp);
    ucBlkOutScanType = OutScanPowerUp;
    EXPECT_TRUE(IOSPowerUpBlocks());
    EXPECT_EQ(ucCallMIOScan, ScanOwner::Ladder);
    // The power-up clears the bits in faultSelection: 0xFF & ~0x0F = 0xF0, so bit 7 is still on at
    // channel 107. Input 3 arrives as 1 << 3 = 0x08.
    EXPECT_EQ(outputs.outputs, 0xF0);
    EXPECT_EQ(sModuleInfo[0].area.as<ImageDI>()->inputs, 0x08);
    EXPECT_EQ(rack->get(107, backplane::Unit::Bit), 1);
    EXPECT_EQ(rack->get(207, backplane::Unit::Bit), 0) << "the ladder has computed nothing yet";

    IOSInitPointerMioAreas(StartKind::Warm);
    IOSBlocksHaveStarted();
    EXPECT_EQ(ucCallMIOScan, ScanOwner::Ladder) << "without an HC block";
}

} // namespace
