// The three messages in which a module describes itself to its partner.
#pragma once

#include "link/Frame.h"
#include "state/Records.h"

namespace redund {

enum DiagService : std::uint8_t { DIAG_IDENTITY = 1, DIAG_ANALYSIS = 2, DIAG_STATUS = 3 };

// Each message takes fields from more than one of a side's records.

RedSyncFrame packDiag(DiagService service, const Side& from);
/// False, and nothing is changed, for an unknown service and a message that is too short.
bool unpackDiag(const RedSyncFrame& frame, const Side& into);

/// Sends this module's identity or configuration analysis, unless the last one is still waiting.
/// An indication gets the next number; an analysis that is sent clears ucCA_Pending.
void PackRedDIMsgs(DiagService service);

/// Treats the oldest of the messages that have arrived, if any.
void DiagServicesTreatment();

} // namespace redund
