/*
 * Runs HART modules on a simulated rack through scan passes and compares what the blocks, the
 * ladder and the loops then hold. The tests share one fixture, which plugs and declares a module,
 * attaches a device to a loop, and runs passes that write before they read. Much depends on the
 * number of passes, since currents are read in some and devices in others, one loop after the
 * other. The rest deals with change: lost or replaced devices and modules, shared ownership,
 * downloads and take-overs.
 */
#include "RackTest.h"

#include <rackio/HartImage.h>
#include <rackio/Readings.h>

#include <algorithm>

using backplane::HartDevice;
using backplane::ModuleType;
using backplane::Unit;

namespace {

struct HartTest : RackTest {
    HartTest() { start(); }

    // Loop 7 of slot 1 is 100 + 70 + 8 = 178.
    static unsigned loop(unsigned number, unsigned slot = 1) {
        return slot * 100 + number * 10 + 8;
    }

    ImageHart& use(std::uint8_t type, std::uint8_t slot = 1) {
        rack->plug(0, slot, type == IO_8HARTIN ? ModuleType::HART_IN8 : ModuleType::HART_OUT8);
        EXPECT_EQ(declareForBlocks(0, slot, type), iIOSDone);
        return image<ImageHart>(0, slot);
    }
    void attach(unsigned number, const char* tag = "TT-1") {
        device.tag = HartDevice::text(tag);
        device.message = HartDevice::text("SERVICED");
        // The value carries the loop number, so a reading shows which loop it came from: loop 4
        // gives 104.
        device.set({.code = 3, .value = 100.0 + number, .unit = 1001});
        ASSERT_EQ(rack->setDevice(loop(number), device), "");
    }
    static void scan(int times = 1) {
        while (times--) {
            IOSMIOScanOut();
            IOSMIOScanIn();
        }
    }
    double current(unsigned number) { return *rack->get(loop(number), Unit::Milliampere); }

    HartDevice device;
    SAnalogHart& ladder = nvol1131.sAnalogHart[0];
};

TEST_F(HartTest, CurrentsAndDevicesTakeTurns) {
    ImageHart& blocks = use(IO_8HARTIN);
    for (const unsigned number : {1, 4}) {
        attach(number);
        blocks.loops[number].codes[2] = 3;
    }
    rack->set(loop(7), 12, Unit::Milliampere);
    scan();
    EXPECT_EQ(blocks.loops[7].variables[HART_CURRENT].value, 12);
    EXPECT_EQ(blocks.loops[7].variables[HART_CURRENT].status, 0x80);
    EXPECT_EQ(blocks.loops[7].units[HART_CURRENT], MILLIAMPERE);

    // With two devices the passes go currents, loop 1, loop 4, currents. The new 13 mA therefore
    // stays unseen until the fourth pass.
    rack->set(loop(7), 13, Unit::Milliampere);
    scan();
    EXPECT_EQ(blocks.loops[1].variables[2].value, 101);
    EXPECT_EQ(blocks.loops[1].units[2], 1001);
    EXPECT_EQ(blocks.loops[1].variables[0].status, HART_OUT_OF_SERVICE) << "no code";
    EXPECT_EQ(blocks.loops[4].variables[2].status, HART_OUT_OF_SERVICE) << "not visited yet";
    scan();
    EXPECT_EQ(blocks.loops[4].variables[2].value, 104);
    EXPECT_EQ(blocks.loops[7].variables[HART_CURRENT].value, 12);
    scan();
    EXPECT_EQ(blocks.loops[7].variables[HART_CURRENT].value, 13);

    const HartDeviceInfo& told = blocks.loops[4].device;
    EXPECT_EQ(told.tag, device.tag);
    EXPECT_EQ(told.message, device.message);
    EXPECT_EQ(told.upperRange, 100);
    EXPECT_EQ(told.identity.deviceType, device.deviceType);
    EXPECT_EQ(told.identity.profile, device.profile);
    EXPECT_EQ(told.burst[3].settings[0], 4);
}

TEST_F(HartTest, WhatALostDeviceToldIsClearedAndReadAgain) {
    ImageHart& blocks = use(IO_8HARTIN);
    HartLoop& first = blocks.loops[0];
    first.variables[0] = {0x80, 5.0f}; // from before a restart
    scan(2);
    EXPECT_EQ(first.variables[0].status, HART_OUT_OF_SERVICE);
    EXPECT_EQ(first.variables[0].value, 0);

    attach(0);
    scan(3);
    rack->silence(0, 1, true);
    // Names the block that has to be executed when the loop is lost.
    first.block = 9;
    scan();
    EXPECT_EQ(blocks.faults, IO_FAULT);
    EXPECT_EQ(first.variables[HART_CURRENT].status, HART_OUT_OF_SERVICE);
    EXPECT_EQ(first.device.tag, HartDevice::text(""));
    EXPECT_EQ(clients.executed, std::vector{9});
    rack->silence(0, 1, false); // the device's counters have not moved
    scan(3);
    EXPECT_EQ(blocks.faults, 0);
    EXPECT_EQ(first.device.tag, device.tag);
    EXPECT_EQ(first.device.message, device.message);

    attach(0, "TT-2");
    scan(3);
    EXPECT_EQ(first.device.tag, device.tag);
}

TEST_F(HartTest, ASharedOutputModuleFollowsTheOwnersAndTheLaddersSettings) {
    IOSSetModule(0, 1, IO_8HARTOUT, IO_LADDER, &ladder);
    IOSAddMIOPoint(0, 1, 0, IO_WHOLE_GROUP, IO_LADDER);
    ImageHart& blocks = use(IO_8HARTOUT);
    attach(0);
    // Loop 0 stays the ladder's while 1 and 2 go to the blocks. The ladder writes 8 and the blocks
    // 16, so each current tells who drove it.
    for (const std::uint8_t number : {0, 1, 2}) {
        if (number > 0)
            IOSAddMIOPoint(0, 1, number, HART_CURRENT, IO_BLOCKS);
        ladder.channel[number].value[HART_CURRENT] = 8;
        blocks.loops[number].variables[HART_CURRENT].value = 16;
        blocks.faultValues[number] = 4;
    }
    // Both sides ask for a code in variable 7; the module must get the ladder's 3, not the blocks'
    // 4.
    ladder.channel[0].VarC[7] = 3;
    ladder.channel[0].sb = 2;
    blocks.loops[0].codes[7] = 4;
    scan(2);
    EXPECT_EQ((std::array{current(0), current(1)}), (std::array{8.0, 16.0}));
    EXPECT_EQ(rack->loop(loop(0))->codes[7], 3);
    EXPECT_EQ(rack->loop(loop(0))->safeBehaviour, 2);
    EXPECT_EQ(ladder.channel[0].value[7], 100);

    ASSERT_EQ(ucScanType, 1) << "a pass for the devices is next";
    clients.ladderOutScan = LadFreeze;
    ladder.channel[0].value[HART_CURRENT] = 9;
    // 0x05 selects loops 0 and 2. Loop 2 goes to its fault value 4, loop 1 is not selected and
    // keeps 16, and loop 0 is the ladder's, whose freeze holds 8 against the new 9.
    blocks.faultSelection = 0x05;
    ucBlkOutScanType = OutScanPowerUp;
    IOSMIOScanOut();
    EXPECT_EQ((std::array{current(0), current(1), current(2)}), (std::array{8.0, 16.0, 4.0}));
}

/// Also when that is all in which the new one differs.
TEST_F(HartTest, AReplacedModuleGetsTheLaddersSafeBehaviour) {
    for (SHart& channel : ladder.channel) {
        // Without variables the safe behaviour is the one setting here that can tell whether the
        // new module was set up.
        std::ranges::fill(channel.VarC, HART_NO_VARIABLE);
        channel.sb = 2;
    }
    IOSSetModule(0, 1, IO_8HARTOUT, IO_LADDER, &ladder);
    for (const ModuleType type : {ModuleType::HART_OUT8, ModuleType::None, ModuleType::HART_OUT8}) {
        rack->plug(0, 1, type);
        if (type != ModuleType::None)
            attach(0);
        scan(2);
    }
    EXPECT_EQ(rack->loop(loop(0))->safeBehaviour, 2);
}

/// The blocks take some time to agree to a new module of the ladder. Until then its loops are
/// nobody's, and its program may drive one in its first scan alone.
TEST_F(HartTest, ANewModulesLoopsGoOnFromWhereTheyAreOrFromTheFirstScan) {
    rack->plug(0, 1, ModuleType::HART_OUT8);
    const auto declare = [&] {
        ladder = {};
        IOSSetModule(0, 1, IO_8HARTOUT, IO_LADDER, &ladder);
        IOSAddMIOPoint(0, 1, 0, IO_WHOLE_GROUP, IO_LADDER);
    };
    befloat &first = ladder.channel[0].value[HART_CURRENT],
            &second = ladder.channel[1].value[HART_CURRENT];
    declare();
    first = second = 16;
    scan(3);
    IOSDelModule(0, 1, IO_LADDER);
    IOSHcBlockExecutes();
    IOSIniDownload(IO_LADDER);
    declare();
    second = 20; // from the blocks' record, which is of another module
    IOSEndDownload(IO_LADDER);
    IOSMIOScanIn();
    // What the module really puts out replaces the 20 that came from the record.
    EXPECT_EQ(second, 16);
    first = 8;
    scan(3);
    second = 0; // as if the restart had come before the reading
    IOSLadderBegins();
    scan(3);
    // Neither the 8 nor the 0 has gone out, as the loops have no owner before the swap.
    EXPECT_EQ((std::array{current(0), current(1)}), (std::array{16.0, 16.0}));
    IOSSwapMIOArea();
    scan(3);
    // After the swap the program's 8 is driven, while the 0 has given way to the 16 read from the
    // module.
    EXPECT_EQ((std::array{current(0), current(1)}), (std::array{8.0, 16.0}));
}

TEST_F(HartTest, ATakeOverReadsEverythingAtOnce) {
    ImageHart& blocks = use(IO_8HARTIN);
    for (unsigned number = 0; number < HART_LOOPS; ++number)
        attach(number);
    rack->set(loop(7), 12, Unit::Milliampere);
    ucBlkInScanType = BlockStop;
    // One call has to do without any scan pass, and with the blocks' input scan stopped. In known,
    // each bit stands for one of the eight loops.
    IOSReadForBlocks(1);
    EXPECT_EQ(blocks.known, 0xFF);
    EXPECT_EQ(blocks.loops[7].variables[HART_CURRENT].value, 12);
}

TEST_F(HartTest, AnAreaThatADownloadHasHandedOutAgainGetsNothingFromItsOldSlot) {
    const ImageHart& old = use(IO_8HARTIN);
    rack->set(loop(0), 12, Unit::Milliampere);
    IOSIniDownload(IO_BLOCKS);
    declareForBlocks(0, 1, IO_NONE);
    const ImageHart& next = use(IO_8HARTIN, 2);
    // The module in slot 1 still carries 12 mA. Unless the area is really reused, the test would
    // prove nothing.
    ASSERT_EQ(&old, &next);
    scan(3);
    EXPECT_EQ(next.loops[0].variables[HART_CURRENT].value, 0);
}

} // namespace
