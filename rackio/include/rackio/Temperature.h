// What the two clients need to configure a temperature module: its sensors and units, and the list
// of commands that the module scan sends for them.
//
// A module that both clients use is configured by the blocks. The ladder's configuration should be
// the same.
#pragma once

#include <rackio/BlocksImage.h>
#include <rackio/LadderRecords.h>

#include <cstdint>
#include <optional>
#include <span>

// --- sensors and units ---------------------------------------------------------------------------

/// FF unit codes that a channel can measure in.
enum TemperatureUnit : std::uint16_t {
    KELVIN = 1000,
    CELSIUS = 1001,
    FAHRENHEIT = 1002,
    RANKINE = 1003,
    MILLIVOLT = 1243,
    OHM = 1281,
};
/// The module's code of the unit, and back; 0 for a unit that it does not know.
std::uint8_t ConvertTempUnit(std::uint16_t unit);
std::uint16_t unitOfTempCode(std::uint8_t code);

struct TempRange {
    float low, high;
};

struct TempSensor {
    std::uint8_t code;
    TemperatureUnit unit;    ///< of its limits; with CELSIUS it measures in every temperature unit
    std::uint8_t connection; ///< the usual one, and the highest that it can have
    TempRange differential;  ///< its limits with connection 1
    TempRange limits;        ///< with the others

    bool measuresIn(std::uint16_t other) const {
        return unit == CELSIUS ? other >= KELVIN && other <= RANKINE : other == unit;
    }
};
/// Null for a code that names no sensor.
const TempSensor* findTempSensor(std::uint8_t code);

/// Brings a range, in `unit`, within the sensor's limits; true when it was there. An end that is no
/// number becomes the limit. A code without a sensor has no limits.
bool FBTempLimitRange(std::uint8_t sensor, std::uint8_t connection, TempRange& range,
                      std::uint16_t unit);

// --- commands ------------------------------------------------------------------------------------

/// The commands that give the module the configuration of channels 0 to 3, and 4 to 7.
inline constexpr std::uint8_t TEMP_DOWNLOAD[2] = {0x60, 0x6F};

using TempCommands = std::span<std::uint8_t, 4>; ///< the oldest first; 0 is a free place
/// A command that is the last one already is not queued again, and a full list takes none.
void PutCmdTemp(std::uint8_t command, TempCommands pending);
/// Takes the oldest command.
std::optional<std::uint8_t> GetCmdTemp(TempCommands pending);
/// The list then holds the downloads of both halves and nothing else.
void queueTempConfiguration(TempCommands pending);

// --- the two clients' configurations -------------------------------------------------------------

enum TempComparison : std::uint8_t { TEMP_DIFFERENT = 0, TEMP_EQUAL = 1, TEMP_ONE_SIDE = 2 };
/// The damping does not count. A side that is absent is null.
TempComparison IOSchkTempCfg(const ImageTemp* blocks, const STemperatureIn* ladder);
