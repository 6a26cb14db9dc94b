/*
 * Checks the resource block from two sides. One fixture runs the block by itself and has executed
 * it once before a test begins; the other makes a cold start and goes through slot 0 with the
 * general read and write functions. The rack is played by the functions below, whose static
 * variables the tests set or read. Many effects show up in globals such as sRsPrmUsed, some within
 * the write itself and others only after the next execution, so the order of writing, executing
 * and checking matters.
 */
#include "TestBlocks.h"
#include "TestShell.h"
#include <Platform/FloodProtection.h>
#include <Redund/Redundancy.h>
#include <blocks/ResourceBlock.h>
#include <blocks/names/Device.h>
#include <bsp/Reset.h>
#include <bsp/Settings.h>
#include <rackio/Downloads.h>
#include <rackio/PowerSupply.h>

#include <gtest/gtest.h>

// The rack, as far as the resource block knows it.
static bool supplyFailed = false;
static int downloads = 0; ///< of the blocks' I/O configuration
bool IsRackStatusPS_EnableInOut() {
    return !supplyFailed;
}
// One phase for all clients. Starting a download moves it to Declaring and ending one to Declared.
static ConfigPhase phase = ConfigPhase::Scanned;
ConfigPhase phaseOf(IOClient) {
    return phase;
}
void IOSIniDownload(IOClient) {
    ++downloads;
    phase = ConfigPhase::Declaring;
}
void IOSEndDownload(IOClient) {
    phase = ConfigPhase::Declared;
}

namespace {

using namespace names;

class Resource : public testing::Test {
protected:
    // The first execution takes the block out of its start state, so that tests begin in Auto with
    // the resource online.
    Resource() { block.execute(); }

    LoneBlock block{kResourceBlock, 0};
};

TEST_F(Resource, FollowsItsTargetAtOnceAndTakesTheOthersAlong) {
    EXPECT_EQ(block.mode().actual, AUTO);
    EXPECT_EQ(sRsPrmUsed.rsState, RS_ONLINE);
    // Subindex 1 of the mode is its target. The write itself changes the actual mode and the
    // resource state; the block error follows only with the next execution.
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{OOS}), WRITE_DONE);
    EXPECT_EQ(block.mode().actual, OOS);
    EXPECT_EQ(sRsPrmUsed.rsState, RS_STANDBY);
    block.execute();
    EXPECT_EQ(block.errors(), ERR_OUT_OF_SERVICE);
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{AUTO}), WRITE_DONE);
    EXPECT_EQ(sRsPrmUsed.rsState, RS_ONLINE);
    block.execute();
    EXPECT_EQ(block.mode().actual, AUTO);
    EXPECT_EQ(block.errors(), 0);
}

// Does not use the fixture, because that would already have executed the block.
TEST(ANewResource, IsOutOfServiceUntilItRuns) {
    redundancy().RedundancyFirstStartUp();
    ASSERT_TRUE(FBFirstTime());
    std::array<std::uint8_t, 22> view3;
    ASSERT_TRUE(readParameter(0, PARAMETER_ROOM + 2, SUB_WHOLE, view3));
    // Compares the whole view, so a parameter that joins, leaves or moves within it is noticed
    // too.
    EXPECT_EQ(view3, (decltype(view3){0, 0, 0x10, 0x01, 0x11, 0x01, 0, 0, 1, 0,    0,
                                      0, 0, 1,    0,    0,    0,    0, 0, 0, 0x81, 0}));
}

TEST_F(Resource, FloodProtectionIsOnUntilItIsDeselected) {
    EXPECT_EQ(ucDoSProtectionActive, 1);
    // The write replaces the whole selection, so naming only the reports deselects flood
    // protection. No execution is needed for it to take effect.
    EXPECT_EQ(block.write(FEATURE_SEL, bits16{FEATURE_REPORTS}), WRITE_DONE);
    EXPECT_EQ(ucDoSProtectionActive, 0);
}

TEST_F(Resource, FaultStateFollowsOrdersAndThePowerSupplies) {
    EXPECT_EQ(block.write(SET_FSTATE, std::uint8_t{2}), WRITE_BAD_INDEX) << "not selected";
    EXPECT_EQ(block.write(FEATURE_SEL, bits16{0xFFFF}), WRITE_DONE);
    // Bits the block does not support are dropped without refusing the write. The fault state is
    // among those that remain, so the orders below are accepted.
    EXPECT_EQ(sRsPrmUsed.featureSel, 0x838E);

    // The power supplies are looked at during an execution, so each change needs one before the
    // state is read.
    const auto stateAfter = [this](bool supplyFails) {
        supplyFailed = supplyFails;
        block.execute();
        return sRsPrmUsed.faultState;
    };
    EXPECT_EQ(stateAfter(true), FAULT_STATE_SET);
    EXPECT_EQ(block.errors(), ERR_FAULT_STATE_SET);
    // A fault state that came from the supplies goes away with its cause. One that was ordered
    // stays until CLR_FSTATE, whatever the supplies do.
    EXPECT_EQ(stateAfter(false), FAULT_STATE_CLEAR);

    EXPECT_EQ(block.write(SET_FSTATE, std::uint8_t{2}), WRITE_DONE);
    EXPECT_EQ(sRsPrmUsed.faultState, FAULT_STATE_SET);
    // The order is carried out but not kept: the parameter reads 1 again after 2 was written.
    EXPECT_EQ(block.at<std::uint8_t>(SET_FSTATE), 1);
    EXPECT_EQ(stateAfter(true), FAULT_STATE_SET);
    EXPECT_EQ(stateAfter(false), FAULT_STATE_SET) << "set by hand";
    EXPECT_EQ(block.write(CLR_FSTATE, std::uint8_t{2}), WRITE_DONE);
    EXPECT_EQ(stateAfter(false), FAULT_STATE_CLEAR);
}

TEST_F(Resource, RemovingTheWriteLockIsAnAlarm) {
    EXPECT_EQ(block.write(WRITE_LOCK, std::uint8_t{LOCKED}), WRITE_BAD_INDEX) << "not selected";
    EXPECT_EQ(block.write(FEATURE_SEL, bits16{FEATURE_SOFT_WRITE_LOCK | FEATURE_REPORTS}),
              WRITE_DONE);
    EXPECT_EQ(block.write(WRITE_PRI, std::uint8_t{3}), WRITE_DONE);
    EXPECT_EQ(block.write(ALARM_SUM, 4, bits16{0xFF00}), WRITE_DONE) << "enables the alarms";
    EXPECT_EQ(block.write(WRITE_LOCK, std::uint8_t{LOCKED}), WRITE_DONE);
    EXPECT_EQ(sRsPrmUsed.writeLock, LOCKED);

    EXPECT_EQ(block.write(WRITE_LOCK, std::uint8_t{UNLOCKED}), WRITE_DONE);
    EXPECT_EQ(sRsPrmUsed.writeLock, UNLOCKED);
    // References into the block's memory, so the checks after the acknowledgement see the new
    // values.
    const auto& alarm = block.at<DiscreteAlarm>(WRITE_ALM);
    const auto& summary = block.at<AlarmSummary>(ALARM_SUM);
    EXPECT_EQ(alarm.state, ACTIVE_NOT_REPORTED);
    EXPECT_EQ(alarm.unacknowledged, UNACKNOWLEDGED);
    EXPECT_EQ(summary.current, DISCRETE_ALARM);

    // Writing subindex 1 acknowledges the alarm.
    EXPECT_EQ(block.write(WRITE_ALM, 1, std::uint8_t{1}), WRITE_DONE);
    EXPECT_EQ(summary.unacknowledged, 0);
}

TEST_F(Resource, IdentityChangesOnlyWithTheServiceCode) {
    EXPECT_EQ(ulRManufId, 0x00A5E1u);
    const be32 code = 4711;
    EXPECT_EQ(block.write(MANUFAC_ID, be32{0}), WRITE_READ_ONLY);
    EXPECT_EQ(block.write(MANUFAC_ID, be32{1}), WRITE_READ_ONLY) << "no code, no change";
    settings::set("service-code", "4711");
    // The right code gets the same answer as a wrong one, but opens this parameter for the next
    // write.
    EXPECT_EQ(block.write(MANUFAC_ID, code), WRITE_READ_ONLY);
    // The failed attempt on another parameter does not use up the opening, as the write that
    // follows shows.
    EXPECT_EQ(block.write(DEV_TYPE, be16{7}), WRITE_READ_ONLY) << "opened the other one only";
    EXPECT_EQ(block.write(MANUFAC_ID, be32{0x123456}), WRITE_DONE);
    EXPECT_EQ(ulRManufId, 0x123456u);
    EXPECT_EQ(block.write(MANUFAC_ID, be32{1}), WRITE_READ_ONLY) << "for one write";
}

TEST_F(Resource, TunesTheSchedule) {
    struct Case {
        std::uint8_t level;
        int gap;
        int blocks;
    };
    EXPECT_EQ(block.write(RES_OPTS, bits16{0xFFFF}), WRITE_DONE);
    // Only one of the sixteen options is kept, and it switches the fast schedule on.
    EXPECT_EQ(block.at<bits16>(RES_OPTS), 1);
    EXPECT_EQ(ucFastSchedule, 1);
    // The level is a choice and not a value to use directly: level 2 stands for a gap of 15 and 10
    // blocks in sequence.
    for (const auto [level, gap, blocks] : {Case{1, 5, 5}, Case{2, 15, 10}, Case{3, 30, 15}}) {
        EXPECT_EQ(block.write(OPTIM_LEVEL, level), WRITE_DONE);
        EXPECT_EQ(ucOptimizLevel, gap);
        EXPECT_EQ(ucNumBlksSeq, blocks);
    }
    EXPECT_EQ(block.write(OPTIM_LEVEL, std::uint8_t{4}), WRITE_OUT_OF_RANGE);
}

TEST_F(Resource, ShowsTheLoadOfTheSchedule) {
    // The test sets these globals in place of the scheduler; an execution brings them into the
    // block's parameters.
    ucSchedOverFlow = OVERLOAD_PROCESSOR;
    ulMinMCycleCalculated = 250;
    block.execute();
    EXPECT_EQ(block.errors(), ERR_OTHER);
    EXPECT_EQ(block.at<bits16>(RES_STATUS), OVERLOAD_PROCESSOR);
    EXPECT_EQ(block.at<be32>(MIN_MCYCLE), 250u);
}

/// The resource block as the start makes it, in slot 0.
class ResourceInSlot0 : public testing::Test {
protected:
    ResourceInSlot0() {
        redundancy().RedundancyFirstStartUp();
        EXPECT_TRUE(FBFirstTime());
    }
    template <typename T>
    static int write(ParameterName name, const T& value) {
        return writeParameter(0, kResourceBlock.indexOf(name), SUB_WHOLE, value);
    }
    template <typename T>
    static T read(ParameterName name) {
        T value{};
        EXPECT_TRUE(readParameter(0, kResourceBlock.indexOf(name), SUB_WHOLE, value));
        return value;
    }
};

TEST_F(ResourceInSlot0, AnAnnouncedDownloadEndsByItself) {
    // The order is understood in either bit order and reads back as 2 both times. The second pass
    // also shows that a new download can start once the first has ended.
    for (const bits16 order : {bits16{2}, bits16{InvBitString(2)}}) {
        downloads = 0;
        EXPECT_EQ(write(RES_STATUS, order), WRITE_DONE);
        EXPECT_EQ(write(RES_STATUS, order), WRITE_DONE) << "again";
        // Repeating the order succeeds but does not start a second download.
        EXPECT_EQ(downloads, 1);
        EXPECT_EQ(read<bits16>(RES_STATUS), 2);
        int seconds = 0;
        // Nobody announces the end, so only the one-second routine can finish the download. It is
        // still running after 120 calls and ends with the 121st.
        for (; IOSIsDownloading(IO_BLOCKS); ++seconds)
            FFBlocksCycle_1s_Routine();
        EXPECT_EQ(seconds, 121);
        EXPECT_EQ(read<bits16>(RES_STATUS), 0);
    }
    EXPECT_EQ(write(RES_STATUS, bits16{4}), WRITE_READ_ONLY);
}

TEST_F(ResourceInSlot0, Restarts) {
    for (const std::uint8_t unknown : {0, 6})
        EXPECT_EQ(write(RESTART, unknown), WRITE_OUT_OF_RANGE);

    const auto tag = Text<32>::of("CONTROLLER 7");
    // Relative index 0 is the block header and subindex 1 its tag. The restart with defaults
    // resets LIM_NOTIFY to 0 but must leave the tag.
    EXPECT_EQ(writeParameter(0, 0, 1, tag), WRITE_DONE);
    EXPECT_EQ(write(LIM_NOTIFY, std::uint8_t{3}), WRITE_DONE);
    EXPECT_EQ(write(RESTART, std::uint8_t{3}), WRITE_DONE) << "with defaults";
    EXPECT_EQ(read<std::uint8_t>(LIM_NOTIFY), 0);
    EXPECT_EQ(blockAt(0).staticArea.header.tag.view(), tag.view());

    // A reset does not return, so the statement runs in a child process. There endOnReset turns
    // the reset into an exit whose code and message can be checked.
    EXPECT_EXIT(
        {
            bsp::endOnReset();
            write(RESTART, std::uint8_t{4});
        },
        testing::ExitedWithCode(bsp::RESET_EXIT_CODE), "The module resets");
}

TEST_F(Resource, AWarmStartKeepsItsSettingsAndAlarms) {
    block.write(SHED_RCAS, be32{32000});
    // Raises the write alarm, which has to survive the restart.
    block.write(WRITE_LOCK, std::uint8_t{UNLOCKED});
    // Spoils the global copy, so that the check for 32000 passes only if the start fills it again
    // from the block's own memory.
    sRsPrmUsed.shedRcas = 0;
    kResourceBlock.init(block.block(), FBInitKind::PowerUp);
    EXPECT_EQ(sRsPrmUsed.shedRcas, 32000u);
    EXPECT_EQ(sRsPrmUsed.rsState, RS_START);
    EXPECT_EQ(block.mode().target, AUTO);
    EXPECT_EQ(block.at<DiscreteAlarm>(WRITE_ALM).state, ACTIVE_NOT_REPORTED);
    EXPECT_EQ(block.at<AlarmSummary>(ALARM_SUM).current, DISCRETE_ALARM);
}

} // namespace
