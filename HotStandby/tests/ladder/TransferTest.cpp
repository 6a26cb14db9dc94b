// When the ladder's images travel, and what a download does to that.

#include "LadderPairTest.h"

#include <1131/Supervision.h>
#include <APShell/Mirrored.h>
#include <blocks/FBAccess.h>

namespace redund {
namespace {

// Watches which of the ladder's images a simulated partner hears, and when, as downloads, role
// changes and a slower line come in between. A download throws the pair back to synchronizing: the
// partner compares application by application and fetches the static data, and only then do
// dynamic images and host writes flow again. Other cases let the module under test play the
// receiver by taking an image of its own tables, changing the tables and feeding the image back.
// Images wait for the end of a pass, so holding cycleLock keeps them, and also activations, from
// taking effect.
class TransferTest : public LadderPairTest {
protected:
    TransferTest() { blocks::FBFirstTime(); }

    // Goes through the whole sequence: configuration, program, commit, activation. A failed ASSERT
    // leaves this helper alone and the calling case goes on.
    static void download(std::string_view program, std::vector<le16> outputGroups = {}) {
        ASSERT_EQ(pLadder->DownloadConf({}, {}, {}, outputGroups), LADDER_DONE);
        ASSERT_EQ(sendProgram(program), LADDER_DONE);
        ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
        ASSERT_TRUE(pLadder->awaitActivation());
    }

    /// From the ladder's first application on. Only the variables differ.
    void partnerComparesUpTo(std::uint8_t last) {
        partner.become(STANDBY_RED, SYNCHRONIZING);
        for (std::uint8_t application = RED_1131_CONFIG; application <= last; ++application) {
            // The static values are the one part that the partner asks for instead of finding it
            // equal. It confirms them only after this module has named the same service, and then
            // goes on comparing.
            if (application == RED_1131_STATIC_DATA) {
                partnerAsksFor(application);
                waitFor([=] { return own.analysis.ucServConf == application; });
                partner.analysis.ucServConf = application;
                partner.tell(DIAG_ANALYSIS);
                partner.become(STANDBY_RED, SYNCHRONIZING);
            }
            partner.analysis.ucApp = application;
            partner.analysis.ucConfConclusion = CONF_EQUAL;
            partner.tell(DIAG_ANALYSIS);
        }
    }

    /// Returns in the middle of the image that goes before the roles change.
    void beginLastImageOverSerialLine() {
        RedForceSerial();
        RTOS_Sleep(7000);
        // The image under way when the roles are asked to change is allowed to finish. The one
        // that begins after it is the last image, and the caller gets control while that is being
        // sent.
        waitFor(is1131TransferInProgress);
        RedundSwitchOverReq();
        waitFor([] { return !is1131TransferInProgress(); });
        waitFor(is1131TransferInProgress);
    }
};

TEST_F(TransferTest, NoDatumOfADownloadPassesBeforeTheStandbyHasItsProgram) {
    enum : std::uint8_t { FORWARD = 151, FORWARD_CNF, WRITE };
    runAs(ACTIVE_RED);
    download("LDFF 0; STM 1; _END");
    // The download itself ends the synchronous state, before the partner has said anything.
    EXPECT_EQ(localState(), SYNCHRONIZING);
    RTOS_Sleep(2 * PASS);
    EXPECT_FALSE(partner.heardOf(FrameClass::Diag, DIAG_ANALYSIS).empty()) << "it tells at once";
    partner.heard.clear();

    // A partner that has not heard of it goes to the end of its cycle and calls itself ready.
    for (const RedState state : {SYNCHRONIZING, SYNC_STANDBY}) {
        partner.become(STANDBY_RED, state);
        partner.analysis.ucApp = state == SYNCHRONIZING ? RED_1131_LAST : FAKE_APP;
        // The partner claims first the last application and then the end of the cycle, both as
        // equal. Neither claim may count, since it refers to the old program.
        partner.analysis.ucConfConclusion = CONF_EQUAL;
        partner.tell(DIAG_ANALYSIS);
        EXPECT_EQ(own.analysis.ucConfConclusion, CONF_NOT_READY);
        EXPECT_EQ(localState(), SYNCHRONIZING);
    }
    ladder::storeHostsValue({ladder::DATA_LS, 7}, bytesOf("07000000"));
    // This write is held back, while the one forwarded by the partner below is refused outright
    // with 80004005.
    redundancy().Red1131Write({ladder::DATA_LS, 7, 0, bytesOf("07000000")});
    partner.send({FrameClass::LadderCommand, FORWARD, Bytes(bytesOf("0400030000000401000000"))});
    // Stops just short of the static data. Up to there neither an image nor a write may leave,
    // even with 5 seconds to do so.
    partnerComparesUpTo(RED_1131_STATIC_DATA - 1);
    RTOS_Sleep(5000);
    EXPECT_TRUE(partner.heardOf(FrameClass::Database, RED_1131_DYNAMIC).empty());
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, WRITE), "");
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, FORWARD_CNF), "80004005 ");

    // Includes the static data and one application more. That is enough to release the dynamic
    // images and the held write, although the state becomes SYNC_ACTIVE only when the partner
    // calls itself ready.
    partnerComparesUpTo(RED_1131_STATIC_DATA + 1);
    RTOS_Sleep(1000);
    EXPECT_FALSE(imagesHeard(RED_1131_DYNAMIC).empty()) << "before the partner is complete";
    EXPECT_FALSE(own.analysis.ucSetLS_FS_Transf) << "or they would be transferred for ever";
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, WRITE), "0400070000000407000000 ");
    partner.become(STANDBY_RED, SYNC_STANDBY);
    partner.tell(DIAG_ANALYSIS);
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

TEST_F(TransferTest, TheRunningLadderSendsItsDataOnTheLastCableToo) {
    runAs(ACTIVE_RED);
    nvol1131.LD[599] = 0x01020304;
    RTOS_Sleep(7000);
    const auto images = imagesHeard(RED_1131_DYNAMIC);
    // One image at least every 400 ms, which makes 17 in 7 seconds.
    ASSERT_GE(images.size(), 7000 / 400);
    // LD begins at byte 100 of this image, so LD[599] stands at 100 + 2396 = 2496, high byte
    // first.
    EXPECT_EQ(hex(Bytes(images.back()).subspan(100 + 599 * 4, 4)), "01020304");
    // The mean interval is added to 1000000. With 17 images it is 7000 / 17 = 411, so about
    // 1000411 is expected.
    EXPECT_NEAR(redundancy().RedGetTimeInMsToSync1131(), 1000000 + 7000 / images.size(), 30);

    RedForceSerial();
    // One scan is left for the change of line before counting starts, so that segments sent over
    // the faster line do not enter the measured gaps.
    RTOS_Sleep(SCAN);
    partner.heard.clear();
    RTOS_Sleep(7000);
    EXPECT_GE(imagesHeard(RED_1131_DYNAMIC).size(), 7000 / 800);
    const auto segments = partner.heardOf(FrameClass::Database, RED_1131_DYNAMIC);
    for (std::size_t next = 1; next < segments.size(); ++next)
        EXPECT_GE(segments[next].tick - segments[next - 1].tick, 120u) << "others need the line";
}

/// An image of so many values takes seconds.
TEST_F(TransferTest, OverTheSerialLineABitThatChangesBeforeTheRolesDoGoesByItself) {
    enum : std::uint8_t { WRITE = 153, WRITE_CNF };
    runAs(ACTIVE_RED);
    // Makes the image long enough for the bit to change while it is still being sent.
    nvol1131.sVar1131.uiLongRangeD = 2300;
    nvol1131.B[7] = ladder::BOOL_ON;
    partner.onFrame = [this](const RedSyncFrame& frame) {
        if (frame.ucClass == FrameClass::LadderCommand && frame.ucService == WRITE)
            partner.send({FrameClass::LadderCommand, WRITE_CNF, be32(0)});
    };
    beginLastImageOverSerialLine();
    nvol1131.B[7] = ladder::BOOL_OFF; // in the middle of the image
    // The roles change without another full image, which would take longer than this on the serial
    // line. The changed bit goes as a single write: kind 2, index 7, one byte, value 0.
    EXPECT_LT(waitFor([] { return isStandby(); }, 5000), 1000u);
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, WRITE), "0200070000000100 ");
    EXPECT_FALSE(is1131TransferInProgress());
}

TEST_F(TransferTest, OverTheSerialLineTheHeirRunsAProgramThatWasStartedBeforeTheRolesChange) {
    runAs(ACTIVE_RED);
    nvol1131.sVar1131.ulRun = FLAG_OFF;
    beginLastImageOverSerialLine();
    pLadder->ChooseMode(ladder::RunMode::Run); // in the middle of the image
    waitFor([] { return isStandby(); }, 5000);
    const auto images = imagesHeard(RED_1131_DYNAMIC);
    // The module now plays its own heir. Its run state is cleared so that the images heard have to
    // bring it back, the first one and then the last.
    nvol1131.sVar1131.ulRun = FLAG_OFF;
    RedUpdate1131Databases(images.front(), RED_1131_DYNAMIC);
    RedUpdate1131Databases(images.back(), RED_1131_DYNAMIC);
    EXPECT_TRUE(nvol1131.sVar1131.ulRun);
}

TEST_F(TransferTest, NoRoleChangesTowardsAPartnerThatHasFallenSilent) {
    shareRack();
    runAs(ACTIVE_RED);
    partner.cut = {true, true, true};
    // The partner has been silent for 4 seconds when the request comes, and 20 seconds later the
    // module must still be the ACTIVE.
    RTOS_Sleep(4000);
    RedundSwitchOverReq();
    RTOS_Sleep(20000);
    EXPECT_TRUE(isActive());
}

TEST_F(TransferTest, TenSegmentsOfDataGoInOneScan) {
    runAs(ACTIVE_RED);
    // With this range an image has ten segments. The groups of ten below match the images only as
    // long as that holds.
    nvol1131.sVar1131.uiLongRangeD = 2300;
    RTOS_Sleep(9000);
    const auto segments = partner.heardOf(FrameClass::Database, RED_1131_DYNAMIC);
    ASSERT_GE(segments.size(), 200u);
    for (std::size_t first = 0; first < 200; first += 10)
        EXPECT_EQ(segments[first + 9].tick - segments[first].tick, 90u) << first;
}

TEST_F(TransferTest, HalfAnImageOfAStoppedLadderHoldsUpNoUpdate) {
    runAs(ACTIVE_RED);
    // The largest range makes an image that is certainly unfinished when the ladder is stopped.
    nvol1131.sVar1131.uiLongRangeD = ladder::NUM_VALUES;
    waitFor(is1131TransferInProgress);
    pLadder->ChooseMode(ladder::RunMode::Stop);
    partnerAsksFor(RED_1131_LAST);
    waitFor([] { return own.analysis.ucServConf == RED_1131_LAST; });
    RTOS_Sleep(PASS);
    // The application asked for arrives exactly once and complete, although the dynamic image
    // before it was broken off.
    EXPECT_TRUE(imagesHeard(RED_1131_MODBUS_AO) == std::vector(1, imageOf(RED_1131_MODBUS_AO)));
    // The first byte of the frame counts on across the two services, so no segment lies between
    // the abandoned image and the update.
    EXPECT_EQ(partner.heardOf(FrameClass::Database, RED_1131_MODBUS_AO)[0].frame.room[0],
              partner.heardOf(FrameClass::Database, RED_1131_DYNAMIC).back().frame.room[0] + 1);
}

TEST_F(TransferTest, ADownloadThatPausesDoesNotHoldUpThePair) {
    runAs(ACTIVE_RED);
    download("LDM 0; STM 1; _END");
    partnerComparesUpTo(RED_1131_STATIC_DATA + 1);
    // Sent without a commit, so the download stays open. Dynamic images pause for it, but only for
    // about half a minute.
    sendProgram("LDM 0; STM 2; _END");
    RTOS_Sleep(SCAN);
    partner.heard.clear();
    RTOS_Sleep(29000);
    EXPECT_TRUE(imagesHeard(RED_1131_DYNAMIC).empty());
    RTOS_Sleep(1000);
    RTOS_Sleep(1000);
    EXPECT_FALSE(imagesHeard(RED_1131_DYNAMIC).empty());
}

TEST_F(TransferTest, OnlyALadderWithAProgramCountsAsDownloadedAfterAnUpdate) {
    runAs(ACTIVE_RED);
    own.analysis.uc1131DownloadComplete = RED_FALSE;
    // A scan finds no program here and leaves the flag cleared. After the download further down
    // the same step sets it again.
    RTOS_Sleep(SCAN);
    EXPECT_FALSE(own.analysis.uc1131DownloadComplete);
    download("LDM 0; STM 1; _END");
    EXPECT_TRUE(own.analysis.ucSetLS_FS_Transf);
    own.analysis.uc1131DownloadComplete = RED_FALSE;
    RTOS_Sleep(SCAN);
    EXPECT_TRUE(own.analysis.uc1131DownloadComplete);
}

TEST_F(TransferTest, AStandbyTakesNoDownloadAndForgetsACommittedOne) {
    runAs(ACTIVE_RED);
    ASSERT_EQ(sendProgram("LDFF 0; STM 1; _END"), LADDER_DONE);
    RTOS_Sleep(1);
    {
        // No scan can come between commit and step-down, so the download is committed but not yet
        // activated when the role changes.
        const RtosLock noScan(pLadder->cycleLock);
        ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
        RedGoToStateSyncStandby();
    }
    RTOS_Sleep(SCAN);
    EXPECT_EQ(pLadder->DownloadConf({}, {}, {}, {}), LADDER_FAILED);
    EXPECT_EQ(sendProgram("LDFF 0; STM 1; _END"), LADDER_FAILED);
    EXPECT_EQ(pLadder->commitDownload({}, 0), LADDER_FAILED);
    RedGoToStateSyncActive();
    RTOS_Sleep(1000);
    // The module has been ACTIVE again for a second. If the committed program had survived the
    // time as STANDBY, it would have switched B[1] on.
    EXPECT_EQ(nvol1131.B[1], ladder::BOOL_OFF);
}

TEST_F(TransferTest, AScanDuringWhichTheModuleStepsDownActivatesNothing) {
    runAs(ACTIVE_RED);
    pLadder->SetBackForeGroundTimes(40, 0); // a pause after every instruction
    download("LDFF 0; STM 5; LDM 0; LDM 0; _END");
    RedGoToStateSyncActive();
    // An activation would make the other program area the active one, so comparing this address at
    // the end is enough.
    const be16* running = CLadder::activeProgram().data();
    // B[5] is set early in the scan and the instructions behind it pause, so commit and step-down
    // both fall into the same scan.
    waitFor([] { return nvol1131.B[5] != ladder::BOOL_OFF; });
    ASSERT_EQ(sendProgram("_END"), LADDER_DONE);
    ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
    RedGoToStateSyncStandby();
    RTOS_Sleep(1000);
    EXPECT_EQ(CLadder::activeProgram().data(), running);
}

TEST_F(TransferTest, TheProgramThatCameAsStandbyRunsAfterTheTakeOver) {
    runAs(ACTIVE_RED);
    download("LDFF 0; STM 2; _END");
    // Holds the program that lights B[2], whereas the last download lights B[1]. The bit that is
    // on after the take-over tells which of them ran.
    const Image second = imageOf(RED_1131_LADDER2);
    download("_END");
    download("LDFF 0; STM 1; _END");
    RedGoToStateSyncActive();
    RedGoToStateSyncStandby();
    RTOS_Sleep(SCAN);
    // Cleared after the module has stepped down, so that a bit can only come on through a scan
    // after the take-over.
    nvol1131.B.fill(ladder::BOOL_OFF);
    EXPECT_EQ(std::ranges::count_if(segmentsOf(second, RED_1131_LADDER2), treat1131Segment), 1);

    RedGoToStateSyncActive();
    RTOS_Sleep(1000);
    EXPECT_EQ(nvol1131.B[1], ladder::BOOL_OFF);
    EXPECT_EQ(nvol1131.B[2], ladder::BOOL_ON);
}

TEST_F(TransferTest, TheLongestProgramIsComparedAndComesWithItsEnd) {
    runAs(STANDBY_RED);
    const auto program = CLadder::activeProgram();
    // The comparison adds 0 or 1 and so picks the application that belongs to the area in force.
    const std::uint8_t application =
        RED_1131_CONFIG + (program.data() == nvol1131.ucLadder2.data());
    const auto filler = ladder::assemble("LDM 0; _END").words;
    const auto end = ladder::assemble("LDFF 0; STM 2; _END").words;
    for (std::size_t i = 0; i < program.size(); ++i)
        program[i] = filler[i % 2];
    const std::uint32_t withoutEnd = RedCalculateCrcOver1131Config(application);
    std::ranges::copy(end, program.last(end.size()).begin());
    // The two versions differ in their last words alone, so the CRC must reach to the end of the
    // area.
    EXPECT_NE(RedCalculateCrcOver1131Config(application), withoutEnd);

    const std::uint8_t service = serviceOf1131(application);
    const Image image = imageOf(service);
    // Emptied so that the program can come from nowhere but the image.
    std::ranges::fill(program, 0);
    EXPECT_EQ(std::ranges::count_if(segmentsOf(image, service), treat1131Segment), 1);
    RedGoToStateSyncActive();
    RTOS_Sleep(1000);
    EXPECT_EQ(nvol1131.B[2], ladder::BOOL_ON);
}

TEST_F(TransferTest, AChangeOfPointsKeepsTheOutputsOfAMirroredProgram) {
    runAs(ACTIVE_RED);
    download("LDM 0; STM 1; _END", {30});
    RTOS_Sleep(SCAN);
    ASSERT_TRUE(IOSAddMIOPoint(0, 3, 0, 2, IO_LADDER));
    // Feeds the module its own points back, which puts it in the place of one whose points were
    // mirrored and not downloaded.
    ASSERT_TRUE(RedUpdate1131Databases(imageOf(RED_1131_IO), RED_1131_IO));
    std::uint8_t& outputs = nvol1131.sPoint[6].bits; // from 300 on
    // Bit 2 belongs to the point added above, channel 302. Bit 3 has no point and must be gone
    // after the change.
    outputs = 1 << 2 | 1 << 3;

    pLadder->GeneralCommand({}, 0, ladder::LAST_BLOCK, Image{ladder::COMMAND_KEEP_POINTS});
    pLadder->commitDownload({}, 0);
    ASSERT_TRUE(pLadder->awaitActivation());
    EXPECT_EQ(outputs, 1 << 2);
}

/// The total goes by way of FD0, which serves for another result too.
TEST_F(TransferTest, TotalsFollowEachImageAlsoAfterATakeOver) {
    befloat &total = nvol1131.FS[20], &other = nvol1131.FS[21];
    runAs(ACTIVE_RED);
    download("LDFF 0; STM 2; _ADDr 2,3, 20,1, 0; MOVFF 0,20; _ADDr 2,3, 1,1, 0; MOVFF 0,21; _END");
    RedGoToStateSyncActive();
    RedGoToStateSyncStandby();
    // FD[0] gets 7 as the result that passed through it last. Both totals are cleared after the
    // image is taken, so what they show later comes from the image or from the moves.
    const auto imageWith = [&](float value) {
        total = value;
        nvol1131.FD[0] = 7;
        const Image image = imageOf(RED_1131_DYNAMIC);
        total = other = 0;
        return image;
    };
    sendImage(imageWith(100), RED_1131_DYNAMIC);
    RTOS_Sleep(SCAN);
    // FS[20] keeps the value that was sent, although its move would now fetch the 7 from FD[0].
    // FS[21] was the last to go by way of FD[0] and gets the 7.
    EXPECT_EQ(total, 100);
    EXPECT_EQ(other, 7);

    // A host's write stays up to the next image, whatever the last one has brought.
    partner.send({FrameClass::LadderCommand, 153, Bytes(bytesOf("050014000000040000a040"))});
    RTOS_Sleep(SCAN);
    EXPECT_EQ(total, 5);

    Image ofOlderBuild = imageWith(200);
    // Counts back from the end, over the scan delta and the block before it, to the first spare
    // byte, which says whether results came along. This fits as long as no HART data stand between
    // the two.
    ofOlderBuild[ofOlderBuild.size() - sizeof(be32) - sizeof(SVar1131up) +
                 offsetof(SVar1131up, spare)] = 0;
    sendImage(ofOlderBuild, RED_1131_DYNAMIC);
    RTOS_Sleep(SCAN);
    EXPECT_EQ(total, 7) << "its moves are all that there is";

    {
        // The image is still waiting when the role changes. It must be worked in all the same, or
        // the new ACTIVE would go on from the old total.
        const RtosLock pass(pLadder->cycleLock);
        sendImage(imageWith(300), RED_1131_DYNAMIC);
        RTOS_Sleep(PASS);
        RedGoToStateSyncActive();
    }
    RTOS_Sleep(SCAN);
    EXPECT_EQ(total, 300);
}

TEST_F(TransferTest, WhatThe1131BlockMeasuresTravelsToAPartnerThatTakesIt) {
    constexpr std::uint16_t LEVEL = 30, ROOM = 4;
    const be16& room = nvol1131.sVar1131.uiRangeBoolTemp;
    // Binds one analog input to FS[30], so that there is something for the room in the image to
    // carry.
    const auto bind = [] {
        nvol1131.sNumIO.AI = 1;
        const ladder::LocatorLayout layout(nvol1131.sNumIO);
        nvol1131.sIOLocator[layout.analog] = {LEVEL, ladder::DATA_FS, 0};
    };
    bind();
    // Set before the two meet, because the room is laid out at that moment.
    partner.status.mirrorsBlockInputs = RED_TRUE;
    synchroniseAs(ACTIVE_RED);
    EXPECT_EQ(room, ROOM) << "from when the two meet";

    startLadder();
    bind();
    // The partner's status at the time of the download decides: no room for one that does not take
    // the inputs, four for one that does.
    for (const std::uint8_t takes : {RED_FALSE, RED_TRUE}) {
        partner.status.mirrorsBlockInputs = takes;
        partner.tell(DIAG_STATUS);
        download("_END");
        EXPECT_EQ(room, takes ? ROOM : 0) << "behind a download";
    }
    RedGoToStateSyncActive();
    RedGoToStateSyncStandby();
    for (const std::uint8_t sends : {RED_FALSE, RED_TRUE}) {
        partner.status.mirrorsBlockInputs = sends;
        partner.tell(DIAG_STATUS);
        nvol1131.FS[LEVEL] = 80;
        const Image image = imageOf(RED_1131_DYNAMIC);
        // Makes the receiver's value differ from the 80 in the image. Whether 60 survives depends
        // on what the partner says it sends, not on the room.
        nvol1131.FS[LEVEL] = 60;
        sendImage(image, RED_1131_DYNAMIC);
        RTOS_Sleep(SCAN);
        EXPECT_EQ(nvol1131.FS[LEVEL], sends ? 80 : 60) << "the room may be there from before";
    }
}

TEST_F(TransferTest, DataWaitForTheEndOfThePassAndHoldUpNoFrame) {
    runAs(STANDBY_RED);
    nvol1131.LD[0] = 5;
    pLadder->lScanDelta = 77;
    const Image image = imageOf(RED_1131_DYNAMIC);
    nvol1131.LD[0] = 0;
    {
        const RtosLock pass(pLadder->cycleLock);
        sendImage(image, RED_1131_DYNAMIC);
        // Comes behind an image that cannot be worked in yet. The write must still be stored at
        // once, so a waiting image may not block the frames after it.
        partner.send({FrameClass::LadderCommand, 153, Bytes(bytesOf("0400010000000409000000"))});
        RTOS_Sleep(1000);
        EXPECT_EQ(nvol1131.LD[0], 0);
        EXPECT_EQ(nvol1131.LS[1], 9);
    }
    RTOS_Sleep(SCAN);
    EXPECT_EQ(nvol1131.LD[0], 5);
    // The sender's scan delta comes with the same image and is taken over together with its data.
    EXPECT_EQ(redundancy().Red1131DifRef(), 77);
}

} // namespace
} // namespace redund
