// The machinery of a hot-standby pair.
//
// Two modules share a serial line, their Ethernet links and a rack. They solve which one is ACTIVE,
// make the STANDBY's configuration and data equal to the ACTIVE's, watch each other, and change
// roles when the ACTIVE is gone or the worse of the two.
//
//   state/     the records of both modules, the states, timers and traces
//   link/      frames, slots, the choice of the medium, the DIAG messages
//   roles/     role solving, supervision, switch-over; the start-up and the threads
//   mirror/    comparison and transfer of the configuration and of the blocks' data
//   ladder/    the same for the ladder engine
//   commands/  what hosts ask of one module and both must do
//   console/   prints and test options
//
// Each module describes itself in three records: its identity, its analysis of the configuration,
// and its status. This module's are in `own`, and what it knows of its partner is in `partner`
// (state/Records.h).
//
// The subsystems below ask through <Redund/Redundancy.h>, and so does the start-up.
#pragma once

#include <Platform/SyncPath.h>
#include <Redund/PairStatus.h>

#include <cstdint>
#include <string>

namespace redund {

/// Whether what is kept is a part of a partner's plant, and was never more. Asked before the start:
/// such a module has to start cold, or it would act on that part.
bool holdsOnlyPartOfPlant();

/// From now on this machinery gives the redundancy's answers. Its start-up calls `resumeThreads`
/// for the threads below, and returns when the role is solved.
void connectHotStandby(SyncPath& media, void (*resumeThreads)());

void RedSOTask(std::uintptr_t);  ///< above the others
void RedAppTask(std::uintptr_t); ///< "Redundancy"
void RedRxLinkTask(std::uintptr_t medium);
void RedTxLinkTask(std::uintptr_t);

// For those who show more than the pair status tells. Interface 0 is A, 1 is B.

const char* textOf(RedSyncStatus status);
/// This module's address if it has the role, or else the partner's.
SyncPath::Address RedGetPrimaryIpAddress(std::uint32_t interface);
SyncPath::Address RedGetSecondaryIpAddress(std::uint32_t interface);
std::uint16_t RedGetLocalBadConditions();
std::uint8_t RedGetNoSwitchOvers();
std::uint8_t RedGetNoStandAlones();
/// Clears the statistics. The text tells when that was.
std::string RedResetStats();

} // namespace redund
