// The start-up and the initial check.

#include "PairTest.h"

#include "mirror/Applications.h"
#include <HotStandby/HotStandby.h>
#include <Platform/Hardware.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <rackio/Downloads.h>

namespace redund {
namespace {

using PairStart = PairTest;

TEST_F(PairStart, WithoutASyncLineTheModuleIsAloneAtOnce) {
    partner.hasLine = false;
    // Before the power-on no role is known, so the block must not run yet.
    EXPECT_FALSE(redundancy().RedCanExecuteBlock(17));
    powerOn();
    EXPECT_TRUE(started);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::ActiveWithBus);
    RTOS_Sleep(20000);
    EXPECT_EQ(localState(), STAND_ALONE);
    // The counter goes up once in 41 passes, and both divisions round down.
    EXPECT_EQ(redundancy().pairStatus().primary.watchdog, 20000 / PASS / 41);
    EXPECT_TRUE(partner.heard.empty());
}

TEST_F(PairStart, AModuleAloneOnASharedRackGetsTheBusWhenItIsFree) {
    partner.hasLine = false;
    shareRack();
    // The partner's board takes the bus before the module starts, so the module finds it occupied.
    partnersBoard->write(backplane::FAIL_LINE, 1);
    powerOn();
    RTOS_Sleep(20000);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::None);
    // Removing the board frees the bus. The module must notice that by itself within two passes,
    // although it has been running alone for long.
    partnersBoard.reset();
    waitFor(
        [] {
            return redundancy().RedDeviceRoleIsPrimaryAndHasTheBus() == Readiness::ActiveWithBus;
        },
        2 * PASS);
}

TEST_F(PairStart, AColdModuleCallsOnTheSerialLineUntilItsWindowEnds) {
    powerOn();
    EXPECT_EQ(redundancy().role(), NO_ROLE);
    // Read before the wait, because the limit takes other values later on.
    const std::uint32_t window = uiSyncTimeout;
    EXPECT_NEAR(waitFor([] { return started; }), window + 50, 50);

    ASSERT_GE(partner.heard.size(), 6u);
    for (std::size_t i = 0; i < 6; ++i) {
        const auto& [tick, medium, frame] = partner.heard[i];
        EXPECT_EQ(medium, SYNC_PATH_SERIAL);
        EXPECT_EQ(frame.uiPackSize, 64);
        // Skips the size and the checksum, the first six bytes. The end of the text holds the
        // device type 0x2b = 43, the version 0x64 = 100 and the serial number 0x3e8 = 1000.
        EXPECT_EQ(hex(frame.bytes().subspan(6, 20)), "01010000000000000018010000002b64000003e8");
        // The calls come every 540 ticks, so the sixth is due 2700 ticks after the first.
        EXPECT_NEAR(tick - partner.heard[0].tick, 540 * i, 10);
    }
    EXPECT_EQ(localState(), STAND_ALONE);
    EXPECT_EQ(recorded("R: StandAlone"), 1);
    EXPECT_FALSE(redundancy().RedGetHasJustTakenOver());
    RTOS_Sleep(30000);
    // Being alone is counted when it begins; 30000 more ticks in that state must not count it
    // again.
    EXPECT_EQ(RedGetNoStandAlones(), 1);
    EXPECT_EQ(redundancy().pairStatus().primary.serialNumber, OWN_SERIAL_NUMBER);
    EXPECT_EQ(redundancy().pairStatus().secondary.serialNumber, 0);
}

// The range of ticks in which a module that hears no partner must go on alone, depending on its
// last role.
struct Window {
    RedundancyRole lastRole;
    std::uint32_t least, most;
};
struct StartWindow : PairTest, testing::WithParamInterface<Window> {};

TEST_P(StartWindow, FollowsTheLastRole) {
    // Must be set before the power-on, since the length of the window depends on it. The range of
    // a former ACTIVE ends at 5000 and that of a former STANDBY begins at 6000, so of two that
    // start together the former ACTIVE is through first.
    own.identity.ucLastRole = GetParam().lastRole;
    powerOn(false);
    const std::uint32_t waited = waitFor(STAND_ALONE);
    EXPECT_GE(waited, GetParam().least);
    EXPECT_LE(waited, GetParam().most + 2 * PASS);
}
INSTANTIATE_TEST_SUITE_P(Pair, StartWindow,
                         testing::Values(Window{ACTIVE_RED, 3500, 5000},
                                         Window{STANDBY_RED, 6000, 8000}));

// --- role solving --------------------------------------------------------------------------------

struct Origin {
    RedState state;
    RedundancyRole role, lastRole;
};
// One row of the table: both origins, the partner's serial number, and the state and role the own
// module must reach.
struct Meeting {
    const char* what;
    Origin own, partners;
    std::uint32_t partnersNumber; ///< the own one is 1000
    RedState state;
    RedundancyRole role;
};

constexpr RedundancyRole A = ACTIVE_RED, S = STANDBY_RED, N = NO_ROLE;
// The two roles are left out and so are zero.
constexpr Origin NEW{INITIAL_FACT};
// After a restart there is no present role, just the remembered one.
constexpr Origin reset(RedundancyRole lastRole) {
    return {INITIAL_RESET, NO_ROLE, lastRole};
}
// A running module has its present role as its last one too.
constexpr Origin in(RedState state, RedundancyRole role) {
    return {state, role, role};
}

// clang-format off
constexpr Meeting MEETINGS[] = {
    {"new, the smaller number",      NEW,                        NEW,                        2000, SYNCHRONIZING,   S},
    {"new, the larger number",       NEW,                        NEW,                         500, SYNCHRONIZING,   A},
    {"new, equal numbers",           NEW,                        NEW,                        1000, SYNCHRONIZING,   S},
    {"new waits for a restarted",    NEW,                        reset(S),                    500, INITIAL_FACT,    N},
    {"new beside a STANDBY",         NEW,                        in(SYNCHRONIZING, S),       2000, SYNCHRONIZING,   A},
    {"restarted beside a new",       reset(S),                   NEW,                         500, SYNCHRONIZING,   S},
    {"no last role beside a new",    reset(N),                   NEW,                         500, SYNCHRONIZING,   A},
    {"both restarted",               reset(A),                   reset(S),                   2000, SYNCHRONIZING,   A},
    {"both were ACTIVE",             reset(A),                   reset(A),                   2000, SYNCHRONIZING,   S},
    {"no last role, partner ACTIVE", reset(N),                   reset(A),                    500, SYNCHRONIZING,   S},
    {"no last role, partner STANDBY",reset(N),                   reset(S),                   2000, SYNCHRONIZING,   A},
    {"restarted beside an ACTIVE",   reset(A),                   in(STAND_ALONE, A),          500, SYNCHRONIZING,   S},
    {"alone beside a new",           in(STAND_ALONE, A),         NEW,                        2000, SYNCHRONIZING,   A},
    {"alone beside a restarted",     in(STAND_ALONE, A),         reset(A),                   2000, SYNCHRONIZING,   A},
    {"incomplete",                   in(UPDATING_SECONDARY_FAIL, S), reset(A),                500, SYNCHRONIZING,   S},
    {"cables back",                  in(SYNC_CABLE_FAIL, S),     in(SYNC_CABLE_FAIL, A),      500, SYNCHRONIZING,   S},
    {"cables at last, one role",     in(SYNC_CABLE_FAIL, N),     in(SYNC_CABLE_FAIL, A),      500, SYNCHRONIZING,   S},
    {"cables at last, no role",      in(SYNC_CABLE_FAIL, N),     in(SYNC_CABLE_FAIL, N),      500, SYNCHRONIZING,   A},
    {"slower than the last ACTIVE",  reset(S),                   {SYNC_CABLE_FAIL, N, A},     500, SYNCHRONIZING,   S},
    {"slower than the last STANDBY", reset(A),                   {SYNC_CABLE_FAIL, N, S},    2000, SYNCHRONIZING,   A},
    {"no role to keep",              in(SYNC_CABLE_FAIL, N),     reset(A),                    500, SYNC_CABLE_FAIL, N},
    {"both ran alone",               in(STAND_ALONE, A),         in(STAND_ALONE, A),          500, ROLE_CONFLICT,   A},
    {"a conflict stays",             in(ROLE_CONFLICT, A),       NEW,                         500, ROLE_CONFLICT,   A},
};
// clang-format on

TEST_F(PairStart, RolesAreSolvedFromWhereBothComeFrom) {
    partner.alive = true;
    powerOn();
    for (const Meeting& meeting : MEETINGS) {
        SCOPED_TRACE(meeting.what);
        // All rows run on the same two modules, so state, roles and numbers are set anew for each
        // one.
        setState(meeting.own.state);
        own.status.ucRole = meeting.own.role;
        own.identity.ucLastRole = meeting.own.lastRole;
        // The partner must be the one known from before; another number here would end in a
        // conflict instead of a role.
        own.identity.ulLastRemoteSN = partner.identity.ulRedSN = meeting.partnersNumber;
        // The role comes first here, while an Origin lists the state first.
        partner.become(meeting.partners.role, meeting.partners.state);
        partner.identity.ucLastRole = meeting.partners.lastRole;
        // The role is solved while the identity is taken in, so the result can be checked without
        // waiting for a pass.
        partner.tell(DIAG_IDENTITY);
        EXPECT_EQ(localState(), meeting.state);
        EXPECT_EQ(own.status.ucRole, meeting.role);
    }
}

// Both remember being ACTIVE, so their pasts decide, if exactly one went on alone beside one that
// was in the pair. With two alone, or a partner whose past is unknown, the number decides again:
// 2000 against 1000 makes the own module STANDBY.
TEST_F(PairStart, OfTwoThatWereActiveInTurnTheOneThatWentOnAloneIsItAgain) {
    partner.alive = true;
    powerOn();
    for (const auto& [past, partners, role] :
         {std::tuple{PAST_ALONE, PAST_IN_PAIR, A}, std::tuple{PAST_IN_PAIR, PAST_ALONE, S},
          std::tuple{PAST_ALONE, PAST_ALONE, S}, std::tuple{PAST_ALONE, PAST_UNKNOWN, S}}) {
        setState(INITIAL_RESET);
        own.status.ucRole = NO_ROLE;
        own.identity.ucLastRole = partner.identity.ucLastRole = ACTIVE_RED;
        own.identity.ucPast = past;
        partner.identity.ucPast = partners;
        // In the first row the partner's 2000 would make this module STANDBY, in the second its
        // 500 would make it ACTIVE, and the past must overrule both.
        partner.identity.ulRedSN = past == PAST_IN_PAIR ? 500 : 2000; // which speaks against it
        own.identity.ulLastRemoteSN = partner.identity.ulRedSN;
        partner.become(NO_ROLE, INITIAL_RESET);
        partner.tell(DIAG_IDENTITY);
        EXPECT_EQ(own.status.ucRole, role) << past << partners;
    }
}

// Which of the two has a configuration outweighs last roles and serial numbers. A module with half
// a first copy counts as having none, and one whose blocks were deleted or are being replaced
// still counts as having one.
TEST_F(PairStart, AModuleThatNeverHadAConfigurationIsNoActiveForOneThatHasOne) {
    // What the own module holds when the two meet.
    enum Has { NOTHING, BLOCKS, FIRST, DELETED, DOWNLOAD }; ///< the FIRST blocks have just come
    const struct {
        const char* what;
        Origin own;
        Has has;
        // Whether the last transfer from the partner was completed.
        bool whole;
        Origin partners;
        Content content;
        RedundancyRole role;
    } cases[] = {
        {"a whole STANDBY, a spare", reset(S), BLOCKS, true, NEW, CONTENT_NONE, A},
        {"half an update, a spare", reset(S), BLOCKS, false, NEW, CONTENT_NONE, S},
        {"half a first copy, the plant", reset(S), FIRST, false, reset(S), CONTENT_WHOLE, S},
        {"a first copy, a spare", reset(S), FIRST, true, NEW, CONTENT_NONE, A},
        {"a spare", NEW, NOTHING, false, reset(S), CONTENT_WHOLE, S},
        {"a spare that acts already", in(STAND_ALONE, A), NOTHING, false, reset(S), CONTENT_WHOLE,
         S},
        {"its blocks were stopped", in(STAND_ALONE, A), BLOCKS, true, reset(S), CONTENT_WHOLE, A},
        {"its blocks were deleted", in(STAND_ALONE, A), DELETED, true, reset(S), CONTENT_WHOLE, A},
        {"deleted, and restarted", reset(A), DELETED, true, reset(S), CONTENT_WHOLE, A},
        {"its blocks are replaced", in(STAND_ALONE, A), DOWNLOAD, true, reset(S), CONTENT_WHOLE, A},
        {"it still acts", reset(A), BLOCKS, true, in(STAND_ALONE, A), CONTENT_NONE, NO_ROLE},
        {"it has made room", reset(A), BLOCKS, true, in(SYNCHRONIZING, S), CONTENT_NONE, A},
        {"both acted", in(STAND_ALONE, A), BLOCKS, true, in(STAND_ALONE, A), CONTENT_NONE, A},
        {"both have one", reset(S), BLOCKS, true, reset(A), CONTENT_WHOLE, S},
    };
    partner.alive = true;
    powerOn();
    // One real block stands for the configuration. Its type in the table is switched between used
    // and free to make blocks come and go.
    const std::uint8_t pid = blocks::FBInstantiate(blocks::kPidBlock.ddItem).value();
    const std::uint8_t pidType = blocks::sBlockInfoStatic[pid].type, none = blocks::FREE_SLOT;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        own.identity.ulIcRes2 = CONTENT_NONE;
        own.identity.ucLastRole = NO_ROLE;
        // The state before the meeting: free for a module that has had no blocks, in use for the
        // others, including those whose blocks are deleted or replaced afterwards.
        blocks::sBlockInfoStatic[pid].type =
            one.has == NOTHING || one.has == FIRST ? none : pidType;
        // The module needs these passes to notice what it holds. The change to the slot below
        // comes without a pass, so FIRST blocks are new to it and DELETED ones were seen before
        // they went.
        RTOS_Sleep(2 * PASS);
        setState(one.own.state);
        own.status.ucRole = one.own.role;
        own.identity.ucLastRole = one.own.lastRole;
        own.identity.ulLastRemoteSN = partner.identity.ulRedSN;
        blocks::sBlockInfoStatic[pid].type = one.has == BLOCKS || one.has == FIRST ? pidType : none;
        // Ending the download in the other cases also closes one that an earlier case has left
        // open.
        one.has == DOWNLOAD ? IOSIniDownload(IO_BLOCKS) : IOSEndDownload(IO_BLOCKS);
        own.analysis.ucApp = RED_FB_CONFIG;
        one.whole ? noteAllEqual() : noteBrokenTransfer();
        partner.become(one.partners.role, one.partners.state);
        partner.identity.ucLastRole = one.partners.lastRole;
        partner.identity.ulIcRes2 = one.content;
        // Set again for each case, so that its clearing can be seen. It is expected to clear just
        // when the module becomes ACTIVE.
        ucStk_HSE_FF_UnSync = true;
        partner.tell(DIAG_IDENTITY);
        EXPECT_EQ(own.status.ucRole, one.role);
        EXPECT_EQ(ucStk_HSE_FF_UnSync, one.role != A) << "an ACTIVE lets hosts in";
        // Half a transfer over blocks that were there before is no partial plant; only the first
        // copy, broken off, is.
        EXPECT_EQ(holdsOnlyPartOfPlant(), one.has == FIRST && !one.whole);
    }
}

TEST_F(PairStart, ANewModuleThatActsLeavesTheBusToThePlants) {
    shareRack();
    partner.alive = true;
    powerOn();
    setState(STAND_ALONE);
    SetRedundRole(ACTIVE_RED);
    // The module must really hold the bus first, or the end of the test would not show that it has
    // given it up.
    waitFor([this] { return rack->controller(1).hasBus; }, 2 * PASS);
    partner.become(NO_ROLE, INITIAL_RESET);
    // The partner has the whole configuration, so the new module must step back although it is
    // running and the partner has just restarted.
    partner.identity.ulIcRes2 = CONTENT_WHOLE;
    partner.tell(DIAG_IDENTITY);
    EXPECT_TRUE(isStandby());
    partnersBoard->write(backplane::FAIL_LINE, 1);
    // The partner's board gets the bus as soon as it asks, so the new module has let go of it.
    EXPECT_TRUE(rack->controller(2).hasBus);
}

TEST_F(PairStart, AReplacementWithAPastIsAConflictThatHoldsTheStart) {
    // The module remembers a partner with number 77, but the one it meets has 2000.
    own.identity.ulLastRemoteSN = 77;
    powerOn(false);
    partner.alive = true;
    partner.become(ACTIVE_RED, STAND_ALONE);
    partner.tell(DIAG_IDENTITY);
    // Told twice, to show that a conflict which persists is recorded once.
    partner.tell(DIAG_IDENTITY);
    RTOS_Sleep(20000);
    EXPECT_EQ(localState(), ROLE_CONFLICT);
    EXPECT_EQ(recorded("R: => RoleConflict"), 1);
    EXPECT_EQ(own.identity.ulLastRemoteSN, 77u)
        << "the next start must not take it for the known one";
    // With a partner that is alive and in conflict, the start is held back far beyond the usual
    // window.
    EXPECT_FALSE(started);
    // Once the partner is silent the module may start alone. When the partner comes back, the
    // conflict returns but leaves the module ACTIVE.
    partner.alive = false;
    waitFor([] { return started && localState() == STAND_ALONE; });
    partner.alive = true;
    partner.become(NO_ROLE, INITIAL_RESET);
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(localState(), ROLE_CONFLICT);
    EXPECT_TRUE(isActive());
}

TEST_F(PairStart, ANewModuleThatSolvesItsRoleBeforeItIsHeardIsNoConflict) {
    own.identity.ulLastRemoteSN = 77;
    powerOn(false);
    waitFor(STAND_ALONE);
    partner.alive = true;
    partner.become(STANDBY_RED, SYNCHRONIZING);
    // The own module remembers 77 and meets 2000, which alone would be a conflict. But the partner
    // already names this module as its counterpart and has taken the STANDBY role, so the pair is
    // accepted.
    partner.identity.ulLastRemoteSN = OWN_SERIAL_NUMBER;
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    EXPECT_TRUE(isActive());
}

TEST_F(PairStart, AModuleThatItsPartnerRefusesIsInConflictToo) {
    powerOn(false);
    partner.alive = true;
    partner.become(NO_ROLE, INITIAL_RESET);
    // The own module remembers no partner and would accept this one. The partner remembers 77 and
    // not 1000, and that is enough for a conflict.
    partner.identity.ulLastRemoteSN = 77;
    partner.tell(DIAG_IDENTITY);
    EXPECT_EQ(localState(), ROLE_CONFLICT);
    EXPECT_EQ(own.status.ucRole, NO_ROLE);
    // The refusing partner's number must not be remembered, so the field stays 0.
    EXPECT_EQ(own.identity.ulLastRemoteSN, 0u);
}

TEST_F(PairStart, EqualSerialNumbersAreTold) {
    partner.identity.ulRedSN = OWN_SERIAL_NUMBER;
    solveAs(ACTIVE_RED);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    // A role is still solved, but the pair is marked as unable to synchronise, and no other
    // condition may be set.
    EXPECT_EQ(RedGetLocalBadConditions(), BAD_UNABLE_SYNC);
}

// The rule for versions is not symmetrical: a module with 119 pairs with a partner that has 100,
// but one with 100 refuses 119, as it does 99 and 0xFF. A type of 0 is accepted, 44 is not, and a
// layout that differs by 1 is enough to refuse.
TEST_F(PairStart, AnIncompatiblePartnerIsNeverPaired) {
    const struct {
        std::uint32_t type;
        std::uint8_t ownVersion, version;
        std::uint32_t layoutDifference;
        bool pairs;
    } cases[] = {
        {44, 100, 100, 0, false}, {43, 100, 0xFF, 0, false}, {43, 100, 99, 0, false},
        {43, 100, 119, 0, false}, {43, 100, 100, 1, false},  {43, 119, 100, 0, true},
        {0, 100, 100, 0, true},
    };
    powerOn();
    partner.become(ACTIVE_RED, STAND_ALONE);
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        // An earlier case may have paired, so each begins from the unsolved state.
        setState(INITIAL_FACT);
        own.identity.ucRdsmVersion = one.ownVersion;
        partner.identity.ulDevType = one.type;
        partner.identity.ucRdsmVersion = one.version;
        // Taken relative to the own layout value, so the case does not depend on what that value
        // is.
        partner.identity.ulIcRes1 = own.identity.ulIcRes1 + one.layoutDifference;
        partner.tell(DIAG_IDENTITY);
        EXPECT_EQ(localState(), one.pairs ? SYNCHRONIZING : INITIAL_FACT);
        EXPECT_EQ(RedGetLocalBadConditions() & BAD_UNABLE_SYNC, one.pairs ? 0 : BAD_UNABLE_SYNC);
    }
}

// Two that cannot pair must not both act, nor both wait. A partner that acts already comes first,
// then the last role; with equal last roles the larger number wins, so 1000 acts beside 500. A
// module without memory leaves it to one that was restarted.
TEST_F(PairStart, OneOfTwoIncompatibleModulesActsAllTheSame) {
    const struct {
        const char* what;
        Origin own, partners;
        std::uint32_t partnersNumber;
        bool acts;
    } cases[] = {
        {"the last ACTIVE", reset(A), reset(S), 2000, true},
        {"the last STANDBY", reset(S), reset(A), 500, false},
        {"the same last role", reset(A), reset(A), 500, true},
        {"it has lost its memory", NEW, reset(S), 500, false},
        {"the partner has", reset(S), NEW, 2000, true},
        {"the partner acts", reset(A), in(STAND_ALONE, A), 500, false},
    };
    partner.alive = true;
    powerOn();
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        setState(one.own.state);
        own.status.ucRole = NO_ROLE;
        own.identity.ucLastRole = one.own.lastRole;
        partner.become(one.partners.role, one.partners.state);
        partner.identity.ucLastRole = one.partners.lastRole;
        partner.identity.ulRedSN = one.partnersNumber;
        // A difference of 1 makes the partner incompatible in all cases.
        partner.identity.ulIcRes1 = own.identity.ulIcRes1 + 1;
        partner.tell(DIAG_IDENTITY);
        // The module that does not act keeps the state it had, with no role.
        EXPECT_EQ(localState(), one.acts ? STAND_ALONE : one.own.state);
        EXPECT_EQ(own.status.ucRole, one.acts ? A : NO_ROLE);
        // The condition is shown by both, whether they act or wait.
        EXPECT_TRUE(RedGetLocalBadConditions() & BAD_UNABLE_SYNC);
    }
}

TEST_F(PairStart, TheActiveSetsThePartnersClockAndShowsThePair) {
    solveAs(ACTIVE_RED);
    ASSERT_EQ(partner.heardOf(FrameClass::Clock, 181).size(), 1u);
    EXPECT_EQ(redundancy().role(), ACTIVE_RED);
    // With the role solved but Ethernet not yet in use, the longer silence limit applies.
    EXPECT_EQ(uiSyncTimeout, 7000);
    EXPECT_EQ(redundancy().pairStatus().secondary.serialNumber, 2000);
    EXPECT_EQ(RedGetSecondaryIpAddress(1), partner.identity.aucIpAddr[1]);
    EXPECT_EQ(RedGetPrimaryIpAddress(0), (IpAddress{127, 0, 0, 1}));
}

TEST_F(PairStart, AnAnalysisIsNotAnsweredBeforeTheRoleIsSolved) {
    powerOn();
    partner.become(STANDBY_RED, SYNCHRONIZING);
    // The partner's identity has not been told, so the module has no role yet. An answer now would
    // report a role that is not settled.
    partner.tell(DIAG_ANALYSIS);
    RTOS_Sleep(1000);
    EXPECT_TRUE(partner.heardOf(FrameClass::Diag, DIAG_ANALYSIS).empty());
}

TEST_F(PairStart, AStandbyStartsWhenItKnowsThatThePartnerIsActive) {
    powerOn();
    partner.tell(DIAG_IDENTITY);
    // Being STANDBY is not enough to start: the partner has no role yet, so nobody is known to
    // act.
    RTOS_Sleep(1000);
    EXPECT_TRUE(isStandby());
    EXPECT_FALSE(started);
    partner.become(ACTIVE_RED, SYNCHRONIZING);
    // The analysis carries the partner's role as well, so the start must not depend on another
    // identity.
    partner.tell(DIAG_ANALYSIS); // and no identity any more
    waitFor([] { return started; }, 60);
    // A STANDBY may run block 17 but not block 2, so the answer depends on the block and not just
    // on the role.
    EXPECT_FALSE(redundancy().RedCanExecuteBlock(2));
    EXPECT_TRUE(redundancy().RedCanExecuteBlock(17));
}

// Samples the LED through one period and counts the flashes and the ticks it is lit. With a failed
// cable an ACTIVE shows 2 flashes of 160 ticks and a STANDBY 4, which gives 320 and 640.
TEST_F(PairStart, TheLedCountsOutStateAndRole) {
    const struct {
        RedState state;
        RedundancyRole role;
        std::uint32_t period;
        int flashes;
        std::uint32_t lit;
    } programmes[] = {
        {STAND_ALONE, A, 1000, 0, 0},       {SYNCHRONIZING, S, 1750, 1, 1000},
        {SYNC_ACTIVE, A, 3000, 1, 80},      {SYNC_STANDBY, S, 1000, 1, 1000},
        {ROLE_CONFLICT, A, 3800, 10, 1000}, {SYNC_CABLE_FAIL, A, 2760, 2, 320},
        {SYNC_CABLE_FAIL, S, 3520, 4, 640}, {UPDATING_SECONDARY_FAIL, S, 3140, 3, 480},
    };
    for (const auto& programme : programmes) {
        SCOPED_TRACE(&programme - programmes);
        setState(programme.state);
        own.status.ucRole = programme.role;
        // Chooses the programme from state and role, so it comes after both are set.
        RedSetLedBehaviour();
        // Moves the samples 5 ticks off the start, so they fall between the steps of 10 and not on
        // an edge of the light.
        RTOS_Sleep(5);
        int flashes = 0;
        std::uint32_t lit = 0;
        for (std::uint32_t time = 0, before = 0; time < programme.period; time += 10) {
            const bool on = HrdwGetLed(Led::Standby);
            // Counts a change from dark to lit. The exchange runs at each sample, so the value
            // before stays right. It starts as dark, which is why a light that is on all the time
            // counts as one flash.
            flashes += !std::exchange(before, on) && on;
            lit += on ? 10 : 0;
            RTOS_Sleep(10);
        }
        EXPECT_EQ(flashes, programme.flashes);
        EXPECT_EQ(lit, programme.lit);
    }
}

} // namespace
} // namespace redund
