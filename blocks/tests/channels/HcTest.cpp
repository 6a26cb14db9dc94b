/*
 * Runs the HC block, which turns the module types declared for a rack into modules that the scan
 * serves, against a plant whose terminals the tests read. The fixture's helpers go through block
 * parameters, while some tests also reach into the module areas, images and scan variables that
 * blocks and ladder share. A percentage travels from the setpoint through the output block into
 * the image, and the next run of the HC block brings it to the terminal, so the order of slots in
 * execute() decides which pass shows it.
 */
#include "RackBlocks.h"
#include <APShell/Links.h>
#include <Platform/Rtos.h>
#include <blocks/Mirrored.h>
#include <blocks/RackPoint.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <bsp/KeptMemory.h>
#include <rackio/LadderRecords.h>
#include <rackio/ModuleScan.h>
#include <rackio/ScanOwner.h>

#include <cstring>

NV_1131 std::array<SPoint, 4> pointsOfLadder;

namespace {

using namespace names;
using backplane::Unit;

// Upper end, lower end and unit come first. A percentage p becomes 4 + p / 100 * 16 mA, so 25
// gives 8, 50 gives 12 and 75 gives 16.
constexpr Scale CURRENT{20.0f, 4.0f, 1211, 2};
/// RES_STATUS: a download of the block configuration begins
constexpr std::uint16_t ANNOUNCE = 1 << 1;

struct Hc : RackBlocks {
    std::uint16_t errors() { return read<bits16>(hc, BLOCK_ERR); }
    std::uint8_t mode() { return read<ModeBlock>(hc, MODE_BLK).actual; }
    std::array<std::uint8_t, 4> declared() {
        return read<std::array<std::uint8_t, 4>>(hc, IO_TYPE_R2);
    }

    /// An analog output of percent on channel 2100, with its cascade input linked.
    std::uint8_t makeOutput() {
        const std::uint8_t ao = FBInstantiate(kAoBlock.ddItem).value();
        EXPECT_EQ(write(ao, XD_SCALE, CURRENT), WRITE_DONE);
        EXPECT_EQ(write(ao, CHANNEL, be16{2100}), WRITE_DONE);
        const std::uint16_t output = FbsGetIdxFromPosAndRelIdx(ao, kAoBlock.indexOf(OUT));
        const std::uint16_t input = FbsGetIdxFromPosAndRelIdx(ao, kAoBlock.indexOf(CAS_IN));
        const LinkObject link{
            .localIndex = output, .vcr = 0, .remoteIndex = input, .service = LinkService::Local};
        // The link goes to the first link index each time, so a second call would take the link
        // away from the block of the first.
        EXPECT_TRUE(FBWriteLinkObject(FIRST_LINK_INDEX, SUB_WHOLE, memoryOf(link)));
        return ao;
    }
    /// Announces a download or ends it.
    void download(bool announced) {
        EXPECT_EQ(write(0, RES_STATUS, bits16{announced ? ANNOUNCE : std::uint16_t{0}}),
                  WRITE_DONE);
    }
    /// Has the output give a percentage, by hand.
    void putOut(std::uint8_t ao, float percent) {
        setMode(ao, AUTO);
        // The mode must have taken hold before the setpoint is written, hence two passes first.
        // Subindex 2 is the value behind the status.
        execute({0, ao}, 2);
        EXPECT_EQ(write(ao, SP, befloat{percent}, 2), WRITE_DONE);
        // The HC block runs again behind the output block, because its scan carries what that
        // block has just computed to the terminal.
        execute({hc, ao, hc});
    }
    double current() { return plant->get(2100, Unit::Milliampere).value_or(-1); }
    /// Power loss and a start over the kept memory.
    void restart() {
        IMBInit();
        redundancy().RedundancyNotFirstStartUp();
        IOSInitPointerMioAreas(StartKind::Warm);
        EXPECT_TRUE(FBPowerUp());
    }
};

TEST_F(Hc, ModulesDeclaredBeforeItRunsComeIntoUse) {
    EXPECT_EQ(declare({IO_8AI, IO_4AO, IO_16DI, IO_16DO}), WRITE_DONE);
    setMode(hc, AUTO);
    EXPECT_FALSE(plant->failLineUp());
    execute({hc});
    EXPECT_TRUE(plant->failLineUp());
    const std::uint8_t ao = makeOutput(); // between the end of the download and the next scan
    execute({hc}, 2);
    EXPECT_EQ(errors(), 0);
    putOut(ao, 50.0f);
    EXPECT_NEAR(current(), 12.0, 0.01);
}

TEST_F(Hc, AnOutputGivesNoSignalBeforeItsBlockRuns) {
    startScan();
    makeOutput();
    execute({hc}, 2);
    EXPECT_NEAR(plant->get(2100, Unit::Volt).value_or(-1), 0.0, 0.01);
    EXPECT_NEAR(plant->get(2101, Unit::Volt).value_or(-1), 0.0, 0.01) << "nobody's";
}

TEST_F(Hc, AfterATakeOverEachBlockHasThePointThatItNames) {
    startScan();
    const std::uint8_t ao = makeOutput();
    execute({hc, ao}, 3);
    const ModuleArea whole = IOSgetMIOArea(MioArea::Active);
    ClearIOBeforeMakeActive();
    EXPECT_EQ(std::memcmp(&whole, &IOSgetMIOArea(MioArea::Active), sizeof whole), 0)
        << "the partner would have to get it again";

    // The partner has moved the block from point 3, and has died before it could tell all of that.
    auto& image = *sModuleInfo[RACK * IO_SLOTS + 1].area.as<Image4AO>();
    const Image4AO before = image;
    // The mark of point 0 is replaced, not joined, by that of point 3, and the claim moves
    // likewise. The block still names 2100, so afterwards point 0 has to be claimed, point 3 free
    // and the image as before.
    image.inUse = 1 << 3;
    image.units[0] = VOLT;
    IOSDelMIOPoint(RACK, 1, 0, 0, IO_BLOCKS);
    IOSAddMIOPoint(RACK, 1, 0, 3, IO_BLOCKS);
    ClearIOBeforeMakeActive();
    EXPECT_TRUE(IOSClaimsPoint(RACK, 1, 0, 0, IO_BLOCKS));
    EXPECT_FALSE(IOSClaimsPoint(RACK, 1, 0, 3, IO_BLOCKS));
    EXPECT_EQ(std::memcmp(&image, &before, sizeof image), 0);
}

TEST_F(Hc, ModulesAreDeclaredOutOfService) {
    startScan();
    EXPECT_EQ(declare({}), WRITE_WRONG_MODE);
    setMode(hc, OOS);
    execute({hc});
    const std::uint16_t revision = read<be16>(hc, ST_REV);
    // Subindexes count from 1, so 3 is slot 2. This write of one element raises the revision by
    // exactly one, and 5 lies behind the four slots.
    EXPECT_EQ(write(hc, IO_TYPE_R2, std::uint8_t{IO_8DI}, 3), WRITE_DONE);
    EXPECT_EQ(read<be16>(hc, ST_REV), revision + 1);
    EXPECT_EQ(declared(), (std::array<std::uint8_t, 4>{IO_8AI, IO_4AO, IO_8DI, IO_16DO}));
    EXPECT_EQ(write(hc, IO_TYPE_R2, std::uint8_t{IO_8DI}, 5), WRITE_BAD_INDEX);
    // One bad type makes the answer an error, yet the other three are taken: slot 1 keeps IO_4AO
    // while slots 0, 2 and 3 change.
    EXPECT_EQ(declare({IO_NONE, IO_TYPES, IO_8DI, IO_8DO}), WRITE_BAD_INDEX);
    EXPECT_EQ(declared(), (std::array<std::uint8_t, 4>{IO_NONE, IO_4AO, IO_8DI, IO_8DO}));
}

TEST_F(Hc, ASlotThatTheLadderUsesKeepsItsModule) {
    // The block is deleted so that the ladder's modules are there before a new one. Its slot must
    // go back into hc, which the helpers use.
    EXPECT_EQ(FBDelete(hc), Deletion::Done);
    IOSSetModule(RACK, 0, IO_8DI, IO_LADDER, &pointsOfLadder[0]);
    IOSSetModule(RACK, 1, IO_8DO, IO_LADDER, &pointsOfLadder[2]);
    hc = FBInstantiate(kHcBlock.ddItem).value();
    execute({hc}, 2);
    EXPECT_EQ(declare({IO_8DI, IO_4AO, IO_NONE, IO_NONE}), WRITE_DONE);
    // Slot 0 is wanted alike by both sides and gets both as clients. In slot 1 the ladder has
    // IO_8DO, so the IO_4AO of the write reads back as IO_NONE although the write was done.
    EXPECT_EQ(declared(), (std::array<std::uint8_t, 4>{IO_8DI, IO_NONE, IO_NONE, IO_NONE}));
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, RACK, 0)->clients, IO_BOTH);
}

TEST_F(Hc, AfterDefaultsTheSameModulesCanBeDeclaredAgain) {
    startScan();
    const std::uint8_t ao = makeOutput();
    FBDefault();
    EXPECT_EQ(declared(), (std::array<std::uint8_t, 4>{}));
    startScan();
    EXPECT_EQ(write(ao, XD_SCALE, CURRENT), WRITE_DONE);
    EXPECT_EQ(write(ao, CHANNEL, be16{2100}), WRITE_DONE);
    putOut(ao, 25.0f);
    EXPECT_NEAR(current(), 8.0, 0.01);
}

TEST_F(Hc, WhatTheBlocksHaveOnGoesOffWithTheDefaults) {
    startScan();
    IOSAddMIOPoint(RACK, 3, 0, 0, IO_BLOCKS);
    sModuleInfo[RACK * IO_SLOTS + 3].area.as<ImageDO>()->outputs = 1;
    execute({hc});
    ASSERT_EQ(plant->get(2300, Unit::Bit), 1);
    FBDefault();
    execute({hc}, 4);
    EXPECT_EQ(plant->get(2300, Unit::Bit), 0);
}

TEST_F(Hc, FailedModulesAndSuppliesShow) {
    startScan();
    EXPECT_EQ(errors(), 0);
    struct Case {
        unsigned slot;
        std::uint16_t error;
    };
    for (const auto& [slot, error] : {Case{2, ERR_INPUT_FAILURE}, Case{3, ERR_OUTPUT_FAILURE}}) {
        plant->silence(RACK, slot, true);
        execute({hc});
        EXPECT_EQ(errors(), error);
        // Four bits belong to each rack: with RACK as the 2 of the channels, slot 2 is bit 10 and
        // slot 3 bit 11. The comparison is exact, so no other module may show.
        EXPECT_EQ(read<bits16>(hc, MODULE_STATUS_R0_3), 1 << (RACK * 4 + slot));
        plant->silence(RACK, slot, false);
        execute({hc});
        EXPECT_EQ(errors(), 0);
    }

    sRsPrmUsed.featureSel = FEATURE_FAULT_STATE;
    execute({hc}, 2);
    plant->setSupply(RACK, backplane::Supply::Failed);
    execute({hc}, 3);
    EXPECT_EQ(errors(), ERR_INPUT_FAILURE | ERR_OUTPUT_FAILURE);
    EXPECT_EQ(mode(), OOS);
    plant->setSupply(RACK, backplane::Supply::Good);
    // Recovery takes time, so the block gets eight runs a second apart. It comes back to AUTO
    // without a mode write.
    for (int second = 0; second < 8; ++second) {
        RTOS_Sleep(1000);
        execute({hc});
    }
    EXPECT_EQ(errors(), 0);
    EXPECT_EQ(mode(), AUTO);
}

/// Neither with those of before the failure nor with their fault-state values.
TEST_F(Hc, AfterAFailedSupplyTheOutputsBeginWithWhatIsWantedNow) {
    startScan();
    EXPECT_EQ(write(0, FEATURE_SEL, bits16{FEATURE_FAULT_STATE}), WRITE_DONE);
    const std::uint8_t ao = makeOutput();
    // The three values can be told apart at the terminal: 75 before the failure is 16 mA, the
    // fault-state value 50 is 12 mA, and the 0 wanted afterwards is 4 mA.
    EXPECT_EQ(write(ao, FSAFE_VAL, befloat{50.0f}), WRITE_DONE);
    EXPECT_EQ(write(ao, IO_OPTS, bits16{IoOptions::FAULT_STATE_TO_VALUE}), WRITE_DONE);
    putOut(ao, 75.0f);
    ASSERT_NEAR(current(), 16.0, 0.01);
    for (const auto supply : {backplane::Supply::Failed, backplane::Supply::Good}) {
        plant->setSupply(RACK, supply);
        execute({0, hc, ao}, 3);
    }
    EXPECT_EQ(write(ao, SP, befloat{0.0f}, 2), WRITE_DONE);
    for (int i = 0; i < 10; ++i) {
        RTOS_Sleep(500);
        execute({0, hc, ao});
        EXPECT_LT(current(), 4.01) << i;
    }
    // A missing reading, which current() gives as -1, would pass the upper bound in the loop, so
    // the end asks for 4 mA itself.
    EXPECT_NEAR(current(), 4.0, 0.01);
}

TEST_F(Hc, OutputsGoOnAfterARestart) {
    startScan();
    const std::uint8_t ao = makeOutput();
    putOut(ao, 75.0f);
    restart();
    // No block has been executed since the restart, so the start itself must have put the 16 mA
    // out.
    EXPECT_NEAR(current(), 16.0, 0.01);
    setMode(ao, OOS);
    EXPECT_EQ(write(ao, FSAFE_VAL, befloat{50.0f}), WRITE_DONE);
    EXPECT_EQ(write(ao, IO_OPTS, bits16{IoOptions::FAULT_VALUE_AT_RESTART}), WRITE_DONE);
    restart();
    EXPECT_NEAR(current(), 12.0, 0.01) << "half of 4 to 20 mA";
}

TEST_F(Hc, WhatTheFirstMacrocycleComputesGoesOutAtOnce) {
    startScan();
    const std::uint8_t ao = makeOutput();
    putOut(ao, 75.0f);
    restart();
    EXPECT_EQ(write(ao, SP, befloat{25.0f}, 2), WRITE_DONE);
    // The HC block runs before the output block, yet in the first pass after a restart 25 percent
    // arrives as 8 mA. In the second pass the 12 mA for 50 percent waits for the next scan.
    execute({hc, ao});
    EXPECT_NEAR(current(), 8.0, 0.01);
    EXPECT_EQ(write(ao, SP, befloat{50.0f}, 2), WRITE_DONE);
    execute({hc, ao});
    EXPECT_NEAR(current(), 8.0, 0.01) << "the scan writes what follows";
}

TEST_F(Hc, BackInServiceTheBlocksBeginWithTheInputsOfNow) {
    startScan();
    const std::uint8_t di = FBInstantiate(kDiBlock.ddItem).value();
    EXPECT_EQ(write(di, CHANNEL, be16{2200}), WRITE_DONE);
    setMode(di, AUTO);
    execute({0, hc, di}, 2);
    EXPECT_EQ(read<DiscreteStatus>(di, OUT_D).status, GOOD);
    setMode(hc, OOS);
    execute({hc, di});
    plant->set(2200, 1, Unit::Bit);
    ucMIOClients = IO_BOTH; // the ladder drives the scan, and its next one comes later
    ladderSide.getLadInScanType = [] { return InScan; };
    ladderSide.ladderGetActualMacrocyle = [] { return std::uint32_t{1}; };
    blocksSide.SmGetTargetFbMacrocycle = [] { return std::uint32_t{100 * 32}; };
    EXPECT_EQ(setMode(hc, AUTO), WRITE_DONE);
    // The loop ends with the pass in which the HC block reaches AUTO, so the input block has run
    // just once behind it and must already show the 1.
    for (int i = 0; i < 3 && mode() != AUTO; ++i)
        execute({hc, di});
    ASSERT_EQ(ucCallMIOScan, ScanOwner::Ladder);
    EXPECT_EQ(read<DiscreteStatus>(di, OUT_D).value, 1);
}

TEST_F(Hc, ADownloadWithoutNewModulesLeavesTheBlocksFreeToChange) {
    startScan();
    for (int i = 0; i < 2; ++i) {
        download(true);
        execute({hc}, 2);
    }
    download(false);
    execute({hc}, 2);
    putOut(makeOutput(), 50.0f);
    EXPECT_NEAR(current(), 12.0, 0.01);
}

TEST_F(Hc, ADownloadGoesOnAfterARestart) {
    startScan();
    download(true);
    setMode(hc, OOS);
    EXPECT_EQ(declare({IO_8AI, IO_4AO, IO_NONE, IO_NONE}), WRITE_DONE);
    restart();
    EXPECT_EQ(declare({IO_8AI, IO_4AO, IO_NONE, IO_16DO}), WRITE_DONE);
    download(false);
    restart();
    execute({hc}, 4);
    for (const auto& [slot, type] : {std::pair{1, IO_4AO}, {2, IO_NONE}, {3, IO_16DO}})
        EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, RACK, slot)->type, type) << slot;
}

TEST_F(Hc, ModulesDeclaredRightAfterARestartComeIntoUse) {
    startScan();
    setMode(hc, OOS);
    download(true);
    execute({hc}, 2);
    download(false);
    download(true); // before the first one came into use
    download(false);
    restart();
    EXPECT_EQ(declare({IO_8AI, IO_4AO, IO_16DI, IO_8DI}), WRITE_DONE);
    execute({hc}, 4);
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, RACK, 3)->type, IO_8DI);
}

TEST_F(Hc, ADownloadOfAnotherModuleTypeSwitchesNoOutput) {
    startScan();
    for (std::uint8_t point = 0; point < 8; ++point)
        IOSAddMIOPoint(RACK, 3, 0, point, IO_BLOCKS);
    download(true);
    setMode(hc, OOS);
    // Slot 3 changes from outputs to IO_8AI while eight of its points are claimed, so the scan
    // must not take the new contents for output bits.
    EXPECT_EQ(declare({IO_8AI, IO_4AO, IO_16DI, IO_8AI}), WRITE_DONE);
    IOSMIOScanOut(); // by the ladder, with the old configuration
    for (unsigned channel = 2300; channel < 2308; ++channel)
        EXPECT_EQ(plant->get(channel, Unit::Bit), 0) << channel;
}

TEST_F(Hc, DeletingItLeavesTheOutputsInFaultState) {
    startScan();
    const std::uint8_t ao = makeOutput();
    EXPECT_EQ(write(ao, IO_OPTS, bits16{IoOptions::FAULT_VALUE_AT_RESTART}), WRITE_DONE);
    putOut(ao, 75.0f);
    setMode(hc, OOS);
    execute({hc});
    ucMIOClients = IO_BOTH;
    EXPECT_EQ(FBDelete(hc), Deletion::Done);
    // FSAFE_VAL was not written, and the output falls from 16 mA to 4 mA, which is 0 percent, with
    // the deletion itself.
    EXPECT_NEAR(current(), 4.0, 0.01);
    EXPECT_EQ(read<be16>(ao, CHANNEL), 0);
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, RACK, 1)->clients, 0);
    EXPECT_EQ(ucCallMIOScan, ScanOwner::Ladder);
    EXPECT_EQ(ucHC_position, 255);
}

} // namespace
