// A rack of I/O modules that stands beside the program, as in a plant.
//
// The rack is a file that every user maps: up to two controller modules (Board.h), the tool
// `qkrm-rack` and tests, all at once. It outlives them. This header is the plant's side: what is
// plugged, what the field wires carry, and what a person sees on the modules.
//
// Operations that can be refused answer what is wrong, for a person, or an empty text.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace backplane {

inline constexpr unsigned RACKS = 16;
inline constexpr unsigned SLOTS = 7; ///< for modules; an eighth address is the power supply's
/// A rack of kind Remote has fewer places, each for a pair of cards.
inline constexpr unsigned REMOTE_RACKS = 4, REMOTE_PAIRS = 4;

enum class ModuleType : std::uint8_t {
    None,
    DI8,
    DI16,
    DO8,
    DO16,
    DI8DO4,
    AI8,
    AO4,
    PUL16,
    TEMP8,
    HART_IN8,
    HART_OUT8,
    SUPPLY,      ///< a power supply that measures
    DI16_REMOTE, ///< from here on pairs of cards, for a rack of kind Remote
    DO16_REMOTE,
    AI8_REMOTE,
    AO8_REMOTE,
};
/// The type with that name ("8DI", "4AO", ...), or none.
std::optional<ModuleType> typeNamed(std::string_view name);
/// The type that shows this identification byte to a controller, or none.
std::optional<ModuleType> typeIdentifiedBy(std::uint8_t identification);
std::uint8_t identificationOf(ModuleType type);
const char* nameOf(ModuleType type);
std::vector<ModuleType> moduleTypes();
constexpr bool isRemote(ModuleType type) {
    return type >= ModuleType::DI16_REMOTE;
}

enum class Supply : std::uint8_t { Absent, Good, Failed };

/// What a module of type SUPPLY says of itself.
struct SupplyReport {
    std::uint8_t kind = 2; ///< from 3 on, it also judges itself as a whole
    /// Of input voltage, output voltage, output current, ripple and temperature. Bit 0 is warning
    /// low, 1 warning high, 2 fail low, 3 fail high.
    std::array<std::uint8_t, 5> states{};
};
/// With remote I/O, the supplies stand beside the two interfaces: in slots 0 and 1 of this rack.
inline constexpr unsigned INTERFACE_RACK = 15;

enum class Kind : std::uint8_t {
    Standard, ///< one controller module
    Shared,   ///< two controller modules that take turns on the bus
    Remote,   ///< one or two controller modules that reach remote racks through scanners
};

enum class Unit {
    Bit,         ///< 0 or 1
    Milliampere, ///< an analog signal as current
    Volt,        ///< the same signal as voltage
    Percent,     ///< the same signal as 0 to 100 % of 4 to 20 mA
    Pulses,      ///< counted since the controller last read them
    Hertz,       ///< pulses that come steadily, in real time
    Celsius,     ///< at a temperature sensor
    Ohm,         ///< in the place of one
    Millivolt,   ///< likewise
};

// --- HART devices --------------------------------------------------------------------------------

/// The current loops of a HART module are this point of its groups.
inline constexpr unsigned LOOP_POINT = 8;

struct HartVariable {
    std::uint8_t code = 0; ///< by which the controller asks for it
    double value = 0;
    std::uint16_t unit = 0; ///< a fieldbus unit code
    std::uint8_t status = 0x80;
};

/// A change of it moves the device's identity change counter.
struct HartIdentity {
    using Text = std::array<char, 32>;
    Text tag{};
    double lowerRange = 0, upperRange = 100;
    std::uint8_t protocolRevision = 7;
    std::uint16_t manufacturer = 0x00A5, distributor = 0x00A6, deviceType = 0xE101;
    std::uint8_t deviceRevision = 1, softwareRevision = 2, profile = 3;

    bool operator==(const HartIdentity&) const = default;
};

struct HartDevice : HartIdentity {
    Text message{};
    std::array<HartVariable, 16> variables{};
    std::uint8_t count = 0; ///< of the variables

    static Text text(std::string_view letters); ///< cut, or padded with blanks
    const HartVariable* variable(std::uint8_t code) const;
    /// Replaces the variable of that code, or adds it; false when there is no room.
    bool set(const HartVariable& next);
};

/// A loop of a HART module, as a person with a hand-held terminal sees it.
struct HartLoopState {
    std::optional<HartDevice> device;
    std::array<std::uint8_t, 8> codes; ///< of the variables that the controller wants
    std::uint8_t safeBehaviour;
    unsigned commandFrames; ///< that the controller has sent
};

// --- faults --------------------------------------------------------------------------------------

enum class Fault {
    BrokenSensor,
    WrongCheckByte,
    AlteredReadBack,
    MuteDevice,
    BadPoint,
    BothCardsActive,
    LostLink,
    SilentScanner,
    SlowMailbox,
    MuteMailbox,
    NoGrant,
};
/// How much of a channel number tells where a fault is.
enum class FaultPlace { Channel, Slot, Rack, Nowhere };
struct FaultInfo {
    Fault fault;
    const char* name;
    FaultPlace place;
    const char* what;
};
std::vector<FaultInfo> faults();

/// Of one card of a remote module.
enum class CardState { Pulled, Failed, Idle, Passive, Active };

// --- the rack ------------------------------------------------------------------------------------

/// One write of a controller module to an I/O module.
struct TracedWrite {
    std::uint64_t number; ///< counts all writes of the rack
    std::uint64_t time;   ///< ns since 1970
    std::uint8_t controller, rack, slot, offset, value;
};

struct ControllerState {
    bool running, hasBus, forceLed;
};

struct SharedRack;
class Mapping;

class Rack {
public:
    /// Opens the rack file, or makes one with an empty standard rack. An empty path gives a rack of
    /// the caller's own that vanishes with it. Null and a reason when the file cannot be used.
    static std::unique_ptr<Rack> open(const std::string& path, std::string& error);
    ~Rack();

    /// Takes everything out and makes the rack one of that kind. Refused while a controller runs on
    /// it. The revision is that of a shared rack's interface, 1 or 2.
    std::string rebuild(Kind kind, unsigned revision = 2);
    Kind kind() const;
    /// The version of the bus logic on the controllers' boards: 2, or 1 without the fast window.
    void setBoardVersion(unsigned version);

    std::string plug(unsigned rack, unsigned slot, ModuleType type);
    void remove(unsigned rack, unsigned slot);
    ModuleType plugged(unsigned rack, unsigned slot) const;
    /// Makes a module stop answering, or answer again, while it stays plugged.
    std::string silence(unsigned rack, unsigned slot, bool silent);
    bool isSilent(unsigned rack, unsigned slot) const;
    /// Lets the inputs of an 8AI module change by one converter count with every reading.
    std::string setNoisy(unsigned rack, unsigned slot, bool noisy);
    std::string setSupply(unsigned rack, Supply supply);
    Supply supply(unsigned rack) const;
    std::string setReport(unsigned rack, unsigned slot, const SupplyReport& report);
    std::optional<SupplyReport> report(unsigned rack, unsigned slot) const;
    /// Pulls card 0 or 1 of a remote module, or plugs a new one.
    std::string setCard(unsigned rack, unsigned slot, unsigned card, bool plugged);
    CardState card(unsigned rack, unsigned slot, unsigned card) const;

    // A terminal is named as the controller's blocks name it, by its channel number: rack x 1000 +
    // slot x 100 + group x 10 + point.
    /// Puts a signal on an input terminal; pulses add to the count.
    std::string set(unsigned channel, double value, Unit unit);
    /// The signal on an input or output terminal. Outputs are off while the fail line is low.
    std::optional<double> get(unsigned channel, Unit unit) const;
    /// The unit in which the terminal is best shown; none when there is no such terminal.
    std::optional<Unit> unitOf(unsigned channel) const;
    bool isOutput(unsigned channel) const;

    /// Puts a device on the HART loop, changes the one that is there, or takes it away.
    std::string setDevice(unsigned channel, const std::optional<HartDevice>& device);
    std::optional<HartLoopState> loop(unsigned channel) const;

    std::string setFault(Fault fault, unsigned channel, bool on);
    bool hasFault(Fault fault, unsigned channel) const;

    bool failLineUp() const;
    unsigned failLineFalls() const; ///< since the rack was rebuilt, however short they were
    ControllerState controller(unsigned number) const; ///< 1 or 2

    /// The writes from that number on, as far as the rack still knows them.
    std::vector<TracedWrite> writesSince(std::uint64_t number) const;
    std::uint64_t writes() const; ///< number of the next one

private:
    friend class Board;
    explicit Rack(std::unique_ptr<Mapping> mapping);
    std::unique_ptr<Mapping> _mapping;
};

/// A simulated process between an output and an input: a first-order lag in percent of their
/// signals.
class FirstOrderLag {
public:
    /// Between two terminals, which the rack need not have yet.
    FirstOrderLag(unsigned output, unsigned input) : _output(output), _input(input) {}

    double timeConstant = 5; ///< seconds
    double gain = 1;
    double bias = 0; ///< percent

    /// Lets that much time pass; answers what a rack refuses. Each terminal may have its own.
    std::string step(const Rack& outputs, Rack& inputs, double seconds);
    double value() const { return _value; }

private:
    unsigned _output;
    unsigned _input;
    double _value = 0;
};

} // namespace backplane
