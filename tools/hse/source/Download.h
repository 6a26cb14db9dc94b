// A strategy's way into a module.
#pragma once

#include "Devices.h"
#include "Strategy.h"

namespace hsehost {

/// Replaces the module's blocks, links and schedule, and ends when the module has stored all of it.
/// A refusal names the line of the strategy. The module's schedule stays stopped then.
void download(const Address& module, const Strategy& strategy);

/// Waits until a power loss no longer undoes what a module has confirmed.
void awaitStorage();

} // namespace hsehost
