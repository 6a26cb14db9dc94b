// The ladder in a redundant pair. The redundancy's answers are the cases' own.

#include "TestProgram.h"
#include <1131/LadderHW.h>
#include <1131/Mirrored.h>
#include <1131/Supervision.h>
#include <Platform/Hardware.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/ScanOwner.h>

#include <OwnRack.h>
#include <vector>

using namespace ladder;

namespace {

// Stands in for the partner. The cases set the role and the flags directly, and the engine sees
// the change at its next query. The object is global and the fixture does not reset it, so a case
// sets the role it needs before it relies on it.
struct Pair : redund::Redundancy {
    redund::RedundancyRole is = redund::NO_ROLE; ///< with the bus, or synchronised
    bool busy = false, mirrors = false;
    std::vector<std::uint32_t> transfers; ///< the times of the calls

    redund::RedundancyRole role() const override { return is; }
    // Derived from the role, so that the two answers cannot contradict each other.
    redund::Readiness RedDeviceRoleIsPrimaryAndHasTheBus() const override {
        return is == redund::ACTIVE_RED    ? redund::Readiness::ActiveWithBus
               : is == redund::STANDBY_RED ? redund::Readiness::SynchronisedStandby
                                           : redund::Readiness::None;
    }
    bool hasMirroredSchedule() const override { return true; }
    bool RedundDeviceIsStandAlone() const override { return false; }
    std::int32_t Red1131DifRef() const override { return 77; }
    bool RedIs1131CyclicTransferAllowed() const override { return mirrors; }
    // The time is noted even when the partner is busy, so refused attempts are counted too. The
    // answer false means that the transfer was not accepted.
    bool RedMake1131CyclicTransfer() override {
        transfers.push_back(HrdwGet1msTickCounter());
        return !busy;
    }
} pair;

auto& B = nvol1131.B;

/// A running engine on a mirrored program.
class RoleTest : public testing::Test {
protected:
    // The redundancy is connected before the engine is created, so the engine finds the pair from
    // its first query on. The program sets B[1] in each scan, which is how the cases see whether
    // it was executed, and adds up time in LD[0].
    RoleTest() {
        redund::connect(pair);
        IMBInit();
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
        std::vector<be16> program = wordCode("LDFF 0; STM 1; _ACMTr 1,2,3,0,0; _END");
        CLadder::Pre_Process_opcode(program, CLadder::activeProgram());
        pLadder->programReplaced();
        nvol1131.LS[0] = 1000000;
        nvol1131.sVar1131.ulRun = FLAG_ON;
        // The flags say that the first scan is over and that the active buffer is also the last
        // one used. The engine therefore goes on with the program instead of starting it anew.
        nvol1131.sVar1131.ulFirstScan = FLAG_OFF;
        nvol1131.sVar1131.ulLastBuffer = nvol1131.sVar1131.ulActiveBuffer;
    }
};

TEST_F(RoleTest, AStandbyTakesOverWithTheActivesTime) {
    pair.is = redund::STANDBY_RED;
    RTOS_Sleep(100);
    EXPECT_EQ(B[1], BOOL_OFF);
    EXPECT_EQ(pLadder->CheckRun(), ladder::RunState::NotActive);

    // One scan a second makes the steps countable: the first scan after the take-over gives 77,
    // the difference that Pair reports, and the next adds 1000 to make 1077.
    nvol1131.sVar1131.ulBackgroundTime = 1000;
    RTOS_Sleep(100);
    pair.is = redund::ACTIVE_RED;
    redundancy().RedSetHasJustTakenOver(true);
    RTOS_Sleep(1000); // one scan
    EXPECT_EQ(nvol1131.LD[0], 77);
    RTOS_Sleep(1000);
    EXPECT_EQ(nvol1131.LD[0], 1077);
    EXPECT_EQ(B[1], BOOL_ON);
}

/// The rack has none. What the module read when it was ACTIVE before is not of now.
TEST_F(RoleTest, AModuleCountsAsMissingWhenTheNewActiveHasLookedForIt) {
    const auto program = wordCode("LDFF 0; STM 1; _STATUS 1,2,3,3,3,3,3,3,3,3,"
                                  "1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1; _END");
    CLadder::Pre_Process_opcode(program, CLadder::activeProgram());
    pLadder->programReplaced();
    nvol1131.ucModuleIdDWL[0] = 13;
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(500);
    ASSERT_EQ(B[3], BOOL_ON);

    pair.is = redund::STANDBY_RED;
    nvol1131.sVar1131.ulBackgroundTime = 1000;
    RTOS_Sleep(100);
    // B[3] is still on from the time as ACTIVE. It is cleared by hand, so that the first scan can
    // be seen to leave it off and the second to set it.
    B[3] = BOOL_OFF;
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(1000); // one scan
    EXPECT_EQ(B[2], BOOL_ON);
    EXPECT_EQ(B[3], BOOL_OFF);
    RTOS_Sleep(1000);
    EXPECT_EQ(B[3], BOOL_ON);
}

/// The HC block may scan before the program. The outputs are those that the partner has put out.
TEST_F(RoleTest, AStandbyIsReadyToPutOutWhatTheActiveDoes) {
    pair.is = redund::STANDBY_RED;
    SPoint& outputs = nvol1131.sPoint[1];
    outputs.configured = FLAG_ON;
    nvol1131.ucSaveMode[1] = 0x03;
    SVar1131up& modes = nvol1131.sVar1131up;
    // Freezing or safe values for the outputs take precedence over mirroring, freezing the inputs
    // leaves the outputs mirrored, and a stopped program stops both scans.
    const struct {
        std::uint32_t run, freezeIn, freezeOut, save;
        ScanType in, out;
    } cases[] = {
        {FLAG_ON, 0, 0, 0, InScan, OutScanMirror},
        {FLAG_ON, FLAG_ON, 0, 0, LadFreeze, OutScanMirror},
        {FLAG_ON, 0, FLAG_ON, 0, InScan, LadFreeze},
        {FLAG_ON, 0, 0, FLAG_ON, InScan, LadSafeMode},
        {FLAG_OFF, 0, 0, 0, LadStop, LadStop},
    };
    for (const auto& c : cases) {
        nvol1131.sVar1131.ulRun = c.run;
        modes.ulFreezeIn = c.freezeIn;
        modes.ulFreezeOut = c.freezeOut;
        modes.ulSaveMode = c.save;
        // The pattern is set anew for each case. It must survive each mode, safe values included,
        // since a standby may not alter what the partner has put out.
        outputs.bits = 0x70;
        configurationReplaced();
        RTOS_Sleep(100);
        EXPECT_EQ(getLadInScanType(), c.in);
        EXPECT_EQ(getLadOutScanType(), c.out);
        EXPECT_EQ(outputs.bits, 0x70);
    }
}

/// The partner puts them out, and a take-over goes on with them.
TEST_F(RoleTest, AStandbyKeepsOutputsThatAHostSetsWhileTheProgramIsStopped) {
    pair.is = redund::STANDBY_RED;
    SPoint& outputs = nvol1131.sPoint[1];
    outputs.configured = FLAG_ON;
    RTOS_Sleep(100);
    nvol1131.sVar1131.ulRun = FLAG_OFF;
    configurationReplaced();
    RTOS_Sleep(100);
    // The value is stored after the stop, so it cannot come from the program. The ASSERT shows
    // that point 10 lies in this entry, without which the checks below would prove nothing.
    storeHostsValue({DATA_POINT, 10}, std::to_array<std::uint8_t>({1}));
    ASSERT_NE(outputs.bits, 0);
    RTOS_Sleep(100);
    EXPECT_NE(outputs.bits, 0);
    pair.is = redund::ACTIVE_RED;
    redundancy().RedSetHasJustTakenOver(true);
    RTOS_Sleep(1000);
    EXPECT_NE(outputs.bits, 0);
}

TEST_F(RoleTest, ABackgroundTimeSetByMistakeIsTakenBackWithinASecond) {
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(100);
    // A week is 604,800,000 ms, which still fits a signed 32-bit number. Ten seconds are then
    // spent waiting on it before the time is corrected.
    nvol1131.sVar1131.ulBackgroundTime = 7 * 24 * 3600 * 1000;
    RTOS_Sleep(10000);
    const std::uint32_t stopped = nvol1131.LD[0];
    nvol1131.sVar1131.ulBackgroundTime = 40;
    RTOS_Sleep(1100);
    // The first scan after the correction adds the ten seconds of waiting, so a rise of more than
    // 10000 proves that a scan has come.
    EXPECT_GT(nvol1131.LD[0], stopped + 10000) << "scans go on";
}

TEST_F(RoleTest, AfterATakeOverTheFlexibleBlockExecutesFirst) {
    RTOS_Sleep(100);
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(100);
    EXPECT_EQ(B[1], BOOL_ON) << "there is no such block";

    // Static, because the lambda has no capture and is still installed when the test is over. The
    // type ends as 0, so no block is reported from then on.
    static std::uint8_t typeInLastSlot = 29;
    blocksSide.blockType = [](std::uint8_t slot) {
        return slot == 99 ? typeInLastSlot : std::uint8_t{0};
    };
    // Each round goes back to NO_ROLE and clears B[1] before it becomes ACTIVE again; otherwise
    // there would be no new take-over, and the old bit would hide a missing scan.
    pair.is = redund::NO_ROLE;
    RTOS_Sleep(100);
    B[1] = BOOL_OFF;
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(1000);
    EXPECT_EQ(B[1], BOOL_OFF);
    FfbCallLadderExecution();
    RTOS_Sleep(100);
    EXPECT_EQ(B[1], BOOL_ON);

    pair.is = redund::NO_ROLE;
    RTOS_Sleep(100);
    B[1] = BOOL_OFF;
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(5000);
    EXPECT_EQ(B[1], BOOL_ON) << "the block is never executed";

    pair.is = redund::NO_ROLE;
    RTOS_Sleep(100);
    B[1] = BOOL_OFF;
    pair.is = redund::ACTIVE_RED;
    RTOS_Sleep(100);
    typeInLastSlot = 0;
    RTOS_Sleep(100);
    EXPECT_EQ(B[1], BOOL_ON) << "the block was deleted before it has executed";
}

/// Where both modules restart, nobody has switched them off. The HC block is executed during the
/// first scan, and drives the module scan from then on.
TEST_F(RoleTest, OutputsOfBeforeARestartDoNotComeOnAgain) {
    OwnRack rack;
    rack->plug(0, 1, backplane::ModuleType::DO16);
    // The bus is initialised again now that this rack is in place. The byte written next leaves an
    // output on from before the restart, and the cold start of the areas follows it.
    IMBInit();
    IMBTryAcquireBus();
    IMBPutByte(0x01, 0, 1, 0);
    IOSInitPointerMioAreas(StartKind::Cold);
    SPoint* const points = nvol1131.sPoint.data();
    points[2].configured = points[4].configured = points[4].input = FLAG_ON;
    IOSSetModule(0, 1, IO_16DO, IO_LADDER, &points[2]);
    IOSSetModule(0, 2, IO_8DI, IO_LADDER, &points[4]); // is missing
    // The program yields, which gives the HC block room to execute within the first scan.
    std::vector<be16> program{OPCODE_YIELD, OPCODE_END};
    CLadder::Pre_Process_opcode(program, CLadder::activeProgram());
    pLadder->programReplaced();
    ucMIOClients = IO_BOTH;
    pair.is = redund::ACTIVE_RED;
    // Stops at the first millisecond in which the fail line is up, so the check below sees the
    // output at that moment and not after later scans have had time to clear it.
    for (int ms = 0; ms < 1000 && !rack->failLineUp(); ++ms) {
        RTOS_Sleep(1);
        IOSHcBlockExecutes();
    }
    EXPECT_TRUE(rack->failLineUp());
    EXPECT_EQ(rack->get(100, backplane::Unit::Bit), 0);
}

TEST_F(RoleTest, ABusyPartnerIsAskedTenTimesAndThenLeftAlone) {
    pair.is = redund::ACTIVE_RED;
    pair.mirrors = pair.busy = true;
    RTOS_Sleep(1000);
    ASSERT_GE(pair.transfers.size(), 20);
    // Ten attempts have nine gaps of 10 ms between them, hence 90. The eleventh opens the next
    // series, after a pause of at least 250 ms.
    EXPECT_EQ(pair.transfers[9] - pair.transfers[0], 90);
    EXPECT_GE(pair.transfers[10] - pair.transfers[9], 250);

    pair.busy = false;
    // Lets a series of attempts that is still under way end before the count begins. A willing
    // partner is then asked two to four times in a second.
    RTOS_Sleep(1000);
    pair.transfers.clear();
    RTOS_Sleep(1000);
    EXPECT_GE(pair.transfers.size(), 2);
    EXPECT_LE(pair.transfers.size(), 4);
}

} // namespace
