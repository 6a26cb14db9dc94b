// The I/O modules: how each type answers on the bus and what its terminals carry.

#include "SharedRack.h"

#include <algorithm>
#include <cmath>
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
        value = std::exchange(module.pulses[offset / 2], std::uint16_t{0});
    } else {
        value = module.analog[offset / 2];
        module.analog[offset / 2] ^= module.noisy;
    }
    module.secondByte = static_cast<std::uint8_t>(value >> 8);
    return static_cast<std::uint8_t>(value);
}

} // namespace

std::optional<ModuleType> typeNamed(std::string_view name) {
    for (const TypeInfo& info : TYPES)
        if (name == info.name && info.type != ModuleType::None)
            return info.type;
    return std::nullopt;
}

std::optional<ModuleType> typeIdentifiedBy(std::uint8_t identification) {
    for (const TypeInfo& info : TYPES)
        if (identification == info.identification && info.type != ModuleType::None)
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

bool statusBit(const Module& module) {
    if (module.type == ModuleType::AI8)
        return !module.silent;
    return module.type == ModuleType::None || module.silent;
}

std::uint8_t readModule(Module& module, std::uint8_t offset) {
    if (module.type == ModuleType::None || module.silent)
        return 0;
    if (offset == IDENTIFICATION)
        return infoOf(module.type).identification;
    switch (module.type) {
    case ModuleType::AI8:
        return offset < 16 ? readWordInput(module, offset) : 0;
    case ModuleType::AO4:
        return readAnalogOutput(module, offset);
    case ModuleType::PUL16:
        return offset < 32 ? readWordInput(module, offset) : 0;
    default:
        return offset < 2 ? module.points[offset] : 0;
    }
}

void writeModule(Module& module, std::uint8_t offset, std::uint8_t value) {
    if (module.type == ModuleType::None || module.silent)
        return;
    if (module.type == ModuleType::AO4) {
        if (offset == 0)
            writeAnalogOutput(module, value);
    } else if (const TerminalGroup group = terminalGroup(module.type, offset); group.output) {
        module.points[offset] = static_cast<std::uint8_t>(value & ((1 << group.points) - 1));
    }
}

TerminalGroup terminalGroup(ModuleType type, std::uint8_t group) {
    return group < 2 ? infoOf(type).groups[group] : NOTHING;
}

double signalOf(const Module& module, Terminal terminal, Unit unit, bool outputsOn) {
    const TerminalGroup group = terminalGroup(module.type, terminal.group);
    switch (group.unit) {
    case Unit::Bit:
        return (outputsOn || !group.output) &&
               (module.points[terminal.group] >> terminal.point & 1);
    case Unit::Pulses:
        return module.pulses[terminal.group * 8 + terminal.point];
    default:
        return analogSignal(module, terminal.point, unit, outputsOn);
    }
}

void setSignal(Module& module, Terminal terminal, double value, Unit unit) {
    switch (terminalGroup(module.type, terminal.group).unit) {
    case Unit::Bit: {
        const auto bit = static_cast<std::uint8_t>(1 << terminal.point);
        std::uint8_t& points = module.points[terminal.group];
        points = static_cast<std::uint8_t>(value != 0 ? points | bit : points & ~bit);
        break;
    }
    case Unit::Pulses: {
        std::uint16_t& pulses = module.pulses[terminal.group * 8 + terminal.point];
        pulses = static_cast<std::uint16_t>(std::clamp(pulses + value, 0.0, 65535.0));
        break;
    }
    default:
        module.analog[terminal.point] =
            unit == Unit::Volt
                ? countsOfInput(value, 10)
                : countsOfInput(unit == Unit::Percent ? currentOfPercent(value) : value, 40);
    }
}

} // namespace backplane
