/*
 * Checks when the values of the wires get into the ladder's records, and how many scans the ladder
 * has to wait for them. IOSLadderBegins() or a download opens the wait, and scansUntilRead() scans
 * until it has ended. The records lie in nvol1131 and are handed over when a module is declared;
 * the server then writes readings and failure marks into them. The cases go from modules that
 * answer, over missing and faulty ones, to frozen inputs and to downloads that the HC block has
 * not seen yet.
 */
#include "RackTest.h"

#include <Platform/Rtos.h>
#include <rackio/HartImage.h>
#include <rackio/Readings.h>
#include <rackio/Temperature.h>

using backplane::Fault;
using backplane::ModuleType;
using backplane::Unit;

namespace {

struct ReadingsTest : RackTest {
    ReadingsTest() {
        start();
        // The macrocycle counts in 1/32 ms, so this is 200 ms.
        clients.macrocycle = 200 * 32;
        analog.bIsThere = 1;
        std::ranges::copy(ksData8Temp.channel, temperature.channel);
        points[0].input = points[0].configured = FLAG_ON;
    }

    // Answers 1 when the first scan has already ended the wait, and 0 when the ladder still waits
    // after the last one allowed. The sleep comes after an unsuccessful scan, so a result of 1 has
    // taken no waiting time.
    static int scansUntilRead(int most = 1000) {
        for (int scans = 1; scans <= most; ++scans) {
            IOSLadderScans();
            IOSMIOScanIn();
            if (!IOSLadderWaits())
                return scans;
            RTOS_Sleep(IOS_WAITING_SCAN_MS);
        }
        return 0;
    }

    // The first records of each kind. A module with two groups takes points[0] and points[1], and
    // the next one begins at points[2].
    SPoint* const points = &nvol1131.sPoint[0];
    SAnalogIn& analog = nvol1131.sAnalogIn[0];
    STemperatureIn& temperature = nvol1131.sTemperatureIn[0];
    SAnalogHart& hart = nvol1131.sAnalogHart[0];
    SDataPulse& pulses = nvol1131.sDataPulse[0];
};

TEST_F(ReadingsTest, ModulesThatAnswerAreReadWithTheNextScan) {
    const struct {
        ModuleType module;
        IOType type;
        LadderRef record;
        unsigned channel;
        double before, now;
        Unit unit;
        std::function<double()> read;
    } cases[] = {
        {ModuleType::DI8, IO_8DI, points, 0, 1, 0, Unit::Bit, [&] { return points[0].bits; }},
        {ModuleType::TEMP8, IO_8TEMP, &temperature, 0, 95, 20, Unit::Celsius,
         [&] { return temperature.failed ? -1 : temperature.value[0].get(); }},
        {ModuleType::HART_IN8, IO_8HARTIN, &hart, 8, 20, 4, Unit::Milliampere,
         [&] { return hart.channel[0].value[8].get(); }},
    };
    for (const auto& [module, type, record, channel, before, now, unit, read] : cases) {
        SCOPED_TRACE(IO_TYPE_NAMES[type]);
        rack->plug(0, 0, module);
        // The slot still has the type of the round before, which must go before another one is
        // declared.
        IOSDelModule(0, 0, IO_LADDER);
        ASSERT_EQ(IOSSetModule(0, 0, type, IO_LADDER, record), iIOSDone);
        queueTempConfiguration(temperature.pending);
        temperature.configuring = 1;
        // Two different signals one after the other: the second shows that the record is read anew
        // and does not keep what the first start has left.
        for (const double signal : {before, now}) {
            ASSERT_EQ(rack->set(channel, signal, unit), "");
            IOSLadderBegins();
            EXPECT_EQ(scansUntilRead(), 1);
            EXPECT_EQ(read(), signal);
        }
    }
}

/// Its currents are the ladder's own.
TEST_F(ReadingsTest, DevicesOfAnOutputModuleAreReadToo) {
    rack->plug(0, 0, ModuleType::HART_OUT8);
    backplane::HartDevice device;
    device.set({.code = 3, .value = 20, .unit = 1001});
    // The device hangs on the channel of the first loop. The loop asks for variable 3 in its first
    // place, so the 20 of the device replaces the 95 there.
    rack->setDevice(8, device);
    SHart& loop = hart.channel[0];
    loop.VarC[0] = 3;
    loop.value[0] = 95; // from before a restart
    loop.value[HART_CURRENT] = 12;
    IOSSetModule(0, 0, IO_8HARTOUT, IO_LADDER, &hart);
    clients.ladderOutScan = LadFreeze; // while the ladder waits
    IOSLadderBegins();
    EXPECT_EQ(scansUntilRead(), 1);
    EXPECT_EQ(loop.value[0], 20);
    // The current of an output loop is what the ladder wants to put out, so reading the device
    // must leave it alone.
    EXPECT_EQ(loop.value[HART_CURRENT], 12);

    // The device now says 95, and ten scans with a stopped program must not bring that into the
    // record.
    clients.ladderInScan = clients.ladderOutScan = LadStop;
    device.set({.code = 3, .value = 95, .unit = 1001});
    rack->setDevice(8, device);
    for (int scans = 0; scans < 10; ++scans) {
        IOSMIOScanIn();
        IOSMIOScanOut();
    }
    EXPECT_EQ(loop.value[0], 20) << "the inputs of a stopped program may be frozen";
    clients.ladderInScan = InScan;
    clients.ladderOutScan = LadFreeze;
    // The module falls silent while the outputs are frozen, and the wait must still come to an
    // end.
    rack->silence(0, 0, true);
    IOSLadderBegins();
    EXPECT_LE(scansUntilRead(), 5);
}

TEST_F(ReadingsTest, AMissingModuleIsSoonGivenUp) {
    IOSSetModule(0, 0, IO_8DI, IO_LADDER, points);
    IOSSetModule(0, 1, IO_8AI, IO_LADDER, &analog);
    IOSSetModule(0, 2, IO_8TEMP, IO_LADDER, &temperature);
    IOSSetModule(0, 3, IO_8HARTIN, IO_LADDER, &hart);
    // Slot 1 is used by the blocks as well, which must not lengthen the wait of the ladder.
    declareForBlocks(0, 1, IO_8AI);
    // An empty slot and two wrong modules: none of the three is what one of the four slots was
    // declared as.
    for (const ModuleType other : {ModuleType::None, ModuleType::DO16, ModuleType::DI16}) {
        for (unsigned slot = 0; slot < 4; ++slot)
            rack->plug(0, slot, other);
        // The marks are set back, so that each round has to set them itself.
        temperature.failed = 0;
        analog.bIsThere = 1;
        analog.failures = 0;
        IOSLadderBegins();
        EXPECT_LE(scansUntilRead(), 5);
        // All eight bits are set: no channel may pass off its old value as a reading.
        EXPECT_EQ(temperature.failed, 0xFF) << "a temperature of before";
        EXPECT_EQ(analog.bIsThere, 2) << "a current of before";
    }
}

TEST_F(ReadingsTest, PulsesAreNotAwaited) {
    rack->plug(0, 0, ModuleType::PUL16);
    // The module is silent on purpose. A wait that ends with the first scan then shows that nobody
    // asked for its answer.
    rack->silence(0, 0, true);
    IOSSetModule(0, 0, IO_16PUL, IO_LADDER, &pulses);
    IOSLadderBegins();
    EXPECT_EQ(scansUntilRead(), 1);
}

TEST_F(ReadingsTest, AModuleThatAnswersWronglyIsSoonGivenUp) {
    rack->plug(0, 0, ModuleType::TEMP8);
    IOSSetModule(0, 0, IO_8TEMP, IO_LADDER, &temperature);
    // The module is there and answers, but its check byte does not match, so all its temperatures
    // count as failed and the ladder goes on.
    rack->setFault(Fault::WrongCheckByte, 0, true);
    IOSLadderBegins();
    EXPECT_EQ(scansUntilRead(), 1);
    EXPECT_EQ(temperature.failed, 0xFF);
    rack->setFault(Fault::WrongCheckByte, 0, false);
    rack->set(0, 40, Unit::Celsius);
    // With the fault gone the next start reads the module as usual, so the failure has left
    // nothing behind.
    IOSLadderBegins();
    EXPECT_EQ(scansUntilRead(), 1);
    EXPECT_EQ(temperature.value[0], 40);
}

TEST_F(ReadingsTest, AModuleWhoseTempBlockIsOutOfServiceIsNotAwaited) {
    rack->plug(0, 0, ModuleType::TEMP8);
    IOSSetModule(0, 0, IO_8TEMP, IO_LADDER, &temperature);
    declareForBlocks(0, 0, IO_8TEMP);
    // This is set in the image of the blocks and not in the ladder's record. The ladder must learn
    // from it that there is nothing to wait for.
    image<ImageTemp>(0, 0).block = 7;
    IOSLadderBegins();
    EXPECT_EQ(scansUntilRead(), 1);
    EXPECT_EQ(temperature.failed, 0xFF);
}

/// The ladder begins with a module that the blocks go on using.
TEST_F(ReadingsTest, TheBlocksKeepTheirTemperaturesWhileTheLadderBegins) {
    rack->plug(0, 0, ModuleType::TEMP8);
    IOSSetModule(0, 0, IO_8TEMP, IO_LADDER, &temperature);
    declareForBlocks(0, 0, IO_8TEMP);
    ImageTemp& blocks = image<ImageTemp>(0, 0);
    // The blocks have finished their configuration before the ladder starts, so a failure in their
    // image could come from nothing but the ladder's start.
    blocks.configuring = 0;
    queueTempConfiguration(blocks.pending);
    IOSLadderBegins();
    ASSERT_EQ(scansUntilRead(), 1);
    IMBPutByte(0x93, 0, 0, 1); // a request that it has not taken yet
    IOSLadderBegins();
    // The request that is still pending may cost one more scan, but it must not mark the
    // temperatures of the blocks as failed.
    EXPECT_LE(scansUntilRead(), 2);
    EXPECT_EQ(blocks.failed, 0);
}

/// A new version comes while inputs are frozen.
TEST_F(ReadingsTest, FrozenInputsAreThoseThatTheLadderHasRead) {
    // Declares the same four modules each time. The type of slot 0 decides whether the ladder gets
    // one digital group or two.
    const auto download = [&](IOType digital) {
        IOSIniDownload(IO_LADDER);
        IOSSetModule(0, 0, digital, IO_LADDER, points);
        IOSSetModule(0, 1, IO_8AI, IO_LADDER, &analog);
        IOSSetModule(0, 2, IO_8TEMP, IO_LADDER, &temperature);
        IOSSetModule(0, 3, IO_8HARTIN, IO_LADDER, &hart);
        IOSEndDownload(IO_LADDER);
    };
    // Sets two wires of each kind: bit 0 of both digital groups, the currents of slots 1 and 3,
    // and the first two sensors.
    const auto signals = [&](double bit, double current, double celsius) {
        for (const unsigned channel : {0, 10})
            rack->set(channel, bit, Unit::Bit);
        for (const unsigned channel : {100, 308})
            rack->set(channel, current, Unit::Milliampere);
        for (const unsigned channel : {200, 201})
            rack->set(channel, celsius, Unit::Celsius);
    };
    const auto currentOfLoop = [&] { return hart.channel[0].value[HART_CURRENT].get(); };
    rack->plug(0, 0, ModuleType::DI16);
    rack->plug(0, 1, ModuleType::AI8);
    rack->plug(0, 2, ModuleType::TEMP8);
    rack->plug(0, 3, ModuleType::HART_IN8);
    points[1].input = points[1].configured = FLAG_ON;
    for (SHart& loop : hart.channel)
        std::ranges::fill(loop.status, HART_OUT_OF_SERVICE);
    temperature.failed = IO_FAULT;
    temperature.configuring = 1;
    queueTempConfiguration(temperature.pending);

    // The inputs are frozen before the first download. Its modules have never been read, so they
    // must be read once in spite of that.
    clients.ladderInScan = LadFreeze;
    signals(1, 12, 20);
    download(IO_8DI);
    EXPECT_EQ(scansUntilRead(), 1);
    // Kept as it was read, to be compared after the wire has changed.
    const std::uint16_t middle = analog.value[0];
    EXPECT_EQ(points[0].bits, 1);
    EXPECT_NE(middle, 0);
    EXPECT_EQ(temperature.value[0], 20);
    EXPECT_EQ(temperature.failed, 0);
    EXPECT_EQ(currentOfLoop(), 12);

    signals(0, 4, 95);
    // Bit 1 is the second sensor. It has no value that could be kept, while the first one has its
    // 20.
    temperature.failed = 0x02; // another sensor
    temperature.configuring = 1;
    queueTempConfiguration(temperature.pending);
    download(IO_16DI);
    // The wire is at 0, so this 1 can vanish only when the new group is really read.
    points[1].bits = 1;
    IOSLadderBegins(); // a restart
    EXPECT_EQ(scansUntilRead(), 1);
    // Scans once more, to show that the values also stay after the wait is over.
    EXPECT_EQ(scansUntilRead(), 1);
    EXPECT_EQ(points[0].bits, 1);
    EXPECT_EQ(points[1].bits, 0) << "the new group";
    EXPECT_EQ(analog.value[0], middle);
    EXPECT_EQ(temperature.value[0], 20);
    EXPECT_EQ(temperature.value[1], 95);
    EXPECT_EQ(currentOfLoop(), 12);

    // All wires change again, and nothing follows them: what was new has been read and is now
    // frozen like the rest.
    signals(1, 20, 40);
    RTOS_Sleep(1000);
    EXPECT_EQ(scansUntilRead(), 1);
    EXPECT_EQ(points[1].bits, 0) << "read once";
    EXPECT_EQ(temperature.value[1], 95);
}

/// The HC block has not seen the new configuration yet.
TEST_F(ReadingsTest, NewInputsAreReadBeforeTheOutputsChange) {
    rack->plug(0, 0, ModuleType::DI8);
    rack->plug(0, 1, ModuleType::DI8);
    rack->set(0, 1, Unit::Bit);
    rack->set(100, 1, Unit::Bit);
    declareForBlocks(0, 1, IO_8DI);
    points[2].input = points[2].configured = FLAG_ON;
    // The HC block runs before the download and not after it, so the new configuration stays
    // unseen to the end of the case.
    IOSHcBlockExecutes();
    IOSIniDownload(IO_LADDER);
    IOSSetModule(0, 0, IO_8DI, IO_LADDER, &points[0]);
    IOSSetModule(0, 1, IO_8DI, IO_LADDER, &points[2]);
    IOSEndDownload(IO_LADDER);
    EXPECT_EQ(scansUntilRead(), 1);
    // The result is 1 only if bit 0 has arrived in both groups, in the one of the new module and
    // in the one that is shared with the blocks.
    EXPECT_EQ(points[0].bits & points[2].bits, 1);
    EXPECT_TRUE(getFlagLadderNewDownload());
    EXPECT_EQ(usersOf(active(0, 1)), IO_BOTH);
}

/// With frozen outputs the module stays the ladder's, which has no record of it any more.
TEST_F(ReadingsTest, ALadderAwaitsNoModuleThatItHasLeft) {
    rack->plug(0, 0, ModuleType::DI8DO4);
    ucMIOClients = IO_LADDER;
    IOSSetModule(0, 0, IO_8DI4DO, IO_LADDER, points);
    clients.ladderOutScan = LadFreeze;
    // A download without any declaration, with which the ladder leaves all its modules.
    IOSIniDownload(IO_LADDER);
    IOSEndDownload(IO_LADDER);
    for (int starts = 0; starts < 2; ++starts) {
        IOSLadderBegins();
        EXPECT_EQ(scansUntilRead(), 1);
    }
    EXPECT_EQ(usersOf(active(0, 0)), IO_LADDER);
}

/// A program may set a coil in its first scan only. What a block gets is its own from the start,
/// and a valve waits until the program has computed its value.
TEST_F(ReadingsTest, DiscreteOutputsBesideNewInputsAreTheLaddersAtOnce) {
    for (const std::uint8_t slot : {0, 1})
        rack->plug(0, slot, ModuleType::DI8DO4);
    rack->plug(0, 2, ModuleType::HART_OUT8);
    rack->plug(0, 3, ModuleType::DO8);
    declareForBlocks(0, 1, IO_8DI4DO);
    declareForBlocks(0, 3, IO_8DO);
    // The ladder has this module before the download, the ones in slots 0 to 2 come to it with the
    // download.
    IOSSetModule(0, 3, IO_8DO, IO_LADDER, &points[6]); // of which it has had nothing
    IOSAddMIOPoint(0, 3, 0, 3, IO_BLOCKS);
    IOSHcBlockExecutes();
    IOSIniDownload(IO_LADDER);
    for (const std::uint8_t slot : {0, 1}) {
        // Each of these modules takes two groups, inputs and then outputs, so slot 1 has points[2]
        // and points[3].
        IOSSetModule(0, slot, IO_8DI4DO, IO_LADDER, &points[2 * slot]);
        IOSAddMIOPoint(0, slot, 1, IO_WHOLE_GROUP, IO_LADDER);
    }
    // The ladder gets the whole group first, and the block then takes point 3 out of it.
    IOSAddMIOPoint(0, 1, 1, 3, IO_BLOCKS);
    IOSSetModule(0, 3, IO_8DO, IO_LADDER, &points[6]);
    IOSAddMIOPoint(0, 3, 0, IO_WHOLE_GROUP, IO_LADDER);
    IOSSetModule(0, 2, IO_8HARTOUT, IO_LADDER, &hart);
    IOSAddMIOPoint(0, 2, 0, IO_WHOLE_GROUP, IO_LADDER);
    IOSEndDownload(IO_LADDER);
    EXPECT_GT(scansUntilRead(), 0);
    // 0x09 is points 0 and 3. Where a block has point 3, bit 3 must go from the ladder's record
    // and 0x01 is left.
    points[1].bits = points[3].bits = points[6].bits = 0x09;
    hart.channel[0].value[HART_CURRENT] = 12;
    for (int scans = 0; scans < 3; ++scans) {
        IOSMIOScanIn();
        IOSMIOScanOut();
    }
    // The download is still unseen, so all that follows already holds before the HC block has run.
    EXPECT_TRUE(getFlagLadderNewDownload());
    EXPECT_EQ(points[1].bits, 0x09);
    EXPECT_EQ(points[3].bits, 0x01);
    EXPECT_EQ(points[6].bits, 0x01) << "a module that it has already";
    // Channel 10 is group 1, bit 0 of slot 0. The coil is on the wire, while the current of slot 2
    // stays at 0 although its record asks for 12.
    EXPECT_EQ(rack->get(10, Unit::Bit), 1);
    EXPECT_EQ(rack->get(208, Unit::Milliampere), 0);
}

} // namespace
