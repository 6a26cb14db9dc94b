// The loss of the partner or of the cables, and the switch-over.

#include "PairTest.h"

#include "mirror/Applications.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <HotStandby/HotStandby.h>
#include <Platform/Hardware.h>
#include <Platform/HostInterface.h>
#include <Redund/ModbusControls.h>
#include <blocks/BlockType.h>
#include <blocks/FBAccess.h>
#include <blocks/LadderBlock.h>
#include <blocks/Types.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <bsp/KeptMemory.h>
#include <rackio/Clients.h>
#include <rackio/ModuleBus.h>

#include <thread>

namespace redund {
namespace {

// Fixture for a module that is already synchronised when something goes wrong. A test chooses the
// rack and role, breaks the partner, a cable or a link, and then measures in ms how long the
// module needs to change its state.
class PairTakeOver : public PairTest {
protected:
    PairTakeOver() { blocks::FBFirstTime(); }

    // The rack has to exist before synchroniseAs() powers the module on, so the order of the two
    // calls is fixed. Afterwards the partner's board is plugged in with its fail line up.
    void onSharedRackAs(RedundancyRole role) {
        shareRack();
        synchroniseAs(role);
    }
    bool hasTheBus() const { return rack->controller(1).hasBus; }
    // Ends both signs of life: the idle frames on the cables and the board in the rack.
    // partnersBoard is null from here on, so a test must not write to it again. Without a shared
    // rack it was null already, and only the silence is left.
    void killPartner() {
        partner.alive = false;
        partnersBoard.reset();
    }
    /// It hangs from now on.
    void expectTakeOverWhenPartnerIsReset() {
        // One tenth more than the watchdog's period, so a period of 1000 gives a wait of 1100. The
        // multiplication comes first, to lose nothing in the integer division. The module has to
        // sit this silence out without going to SYNC_CABLE_FAIL, from where a standby does not
        // take over, and then act within one pass of the fall of the fail line.
        constexpr std::uint32_t LATEST_RESET = HARDWARE_WATCHDOG.count() * 11 / 10;
        RTOS_Sleep(LATEST_RESET);
        partnersBoard->write(backplane::FAIL_LINE, 0);
        waitFor(STAND_ALONE, PASS);
        EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::ActiveWithBus);
    }
    // Sets both plugs alike and polls at once, so that the change is noticed now and the times
    // measured by a test start here.
    static void pullPlugs(bool pulled) {
        std::ranges::fill(bsp::keptChip(PLUGS_FILE, 2), pulled);
        HrdwPollEthernetLinks();
    }
    /// As the partner has last heard it.
    StatusObject lastStatus() const {
        // If no status has been heard, size() - 1 wraps round to a huge index and at() throws,
        // which fails the test instead of reading past the end.
        const auto heard = partner.heardOf(FrameClass::Diag, DIAG_STATUS);
        return ByteReader(heard.at(heard.size() - 1).frame.payload()).take<StatusObject>();
    }
};

// --- the partner goes ----------------------------------------------------------------------------

TEST_F(PairTakeOver, AStandbyOnASharedRackActsInTheNextPass) {
    // The missing board is noticed within one pass of 30 ms. Without a shared rack the same loss
    // takes about 1500 ms of silence.
    onSharedRackAs(STANDBY_RED);
    EXPECT_FALSE(hasTheBus());
    killPartner();
    waitFor(STAND_ALONE, PASS);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::ActiveWithBus);
    EXPECT_TRUE(redundancy().RedGetHasJustTakenOver());
    EXPECT_EQ(recorded("R: Fast StandAlone HC"), 1);
    EXPECT_EQ(redundancy().RedGetRemoteSerialNumber(), 0u);
    EXPECT_EQ(RedGetMedia(), SYNC_PATH_SERIAL);
}

// With this value of featureSel the empty place is not enough. The module takes over between 1300
// and 1700 ms after the partner has gone, instead of within 30 ms.
TEST_F(PairTakeOver, WithTheFaultStateFeatureTheHeartbeatMustStopFirst) {
    blocksSide.featureSel = []() -> std::uint8_t { return 0x04; };
    onSharedRackAs(STANDBY_RED);
    partnersBoard->write(backplane::WINDOW + backplane::MESSAGE_BOX, 3);
    // Gives the module a pass in which the board, with its message box, is still in the rack.
    RTOS_Sleep(PASS);
    killPartner();
    EXPECT_NEAR(waitFor(STAND_ALONE), 1500, 200);
}

// Differs from the test before in the value left in the message box. With 1 instead of 3 the
// standby ends in UPDATING_SECONDARY_FAIL and does not become the active one.
TEST_F(PairTakeOver, AFailedSupplyKeepsTheStandbyFromActing) {
    blocksSide.featureSel = []() -> std::uint8_t { return 0x04; };
    onSharedRackAs(STANDBY_RED);
    partnersBoard->write(backplane::WINDOW + backplane::MESSAGE_BOX, 1);
    RTOS_Sleep(PASS);
    killPartner();
    waitFor(UPDATING_SECONDARY_FAIL, 2000);
}

TEST_F(PairTakeOver, WithoutASharedRackSilenceTells) {
    synchroniseAs(STANDBY_RED);
    // Fixes the moment at which the silence begins. The last periodic idle frame could be up to
    // 200 ms old, but the check allows just 30 ms either way, that is 1500 to 1560 ms.
    partner.send({FrameClass::Idle, 0});
    partner.alive = false;
    EXPECT_NEAR(waitFor(STAND_ALONE), 1500 + PASS, PASS);
    EXPECT_EQ(recorded("R: StandAlone"), 1);
    EXPECT_EQ(uiSyncTimeout, 7000);
}

// solveAs() stops at SYNCHRONIZING, so this standby has no complete copy. It waits 6800 to 7200
// ms, and a further minute must bring neither a second record nor a role with the bus.
TEST_F(PairTakeOver, AnIncompleteStandbyGivesUpTheBusAndNeverActs) {
    shareRack();
    solveAs(STANDBY_RED);
    killPartner();
    EXPECT_NEAR(waitFor(UPDATING_SECONDARY_FAIL), 7000, 200);
    RTOS_Sleep(60000);
    EXPECT_EQ(recorded("R: UpdSecFail"), 1);
    EXPECT_EQ(redundancy().pairStatus().syncStatus, RedSyncStatus::UpdateFailed);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::None);
    EXPECT_FALSE(hasTheBus());
}

// The partner keeps sending idle frames, so there is no silence to go by. Its identity still names
// ACTIVE_RED as the last role, because become() leaves that alone for NO_ROLE. The first identity
// makes the module act with the bus, and the second starts a new synchronisation in which it stays
// active.
TEST_F(PairTakeOver, AnActiveThatIsBackFromAResetAtOnceCountsAsLost) {
    onSharedRackAs(STANDBY_RED);
    partnersBoard->write(backplane::FAIL_LINE, 0);
    partner.become(NO_ROLE, INITIAL_RESET);
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::ActiveWithBus);
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    EXPECT_TRUE(isActive());
}

// With this featureSel the fallen fail line does not trigger the take-over at once. The silence
// has to run its 1500 ms first, and then the module gets the bus although the partner's board is
// still plugged in.
TEST_F(PairTakeOver, AnActiveThatIsSlowToSpeakAfterItsResetCountsAsLost) {
    blocksSide.featureSel = []() -> std::uint8_t { return 0x04; };
    onSharedRackAs(STANDBY_RED);
    partner.send({FrameClass::Idle, 0});
    partner.alive = false;
    partnersBoard->write(backplane::FAIL_LINE, 0); // and it never leaves the rack
    EXPECT_NEAR(waitFor(STAND_ALONE), 1500 + PASS, PASS);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::ActiveWithBus);
}

// The hanging partner's board still holds its fail line up, so silence alone must not make the
// standby act.
TEST_F(PairTakeOver, AnActiveThatHangsIsResetBeforeTheCablesCountAsCut) {
    onSharedRackAs(STANDBY_RED);
    partner.send({FrameClass::Idle, 0});
    partner.alive = false;
    expectTakeOverWhenPartnerIsReset();
}

TEST_F(PairTakeOver, TheModulesOwnStandstillIsNoSilenceOfItsPartner) {
    onSharedRackAs(STANDBY_RED);
    partner.send({FrameClass::Idle, 0});
    partner.alive = false;
    const std::uint32_t begin = RTOS_GetTicks();
    // A sleep here would let the module's threads run, and the time would be ordinary silence. In
    // this loop they cannot listen, so the module must not hold the lost time against the partner.
    while (RTOS_GetTicks() - begin < FAST_SYNC_TIMEOUT)
        ; // keeps the processor
    expectTakeOverWhenPartnerIsReset();
}

// The partner is active but reports SYNC_CABLE_FAIL, so the pair is no longer synchronised. The
// module goes back to SYNCHRONIZING as a standby and may not take over until that is done.
TEST_F(PairTakeOver, APartnerThatHasLostThisModuleIsFollowedIntoTheInitialCheck) {
    onSharedRackAs(STANDBY_RED);
    partner.become(ACTIVE_RED, SYNC_CABLE_FAIL);
    partner.tell(DIAG_IDENTITY);
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    EXPECT_TRUE(isStandby());
    EXPECT_FALSE(canTakeOver());
}

TEST_F(PairTakeOver, TheStandbyLeavesTheBusToALivingActiveOnly) {
    onSharedRackAs(STANDBY_RED);
    partner.tell(DIAG_ANALYSIS);
    partnersBoard->write(backplane::FAIL_LINE, 0);
    // The test takes the bus and raises the line itself, in a moment when the partner's line is
    // down but the partner still speaks.
    IMBTryAcquireBus();
    IMBRaiseFail();
    partner.tell(DIAG_ANALYSIS); // these could be its last words
    partner.tell(DIAG_ANALYSIS);
    EXPECT_EQ(rack->failLineFalls(), 0u);
    // With the line up again for 2 s and one more message, the partner is plainly alive. The
    // module must then have let go of the bus, with its own fail line still up.
    partnersBoard->write(backplane::FAIL_LINE, 1);
    RTOS_Sleep(2000);
    partner.tell(DIAG_ANALYSIS);
    EXPECT_FALSE(hasTheBus());
    EXPECT_TRUE(rack->failLineUp());
}

TEST_F(PairTakeOver, AControllerTakesWhatItsCopyHasMissedForNoStep) {
    using namespace blocks;
    synchroniseAs(ACTIVE_RED);
    const std::uint8_t pid = FBInstantiate(kPidBlock.ddItem).value();
    // A failed ASSERT_EQ leaves just this lambda, so the test goes on after a write that was
    // refused.
    const auto write = [pid](ParameterName name, std::uint8_t subindex, const auto& value) {
        ASSERT_EQ(writeParameter(pid, kPidBlock.indexOf(name), subindex, value), WRITE_DONE);
    };
    // One execution of the block with a new input. Subindex 2 of OUT is the bare value without its
    // status.
    const auto outputAt = [&](float level) {
        write(names::IN, SUB_WHOLE, FloatStatus{GOOD, level});
        FbkApExecuteFunctionBlock(pid);
        befloat out = 0;
        readParameter(pid, kPidBlock.indexOf(names::OUT), 2, out);
        return out.get();
    };
    write(names::GAIN, SUB_WHOLE, befloat{1});
    write(names::RATE, SUB_WHOLE, befloat{10});
    write(names::SP, 2, befloat{50});
    write(names::BKCAL_IN, SUB_WHOLE, FloatStatus{GOOD_CASCADE, 0});
    write(names::MODE_BLK, 1, bits8{AUTO});
    FbkApExecuteFunctionBlock(0); // puts the resource into service
    for (int i = 0; i < 3; ++i)   // until it is in Auto
        outputAt(50);
    // Stepping down and up again imitates a take-over, after which the block's memory of its last
    // input may be out of date.
    RedGoToStateSyncStandby();
    RedGoToStateSyncActive();
    // The input falls from 50 to 45 across the take-over. With a gain of 1 and a setpoint of 50
    // the proportional part is 50 - 45 = 5, and the rate of 10 must add nothing, since the step
    // may be older than the take-over. The next step to 40 has a proportional part of 10, so an
    // output above 20 shows that the rate works again.
    EXPECT_NEAR(outputAt(45), 5, 0.001);
    EXPECT_GT(outputAt(40), 20) << "now it changes";
}

// --- the cables go -------------------------------------------------------------------------------

struct PairCables : PairTakeOver, testing::WithParamInterface<RedundancyRole> {};

TEST_P(PairCables, AllCutTheRolesStayAndOnlyTheSerialOneBringsThePairBack) {
    onSharedRackAs(GetParam());
    partner.send({FrameClass::Idle, 0});
    partner.cut = {true, true, true};
    EXPECT_NEAR(waitFor(SYNC_CABLE_FAIL), 4750, 250);
    // The two Ethernet cables carry again and the serial one stays cut. Frames on uncut cables are
    // noted in heard, so an empty list after 40 s proves that the module does not try Ethernet by
    // itself.
    partner.cut = {false, false, true};
    partner.become(partner.status.ucRole, SYNC_CABLE_FAIL);
    partner.heard.clear();
    RTOS_Sleep(40000);
    EXPECT_TRUE(partner.heard.empty());
    EXPECT_EQ(redundancy().pairStatus().syncStatus, RedSyncStatus::SyncCableFailed);
    EXPECT_EQ(recorded("SyncCable Fail"), 1);
    EXPECT_EQ(hasTheBus(), GetParam() == ACTIVE_RED);

    partner.cut = {};
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    EXPECT_EQ(own.status.ucRole, GetParam());
}

// Both roles could see the empty place in the rack, but from SYNC_CABLE_FAIL just the active one
// goes on to STAND_ALONE. The standby must still be waiting after 10 s.
TEST_P(PairCables, WhenThePartnerGoesTooOnlyTheActiveGoesOn) {
    onSharedRackAs(GetParam());
    partner.cut = {true, true, true};
    waitFor(SYNC_CABLE_FAIL);
    killPartner();
    RTOS_Sleep(10000);
    EXPECT_EQ(localState(), GetParam() == ACTIVE_RED ? STAND_ALONE : SYNC_CABLE_FAIL);
}
INSTANTIATE_TEST_SUITE_P(Pair, PairCables, testing::Values(ACTIVE_RED, STANDBY_RED));

TEST_F(PairTakeOver, ASilentSerialCableIsShownUntilItCarriesAgain) {
    const auto shown = [] { return RedGetLocalBadConditions() & BAD_SERIAL_SYNC; };
    synchroniseAs(STANDBY_RED);
    partner.cut[SYNC_PATH_SERIAL] = true;
    EXPECT_NEAR(waitFor(shown), 7950, 150);
    RTOS_Sleep(20000);
    EXPECT_EQ(recorded("SerialSyncCable Fail"), 1);
    EXPECT_TRUE(lastStatus().ucBadCondit & BAD_SERIAL_SYNC);
    partner.cut = {};
    // The partner sends an idle frame every 200 ms, so 250 ms are enough for the first one to
    // arrive and clear the condition.
    waitFor([&] { return !shown() && HrdwGetLed(Led::Standby); }, 250);

    // With this switch toggled, the same cut is neither shown nor does it disturb the state, as
    // the Ethernet cables still carry.
    toggle(DBG_SER);
    partner.cut[SYNC_PATH_SERIAL] = true;
    RTOS_Sleep(20000);
    EXPECT_FALSE(shown());
    EXPECT_EQ(localState(), SYNC_STANDBY);
}

// --- the switch-over -----------------------------------------------------------------------------

TEST_F(PairTakeOver, TheStatusGoesOutEveryTwoSecondsAndAtEveryChange) {
    synchroniseAs(ACTIVE_RED);
    RTOS_Sleep(10000);
    // synchroniseAs() has emptied heard, so this counts the statuses of 10 s: one in 2 s makes
    // five, give or take one at the edges.
    EXPECT_NEAR(partner.heardOf(FrameClass::Diag, DIAG_STATUS).size(), 5, 1);
    setBadCondition(BAD_HSE_LINK, true);
    RTOS_Sleep(PASS + 10);
    EXPECT_TRUE(lastStatus().ucBadCondit & BAD_HSE_LINK);
    partner.status.ucSyncStatus = RedSyncStatus::SyncCableFailed;
    partner.tell(DIAG_STATUS);
    EXPECT_EQ(redundancy().pairStatus().syncStatus, RedSyncStatus::SyncCableFailed);
}

TEST_F(PairTakeOver, AnActiveWithoutLinksHandsOverToAPartnerThatKeepsOne) {
    pullPlugs(true); // the networks are dead when the partner comes
    onSharedRackAs(ACTIVE_RED);
    // A fall can be counted only from a line that is up, and the check of failLineFalls() near the
    // end depends on that.
    IMBRaiseFail();
    // While the partner reports 1, the module keeps the best condition, even though 3700 ms pass
    // until the next report. From the report of 0 the hold-off runs: 1000 ms here and about 2000
    // ms in the wait below make 3000 ms.
    for (const std::uint8_t linksDown : {1, 0}) {
        RTOS_Sleep(2700);
        partner.status.ucEthernetStatus = linksDown;
        partner.tell(DIAG_STATUS);
        RTOS_Sleep(1000);
        EXPECT_TRUE(lastStatus().ucBestCond);
    }
    EXPECT_NEAR(waitFor([] { return !own.status.ucBestCond; }), 2000, 2 * PASS);
    RTOS_Sleep(10);
    EXPECT_EQ(lastStatus().ucSwitchOverReason, REASON_ETHERNET);
    EXPECT_TRUE(isActive());

    // Giving up the best condition does not change the role yet. The module steps down when the
    // partner says that it has taken the condition over, so that the process is not left without
    // an active module.
    partner.status.ucBestCond = RED_TRUE;
    partner.tell(DIAG_STATUS);
    RTOS_Sleep(2 * PASS);
    EXPECT_EQ(lastStatus().ucRedState, SYNC_STANDBY);
    EXPECT_EQ(lastStatus().ucRole, STANDBY_RED);
    EXPECT_FALSE(hasTheBus());
    EXPECT_EQ(rack->failLineFalls(), 0u);
    EXPECT_EQ(RedGetNoSwitchOvers(), 1);
    EXPECT_EQ(uiSyncTimeout, 7000);
    EXPECT_EQ(recorded("R: ETHS Bad Cond") + recorded("R: Pri => Sec"), 2);
}

// The links change 20, 40 and 60 s after the start of the timer. Without a restart it would run
// out at 30 s, but the best condition goes about 30 s after the last change. That is longer than
// the default limit of waitFor(), hence the 40000.
TEST_F(PairTakeOver, EveryChangeOfTheLinksWithinTheHoldOffStartsItAgain) {
    synchroniseAs(ACTIVE_RED);
    SwitchOverTimer.start();
    for (const bool pulled : {true, false, true}) {
        RTOS_Sleep(20000);
        pullPlugs(pulled);
    }
    EXPECT_NEAR(waitFor([] { return !own.status.ucBestCond; }, 40000), 30000 + PASS, 2 * PASS);
}

struct PairReason : PairTakeOver, testing::WithParamInterface<SwitchOverReason> {};

// The standby's half of the switch-over. It claims the best condition within a pass but stays
// STANDBY until the partner reports that it has stepped down.
TEST_P(PairReason, TheStandbyTakesTheBestConditionAndThenTheRole) {
    onSharedRackAs(STANDBY_RED);
    partner.status.ucBestCond = RED_FALSE;
    partner.status.ucSwitchOverReason = GetParam();
    partner.tell(DIAG_STATUS);
    RTOS_Sleep(PASS + 10);
    EXPECT_TRUE(lastStatus().ucBestCond);
    EXPECT_TRUE(isStandby());

    // The partner lets its line fall, which leaves the bus to the module before the change of role
    // is told.
    partnersBoard->write(backplane::FAIL_LINE, 0);
    partner.become(STANDBY_RED, SYNC_STANDBY);
    partner.tell(DIAG_ANALYSIS); // may be the first to tell of the step down
    partner.tell(DIAG_STATUS);
    EXPECT_EQ(localState(), SYNC_ACTIVE);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::ActiveWithBus);
    EXPECT_EQ(recorded("R: Sec => Pri"), 1);
}
INSTANTIATE_TEST_SUITE_P(Pair, PairReason, testing::Values(REASON_ETHERNET, REASON_MODBUS));

TEST_F(PairTakeOver, WhoHasSteppedDownWaitsSixSecondsAndThenRunsTheLaddersBlockFirst) {
    synchroniseAs(ACTIVE_RED);
    RedGoToStateSyncStandby();
    // At 5900 ms the partner's word that it is STANDBY must not yet bring the module back. At 6100
    // ms it is active without a further message.
    RTOS_Sleep(5900);
    partner.tell(DIAG_STATUS);
    EXPECT_TRUE(isStandby());
    blocks::FBInstantiate(blocks::k1131Block.ddItem);
    RTOS_Sleep(200);
    EXPECT_TRUE(isActive()) << "the partner need not say it again";
    EXPECT_FALSE(redundancy().RedCanExecuteBlock(2));
    EXPECT_TRUE(redundancy().RedCanExecuteBlock(blocks::LADDER_BLOCK_TYPE));
    EXPECT_FALSE(redundancy().RedCanExecuteBlock(2)) << "a question changes nothing";
    redundancy().ladderBlockHasExecuted();
    EXPECT_TRUE(redundancy().RedCanExecuteBlock(2));
}

/// All cables fail before the new ACTIVE has said a word.
TEST_F(PairTakeOver, WhoHasSteppedDownActsAgainOnlyWithTheBus) {
    onSharedRackAs(ACTIVE_RED);
    RedGoToStateSyncStandby();
    partner.tell(DIAG_STATUS);
    partner.cut = {true, true, true};
    // The six seconds are over, but the partner's fail line is still up. The module therefore
    // stays STANDBY until that line falls, and then needs at most two passes.
    RTOS_Sleep(8000);
    EXPECT_TRUE(isStandby());
    partnersBoard->write(backplane::FAIL_LINE, 0); // it has hung, and is reset
    waitFor([] { return isActive(); }, 2 * PASS);
    EXPECT_TRUE(hasTheBus());
}

TEST_F(PairTakeOver, AnApplyOfModbusKeepsNobodyFromTakingAnEmptyPlace) {
    synchroniseAs(STANDBY_RED);
    modbusControls().RedResetModbusControlsAfterOnApply();
    // Now both modules are STANDBY and nobody is active, so the module has to step in even right
    // after an apply.
    partner.become(STANDBY_RED, SYNC_STANDBY);
    partner.tell(DIAG_STATUS);
    EXPECT_TRUE(isActive());
}

TEST_F(PairTakeOver, ALaddersBlockThatIsNotScheduledHoldsTheOthersUpForOneMacrocycle) {
    synchroniseAs(ACTIVE_RED);
    blocks::FBInstantiate(blocks::k1131Block.ddItem);
    // ladderBlockHasExecuted() is not called here. The first macrocycle after a take-over refuses
    // the other blocks and the second lets them run. The second round shows that each take-over
    // starts the hold again.
    for (int takeOver = 0; takeOver < 2; ++takeOver) {
        RedGoToStateSyncStandby();
        RedGoToStateSyncActive();
        for (const bool executes : {false, true}) {
            redundancy().macrocycleBegins();
            EXPECT_EQ(redundancy().RedCanExecuteBlock(2), executes);
        }
    }
}

// --- remote I/O ----------------------------------------------------------------------------------

class PairRemoteIo : public PairTakeOver {
protected:
    void onRemoteIoAs(RedundancyRole role) {
        shareRack(backplane::Kind::Remote);
        synchroniseAs(role);
    }
    void reachRacks(bool reached) {
        for (const unsigned group : {0, 1000, 2000, 3000})
            rack->setFault(backplane::Fault::LostLink, group, !reached);
    }
};

TEST_F(PairRemoteIo, TheInterfaceTellsThatThePartnerHasFailed) {
    onRemoteIoAs(STANDBY_RED);
    // The partner's idle frames go on, so the news of its failure can come only through the rack.
    partnersBoard.reset();
    waitFor(STAND_ALONE, 2 * PASS);
    EXPECT_EQ(recorded("R: Fast StandAlone IO_R"), 1);
}

TEST_F(PairRemoteIo, WhoReachesNoRackWaitsUntilItSeesThePartnerOrItsPlace) {
    onRemoteIoAs(STANDBY_RED);
    // In the first round the partner comes back on the cables, and in the second its board is
    // pulled. Without racks the module may not act in either, since it cannot tell a dead partner
    // from its own lost links.
    for (const bool partnerIsThere : {true, false}) {
        reachRacks(false);
        partner.cut = {true, true, true};
        RTOS_Sleep(30000);
        EXPECT_TRUE(isStandby());
        EXPECT_NE(redundancy().pairStatus().syncStatus, RedSyncStatus::Synchronized);
        if (partnerIsThere) {
            partner.cut = {};
            partner.become(ACTIVE_RED, STAND_ALONE);
            partner.tell(DIAG_IDENTITY);
            // Each poll tells the identity anew, because one message need not be enough to start
            // the synchronisation.
            waitFor([&] {
                partner.tell(DIAG_IDENTITY);
                return localState() == SYNCHRONIZING;
            });
            // Puts the module back into SYNC_STANDBY, from which the second round starts.
            noteAllEqual();
            RedGoToStateSyncStandby();
        } else {
            partnersBoard.reset();
            RTOS_Sleep(10000);
            EXPECT_TRUE(isStandby());
        }
        reachRacks(true);
    }
    waitFor(STAND_ALONE, 2 * PASS);

    own.status.ucRole = NO_ROLE; // as after a restart
    setState(INITIAL_RESET);
    reachRacks(false);
    RTOS_Sleep(30000);
    EXPECT_EQ(own.status.ucRole, NO_ROLE);
    EXPECT_EQ(redundancy().pairStatus().syncStatus, RedSyncStatus::SyncCableFailed);
    reachRacks(true);
    waitFor(STAND_ALONE, 2 * PASS);
}

TEST_F(PairRemoteIo, AStandbyWhoseRacksComeBackAtAnyMomentLeavesTheActiveAlone) {
    onRemoteIoAs(STANDBY_RED);
    reachRacks(false);
    partner.cut = {true, true, true};
    // An ordinary thread, not bound to the jumping time, so the link comes and goes at arbitrary
    // points of a pass. At the end of the test its destructor requests the stop and joins, while
    // the rack still exists.
    const std::jthread link([this](const std::stop_token& stop) {
        for (bool lost = false; !stop.stop_requested(); lost = !lost)
            rack->setFault(backplane::Fault::LostLink, 0, lost);
    });
    // 200 silences of 5 s each, every one from a fresh SYNC_STANDBY, give the racks many chances
    // to return at an awkward moment.
    for (int silence = 0; silence < 200; ++silence) {
        noteAllEqual();
        RedGoToStateSyncStandby();
        RTOS_Sleep(5000);
        ASSERT_TRUE(isStandby()) << silence;
    }
}

TEST_F(PairRemoteIo, TheModuleWithMoreFailedScannersGivesUp) {
    onRemoteIoAs(ACTIVE_RED);
    rack->setFault(backplane::Fault::LostLink, 1000, true);
    // Just short of the 3000 ms hold-off the partner reports one failed scanner too. At 1 against
    // 1 the module keeps the best condition, although 3900 ms have passed since its own failure.
    // The second failure makes it 2 against 1, and 3060 ms later the condition is given up.
    RTOS_Sleep(2900);
    partner.status.ucNoScannersWithFail = 1;
    partner.tell(DIAG_STATUS);
    RTOS_Sleep(1000);
    EXPECT_EQ(recorded("R: Scanner-1 failed"), 1);
    EXPECT_TRUE(lastStatus().ucBestCond);
    rack->setFault(backplane::Fault::LostLink, 2000, true);
    RTOS_Sleep(3000 + 2 * PASS);
    EXPECT_FALSE(lastStatus().ucBestCond);
    EXPECT_EQ(lastStatus().ucSwitchOverReason, REASON_SCANNERS);
    EXPECT_EQ(recorded("R: Scanners Bad Cond"), 1);
}

} // namespace
} // namespace redund
