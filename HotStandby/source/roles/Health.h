// Which module of a synchronised pair is the better one, and the switch-over that follows.
//
// The ACTIVE holds the best condition. When it has been worse than its partner for so long that
// this would have told of the same loss, it gives that up, and names the reason; the STANDBY sees
// the reason and takes the best condition; the ACTIVE sees that and steps down; the STANDBY sees
// two of its kind and takes over.
#pragma once

#include <cstdint>

namespace redund {

/// Called once, before the threads run.
void startHealthAnalysis();
/// Called in every pass of "Redundancy".
void RedEvaluateInterfaces();
/// A STANDBY does not take over within 6 s of the last change, so the ACTIVE must not step down.
bool rolesMayChange();
/// The partner is the better module, and this one has given up.
bool NoBestConditions();
/// The partner's status object has arrived.
void RedSOStateMachine();

void forgetEthernetFailures();

} // namespace redund
