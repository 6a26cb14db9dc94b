// The mirror: compares the configuration with the partner's, application by application, and
// transfers what differs. This is what the link layer and the roles ask of it.
#pragma once

#include "link/Frame.h"
#include "state/Records.h"

#include <cstdint>

namespace redund {

/// Once, before the threads run.
void startMirror();
/// Of the layouts of all that travels as raw bytes: modules that differ in it make no pair.
std::uint32_t mirroredLayoutFingerprint();
/// In every pass: keeps in the own identity what this module would lose as a STANDBY.
void noteContent();
/// Whether this module has a schedule of blocks.
bool runsBlocks();
/// The HSE stack has been started.
void endOfInitHseStack();

/// Chooses and sends this pass's message: identity, configuration analysis or a segment.
void RedServicesMachine();
/// Between two passes: the next segment, if its slot is free.
void sendNextSegment();
/// The partner's configuration analysis has arrived in partner.analysis.
void treatConfigurationAnalysis();
/// A segment has arrived. In the receive threads, one at a time.
void DbServicesTreatment(const RedSyncFrame& segment);

/// Abandons every transaction, the ladder's too, and frees their slots.
void ReinitAll_TransactionControls();
void RedResetDataSegStats();

/// A partner has been found, and the role towards it is taken next.
void mirrorFindsPartner();
/// Forgets transfers, counters and statistics.
void mirrorLosesPartner();
/// This STANDBY is about to become ACTIVE and has asked for the bus. Reads the inputs, rebuilds
/// what does not travel, and starts the round over the blocks.
void mirrorTakesOver();
/// This module gives up its role; its transactions have been abandoned.
void mirrorStepsDown();

} // namespace redund
