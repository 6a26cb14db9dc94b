#include <backplane/Rack.h>

#include "SharedRack.h"

#include <algorithm>
#include <cmath>

namespace backplane {
namespace {

/// A channel number that names a terminal of a module in the rack.
struct Place {
    Module* module;
    Terminal terminal;
    TerminalGroup group;
};

std::optional<Place> find(SharedRack& shared, unsigned channel) {
    const unsigned rack = channel / 1000;
    const unsigned slot = channel / 100 % 10;
    if (rack >= RACKS || slot >= SLOTS)
        return std::nullopt;
    Module& module = shared.modules[rack][slot];
    const Terminal terminal = {static_cast<std::uint8_t>(channel / 10 % 10),
                               static_cast<std::uint8_t>(channel % 10)};
    const TerminalGroup group = terminalGroup(module.type, terminal.group);
    if (terminal.point >= group.points)
        return std::nullopt;
    return Place{&module, terminal, group};
}

bool isAnalog(Unit unit) {
    return unit != Unit::Bit && unit != Unit::Pulses;
}
bool suits(Unit unit, Unit terminal) {
    return unit == terminal || (isAnalog(unit) && isAnalog(terminal));
}
const char* signalsFor(Unit terminal) {
    return terminal == Unit::Bit      ? "on or off"
           : terminal == Unit::Pulses ? "pulses such as 10p"
                                      : "a signal such as 12mA, 2.5V or 50%";
}

std::string slotError(unsigned rack, unsigned slot) {
    if (rack < RACKS && slot < SLOTS)
        return {};
    return "there is no slot " + std::to_string(rack) + "." + std::to_string(slot) +
           ": racks are 0 to 15, slots 0 to 6";
}

} // namespace

Rack::Rack(std::unique_ptr<Mapping> mapping) : _mapping(std::move(mapping)) {}
Rack::~Rack() = default;

std::unique_ptr<Rack> Rack::open(const std::string& path, std::string& error) {
    auto mapping = Mapping::open(path, error);
    return mapping ? std::unique_ptr<Rack>(new Rack(std::move(mapping))) : nullptr;
}

std::string Rack::rebuild(Kind newKind, unsigned revision) {
    if (revision != 1 && revision != 2)
        return "the interface of a shared rack has revision 1 or 2";
    Access access(*_mapping);
    access.settle();
    for (const ControllerPosition& position : access->controllers)
        if (position.plugged)
            return "a controller module is running on the rack; stop it first";
    access->kind = newKind;
    access->revision = static_cast<std::uint8_t>(revision);
    access->supplies = {};
    access->modules = {};
    return {};
}

Kind Rack::kind() const {
    return Access(*_mapping)->kind;
}

void Rack::setBoardVersion(unsigned version) {
    Access(*_mapping)->boardVersion = static_cast<std::uint8_t>(version);
}

std::string Rack::plug(unsigned rack, unsigned slot, ModuleType type) {
    if (std::string error = slotError(rack, slot); !error.empty())
        return error;
    Access access(*_mapping);
    Module& module = access->modules[rack][slot];
    module = {.type = type};
    if (type == ModuleType::AI8)
        std::fill(std::begin(module.analog), std::end(module.analog), std::uint16_t{32767});
    if (type == ModuleType::AO4) {
        std::fill(std::begin(module.analog), std::end(module.analog), std::uint16_t{2048});
        std::fill(std::begin(module.staged), std::end(module.staged), std::uint16_t{2048});
    }
    if (access->supplies[rack] == Supply::Absent)
        access->supplies[rack] = Supply::Good;
    return {};
}

void Rack::remove(unsigned rack, unsigned slot) {
    if (slotError(rack, slot).empty())
        Access(*_mapping)->modules[rack][slot] = {};
}

ModuleType Rack::plugged(unsigned rack, unsigned slot) const {
    return slotError(rack, slot).empty() ? Access(*_mapping)->modules[rack][slot].type
                                         : ModuleType::None;
}

std::string Rack::silence(unsigned rack, unsigned slot, bool silent) {
    if (std::string error = slotError(rack, slot); !error.empty())
        return error;
    Access(*_mapping)->modules[rack][slot].silent = silent;
    return {};
}

bool Rack::isSilent(unsigned rack, unsigned slot) const {
    return slotError(rack, slot).empty() && Access(*_mapping)->modules[rack][slot].silent;
}

std::string Rack::setNoisy(unsigned rack, unsigned slot, bool noisy) {
    if (std::string error = slotError(rack, slot); !error.empty())
        return error;
    Access(*_mapping)->modules[rack][slot].noisy = noisy;
    return {};
}

std::string Rack::setSupply(unsigned rack, Supply supply) {
    if (rack >= RACKS)
        return "racks are 0 to 15";
    Access(*_mapping)->supplies[rack] = supply;
    return {};
}

Supply Rack::supply(unsigned rack) const {
    return rack < RACKS ? Access(*_mapping)->supplies[rack] : Supply::Absent;
}

std::string Rack::set(unsigned channel, double value, Unit unit) {
    Access access(*_mapping);
    const auto place = find(*access, channel);
    if (!place)
        return "no module has the channel " + std::to_string(channel);
    const std::string name =
        "channel " + std::to_string(channel) + " of the " + nameOf(place->module->type) + " module";
    if (place->group.output)
        return name + " is an output";
    if (!suits(unit, place->group.unit) || !std::isfinite(value) ||
        (unit == Unit::Bit && value != 0 && value != 1))
        return name + " takes " + signalsFor(place->group.unit);
    setSignal(*place->module, place->terminal, value, unit);
    return {};
}

std::optional<double> Rack::get(unsigned channel, Unit unit) const {
    Access access(*_mapping);
    access.settle();
    const auto place = find(*access, channel);
    if (!place || !suits(unit, place->group.unit))
        return std::nullopt;
    return signalOf(*place->module, place->terminal, unit, access->failLineUp);
}

std::optional<Unit> Rack::unitOf(unsigned channel) const {
    Access access(*_mapping);
    const auto place = find(*access, channel);
    return place ? std::optional(place->group.unit) : std::nullopt;
}

bool Rack::isOutput(unsigned channel) const {
    Access access(*_mapping);
    const auto place = find(*access, channel);
    return place && place->group.output;
}

bool Rack::failLineUp() const {
    Access access(*_mapping);
    access.settle();
    return access->failLineUp;
}

ControllerState Rack::controller(unsigned number) const {
    Access access(*_mapping);
    access.settle();
    const ControllerPosition& position = access->controllers.at(number - 1);
    return {.running = position.plugged,
            .hasBus =
                position.plugged && (access->kind == Kind::Standard || access->busHolder == number),
            .forceLed = position.forceLed};
}

std::uint64_t Rack::writes() const {
    return Access(*_mapping)->writes;
}

std::vector<TracedWrite> Rack::writesSince(std::uint64_t number) const {
    Access access(*_mapping);
    const std::uint64_t known = access->trace.size();
    std::uint64_t next = std::max(number, access->writes - std::min(access->writes, known));
    std::vector<TracedWrite> found;
    for (; next < access->writes; ++next)
        found.push_back(access->trace[next % known]);
    return found;
}

std::string FirstOrderLag::step(Rack& rack, double seconds) {
    const std::optional<double> signal = rack.get(_output, Unit::Percent);
    if (!signal || !rack.isOutput(_output))
        return "channel " + std::to_string(_output) + " is no analog output";
    // A signal below the live zero moves nothing.
    const double target = std::max(0.0, *signal) * gain + bias;
    _value += (target - _value) * (timeConstant > 0 ? 1 - std::exp(-seconds / timeConstant) : 1);
    return rack.set(_input, _value, Unit::Percent);
}

} // namespace backplane
