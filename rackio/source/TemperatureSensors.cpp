// The sensors and units that a temperature module knows, and their codes on the bus.

#include <rackio/Temperature.h>

#include <algorithm>

namespace {

// One unit and its code. The two conversions below search this table, one by unit and one by code,
// and answer 0 when no row matches, so no row may have the code 0.
struct UnitRow {
    TemperatureUnit unit;
    std::uint8_t code;
};
constexpr UnitRow UNITS[] = {
    {FAHRENHEIT, 1}, {CELSIUS, 2}, {KELVIN, 3}, {RANKINE, 4}, {MILLIVOLT, 11}, {OHM, 21},
};

constexpr TempSensor ksTempSensorRange[] = {
    // resistance thermometers
    {1, CELSIUS, 3, {-270, 270}, {-20, 250}},
    {2, CELSIUS, 3, {-320, 320}, {-50, 270}},
    {3, CELSIUS, 3, {-1050, 1050}, {-200, 850}},
    {4, CELSIUS, 3, {-1050, 1050}, {-200, 850}},
    {5, CELSIUS, 3, {-270, 270}, {-200, 450}},
    {6, CELSIUS, 3, {-850, 850}, {-200, 600}},
    {7, CELSIUS, 3, {-800, 800}, {-200, 600}},
    // resistances
    {51, OHM, 3, {0, 100}, {0, 100}},
    {52, OHM, 3, {0, 400}, {0, 400}},
    {53, OHM, 3, {0, 2000}, {0, 2000}},
    // thermocouples
    {151, CELSIUS, 2, {-1600, 1600}, {100, 1800}},
    {152, CELSIUS, 2, {-1100, 1100}, {-100, 1000}},
    {153, CELSIUS, 2, {-900, 900}, {-150, 750}},
    {154, CELSIUS, 2, {-1550, 1550}, {-200, 1350}},
    {155, CELSIUS, 2, {-1400, 1400}, {-100, 1300}},
    {156, CELSIUS, 2, {-1750, 1750}, {0, 1750}},
    {157, CELSIUS, 2, {-1750, 1750}, {0, 1750}},
    {158, CELSIUS, 2, {-600, 600}, {-200, 400}},
    {159, CELSIUS, 2, {-1100, 1100}, {-200, 900}},
    {160, CELSIUS, 2, {-800, 800}, {-200, 600}},
    // voltages
    {201, MILLIVOLT, 2, {-6, 22}, {-6, 22}},
    {202, MILLIVOLT, 2, {-10, 100}, {-10, 100}},
    {203, MILLIVOLT, 2, {-50, 500}, {-50, 500}},
};

// Converts a limit from a Celsius row of the sensor table: 250 becomes 482 in Fahrenheit. A unit
// without its own case, such as OHM, gets the value back unchanged.
float fromCelsius(float celsius, std::uint16_t unit) {
    switch (unit) {
    case FAHRENHEIT:
        return celsius * 9.0f / 5.0f + 32.0f;
    case KELVIN:
        return celsius + 273.2f;
    case RANKINE:
        return celsius * 9.0f / 5.0f + 491.67f;
    default:
        return celsius;
    }
}

} // namespace

std::uint8_t ConvertTempUnit(std::uint16_t unit) {
    const auto* row = std::ranges::find(UNITS, unit, &UnitRow::unit);
    return row == std::end(UNITS) ? 0 : row->code;
}

std::uint16_t unitOfTempCode(std::uint8_t code) {
    const auto* row = std::ranges::find(UNITS, code, &UnitRow::code);
    return row == std::end(UNITS) ? 0 : row->unit;
}

const TempSensor* findTempSensor(std::uint8_t code) {
    const auto* sensor = std::ranges::find(ksTempSensorRange, code, &TempSensor::code);
    return sensor == std::end(ksTempSensorRange) ? nullptr : sensor;
}

// Cuts range in place to the limits of the sensor and tells whether it fitted already. For sensor
// 51, {-5, 80} becomes {0, 80} and the result is false.
bool FBTempLimitRange(std::uint8_t code, std::uint8_t connection, TempRange& range,
                      std::uint16_t unit) {
    const TempSensor* sensor = findTempSensor(code);
    // Without a row there are no limits to hold the range to: it stays as it came and counts as
    // fitting.
    if (!sensor)
        return true;
    TempRange limits = connection == 1 ? sensor->differential : sensor->limits;
    // Only Celsius rows are converted; ohm and millivolt limits are compared as they stand in the
    // table, whatever unit the caller gives.
    if (sensor->unit == CELSIUS)
        limits = {fromCelsius(limits.low, unit), fromCelsius(limits.high, unit)};
    // Both tests are written so that a NaN fails them and is replaced by the limit.
    const bool lowFits = range.low >= limits.low, highFits = range.high <= limits.high;
    range = {lowFits ? range.low : limits.low, highFits ? range.high : limits.high};
    return lowFits && highFits;
}
