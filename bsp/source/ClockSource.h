// The clock as the scheduler drives it.
#pragma once

#include <bsp/Kernel.h>

#include <ctime>

namespace kernel {

bool clockJumps();
void jumpTo(Time time); ///< jumping time only; never back
/// Before a wait with a time-out, which the readings so far must not shorten.
void forgetReadings();
/// The host's monotonic time at which the module's clock shows `time`.
timespec hostTime(Time time);

} // namespace kernel
