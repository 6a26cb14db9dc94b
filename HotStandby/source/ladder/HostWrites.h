// What hosts and Modbus masters write into the ladder's data of one module gets into both, and
// stays there.
//
// The ACTIVE always writes first. So an image of the dynamic data holds every write that has
// reached the STANDBY before its first segment; the STANDBY does the later ones again after it.
//
// What the ACTIVE has written and the STANDBY has not confirmed is owed to it: the ACTIVE sends the
// present values, one at a time, as soon as the two exchange data. That needs no transfer of the
// static values, which would interrupt the synchronisation with every write.
#pragma once

#include "ladder/DatumSet.h"
#include "link/Frame.h"
#include <Redund/Redundancy.h>

namespace redund {

/// The datum has just been written in this module.
void noteHostsWrite(const ladder::Datum& datum);

// --- on the ACTIVE -------------------------------------------------------------------------------

/// Sends a supervision write that has just been noted. False when it is owed instead.
bool mirrorWrite(const Write1131& write);
/// Sends the next write that is owed, in every pass of "Redundancy".
void sendOwedWrite();
/// What has just been written in a synchronised pair. The writer empties it before its next kernel
/// call: it sends the data itself, or makes them owed.
extern DatumSet unsentWrites;
extern DatumSet owedWrites;
/// Those that the STANDBY has not confirmed in time. A cable that is plugged in again may bring it
/// such a write after a later one. A confirmation for which nobody waits any more tells of that:
/// then they are owed again.
extern DatumSet overdueWrites;
/// Whether the STANDBY has still to confirm any.
bool owesWrites();
/// Empties unsentWrites of a write that has come from the STANDBY, which may miss the answer. No
/// image brings it the static values, so those are owed.
void giveStaticValuesBack();

// --- on the STANDBY ------------------------------------------------------------------------------

/// Leaves a supervision write to the ACTIVE. False without one, while that has other tags, and when
/// the slot stays full.
bool forwardWrite(const Write1131& write);
/// The writes that an image lacks are those since its beginning. They are done again after it.
void imageBegins();
void imageHasArrived();
void redoRecentWrites();

// --- on both -------------------------------------------------------------------------------------

/// A supervision write or its confirmation has arrived. In the receive threads, one at a time.
void Red1131CmdsServicesTreatment(const RedSyncFrame& frame);

} // namespace redund
