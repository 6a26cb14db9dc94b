// The diagnostics block with its console commands, and the transducer that shows the redundancy.

#include "TestConsole.h"
#include "TestShell.h"
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <bsp/Settings.h>
#include <bsp/Version.h>

#include <gtest/gtest.h>

using namespace blocks;
using namespace blocks::names;

namespace {

// Set by RegisterDebugCallBack at the end; console() needs it to be registered first.
DebugCallBack command;

// Slots that FBFirstTime fills; slot 0 is the resource block, and the first block a test adds gets
// slot 3.
constexpr std::uint8_t DIAG = 1, IDSH = 2;

// Stands for the redundant pair. A test sets status, and the next execution of IDSH picks it up.
struct Pair : redund::Redundancy {
    redund::PairStatus pairStatus() const override { return status; }
    redund::PairStatus status;
};

class DeviceBlocks : public testing::Test {
protected:
    // The pair is connected first, so that the start-up runs with it in place.
    DeviceBlocks() {
        redund::connect(pair);
        redundancy().RedundancyFirstStartUp();
        FBFirstTime();
    }

    // Yields a zeroed value after a failed read, so a comparison with 0 means little without the
    // expectation here.
    template <typename T>
    static T read(std::uint8_t slot, ParameterName name) {
        T value{};
        EXPECT_TRUE(readParameter(slot, blockAt(slot).type.indexOf(name), SUB_WHOLE, value));
        return value;
    }
    template <typename T>
    static int write(std::uint8_t slot, ParameterName name, const T& value,
                     std::uint8_t subindex = SUB_WHOLE) {
        return writeParameter(slot, blockAt(slot).type.indexOf(name), subindex, value);
    }
    static void execute(std::uint8_t slot, int times = 1) {
        while (times-- > 0)
            FbkApExecuteFunctionBlock(slot);
    }
    // The command takes writable strings, hence the copies by value. Without an argument it gets
    // an empty second string. The replies are cleared first, so the result belongs to this call
    // alone.
    static std::vector<std::string> console(std::string name, std::string argument = "") {
        char* const arguments[] = {name.data(), argument.data()};
        consoleReplies.clear();
        EXPECT_TRUE(command(0, arguments));
        return consoleReplies;
    }

    Pair pair;
};

// Writing the tag chooses the block and starts the measurement anew. 2, 5 and 3 give minimum 2,
// current 3 and maximum 5.
TEST_F(DeviceBlocks, DiagMeasuresTheBlockWithTheTag) {
    const std::uint8_t pid = FBInstantiate(kPidBlock.ddItem).value();
    ASSERT_EQ(write(pid, BLOCK, Text<32>::of("LIC"), 1), WRITE_DONE);
    const auto timesAfter = [&](const char* tag) {
        EXPECT_EQ(write(DIAG, EXE_TIME_TAG, Text<32>::of(tag)), WRITE_DONE);
        for (const float elapsed : {2.0f, 5.0f, 3.0f}) {
            testShell::elapsed = elapsed;
            execute(pid);
        }
        return std::vector<float>{read<befloat>(DIAG, MIN_EXE_TIME),
                                  read<befloat>(DIAG, CUR_EXE_TIME),
                                  read<befloat>(DIAG, MAX_EXE_TIME)};
    };
    EXPECT_EQ(timesAfter("LIC"), (std::vector<float>{2, 3, 5}));
    // No block has this tag, so the values stay as the write has reset them: the minimum at the
    // largest float, for any time to be below it.
    EXPECT_EQ(timesAfter("NONE"), (std::vector<float>{std::numeric_limits<float>::max(), 0, 0}));
    // Neither the tag nor the measured times count as static changes.
    EXPECT_EQ(read<be16>(DIAG, ST_REV), 0);
}

// Writing the service code is answered as read-only, but it opens that one parameter for the next
// write. A try at MAIN_BOARD_SN is refused and does not use the permission up; the successful
// write does.
TEST_F(DeviceBlocks, DiagsFactoryValuesTakeOneWriteAfterTheServiceCode) {
    settings::set("service-code", "4711");
    EXPECT_EQ(write(DIAG, DEV_SN, be32{99}), WRITE_READ_ONLY);
    EXPECT_EQ(write(DIAG, DEV_SN, be32{4711}), WRITE_READ_ONLY);
    EXPECT_EQ(write(DIAG, MAIN_BOARD_SN, be32{98}), WRITE_READ_ONLY);
    EXPECT_EQ(write(DIAG, DEV_SN, be32{99}), WRITE_DONE);
    EXPECT_EQ(write(DIAG, DEV_SN, be32{100}), WRITE_READ_ONLY);
    // Factory values outlast a return to defaults.
    FBDefault();
    EXPECT_EQ(read<be32>(DIAG, DEV_SN), 99u);
}

TEST_F(DeviceBlocks, DiagKeepsTheModeOfNewBlocksAndFollowsTheResourceWithoutRunning) {
    EXPECT_EQ(write(DIAG, INIT_PRM, std::uint8_t{3}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(DIAG, INIT_PRM, std::uint8_t{1}), WRITE_DONE);
    // Clearing the variable imitates the loss of memory at power-off; FBPowerUp must bring it back
    // from the stored parameter.
    EXPECT_EQ(std::exchange(ucInitPrm, 0), 1);
    FBPowerUp();
    EXPECT_EQ(ucInitPrm, 1);
    // This restart resets the stored parameter and the variable together.
    ASSERT_EQ(write(0, RESTART, std::uint8_t{3}), WRITE_DONE);
    EXPECT_EQ(read<std::uint8_t>(DIAG, INIT_PRM), 0);
    EXPECT_EQ(ucInitPrm, 0);

    // No execution follows these writes, so the actual mode must change within the write itself,
    // also when it is the resource that goes out of service.
    ASSERT_EQ(write(DIAG, MODE_BLK, bits8{AUTO}, 1), WRITE_DONE);
    EXPECT_EQ(read<ModeBlock>(DIAG, MODE_BLK).actual, AUTO);
    ASSERT_EQ(write(0, MODE_BLK, bits8{OOS}, 1), WRITE_DONE);
    EXPECT_EQ(read<ModeBlock>(DIAG, MODE_BLK).actual, OOS);
    EXPECT_EQ(read<bits16>(DIAG, BLOCK_ERR), ERR_OUT_OF_SERVICE);
}

// Status, conditions and watchdog are shown soon, but the identity of a partner only once it has
// lasted. Hosts are told of a change there, so a short disturbance must not reach them.
TEST_F(DeviceBlocks, IdshFollowsWhatLastsAndTellsTheHostsOnce) {
    sRsPrmUsed.featureSel = FEATURE_REPORTS;
    const redund::ControllerStatus partner{7, {192, 168, 164, 100}, 0x0140, 3};
    pair.status = {redund::RedSyncStatus::Synchronized, partner};
    execute(IDSH, 4);
    EXPECT_EQ(read<std::uint8_t>(IDSH, RED_SYNC_STATUS), 4);
    // The two bytes are shown swapped: 0x0140 becomes 0x4001.
    EXPECT_EQ(read<be16>(IDSH, RED_PRIMARY_BAD_CONDITIONS), 0x4001);
    EXPECT_EQ(read<std::uint8_t>(IDSH, RED_PRIMARY_WDG), 3);
    // One execution without the partner starts the wait anew, so four more are still too few for
    // the serial number.
    pair.status.primary = {};
    execute(IDSH);
    pair.status.primary = partner;
    execute(IDSH, 4);
    EXPECT_EQ(read<be16>(IDSH, RED_PRIMARY_SN), 0);

    execute(IDSH, 10);
    EXPECT_EQ(read<be16>(IDSH, RED_PRIMARY_SN), 7);
    EXPECT_EQ(read<Text<16>>(IDSH, RED_PRIMARY_IP).view(), "192.168.164.100 ");
    EXPECT_EQ(read<Text<16>>(IDSH, RED_SECONDARY_IP).view(), "0.0.0.0         ");
    EXPECT_EQ(read<UpdateEvent>(IDSH, UPDATE_EVT).staticRevision, 2);

    // Out of service the block keeps the last partner and reports nothing, although the pair is
    // now empty.
    ASSERT_EQ(write(IDSH, MODE_BLK, bits8{OOS}, 1), WRITE_DONE);
    pair.status = {};
    execute(IDSH, 10);
    EXPECT_EQ(read<be16>(IDSH, RED_PRIMARY_SN), 7);
    EXPECT_EQ(read<UpdateEvent>(IDSH, UPDATE_EVT).staticRevision, 2);
}

// The write is accepted and counted in ST_REV, yet the firmware's own name remains. Both sides are
// padded to 32 characters for the comparison.
TEST_F(DeviceBlocks, IdshNamesTheSoftwareWhateverIsWritten) {
    EXPECT_EQ(write(IDSH, SOFTWARE_NAME, Text<32>::of("other")), WRITE_DONE);
    EXPECT_EQ(read<Text<32>>(IDSH, SOFTWARE_NAME).view(), Text<32>::of(FIRMWARE_VERSION).view());
    EXPECT_EQ(read<be16>(IDSH, ST_REV), 1);
    EXPECT_EQ(write(IDSH, UPDATE_EVT, std::uint8_t{1}, 1), WRITE_READ_ONLY);
}

TEST_F(DeviceBlocks, TheConsoleShowsBlocksAndLinksAndAnnouncesDownloads) {
    using Lines = std::vector<std::string>;
    const auto list = console("blklist");
    // Four lines come before the three blocks, so entry 6 is the block in slot 2.
    ASSERT_EQ(list.size(), 4u + 3);
    EXPECT_EQ(list[6].substr(0, 58), "[  2] 17 [IDSH ] [   2090b] [8083] [   1]    64  32000  25");
    EXPECT_EQ(console("blkinfo").at(8).substr(0, 36), "[ 8] [8018] [DIAG ] 5 [   201ea]  23");

    const std::uint8_t pid = FBInstantiate(kPidBlock.ddItem).value();
    const auto index = [pid](ParameterName name) {
        return FbsGetIdxFromPosAndRelIdx(pid, kPidBlock.indexOf(name));
    };
    ASSERT_EQ(write(pid, IN, FloatStatus{GOOD, 2.5f}), WRITE_DONE);
    // The link runs against the usual direction of a block, from its own OUT back to its IN.
    ASSERT_EQ(AddInternalLink(index(IN), index(OUT)), LinkResult::Linked);
    // An index is 1200 + 180 * slot + relative index: slot 3 starts at 1740, so 1749 is parameter
    // 9 and 1755 is 15. Status 28 is 0x1C, the bad status of an output that has not run.
    EXPECT_EQ(console("intlink", "1"),
              (Lines{"---- BlockPos=3 ucNrIntLinks=1",
                     " LnkOut(1749) st=28 val=0.00 --> LnkIn(1755) st=128 val=2.50 "}));

    EXPECT_EQ(console("dip", "1"), Lines{"DownloadInProgress=1 Timer=0"});
    EXPECT_EQ(console("dip", "2"), Lines{"DownloadInProgress=0 Timer=0"});
    EXPECT_EQ(console("enintlink"), Lines{"Changed DGB_INTLINK : 1 "});
    EXPECT_EQ(console("FBlkloglvl", "2").at(1), "FBlocks Warning log level enabled!");
    // 22 is not taken as a level; the earlier 2 remains.
    EXPECT_EQ(console("FBlkloglvl", "22").at(2), "Current log level : 2 ");
}

} // namespace

// Takes the place of the console's registration and keeps the callback for the tests. It stands
// outside the unnamed namespace so that the blocks can link to it; the help callback is not
// needed.
void RegisterDebugCallBack(DebugCallBack callback, DebugHelpCallBack) {
    command = callback;
}
