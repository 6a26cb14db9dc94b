// The engine object: its start, its run modes, and what other subsystems ask it.

#include <1131/LadderHW.h>

#include "engine/BlockImage.h"
#include "engine/SaveValues.h"
#include "engine/ScanThread.h"
#include <Platform/Console.h>
#include <Platform/Log.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleBus.h>
#include <rackio/ModuleScan.h>
#include <rackio/RemoteIo.h>
#include <rackio/ScanOwner.h>

#include <algorithm>
#include <bitset>
#include <cstring>

using namespace ladder;

CLadderHW* pLadder = nullptr;

namespace {

std::uint32_t flag(bool on) {
    return on ? FLAG_ON : FLAG_OFF;
}

/// What its modules put out stays as it is: a frozen ladder does not write it again.
bool keepsOutputs() {
    return nvol1131.sVar1131.ulRun && nvol1131.sVar1131up.ulFreezeOut;
}

/// Whether waking a module would take the pulses of its first channel, or the ladder's outputs.
bool losesByWaking(const ConfModule& module) {
    return ksIoServerInfo[module.type].losesByReading ||
           (keepsOutputs() && (module.clients & IO_LADDER));
}

/// A new module becomes the ACTIVE of a pair only where its partner has no plant either.
bool beginsAnew(StartKind start) {
    return start == StartKind::Cold && redundancy().RedIsCommunicatingWithPartner() &&
           redundancy().RedDeviceRoleIsPrimaryAndHasTheBus() == redund::Readiness::ActiveWithBus;
}

/// Wakes the modules of a rack that no other controller module is using, which also switches their
/// outputs off.
void wakeModules(StartKind start) {
    if (IMBRackType() == RACK_REMOTE_IO) {
        if (keepsOutputs())
            IOR_KeepOutputs();
        return;
    }
    const bool isAlone = !IMBIsAnotherCPUModulePresent();
    UdpLogMsg("InitLadder - %s", isAlone ? "CPU is ALONE" : "Another CPU was detected");
    if (!isAlone && !beginsAnew(start))
        return;
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
        for (std::uint8_t slot = 0; slot < IO_LOCAL_SLOTS; ++slot) {
            if (losesByWaking(*IOSgetMIOAreaRS(MioArea::Active, rack, slot)))
                continue;
            IMBPutByte(0, rack, slot, 1);
            IMBGetByte(rack, slot, 0);
            for (const std::uint8_t pattern : {0x00, 0x10, 0x20, 0x30}) {
                IMBPutByte(pattern, rack, slot, 0);
                IMBPutByte(0, rack, slot, 0);
            }
            IMBGetByte(rack, slot, 48);
            IOSOutputsAreOff(rack, slot);
        }
}

std::uint8_t pointsWithValue(std::size_t group) {
    return pointsWithCoil(CLadder::activeProgram(), group) | pointsFromBlock(group);
}

const LadderSide side = {
    .getLadInScanType = getLadInScanType,
    .getLadOutScanType = getLadOutScanType,
    .ladderGetActualMacrocyle = ladderGetActualMacrocyle,
    .getTypeOfRack = [] { return nvol1131.ulTypeOfRack.get(); },
    .ucModuleIdHW = nvol1131.ucModuleIdHW.data(),
    .ucIORModuleIdHW = nvol1131.ucIORModuleIdHW.data(),
    .ucSaveMode = nvol1131.ucSaveMode.data(),
    .ucSaveIORSafeBehavior = nvol1131.ucSaveIORSafeBehavior.data(),
    .pointsWithValue = pointsWithValue,
};

} // namespace

CLadderHW::CLadderHW()
    : cycleLock(RTOS_CreateCriticalSection("CYCLE_1131")),
      configurationLock(RTOS_CreateBinarySemaphore("DW_1131")) {
    lScanDelta = static_cast<std::int32_t>(nvol1131.sVar1131.ulBackgroundTime.get());
}

void CLadderHW::InitLadder(StartKind start) {
    IOSConnectLadder(side);
    blocks::ladderEngine = {&nvol1131.sNumIO, &nvol1131.sMirrorVars, FfbCallLadderExecution,
                            givesBlockOutputs, awaitBlockOutputs};
    if (start == StartKind::Cold)
        coldStart();
    else
        warmStart();
    for (SAnalogIn& module : nvol1131.sAnalogIn)
        module.failures = 0;
    nvol1131.sVar1131.ulFirstScan = FLAG_ON;
    areModuleIdsOutdated = true;

    RegisterDebugCallBack(LadCallback, LadHelpCallback);
    wakeModules(start);
    startScanThread();
}

/// Nothing is configured, all data are empty, and an empty program is stopped.
void CLadderHW::coldStart() {
    std::memset(static_cast<void*>(&nvol1131), 0, sizeof nvol1131);
    staged.discard();
    nvol1131.ucLadder1[0] = OPCODE_END;
    nvol1131.ucLadder2[0] = OPCODE_END;
    nvol1131.ulTypeOfRack = LOCAL_RACK;
    nvol1131.uiBoolRetentive.fill(NO_INDEX);
    for (SModBusBit& entry : nvol1131.sModBusDI)
        entry.item = NO_INDEX;
    for (SModBusBit& entry : nvol1131.sModBusDO)
        entry.item = NO_INDEX;

    SVar1131& var = nvol1131.sVar1131;
    std::ranges::fill(var.aucIdentity, ' ');
    var.ulNewProgram = FLAG_ON;
    var.ulActiveBuffer = FLAG_ON;
    var.ulForegroundTime = 10;
    var.ulBackgroundTime = 40;

    ucLadLogLevel = LADDER_LOG_EXCEPTION;
    IOSClientJoins(IO_LADDER); // from the first start on
}

/// Everything is kept but what must not outlive a restart; outputs begin with their save values. An
/// unfinished download is forgotten, a committed one is taken over first.
void CLadderHW::warmStart() {
    if (staged.state() == DownloadState::Committed) {
        UdpLogMsg("A committed download is taken over after the restart");
        CheckNewDownload();
    }
    staged.loseAtStart();

    std::bitset<FIRST_BLOCK_BOOL> retentive;
    for (const std::uint16_t index : nvol1131.uiBoolRetentive)
        if (index < retentive.size())
            retentive.set(index);
    for (std::size_t i = 0; i < retentive.size(); ++i)
        if (!retentive[i])
            nvol1131.B[i] = BOOL_OFF;
    std::fill(&nvol1131.B[FIRST_TEMPORARY_BOOL], &nvol1131.B[END_OF_TEMPORARY_BOOLS], BOOL_OFF);

    if (nvol1131.sVar1131up.ulSaveMode)
        nvol1131.sVar1131up.ulSaveModePrev = FLAG_OFF;
    savePoints();
    distrustBlockInputs();

    followModes(); // the HC block may scan before the program does
}

// --- run modes -----------------------------------------------------------------------------------

void CLadderHW::ChooseMode(RunMode mode) {
    const bool runs = mode == RunMode::Run;
    if (runs)
        awaitActivation(); // else the program before would run for one more scan
    nvol1131.sVar1131.ulRun = flag(runs);
    lastScanIsDue = !runs;
}

ladder::RunState CLadderHW::CheckRun() const {
    using enum ladder::RunState;
    if (!redundancy().RedDeviceRoleIsPrimary())
        return NotActive;
    return nvol1131.sVar1131.ulRun ? Running : Stopped;
}

void CLadderHW::FreezeIn(bool on) {
    be32& freeze = nvol1131.sVar1131up.ulFreezeIn;
    const bool hasInputs =
        ucLadInScanType == InScan && !ladder::scanIsPutOff && !nvol1131.sVar1131.ulFirstScan;
    if (!on || !freeze)
        freeze = on && !hasInputs ? FREEZE_BEGINS : flag(on);
}
void CLadderHW::FreezeOut(bool on) {
    nvol1131.sVar1131up.ulFreezeOut = flag(on);
}
void CLadderHW::ForceMode(bool on) {
    nvol1131.sVar1131up.ulForceMode = flag(on);
}
void CLadderHW::OnlineEdition(bool on) {
    nvol1131.sVar1131up.ulOnlineEdition = flag(on);
}

void CLadderHW::SaveMode(bool on) {
    nvol1131.sVar1131up.ulSaveModePrev = nvol1131.sVar1131up.ulSaveMode;
    nvol1131.sVar1131up.ulSaveMode = flag(on);
}

void CLadderHW::SetBackForeGroundTimes(std::uint32_t backgroundMs, std::uint32_t foregroundMs) {
    nvol1131.sVar1131.ulBackgroundTime = backgroundMs;
    nvol1131.sVar1131.ulForegroundTime = foregroundMs;
    UdpLogMsg("LADDER: back=%d, fore=%d", static_cast<int>(backgroundMs),
              static_cast<int>(foregroundMs));
}
