/*
 * Holds the module's shared records and flags and derives from one table what a state entails.
 * setState copies the displayed status and the analysis phase from the state's row, so the three
 * fields change together. The LED is a separate step: showOnLed takes a pattern from the same row
 * by the own role, and RedSetLedBehaviour does so for the state last set.
 */
#include "state/State.h"

#include <Platform/Hardware.h>
#include <bsp/KeptMemory.h>

#include <algorithm>

namespace redund {

NV_REDUNDANCY Identity RedL;
NV_REDUNDANCY ConfigurationAnalysis RedCL;
StatusObject RedLSO{.mirrorsBlockInputs = RED_TRUE};
Identity RedR;
ConfigurationAnalysis RedCR;
StatusObject RedRSO;

std::uint16_t uiSyncTimeout = SAFE_SYNC_TIMEOUT;
std::uint16_t uiIC_Cycle = 500;
bool ucInitialStateGone;
bool ucAbleToAccessIMB;

bool ucStk_HSE_FF_UnSync;
bool ucCA_Pending;

RedState ucRed_LastStateRCA;
std::uint8_t ucRedPrimaryWDG, ucRedSecondaryWDG;
NV_REDUNDANCY Statistics statistics;

namespace {

/// What the STANDBY LED does.
struct Programme {
    enum class Kind { Unchanged, Off, On, Blink } kind;
    std::uint16_t onMs, offMs, flashes, pauseMs;
};
constexpr Programme blink(std::uint16_t onMs, std::uint16_t offMs, std::uint16_t flashes = 1,
                          std::uint16_t pauseMs = 0) {
    return {Programme::Kind::Blink, onMs, offMs, flashes, pauseMs};
}
// Leaves the LED as the state before had set it, since showOnLed then calls neither LED function.
constexpr Programme SAME{Programme::Kind::Unchanged};
constexpr Programme OFF{Programme::Kind::Off};
constexpr Programme ON{Programme::Kind::On};
// 80 ms on and 2920 ms off make one short flash in 3 s.
constexpr Programme FLASH = blink(80, 2920);
constexpr Programme SLOW = blink(1000, 750);
constexpr Programme FLICKER = blink(100, 80);
constexpr Programme trouble(std::uint16_t flashes) {
    return blink(160, 220, flashes, 2000);
}

struct StateRow {
    RedState state;
    RedSyncStatus status;
    AnalysisPhase phase;
    // Indexed directly with ucRole, so the columns of STATES must stay in the order of the role
    // values.
    Programme led[3]; ///< by role
};

using enum RedSyncStatus;

// clang-format off
constexpr StateRow STATES[] = {
    //                                                                no role     ACTIVE                    STANDBY
    {STAND_ALONE,             StandAlone,        PHASE_INITIAL,      {OFF,        OFF,                      OFF}},
    {SYNCHRONIZING,           Synchronizing,     PHASE_ANALYSIS,     {SAME,       FLASH,                    SLOW}},
    {UPDATING_SECONDARY,      UpdatingSecondary, PHASE_ANALYSIS,     {FLASH,      FLASH,                    FLASH}},
    {ROLE_CONFLICT,           RoleConflict,      PHASE_INITIAL,      {FLICKER,    blink(100, 80, 10, 2000), FLICKER}},
    {SYNC_CABLE_FAIL,         SyncCableFailed,   PHASE_INITIAL,      {trouble(4), trouble(2),               trouble(4)}},
    {UPDATING_SECONDARY_FAIL, UpdateFailed,      PHASE_INITIAL,      {SAME,       SAME,                     trouble(3)}},
    {SYNC_ACTIVE,             Synchronized,      PHASE_SYNCHRONISED, {ON,         FLASH,                    ON}},
    {SYNC_STANDBY,            Synchronized,      PHASE_SYNCHRONISED, {ON,         FLASH,                    ON}},
    {MAINTENANCE,             UpdatingSecondary, PHASE_ANALYSIS,     {SLOW,       SLOW,                     SLOW}},
    {INITIAL_FACT,            NotDefined,        PHASE_INITIAL,      {SAME,       SAME,                     SAME}},
    {INITIAL_RESET,           NotDefined,        PHASE_INITIAL,      {SAME,       SAME,                     SAME}},
    {NO_STATE,                NotDefined,        PHASE_INITIAL,      {SAME,       SAME,                     SAME}},
};
// clang-format on

const StateRow& rowOf(RedState state) {
    // There is no check for a miss: a state without a row would dereference the end of the table,
    // so a new RedState needs its row here.
    return *std::ranges::find(STATES, state, &StateRow::state);
}

} // namespace

// Does not touch the LED. MAINTENANCE, for example, gives the status UpdatingSecondary and
// PHASE_ANALYSIS, as its row says.
void setState(RedState state) {
    own.status.ucRedState = state;
    own.status.ucSyncStatus = rowOf(state).status;
    own.analysis.ucCAPhase = rowOf(state).phase;
}

// The role is read at the time of the call, so the LED follows a change of role only when this is
// called again.
void RedSetLedBehaviour() {
    showOnLed(localState());
}

void showOnLed(RedState state) {
    const Programme& led = rowOf(state).led[own.status.ucRole];
    if (led.kind == Programme::Kind::Blink)
        ProgBlinkStandbyLed(led.onMs, led.offMs, led.flashes, led.pauseMs);
    else if (led.kind != Programme::Kind::Unchanged)
        SetStandbyStatus(led.kind == Programme::Kind::On);
}

// The bits are a mask, and bits outside it keep their value: clearing 0x0080 in 0x07C0 leaves
// 0x0740.
void setBadCondition(std::uint16_t bits, bool bad) {
    if (bad)
        own.status.ucBadCondit |= bits;
    else
        own.status.ucBadCondit &= static_cast<std::uint16_t>(~bits);
}

// The analysis phase still counts as initial until a configuration analysis has been received;
// PHASE_SYNCHRONISED does not count.
bool IsSomeInInitialState() {
    return own.analysis.ucCAPhase == PHASE_INITIAL ||
           (own.analysis.ucCAPhase == PHASE_ANALYSIS && !ucInitialStateGone);
}

} // namespace redund
