// The module bus of a shared rack belongs to one module. The STANDBY waits behind the ACTIVE, so
// the bus passes on at once and the fail line stays up when the ACTIVE goes.
#pragma once

namespace redund {

/// Asks for the bus, and keeps the answer in ucAbleToAccessIMB.
bool acquireBus();
/// Gives it up and asks again.
void queueForBus();
/// Gives it up for good.
void releaseBus();

/// For a STANDBY: takes the bus if that has passed on to it.
bool inheritBus();
/// For a STANDBY that hears the ACTIVE: hands the bus over if it has got it.
void leaveBusToActive();

} // namespace redund
