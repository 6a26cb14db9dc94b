// One list, read from top to bottom: platformStart, applicationStart (ApplicationThreads.cpp),
// FatherTask with CriticalInit and NonCriticalInit. The order is what the subsystems rely on:
// redundancy knows the role before anything acts, and the stack that lets hosts in comes last.

#include "StartUp.h"

#include "ApplicationThreads.h"
#include "LoginNotice.h"
#include "MemoryNotice.h"
#include "ProductCommands.h"
#include <1131/ConfigurationService.h>
#include <1131/LadderHW.h>
#include <1131/Supervision.h>
#include <APShell/Shell.h>
#include <CommLib/Stack.h>
#include <HotStandby/HotStandby.h>
#include <Modbus/Modbus.h>
#include <Platform/Console.h>
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/NvRam.h>
#include <Platform/Provisioning.h>
#include <Platform/Rtos.h>
#include <Platform/Service.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <Snmp/Snmp.h>
#include <WebMonitor/WebMonitor.h>
#include <blocks/FBAccess.h>
#include <bsp/FailedStarts.h>
#include <bsp/Guard.h>
#include <bsp/KeptMemory.h>
#include <bsp/MemoryAside.h>
#include <labeling/Identity.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/ScanOwner.h>

#include <cstdio>

namespace {

/// Why what the battery-backed memory holds cannot be used, or null.
const char* objectionToKeptMemory() {
    if (bsp::memoryPutAside())
        return bsp::isWithoutKeptMemory() ? "the module failed again and again with what was kept"
                                          : "what was kept is of another program";
    if (HrdwVerifyNVRamSignature() != NvRamState::Valid || !checkHeapX() || !IOSCheckKept())
        return "the kept memory was damaged";
    return blocks::checkBlocks() ? nullptr : "the kept function blocks are of another program";
}

/// Why the start is cold, or null. What may be of use is left in a file, unless a factory start was
/// asked for.
const char* reasonForColdStart(bool pushButtonHeld) {
    const NvRamState state = HrdwVerifyNVRamSignature();
    if (pushButtonHeld || state == NvRamState::FactoryStart)
        return "factory start";
    if (state == NvRamState::Unfinished)
        return "the one before was cut short";
    const char* objection = objectionToKeptMemory();
    if (!objection)
        return redund::holdsOnlyPartOfPlant() ? "only a part of the partner's plant had arrived"
                                              : nullptr;
    if (const bsp::KeptMemoryResult aside = bsp::putKeptMemoryAside(); !aside.ok)
        bsp::endForMistake("%s", aside.error);
    return bsp::memoryPutAside() ? objection : "nothing was kept";
}

void prepareKeptMemory(bool pushButtonHeld) {
    const char* reason = reasonForColdStart(pushButtonHeld);
    if (reason)
        HrdwEraseNVRam();
    useKeptLocalTime(); // the traceback and the ladder need it long before the stack runs
    TracebackPowerOn();
    showKeptMemory(reason);
    bsp::signKeptMemory(firmwareBuild());
}

void prepareSetUp() {
    if (eepromState() == EepromState::Repaired)
        std::printf("%-20s one copy was damaged and is repaired from the other\n", "Set-up record");
    if (eepromState() == EepromState::FactoryDefaults)
        std::printf("%-20s no valid copy; the module starts on factory defaults\n",
                    "Set-up record");
    provideSerialNumber();
    showLogin();
}

StartKind kindOfStart() {
    return HrdwVerifyNVRamSignature() == NvRamState::Valid ? StartKind::Warm : StartKind::Cold;
}

/// What leaves by a link that is down is lost until it is noticed. That has to be before a
/// subscriber gives its publisher up, usually after three executions. A pair looks once a second,
/// or every flicker after a change of roles would keep it from the next one for longer.
void linkStateTask(std::uintptr_t) {
    constexpr std::uint32_t PERIOD_MS = 100, PAIR_PERIOD_MS = 1000;
    for (std::uint32_t ms = 0;; ms = (ms + PERIOD_MS) % PAIR_PERIOD_MS) {
        if (ms == 0)
            HrdwPollEthernetLinks();
        else
            HrdwPollEthernetPorts();
        RTOS_Sleep(PERIOD_MS);
    }
}

} // namespace

void platformStart(bool pushButtonHeld) {
    SetStandbyStatus(false);
    prepareKeptMemory(pushButtonHeld);
    prepareSetUp();
    UdpLogStart();
    UdpLogEnable(true);
    IMBInit();
    std::printf("%-20s %s\n", "Rack", IMBRackPlace().c_str());
    startConsole();
    HrdwStartWatchDog(IMBAwaitRack);
    HrdwStartTimers();
    web::WebMonInitData(kindOfStart());
    web::startWebServer();
    RTOS_CreateThread(linkStateTask, 0, "linkstate", 5000, 10, 8);
    startSNMP();
}

namespace {

void ResumeRedundancyThreads() {
    using enum AppThread;
    resumeThreads({RedundancyStatus, Redundancy, RedundancySerial, RedundancyEthernet1,
                   RedundancyEthernet2, RedundancyTransmit});
}

void CriticalInit() {
    redund::connectHotStandby(syncPath(), ResumeRedundancyThreads);
    connectToStack();
    RecoveryHsePersistency();
}

/// That takes minutes or longer, in which the module is reset for a fatal error as one that runs.
void awaitMirror() {
    bsp::setStarting(false);
    redundancy().RedWaitSynchronismComplete();
    bsp::setStarting(true);
}

void NonCriticalInit() {
    using enum AppThread;
    if (HrdwGetBatteryState() == RETENTION_BAD)
        UdpLogMsg("The battery-backed memory is not kept.");
    TaskManager_Initiate();

    const StartKind start = kindOfStart();
    const bool cold = start == StartKind::Cold;
    AssemblyDeviceID();
    cold ? redundancy().RedundancyFirstStartUp() : redundancy().RedundancyNotFirstStartUp();
    pFcpi = new CFcpi;
    IOSInitPointerMioAreas(start);
    connectToBlocks(); // a download that the ladder takes over may change the 1131 block's links
    pLadder = new CLadderHW;
    pLadder->InitLadder(start);
    if (!(cold ? blocks::FBFirstTime() : blocks::FBPowerUp()))
        UdpLogMsg("Not every function block could start.");
    IOSBlocksHaveStarted();
    APShellInit(start);
    resumeThreads({ObjectRequests, MacrocycleChange});
    CreateModbusServices(start);
    if (cold)
        HrdwWriteNVRamSignature();
    bsp::forgetMemoryPutAside();

    resumeThreads(
        {Fcpi, HostDiscovery, HostLinks, Cyclic1s, Blocks, SendReports, HostAnnunciation});
    if (redundancy().RedDeviceRoleIsSecondary())
        awaitMirror();
    InitHseStack();
    redundancy().RedSignalizeEndOfInitHseStack();
}

} // namespace

void FatherTask(std::uintptr_t) {
    SoftAssertion(InitializePersistencyResources());
    CriticalInit();
    NonCriticalInit();
    registerProductCommands();
    requireAllThreadsResumed();
    announceServices();
    announceModbus();
    UdpLogAnnounce();
    bsp::setStarting(false);
    UdpLogMsg("The module runs.");
    std::printf("The module runs. Ctrl-C stops it.\n");
}
