// One full scan: inputs, program, outputs, and then what has waited for a scan boundary.

#include <1131/LadderHW.h>

#include "engine/BlockImage.h"
#include "engine/Pulses.h"
#include "engine/SaveValues.h"
#include "engine/ScanThread.h"
#include <Platform/Hardware.h>
#include <Platform/RealTimeClock.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleBus.h>
#include <rackio/PowerSupply.h>
#include <rackio/Readings.h>
#include <rackio/ScanOwner.h>

#include <algorithm>

using namespace ladder;

namespace {

constexpr std::uint32_t SHORTEST_SCAN_MS = 105; ///< of a program that asks for a minimum

/// The time from scan to scan, averaged over 16 scans.
struct AverageScan {
    std::uint32_t ms = 0;

    void scanStarts(std::uint32_t tick) {
        constexpr std::uint32_t SCANS = 16;
        if (_scans == SCANS) {
            ms = (tick - _windowStart) / SCANS;
            _scans = 0;
        }
        if (_scans++ == 0)
            _windowStart = tick;
    }

private:
    std::uint32_t _scans = 0;
    std::uint32_t _windowStart = 0;
};

AverageScan averageScan;
std::uint32_t ulMacrocycleLadder = 0; ///< from the end of one running scan to the end of the next
std::uint32_t lastScanEnd = 0;

/// Local time in seconds since 1970.
std::uint32_t localTime() {
    RtcTime now;
    GetRtcTmTimeLocal(&now);
    return static_cast<std::uint32_t>(secondsOf(now));
}

/// How the running program takes part in the module scan.
ScanType inScanType() {
    return nvol1131.sVar1131up.ulFreezeIn == FLAG_ON ? LadFreeze : InScan;
}
ScanType outScanType() {
    const SVar1131up& modes = nvol1131.sVar1131up;
    return modes.ulFreezeOut ? LadFreeze : modes.ulSaveMode ? LadSafeMode : OutScanMirror;
}

/// False while the program would begin with what nobody has read.
bool takeInputs() {
    IOSClientJoins(IO_LADDER); // also when the flexible block was deleted
    const ScanType type = inScanType();
    if (type == InScan)
        Blk1131_IN();
    pLadder->MioScanIn(type);
    if (IOSLadderWaits())
        return false;
    if (be32& freeze = nvol1131.sVar1131up.ulFreezeIn; freeze == FREEZE_BEGINS)
        freeze = FLAG_ON;
    return true;
}

/// What a program has computed ends with its stop: else a motor would start when it runs again.
void clearWorkingData() {
    std::fill(&nvol1131.B[FIRST_USER_BOOL], &nvol1131.B[FIRST_BLOCK_BOOL], BOOL_OFF);
    std::fill(&nvol1131.B[FIRST_TEMPORARY_BOOL], &nvol1131.B[END_OF_TEMPORARY_BOOLS], BOOL_OFF);
    nvol1131.LD.fill(0);
    nvol1131.FD.fill(0);
}

} // namespace

bool ladder::scanIsPutOff = false;

void CLadderHW::Run_Ladder() {
    _scanStart = HrdwGet1msTickCounter();
    const bool runs = nvol1131.sVar1131.ulRun;
    scanIsPutOff = runs && !takeInputs();
    if (scanIsPutOff) {
        _previousScanStart = _scanStart; // timers do not run on while a program waits
        mirrorDynamicData();             // hosts go on writing
        MioScanOut(LadFreeze);
    } else {
        makeReady(Program::Pass::Scan); // startScan must know whether it reads the clock
        startScan();
        if (runs) {
            runningScan();
        } else if (isBeingStopped()) {
            lastScan();
        } else {
            MioScanIn(LadStop);
            mirrorDynamicData(); // hosts may set outputs
            MioScanOut(LadStop);
        }
    }
    areModuleIdsOutdated = false;
    // The module may have stepped down during the scan.
    if (mayTakeOverDownload() && !redundancy().RedDeviceRoleIsSecondary())
        CheckNewDownload();
}

/// Takes the time by which this scan's timers advance.
void CLadderHW::startScan() {
    if (readsClock())
        lCurrentTime = localTime();
    averageScan.scanStarts(_scanStart);
    if (redundancy().RedGetHasJustTakenOver()) {
        lScanDelta = redundancy().Red1131DifRef();
        redundancy().RedSetHasJustTakenOver(false);
    } else {
        lScanDelta = static_cast<std::int32_t>(_scanStart - _previousScanStart);
    }
    _previousScanStart = _scanStart;
}

void CLadderHW::runningScan() {
    SVar1131& var = nvol1131.sVar1131;
    const SVar1131up& modes = nvol1131.sVar1131up;

    const bool remote = IMBRackType() == RACK_REMOTE_IO;
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
        aucRackDiag[rack] = remote ? RACK_NO_SUPPLY : getIOServerRackDiag(rack);

    var.ulPrevBuffer = var.ulLastBuffer;
    var.ulLastBuffer = var.ulActiveBuffer;
    const bool newProgram = var.ulPrevBuffer != var.ulLastBuffer;
    if (newProgram)
        var.ulNewProgram = FLAG_ON;
    else if (!var.ulFirstScan) // a program whose first scan power loss has cut off is still new
        var.ulNewProgram = FLAG_OFF;
    if (var.ulFirstScan || newProgram)
        lScanDelta = static_cast<std::int32_t>(var.ulBackgroundTime.get());

    offerPulses();
    Execute_opcode();
    dropOfferedPulses();
    // Before the pauses of the transfer, in which the blocks may scan.
    if (modes.ulSaveMode || programImage.isSaved) {
        savePoints();
        saveAnalogOutputs();
    }
    mirrorDynamicData();
    MioScanOut(outScanType());
    if (!modes.ulFreezeOut)
        Blk1131_OUT();

    const std::uint32_t end = HrdwGet1msTickCounter();
    if (!var.ulFirstScan)
        ulMacrocycleLadder = end - lastScanEnd;
    lastScanEnd = end;
    var.ulFirstScan = FLAG_OFF;

    const std::uint32_t duration = end - _scanStart;
    if (wantsLongScans && duration < SHORTEST_SCAN_MS)
        Ladder_Sleep(SHORTEST_SCAN_MS - duration);
}

/// Runs the program once more with all user bools off, and leaves the outputs their save values.
/// One that has not run has not read its inputs either. Its inputs stand still, but it takes the
/// pulses that came while they were frozen.
void CLadderHW::lastScan() {
    MioScanIn(inScanType());
    const bool hasInputs = !IOSLadderWaits();
    ucLadInScanType = LadStop;
    std::fill(&nvol1131.B[FIRST_USER_BOOL], &nvol1131.B[FIRST_BLOCK_BOOL], BOOL_OFF);
    if (hasInputs)
        Execute_opcode();
    savePoints();
    saveAnalogOutputs();
    MioScanOut(LadStop);
    clearWorkingData();
    lastScanIsDue = false;
}

void CLadderHW::followModes() {
    const bool runs = nvol1131.sVar1131.ulRun;
    ucLadInScanType = runs ? inScanType() : LadStop;
    ucLadOutScanType = runs ? outScanType() : LadStop;
}

/// Gives the data to the partner in every second scan that finds the interval over.
void CLadderHW::mirrorDynamicData() {
    constexpr int TRIES = 10;
    constexpr std::uint32_t INTERVAL_MS = 250, RETRY_MS = 10;
    static std::uint32_t lastTransfer = HrdwGet1msTickCounter() - INTERVAL_MS;
    static bool due = false;

    if (!redundancy().RedIs1131CyclicTransferAllowed() ||
        HrdwGet1msTickCounter() - lastTransfer < INTERVAL_MS)
        return;
    if (due) {
        bool made = false;
        for (int i = 0; i < TRIES && !made; ++i) {
            made = redundancy().RedMake1131CyclicTransfer();
            RTOS_Sleep(RETRY_MS);
        }
        lastTransfer = HrdwGet1msTickCounter();
    }
    due = !due;
}

std::uint32_t CLadderHW::Get_ScanTime() {
    static bool scanTime = false;
    scanTime = !scanTime;
    return scanTime ? averageScan.ms : redundancy().RedGetTimeInMsToSync1131();
}

std::uint32_t ladderGetActualMacrocyle() {
    return ulMacrocycleLadder;
}

std::int32_t Get1131CurrentDif() {
    return pLadder->lScanDelta;
}
