/*
 * Checks how a TEMP8 module in rack 1, slot 2 is configured and read, on a simulated rack. Two
 * clients can share the module: the ladder's record in nvol1131 and the image for the function
 * blocks. A test registers one or both, changes inputs or injects faults through `rack`, and lets
 * scan() run the I/O scan. It then compares the command bytes written, the values, and the masks
 * `failed` and `differs`. Effects take several scans to appear, so the scan counts are part of
 * what is tested. The last two tests call the command list and the range limits directly.
 */
#include "RackTest.h"

#include <rackio/Temperature.h>

#include <algorithm>
#include <cmath>

using backplane::Fault;
using backplane::Unit;

namespace {

using Bytes = std::vector<int>;
// The rack's number for the module's first input. MODULE + 5 is the sixth one, which shows as bit
// 5, 0x20, in `failed`.
constexpr unsigned MODULE = 1200;

struct TemperatureTest : RackTest {
    TemperatureTest() {
        start();
        rack->plug(1, 2, backplane::ModuleType::TEMP8);
        // The macrocycle counts in 1/32 ms, so this is 200 ms for each scan; the scan counts below
        // rest on it.
        clients.macrocycle = 200 * 32;
        clients.ladderScanTime = 201; // the blocks drive the scan
    }

    /// As a download leaves it.
    void useForLadder() {
        // The record is filled and its commands are queued before IOSSetModule hands it to the
        // scan.
        std::ranges::copy(ksData8Temp.channel, ladder.channel);
        queueTempConfiguration(ladder.pending);
        ladder.configuring = 1;
        IOSSetModule(1, 2, IO_8TEMP, IO_LADDER, &ladder);
    }
    ImageTemp& useForBlocks() {
        declareForBlocks(1, 2, IO_8TEMP);
        return image<ImageTemp>(1, 2);
    }
    /// The commands that some scans give the module.
    Bytes scan(int times) {
        // Writes before this mark do not count. Zeros at offset 1 are left out as well, so the
        // result holds just the command bytes, in their order.
        const std::uint64_t before = rack->writes();
        while (times--)
            IOSMIOScanIn();
        Bytes commands;
        for (const auto& write : rack->writesSince(before))
            if (write.offset == 1 && write.value != 0)
                commands.push_back(write.value);
        return commands;
    }

    STemperatureIn& ladder = nvol1131.sTemperatureIn[0];
};

TEST_F(TemperatureTest, TheLadderConfiguresItsModuleAndGetsValuesInItsUnits) {
    useForLadder();
    ladder.channel[1].EngUnit = ConvertTempUnit(FAHRENHEIT);
    ladder.channel[6].EngUnit = ConvertTempUnit(OHM);
    ladder.channel[7].EngUnit = ConvertTempUnit(KELVIN);
    for (const unsigned channel : {0, 1, 7})
        rack->set(MODULE + channel, 100, Unit::Celsius);
    rack->set(MODULE + 6, 138.5, Unit::Ohm);
    scan(10);
    EXPECT_EQ(ladder.failed, 0);
    EXPECT_EQ(ladder.differs[0] | ladder.differs[1], 0);
    EXPECT_EQ(ladder.value[0], 100);
    EXPECT_EQ(ladder.value[1], 212);
    EXPECT_EQ(ladder.value[6], 138.5);
    EXPECT_FLOAT_EQ(ladder.value[7], 373.15f);
    EXPECT_EQ(nvol1131.ucModuleIdHW[6], 19);

    queueTempConfiguration(ladder.pending);
    ladder.configuring = 1;
    EXPECT_EQ(scan(6), (Bytes{0x60, 0x50, 0x6F, 0x5F, 0x93}));
}

TEST_F(TemperatureTest, ValuesAreTakenAtMostEveryHalfSecond) {
    ImageTemp& blocks = useForBlocks();
    blocks.configuring = 0;
    scan(20);
    Bytes refreshed;
    for (int pass = 0; pass < 9; ++pass) {
        // Every pass sets a different temperature, so a changed value marks a scan that refreshed
        // it.
        rack->set(MODULE, pass, Unit::Celsius);
        const float before = blocks.value[0];
        scan(1);
        if (pass > 0 && blocks.value[0] != before)
            refreshed.push_back(pass * 200);
    }
    // With a scan every 200 ms, 400 ms is too early and 600 ms is the next chance, three passes
    // on. The eight counted passes therefore hold two refreshes at least, and the assertion guards
    // the indexing.
    ASSERT_GE(refreshed.size(), 2u);
    EXPECT_EQ(refreshed[1] - refreshed[0], 600);
}

TEST_F(TemperatureTest, FaultsReachBothClients) {
    useForLadder();
    ImageTemp& blocks = useForBlocks();
    blocks.block = 7;
    scan(10);
    EXPECT_EQ(ladder.failed, 0xFF) << "the block holds the module in configuration mode";
    blocks.configuring = 0;
    rack->setFault(Fault::BrokenSensor, MODULE + 5, true);
    scan(2);
    EXPECT_EQ(blocks.failed, 0x20);
    EXPECT_EQ(ladder.failed, 0x20);

    rack->setFault(Fault::WrongCheckByte, MODULE, true);
    rack->set(MODULE, 55, Unit::Celsius);
    scan(6);
    // The AND is 0xFF only if both clients have lost all eight values. Where the OR is 0, neither
    // has lost one.
    EXPECT_EQ(blocks.failed & ladder.failed, 0xFF);
    EXPECT_EQ(blocks.value[0], 20);
    rack->setFault(Fault::WrongCheckByte, MODULE, false);
    scan(1);
    IOSReadForBlocks(1 * IO_SLOTS + 2);
    EXPECT_EQ(blocks.value[0], 55) << "without waiting for the interval";

    rack->setFault(Fault::AlteredReadBack, MODULE, true);
    // Just the second download command is queued, so the altered answer shows in differs[1] while
    // differs[0] stays 0.
    PutCmdTemp(TEMP_DOWNLOAD[1], blocks.pending);
    scan(3);
    EXPECT_EQ((Bytes{blocks.differs[0], blocks.differs[1], ladder.differs[1]}),
              (Bytes{0, 0xFF, 0xFF}));

    scan(3);
    rack->silence(1, 2, true);
    // Three silent scans leave the values standing, with no more than the broken sensor's 0x20.
    // The fourth fails all of them and clears the module's identity.
    scan(3);
    EXPECT_EQ(blocks.failed | ladder.failed, 0x20);
    scan(1);
    EXPECT_EQ(blocks.failed & ladder.failed, 0xFF);
    EXPECT_EQ(nvol1131.ucModuleIdHW[6], 0);
}

// It takes commands, and answers none.
TEST_F(TemperatureTest, AnotherTypeInTheSlotFailsTheValuesOfBothClients) {
    useForLadder();
    ImageTemp& blocks = useForBlocks();
    blocks.configuring = 0;
    using backplane::ModuleType;
    for (int type = int(ModuleType::DI8); type < int(ModuleType::SUPPLY); ++type) {
        if (type == int(ModuleType::TEMP8))
            continue;
        SCOPED_TRACE(type);
        // A working TEMP8 comes first each time, so the failure below is due to the type plugged
        // after it.
        rack->plug(1, 2, ModuleType::TEMP8);
        scan(20);
        ASSERT_EQ(blocks.failed | ladder.failed, 0);
        rack->plug(1, 2, static_cast<ModuleType>(type));
        scan(20);
        EXPECT_EQ(blocks.failed & ladder.failed, 0xFF);
    }

    for (const unsigned inputs : {0x93, 0x60, 0x6F, 0x50, 0x5F}) {
        SCOPED_TRACE(inputs);
        rack->plug(1, 2, ModuleType::TEMP8);
        scan(20);
        ASSERT_EQ(blocks.failed | ladder.failed, 0);
        rack->plug(1, 2, ModuleType::DI8);
        // One bit for each input: 0x93 sets points 0, 1, 4 and 7, so that the inputs read as that
        // command byte.
        for (unsigned point = 0; point < 8; ++point)
            rack->set(MODULE + point, inputs >> point & 1, Unit::Bit);
        scan(20);
        EXPECT_EQ(blocks.failed & ladder.failed, 0xFF) << "inputs that look like an answer";
    }

    rack->plug(1, 2, ModuleType::TEMP8);
    scan(20);
    rack->plug(1, 2, ModuleType::DI16);
    // Ten scans of 200 ms are still tolerated, whereas the loops above expect the failure after
    // twenty.
    scan(10);
    EXPECT_EQ(blocks.failed | ladder.failed, 0) << "for two seconds";

    rack->plug(1, 2, ModuleType::TEMP8);
    clients.macrocycle = 10000 * 32;
    scan(20);
    ASSERT_EQ(blocks.failed, 0);
    queueTempConfiguration(blocks.pending);
    // The check comes before the scan in each pass, so it covers the state after none to nine
    // scans.
    for (int pass = 0; pass < 10; ++pass, scan(1))
        EXPECT_EQ(blocks.failed, 0) << "in a slow scan that configures it";
}

TEST_F(TemperatureTest, AModuleThatIsExchangedGetsItsConfigurationAgain) {
    ImageTemp& blocks = useForBlocks();
    // Whatever `configuring` says, a fresh module must be noticed in the first scan and be set up
    // eight scans later. Its values count again four scans after configuration mode ends.
    for (const std::uint8_t configuring : {0, 1}) {
        blocks.configuring = configuring;
        rack->plug(1, 2, backplane::ModuleType::TEMP8);
        scan(1);
        EXPECT_EQ(blocks.differs[0], 0xFF);
        EXPECT_EQ(blocks.failed, 0xFF);
        scan(8);
        EXPECT_EQ(blocks.differs[0] | blocks.differs[1], 0);
        blocks.configuring = 0;
        scan(4);
        EXPECT_EQ(blocks.failed, 0);
    }
}

TEST_F(TemperatureTest, TheLadderBearsThreeRequestsThatAreNotTaken) {
    useForLadder();
    scan(12);
    // The byte put into the window before each scan stands where the answer would be. Three such
    // scans are borne, and the fourth fails all the values.
    for (const int failed : {0, 0, 0, 0xFF}) {
        IMBPutByte(0x93, 1, 2, 1); // the request still stands in the window
        scan(1);
        EXPECT_EQ(ladder.failed, failed);
    }
    scan(4);
    EXPECT_EQ(ladder.failed, 0);
    for (const std::uint8_t configuring : {0, 1}) {
        ladder.configuring = configuring;
        IMBPutByte(0x6F, 1, 2, 1); // what sets it up is sent again
        // Five scans are enough for the five commands; with `configuring` set, a sixth is given.
        EXPECT_EQ(scan(5 + configuring), (Bytes{0x60, 0x50, 0x6F, 0x5F, 0x93}));
    }
}

TEST_F(TemperatureTest, TheLaddersUnitsReturnWhenTheBlocksLeave) {
    useForLadder();
    rack->set(MODULE, 100, Unit::Celsius);
    scan(12);
    ImageTemp& blocks = useForBlocks();
    // While both clients use the module, the blocks' units win: 100 °C reaches the ladder as 212.
    blocks.channel[0].EngUnit = ConvertTempUnit(FAHRENHEIT);
    blocks.configuring = 0;
    queueTempConfiguration(blocks.pending);
    scan(12);
    ASSERT_EQ(ladder.value[0], 212);
    IOSDelModule(1, 2, IO_BLOCKS);
    scan(12);
    EXPECT_EQ(ladder.value[0], 100);
}

TEST_F(TemperatureTest, TheLadderGoesOnWhileTheBlocksOnlyListTheModule) {
    useForLadder();
    scan(12);
    ImageTemp& blocks = useForBlocks();
    const auto measures = [&](double celsius) {
        rack->set(MODULE, celsius, Unit::Celsius);
        scan(12);
        return ladder.failed == 0 && ladder.value[0] == celsius;
    };
    EXPECT_TRUE(measures(100)) << "without a TEMP block";
    // A block position together with `configuring` keeps the module from the ladder. Either one
    // alone does not, as the last two calls show.
    blocks.block = 7;
    queueTempConfiguration(blocks.pending);
    EXPECT_FALSE(measures(200)) << "with one that is out of service";
    blocks.configuring = 0;
    EXPECT_TRUE(measures(200));
    blocks.block = NO_BLOCK_POSITION;
    blocks.configuring = 1;
    EXPECT_TRUE(measures(300)) << "after it was deleted";
}

TEST_F(TemperatureTest, TheBoundBlockFollowsEveryPassOfTheBlocks) {
    ImageTemp& blocks = useForBlocks();
    scan(1);
    blocks.block = 7;
    scan(1);
    rack->silence(1, 2, true);
    scan(1);
    ucBlkInScanType = BlockStop;
    scan(1);
    // Scan by scan: no block bound, block 7, block 7 again although the module is silent, then
    // stopped. That makes two runs.
    EXPECT_EQ(clients.executed, (Bytes{7, 7}));
}

TEST(Temperature, PendingCommands) {
    std::uint8_t list[4] = {};
    // A command equal to the last one queued is merged, so the second 0x60 vanishes but the one
    // after 0x6F stays. Four entries fill the list and 0x5F is dropped; an empty list gives 0.
    for (const std::uint8_t command : {0x60, 0x60, 0x6F, 0x60, 0x50, 0x5F})
        PutCmdTemp(command, list);
    for (const int command : {0x60, 0x6F, 0x60, 0x50})
        EXPECT_EQ(GetCmdTemp(list), command);
    EXPECT_FALSE(GetCmdTemp(list));
}

TEST(Temperature, LimitsOfTheSensors) {
    // The Kelvin and Rankine rows close in on the same upper limit: 1123.2 K is 2021.76 °R, so
    // 2021 passes and 2022 does not.
    const struct {
        std::uint8_t sensor, connection;
        TempRange range;
        std::uint16_t unit;
        int faults; ///< 1 too low, 2 too high
    } cases[] = {
        {4, 3, {100, 1123.2f}, KELVIN, 0},   {4, 3, {100, 1124}, KELVIN, 2},
        {4, 3, {131, 2021}, RANKINE, 1},     {4, 3, {132, 2022}, RANKINE, 2},
        {4, 1, {-1000, 1000}, CELSIUS, 0},   {4, 2, {-1000, 1000}, CELSIUS, 3},
        {201, 1, {-6, 22}, MILLIVOLT, 0},    {8, 1, {-1e9, 1e9}, CELSIUS, 0},
        {151, 2, {NAN, 212}, FAHRENHEIT, 1},
    };
    for (const auto& [sensor, connection, range, unit, faults] : cases) {
        TempRange limited = range;
        EXPECT_EQ(FBTempLimitRange(sensor, connection, limited, unit), faults == 0) << range.high;
        // Bit 0 stands for a low end that was moved and bit 1 for a high end, so both give 3. NAN
        // is unequal to everything, itself included, so its row has bit 0 set in any case.
        EXPECT_EQ((limited.low != range.low) | (limited.high != range.high) << 1, faults);
    }
}

} // namespace
