// Watches the partner: on the rack, and by its silence.
//
// A partner that has left the rack is gone. One that is silent and still there is not: then the
// cables have failed, and the roles stay.
#pragma once

namespace redund {

/// Called in every pass of "Redundancy".
void RedSynchronismAnalysis();

/// A good frame has come on the serial line.
void serialCableWorks();
/// No good frame has come there for 8 s.
bool serialCableHasFailed();
void forgetSerialFailure();

} // namespace redund
