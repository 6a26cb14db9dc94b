// The module as the ACTIVE: what it answers and sends, and how it begins after a take-over.

#include "MirrorTest.h"
#include "mirror/Applications.h"
#include "mirror/Delivery.h"
#include "mirror/Services.h"
#include <1131/Instructions.h>
#include <1131/LadderHW.h>
#include <1131/ModbusAccess.h>
#include <APShell/Links.h>
#include <APShell/Mirrored.h>
#include <APShell/Schedule.h>
#include <HseOd/Smib.h>
#include <Redund/PartnerCommands.h>
#include <blocks/ChannelServices.h>
#include <blocks/Mirrored.h>
#include <blocks/Resource.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <blocks/names/Transfer.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleScan.h>

using namespace blocks;
using namespace blocks::names;

namespace redund {
namespace {

// Plays the ACTIVE module against a partner object that stands for the other module, and checks
// what crosses between them. A test brings the pair into a state with solveAs or synchroniseAs,
// changes blocks, variables or ladder data, lets time pass with RTOS_Sleep, and then reads what
// the partner has heard. The helpers turn those messages into short texts or service numbers, so
// that order and repetition can be compared. What was heard accumulates until it is cleared, so
// the moment of clearing decides which messages an expectation covers. Roles and data are largely
// module-wide state, which is why tests that loop over cases restore the ACTIVE role themselves.
struct ActiveTest : MirrorTest {
    /// The messages of the next ms: "slot" for a dynamic area, "slot+" for both, "V" for variables.
    std::string rounds(std::uint32_t ms) {
        // Clearing first limits the text to this time window. It also takes earlier messages away
        // from any later call of sent().
        partner.heard.clear();
        RTOS_Sleep(ms);
        std::string text;
        // Byte 0 of an item is the kind of data (3 for variables), byte 3 the slot and byte 5 the
        // areas. An item with 0, 4 and 2 there gives "4+ ", and one with 3 in byte 0 gives "V "
        // whatever the rest holds.
        for (const Sent& one : sent())
            if (one.service == RED_FB_PARAMETERS)
                text += one.item[0] == 3
                            ? "V "
                            : std::to_string(one.item[3]) + (one.item[5] == 2 ? "+ " : " ");
        return text;
    }
    // Keeps the order of sending and leaves out the block messages, which go round in the
    // background and would make exact comparisons impossible.
    std::vector<int> services() const {
        std::vector<int> numbers;
        for (const Sent& one : sent())
            if (one.service != RED_FB_PARAMETERS)
                numbers.push_back(one.service);
        return numbers;
    }
    // Takes the checksums as they are at the time of the call. A link or version number changed
    // afterwards differs from the partner again, so tests call this before they make their change.
    void agreeOnSilentGroups() {
        partner.analysis.ulMvcCrc = crcOf(Group::Links);
        partner.analysis.ulLvnCrc = crcOf(Group::Versions);
    }
    /// Writes the gains of two controllers with these tags in every execution. They are the blocks
    /// behind it.
    static std::uint8_t makeTuner(std::string_view one, std::string_view other) {
        // Made before its controllers, so that these get the slots that follow; a test relies on
        // finding the first one at ctrw + 1.
        const std::uint8_t ctrw = make(kCtrwBlock);
        for (const auto& [access, input, tag] :
             {std::tuple{BLK_TAG_IN_1, IN_1, one}, std::tuple{BLK_TAG_IN_2, IN_2, other}}) {
            write(make(kPidBlock), BLOCK, Text<32>::of(tag), 1);
            // The parameter right behind the access tag takes the relative index of the one to be
            // written, here GAIN. Tag and index together give the block its target.
            const std::uint16_t first = kCtrwBlock.indexOf(access);
            write(ctrw, access, Text<32>::of(tag));
            writeParameter(ctrw, first + 1, SUB_WHOLE, be16{kPidBlock.indexOf(GAIN)});
            write(ctrw, input, FloatStatus{GOOD, 3});
        }
        write(ctrw, MODE_BLK, bits8{AUTO}, 1);
        return ctrw;
    }
    // Set as the partner's onFrame, it makes each frame cost one ms for every 10 bytes: 1000 bytes
    // take 100 ms. The division is whole, so a frame below 10 bytes costs nothing.
    static void takeTimeOnSerialLine(const RedSyncFrame& frame) {
        constexpr std::uint32_t BYTES_IN_A_MS = 10;
        RTOS_Sleep(static_cast<std::uint32_t>(frame.bytes().size()) / BYTES_IN_A_MS);
    }
    static int count(const std::string& text, char one) {
        return static_cast<int>(std::ranges::count(text, one));
    }
    // Whole division plus one: 24988 bytes of variables give 1 message, 24989 give 2. Expectations
    // use this instead of a fixed number, so they follow the size of the variables.
    static int variableMessages() {
        return static_cast<int>(globalStaticVariables().size() / 24989 + 1);
    }
};

TEST_F(ActiveTest, ItFollowsItsPartnerThroughATransferIntoTheSynchronisedState) {
    solveAs(ACTIVE_RED);
    const ConfigurationAnalysis answer = indicate(RED_STK_HSE_FF);
    EXPECT_EQ(answer.ulCAId, partner.analysis.ulCAId);
    EXPECT_EQ(answer.ulAppCrc, crcOf(Group::Stack));
    // An application number beyond the known ones is answered too, but as not ready.
    EXPECT_EQ(indicate(FAKE_APP + 1).ucConfConclusion, CONF_NOT_READY);

    askFor(RED_STK_HSE_FF);
    EXPECT_EQ(services(), (std::vector{31, 32, 33, 34, 35, 36, 37, 41, 43, 44, 46, 47}));
    const auto frames = partner.heardOf(FrameClass::Database);
    // An ASSERT, because the lines below index into the vector and must not run when it is
    // shorter.
    ASSERT_EQ(frames.size(), 28u);
    EXPECT_EQ(frames[26].frame.uiPackSize, 20);
    EXPECT_EQ(hex(frames[26].frame.bytes().subspan(9, 2)), "0003");

    // The partner names the group it has just received in ucServConf. With that confirmation, the
    // next indication ends the transfer and brings SYNCHRONIZING, even though it still says that
    // the configurations differ.
    partner.analysis.ucServConf = RED_STK_HSE_FF;
    indicate(RED_STK_HSE_FF, CONF_DIFFERENT);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    // The last step needs both sides: the partner must already be SYNC_STANDBY when it indicates
    // that both are ready.
    partner.become(STANDBY_RED, SYNC_STANDBY);
    indicate(FAKE_APP, BOTH_READY_TO_SYNC);
    EXPECT_EQ(localState(), SYNC_ACTIVE);
    EXPECT_EQ(recorded("R: PriSynchronized"), 1);
}

TEST_F(ActiveTest, NeitherRackNorBlocksAreReadyDuringTheirDownload) {
    solveAs(ACTIVE_RED);
    const std::uint8_t hc = make(kHcBlock);
    // In these tests the value 2 in RES_STATUS begins a download of blocks and 0 ends it.
    write(0, RES_STATUS, bits16{2});
    EXPECT_EQ(indicate(IO_S, CONF_DIFFERENT).ucConfConclusion, CONF_NOT_READY);
    EXPECT_EQ(indicate(RED_FB_CONFIG, CONF_DIFFERENT).ucConfConclusion, CONF_NOT_READY);
    write(0, RES_STATUS, bits16{0});
    // With an HC block present, the end of the download is not enough. The block must be executed
    // first, and after four executions the rack is ready to go.
    for (int i = 0; i < 4; ++i)
        FbkApExecuteFunctionBlock(hc);
    askFor(IO_S);
    ASSERT_EQ(services(), std::vector{91});
    EXPECT_EQ(sent()[0].item.size(), 23554u);
}

// Counterpart to the case with an HC block: there is no execution to wait for, so the rack is
// ready as soon as RES_STATUS returns to 0.
TEST_F(ActiveTest, ADownloadOfBlocksWithoutAnHcBlockEndsWithItsAnnouncement) {
    solveAs(ACTIVE_RED);
    write(0, RES_STATUS, bits16{2});
    EXPECT_EQ(indicate(IO_S).ucConfConclusion, CONF_NOT_READY);
    write(0, RES_STATUS, bits16{0});
    EXPECT_EQ(indicate(IO_S).ucConfConclusion, CONF_EQUAL);
}

TEST_F(ActiveTest, AnHcBlockThatIsNeverExecutedDoesNotKeepTheRackUnready) {
    solveAs(ACTIVE_RED);
    const std::uint8_t hc = make(kHcBlock);
    write(hc, IO_TYPE_R0, std::array<std::uint8_t, 4>{IO_8AI});
    // The second download starts 20 s after the first, and the answer 5 s later must still be not
    // ready. A time that ran on from the first download would have expired by then, so the wait
    // has to start anew each time.
    for (const std::uint32_t wait : {20000, 5000}) { // each download gives its schedule time
        write(0, RES_STATUS, bits16{2});
        write(0, RES_STATUS, bits16{0});
        EXPECT_EQ(indicate(IO_S).ucConfConclusion, CONF_NOT_READY);
        RTOS_Sleep(wait);
    }
    // Five seconds after the second download is too early and ten are enough, so the limit lies
    // between the two.
    EXPECT_EQ(indicate(IO_S).ucConfConclusion, CONF_NOT_READY);
    RTOS_Sleep(5000);
    EXPECT_EQ(indicate(IO_S).ucConfConclusion, CONF_EQUAL);
    // The wait has ended with the exchange of the areas: the type written to the HC block is now
    // in the active area, although the block was not executed.
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, 0, 0)->type, IO_8AI);

    const std::uint32_t crc = indicate(IO_S).ulAppCrc;
    for (int i = 0; i < 4; ++i)
        FbkApExecuteFunctionBlock(hc);
    EXPECT_EQ(indicate(IO_S).ulAppCrc, crc) << "its late word exchanges the areas no more";
    EXPECT_TRUE(getFlagHcBlkOnline());
}

TEST_F(ActiveTest, ACycleThatADownloadHasOvertakenDoesNotMakeThePartnerComplete) {
    // Indicates each application from 1 up to the one before the last, lets the download happen,
    // and returns the conclusion for the last one. The change therefore falls after its own group
    // has already been compared in this cycle.
    const auto cycleWith = [this](const std::function<void()>& download) {
        for (std::uint8_t application = 1; application < RED_1131_LAST; ++application)
            indicate(application);
        download();
        return indicate(RED_1131_LAST).ucConfConclusion;
    };
    solveAs(ACTIVE_RED);
    redundancy().RedSetEndOf1131Download();
    EXPECT_EQ(cycleWith([] { make(kPidBlock); }), CONF_NOT_READY);
    EXPECT_EQ(cycleWith(IOSSwapMIOArea), CONF_NOT_READY);
    EXPECT_EQ(cycleWith([] { nvol1131.ucLadder2[5] = 7; }), CONF_NOT_READY);
    EXPECT_EQ(cycleWith([] { redundancy().RedSetEndOf1131Download(); }), CONF_NOT_READY)
        << "one without a program";
    EXPECT_EQ(cycleWith([] { nvol1131.LS[0] = 7; }), CONF_EQUAL) << "a write is no download";
    // Must come before the change to the links. Otherwise the two checksums would differ from the
    // start, and the case would not show the effect of a change made during the cycle.
    agreeOnSilentGroups();
    EXPECT_EQ(cycleWith([] { ++asLinkObject[0].staleCountLimit; }), CONF_EQUAL);
    EXPECT_EQ(cycleWith([] {}), CONF_EQUAL)
        << "or the links, which wait for the rest, would never go";
}

TEST_F(ActiveTest, ASwitchOverIsRefusedUntilThePartnerHasEveryDownload) {
    const std::pair<const char*, std::function<void()>> downloads[] = {
        {"none", [] {}},
        {"links", [] { ++asLinkObject[0].staleCountLimit; }},
        {"blocks", [] { make(kPidBlock); }},
        {"schedule", [] { ++shell::aaucFbDomain[0][9]; }},
        {"program", [] { ++nvol1131.ucLadder2[5]; }},
        {"assignment", [] { ++hse::sDeviceIdentification.pdTag[0]; }},
    };
    synchroniseAs(ACTIVE_RED);
    own.analysis.uc1131DownloadComplete = RED_TRUE;
    for (const auto& [what, download] : downloads) {
        // The partner holds the sum from just before the download, so each entry that changes
        // something makes the two sums differ, and "none" leaves them equal.
        partner.configuration = sumOfConfiguration();
        download();
        RedundSwitchOverReq();
        RTOS_Sleep(10 * PASS);
        // Compares pointers, not text. The name refers to the element of the array itself, so this
        // is true for the first entry alone, the one case in which the roles may change.
        EXPECT_EQ(isStandby(), what == downloads[0].first) << what;
        // Restores the starting state for the next entry, whether or not the roles have changed,
        // and gives the pair 6 s to settle.
        RedGoToStateSyncActive();
        partner.become(STANDBY_RED, SYNC_STANDBY);
        partner.tell(DIAG_STATUS);
        RTOS_Sleep(6000);
    }
}

TEST_F(ActiveTest, WhatWasLostGoesAgainBeforeASwitchOver) {
    const std::uint8_t block = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    RTOS_Sleep(20000);
    partner.heard.clear();
    partner.lacks = true;
    // The partner reports something missing until the first Database frame reaches it. The
    // switch-over has to send data again before it can go through.
    partner.onFrame = [this](const RedSyncFrame& frame) {
        partner.lacks &= frame.ucClass != FrameClass::Database;
    };
    RedundSwitchOverReq();
    waitFor(SYNC_STANDBY, 1000);
    EXPECT_TRUE(std::ranges::any_of(sent(), [block](const Sent& one) {
        return one.item[0] == 0 && one.item[3] == block && one.item[5] == 2;
    }));
}

TEST_F(ActiveTest, ASwitchOverIsPossibleWhileHostsWriteWithoutEndAndLosesNothing) {
    std::uint8_t last = 0;
    for (int i = 0; i < 40; ++i)
        last = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    // Gives up after 600 turns of 100 ms, which is a minute. A gain is written once a second with
    // a new value each time (2, 12, 22 and so on), so each write is a real change.
    for (int i = 0; isActive() && i < 600; ++i) {
        if (i % 10 == 0)
            write(last, GAIN, befloat{static_cast<float>(i + 2)});
        RedundSwitchOverReq();
        RTOS_Sleep(100);
    }
    EXPECT_TRUE(isStandby());
    // Taken after the roles have changed, so it contains the last write. It must appear byte for
    // byte behind the six head bytes of some message, or that write was lost on the way.
    const Bytes written = areasOf(last).staticArea;
    EXPECT_TRUE(std::ranges::any_of(sent(), [&](const Sent& one) {
        return one.item[0] == 0 && one.item[3] == last && one.item[5] == 2 &&
               std::ranges::equal(Bytes(one.item).subspan(6, written.size()), written);
    }));
}

TEST_F(ActiveTest, BeforeASwitchOverEveryBlockGoesThatHasChanged) {
    std::vector<std::uint8_t> blocks(30);
    for (std::uint8_t& slot : blocks)
        slot = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    write(blocks.back(), OUT, FloatStatus{GOOD, 20});
    partner.heard.clear();
    RedundSwitchOverReq();
    // Marks one block in the middle as being executed for 25 passes. The switch-over must come
    // back to it later instead of leaving it out.
    std::uint8_t& interrupted = sBlockInfoNonStatic[blocks[15]].busy;
    interrupted = 1; // in its execution
    RTOS_Sleep(25 * PASS);
    interrupted = 0;
    EXPECT_LT(waitFor(SYNC_STANDBY), 3000u);
    std::set<std::uint8_t> gone;
    for (const Sent& one : sent())
        if (one.item[0] == 0)
            gone.insert(one.item[3]);
    // includes needs both ranges sorted. The set is sorted by nature; the vector is sorted as long
    // as make hands out rising slots.
    EXPECT_TRUE(std::ranges::includes(gone, blocks));
}

TEST_F(ActiveTest, ASwitchOverFindsItsMomentBetweenTheWritesOfSeveralHosts) {
    const std::uint8_t first = make(kPidBlock), second = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    for (int i = 0; isActive() && i < 100; ++i) {
        write(i % 2 ? first : second, GAIN, befloat{static_cast<float>(i + 2)});
        // True at i = 10 and i = 60, so there are just two requests, 12.5 s apart, against a write
        // every 250 ms. A request has to stay pending until a gap between writes comes, because
        // nobody repeats it quickly.
        if (i % 50 == 10)
            RedundSwitchOverReq();
        RTOS_Sleep(250);
    }
    EXPECT_TRUE(isStandby());
    EXPECT_FALSE(needsFullCopy()) << "a write was lost";
}

TEST_F(ActiveTest, SetpointsThatAHostWritesInEveryCycleHoldUpNeitherASwitchOverNorOtherBlocks) {
    std::vector<std::uint8_t> loops(50);
    for (std::uint8_t& slot : loops)
        slot = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    // With 50 loops the pause is 20 ms, so each setpoint is written once a second. The ASSERT
    // inside leaves the lambda alone; the test itself goes on after a failure.
    const auto writeFor = [&](int seconds, const std::function<void()>& meanwhile) {
        for (std::size_t i = 0; isActive() && i < seconds * loops.size(); ++i) {
            ASSERT_EQ(write(loops[i % loops.size()], RCAS_IN, FloatStatus{GOOD, 20}), WRITE_DONE);
            meanwhile();
            RTOS_Sleep(1000 / loops.size());
        }
    };
    // A minute of writing first, so that the blocks counted below belong to the steady state and
    // not to the first round after synchronising.
    writeFor(60, [] {});
    partner.heard.clear();
    writeFor(30, [] {});
    std::set<int> gone;
    for (const Sent& one : sent())
        gone.insert(one.item[3]);
    EXPECT_GE(gone.size(), loops.size());

    writeFor(20, RedundSwitchOverReq);
    EXPECT_TRUE(isStandby());
    EXPECT_FALSE(needsFullCopy()) << "the next message of each block brings its values";
}

TEST_F(ActiveTest, AWrittenSettingGoesAheadOfTheRoundAndHoldsUpNoOtherBlock) {
    std::vector<std::uint8_t> loops(40);
    for (std::uint8_t& slot : loops)
        slot = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    RTOS_Sleep(60000);
    const auto gone = [this] {
        std::set<std::uint8_t> slots;
        for (const Sent& one : sent())
            if (one.item[0] == 0)
                slots.insert(one.item[3]);
        return slots;
    };
    // Slots from different parts of the round. Waiting for its regular turn would take some of
    // them longer than the 2 s allowed.
    for (const std::uint8_t slot : {loops[5], loops[15], loops[35]}) {
        partner.heard.clear();
        write(slot, GAIN, befloat{7});
        RTOS_Sleep(2000);
        EXPECT_TRUE(gone().contains(slot));
        RTOS_Sleep(5000);
    }
    partner.heard.clear();
    // Two blocks get a new gain in turn every 100 ms for 90 s. If written blocks had unlimited
    // priority, the other 38 would not appear among the slots.
    for (int i = 0; i < 900; ++i) {
        write(loops[i % 2], GAIN, befloat{static_cast<float>(i + 1)});
        RTOS_Sleep(100);
    }
    EXPECT_GE(gone().size(), loops.size());
}

TEST_F(ActiveTest, WhatABlockWritesInEveryExecutionKeepsNoSwitchOverWaiting) {
    const std::uint8_t ctrw = makeTuner("A", "B");
    synchroniseAs(ACTIVE_RED);
    executeBlock(blockAt(ctrw)); // in Man
    int refused = 0;
    for (; isActive() && refused < 600; ++refused) {
        // The ASSERT below makes sure that each execution really changes the static area of the
        // first controller. Without it, the test could pass with nothing being written.
        const std::uint16_t before = blockAt(ctrw + 1).staticArea.stRev;
        executeBlock(blockAt(ctrw));
        ASSERT_NE(blockAt(ctrw + 1).staticArea.stRev, before);
        RedundSwitchOverReq();
        RTOS_Sleep(PASS);
    }
    EXPECT_LT(refused, 600);
}

/// There the controllers that are written in every macrocycle take longer than that, together.
TEST_F(ActiveTest, OverTheSerialLineABusyPlantChangesItsRolesToo) {
    constexpr std::uint32_t MACROCYCLE = 200;
    std::vector<std::uint8_t> tuners;
    // Each pair of letters becomes two tags of one character: "AB" gives "A" and "B". Five tuners
    // thus write ten controllers.
    for (const char* tags : {"AB", "CD", "EF", "GH", "IJ"})
        tuners.push_back(makeTuner({tags, 1}, {tags + 1, 1}));
    const auto runFor = [&](std::uint32_t ms) {
        // ms is unsigned and drops by 200 each turn, so callers must pass multiples of 200. With
        // 300, the second subtraction would wrap round and the loop would run until the role
        // changes.
        for (; isActive() && ms > 0; ms -= MACROCYCLE) {
            // While the blocks are being accessed for the transfer they are not executed, and that
            // cycle passes without new writes.
            if (!isBlockAccessed())
                for (const std::uint8_t tuner : tuners)
                    executeBlock(blockAt(tuner));
            RTOS_Sleep(MACROCYCLE);
        }
    };
    synchroniseAs(ACTIVE_RED);
    runFor(10000);
    // Cuts the first two media and leaves the third, the serial line. The time per frame is added
    // after 2 s, when the change of medium has had time to take effect.
    partner.cut = {true, true, false};
    runFor(2000);
    partner.onFrame = takeTimeOnSerialLine;
    for (int requests = 0; requests < 5; ++requests) {
        RedundSwitchOverReq();
        runFor(6000);
    }
    EXPECT_TRUE(isStandby());
}

TEST_F(ActiveTest, OverTheSerialLineALostFrameCostsTheBlocksDataFirstAndNoLongRest) {
    std::uint8_t block = 0;
    for (int i = 0; i < 20; ++i)
        block = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    partner.cut = {true, true, false};
    for (const BlockData lost : {BlockData::Blocks, BlockData::StaticVariables}) {
        SCOPED_TRACE(static_cast<int>(lost));
        RTOS_Sleep(30000);
        partner.lacks = true;
        partner.onFrame = [&](const RedSyncFrame& frame) {
            takeTimeOnSerialLine(frame);
            // The heads are read in the order in which they lie in the payload. The slot means
            // something for block data only, and the condition below uses it in that case alone.
            ByteReader in(frame.payload());
            in.take<SegmentHead>();
            const auto kind = in.take<BlockMessageHead>().ucTransfTypeOfData;
            const auto slot = in.take<BlocksHead>().uiBlockPos;
            if (frame.ucClass == FrameClass::Database && kind == lost)
                partner.lacks &= kind == BlockData::Blocks && slot != block;
        };
        int requests = 0;
        std::uint32_t rest = 0;
        for (int ms = 0; isActive() && ms < 60000; ms += 10) {
            if (ms % 6000 == 0) {
                RedundSwitchOverReq();
                ++requests;
            }
            RTOS_Sleep(10);
            // Adds up how long the blocks have been held without a break, in steps of 10 ms, and
            // starts again at zero once they are released.
            rest = isBlockAccessed() ? rest + 10 : 0;
            EXPECT_LT(rest, 1000u) << "a HART module gives its outputs up";
        }
        EXPECT_TRUE(isStandby());
        // Lost block data are repeated within the first request, which lasts up to 6 s. Lost
        // variables need more than one request.
        EXPECT_EQ(requests == 1, lost == BlockData::Blocks);
        RedGoToStateSyncActive();
        partner.become(STANDBY_RED, SYNC_STANDBY);
        partner.tell(DIAG_STATUS);
    }
}

TEST_F(ActiveTest, WhatADeadMediumHasSwallowedGoesAgainBeforeASwitchOver) {
    std::vector<std::uint8_t> loops(40);
    for (std::uint8_t& slot : loops)
        slot = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    const auto gone = [this] {
        std::vector<int> slots;
        for (const Sent& one : sent())
            slots.push_back(one.item[3]);
        return slots;
    };
    // Stops the moment loops[10] has gone for the second time, so loops[11] is the next one due
    // and falls into the gap when the media are cut.
    waitFor([&] { return std::ranges::count(gone(), loops[10]) == 2; }, 60000);
    partner.cut = {true, true, false};
    partner.heard.clear();
    RTOS_Sleep(2500);
    EXPECT_GT(gone().front(), loops[11]) << "nothing was lost";
    RedundSwitchOverReq();
    waitFor(SYNC_STANDBY, 1000);
    // The swallowed block goes exactly once more. The limit on all messages below shows that only
    // a part of the 40 blocks was repeated.
    EXPECT_EQ(std::ranges::count(gone(), loops[11]), 1);
    EXPECT_LT(gone().size(), 12u) << "over the serial line all take too long";

    const std::uint32_t arrived = delivered.sum();
    partner.cut = {};
    waitFor(ucEthSync, 1000);
    EXPECT_EQ(delivered.sum(), arrived) << "a STANDBY's account is of what it has got";
}

TEST_F(ActiveTest, WhatATransferHasInterruptedStillCountsAsWritten) {
    synchroniseAs(ACTIVE_RED);
    ++sModuleInfo[0].spare[0];
    ucNeedTransfNVGStat = 1;
    const auto variables = [this] {
        return std::ranges::count_if(sent(), [](const Sent& one) { return one.item[0] == 3; });
    };
    // Waits until all variable messages but the last have gone, so that stopSending interrupts an
    // unfinished set.
    waitFor([&] { return variables() == variableMessages() - 1; });
    RTOS_Sleep(4 * PASS);
    stopSending();
    // The part that has gone must not count as delivered. The change stays noted, and within the
    // next 20 s it goes out completely.
    EXPECT_FALSE(blocksAreDelivered());
    RTOS_Sleep(20000);
    EXPECT_TRUE(blocksAreDelivered());
}

TEST_F(ActiveTest, ALowHalfThatWaitsWhenThePairBecomesSynchronisedIsUnshared) {
    solveAs(ACTIVE_RED);
    pLadder = new CLadderHW;
    // The register is written while the pair is not yet synchronised, so the value is still
    // waiting when the state changes. It is found under number 5, one above the number it was
    // written with.
    pLadder->Set_1131(4, ladder::WRITE_REGISTER, 77);
    partner.become(STANDBY_RED, SYNC_STANDBY);
    indicate(FAKE_APP, BOTH_READY_TO_SYNC);
    EXPECT_EQ(ladder::unsharedLowHalf(5), 77);
}

TEST_F(ActiveTest, ALadderWhoseNextDownloadIsUnderWayIsNotTakenForNone) {
    solveAs(ACTIVE_RED);
    pLadder = new CLadderHW;
    pLadder->InitLadder(StartKind::Cold);
    const auto duringDownload = [this] {
        const le16 word = ladder::OPCODE_END;
        // One word is loaded and the download is left unfinished, so the answer has to be given
        // while it is under way.
        pLadder->DownloadProg({}, 0, std::vector(1, word));
        return indicate(RED_1131_CONFIG).ucConfConclusion;
    };
    EXPECT_EQ(duringDownload(), CONF_EQUAL) << "the first one";
    // Any word other than OPCODE_END at the start makes the active program a real one. The same
    // unfinished download now has to hold the answer back.
    CLadder::activeProgram()[0] = ladder::OPCODE_END + 1;
    EXPECT_EQ(duringDownload(), CONF_NOT_READY);
}

TEST_F(ActiveTest, AFullCopyIsCutBetweenBlocksWithAPauseBeforeEachPart) {
    // Fills every free slot, until no further block can be made, so that the copy is large enough
    // to need several parts.
    while (FBInstantiate(kPidBlock.ddItem)) {
    }
    solveAs(ACTIVE_RED);
    askFor(RED_FB_CONFIG);
    const std::vector<Sent> all = sent();
    int blocks = 0, parts = 0;
    std::size_t variables = 0;
    for (std::size_t i = 1; i < all.size(); ++i) {
        ByteReader in(all[i].item);
        if (in.take<BlockMessageHead>().ucTransfTypeOfData == BlockData::Blocks) {
            // In a full copy this field adds up to the number of blocks, 100, whereas in the
            // cyclic messages it holds a slot.
            blocks += in.take<BlocksHead>().uiBlockPos;
            ++parts;
            EXPECT_LT(all[i].item.size(), 25000u);
            EXPECT_GE(all[i].tick - all[i - 1].tick, 1000u);
        } else {
            // Each segment must start where the previous one ended: the running sum of bytes
            // received is the address expected next, so gaps and overlaps both show.
            EXPECT_EQ(in.take<VariablesHead>().ulSegAddress, variables);
            variables += in.left();
        }
    }
    // The first message is checked by itself, which is why the loop starts at 1. Its 0064 is 100,
    // the same number that the parts add up to.
    EXPECT_EQ(hex(Bytes(all[0].item).first(10)), "00010064000080020af0");
    EXPECT_EQ(blocks, 100);
    EXPECT_GT(parts, 1);
    EXPECT_EQ(variables, globalStaticVariables().size());
    EXPECT_EQ(ucConFinished, FullCopy::Sent);
}

TEST_F(ActiveTest, BlocksGoRoundAndStaticAreasOnlyWhenTheyHaveChanged) {
    make(kHcBlock);
    const std::uint8_t pid = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    ASSERT_EQ(pid, 4) << "behind the resource, DIAG, IDSH and HC blocks";
    rounds(3000); // those that tell of the module too
    const std::string steady = rounds(5400);
    // Ten turns in 5400 ms, one each 540 ms. Both orders are right, because the window can open
    // before either block's turn. The resource, DIAG and HC blocks are absent while unchanged.
    EXPECT_TRUE(steady == "2 4 2 4 2 4 2 4 2 4 " || steady == "4 2 4 2 4 2 4 2 4 2 ") << steady;

    write(pid, GAIN, befloat{2.5f});
    const std::string written = rounds(10000);
    EXPECT_EQ(count(written, '+'), 1) << written;
    EXPECT_EQ(count(written, 'V'), variableMessages()) << written;

    partner.heard.clear();
    indicate(RED_1131_LAST);
    RTOS_Sleep(3000);
    // Five are the slots 0 to 4, so here the blocks that stay out of the steady round go as well,
    // each with both areas.
    EXPECT_EQ(std::ranges::count_if(sent(), [](auto& one) { return one.item[5] == 2; }), 5)
        << "at the end of a cycle all go, in case one was lost";

    indicate(RED_FB_SCHEDULE, CONF_DIFFERENT);
    EXPECT_EQ(rounds(2000), "");
}

TEST_F(ActiveTest, WhatABlockChangesInItsStaticAreaGoesInItsNextTurn) {
    const std::uint8_t hc = make(kHcBlock), tbh = make(kTbhBlock), pid = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    rounds(5000);
    const auto arrives = [this](std::uint8_t slot) {
        const std::string turns =
            rounds(3 * 540); // of the IDSH and PID blocks, and perhaps one more
        return count(turns, '+') == 1 && turns.find(std::to_string(slot) + "+") != turns.npos;
    };
    for (const std::uint8_t slot : {std::uint8_t{0}, std::uint8_t{1}, hc, tbh, pid}) {
        // Raises the revision directly, without a host's write, so the sender has to notice the
        // change by itself from the revision.
        ++blockAt(slot).staticArea.stRev;
        EXPECT_TRUE(arrives(slot)) << int{slot};
    }

    RedGoToStateSyncStandby();
    ++blockAt(tbh).staticArea.stRev; // at the partner, which has acted meanwhile
    RedGoToStateSyncActive();
    partner.become(STANDBY_RED, SYNC_STANDBY);
    // The revision is back at the value last sent before the roles changed. Comparing it with that
    // value would find no difference, yet the partner has moved on. What was noted as sent must
    // therefore not outlive a change of roles.
    --blockAt(tbh).staticArea.stRev;
    EXPECT_NE(rounds(5000).find(std::to_string(tbh) + "+"), std::string::npos)
        << "as it was before";
}

TEST_F(ActiveTest, WhatAHostWritesToTheResourceGoesOnceAndNotInTheMiddleOfADownload) {
    synchroniseAs(ACTIVE_RED);
    rounds(3000);
    EXPECT_EQ(rounds(3000).find_first_not_of("2 "), std::string::npos);
    write(0, RES_STATUS, bits16{2});
    write(0, SHED_RCAS, be32{777});
    // Counting the character 0 finds slot 0 reliably here, since the slots in this test have one
    // digit.
    EXPECT_EQ(count(rounds(10000), '0'), 0);
    write(0, RES_STATUS, bits16{0});
    EXPECT_EQ(count(rounds(10000), '0'), 1);
}

TEST_F(ActiveTest, WritesWithoutEndDoNotStarveTheBlocks) {
    std::uint8_t pid = 0;
    for (int i = 0; i < 5; ++i)
        pid = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    std::set<int> slots;
    for (int i = 0; i < 60; ++i) {
        write(pid, GAIN, befloat{static_cast<float>(i + 1)});
        RTOS_Sleep(250);
    }
    for (const Sent& one : sent())
        if (one.item[0] == 0 && one.item[3] > 1) // behind the resource and DIAG blocks
            slots.insert(one.item[3]);
    // The IDSH block and the five PID blocks: the four that nobody writes must appear beside the
    // one written every 250 ms.
    EXPECT_EQ(slots.size(), 6u);
}

TEST_F(ActiveTest, VariablesThatATransferHasInterruptedGoAgainBeforeAnyBlock) {
    const std::uint8_t pid = make(kPidBlock);
    synchroniseAs(ACTIVE_RED);
    write(pid, GAIN, befloat{2.5f});
    // Two messages have gone when the transfer begins, so the variables that the write calls for
    // are caught on their way.
    waitFor([&] { return sent().size() == 2; });
    indicate(RED_FB_SCHEDULE, CONF_DIFFERENT);
    RTOS_Sleep(2000);
    askFor(RED_FB_SCHEDULE);
    RedGoToStateSyncActive();
    partner.become(STANDBY_RED, SYNC_STANDBY);
    knownPartner.analysis.ucConfConclusion = CONF_EQUAL;
    const std::string after = rounds(10000);
    // Each variable message is two characters long, so the first other character must stand at
    // twice their number. With one message, that is position 2.
    EXPECT_EQ(after.find_first_not_of("V "), 2u * variableMessages()) << after;
}

TEST_F(ActiveTest, TheMaintenanceSwitchStopsEveryTransaction) {
    synchroniseAs(ACTIVE_RED);
    ucDisableFBP = true;
    EXPECT_EQ(rounds(2000), "");
    ucDisableFBP = false;
    EXPECT_NE(rounds(2000), "");
}

TEST_F(ActiveTest, AnIoTypeWriteWithARefusedSlotSendsTheVariablesToo) {
    const std::uint8_t hc = make(kHcBlock);
    synchroniseAs(ACTIVE_RED);
    // The second type is refused and the write reports an error, but the first slot is valid. The
    // variables must go all the same.
    EXPECT_NE(write(hc, IO_TYPE_R0, std::array<std::uint8_t, 4>{IO_8AI, 200}), WRITE_DONE);
    EXPECT_EQ(count(rounds(10000), 'V'), variableMessages());
}

TEST_F(ActiveTest, WithoutABlockToSendTheMachineGoesOn) {
    // No block is left for the round, which therefore stays silent. Variables must still find
    // their way out after a write to the resource.
    dropCopies();
    synchroniseAs(ACTIVE_RED);
    EXPECT_EQ(rounds(2000), "");
    write(0, SHED_RCAS, be32{777});
    EXPECT_EQ(count(rounds(10000), 'V'), variableMessages());
}

TEST_F(ActiveTest, LinksGoAtOnceAndVersionNumbersAfterACycleAndTwoMinutes) {
    synchroniseAs(ACTIVE_RED);
    agreeOnSilentGroups();
    indicate(RED_MVC_LINK_OBJ);
    EXPECT_EQ(services(), std::vector<int>{});

    // Changed after the agreement, so both groups now differ from the partner. The links go at the
    // first indication, the version numbers only later.
    ++asLinkObject[0].staleCountLimit;
    ++hse::aulListOfVersionNumbers.applicationChanges;
    indicate(RED_MVC_LINK_OBJ);
    RTOS_Sleep(8000);
    indicate(RED_1131_LAST);
    RTOS_Sleep(100000);
    EXPECT_EQ(services(), (std::vector{48, 50, 51}));
    // The version numbers have not gone 108 s after the change and have gone by 123 s, so the two
    // minutes end between these checks. The indication of RED_1131_LAST in between completes the
    // cycle they also need.
    RTOS_Sleep(15000);
    EXPECT_EQ(services(), (std::vector{48, 50, 51, 49}));
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

TEST_F(ActiveTest, ASwitchOverInTheMiddleOfTheLinksLeavesNothingStuck) {
    synchroniseAs(ACTIVE_RED);
    indicate(RED_MVC_LINK_OBJ);
    // The roles change while the flag for links under way is set. If it stayed set, block messages
    // could not resume after the return to ACTIVE.
    waitFor([] { return ucMVC_OnProgress; });
    RedGoToStateSyncStandby();
    RedGoToStateSyncActive();
    EXPECT_NE(rounds(2000), "");
}

TEST_F(ActiveTest, ItTakesItsRoleBackFromAPartnerThatHasBegunATransfer) {
    synchroniseAs(ACTIVE_RED);
    RedGoToStateSyncStandby();
    partner.become(STANDBY_RED, MAINTENANCE);
    // The partner is STANDBY again and asks for a transfer, which only an ACTIVE can serve. That
    // indication alone has to bring this module back into the role.
    indicate(RED_FB_SCHEDULE, CONF_DIFFERENT);
    EXPECT_TRUE(isActive());
    EXPECT_EQ(localState(), UPDATING_SECONDARY);
}

TEST_F(ActiveTest, StaticLadderDataThatChangeOnTheirWayAreSentAgain) {
    synchroniseAs(ACTIVE_RED);
    for (const bool changed : {false, true}) {
        own.analysis.ucSetLS_FS_Transf = RED_TRUE;
        partner.become(STANDBY_RED, SYNCHRONIZING);
        indicate(RED_1131_STATIC_DATA, CONF_DIFFERENT);
        partner.become(STANDBY_RED, MAINTENANCE);
        indicate(RED_1131_STATIC_DATA, CONF_DIFFERENT);
        // Stands for a change while the data are on their way. In the first turn the flag stays as
        // the transfer left it; in the second it is set again and must survive the confirmation,
        // so that the data go once more.
        own.analysis.ucSetLS_FS_Transf |= changed;
        own.analysis.ucServConf = partner.analysis.ucServConf = RED_1131_STATIC_DATA;
        indicate(RED_1131_STATIC_DATA, CONF_DIFFERENT);
        EXPECT_EQ(localState(), SYNCHRONIZING);
        EXPECT_EQ(own.analysis.ucSetLS_FS_Transf != 0, changed);
    }
}

TEST_F(ActiveTest, SegmentsOfThePartnerAreNotTaken) {
    synchroniseAs(ACTIVE_RED);
    send(RED_LIST_OF_VERSION_NUMBERS, Item(44, 7));
    EXPECT_EQ(hse::aulListOfVersionNumbers.all, 0u);
}

TEST_F(ActiveTest, AfterATakeOverNoOutputIsWrittenBeforeItsBlockHasComputedIt) {
    constexpr std::uint16_t LEVEL = 1, VALVE = 100;
    shareRack();
    rack->plug(0, 0, backplane::ModuleType::AI8);
    rack->plug(0, 1, backplane::ModuleType::AO4);
    synchroniseAs(ACTIVE_RED);
    const std::uint8_t hc = make(kHcBlock);
    write(hc, IO_TYPE_R0, std::array<std::uint8_t, 4>{IO_8AI, IO_4AO});
    write(hc, MODE_BLK, bits8{AUTO}, 1);
    // The HC block runs before the output is written, so a value reaches the valve one macrocycle
    // after it was computed. The expectations at the end depend on this order.
    const auto macrocycle = [hc](std::optional<float> computed) {
        FbkApExecuteFunctionBlock(hc);
        if (computed)
            WrAo({GOOD, *computed}, VALVE);
    };
    for (int i = 0; i < 4; ++i)
        macrocycle({});
    const std::uint8_t ao = make(kAoBlock);
    write(ao, XD_SCALE, Scale{20.0f, 4.0f, MILLIAMPERE, 2});
    write(ao, CHANNEL, be16{VALVE});
    const std::uint16_t input = FbsGetIdxFromPosAndRelIdx(ao, kAoBlock.indexOf(CAS_IN));
    // A local link from the input to itself is enough to give CAS_IN a link.
    const LinkObject link{.localIndex = input, .remoteIndex = input, .service = LinkService::Local};
    FBWriteLinkObject(FIRST_LINK_INDEX, SUB_WHOLE, memoryOf(link));
    macrocycle(13.6f);
    macrocycle(13.6f);
    // An output that cannot be read gives -1, far from any expected current, and so fails the
    // comparison.
    const auto valve = [&] { return rack->get(VALVE, backplane::Unit::Milliampere).value_or(-1); };

    // As a STANDBY has them: of the time of the last static write.
    RedGoToStateSyncStandby();
    // A stale value in the image of a STANDBY. It must not appear on the valve after the
    // take-over, where 13.6 is still the last current that was computed.
    WrAo({GOOD, 6.7f}, VALVE);
    ucStopScanningIO = 1;
    rack->set(LEVEL, 9, backplane::Unit::Milliampere);
    partnersBoard->write(backplane::FAIL_LINE, 0); // without the bus, inputs read as zeros
    RedGoToStateSyncActive();

    FloatStatus level;
    EXPECT_EQ(RdAi(level, LEVEL), HC_DONE);
    EXPECT_NEAR(level.value, 9, 0.01);
    for (int i = 0; i < 2; ++i) {
        // The ladder's scan writes outputs without the blocks having run. The valve has to keep
        // 13.6 through two scans 5 s apart, however late the blocks are.
        IOSMIOScanOut(); // the ladder's
        EXPECT_NEAR(valve(), 13.6, 0.01);
        RTOS_Sleep(5000); // the blocks are late
    }
    // The HC block runs before 13.7 is written, so the valve still shows 13.6. The next macrocycle
    // puts 13.7 out while 13.8 waits in its turn.
    macrocycle(13.7f);
    EXPECT_NEAR(valve(), 13.6, 0.01);
    macrocycle(13.8f);
    EXPECT_NEAR(valve(), 13.7, 0.01);
}

} // namespace
} // namespace redund
