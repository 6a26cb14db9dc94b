// What the hot-standby redundancy tells the stack. From any thread; nothing happens before the
// stack runs. Its answers to the stack's own requests come through <Redund/PartnerCommands.h>.
#pragma once

#include <Redund/PartnerCommands.h>

/// The pair starts to synchronise, and has done so.
void RedundantDeviceIsSynchronizingInd();
void RedundDeviceIsSynchronizedInd();
/// The role has changed: announces the device at once.
void RestartHSEAnnunciation();

// The partner's requests.
void RedundLocalSetAssignInfoReq(const redund::Assignment& assignment);
void RedundLocalClearAssignInfoReq();
void RedundLocalLanPutInfReq(const redund::LanInformation& information);

inline constexpr std::uint8_t RESTORE_AT_START_UP = 255;
inline constexpr std::uint8_t RESTORE_AT_STEADY_STATE = 0;

/// On the STANDBY: takes over the backup images, also before the stack runs. 255 done, 0 refused.
std::uint8_t RestoreHseDatabaseIntoSecondaryDevice(std::uint8_t startUp);
