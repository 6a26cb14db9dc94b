#include "roles/Health.h"

#include "link/Link.h"
#include "roles/Bus.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Hardware.h>
#include <rackio/ModuleBus.h>
#include <rackio/RemoteIo.h>

#include <algorithm>
#include <cstdio>
#include <utility>

namespace redund {

std::array<std::uint8_t, 5> aucScStatus{1, 1, 1, 1, 1};

namespace {

// After a change of role, in ms.
constexpr std::uint32_t TAKE_OVER_HOLD_OFF = 6000;
constexpr std::uint32_t GIVE_UP_HOLD_OFF = 30000;

/// What a partner that has lost the same may need to tell so, in ms: it looks at its links once a
/// second, and a status that went to a dead link is followed by another after two.
constexpr std::uint32_t PARTNER_TELLS = 3000;

bool isWorse; ///< than the partner, as far as that had told at the last pass
RedTimer lastNotWorse{RedTimer::LONGEST_PASS};

[[gnu::format(printf, 1, 0)]] void recordNumbered(const char* format, int number) {
    char text[32];
    std::snprintf(text, sizeof text, format, number);
    recordEvent(text);
}

// --- the sync path's Ethernet media: shown, but no reason for a switch-over ----------------------

constexpr std::uint32_t CHECK_DELAY = 15000; ///< ms after the start
constexpr BadCondition BAD_ETH[] = {BAD_ETH1, BAD_ETH2};

RedTimer ETHsCheckDelay;
bool ucAbleToCheckEths;
std::array<bool, 2> ucEthBadCond;

void watchMedium(SyncMedium medium) {
    const bool silent = !RedCheckEthStatus(medium);
    if (silent == ucEthBadCond[medium] || (silent && !ucAbleToCheckEths))
        return;
    ucEthBadCond[medium] = silent;
    setBadCondition(BAD_ETH[medium], silent);
    const int port = medium + 1;
    if (silent) {
        recordNumbered("R: Eth%d Bad Cond", port);
        trace(DBG_ETH_EVS, " SET ETH%d Bad Cond n.%d ", port,
              ++statistics.badConditions.ucCntEthBadCond[medium]);
    } else {
        recordNumbered("R: Eth%d Clear Bad Cond", port);
        trace(DBG_ETH_EVS, " CLEAR ETH%d Bad Cond ", port);
    }
}

void watchMedia() {
    own.status.silentMedia = silentEthernetMedia();
    if (ETHsCheckDelay.timeout(CHECK_DELAY) && !IsSomeInInitialState())
        ucAbleToCheckEths = true;
    if (localState() == STAND_ALONE)
        return;
    watchMedium(SYNC_PATH_ETH1);
    watchMedium(SYNC_PATH_ETH2);
}

// --- the criteria --------------------------------------------------------------------------------

struct Criterion {
    SwitchOverReason reason;
    const char* lost;  ///< the ACTIVE's event
    const char* taken; ///< the STANDBY's
};
constexpr Criterion ETHERNET{REASON_ETHERNET, "R: ETHS Bad Cond", "R: ETHS Best Cond"};
constexpr Criterion SCANNERS{REASON_SCANNERS, "R: Scanners Bad Cond", "R: Scanners Best Cond"};
constexpr Criterion MODBUS{REASON_MODBUS, nullptr, "R: Mod Best Cond"};

/// The STANDBY's side. Answers whether it has just taken the best condition.
bool takeBestCondition(const Criterion& criterion) {
    if (!isStandby() || partner.status.ucBestCond ||
        partner.status.ucSwitchOverReason != criterion.reason)
        return false;
    own.status.ucSwitchOverReason = REASON_NONE;
    if (std::exchange(own.status.ucBestCond, RED_TRUE))
        return false;
    recordEvent(criterion.taken);
    return true;
}

/// Both sides. False when this module, as the ACTIVE, gives up.
bool weigh(const Criterion& criterion, bool worseThanPartner) {
    isWorse |= worseThanPartner;
    if (!isActive()) {
        takeBestCondition(criterion);
    } else if (!worseThanPartner) {
        own.status.ucSwitchOverReason = REASON_NONE;
    } else if (SwitchOverTimer.timeout(GIVE_UP_HOLD_OFF) && lastNotWorse.timeout(PARTNER_TELLS)) {
        if (std::exchange(own.status.ucBestCond, RED_FALSE))
            recordEvent(criterion.lost);
        own.status.ucSwitchOverReason = criterion.reason;
        return false;
    }
    return true;
}

/// A criterion counts only between modules that are equal in the others.
bool equalIn(std::uint8_t StatusObject::* value) {
    return own.status.ucNoH1WithFail == partner.status.ucNoH1WithFail &&
           own.status.*value == partner.status.*value;
}

bool RedEthernetAnalysis() {
    const std::uint8_t linksDown = !HrdwGetEthernetLinkStatus();
    if (std::exchange(own.status.ucEthernetStatus, linksDown) != linksDown) {
        ++own.status.ulInvokeId;
        if (isActive() && !SwitchOverTimer.timeout(GIVE_UP_HOLD_OFF))
            SwitchOverTimer.start();
    }
    return !equalIn(&StatusObject::ucNoScannersWithFail) ||
           weigh(ETHERNET, linksDown && !partner.status.ucEthernetStatus);
}

void countFailedScanners() {
    const auto working = IOR_GetLocalScannersStatus();
    for (int scanner = 0; scanner < std::ssize(working); ++scanner) {
        if (std::exchange(aucScStatus[scanner], working[scanner]) == working[scanner])
            continue;
        recordNumbered(working[scanner] ? "R: Scanner-%d OK" : "R: Scanner-%d failed", scanner);
        trace(DBG_INTERF_EVS, " Scanner-%d %s ", scanner, working[scanner] ? "OK" : "failed");
    }
    own.status.ucNoScannersWithFail = static_cast<std::uint8_t>(std::ranges::count(working, false));
}

bool RedIO_R_Analysis() {
    if (IMBRackType() != RACK_REMOTE_IO)
        return true;
    countFailedScanners();
    return !equalIn(&StatusObject::ucModbusBadComm) ||
           weigh(SCANNERS, own.status.ucNoScannersWithFail > partner.status.ucNoScannersWithFail);
}

/// This module never gives up for that reason, but honours a partner that does.
void ModBusChannelAnalysis() {
    if (equalIn(&StatusObject::ucNoScannersWithFail) && takeBestCondition(MODBUS))
        trace(DBG_MOD_EVS, " MC BestCond RED_TRUE ");
}

} // namespace

void startHealthAnalysis() {
    ETHsCheckDelay.start();
    SwitchOverTimer.start();
}

void RedEvaluateInterfaces() {
    watchMedia();
    if (!std::exchange(isWorse, false))
        lastNotWorse.start();
    if (!isSynchronised())
        return;
    if (localState() == SYNC_STANDBY && partnerState() == SYNC_STANDBY)
        raiseStatusEvents(STATUS_ARRIVED); // the hold-off may have ended since its last status
    if (!RedEthernetAnalysis())
        trace(DBG_INTERF_EVS, " Ethernet DOWN ");
    else if (RedIO_R_Analysis())
        ModBusChannelAnalysis();
}

/// Not by SwitchOverTimer: an apply of Modbus restarts that in one module, unknown to the other.
bool rolesMayChange() {
    return ChangeSyncTimeout.timeout(TAKE_OVER_HOLD_OFF);
}

bool NoBestConditions() {
    return !own.status.ucBestCond && partner.status.ucBestCond;
}

/// What the partner has said last may be of the time before it took over. Then it has the bus.
void RedSOStateMachine() {
    if (localState() != SYNC_STANDBY || partnerState() != SYNC_STANDBY || !rolesMayChange() ||
        !acquireBus())
        return;
    RedGoToStateSyncActive();
    recordEvent("R: Sec => Pri");
    trace(DBG_RDSM_EVS, " => SYNC_ACTIVE by NoBestConditions ");
}

void forgetEthernetFailures() {
    ucAbleToCheckEths = false;
    ucEthBadCond = {};
    setBadCondition(BAD_ETH1 | BAD_ETH2, false);
}

} // namespace redund
