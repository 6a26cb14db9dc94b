// What the users of a rack share: the contents of the rack file.
//
// Every user maps the file and holds the lock in it while it looks or changes something. The lock
// is robust: when its holder dies, the next one gets it, and no change takes more than independent
// bytes and counters, so whatever the dead one left is a possible state of a rack. A full disk can
// keep the system from marking the death in the file, and a copy may have a lock that was held: so
// whoever opens the file alone makes the lock anew.
//
// A controller module is recognised as running by a lock on a byte of the file that the system
// takes away with the process. What the module asked for is dropped when somebody next looks.
#pragma once

#include "HartModule.h"
#include "RemoteIo.h"
#include "SupplyModule.h"
#include "TemperatureModule.h"
#include <backplane/Rack.h>

#include <array>
#include <cstdint>
#include <memory>
#include <pthread.h>
#include <string>

namespace backplane {

/// Pulses that come at a steady rate.
struct PulseSource {
    double hertz;
    double fraction; ///< of the next pulse
    double since;    ///< seconds of the host's monotonic clock
};

/// One module with what its registers and terminals hold. A member means something for the types
/// that have it.
struct Module {
    ModuleType type;
    bool silent;
    bool noisy;
    std::uint8_t points[2];  ///< discrete inputs or outputs of each group
    std::uint16_t analog[8]; ///< converter counts of the inputs, or of the outputs in force
    std::uint16_t pulses[16];
    PulseSource sources[16];

    // A transfer under way.
    std::uint16_t staged[4]; ///< outputs not in force yet
    std::uint8_t first;      ///< first byte of an output's pair
    bool halfWritten;
    std::uint8_t secondByte; ///< of the value whose first one was read

    TemperatureModule temperature;
    CardPair pair;
    HartModule hart;
    SupplyModule supply;
};

struct ControllerPosition {
    bool plugged;
    std::uint8_t failLine; ///< its fail-line register, on a shared rack also its bus request
    bool forceLed;
    std::uint8_t inbox; ///< the partner's last message
    bool inboxNew;
};

struct SharedRack {
    char magic[8];
    std::uint32_t layout;
    char boot[40]; ///< the host's start in which the lock was made
    pthread_mutex_t lock;

    Kind kind;
    std::uint8_t revision;
    std::uint8_t boardVersion;
    bool failLineUp;
    std::uint32_t failLineFalls;
    std::uint8_t busHolder; ///< 0 nobody, else the controller's number
    std::array<ControllerPosition, 2> controllers;
    std::array<Supply, RACKS> supplies;
    std::array<std::array<Module, SLOTS>, RACKS> modules;
    RemoteIo remote;

    std::uint64_t writes;
    std::array<TracedWrite, 4096> trace; ///< write n stands at n modulo the size
};

/// A user's hold on the rack file.
class Mapping {
public:
    static std::unique_ptr<Mapping> open(const std::string& path, std::string& error);
    ~Mapping();

    /// Takes the position of a controller for this mapping; false when another one has it.
    bool takeController(unsigned index);
    /// Whether a running module has the position.
    bool controllerRuns(unsigned index) const;

    SharedRack& shared() const { return *_shared; }

private:
    Mapping(int file, SharedRack* shared) : _file(file), _shared(shared) {}

    int _file;
    SharedRack* _shared;
    unsigned _own = 2; ///< the position taken, 2 for none
};

/// Holds the rack's lock for its life.
class Access {
public:
    explicit Access(const Mapping& mapping);
    ~Access();
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;

    SharedRack* operator->() const { return &_mapping.shared(); }
    SharedRack& operator*() const { return _mapping.shared(); }

    /// Drops what controllers that no longer run had asked for, and settles who holds the bus and
    /// whether the fail line is up.
    void settle();

private:
    const Mapping& _mapping;
};

// --- how the modules behave (Modules.cpp) --------------------------------------------------------

/// Puts a new module of that type in the place.
void powerOn(Module& module, ModuleType type);
std::uint8_t readModule(Module& module, std::uint8_t offset);
void writeModule(Module& module, std::uint8_t offset, std::uint8_t value);
/// The status bit of the selected module: not ready, or for an 8AI module data available.
bool statusBit(const Module& module);

/// Of the host's monotonic clock.
double secondsNow();

/// Engineering values of a module's terminals. Group and point must be ones that the type has.
struct Terminal {
    std::uint8_t group, point;
};
constexpr Terminal terminalOf(unsigned channel) {
    return {static_cast<std::uint8_t>(channel / 10 % 10), static_cast<std::uint8_t>(channel % 10)};
}
struct TerminalGroup {
    std::uint8_t points;
    bool output;
    Unit unit;
    std::uint8_t first = 0; ///< number of its first point

    bool has(std::uint8_t point) const { return point >= first && point < first + points; }
};
/// The terminal group of a type; one with 0 points when the type does not have it.
TerminalGroup terminalGroup(ModuleType type, std::uint8_t group);
double signalOf(SharedRack& shared, unsigned rack, unsigned slot, Terminal terminal, Unit unit);
void setSignal(Module& module, Terminal terminal, double value, Unit unit);

} // namespace backplane
