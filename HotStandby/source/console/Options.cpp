// The console's command `dred` asks for a numbered option, which the next pass of "Redundancy"
// runs; what it prints goes to the log stream. A pair needs none of them, and some disturb it.

#include "console/Options.h"

#include "commands/Commands.h"
#include "console/LineTest.h"
#include "console/Prints.h"
#include "ladder/Images.h"
#include "mirror/Diagnostics.h"
#include "mirror/Mirror.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Trace.h"
#include <APShell/Links.h>
#include <APShell/Mirrored.h>
#include <HseSmk/Partner.h>
#include <Platform/Console.h>
#include <Platform/Log.h>

#include <cctype>
#include <cstdlib>
#include <utility>

namespace redund {
namespace {

// With `dred 105`, RedDebug_2 finds 105 and leaves it in ucDebugRequest; at the partner,
// runPartnersOption takes the 100 off and runs option 5.
constexpr std::uint8_t FOR_THE_PARTNER = 100; ///< added to the option's number

// Holds a single request: a second `dred` before the next pass replaces the first.
std::uint8_t pendingOption; ///< 0 none
// The second argument of `dred`, which only option 24 looks at.
std::uint8_t ucGlobalDebugOption;
// Lets a handler that serves several numbers, such as fakeBadCondition, find out which one was
// asked for.
std::uint8_t runningOption;

// --- switches ------------------------------------------------------------------------------------

void toggleSwitch(DebugSwitch debugSwitch) {
    // The switch is flipped first and read back afterwards, so the lines below tell its new state.
    toggle(debugSwitch);
    const bool on = isOn(debugSwitch);
    if (debugSwitch == DBG_NVOL)
        UdpLogMsg(" %s DBG_NVOL ", on ? "Enabled" : "Disabled");
    if (debugSwitch == DBG_EN_WR || debugSwitch == DBG_EN_RD)
        UdpLogMsg("DBG_EN_%s %s!", debugSwitch == DBG_EN_WR ? "WR" : "RD",
                  on ? "enabled" : "disabled");
    // The switch has been flipped all the same; the line only tells that no log of this module
    // depends on it.
    if (!gatesLines(debugSwitch))
        UdpLogMsg(" This module has no such log ");
}

void treatGlobalDebugOption() {
    constexpr std::uint8_t FIRST_SCANNER = 80, LAST_SCANNER = 83, DEFAULTS = 99;
    // Without a second number, option 24 prints its help. The numbers 80 to 83 flip the entries 0
    // to 3 of aucScStatus, so 82 flips entry 2, and 99 restores the defaults. A number outside all
    // the ranges does nothing and logs nothing.
    const std::uint8_t option = ucGlobalDebugOption;
    if (option == 0)
        UdpLogMsg(" Global Debug Option ... [> 0] Enable/Disable log, [99] restore default");
    else if (option <= DBG_CRC_IOS || (option >= DBG_NVOL2 && option <= DBG_NVOL8))
        toggleSwitch(DebugSwitch{option});
    else if (option >= FIRST_SCANNER && option <= LAST_SCANNER)
        aucScStatus[option - FIRST_SCANNER] ^= 1;
    else if (option == DEFAULTS)
        defaultDebugOption();
}

void toggleFlag(bool& flag, const char* name) {
    flag = !flag;
    UdpLogMsg(" %s = %s ", name, flag ? "RED_TRUE" : "RED_FALSE");
}

// Nothing else reads these.
bool ucCheckUpdTimeout, ucAppUpdTest, ucFakeFailStatus, uc1131PerfTest;
// These two are flipped by the options 36 and 37, which also log the new value.
bool ucEnableFBExeStats, ucEnableFBChangeStats;

// Makes a handler for one flag and uses the flag's own name as the logged text. The lambda
// captures nothing, which lets it turn into the plain function pointer that Option holds; so the
// flag must not be a local variable.
#define TOGGLE(flag) [] { toggleFlag(flag, #flag); }

void toggleBlockMirror() {
    ucDisableFBP = !ucDisableFBP;
    // The flag is a negative one: after the flip, true is logged as "Disable".
    UdpLogMsg(" %s FBP ", ucDisableFBP ? "Disable" : "Enable");
}

/// Each odd option sets, and the next one clears.
void fakeBadCondition() {
    constexpr std::uint8_t FIRST = 41;
    constexpr std::uint16_t ALL =
        BAD_ETH1 | BAD_HSE_LINK | BAD_ETH2 | BAD_SERIAL_SYNC | BAD_UNABLE_SYNC;
    constexpr std::uint16_t BITS[] = {BAD_ETH1,        BAD_HSE_LINK,    BAD_ETH2,
                                      BAD_SERIAL_SYNC, BAD_UNABLE_SYNC, ALL};
    // Two neighbouring options share an entry: 43 gives (43 - 41) / 2 = 1 and sets BAD_HSE_LINK,
    // while 44 also gives 1 and clears it. 51 and 52 reach the last entry, ALL. The table must
    // keep six entries as long as the option's range is 41 to 52.
    setBadCondition(BITS[(runningOption - FIRST) / 2], runningOption % 2 != 0);
}

// --- tests ---------------------------------------------------------------------------------------

void rebuildShell() {
    ucUpdateFbInfo = 2;
    shell::followNewBlocks();
}

void fakeScheduleChange() {
    // Works only while the switch DBG_STK is on; otherwise it logs a refusal and leaves the
    // schedule alone. The value logged before and after lets the reader see whether the fake
    // change has shown up in it.
    if (!isOn(DBG_STK))
        return UdpLogMsg(" Test Option Not Available ");
    logSeparator();
    UdpLogMsg(" Previous L H1Stk_Crc =%8u", RedGetFFStackInfo());
    RedMakeAFakeChangeInTrafficSchedule();
    UdpLogMsg(" Current L H1Stk_Crc =%8u", RedGetFFStackInfo());
}

void resetSegmentStatistics() {
    logSeparator();
    UdpLogMsg(" Reseting stats of DataSeg ");
    RedResetDataSegStats();
}

/// The link layer keeps none of these statistics.
void resetLinkStatistics() {
    // The logged number counts from the first option of the group, so option 84 is shown as 3.
    constexpr int FIRST = 81;
    UdpLogMsg(" Reseting RedDll statistics ,,, Option: %d ", runningOption - FIRST);
}

// --- the table -----------------------------------------------------------------------------------

struct Option {
    // Most rows give a single number. Since `last` takes its default from `number`, such a row
    // covers just itself, and only a row for a range has to name it.
    std::uint8_t number;
    const char* help;           ///< null: not listed
    // A row without a function still does its part: its help is listed, and its `says` text is
    // logged when the option is chosen.
    void (*run)() = nullptr;    ///< null: this module has nothing to do for it
    const char* says = nullptr; ///< before it runs
    std::uint8_t last = number; ///< of a range
};

// Declared ahead because the table refers to the function, and the function walks through the
// table.
void listOptions();

// clang-format off
constexpr Option OPTIONS[] = {
    {0, "Reserved "},
    {1, "UpdateLog_RedProtocol ", UpdateLog_RedProtocol},
    {2, "UpdateLog_RedServices ", UpdateLog_RedServices},
    {3, "UpdateLog_RedTransaction ", UpdateLog_RedTransaction},
    {4, "UpdateLog_RedModbus ", UpdateLog_RedModbus},
    {5, "UpdateLog_RDSM ", UpdateLog_RDSM},
    {6, "UpdateLog_ConfigAnalysis ", UpdateLog_ConfigAnalysis},
    {7, "UpdateLog_CRC_STK_HSE_FF ", [] { UpdateLog_CRC(RED_STK_HSE_FF); }},
    {8, "UpdateLog_CRC_1131 ", UpdateLog_CRC_1131},
    {9, "UpdateLog_RedQueues ", UpdateLog_RedQueues},
    {10, "UpdateLog_FBSch ", UpdateLog_FBSch},
    {11, "UpdateLog_SBlock ", UpdateLog_SBlock},
    {12, "UpdateLog_BadCond ", UpdateLog_BadCond},
    {13, "1131 Services ", logLadderServices},
    {14, "1131 CMD Services ", [] { logHeading(" RED 1131 CMD SERVICES "); }},
    {15, "PrintLadderCycleStatistics "},
    {16, "ResetLadderCycleStatistics ", nullptr, " Resetando Estatisticas para o ciclo da ladder: "},
    {17, "Modbus FW stats ", [] { logHeading(" RED FW SERVICES "); }},
    {18, "N. of devices in Live lists (Local and Remote) ", logLiveLists},
    {20, "FB_Sch and APShell restore cnts ", logRestores},
    {21, "Enable / disable FBP ", toggleBlockMirror},
    {22, "LogRedFFB sFfbNumIO values ", LogRedFFB},
    {23, "UpdateLog_RedTidCyclic ", UpdateLog_RedTidCyclic},
    {24, "Enable / disable others ... ", treatGlobalDebugOption},
    {25, "Enable / disable ucCheckUpdTimeout ", TOGGLE(ucCheckUpdTimeout)},
    {26, "Enable / disable ucAppUpdTest ", TOGGLE(ucAppUpdTest)},
    {27, "Enable / disable uc1131RedTest ", TOGGLE(uc1131RedTest)},
    {28, "Enable / disable ucFakeUpdFail ", TOGGLE(ucFakeUpdFail)},
    {29, "Set FakeFailStatus ", TOGGLE(ucFakeFailStatus)},
    {30, "Enable / disable uc1131PerfTest ", TOGGLE(uc1131PerfTest)},
    {36, "ucEnableFBExeStats ", TOGGLE(ucEnableFBExeStats)},
    {37, "ucEnableFBChangeStats ", TOGGLE(ucEnableFBChangeStats)},
    {.number = 41, .help = "Set/Clear BadCond tests ", .run = fakeBadCondition, .last = 52},
    {60, "Call of GenerateRandomNumber(2000, 7000)", [] { UdpLogMsg(" New random = %u ", GenerateRandomNumber(2000, 7000)); }},
    {61, "TestStackRedundancy_1 ", TestStackRedundancy_1},
    {62, "Call of RedundantDeviceIsSynchronizingInd ", RedundantDeviceIsSynchronizingInd, " RedundantDeviceIsSynchronizingInd "},
    {63, "Call of RedundDeviceIsSynchronizedInd   ", RedundDeviceIsSynchronizedInd, " RedundDeviceIsSynchronizedInd "},
    {64, "SetOnApply ", applyModbus, " SetOnApply by Redundancy debug "},
    {66, "TESTE - BuildFbOd FB_UPDATE_ALL ", nullptr, " TESTE - BuildFbOd FB_UPDATE_ALL"},
    {67, "TESTE - FBShellConfiguration(RED_FALSE) ", rebuildShell, " TESTE - FBShellConfiguration(RED_FALSE) "},
    {68, "TESTE - FbLinkTrendInit ", FbLinkTrendInit, " TESTE - FbLinkTrendInit "},
    {69, "TESTE - UpdateDeviceProfileReq ", nullptr, " TESTE - UpdateDeviceProfileReq "},
    {70, "Reset essential statistics ", resetEssentialStatistics},
    {71, "RedMakeAFakeChangeInTrafficSchedule ", fakeScheduleChange},
    {72, "TestHSEStackRedundancy_1 ", TestHSEStackRedundancy_1},
    {73, "Test1131Redundancy_1 ", Test1131Redundancy_1},
    {74, "Test1131Redundancy_2 ", Test1131Redundancy_2},
    {75, "compress_test ", Test1131Redundancy_3},
    {76, "RedCheckPartnerPresence ", [] { UdpLogMsg(" PartnerPresence: %d ", RedCheckPartnerPresence()); }},
    {77, "Reset stats of DataSeg ", resetSegmentStatistics},
    {79, "RedPrintRedDllMirrorStatistics "},
    {80, "RedPrintRedDllOtherStatistics "},
    {81, "Reset RedDll Statistics Updating Remote ", resetLinkStatistics},
    {82, "Reset RedDll Statistics 1131 Mirror ", resetLinkStatistics},
    {83, "Reset RedDll Statistics FFBlocks Mirror ", resetLinkStatistics},
    {84, "Reset RedDll Statistics Idle frame ", resetLinkStatistics},
    {85, "Reset RedDll Statistics DI msgs ", resetLinkStatistics},
    {86, "Reset RedDll Statistics All ", resetLinkStatistics},
    {87, "PrintMediaChangeStats ", [] { logSeparator(), RedPrintMediaChangeStats(); }},
    {88, "RedResetMediaChangeStats ", RedResetMediaChangeStats},
    {89, nullptr, logScanners},
    {90, "Print essential statistics ", logEssentialStatistics},
    {91, "PrintFBCycleStatistics "},
    {92, "ResetFBCycleStatistics ", nullptr, " ResetFBCycleStatistics "},
    {93, nullptr, [] { UdpLogMsg(" MAX_1131_DATA_IMAGE_SIZE :%zu ", MAX_1131_DATA_IMAGE_SIZE); }},
    {94, nullptr, [] { logHeading(" DI and CA services counters "); }},
    {95, nullptr, logDatabaseLocks},
    {96, nullptr, logLadderLocks},
    {97, nullptr, [] { raiseStatusEvents(SEND_STATUS | STATUS_ARRIVED); }},
    {99, nullptr, listOptions, " ========= REDUND DEBUG SERVICES HELP =================== "},
};
// clang-format on

void listOptions() {
    // A range is printed without a look at its help text, so a row with `last` must have one.
    // Single rows without help stay out of the list but can still be run.
    for (const Option& option : OPTIONS)
        if (option.last != option.number)
            UdpLogMsg(" %d-%d - %s", option.number, option.last, option.help);
        else if (option.help)
            UdpLogMsg(" %-2d - %s", option.number, option.help);
}

void runOption(std::uint8_t number) {
    // Stored before the search, because the handlers read it while they run.
    runningOption = number;
    // The loop does not stop at the first match, so rows that overlapped would all run, in the
    // order of the table. A number without a row, such as 19, passes silently.
    for (const Option& option : OPTIONS) {
        if (number < option.number || number > option.last)
            continue;
        // Printed through "%s", so a percent sign in the text would not be taken for a format.
        if (option.says)
            UdpLogMsg("%s", option.says);
        if (option.run)
            option.run();
    }
}

// --- the console ---------------------------------------------------------------------------------

bool dred(int, char* const* arguments) {
    // The cast is needed because isdigit is undefined for negative values, which a plain char can
    // hold. Only the first character is tested, and an empty text is refused.
    if (!std::isdigit(static_cast<unsigned char>(arguments[1][0])))
        return false;
    // Nothing runs here: the number is left for RedDebug_2, so the output does not appear as a
    // reply on this console. The cast keeps 8 bits, so 256 becomes 0, which asks for nothing.
    askForOption(static_cast<std::uint8_t>(std::strtoul(arguments[1], nullptr, 10)),
                 static_cast<std::uint8_t>(std::strtoul(arguments[2], nullptr, 10)));
    return true;
}

// The table is a template argument below, so it has to be a constant with static storage.
constexpr ConsoleCommand COMMANDS[] = {
    {"dred", "OPTION [SWITCH]", "runs an option of the redundancy; 99 lists them in the log", dred},
    {"txsync", "COUNT", "sends random frames on the sync line", txsync},
    {"rxsync", "COUNT", "waits for frames on the sync line", rxsync},
};

} // namespace

void registerConsoleCommands() {
    registerCommandTable<COMMANDS>();
}

void askForOption(std::uint8_t option, std::uint8_t debugSwitch) {
    pendingOption = option;
    ucGlobalDebugOption = debugSwitch;
}

void RedDebug_2() {
    // The request is taken and cleared in one step before it runs. It therefore runs once, and an
    // option that is asked for meanwhile waits for the next pass.
    const std::uint8_t option = std::exchange(pendingOption, 0);
    if (option >= FOR_THE_PARTNER)
        own.analysis.ucDebugRequest = option;
    else if (option != 0)
        runOption(option);
}

void runPartnersOption(std::uint8_t debugRequest) {
    // Smaller values, 0 included, are no request. Only the option's number is passed in, so option
    // 24 works here with the switch number last given on this module.
    if (debugRequest >= FOR_THE_PARTNER)
        runOption(debugRequest - FOR_THE_PARTNER);
}

} // namespace redund
