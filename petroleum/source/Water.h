// The volume correction of produced water, from its density at the base temperature in kg/m³.
#pragma once

#include "Range.h"
#include <petroleum/Tables.h>

namespace petroleum {

/// Both begin at a base temperature, which may have been given in another unit.
constexpr Range<float> kWaterFahrenheit{60 - TEMPERATURE_TOLERANCE, 280 + TEMPERATURE_TOLERANCE};
constexpr Range<float> kWaterCelsius{15 - TEMPERATURE_TOLERANCE, 138 + TEMPERATURE_TOLERANCE};

FinalForm tab6Water;  ///< to 60 °F
FinalForm tab54Water; ///< to 15 °C
FinalForm tab60Water; ///< to 20 °C

} // namespace petroleum
