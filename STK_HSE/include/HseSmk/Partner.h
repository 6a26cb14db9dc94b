// What the hot-standby redundancy tells the stack, from any thread. Before the stack runs only the
// images can be taken over. Its answers to the stack's own requests come through
// <Redund/PartnerCommands.h>.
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

/// Whether the stack is still to be built from its images. The numbers are the log's.
enum class HseRestore : std::uint8_t { SteadyState = 0, StartUp = 255 };

/// On the STANDBY: takes over the backup images. False when they cannot be this module's.
bool RestoreHseDatabaseIntoSecondaryDevice(HseRestore moment);
