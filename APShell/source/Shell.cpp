// The start of the shell, its duties of every second and its console command.

#include <APShell/Shell.h>

#include "Cycle.h"
#include "Log.h"
#include "NodeTime.h"
#include "dictionary/BlockObjects.h"
#include "dictionary/Bridge.h"
#include "dictionary/Requests.h"
#include "dictionary/ScheduleDomains.h"
#include "links/AlertObjects.h"
#include "links/LinkLists.h"
#include "links/ReceivedReports.h"
#include <APShell/Alerts.h>
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Schedule.h>
#include <HseNma/NmaAgent.h>
#include <Platform/Console.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Rtos.h>
#include <blocks/FBAccess.h>
#include <blocks/Shell.h>
#include <bsp/KeptMemory.h>

#include <string_view>

using namespace blocks;

NV_COLDZ std::int32_t iApShellLogLevel;

namespace {

// --- console -------------------------------------------------------------------------------------

struct LevelChoice {
    std::string_view argument;
    LogLevel level;
    const char* reply;
};
constexpr LevelChoice LEVELS[] = {
    {"0", LOG_OFF, "ApShell log disabled!"},
    {"1", LOG_DEBUG, "ApShell debug log level enabled!"},
    {"2", LOG_WARNING, "ApShell warning log level enabled!"},
    {"3", LOG_EXCEPTION, "ApShell exception log level enabled!"},
};

bool setLogLevel(int connection, char* const* arguments) {
    const char* argument = arguments[1];
    DbgAddReply(connection, "CMD=%s, P1=%s", arguments[0], argument);
    const char* reply = "Invalid ApShell log level!";
    for (const LevelChoice& choice : LEVELS) {
        if (choice.argument != argument)
            continue;
        iApShellLogLevel = choice.level;
        reply = choice.reply;
    }
    DbgAddReply(connection, "%s", reply);
    return true;
}

constexpr ConsoleCommand COMMANDS[] = {{"apsloglvl", "0..3", "", setLogLevel}};

bool ApsCustCallback(int connection, char* const* arguments) {
    return runConsoleCommand(COMMANDS, connection, arguments);
}

void ApsHelpCallback(int connection, char* const*) {
    DbgAddReply(connection, "apsloglvl - ApShell log level sintaxe: apsloglvl level - level = 0-3");
    DbgAddReply(connection,
                "    \"Running Red Trd\" in the log every second is normal; apsloglvl 0 ends it.");
}

void (*macrocycleListener)() = [] {};

} // namespace

void connectToBlocks() {
    shellSide = {
        .ReadAppTime = ReadAppTime,
        .Read25nsTimerClock = Read25nsTimerClock,
        .GetElapsed25nsTimerClock = GetElapsed25nsTimerClock,
        .SmGetTargetFbMacrocycle = SmGetTargetFbMacrocycle,
        .shortestPeriodOf = shortestPeriodOf,
        .isBlockAccessed = isBlockAccessed,
        .FbsPreProcessingTask = FbsPreProcessingTask,
        .FbsPostProcessingTask = FbsPostProcessingTask,
        .FbsCheckInputLinked = FbsCheckInputLinked,
        .isInputFed = isInputFed,
        .liftLinks = liftLinks,
        .putLinksDown = putLinksDown,
    };
}

void connectToStack() {
    hse::shellSide = {
        .OdLocalReq = shell::OdLocalReq,
        .HseFbapInformationReportInd = shell::HseFbapInformationReportInd,
        .HseH1GetSubscriptionTimeout = shell::HseH1GetSubscriptionTimeout,
        .findTag = shell::findTag,
        .FbsTimeSync = FbsTimeSync,
        .initializeSchedules = shell::initializeSchedules,
        .initializeBridge = shell::initializeBridge,
    };
    setMacrocycleListener([] { hse::H1HseChangeMacrocycleInd(0); });
}

void APShellInit(StartKind start) {
    RegisterDebugCallBack(ApsCustCallback, ApsHelpCallback);
    resumeApplicationTime();
    setTimeSyncListener(FbsTimeSync);
    FbLinkTrendInit();
    FbAlertInit();
    SmInitializeFbScheduler(start);
    shell::InitFBSchedStart();
}

void apsCycle_1s_Routine() {
    SetRedTrdExeBlock();
    shell::FbsAlertTimeout();
    shell::superviseLinks();
}

void Cyclic1sTask(std::uintptr_t) {
    for (;;) {
        RTOS_Sleep(1000);
        apsCycle_1s_Routine();
        FFBlocksCycle_1s_Routine();
    }
}

void setMacrocycleListener(void (*listener)()) {
    macrocycleListener = listener;
}

void ApShellChangeMacrocycleTask(std::uintptr_t eventGroup) {
    for (;;) {
        waitForWakeUp(eventGroup);
        macrocycleListener();
    }
}
