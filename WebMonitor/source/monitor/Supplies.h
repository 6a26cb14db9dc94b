// The cells of the power supply page.
#pragma once

#include <rackio/MeasuringSupply.h>

#include <optional>
#include <string>

namespace web {

/// A cell in the colour of the rack's voltage.
std::string rackCell(unsigned rack);

/// A measurement of the supply at that position of `ps_setup`, or else where it is. Asks it.
std::string supplyField(unsigned position, std::optional<SupplyMeasurement> measurement);

} // namespace web
