/*
 * Brings the redundancy up after a start and holds the caller until the module has a role. The
 * records are filled first, because the random listening window depends on the seed and the last
 * role kept in them. Timers and state are set before the other threads are resumed; from then on
 * those threads solve the role, and the caller polls the shared state. The bus is settled last,
 * since who should hold it follows from the role.
 */
#include "roles/StartUp.h"

#include "console/Options.h"
#include "link/Link.h"
#include "mirror/Mirror.h"
#include "roles/Bus.h"
#include "roles/Health.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/HostInterface.h>
#include <Platform/Rtos.h>
#include <bsp/KeptMemory.h>
#include <rackio/MeasuringSupply.h>
#include <rackio/ModuleBus.h>

#include <random>

namespace redund {
namespace {

constexpr std::uint32_t POLL = 50; ///< ms

NV_REDUNDANCY std::uint32_t iRSeed;
bool syncLine;

/// A cold start has erased all that is battery-backed.
void fillRecords(StartKind start) {
    own.identity.ulRedSN = HrdwGetSerialNumber();
    // Zero marks erased records, so this test must come before the type is written below.
    if (own.identity.ulDevType == 0) {
        iRSeed = own.identity.ulRedSN;
        own.identity.ulIcRes2 = CONTENT_NONE;
    }
    // A partner that reads PAST_UNKNOWN here would fall back to the serial numbers in byPast.
    if (own.identity.ucPast == PAST_UNKNOWN)
        own.identity.ucPast = PAST_IN_PAIR;
    own.identity.ulDevType = RED_DEVICE_TYPE;
    own.identity.ucRdsmVersion = RED_RDSM_VERSION;
    own.identity.ulIcRes1 = mirroredLayoutFingerprint();
    for (std::uint32_t interface = 0; interface < own.identity.aucIpAddr.size(); ++interface)
        own.identity.aucIpAddr[interface] = std::to_array(hostInterface(interface).address);
    // Four fields outlive the restart; the rest of the analysis begins anew.
    own.analysis = {.ulLvnCrc = own.analysis.ulLvnCrc,
                    .ulMvcCrc = own.analysis.ulMvcCrc,
                    .uc1131DownloadComplete = own.analysis.uc1131DownloadComplete,
                    .ucSetLS_FS_Transf = own.analysis.ucSetLS_FS_Transf};
    // Until its identity arrives, the partner is refused by the version check.
    partner.identity.ucRdsmVersion = RED_RDSM_VERSION_INVALID;
    partner.analysis.ucCAPhase = PHASE_INITIAL;
    setState(start == StartKind::Cold ? INITIAL_FACT : INITIAL_RESET);
}

/// How long the module listens for a partner. The former ACTIVE is the first to give up.
std::uint16_t drawStartWindow() {
    // A former ACTIVE draws 3500 to 5000 ms, a former STANDBY 6000 to 8000, so their windows never
    // overlap. Without a last role the range is 3500 to 8000.
    return static_cast<std::uint16_t>(
        GenerateRandomNumber(own.identity.ucLastRole == STANDBY_RED ? 6000 : 3500,
                             own.identity.ucLastRole == ACTIVE_RED ? 5000 : 8000));
}

// A STANDBY also waits until its partner reports the ACTIVE role; a conflict on either side keeps
// the start waiting.
bool RedIsRoleSolved() {
    if (localState() == ROLE_CONFLICT || partnerState() == ROLE_CONFLICT)
        return false;
    return isActive() || (isStandby() && partner.status.ucRole == ACTIVE_RED);
}

void settleBus() {
    if (isActive()) {
        acquireBus();
        trace(DBG_RDSM_EVS, " _**** IMB_Calls - Pri RoleSolving/Init TryAcquire: %d ",
              ucAbleToAccessIMB);
    } else if (localState() != UPDATING_SECONDARY_FAIL) {
        queueForBus();
        trace(DBG_RDSM_EVS, " _**** IMB_Calls - Sec RoleSolving/Init Rel/TryAcquire: %d ",
              ucAbleToAccessIMB);
    }
    if (isStandby() && IMBRackType() == RACK_REMOTE_IO)
        IMBRaiseFail();
}

} // namespace

// Both bounds are included, and minimum must not exceed maximum. The kept seed moves on with each
// call, so a warm restart does not repeat the last draw.
std::uint32_t GenerateRandomNumber(std::uint32_t minimum, std::uint32_t maximum) {
    std::mt19937 generator(iRSeed++);
    return std::uniform_int_distribution(minimum, maximum)(generator);
}

bool hasSyncLine() {
    return syncLine;
}

void RedundancyInit(StartKind start, SyncPath& path, void (*resumeThreads)()) {
    defaultDebugOption();
    trace(DBG_RDSM_EVS, "RED %sFIRST START UP ", start == StartKind::Cold ? "" : "NOT ");
    syncLine = SYP_Init(path);
    fillRecords(start);
    SetStandbyStatus(false);
    startHealthAnalysis();
    startMirror();
    ReinitRedDll();
    registerConsoleCommands();
    setPartnerClockSetter(SetRtcRedundSync);

    uiSyncTimeout = drawStartWindow();
    ChangeSyncTimeout.start();
    LastSyncTimer.start();
    SerialSyncTimer.start();
    if (IMBRackType() == RACK_REMOTE_IO)
        acquireBus(); // both have it, and without it the interface shows no partner
    if (!syncLine)
        RedGoToStateStandAlone();
    resumeThreads();
    while (!RedIsRoleSolved())
        RTOS_Sleep(POLL);
    settleBus();
    presetSupplySetup();
}

} // namespace redund
