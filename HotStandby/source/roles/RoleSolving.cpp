#include "roles/RoleSolving.h"

#include "link/Link.h"
#include "mirror/Mirror.h"
#include "roles/Bus.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Trace.h"
#include <1131/Mirrored.h>

#include <cstdio>
#include <optional>

namespace redund {
namespace {

// --- whether the two can be a pair ---------------------------------------------------------------

constexpr int VERSIONS_IN_A_FAMILY = 20;

/// What speaks against the partner, or null.
const char* objectionToPartner() {
    const int version = own.identity.ucRdsmVersion, partners = partner.identity.ucRdsmVersion;
    if (partner.identity.ulDevType == 0)
        trace(DBG_RDSM_EVS,
              " RdsmVersion: RedR.ulDevType Null - ignore and go ahead as partner is legacy ");
    else if (partner.identity.ulDevType != own.identity.ulDevType)
        return " RdsmVersion: incompatible DevType:  ";
    if (partners == RED_RDSM_VERSION_INVALID ||
        version / VERSIONS_IN_A_FAMILY != partners / VERSIONS_IN_A_FAMILY)
        return " 3 RdsmVersion: fully INcompatible versions ";
    if ((partner.status.ucRole == ACTIVE_RED && version < partners) ||
        (isActive() && partners < version))
        return " RdsmVersion: downgrade is not allowed  ";
    if (partner.identity.ulIcRes1 != own.identity.ulIcRes1)
        return " RdsmVersion: the mirrored data have another layout ";
    return nullptr;
}

/// Such a pair has roles, but nothing tells whose device index is which.
bool haveEqualNumbers() {
    return own.identity.ulRedSN == partner.identity.ulRedSN;
}

bool RdsmVersionAnalysis() {
    const char* objection = objectionToPartner();
    const char* agreement = own.identity.ucRdsmVersion == partner.identity.ucRdsmVersion
                                ? " 1 RdsmVersion: fully compatible versions "
                                : " 2 RdsmVersion: compatible versions with treatment ";
    setBadCondition(BAD_UNABLE_SYNC, objection || haveEqualNumbers());
    trace(DBG_RDSM_EVS, "%s", objection ? objection : agreement);
    return !objection;
}

// --- which role ----------------------------------------------------------------------------------

/// What the rules answer beside the two roles; NO_ROLE is for a decision that has to wait.
constexpr RedundancyRole CONFLICT{0xFF};

/// Where a module comes from.
enum Origin { FACT, RESET, OPER };

Origin originOf(RedState state) {
    return state == INITIAL_FACT ? FACT : state == INITIAL_RESET ? RESET : OPER;
}

RedundancyRole oppositeOf(RedundancyRole role) {
    return role == ACTIVE_RED ? STANDBY_RED : ACTIVE_RED;
}

const char* nameOf(RedundancyRole role) {
    return role == ACTIVE_RED ? "ACTIVE_RED" : "STANDBY_RED";
}

// The rules. Each logs its decision behind the name of the scenario.

RedundancyRole waitForPartner(const char*) {
    return NO_ROLE;
}

RedundancyRole bySerialNumber(const char* scenario) {
    const RedundancyRole role =
        own.identity.ulRedSN > partner.identity.ulRedSN ? ACTIVE_RED : STANDBY_RED;
    const char* arrow = localState() == INITIAL_FACT ? "->" : ">";
    trace(DBG_ROLE_EVS, "%s Solve by SN %s%s", scenario, arrow, nameOf(role));
    return role;
}

/// The ACTIVE has died, and both have restarted after its partner went on alone.
RedundancyRole byPast(const char* scenario) {
    if (own.identity.ucPast == partner.identity.ucPast || partner.identity.ucPast == PAST_UNKNOWN)
        return bySerialNumber(scenario);
    const RedundancyRole role = own.identity.ucPast == PAST_ALONE ? ACTIVE_RED : STANDBY_RED;
    trace(DBG_ROLE_EVS, "%s Solve by who went on alone >%s", scenario, nameOf(role));
    return role;
}

/// A module without a last role takes the opposite of its partner's.
RedundancyRole byLastRoles(const char* scenario) {
    if (own.identity.ucLastRole == partner.identity.ucLastRole)
        return byPast(scenario);
    const RedundancyRole role = own.identity.ucLastRole != NO_ROLE
                                    ? RedundancyRole{own.identity.ucLastRole}
                                    : oppositeOf(RedundancyRole{partner.identity.ucLastRole});
    trace(DBG_ROLE_EVS, "%s Assume last Role =%d", scenario, role);
    return role;
}

/// A partner that has found no cable at its start has no role yet. If it was ACTIVE, this module
/// may hold half an update.
RedundancyRole byPartnersRole(const char* scenario) {
    if (partner.status.ucRole == NO_ROLE)
        return byLastRoles(scenario);
    const RedundancyRole role = oppositeOf(partner.status.ucRole);
    trace(DBG_ROLE_EVS, "%s Solve by Remote Role >%s", scenario, nameOf(role));
    return role;
}

/// A module without a role waits until the partner has chosen.
RedundancyRole keepRole(const char* scenario) {
    trace(DBG_ROLE_EVS, "%s Keep the same role =%d", scenario, own.status.ucRole);
    return own.status.ucRole;
}

RedundancyRole afterRunningApart(const char* scenario) {
    if (own.status.ucRole == NO_ROLE)
        return byPartnersRole(scenario);
    if (own.status.ucRole != partner.status.ucRole)
        return keepRole(scenario);
    if (own.identity.ucLastRole != partner.identity.ucLastRole)
        return byLastRoles(scenario);
    trace(DBG_ROLE_EVS, "[RoleSolving]- Somehow two Primary modules had wrongly the serial sync "
                        "cable connected late");
    return CONFLICT;
}

struct Scenario {
    const char* name;
    RedundancyRole (*rule)(const char* scenario);
};
/// By the own origin and the partner's.
constexpr Scenario SCENARIOS[3][3] = {
    {
        {"Cen.1 [FACT,FACT]>", bySerialNumber},
        {"", waitForPartner},
        {"Cen.2 [FACT,OPER]>", byPartnersRole},
    },
    {
        {"Cen.3 [RESET,FACT]>", byLastRoles},
        {"Cen.4 [RESET,RESET]>", byLastRoles},
        {"Cen.5 [RESET,OPER]>", byPartnersRole},
    },
    {
        {"Cen.6 [OPER,FACT]>", keepRole},
        {"Cen.7 [OPER,RESET]>", keepRole},
        {"Cen.8 [OPER,OPER]>", afterRunningApart},
    },
};

/// Who takes the place of the partner that a module knows must come without a past.
bool isStranger(std::uint32_t known, std::uint32_t number, RedState state) {
    return known != 0 && known != number && state != INITIAL_FACT;
}

/// A new module may have solved its role before it was heard. No other one does so beside a partner
/// that knows another.
bool hasAcceptedThisModule() {
    return partnerState() == SYNCHRONIZING &&
           partner.identity.ulLastRemoteSN == own.identity.ulRedSN;
}

/// Remembers the partner's number, unless one of the two refuses the other: then the conflict must
/// outlive a restart of both.
bool acceptPartner() {
    const std::uint32_t before = own.identity.ulLastRemoteSN;
    const bool refused =
        own.analysis.ucCAPhase == PHASE_INITIAL &&
        isStranger(partner.identity.ulLastRemoteSN, own.identity.ulRedSN, localState());
    if (refused || (isStranger(before, partner.identity.ulRedSN, partnerState()) &&
                    !hasAcceptedThisModule())) {
        trace(DBG_ROLE_EVS, "[RoleSolving]- Replaced a module without perform the Fact Init");
        return false;
    }
    own.identity.ulLastRemoteSN = partner.identity.ulRedSN;
    if (before != partner.identity.ulRedSN)
        trace(DBG_ROLE_EVS, "[RoleSolving]- %s SN=%u",
              before == 0 ? "First partner" : "Change partner, new", partner.identity.ulRedSN);
    return true;
}

/// A module that has never had a configuration is no ACTIVE for one that has one: the plant would
/// lose it in both. Nothing where that does not decide.
std::optional<RedundancyRole> byContent() {
    if (own.identity.ulIcRes2 == CONTENT_NONE && partner.identity.ulIcRes2 == CONTENT_WHOLE)
        return STANDBY_RED;
    if (own.identity.ulIcRes2 != CONTENT_WHOLE || partner.identity.ulIcRes2 != CONTENT_NONE)
        return std::nullopt;
    const bool partnerActsYet = partner.status.ucRole == ACTIVE_RED && !isActive();
    return partnerActsYet ? NO_ROLE : ACTIVE_RED;
}

/// The role, NO_ROLE or CONFLICT.
RedundancyRole RoleSolving() {
    if (localState() == ROLE_CONFLICT)
        return NO_ROLE;
    if (!acceptPartner())
        return CONFLICT;
    if (own.analysis.ucCAPhase != PHASE_INITIAL)
        return NO_ROLE;
    if (const std::optional<RedundancyRole> role = byContent()) {
        trace(DBG_ROLE_EVS, "[RoleSolving]- Only one module has a configuration, role =%d", *role);
        return *role;
    }
    const Scenario& scenario = SCENARIOS[originOf(localState())][originOf(partnerState())];
    return scenario.rule(scenario.name);
}

void traceBothSides(const char* heading) {
    trace(DBG_ROLE, "%s", heading);
    trace(DBG_ROLE, " Role          L: %10d  R: %10d ", own.status.ucRole, partner.status.ucRole);
    trace(DBG_ROLE, " LastRole      L: %10d  R: %10d ", own.identity.ucLastRole,
          partner.identity.ucLastRole);
    trace(DBG_ROLE, " SN            L: %10u  R: %10u ", own.identity.ulRedSN,
          partner.identity.ulRedSN);
    trace(DBG_ROLE, " LastRemoteSN  L: %10u  R: %10u ", own.identity.ulLastRemoteSN,
          partner.identity.ulLastRemoteSN);
    trace(DBG_ROLE, " RedState      L: %10d  R: %10d ", localState(), partnerState());
}

// --- what follows --------------------------------------------------------------------------------

void startSynchronising(RedundancyRole role) {
    if (isActive() && role == STANDBY_RED)
        releaseBus(); // the partner needs it as soon as it hears of that
    mirrorFindsPartner();
    SetRedundRole(role);
    own.identity.ucPast = PAST_IN_PAIR;
    uiSyncTimeout = SAFE_SYNC_TIMEOUT;
    SYP_UpdateSyncPathRemoteIPs();
    if (isStandby())
        own.analysis.ucApp = RED_NONE;
    RedGoToStateSynchronizing();
    if (isActive()) {
        redundancy().RedSetLS_TransferencePending();
        redundancy().RedSetFS_TransferencePending();
        ladder::makeRoomForResults(partner.status.mirrorsBlockInputs);
        RtcTime now;
        GetRtcTmTimeGmt(&now);
        SetRtcRedundSync(now);
    }
    if (haveEqualNumbers())
        std::printf("%-20s both modules have serial number %u: give one of them another\n",
                    "Redundancy", own.identity.ulRedSN);
    recordEvent("R: RoleSolving finished");
    trace(DBG_RDSM_EVS, " 1 => SYNCHRONIZING by RoleSolving ");
}

void enterConflict() {
    setState(ROLE_CONFLICT);
    partner.analysis.ucCAPhase = PHASE_INITIAL;
    RedSetLedBehaviour();
    trace(DBG_RDSM_EVS, " => ROLE_CONFLICT by RoleSolving ");
    recordEvent("R: => RoleConflict");
}

/// No pair, but one plant: the roles are solved all the same, and one of the two acts alone. The
/// other one waits, and takes over when the partner has left the rack.
void solveBesideStranger() {
    if (own.status.ucRole != NO_ROLE || partner.status.ucRole == ACTIVE_RED)
        return;
    const bool isNew = originOf(localState()) == FACT,
               partnerIsNew = originOf(partnerState()) == FACT;
    const bool acts =
        isNew == partnerIsNew ? byLastRoles("[UnableSync]>") == ACTIVE_RED : partnerIsNew;
    if (!acts)
        return;
    RedGoToStateStandAlone();
    setBadCondition(BAD_UNABLE_SYNC, true);
    recordEvent("R: StandAlone UnableSync");
}

/// A partner that begins the initial check again has left the pair, though it was never silent for
/// long: it has restarted, or it has not heard this module.
void followPartnerOutOfThePair() {
    if (originOf(partnerState()) != OPER)
        RedGoToStateStandAloneOrUpdSecFail();
    else if (partner.analysis.ucCAPhase == PHASE_INITIAL)
        RedGoToStateSyncCableFail();
}

} // namespace

void RedInitialCheckStateMachine() {
    trace(DBG_NVOL, " Passei 1: %d", localState());
    if (!IsSomeInInitialState()) {
        trace(DBG_NVOL, " Passei 3  default");
        return followPartnerOutOfThePair();
    }
    if (!RdsmVersionAnalysis())
        return solveBesideStranger();
    trace(DBG_NVOL, " Passei 2 initial check passed ");
    ReinitAll_TransactionControls();
    traceBothSides(" -- BEFORE SOLVING ------");
    if (const RedundancyRole role = RoleSolving(); role == CONFLICT)
        enterConflict();
    else if (role != NO_ROLE)
        startSynchronising(role);
    traceBothSides(" -- AFTER SOLVING ------");
}

} // namespace redund
