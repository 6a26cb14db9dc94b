// A strategy's way into a module.
#pragma once

#include "talk/Devices.h"
#include "text/Strategy.h"

namespace hsehost {

/// The exit code when a download has failed and the module is not as it was.
constexpr int UNFINISHED = 2;

/// Makes the module's blocks, links and schedule those of the strategy, and ends when the module
/// has stored all of it. A refusal names the line of the strategy. If the module does not go on as
/// before, the failure says so and has the code `UNFINISHED`.
void download(const Address& module, const Strategy& strategy);

/// Waits until a power loss no longer undoes what a module has confirmed by `confirmed`.
void awaitStorage(Clock::time_point confirmed = Clock::now());

} // namespace hsehost
