/*
 * Plays a module that is worked through a window of 64 bytes. Writes just store bytes until 0xFF
 * goes to START, which runs the command lying in COMMAND, so command and data must be in place
 * before. Commands load or read back the configuration of one half, or measure all channels by
 * what both halves hold.
 */
#include "TemperatureModule.h"

#include "Bytes.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace backplane {
namespace {

enum Offset : std::uint8_t {
    ANSWER = 0,
    COMMAND = 1,
    FAULTS = 2,
    REPORT = 3,
    DATA = 4,
    CHECK_OF_VALUES = 36,
    CHECK_OF_CONFIGURATION = 56,
    START = 62,
};

constexpr std::uint8_t SEND_VALUES = 0x93;
constexpr std::uint8_t SEND_HALF[] = {0x50, 0x5F};
constexpr std::uint8_t TAKE_HALF[] = {0x60, 0x6F}; ///< as a report: the half is lost

constexpr std::size_t CHANNEL_BYTES = 13, UNIT_BYTE = 4;

std::uint8_t checkOf(const std::uint8_t* first, const std::uint8_t* end) {
    return std::accumulate(first, end, std::uint8_t{0}, std::bit_xor<std::uint8_t>());
}

/// From a signal to the unit that a channel is configured for.
struct Conversion {
    std::uint8_t code;
    Unit signal;
    double factor, offset;
};
constexpr Conversion CONVERSIONS[] = {
    {1, Unit::Celsius, 1.8, 32},     // Fahrenheit
    {2, Unit::Celsius, 1, 0},        //
    {3, Unit::Celsius, 1, 273.15},   // Kelvin
    {4, Unit::Celsius, 1.8, 491.67}, // Rankine
    {11, Unit::Millivolt, 1, 0},     //
    {21, Unit::Ohm, 1, 0},           //
};

// Gives nothing for a broken sensor, an unknown unit code, or a code meant for another kind of
// signal. A sensor at 20 Celsius with code 1 gives 20 * 1.8 + 32 = 68.
std::optional<double> measured(const TemperatureModule::Sensor& sensor, std::uint8_t unitCode) {
    const auto* conversion = std::ranges::find(CONVERSIONS, unitCode, &Conversion::code);
    if (sensor.broken || conversion == std::end(CONVERSIONS) || conversion->signal != sensor.unit)
        return std::nullopt;
    return sensor.value * conversion->factor + conversion->offset;
}

} // namespace

void TemperatureModule::powerOn() {
    constexpr double ROOM_TEMPERATURE = 20;
    sensors.fill({ROOM_TEMPERATURE, Unit::Celsius, false});
}

std::uint8_t TemperatureModule::read(std::uint8_t offset) {
    // A loss goes out only while the report byte is 0, so the controller has to clear that byte
    // before it can learn of the other half.
    if (offset == REPORT && _window[REPORT] == 0)
        reportLoss();
    return _window[offset];
}

void TemperatureModule::write(std::uint8_t offset, std::uint8_t value) {
    _window[offset] = value;
    if (offset == START && value == 0xFF)
        execute();
}

void TemperatureModule::reportLoss() {
    for (std::size_t half = 0; half < _halves.size(); ++half) {
        if (_halves[half].configured || _halves[half].lossReported)
            continue;
        // One loss per call, and each half once until configure() resets its flags.
        _halves[half].lossReported = true;
        _window[REPORT] = _window[ANSWER] = TAKE_HALF[half];
        return;
    }
}

void TemperatureModule::execute() {
    // The echo comes before the command runs, because configure() replaces it with 0 when it
    // refuses the data.
    const std::uint8_t command = _window[ANSWER] = _window[COMMAND];
    if (command == SEND_VALUES)
        measure();
    for (std::size_t half = 0; half < _halves.size(); ++half) {
        if (command == TAKE_HALF[half])
            configure(_halves[half]);
        if (command == SEND_HALF[half])
            readBack(_halves[half]);
    }
    // A further START without a new command then finds 0, which matches no command.
    _window[COMMAND] = 0;
}

/// A channel without configuration has no unit, and fails.
void TemperatureModule::measure() {
    _window[FAULTS] = 0;
    std::uint8_t* next = &_window[DATA];
    for (std::size_t channel = 0; channel < sensors.size(); ++channel) {
        const auto& configuration = _halves[channel / 4].configuration;
        // Channel 5 is the second of the second half: its unit stands at byte 1 * 13 + 4 = 17 of
        // that configuration.
        const std::optional<double> value =
            measured(sensors[channel], configuration[channel % 4 * CHANNEL_BYTES + UNIT_BYTE]);
        if (!value)
            _window[FAULTS] |= static_cast<std::uint8_t>(1 << channel);
        // A failed channel still gets a 0, so that the values after it keep their places.
        next = putFloat(next, value.value_or(0));
    }
    // The flag counts as 1 here and flips the lowest bit of a correct check byte.
    _window[CHECK_OF_VALUES] = checkOf(&_window[DATA], next) ^ wrongCheckByte;
}

/// A damaged configuration is reported like a lost one.
void TemperatureModule::configure(Half& half) {
    // The old configuration goes even when the new one turns out damaged, and the cleared flags
    // let reportLoss() name this half again.
    half = {};
    half.configured = checkOf(&_window[DATA], &_window[CHECK_OF_CONFIGURATION]) ==
                      _window[CHECK_OF_CONFIGURATION];
    if (half.configured)
        std::copy_n(&_window[DATA], half.configuration.size(), half.configuration.begin());
    else
        _window[ANSWER] = 0;
}

void TemperatureModule::readBack(const Half& half) {
    std::ranges::copy(half.configuration, &_window[DATA]);
    // Spoils only the copy in the window; the half goes on measuring by the configuration it was
    // given.
    _window[DATA] ^= alteredReadBack;
}

} // namespace backplane
