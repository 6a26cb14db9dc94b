// The I/O modules: how each type answers on the bus and what its terminals carry.

#include "SharedRack.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <utility>

namespace backplane {
namespace {

constexpr std::uint8_t IDENTIFICATION = 63;
constexpr std::uint8_t COMMIT = 48; ///< reading it puts the outputs of a 4AO module in force

struct TypeInfo {
    ModuleType type;
    const char* name;
    std::uint8_t identification;
    TerminalGroup groups[2];
    std::uint8_t likeTheFirst = 0; ///< so many groups, in the place of those two
};

constexpr TerminalGroup NOTHING = {0, false, Unit::Bit};
constexpr TerminalGroup INPUTS = {8, false, Unit::Bit};
constexpr TerminalGroup OUTPUTS = {8, true, Unit::Bit};

constexpr TypeInfo TYPES[] = {
    {ModuleType::None, "none", 0, {NOTHING, NOTHING}},
    {ModuleType::DI8, "8DI", 12, {INPUTS, NOTHING}},
    {ModuleType::DI16, "16DI", 13, {INPUTS, INPUTS}},
    {ModuleType::DO8, "8DO", 14, {OUTPUTS, NOTHING}},
    {ModuleType::DO16, "16DO", 15, {OUTPUTS, OUTPUTS}},
    {ModuleType::DI8DO4, "8DI4DO", 16, {INPUTS, {4, true, Unit::Bit}}},
    {ModuleType::AI8, "8AI", 17, {{8, false, Unit::Milliampere}, NOTHING}},
    {ModuleType::AO4, "4AO", 18, {{4, true, Unit::Milliampere}, NOTHING}},
    {ModuleType::PUL16, "16Pul", 20, {{8, false, Unit::Pulses}, {8, false, Unit::Pulses}}},
    {ModuleType::TEMP8, "8Temp", 19, {{8, false, Unit::Celsius}, NOTHING}},
    {ModuleType::HART_IN8, "8HartIn", 21, {{1, false, Unit::Milliampere, LOOP_POINT}}, 8},
    {ModuleType::HART_OUT8, "8HartOut", 22, {{1, true, Unit::Milliampere, LOOP_POINT}}, 8},
    {ModuleType::SUPPLY, "Supply", 0, {NOTHING, NOTHING}},
    {ModuleType::DI16_REMOTE, "16DI_IOR", 41, {INPUTS, INPUTS}},
    {ModuleType::DO16_REMOTE, "16DO_IOR", 42, {OUTPUTS, OUTPUTS}},
    {ModuleType::AI8_REMOTE, "8AI_IOR", 61, {{8, false, Unit::Milliampere}, NOTHING}},
    {ModuleType::AO8_REMOTE, "8AO_IOR", 62, {{8, true, Unit::Milliampere}, NOTHING}},
};

const TypeInfo& infoOf(ModuleType type) {
    const auto index = static_cast<std::size_t>(type);
    return TYPES[index < std::size(TYPES) ? index : 0];
}

// --- analog signals ------------------------------------------------------------------------------
// One signal can be seen as current or as voltage. Inputs count down from half scale over -40..40
// mA or -10..10 V, outputs count up from it over -20..20 mA or -5..5 V; an output drives no
// negative current.

double inputOfCounts(std::uint16_t counts, double fullScale) {
    return (32767 - counts) / 32767.0 * fullScale;
}

std::uint16_t countsOfInput(double value, double fullScale) {
    // A count of 0 would mean that there is no measurement.
    return static_cast<std::uint16_t>(
        std::clamp(std::round(32767 - value / fullScale * 32767), 1.0, 65535.0));
}

double outputOfCounts(std::uint16_t counts, double fullScale) {
    return (counts - 2048) / 2047.0 * fullScale;
}

double percentOfCurrent(double milliampere) {
    return (milliampere - 4) / 16 * 100;
}
double currentOfPercent(double percent) {
    return percent / 100 * 16 + 4;
}

double analogSignal(const Module& module, std::uint8_t point, Unit unit, bool outputsOn) {
    const std::uint16_t counts = module.analog[point];
    if (module.type == ModuleType::AI8) {
        if (unit == Unit::Volt)
            return inputOfCounts(counts, 10);
        const double current = inputOfCounts(counts, 40);
        return unit == Unit::Percent ? percentOfCurrent(current) : current;
    }
    if (unit == Unit::Volt)
        return outputsOn ? outputOfCounts(counts, 5) : 0;
    const double current = outputsOn ? std::max(0.0, outputOfCounts(counts, 20)) : 0;
    return unit == Unit::Percent ? percentOfCurrent(current) : current;
}

// --- current loops of HART and remote modules ----------------------------------------------------
// As a voltage, the current flows through 250 ohm.

constexpr double MILLIAMPERE_PER_VOLT = 4;
constexpr double REMOTE_INPUT_COUNTS = 62414 / 20.0, REMOTE_OUTPUT_COUNTS = 3900 / 20.0; ///< a mA

double signalOfCurrent(double milliampere, Unit unit) {
    return unit == Unit::Volt      ? milliampere / MILLIAMPERE_PER_VOLT
           : unit == Unit::Percent ? percentOfCurrent(milliampere)
                                   : milliampere;
}
double currentOfSignal(double value, Unit unit) {
    return unit == Unit::Volt      ? value * MILLIAMPERE_PER_VOLT
           : unit == Unit::Percent ? currentOfPercent(value)
                                   : value;
}

double remoteSignal(const std::array<std::uint8_t, 16>& data, TerminalGroup group,
                    Terminal terminal, Unit unit) {
    if (group.unit == Unit::Bit)
        return data[terminal.group] >> terminal.point & 1;
    const int counts = data[2 * terminal.point] | data[2 * terminal.point + 1] << 8;
    return signalOfCurrent(counts / (group.output ? REMOTE_OUTPUT_COUNTS : REMOTE_INPUT_COUNTS),
                           unit);
}

void setRemoteInput(CardPair& pair, std::uint8_t point, double milliampere) {
    const auto counts = static_cast<std::uint16_t>(
        std::clamp(std::round(milliampere * REMOTE_INPUT_COUNTS), 0.0, 65535.0));
    pair.data[2 * point] = static_cast<std::uint8_t>(counts);
    pair.data[2 * point + 1] = static_cast<std::uint8_t>(counts >> 8);
}

// --- pulses --------------------------------------------------------------------------------------

void addPulses(std::uint16_t& pulses, double more) {
    pulses = static_cast<std::uint16_t>(std::clamp(pulses + more, 0.0, 65535.0));
}

/// The channel's count, with the pulses that its source has given until now.
std::uint16_t& countedPulses(Module& module, unsigned channel) {
    if (PulseSource& source = module.sources[channel]; source.hertz > 0) {
        const double now = secondsNow();
        const double seconds = std::max(0.0, now - std::exchange(source.since, now));
        double whole;
        source.fraction = std::modf(source.fraction + seconds * source.hertz, &whole);
        addPulses(module.pulses[channel], whole);
    }
    return module.pulses[channel];
}

// --- the 4AO module's transfer -------------------------------------------------------------------
// Two bytes for each output, the first with its number in the high half and the value's upper bits
// in the low half. They take force together.

void writeAnalogOutput(Module& module, std::uint8_t value) {
    if (!module.halfWritten)
        module.first = value;
    else if (module.first >> 4 < 4)
        module.staged[module.first >> 4] =
            static_cast<std::uint16_t>((module.first & 0x0F) << 8 | value);
    module.halfWritten = !module.halfWritten;
}

std::uint8_t readAnalogOutput(Module& module, std::uint8_t offset) {
    if (offset == 0)
        module.halfWritten = false;
    if (offset == COMMIT)
        std::copy(std::begin(module.staged), std::end(module.staged), module.analog);
    return 0;
}

// --- inputs of two bytes, low byte first ---------------------------------------------------------

/// The second byte belongs to the value whose first one was read.
std::uint8_t readWordInput(Module& module, std::uint8_t offset) {
    if (offset % 2)
        return module.secondByte;
    std::uint16_t value;
    if (module.type == ModuleType::PUL16) {
        value = std::exchange(countedPulses(module, offset / 2), std::uint16_t{0});
    } else {
        value = module.analog[offset / 2];
        module.analog[offset / 2] ^= module.noisy;
    }
    module.secondByte = static_cast<std::uint8_t>(value >> 8);
    return static_cast<std::uint8_t>(value);
}

} // namespace

double secondsNow() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

std::optional<ModuleType> typeNamed(std::string_view name) {
    for (const TypeInfo& info : TYPES)
        if (name == info.name && info.type != ModuleType::None)
            return info.type;
    return std::nullopt;
}

std::optional<ModuleType> typeIdentifiedBy(std::uint8_t identification) {
    for (const TypeInfo& info : TYPES)
        if (identification == info.identification && identification != 0)
            return info.type;
    return std::nullopt;
}

const char* nameOf(ModuleType type) {
    return infoOf(type).name;
}

std::vector<ModuleType> moduleTypes() {
    std::vector<ModuleType> all;
    for (const TypeInfo& info : TYPES)
        if (info.type != ModuleType::None)
            all.push_back(info.type);
    return all;
}

void powerOn(Module& module, ModuleType type) {
    std::memset(static_cast<void*>(&module), 0, sizeof module);
    std::ranges::fill(module.analog, type == ModuleType::AI8 ? 32767 : 2048);
    std::ranges::fill(module.staged, 2048);
    module.temperature.powerOn();
    module.hart.powerOn();
    module.supply.report = {};
    module.type = type;
}

std::uint8_t identificationOf(ModuleType type) {
    return infoOf(type).identification;
}

bool statusBit(const Module& module) {
    if (module.type == ModuleType::AI8)
        return !module.silent;
    return module.type == ModuleType::None || module.silent;
}

std::uint8_t readModule(Module& module, std::uint8_t offset) {
    if (module.type == ModuleType::None || module.silent)
        return 0;
    if (offset == IDENTIFICATION)
        return identificationOf(module.type);
    switch (module.type) {
    case ModuleType::AI8:
        return offset < 16 ? readWordInput(module, offset) : 0;
    case ModuleType::AO4:
        return readAnalogOutput(module, offset);
    case ModuleType::PUL16:
        return offset < 32 ? readWordInput(module, offset) : 0;
    case ModuleType::TEMP8:
        return module.temperature.read(offset);
    case ModuleType::HART_IN8:
    case ModuleType::HART_OUT8:
        return module.hart.read(offset);
    case ModuleType::SUPPLY:
        return module.supply.read(offset);
    default:
        return offset < 2 ? module.points[offset] : 0;
    }
}

void writeModule(Module& module, std::uint8_t offset, std::uint8_t value) {
    if (module.type == ModuleType::None || module.silent)
        return;
    switch (module.type) {
    case ModuleType::AO4:
        return offset == 0 ? writeAnalogOutput(module, value) : void();
    case ModuleType::TEMP8:
        return module.temperature.write(offset, value);
    case ModuleType::HART_IN8:
    case ModuleType::HART_OUT8:
        return module.hart.write(offset, value, module.type == ModuleType::HART_OUT8);
    case ModuleType::SUPPLY:
        return module.supply.write(offset, value);
    default:
        if (const TerminalGroup group = terminalGroup(module.type, offset); group.output)
            module.points[offset] = static_cast<std::uint8_t>(value & ((1 << group.points) - 1));
    }
}

TerminalGroup terminalGroup(ModuleType type, std::uint8_t group) {
    const TypeInfo& info = infoOf(type);
    if (info.likeTheFirst)
        return group < info.likeTheFirst ? info.groups[0] : NOTHING;
    return group < 2 ? info.groups[group] : NOTHING;
}

double signalOf(SharedRack& shared, unsigned rack, unsigned slot, Terminal terminal, Unit unit) {
    Module& module = shared.modules[rack][slot];
    const TerminalGroup group = terminalGroup(module.type, terminal.group);
    if (isRemote(module.type))
        return remoteSignal(group.output ? remoteOutputs(shared, rack, slot) : module.pair.data,
                            group, terminal, unit);
    const bool live = shared.failLineUp || !group.output;
    const unsigned number = terminal.group * 8 + terminal.point;
    switch (module.type) {
    case ModuleType::AI8:
    case ModuleType::AO4:
        return analogSignal(module, terminal.point, unit, live);
    case ModuleType::PUL16:
        return unit == Unit::Hertz ? module.sources[number].hertz : countedPulses(module, number);
    case ModuleType::TEMP8:
        return module.temperature.sensors[terminal.point].value;
    case ModuleType::HART_IN8:
    case ModuleType::HART_OUT8:
        return signalOfCurrent(live ? module.hart.loops[terminal.group].milliampere : 0, unit);
    default:
        return live && (module.points[terminal.group] >> terminal.point & 1);
    }
}

void setSignal(Module& module, Terminal terminal, double value, Unit unit) {
    const unsigned number = terminal.group * 8 + terminal.point;
    switch (module.type) {
    case ModuleType::AI8:
        module.analog[terminal.point] = countsOfInput(currentOfSignal(value, unit), 40);
        break;
    case ModuleType::PUL16:
        addPulses(countedPulses(module, number), unit == Unit::Pulses ? value : 0);
        if (unit == Unit::Hertz)
            module.sources[number] = {value, 0, secondsNow()};
        break;
    case ModuleType::TEMP8:
        module.temperature.sensors[terminal.point].value = value;
        module.temperature.sensors[terminal.point].unit = unit;
        break;
    case ModuleType::HART_IN8:
        module.hart.loops[terminal.group].milliampere = currentOfSignal(value, unit);
        break;
    case ModuleType::AI8_REMOTE:
        setRemoteInput(module.pair, terminal.point, currentOfSignal(value, unit));
        break;
    default:
        const auto bit = static_cast<std::uint8_t>(1 << terminal.point);
        std::uint8_t& points = isRemote(module.type) ? module.pair.data[terminal.group]
                                                     : module.points[terminal.group];
        points = static_cast<std::uint8_t>(value != 0 ? points | bit : points & ~bit);
    }
}

} // namespace backplane
