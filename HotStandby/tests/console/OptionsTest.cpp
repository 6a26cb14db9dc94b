// The console's options, as they show in the log stream.

#include "LadderPairTest.h"

#include "console/Options.h"
#include "state/Trace.h"
#include <HotStandby/HotStandby.h>
#include <Platform/Log.h>
#include <Platform/Socket.h>
#include <bsp/Settings.h>

namespace redund {
namespace {

// Runs an option and returns exactly what it logged, by receiving the log stream on a socket of
// its own.
class OptionsTest : public LadderPairTest {
protected:
    OptionsTest() {
        // Port 0 lets the system choose a free one; it must be in the settings before the log
        // starts.
        _log.create(0, Socket::Datagram);
        _log.setBlocking(false);
        settings::set("log-port", std::to_string(_log.local().port));
        UdpLogStart();
        runAs(ACTIVE_RED);
        // Enabled only after the start-up, whose lines would otherwise mix with those of the first
        // option.
        UdpLogEnable(true);
    }

    std::string logged() {
        std::string text;
        char line[1500];
        SocketAddress sender;
        // Reads until the non-blocking socket has nothing left, so each call returns only what
        // came since the last.
        for (int size; (size = _log.recvfrom(line, sizeof line, sender)) > 0;)
            text.append(line, static_cast<std::size_t>(size));
        return text;
    }

    /// What the option logs.
    std::string dred(int option, int debugSwitch = 0) {
        askForOption(static_cast<std::uint8_t>(option), static_cast<std::uint8_t>(debugSwitch));
        // The option is only asked for here and runs in a later pass, hence the wait.
        RTOS_Sleep(PASS + 1);
        return logged();
    }

private:
    Socket _log;
};

// Runs options 0 to 99 in one go, so none may disturb those after it, and the pair must still be
// synchronised at the end. The lines are searched for within the output, as an option can print
// more.
TEST_F(OptionsTest, EveryOptionRunsOnceAndPrintsItsLines) {
    std::vector<std::string> printed;
    for (int option = 0; option < 100; ++option)
        printed.push_back(dred(option));
    const std::pair<int, const char*> lines[] = {
        {1, " LengthMismatch =       0 \n"},
        {5, " SN1000  IP1: "},
        {5, " RoleL     :   1   RedStateL    :  20 \n"},
        {8, "\n     25     |      "},
        {12, " ucBestCond          | 255       | 000      \n"},
        {21, " Disable FBP \n"},
        {28, " ucFakeUpdFail = RED_TRUE \n"},
        {71, " Test Option Not Available \n"},
        {73, " uiLength1131_Num_Io       =28 \n"},
        {73, " sVar1131.uiLongRangeD                =600 \n"},
        {83, " Reseting RedDll statistics ,,, Option: 2 \n"},
        {90, " Alones          =       0 \n"},
        {90, " ChangeToEth1   =       0 \n ChangeToEth2   =       0 \n Current Media Path = Eth1"},
        {99, " 9  - UpdateLog_RedQueues \n 10 - UpdateLog_FBSch \n"},
        {99, " 41-52 - Set/Clear BadCond tests \n"},
    };
    for (const auto& [option, line] : lines)
        EXPECT_NE(printed[option].find(line), std::string::npos) << line << printed[option];
    for (const int silent : {0, 19, 35, 78, 98})
        EXPECT_EQ(printed[silent], "");
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

TEST_F(OptionsTest, SwitchesAndBadConditions) {
    // The switch is on by default, so this toggle turns it off.
    dred(24, 6);
    EXPECT_FALSE(isOn(DBG_RDSM_EVS));
    EXPECT_EQ(dred(24, 68), " Enabled DBG_NVOL \n");
    EXPECT_EQ(dred(24, 70), "DBG_EN_WR enabled!\n This module has no such log \n");
    // 93 is one above the last switch. After these three calls DBG_RDSM_EVS has its default again,
    // while DBG_NVOL, which defaultDebugOption leaves alone, is still on.
    dred(24, 93);
    dred(24, 255);
    dred(24, 99);
    EXPECT_TRUE(isOn(DBG_RDSM_EVS) && isOn(DBG_NVOL));

    dred(51);
    EXPECT_EQ(RedGetLocalBadConditions(), 0x07C0);
    // Option 51 has set all test bits; 44 flips one of them, 0x0080, and 52 clears the rest.
    dred(44);
    EXPECT_EQ(RedGetLocalBadConditions(), 0x0740);
    dred(52);
    EXPECT_EQ(RedGetLocalBadConditions(), 0);
}

TEST_F(OptionsTest, AnOptionForThePartnerTravelsOnce) {
    EXPECT_EQ(dred(193), "");
    // The request goes out with the first analysis only; the next one carries 0, or the partner
    // would run the option again.
    for (const int request : {193, 0}) {
        partner.tell(DIAG_ANALYSIS);
        RTOS_Sleep(2 * PASS);
        ConfigurationAnalysis analysis{};
        Identity identity{};
        StatusObject status;
        unpackDiag(partner.heardOf(FrameClass::Diag, DIAG_ANALYSIS).back().frame,
                   {identity, analysis, status});
        EXPECT_EQ(analysis.ucDebugRequest, request);
    }
    partner.analysis.ucDebugRequest = 193;
    partner.tell(DIAG_ANALYSIS);
    partner.tell(DIAG_STATUS);
    // The exact comparison also shows that the option ran once, though a second message followed.
    EXPECT_EQ(logged(), " MAX_1131_DATA_IMAGE_SIZE :512000 \n");
}

TEST_F(OptionsTest, AResetOfTheStatisticsTellsItsTime) {
    statistics.states.ucCntSwitchOver = 3;
    // As in struct tm, the month counts from 0 and the year from 1900, so 4 prints as May and 126
    // as 1900 + 126. The weekday is not given here.
    SetRtcTmTimeGmt({.seconds = 9, .minutes = 8, .hours = 7, .day = 6, .month = 4, .year = 126});
    EXPECT_EQ(RedResetStats(), "Redund stats reseted at Wed May  6 07:08:09 2026");
    EXPECT_EQ(RedGetNoSwitchOvers(), 0);
}

} // namespace
} // namespace redund
