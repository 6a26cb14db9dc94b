// The four alert objects, each of which carries one alert at a time, as the rest of the shell sees
// them.
#pragma once

#include "dictionary/Objects.h"

namespace shell {

// What was sent last.
extern AnalogAlert analogAlert;
extern DiscreteAlert discreteAlert;
extern UpdateAlert updateAlert;
extern DeviceStatusAlert deviceStatusAlert;

/// The OD index of the VCR for each alert object; 0 for none.
using AlertVcrs = std::array<std::uint16_t, ALERT_OBJECTS.count>;
/// After links changed. What was on its way through another VCR than the present one is sent anew.
void routeAlerts(const AlertVcrs& vcrs);

/// Whether the block has something to tell that can be sent now.
bool hasAlerts(std::uint8_t slot);
/// In "SEND_IR": sends whatever alerts wait and have an object.
void FbsAlertReport();
/// Once a second: sends again what was not confirmed in time, and what no execution brought up.
void FbsAlertTimeout();
/// A host confirms the alert that it got from an object under that number.
Refusal FbsFmsAlertAckInd(std::uint32_t index, std::uint32_t eventNumber);

} // namespace shell
