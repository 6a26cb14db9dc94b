/*
 * Answers what the blocks ask of the shell and the rack with the variables of testShell. Alerts
 * are kept in the order of their calls and downloads are counted; the other calls do nothing or
 * answer a fixed 0. Nothing here sets the variables back between tests.
 */
#include "TestShell.h"

#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Schedule.h>
#include <rackio/ModuleAreas.h>
#include <rackio/PowerSupply.h>

void FbsAlertNotifyReq(AlertMessage message, std::uint16_t relativeIndex, std::uint8_t) {
    testShell::alerts.push_back({message, relativeIndex});
}
void FbsAlertAck(std::uint16_t, std::uint8_t) {}
void FbsClrAllBlkAlerts(std::uint8_t) {}
std::uint64_t ReadAppTime() {
    return testShell::applicationTime;
}

// One flag answers for whatever slot and parameter is asked, so a test cannot have one input
// linked and another not.
std::uint8_t FbsCheckInputLinked(std::uint8_t, std::uint16_t) {
    return testShell::inputsLinked ? 255 : 0;
}

std::uint64_t Read25nsTimerClock() {
    return 0;
}
float GetElapsed25nsTimerClock(std::uint64_t) {
    return testShell::elapsed;
}

void FbsPreProcessingTask(std::uint8_t) {}
void FbsPostProcessingTask(std::uint8_t) {}
LinkObject asLinkObject[LINK_OBJECTS];

std::uint32_t SmGetTargetFbMacrocycle() {
    return 0;
}
std::uint8_t ucSchedOverFlow;
std::uint32_t ulMinMCycleCalculated;

std::uint8_t IsRackUnavaiablePS() {
    return testShell::supplyFailed;
}
void IOSIniDownload(std::uint8_t) {
    ++testShell::downloads;
}
