// Shows a module's alarms and events on a person's screen.
#pragma once

#include "talk/Requests.h"

namespace hsehost {

/// Prints the active alarms that a host has confirmed, then the alerts that the module sends to the
/// group, and confirms each, until Ctrl-C.
void showAlerts(const Address& module);

} // namespace hsehost
