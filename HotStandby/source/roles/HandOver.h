// A planned change of roles: a host asks for it, or the partner is the better module.
//
// The ACTIVE sends what has changed, without pauses. Then ladder and blocks rest between two
// macrocycles, the outputs hold, and it sends the last changes and asks its partner what that has
// got. If that is all, it steps down in that moment; the STANDBY sees two of its kind and takes
// over. If it is not, or no answer comes, nothing has changed.
#pragma once

namespace redund {

/// A host asks. The stack gets the answer within 5 s.
void requestHandOver();
/// Called in every pass of "Redundancy", and between two when something has been sent or has come.
void proceedWithHandOver();
/// While it lasts the partner must not miss anything: what has changed is urgent, the rest waits.
bool isHandingOver();

/// On the STANDBY: tells the ACTIVE what has arrived, if that has asked.
void reportDelivery();

} // namespace redund
