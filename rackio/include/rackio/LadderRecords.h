// The ladder engine's records of the rack's modules: where the module scan and the ladder program
// meet.
//
// The engine keeps them in its battery-backed section and gives them their configuration; the scan
// reaches them through the references of a slot (LadderRef.h). They are mirrored to the partner
// module as they are.
#pragma once

#include <Platform/Records.h>

#include <array>
#include <cstddef>
#include <cstdint>

/// Flags of the engine are 32-bit words with the same two values.
inline constexpr std::uint32_t FLAG_OFF = 0;
inline constexpr std::uint32_t FLAG_ON = 0xFF;

/// The kind of rack that a project is made for.
enum TypeOfRack : std::uint32_t { LOCAL_RACK = 1, REMOTE_RACK = 2 };

// --- digital points ------------------------------------------------------------------------------

inline constexpr std::size_t NUM_POINTS = 1024;
inline constexpr std::size_t NUM_LOCAL_GROUPS = 128; ///< the first points: 16 racks x 4 slots x 2
inline constexpr std::size_t REMOTE_GROUP_OFFSET = 896; ///< second copy of the local groups

/// One group of eight digital points. A local group lies at rack x 8 + slot x 2 + group.
struct SPoint {
    std::uint8_t bits; ///< bit n is point n
    std::uint8_t spare[3];
    be32 input;      ///< FLAG_ON: inputs, FLAG_OFF: outputs
    be32 configured; ///< FLAG_ON: the configuration lists the group
};

// --- modules that the program uses through instructions ------------------------------------------
//
// Module codes are rack x 1000 + slot x 100.

struct SChannelScale {
    be16 range;
    std::uint8_t spare[2];
    befloat E0, E100;
};

struct SAnalogIn {
    be16 value[8];
    be16 code;
    std::uint8_t spare[2];
    SChannelScale scale[8];
    std::uint8_t rack, slot;
    std::uint8_t failures; ///< failed reads in a row; of a remote module its bad channels
    std::uint8_t bIsThere; ///< 0 not configured, 1 good, 2 failed
};
static_assert(sizeof(SAnalogIn) == 120 && offsetof(SAnalogIn, failures) == 118);

struct SAnalogOut {
    be16 value[4]; ///< raw, as the module takes them
    be16 code;
    std::uint8_t spare[2];
    SChannelScale scale[4];
    be32 present;
    std::uint8_t rack, slot;
    std::uint8_t spare2[2];
};
static_assert(sizeof(SAnalogOut) == 68 && offsetof(SAnalogOut, present) == 60);

struct SAnalogOutX {
    be16 value[8];
    be16 safeValue[8];
    SChannelScale scale[8];
    befloat safe[8];
    std::uint8_t behaviour[8];
    be16 code;
    std::uint8_t status; ///< bit n: channel n is bad
    std::uint8_t spare;
    be32 present;
    std::uint8_t rack, slot;
    std::uint8_t spare2[2];
};
static_assert(sizeof(SAnalogOutX) == 180 && offsetof(SAnalogOutX, code) == 168);

struct SHart {
    std::uint8_t status[9]; ///< of the eight variables and the loop current
    std::uint8_t spare[3];
    befloat value[9];
    befloat f0, f100;     ///< what 4 and 20 mA stand for
    std::uint8_t VarC[8]; ///< codes of the variables; 0xFF none
    std::uint8_t enabled; ///< not 0: codes and safe behaviour are to be sent to the module
    std::uint8_t sb;      ///< safe behaviour of an output
    std::uint8_t spare2[2];
};
struct SAnalogHart {
    SHart channel[8];
    be16 code;
    std::uint8_t rack, slot;
    std::uint8_t present;
    std::uint8_t failures;
    std::uint8_t status; ///< 0xFF while the module does not answer
    std::uint8_t spare;
};
static_assert(sizeof(SHart) == 68 && sizeof(SAnalogHart) == 552);

struct SConfigTemp {
    std::uint8_t Damping;
    std::uint8_t SensorClass;
    std::uint8_t Connection;
    std::uint8_t BurnoutSt;
    std::uint8_t EngUnit;
    std::uint8_t spare[3];
    befloat fLowRange, fHighRange;
};
struct STemperatureIn {
    be16 code;
    std::uint8_t served;
    std::uint8_t notReady;
    SConfigTemp channel[8];
    std::uint8_t pending[4];  ///< commands for the module, 0 is free
    std::uint8_t differs[2];  ///< not 0: the module has not that half of the configuration
    std::uint8_t failed;      ///< bit n: channel n
    std::uint8_t configuring; ///< not 0: no values are read until the commands have been sent
    befloat value[8];
    std::uint8_t rack, slot;
    std::uint8_t spare[2];
    be32 present;
};
static_assert(sizeof(STemperatureIn) == 180 && offsetof(STemperatureIn, value) == 140);

/// Whether a pulse channel's reader has taken its sums.
enum PulsesTaken : std::uint8_t {
    PULSES_NEW = 0,
    PULSES_TAKEN = 1,
    PULSES_OFFERED = 2, ///< to the pass of the program that runs
};
struct SPulseChannel {
    be32 HI, LO, P;
    be16 count;
    be16 untimed;       ///< further pulses, which came while nobody read the module's counter
    be32s elapsed;      ///< ms in which the others were counted
    std::uint8_t taken; ///< PulsesTaken
    std::uint8_t spare2;
    be16 state;
};
struct SDataPulse {
    be16 code;
    std::uint8_t rack, slot;
    std::uint8_t spare[4];
    SPulseChannel channel[16]; ///< group x 8 + channel
    befloat rates[16][20];
    be32 present;
    std::uint8_t ratePosition[16];
    std::uint8_t rateCount[16];
};
static_assert(sizeof(SDataPulse) == 1708 && offsetof(SDataPulse, present) == 1672);

// --- finding a module ----------------------------------------------------------------------------

/// Whether the record stands for a module. An empty one has the code of rack 0, slot 0.
template <typename Record>
bool isPresent(const Record& module) {
    return module.present != 0;
}
inline bool isPresent(const SAnalogIn& module) {
    return module.bIsThere != 0;
}

/// The table's record of the module with that code; null when there is none.
template <typename Record, std::size_t Size>
Record* findModule(std::array<Record, Size>& table, std::uint32_t code) {
    for (Record& module : table)
        if (module.code == code && isPresent(module))
            return &module;
    return nullptr;
}
