// The words in which the I/O server, the ladder engine and the function blocks speak about the
// rack: module types, clients, configuration errors and channel numbers.
#pragma once

#include <cstdint>
#include <iterator>

inline constexpr std::uint8_t IO_RACKS = 16;
inline constexpr std::uint8_t IO_SLOTS = 8; ///< addressable per rack; slot 7 is the power supply's
/// Slots of a local rack. Tables of local modules are indexed rack x 4 + slot.
inline constexpr std::uint8_t IO_LOCAL_SLOTS = 4;

constexpr bool inRack(std::uint8_t rack, std::uint8_t slot) {
    return rack < IO_RACKS && slot < IO_SLOTS;
}

/// The type of the module in a rack slot.
enum IOType : std::uint8_t {
    IO_NONE = 0, ///< no module
    IO_NOIO = 1, ///< declared as not used
    IO_8DI = 2,
    IO_16DI = 3,
    IO_8DO = 4,
    IO_16DO = 5,
    IO_8DI4DO = 6,
    IO_8AI = 7,
    IO_4AO = 8,
    IO_8TEMP = 9,
    IO_16PUL = 10,
    IO_8HARTIN = 11,
    IO_8HARTOUT = 12,
    IO_16DI_IOR = 13, // those behind the remote-I/O scanner
    IO_16DO_IOR = 14,
    IO_8AI_IOR = 15,
    IO_8AO_IOR = 16,
    IO_TYPES, ///< their number: every table with a row for each has to have so many
};

constexpr bool isHartType(std::uint8_t type) {
    return type == IO_8HARTIN || type == IO_8HARTOUT;
}
inline constexpr const char* IO_TYPE_NAMES[] = {
    "none",  "NoIO",  "8DI",     "16DI",     "8DO",      "16DO",     "8DI4DO",  "8AI",    "4AO",
    "8Temp", "16Pul", "8HartIn", "8HartOut", "16DI_IOR", "16DO_IOR", "8AI_IOR", "8AO_IOR"};
static_assert(std::size(IO_TYPE_NAMES) == IO_TYPES);

enum IODirection : std::uint8_t {
    IO_INPUT = 0,
    IO_OUTPUT = 1,
    IO_MIXED = 2,
    IO_NO_DIRECTION = 255
};

/// Who uses a module or a point.
enum IOClient : std::uint8_t { IO_LADDER = 1, IO_BLOCKS = 2, IO_BOTH = 3 };
using IOClients = std::uint8_t; ///< a set of them, as their sum

/// Configuration error of a rack slot.
enum ErrorModule : std::uint8_t {
    NoErr = 0,
    SlotUsedLadder = 1,
    PointUsedLadder = 2,
    TempUsedLadder = 3,
    SlotUsedBlock = 4,
    PointUsedBlock = 5,
    TempUsedBlock = 6,
    TooManyHartModules = 7,
};

/// Point number that names a whole group.
inline constexpr std::uint8_t IO_WHOLE_GROUP = 9;
/// The one that names a whole module, where an error is recorded.
inline constexpr std::uint8_t IO_WHOLE_MODULE = 255;

/// A `CHANNEL` number taken apart: rack x 1000 + slot x 100 + group x 10 + point. The parts of a
/// number from outside may lie beyond the rack: check them with inRack() before use.
struct IOChannel {
    std::uint8_t rack;
    std::uint8_t slot;
    std::uint8_t group;
    std::uint8_t point;

    constexpr explicit IOChannel(std::uint16_t number)
        : rack(static_cast<std::uint8_t>(number / 1000)),
          slot(static_cast<std::uint8_t>(number / 100 % 10)),
          group(static_cast<std::uint8_t>(number / 10 % 10)),
          point(static_cast<std::uint8_t>(number % 10)) {}

    constexpr bool inRack() const { return ::inRack(rack, slot); }
};
