// The state of this module in its pair, and the flags by which the machines tell each other.
//
// Nothing here has a lock: a thread is only interrupted in a kernel call.
#pragma once

#include "state/Records.h"

#include <cstdint>

namespace redund {

inline RedState localState() {
    return own.status.ucRedState;
}
inline RedState partnerState() {
    return partner.status.ucRedState;
}
inline bool isActive() {
    return own.status.ucRole == ACTIVE_RED;
}
inline bool isStandby() {
    return own.status.ucRole == STANDBY_RED;
}
inline bool isSynchronised() {
    return localState() == SYNC_ACTIVE || localState() == SYNC_STANDBY;
}

/// Sets the state, and the displayed status and the analysis phase that go with it.
void setState(RedState state);
/// Shows state and role on the STANDBY LED.
void RedSetLedBehaviour();
/// Shows a state that the module is not in.
void showOnLed(RedState state);

/// Sets or clears bits of the own word of BadCondition.
void setBadCondition(std::uint16_t bits, bool bad);

/// Whether the initial check is still open: identities are sent and treated.
bool IsSomeInInitialState();

// Silence limits, in ms.
inline constexpr std::uint16_t SAFE_SYNC_TIMEOUT = 7000; ///< over serial, or on an unsure link
inline constexpr std::uint16_t FAST_SYNC_TIMEOUT = 1500; ///< synchronised over Ethernet

inline constexpr std::uint32_t PASS_PAUSE = 30; ///< ms between two passes of "Redundancy"

extern std::uint16_t uiSyncTimeout; ///< the partner is lost after that silence
extern std::uint16_t uiIC_Cycle;    ///< ms between identity messages
extern bool ucInitialStateGone;     ///< a configuration analysis has been received
/// The module bus was granted when it was last asked for, and not released since.
extern bool ucAbleToAccessIMB;

extern bool ucStk_HSE_FF_UnSync; ///< system management waits for the end of a synchronisation
extern bool ucCA_Pending;        ///< a configuration analysis must be sent at once

/// The partner's state in the configuration analysis before the one being treated.
extern RedState ucRed_LastStateRCA;

// Signs of life for the user: each advances while this module has that role.
extern std::uint8_t ucRedPrimaryWDG, ucRedSecondaryWDG;

/// Battery-backed; they wrap.
struct Statistics {
    struct States {
        std::uint8_t ucCntAlone;
        std::uint8_t ucCntSwitchOver;
        std::uint8_t ucCntSyncCableFail;
        std::uint8_t ulCntSynchronizing; ///< entries into UPDATING_SECONDARY or MAINTENANCE
    } states;
    struct BadConditions {
        std::uint8_t ucCntSerCableFail;
        std::array<std::uint8_t, 2> ucCntEthBadCond;
    } badConditions;
    struct MediaChanges {
        std::array<std::uint32_t, 3> ulChangeTo; ///< by medium
        std::uint32_t ulAllMediaChange;
    } media;
};
extern Statistics statistics;

} // namespace redund
