/*
 * Fails and restores the supplies of a test rack and checks what the scan then does to an output,
 * to the fail line and to the traceback. The cases share startWithOutput(), which leaves one
 * output on and the traceback empty, so that events() lists what a case itself has caused. The
 * argument of scan() is the time that passes before that scan, and the sums of these arguments are
 * what the three-second wait is checked with. The feature has to be selected before
 * startWithOutput(), because that already scans.
 */
#include "RackTest.h"
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>

#include <vector>

using backplane::ModuleType;
using backplane::Supply;
using backplane::Unit;

namespace {

constexpr std::uint8_t FAULTSTATE = 0x04;

struct PowerSupplyTest : RackTest {
    /// A rack with an output that the blocks hold on.
    void startWithOutput(backplane::Kind kind = backplane::Kind::Standard) {
        start(kind);
        rack->plug(0, 0, ModuleType::DO8);
        declareForBlocks(0, 0, IO_8DO);
        IOSAddMIOPoint(0, 0, 0, 0, IO_BLOCKS);
        // Bit 0 of the image is channel 0 on the rack, which outputIsOn() reads back.
        image<ImageDO>(0, 0).outputs = 1;
        scan(0); // with the feature the supervision must let the first scan-out pass
        scan(0);
        // Drops what the start itself has recorded, since the cases compare the whole list of
        // events.
        EraseTraceback();
    }

    // Sleeps first and then scans once: scan(2900) is a single scan 2900 ms later, with nothing
    // scanned in between.
    static void scan(std::uint32_t ms) {
        RTOS_Sleep(ms);
        IOSMIOScanOut();
        IOSMIOScanIn();
    }
    bool outputIsOn() { return rack->get(0, Unit::Bit) == 1; }

    /// The supervision's events, oldest first.
    static std::vector<std::string> events() {
        std::vector<std::string> texts;
        // The index is empty at the end of the traceback, so an empty traceback gives an empty
        // list.
        for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
            if (const std::string text = GetTraceBack(*i).file; text.starts_with("RACK_PS"))
                texts.push_back(text);
        return texts;
    }
    using Texts = std::vector<std::string>;
};

TEST_F(PowerSupplyTest, WithoutTheFeatureAFailureIsOnlyRecorded) {
    startWithOutput();
    rack->setSupply(0, Supply::Failed);
    for (int i = 0; i < 3; ++i)
        scan(100);
    EXPECT_EQ(getIOServerRackDiag(0), RACK_FAILED);
    EXPECT_TRUE(outputIsOn());
    EXPECT_TRUE(rack->failLineUp());
    rack->setSupply(0, Supply::Good);
    scan(100);
    // Three scans saw the failed supply, yet it is recorded once, and its return once.
    EXPECT_EQ(events(), (Texts{"RACK_PS_FAIL_DETECT", "RACK_PS_OK"}));
}

TEST_F(PowerSupplyTest, AFailureHoldsTheOutputsUntilTheRacksWereGoodForThreeSeconds) {
    clients.featureSel = FAULTSTATE;
    startWithOutput();
    ASSERT_TRUE(outputIsOn());
    rack->setSupply(0, Supply::Failed);
    scan(100);
    scan(100);
    EXPECT_FALSE(outputIsOn());
    EXPECT_FALSE(rack->failLineUp());
    EXPECT_TRUE(rack->controller(1).forceLed);
    // The LED was forced after the second scan and is not after this one, so a single look at it
    // would not tell that it blinks.
    scan(2500);
    EXPECT_FALSE(rack->controller(1).forceLed) << "it blinks";

    rack->setSupply(0, Supply::Good);
    scan(100);
    // The supply was first seen good one scan ago, so 2900 ms are still short of the three
    // seconds.
    scan(2900);
    rack->setSupply(0, Supply::Failed); // once more before the time is over
    scan(50);
    rack->setSupply(0, Supply::Good);
    scan(50);
    scan(50);
    // Counted from the first good scan after the second failure this makes 50 + 2900 = 2950 ms, so
    // the output is still held. The next 100 ms make 3050 and free it. Without a new start of the
    // count it would have been free long before.
    scan(2900);
    EXPECT_FALSE(outputIsOn());
    scan(100);
    EXPECT_TRUE(outputIsOn());
    EXPECT_TRUE(rack->failLineUp());
    // The second failure came while the outputs were still held, so it adds no event of its own.
    EXPECT_EQ(events(), (Texts{"RACK_PS_FAIL_STATE", "RACK_PS_OK"}));
}

TEST_F(PowerSupplyTest, WhatAClientLeavesDuringAFailureStaysOff) {
    clients.featureSel = FAULTSTATE;
    for (const IOClient client : {IO_LADDER, IO_BLOCKS}) {
        SCOPED_TRACE(int{client});
        startWithOutput();
        ucMIOClients = client;
        // startWithOutput() has declared the module for the blocks. For the ladder the slot is
        // given up and declared again with the ladder's record, and one more scan brings its value
        // to the wire.
        if (client == IO_LADDER) {
            declareForBlocks(0, 0, IO_NONE);
            IOSSetModule(0, 0, IO_8DO, IO_LADDER, &nvol1131.sPoint[0]);
            IOSAddMIOPoint(0, 0, 0, 0, IO_LADDER);
            nvol1131.sPoint[0].bits = 1;
            scan(0);
        }
        ASSERT_TRUE(outputIsOn());
        rack->setSupply(1, Supply::Failed);
        scan(100);
        scan(100);
        // Plays a whole download of the client, from its begin to the HC block that sees the
        // result. The declaration is made for the blocks in both rounds, so a download of the
        // ladder is an empty one, and that is how the ladder leaves the slot.
        const auto declareNext = [&](std::uint8_t type) {
            IOSIniDownload(client);
            declareForBlocks(0, 0, type);
            IOSEndDownload(client);
            IOSHcBlockSeesConfiguration();
            IOSHcBlockSeesConfiguration();
        };
        declareNext(IO_NONE);
        scan(100);
        rack->setSupply(1, Supply::Good);
        for (int i = 0; i < 3; ++i)
            scan(3000);
        // The line is up again, so the hold is over, and the output is off because nobody has it
        // any more.
        EXPECT_TRUE(rack->failLineUp());
        EXPECT_FALSE(outputIsOn());
        declareNext(IO_8DI);
        scan(100);
        EXPECT_EQ(usersOf(active(0, 0)), IO_BLOCKS) << "the slot is free for another module";
        // Leaves the slot free for the next round, which declares its own output module there.
        declareForBlocks(0, 0, IO_NONE);
    }
}

/// What the outputs were before the power loss is in the images of both clients.
TEST_F(PowerSupplyTest, AfterARestartTheOutputsWaitForTheirValuesAndTheRacks) {
    for (const bool fails : {false, true}) {
        for (const IOClient users : {IO_BLOCKS, IO_BOTH}) {
            clients.featureSel = FAULTSTATE;
            startWithOutput();
            IOSSetModule(0, 0, IO_8DO, IO_LADDER, &nvol1131.sPoint[0]);
            image<ImageDO>(0, 0).faultSelection = 1; // off
            if (fails) {
                rack->setSupply(0, Supply::Failed);
                scan(100);
                scan(100);
            }
            // The restart: the bus is taken again and the areas are set up warm, so the images are
            // not started anew.
            IMBInit();
            IMBTryAcquireBus();
            ucMIOClients = users;
            IOSInitPointerMioAreas(StartKind::Warm);
            ucBlkOutScanType = OutScanPowerUp;
            IOSPowerUpBlocks();
            // The blocks alone may raise the line while they power up, provided that the supplies
            // are good. With the ladder among the users it stays down until releaseOutputs().
            EXPECT_EQ(rack->failLineUp(), !fails && users == IO_BLOCKS);
            releaseOutputs();
            // Now a failed supply is the one thing that still keeps the line down.
            EXPECT_EQ(rack->failLineUp(), !fails);
            ucBlkOutScanType = OutScanMirror;
            rack->setSupply(0, Supply::Good);
            // Five scans a second apart outlast the three seconds, also when these begin with the
            // first of them.
            for (int i = 0; i < 5; ++i)
                scan(1000);
            EXPECT_TRUE(rack->failLineUp());
            EXPECT_FALSE(outputIsOn()) << fails << users;
        }
    }
}

TEST_F(PowerSupplyTest, DeselectingTheFeatureFreesTheOutputsAtAnyMoment) {
    for (const backplane::Kind kind : {backplane::Kind::Standard, backplane::Kind::Shared}) {
        for (const bool goodAgain : {false, true}) {
            clients.featureSel = FAULTSTATE;
            startWithOutput(kind);
            rack->setSupply(0, Supply::Failed);
            scan(100);
            scan(100);
            if (goodAgain) { // and waiting for the three seconds
                rack->setSupply(0, Supply::Good);
                scan(100);
            }
            ASSERT_FALSE(outputIsOn());
            // Without goodAgain the supply is still failed here. One scan must free the output all
            // the same, with no wait of three seconds.
            clients.featureSel = 0;
            scan(100);
            EXPECT_TRUE(outputIsOn()) << static_cast<int>(kind) << goodAgain;
            EXPECT_EQ(events().back(), "RACK_PS_USR_UNLOCK");
        }
    }
}

// Lowering the line also gives the bus away: the partner must have seen the failure before.
TEST_F(PowerSupplyTest, OnASharedRackBothModulesAgreeOnTheFailure) {
    clients.featureSel = FAULTSTATE;
    clients.standAlone = false;
    startWithOutput(backplane::Kind::Shared);
    const auto partner = plugPartner();
    // Writes the partner's registers as its heartbeat would: 3 sets its fail line to 1 and 1 sets
    // it to 0, together with the code itself.
    const auto partnerSays = [&](std::uint8_t code) {
        partner->write(backplane::FAIL_LINE, code > 2);
        partner->write(backplane::WINDOW + 3, code);
    };
    partnerSays(3);

    rack->setSupply(0, Supply::Failed);
    // Five scans see the failure, and the output stays on because the partner has not reported it
    // yet.
    for (int i = 0; i < 5; ++i)
        scan(100);
    EXPECT_TRUE(outputIsOn());
    EXPECT_TRUE(IsRackProblemPSDetected()) << "this is what the heartbeat tells the partner";
    partnerSays(1);
    scan(100);
    EXPECT_FALSE(outputIsOn());
    scan(100);
    EXPECT_TRUE(rack->controller(1).hasBus);

    rack->setSupply(0, Supply::Good);
    scan(100);
    // More than three seconds with a good supply do not raise the line, because the partner still
    // reports the failure. The wait begins when it agrees: 100 + 3000 ms after the first scan that
    // can see that.
    scan(5000);
    EXPECT_FALSE(rack->failLineUp());
    partnerSays(3);
    scan(100);
    scan(100);
    scan(3000);
    EXPECT_TRUE(outputIsOn());
}

} // namespace
