// Timers, frames, DIAG messages and the choice of the medium.

#include "PairTest.h"

#include "state/Timers.h"
#include <HotStandby/HotStandby.h>

#include <algorithm>

namespace redund {
namespace {

// Nothing starts it before the test body does, and the first expectation depends on that: a timer
// that was not started counts as run out, even at MAXIMUM.
RedTimer timer;

TEST(PairTimer, CountsFromItsStartOverTheWrapOfTheTickUpToItsMaximum) {
    EXPECT_TRUE(timer.timeout(RedTimer::MAXIMUM));
    timer.start();
    // Once started, not even a limit of 0 has passed until the next update. The count then begins
    // at that update: from 0xFFFFFFF0 to 0x10 is 0x20 = 32 ticks over the wrap, so 32 has passed
    // and 33 has not.
    EXPECT_FALSE(timer.timeout(0));
    RedTimer::update(0xFFFFFFF0);
    RedTimer::update(0x10);
    EXPECT_TRUE(timer.timeout(32));
    EXPECT_FALSE(timer.timeout(33));
    // Plain subtraction from 0xFFFFFFF0 to 0x20 would give just 48 ticks here. A timer that has
    // reached MAXIMUM must stay there although the tick has gone round past its start.
    RedTimer::update(0xF0000000);
    RedTimer::update(0x20);
    EXPECT_TRUE(timer.timeout(RedTimer::MAXIMUM));
}

TEST(PairDiag, EveryFieldHasItsPlace) {
    // Each byte has its own value, so a swapped field or a wrong byte order shows up in the hex
    // text: 0x11121314 must appear as 11121314.
    Identity identity{
        0x11121314, 0x15, 0x16171819, 0x1A, 0x1B1C1D1E, {{{1, 2, 3, 4}, {5, 6, 7, 8}}}, 0x1F202122};
    ConfigurationAnalysis analysis{CA_CONFIRMATION,
                                   0x31323334,
                                   PHASE_SYNCHRONISED,
                                   0x35,
                                   0x36373839,
                                   0x3A3B3C3D,
                                   0x3E3F4041,
                                   0x42,
                                   CONF_NOT_READY,
                                   0x43,
                                   0x44,
                                   0x45,
                                   0x46,
                                   0x47};
    StatusObject status{.ucRole = ACTIVE_RED,
                        .ucSyncStatus = RedSyncStatus::Synchronized,
                        .ucBestCond = 0xFF,
                        .ucBadCondit = BAD_ETH1 | BAD_SERIAL_SYNC,
                        .ulInvokeId = 9,
                        .ucSwitchOverReason = REASON_SCANNERS,
                        .ucRedState = SYNC_ACTIVE,
                        .ucNoDevLiveListH1 = {0x51, 0x52, 0x53, 0x54},
                        .ucNoScannersWithFail = 2,
                        .ucEthernetStatus = 1};
    const struct {
        DiagService service;
        std::size_t size;
        std::string fields;
    } messages[] = {
        {DIAG_IDENTITY, 64,
         "00010400000000140311121314"
         "15161718191a1b1c1d1e01020304050607081f202122"},
        {DIAG_ANALYSIS, 60,
         "02313233341403043500003637383"
         "93a3b3c3d3e3f4041420743005152535444454647"},
        {DIAG_STATUS, 48, "000104ff400200000009071400ffffff5152535400020100"},
    };
    for (auto [service, size, fields] : messages) {
        RedSyncFrame frame = packDiag(service, {identity, analysis, status});
        // The size counts the frame head too, and a byte takes two hex digits. What follows the
        // listed fields must go out as zeros.
        fields.resize(2 * (size - sizeof(FrameHead)), '0');
        EXPECT_EQ(hex(frame.payload()), fields);

        // A stray value in the last payload byte must neither spoil the unpacking nor come back
        // when the message is packed again.
        frame.room[size - sizeof(FrameHead) - 1] = 0xEE; // padding
        ASSERT_TRUE(unpackDiag(frame, partner));
        EXPECT_EQ(hex(packDiag(service, partner).payload()), fields);
        // 40 is below the sizes of all three messages (64, 60 and 48), so each must be refused as
        // too short.
        frame.uiPackSize = 40;
        EXPECT_FALSE(unpackDiag(frame, partner));
    }
}

class PairLink : public PairTest {
protected:
    std::vector<ScriptedPartner::Heard> heardOn(SyncMedium medium) const {
        // Works on a copy, so the partner's record stays whole and the frames keep the order in
        // which they were heard.
        auto frames = partner.heard;
        std::erase_if(frames, [&](const auto& one) { return one.medium != medium; });
        return frames;
    }
    // Gives back the ticks waited. The default limit leaves room for the 30000 ticks that pass
    // before Ethernet is taken into use.
    std::uint32_t waitForMedium(SyncMedium medium, std::uint32_t limit = 40000) {
        return waitFor([medium] { return RedGetMedia() == medium; }, limit);
    }
};

TEST_F(PairLink, BrokenFramesAreCountedAndProveNothing) {
    powerOn();
    const RedSyncFrame good{FrameClass::IdsCommand, 0, be32{7}};
    RedSyncFrame wrongCrc = good, idle{FrameClass::Idle, 0};
    // The checksum was made with the frame, so one flipped payload bit is enough to make it wrong.
    wrongCrc.room[0] ^= 1;
    idle.ulPackCrc = 0;
    // Its length field says 7 and 7 bytes are there, but a frame head alone takes 8.
    const std::uint8_t headless[] = {0, 7, 0, 0, 0, 0, 0xFD};
    // Brings LastSyncTimer past 900 first. No time passes between the frames below, so a single
    // one taken as a sign of life would make the check at 900 fail.
    RTOS_Sleep(1000);
    // The good frame has 8 + 4 = 12 bytes, so one is missing. With the empty and the headless one
    // this makes the three length mismatches.
    partner.send(good.bytes().first(11), SYNC_PATH_SERIAL);
    partner.send(Bytes{}, SYNC_PATH_ETH1);
    partner.send(headless, SYNC_PATH_SERIAL);
    partner.send(wrongCrc);
    partner.send({FrameClass{10}, 0});
    partner.send({FrameClass{5}, 0}); // good, and of no use
    EXPECT_EQ(refusedFrames.uiLengthMismatch, 3);
    EXPECT_EQ(refusedFrames.uiCrcMismatch, 1);
    EXPECT_EQ(refusedFrames.uiUnknownMsgRec, 1);
    EXPECT_TRUE(LastSyncTimer.timeout(900));
    // An Idle frame counts as a sign of life even with a checksum of 0.
    partner.send(idle);
    EXPECT_FALSE(LastSyncTimer.timeout(900));
}

TEST_F(PairLink, TwoDiagMessagesWaitTheirTurnsAndAThirdIsLost) {
    solveAs(ACTIVE_RED);
    // All three arrive without a pass in between, so they compete for the places where messages
    // wait.
    for (const std::uint32_t id : {1, 2, 3}) {
        partner.status.ulInvokeId = id;
        partner.status.ucNoDevLiveListH1[2] = 3;
        partner.send(packDiag(DIAG_STATUS, {partner.identity, partner.analysis, partner.status}));
    }
    // Each pass takes one message. The id stays 2 in the third pass because message 3 found no
    // place. The device count was 3 in all of them, yet it is expected to show only with the
    // second message, not with the first.
    for (const auto& [id, devices] : {std::pair{1u, 0}, {2u, 3}, {2u, 3}}) {
        RTOS_Sleep(PASS);
        EXPECT_EQ(knownPartner.status.ulInvokeId, id);
        EXPECT_EQ(knownPartner.status.ucNoDevLiveListH1[2], devices);
    }
}

TEST_F(PairLink, TheNewerClockTravelsAndOnlyAWholeOneSetsTheClock) {
    synchroniseAs(STANDBY_RED);
    RtcTime time{.day = 1, .year = 120};
    SetRtcTmTimeLocal(time);
    time.year = 121;
    // Set again before a pass could send the first time, so one frame goes out and it carries year
    // 121, not 120.
    SetRtcTmTimeLocal(time);
    RTOS_Sleep(20);
    const auto clocks = partner.heardOf(FrameClass::Clock);
    ASSERT_EQ(clocks.size(), 1u);
    EXPECT_EQ(ByteReader(clocks[0].frame.payload()).take<RtcTime>().year, 121);

    time.year = 122;
    partner.send({FrameClass::Clock, 181, time});
    time.year = 123;
    // One byte too many here and the number 180 instead of 181 below: both carry year 123 and must
    // leave the clock at 122.
    partner.send({FrameClass::Clock, 181, time, std::uint8_t{0}});
    partner.send({FrameClass::Clock, 180, time});
    GetRtcTmTimeGmt(&time);
    EXPECT_EQ(time.year, 122);
}

TEST_F(PairLink, EthernetComesThirtySecondsAfterTheStartAndAllMediaAreKeptAlive) {
    solveAs(ACTIVE_RED);
    partner.tell(DIAG_ANALYSIS);
    EXPECT_NEAR(waitForMedium(SYNC_PATH_ETH1), 30000, 150);
    RTOS_Sleep(1000);
    partner.heard.clear();
    // Long enough for three Idle frames on the slowest medium: 10000 / 3000 gives 3.
    RTOS_Sleep(10000);
    const struct {
        SyncMedium medium;
        const char* frame;
        std::uint32_t period;
    } idle[] = {
        {SYNC_PATH_ETH1, "0008e0cb8d0ffd00", 250},
        {SYNC_PATH_ETH2, "000897ccbd99fd01", 750},
        {SYNC_PATH_SERIAL, "0008e0cb8d0ffd00", 3000},
    };
    for (const auto& [medium, frame, period] : idle) {
        const auto frames = heardOn(medium);
        ASSERT_GE(frames.size(), 3u);
        EXPECT_EQ(hex(frames[1].frame.bytes()), frame);
        // The first frame is left out, since the window may have opened in the middle of a period.
        // A period may last up to two passes longer than its nominal length, but not shorter.
        EXPECT_NEAR(frames[2].tick - frames[1].tick, period + PASS, PASS);
    }
}

TEST_F(PairLink, TheBestLivingMediumIsUsedAndTheDeadOnesAreShown) {
    synchroniseAs(ACTIVE_RED);
    partner.cut[SYNC_PATH_ETH1] = true;
    EXPECT_NEAR(waitForMedium(SYNC_PATH_ETH2), 950, 150);
    // The medium is left after about 950 ticks, but it is reported as bad only some 4000 ticks
    // after that.
    EXPECT_NEAR(waitFor([] { return RedGetLocalBadConditions() & BAD_ETH1; }), 4000, 100);
    EXPECT_FALSE(heardOn(SYNC_PATH_ETH2).empty());

    partner.cut[SYNC_PATH_ETH2] = true;
    waitForMedium(SYNC_PATH_SERIAL, 1100);
    // The longer silence limit comes about 15000 ticks after the change to the serial line, not
    // with it.
    EXPECT_NEAR(waitFor([] { return uiSyncTimeout == 7000; }), 15000, 2 * PASS);
    EXPECT_EQ(RedGetLocalBadConditions() & ~BAD_MODBUS, BAD_ETH1 | BAD_ETH2);

    partner.cut = {};
    waitForMedium(SYNC_PATH_ETH1, 250);
    RTOS_Sleep(PASS);
    EXPECT_EQ(RedGetLocalBadConditions() & ~BAD_MODBUS, 0);
    for (const char* event : {"R: Eth1 Bad Cond", "R: Eth2 Bad Cond", "R: Eth2 Clear Bad Cond"})
        EXPECT_EQ(recorded(event), 1) << event;
    // Ethernet 1 was entered twice, when the pair synchronised and on the return; Ethernet 2 and
    // the serial line once each.
    EXPECT_EQ(statistics.media.ulChangeTo, (std::array<std::uint32_t, 3>{2, 1, 1}));
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

TEST_F(PairLink, AMediumThatCarriesOneDirectionOnlyIsLeft) {
    synchroniseAs(ACTIVE_RED);
    // Bit 0 of the mask stands for Ethernet 1 and bit 1 for Ethernet 2: 0b01 leaves Ethernet 2,
    // 0b11 leaves the serial line. The mask is set in the status, but the analysis message carries
    // it as well.
    const auto tell = [this](DiagService service, std::uint8_t silentMedia) {
        partner.status.silentMedia = silentMedia;
        partner.tell(service);
    };
    tell(DIAG_STATUS, 0b01);
    waitForMedium(SYNC_PATH_ETH2, PASS);
    tell(DIAG_ANALYSIS, 0b11);
    waitForMedium(SYNC_PATH_SERIAL, PASS);
    tell(DIAG_STATUS, 0);
    waitForMedium(SYNC_PATH_ETH1, 250);

    partner.cut[SYNC_PATH_ETH1] = true;
    waitFor(
        [this] {
            // Looks at the newest status, since those sent before the cut have no bit set. Byte 32
            // of the payload is the module's own mask.
            const auto told = partner.heardOf(FrameClass::Diag, DIAG_STATUS);
            return !told.empty() && told.back().frame.payload()[32] == 0b01;
        },
        1500);
}

TEST_F(PairLink, TheSerialLineKeepsTheShortSilenceLimitWhenEthernetHasFailed) {
    synchroniseAs(STANDBY_RED);
    std::uint32_t lastHeard = RTOS_GetTicks(), longestSilence = 0;
    partner.onFrame = [&](const RedSyncFrame&) {
        const std::uint32_t now = RTOS_GetTicks();
        // The exchange stores the present tick and gives back the one before, so the difference is
        // the gap between two frames on whatever medium.
        longestSilence = std::max(longestSilence, now - std::exchange(lastHeard, now));
    };
    RTOS_Sleep(1000);
    partner.cut = {true, true, false};
    waitFor([] { return uiSyncTimeout != FAST_SYNC_TIMEOUT; });
    // The hook refers to locals of this body, while the partner belongs to the fixture, so it must
    // be gone before they are.
    partner.onFrame = {};
    EXPECT_EQ(localState(), SYNC_STANDBY);
    EXPECT_LT(longestSilence, FAST_SYNC_TIMEOUT - PASS);
}

TEST_F(PairLink, ASendErrorLosesNoFrameAndKeepsToTheSerialLine) {
    synchroniseAs(ACTIVE_RED);
    partner.fails = {true, true, false};
    sHSECMDQueueTx.put({FrameClass::HseCommand, 4});
    RTOS_Sleep(1000);
    partner.fails = {};
    const auto commands = partner.heardOf(FrameClass::HseCommand);
    // Exactly one: the failed attempts on Ethernet neither lost the command nor doubled it.
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_EQ(commands[0].medium, SYNC_PATH_SERIAL);
    EXPECT_EQ(recorded("R: sendtoerror ForceSerial"), 1);
    // Counted from the end of the errors, not from the first of them.
    EXPECT_NEAR(waitForMedium(SYNC_PATH_ETH1), 30000, 100);
}

TEST_F(PairLink, AMediumThatFailsIsLeftForTheNextOneThatWorks) {
    synchroniseAs(ACTIVE_RED);
    partner.fails[SYNC_PATH_ETH2] = true;
    RTOS_Sleep(40000);
    // The one change is the step to Ethernet 1 when the pair synchronised. Errors on a medium that
    // is not in use cause no further one.
    EXPECT_EQ(statistics.media.ulAllMediaChange, 1u) << "the one in use is whole";

    partner.fails = {true, false, false};
    waitForMedium(SYNC_PATH_SERIAL, 500); // Ethernet 2 has just failed
    partner.cut[SYNC_PATH_SERIAL] = true;
    // Ethernet 2 no longer fails, but it was passed over for its recent error. It must become
    // eligible again within this limit.
    waitForMedium(SYNC_PATH_ETH2, 8500);
    partner.fails = {};
    partner.cut[SYNC_PATH_ETH2] = true;
    waitForMedium(SYNC_PATH_ETH1, 1100);
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

TEST_F(PairLink, APartnerWithTheOwnAddressOrNoneIsReachedOnTheSerialLineOnly) {
    partner.identity.aucIpAddr = {{{127, 0, 0, 1}, {}}};
    synchroniseAs(ACTIVE_RED);
    RTOS_Sleep(5000);
    EXPECT_EQ(heardOn(SYNC_PATH_SERIAL).size(), partner.heard.size());
    EXPECT_EQ(uiSyncTimeout, 7000);
}

TEST_F(PairLink, NoSegmentOnEthernetOvertakesTheLastOneOnTheSerialLine) {
    solveAs(ACTIVE_RED);
    partner.tell(DIAG_ANALYSIS);
    // Passes enough to span the 30000 ticks until Ethernet is used, with a segment waiting in
    // each, so the change of medium falls between two segments.
    for (int pass = 0; pass < 1050; ++pass) {
        sDBQueueTx.put({FrameClass::Database, 1});
        RTOS_Sleep(PASS);
    }
    const auto segments = partner.heardOf(FrameClass::Database);
    const auto first = std::ranges::find(segments, SYNC_PATH_ETH1, &ScriptedPartner::Heard::medium);
    // Both ends are checked because the next line looks at the segment before the first one on
    // Ethernet.
    ASSERT_TRUE(first != segments.begin() && first != segments.end());
    // The gap must cover the time the serial line needs for the largest frame, doubled by
    // escaping, at 10.5 bytes a tick. Otherwise the later segment could arrive first.
    EXPECT_GE(first->tick - first[-1].tick, 2 * MAX_FRAME / 10.5) << "with every byte escaped";
}

TEST_F(PairLink, TheLaddersDataGetTenTurnsOfEleven) {
    synchroniseAs(ACTIVE_RED);
    own.analysis.uc1131DownloadComplete = RED_TRUE;
    // Both queues are filled before each turn, so they compete in all 110. That is ten rounds of
    // eleven: 10 turns for the first queue and 100 for the second.
    for (int pass = 0; pass < 110; ++pass) {
        sDBQueueTx.replace({FrameClass::Database, 1});
        sDBDin1131QueueTx.replace({FrameClass::Database, 2});
        RTOS_Sleep(10);
    }
    EXPECT_EQ(partner.heardOf(FrameClass::Database, 1).size(), 10u);
    EXPECT_EQ(partner.heardOf(FrameClass::Database, 2).size(), 100u);
}

} // namespace
} // namespace redund
