// Thread "Ladder": one pass after the other, with the background time between them.
//
// What a pass does follows from the module's part in a redundant pair: the ACTIVE runs full scans,
// a synchronised STANDBY only gives its blocks the partner's data, and everyone else waits.

#include "engine/ScanThread.h"

#include "engine/BlockImage.h"
#include <1131/LadderHW.h>
#include <Platform/Crc.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleBus.h>
#include <rackio/Readings.h>
#include <rackio/ScanOwner.h>

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint32_t STANDARD_SLEEP_MS = 40;

/// After a take-over the 1131 flexible block executes first: its inputs are newer than the
/// ladder's.
bool bWaitForFFBExecution = false;
std::uint32_t waitingSince;    ///< tick
bool blockHasExecuted = false; ///< since the start

/// The scans for which the block waits after a restart. The rungs of a chain of relays may stand in
/// any order, so that each scan brings only the next one: the last is the one that changes none.
class Settling {
public:
    void begin() {
        _isAwaited = true;
        _scans = 0;
        _relays = 0;
    }
    void scanEnds() {
        constexpr int LEAST = 2, MOST = 8; // a program may change some in each scan
        const std::uint32_t relays =
            crc32_buffer_update(nvol1131.B.data(), ladder::FIRST_TEMPORARY_BOOL, 0);
        const bool isSettled = std::exchange(_relays, relays) == relays;
        _isAwaited = ++_scans < (isSettled ? LEAST : MOST);
    }
    bool isAwaited() const { return _isAwaited; }

private:
    bool _isAwaited = false;
    int _scans;
    std::uint32_t _relays;
} settling;

bool blockExists() {
    return blocksSide.blockType(blocks::LADDER_BLOCK_SLOT) == blocks::LADDER_BLOCK_TYPE;
}

std::uint32_t macrocycleInMs() {
    constexpr std::uint32_t TICKS_PER_MS = 32;
    return blocksSide.SmGetTargetFbMacrocycle() / TICKS_PER_MS;
}

/// It is not in the schedule, or not in Auto: the ladder would wait for ever.
bool blockStaysAway() {
    constexpr std::uint32_t MARGIN_MS = 2000;
    return RTOS_GetTicks() - waitingSince > 2 * macrocycleInMs() + MARGIN_MS;
}

void reducedPass() {
    const bool remote = IMBRackType() == RACK_REMOTE_IO;
    if (remote)
        pLadder->MioScanIn(InScan);
    if (ladder::givesBlockOutputs())
        ladder::Blk1131_OUT();
    else
        blocks::FB1131ReturnOutputs(); // as the partner's block has them
    if (remote)
        pLadder->MioScanOut(OutScanMirror);
}

void pass() {
    RtosLock lock(pLadder->cycleLock);
    if (!lock)
        return;
    // Not before: the roles change while the ladder waits here.
    const redund::Readiness readiness = redundancy().RedDeviceRoleIsPrimaryAndHasTheBus();
    redundancy().apply1131Data();
    const bool isStandby = redundancy().RedDeviceRoleIsSecondary();
    if (isStandby)
        pLadder->staged.lose(); // or the next take-over would activate it
    if (isStandby || redundancy().RedGetHasJustTakenOver())
        pLadder->followModes(); // the last data may have come before the take-over
    if (readiness != redund::Readiness::ActiveWithBus && redundancy().hasMirroredSchedule()) {
        bWaitForFFBExecution = true;
        waitingSince = RTOS_GetTicks();
    }
    if (!blockExists() || blockStaysAway())
        bWaitForFFBExecution = false;
    if (readiness == redund::Readiness::ActiveWithBus && !bWaitForFFBExecution) {
        const bool isAwaited = settling.isAwaited(); // not one that has begun before
        pLadder->Run_Ladder();
        if (isAwaited && !ladder::scanIsPutOff)
            settling.scanEnds();
        return;
    }
    IOSLadderBegins();
    pLadder->areModuleIdsOutdated = true;
    ladder::scanIsPutOff = false;
    if (readiness == redund::Readiness::SynchronisedStandby)
        reducedPass();
    else
        RTOS_Sleep(STANDARD_SLEEP_MS);
}

/// The program begins with inputs of now, and the blocks with the first scan of their modules. All
/// outputs are off meanwhile: a 1131 block with a long macrocycle is not awaited to the end.
void awaitBlocks() {
    constexpr std::uint32_t POLL_MS = 2, PATIENCE_MS = 2000;
    while (ucCallMIOScan == ScanOwner::PowerUp)
        RTOS_Sleep(POLL_MS);
    const bool awaited =
        blockExists() && !redundancy().RedDeviceRoleIsSecondary() && ladder::takesBlockInputs();
    for (std::uint32_t ms = 0; awaited && !blockHasExecuted && ms < PATIENCE_MS; ms += POLL_MS)
        RTOS_Sleep(POLL_MS);
}

void Ladder_Task(std::uintptr_t) {
    awaitBlocks();
    IOSLadderBegins();
    for (;;) {
        pass();
        if (ladder::scanIsPutOff)
            RTOS_Sleep(IOS_WAITING_SCAN_MS);
        else
            ladder::sleepBackgroundTime(STANDARD_SLEEP_MS);
    }
}

} // namespace

void ladder::startScanThread() {
    constexpr std::uint32_t STACK = 10000, TIME_SLICE = 0, PRIORITY = 4;
    RTOS_CreateThread(Ladder_Task, 0, "Ladder", STACK, TIME_SLICE, PRIORITY);
}

bool ladder::givesBlockOutputs() {
    return nvol1131.sVar1131.ulRun && !nvol1131.sVar1131up.ulFreezeOut;
}

/// In a longer wait, what other modules get of the blocks that have executed before would be stale.
void ladder::awaitBlockOutputs() {
    constexpr std::uint32_t POLL_MS = 2, LEAST_MS = 100, MOST_MS = 2000;
    if (!blockHasExecuted)
        return;
    const std::uint32_t patience = std::clamp(macrocycleInMs(), LEAST_MS, MOST_MS);
    const auto areToCome = [] { return settling.isAwaited() && givesBlockOutputs(); };
    settling.begin();
    for (std::uint32_t ms = 0; areToCome() && ms < patience; ms += POLL_MS)
        RTOS_Sleep(POLL_MS);
}

void FfbCallLadderExecution() {
    bWaitForFFBExecution = false;
    blockHasExecuted = true;
}
