// Every conversion goes through its reference unit: kelvin, inches of water, kg/m³.

#include <petroleum/Units.h>

#include <algorithm>
#include <optional>

namespace petroleum {
namespace {

constexpr float ICE_POINT = 273.15f;       // in kelvin
constexpr float ZERO_FAHRENHEIT = 459.67f; // in degrees Rankine
constexpr float KELVIN_PER_RANKINE = 0.5555556f;
constexpr float RANKINE_PER_KELVIN = 1.8f;

constexpr double API_SCALE = 141360.2; // 141.5 times the density of water
constexpr float API_OFFSET = 131.5f;

struct PressureUnit {
    Unit code;
    float perInchOfWater;
};

constexpr PressureUnit kPressureUnits[] = {
    {1130, 248.642f},          // Pa
    {1132, 0.000248642f},      // MPa
    {KILOPASCAL, 0.248642f},   //
    {BAR, 0.00248642f},        //
    {1138, 2.48642f},          // mbar
    {1139, 1.86497f},          // torr
    {ATMOSPHERE, 0.00245391f}, //
    {PSI, 0.0360625f},         //
    {G_PER_CM2, 2.53545f},     //
    {1145, 0.00253545f},       // kg/cm²
    {1147, 0.998205f},         // inH2O at 4 °C
    {1148, 1.0f},              // inH2O at 68 °F
    {1150, 25.3545f},          // mmH2O at 4 °C
    {1151, 25.4f},             // mmH2O at 68 °F
    {1154, 0.0833333f},        // ftH2O at 68 °F
    {1156, 0.0734241f},        // inHg at 0 °C
    {1158, 1.86497f},          // mmHg at 0 °C
};

std::optional<float> pressureFactor(Unit unit) {
    const auto found = std::ranges::find(kPressureUnits, unit, &PressureUnit::code);
    if (found == std::ranges::end(kPressureUnits))
        return std::nullopt;
    return found->perInchOfWater;
}

std::optional<float> toKelvin(float value, Unit from) {
    switch (from) {
    case KELVIN:
        return value;
    case CELSIUS:
        return value + ICE_POINT;
    case FAHRENHEIT:
        return (value + ZERO_FAHRENHEIT) * KELVIN_PER_RANKINE;
    case RANKINE:
        return value * KELVIN_PER_RANKINE;
    }
    return std::nullopt;
}

std::optional<float> toKgPerM3(float value, Unit from) {
    switch (from) {
    case KG_PER_M3:
        return value;
    case DEGREES_API:
        return static_cast<float>(API_SCALE / (value + API_OFFSET));
    case RELATIVE_DENSITY:
        return static_cast<float>(value * WATER_DENSITY);
    }
    return std::nullopt;
}

} // namespace

float conv_temp_value(float value, Unit from, Unit to) {
    if (const auto kelvin = toKelvin(value, from)) {
        switch (to) {
        case KELVIN:
            return *kelvin;
        case CELSIUS:
            return *kelvin - ICE_POINT;
        case FAHRENHEIT:
            return *kelvin * RANKINE_PER_KELVIN - ZERO_FAHRENHEIT;
        case RANKINE:
            return *kelvin * RANKINE_PER_KELVIN;
        }
    }
    return value;
}

float conv_press_value(float value, Unit from, Unit to) {
    const auto source = pressureFactor(from);
    const auto target = pressureFactor(to);
    return source && target ? value / *source * *target : value;
}

float conv_liquid_density_value(float value, Unit from, Unit to) {
    if (const auto density = toKgPerM3(value, from)) {
        switch (to) {
        case KG_PER_M3:
            return *density;
        case DEGREES_API:
            return static_cast<float>(API_SCALE / *density - API_OFFSET);
        case RELATIVE_DENSITY:
            return static_cast<float>(*density / WATER_DENSITY);
        }
    }
    return value;
}

float temperatureIn(Unit to, float value, Unit from) {
    return from == to ? value : conv_temp_value(value, from, to);
}

float pressureIn(Unit to, float value, Unit from) {
    return from == to ? value : conv_press_value(value, from, to);
}

float densityIn(Unit to, float value, Unit from) {
    return from == to ? value : conv_liquid_density_value(value, from, to);
}

bool isPressureUnit(Unit unit) {
    return pressureFactor(unit).has_value();
}

float DensGetPressureUnitFactor(Unit unit) {
    return pressureFactor(unit).value_or(1.0f);
}

float proportionalDensity(float density, Unit unit) {
    return unit == DEGREES_API ? densityIn(KG_PER_M3, density, unit) : density;
}

float densityAtBase(float observed, Unit unit, float ctl) {
    const float base = proportionalDensity(observed, unit) / ctl;
    return unit == DEGREES_API ? densityIn(unit, base, KG_PER_M3) : base;
}

} // namespace petroleum
