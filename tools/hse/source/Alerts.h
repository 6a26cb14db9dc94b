// A module's alarms and events on a person's screen.
#pragma once

#include "Devices.h"

namespace hsehost {

/// Prints the alerts that the module sends to the group and confirms each, until Ctrl-C.
void showAlerts(const Device& device);

} // namespace hsehost
