// Conversions between the fieldbus's unit codes, in single precision. A code that a conversion does
// not know, as its source or as its target, leaves the value as it is.
#pragma once

#include <cstdint>

namespace petroleum {

using Unit = std::uint16_t;

constexpr Unit KELVIN = 1000;
constexpr Unit CELSIUS = 1001;
constexpr Unit FAHRENHEIT = 1002;
constexpr Unit RANKINE = 1003;

constexpr Unit KG_PER_M3 = 1097;
constexpr Unit G_PER_CM3 = 1100;
constexpr Unit DEGREES_API = 1113;
constexpr Unit RELATIVE_DENSITY = 1599; ///< 60/60 °F

constexpr Unit KILOPASCAL = 1133;
constexpr Unit BAR = 1137;
constexpr Unit ATMOSPHERE = 1140;
constexpr Unit PSI = 1141;
constexpr Unit G_PER_CM2 = 1144;

/// At 60 °F, in kg/m³.
constexpr double WATER_DENSITY = 999.012;

float conv_temp_value(float value, Unit from, Unit to);
float conv_press_value(float value, Unit from, Unit to);
float conv_liquid_density_value(float value, Unit from, Unit to);

/// The same without the last digit that is lost on the way from a unit to itself.
float temperatureIn(Unit to, float value, Unit from);
float pressureIn(Unit to, float value, Unit from);
float densityIn(Unit to, float value, Unit from);

bool isPressureUnit(Unit unit);
/// How many of the unit make one inch of water at 68 °F; 1 for what is no pressure unit.
float DensGetPressureUnitFactor(Unit unit);

/// A density as a number that grows in proportion to it. Degrees API do not: they become kg/m³.
float proportionalDensity(float density, Unit unit);
/// The density at base conditions of a liquid that was observed where its correction is `ctl`.
float densityAtBase(float observed, Unit unit, float ctl);

} // namespace petroleum
