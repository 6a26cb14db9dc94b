/*
 * Carries out the calls of a tool on a rack that several processes share: plugging modules,
 * feeding signals in and reading them out. A call takes the lock of the shared contents through an
 * Access and works on them in place. One thread cannot take that lock twice, so a method that
 * needs another public one calls it before making its own Access. Channel calls go through find,
 * which splits the number into rack, slot and terminal. Setters that can refuse return an empty
 * string or a sentence saying why. FirstOrderLag uses only the public calls to lead an output back
 * to an input.
 */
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

// Channel 12304 is rack 12, slot 3; terminalOf finds the rest. The Place points into the shared
// contents, so it holds only while the caller keeps its Access.
std::optional<Place> find(SharedRack& shared, unsigned channel) {
    const unsigned rack = channel / 1000;
    const unsigned slot = channel / 100 % 10;
    if (rack >= RACKS || slot >= SLOTS)
        return std::nullopt;
    Module& module = shared.modules[rack][slot];
    const Terminal terminal = terminalOf(channel);
    TerminalGroup group = terminalGroup(module.type, terminal.group);
    if (!group.has(terminal.point))
        return std::nullopt;
    // The group is a copy, so one sensor's unit can replace the common one. The point has been
    // checked by now and may index the sensors.
    if (module.type == ModuleType::TEMP8)
        group.unit = module.temperature.sensors[terminal.point].unit;
    return Place{&module, terminal, group};
}

/// How a person writes the signals of the unit's kind. A terminal takes all units of one kind.
std::string_view signalsFor(Unit unit) {
    switch (unit) {
    case Unit::Bit:
        return "on or off";
    case Unit::Pulses:
    case Unit::Hertz:
        return "pulses such as 10p or 50Hz";
    case Unit::Celsius:
    case Unit::Ohm:
    case Unit::Millivolt:
        return "a signal such as 21.5C, 100ohm or 15mV";
    default:
        return "a signal such as 12mA, 2.5V or 50%";
    }
}
// Units are of one kind when their texts above are equal: Ohm suits a Celsius terminal, Bit does
// not. Rewording the text for one unit alone would part it from its kind.
bool suits(Unit unit, Unit terminal) {
    return signalsFor(unit) == signalsFor(terminal);
}

HartLoop* findLoop(SharedRack& shared, unsigned channel) {
    const auto place = find(shared, channel);
    const bool hart = place && (place->module->type == ModuleType::HART_IN8 ||
                                place->module->type == ModuleType::HART_OUT8);
    return hart ? &place->module->hart.loops[place->terminal.group] : nullptr;
}

CardPair* findPair(SharedRack& shared, unsigned rack, unsigned slot) {
    const bool remote = rack < RACKS && slot < SLOTS && isRemote(shared.modules[rack][slot].type);
    return remote ? &shared.modules[rack][slot].pair : nullptr;
}

// Empty when the slot exists. Callers test this before they index the modules.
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
    // A controller whose process has ended counts as plugged until this clears it, and would block
    // the rebuild.
    access.settle();
    for (const ControllerPosition& position : access->controllers)
        if (position.plugged)
            return "a controller module is running on the rack; stop it first";
    access->kind = newKind;
    access->revision = static_cast<std::uint8_t>(revision);
    access->supplies = {};
    access->failLineFalls = 0;
    // The times of the last scans become zero too, so the remote racks count as long unheard until
    // a controller scans them.
    access->remote = {};
    for (auto& slots : access->modules)
        for (Module& module : slots)
            module.type = ModuleType::None;
    return {};
}

Kind Rack::kind() const {
    // The temporary Access lives to the end of the statement, so the value is read under the lock.
    // The other one-line accesses rely on this too.
    return Access(*_mapping)->kind;
}

void Rack::setBoardVersion(unsigned version) {
    Access(*_mapping)->boardVersion = static_cast<std::uint8_t>(version);
}

std::string Rack::plug(unsigned rack, unsigned slot, ModuleType type) {
    if (std::string error = slotError(rack, slot); !error.empty())
        return error;
    Access access(*_mapping);
    // Such a place counts as local even on a remote rack, so the limits for remote slots below do
    // not apply to it.
    const bool besideInterface = type == ModuleType::SUPPLY && rack == INTERFACE_RACK && slot < 2;
    const bool remote = access->kind == Kind::Remote && !besideInterface;
    if (type != ModuleType::None && isRemote(type) != remote)
        return std::string("a ") + nameOf(type) + " module does not fit into " +
               (remote ? "a remote rack" : "a local rack");
    // These slots count pairs: slot 3 holds the cards that the scanners number 6 and 7.
    if (remote && (rack >= REMOTE_RACKS || slot >= REMOTE_PAIRS))
        return "remote racks are 0 to 3, with the slots 0 to 3";
    powerOn(access->modules[rack][slot], type);
    // A supply that was set to anything but Absent keeps its state.
    if (access->supplies[rack] == Supply::Absent)
        access->supplies[rack] = Supply::Good;
    return {};
}

void Rack::remove(unsigned rack, unsigned slot) {
    if (slotError(rack, slot).empty())
        powerOn(Access(*_mapping)->modules[rack][slot], ModuleType::None);
}

ModuleType Rack::plugged(unsigned rack, unsigned slot) const {
    return slotError(rack, slot).empty() ? Access(*_mapping)->modules[rack][slot].type
                                         : ModuleType::None;
}

std::string Rack::silence(unsigned rack, unsigned slot, bool silent) {
    if (std::string error = slotError(rack, slot); !error.empty())
        return error;
    // Scanners do not reach a silent remote module, and its outputs turn to their safe behaviour
    // at once, without the patience given to a missing scan.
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

std::string Rack::setReport(unsigned rack, unsigned slot, const SupplyReport& next) {
    // report returns the lock before the store below takes it; an Access held across this call
    // would wait for itself.
    if (!report(rack, slot))
        return "there is no such measuring supply";
    Access(*_mapping)->modules[rack][slot].supply.report = next;
    return {};
}

std::optional<SupplyReport> Rack::report(unsigned rack, unsigned slot) const {
    if (plugged(rack, slot) != ModuleType::SUPPLY)
        return std::nullopt;
    return Access(*_mapping)->modules[rack][slot].supply.report;
}

std::string Rack::setCard(unsigned rack, unsigned slot, unsigned number, bool plugged) {
    Access access(*_mapping);
    CardPair* pair = findPair(*access, rack, slot);
    if (!pair || number >= pair->cards.size())
        return "there is no such card of a remote module";
    // preferred only settles ties in active(), so the present choice is noted before the card
    // changes. Say card 0 is preferred but idle and card 1 exchanges: card 1 is active, and when
    // plugged anew it is only as fit as card 0, yet keeps the role.
    pair->preferred = pair->active();
    // The rest of the card starts from zero: failure, exchange, safe mode and safe values are
    // gone.
    pair->cards[number] = {.pulled = !plugged};
    // If the active card was pulled, this notes its partner, which keeps the role when the card
    // returns and is started again.
    pair->preferred = pair->active();
    return {};
}

CardState Rack::card(unsigned rack, unsigned slot, unsigned number) const {
    Access access(*_mapping);
    const CardPair* pair = findPair(*access, rack, slot);
    if (!pair || number >= pair->cards.size() || pair->cards[number].pulled)
        return CardState::Pulled;
    // A failure by command also ends the exchange, so a failed card is told apart here.
    if (!pair->cards[number].exchanges)
        return pair->cards[number].failed ? CardState::Failed : CardState::Idle;
    return pair->bothActive || pair->active() == number ? CardState::Active : CardState::Passive;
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
    // The value is judged by its own unit, not the terminal's: 2.5 pulses are refused because the
    // floor is 2, while a Celsius terminal takes 100ohm.
    if (!suits(unit, place->group.unit) || !std::isfinite(value) ||
        (unit == Unit::Bit && value != 0 && value != 1) || (unit == Unit::Hertz && value < 0) ||
        (unit == Unit::Pulses && (value < 0 || value != std::floor(value))))
        return name + " takes " + std::string(signalsFor(place->group.unit));
    setSignal(*place->module, place->terminal, value, unit);
    return {};
}

std::optional<double> Rack::get(unsigned channel, Unit unit) const {
    Access access(*_mapping);
    // Drops controllers whose process has ended and renews the scan times, so the signal follows
    // from the present state.
    access.settle();
    const auto place = find(*access, channel);
    if (!place || !suits(unit, place->group.unit))
        return std::nullopt;
    return signalOf(*access, channel / 1000, channel / 100 % 10, place->terminal, unit);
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

std::string Rack::setDevice(unsigned channel, const std::optional<HartDevice>& device) {
    Access access(*_mapping);
    HartLoop* found = findLoop(*access, channel);
    if (!found)
        return "channel " + std::to_string(channel) + " is no loop of a HART module";
    // Without a device only the mark is cleared; loop then leaves out the device data that stays
    // behind.
    if (device)
        found->attach(*device);
    else
        found->attached = false;
    return {};
}

std::optional<HartLoopState> Rack::loop(unsigned channel) const {
    Access access(*_mapping);
    const HartLoop* found = findLoop(*access, channel);
    if (!found)
        return std::nullopt;
    return HartLoopState{found->attached ? std::optional(found->device) : std::nullopt,
                         found->codes, found->safeBehaviour, found->frames};
}

unsigned Rack::failLineFalls() const {
    Access access(*_mapping);
    // A mere reading can change the shared contents: if the last controller that kept the line up
    // has died, its fall is counted now.
    access.settle();
    return access->failLineFalls;
}

bool Rack::failLineUp() const {
    Access access(*_mapping);
    access.settle();
    return access->failLineUp;
}

ControllerState Rack::controller(unsigned number) const {
    Access access(*_mapping);
    access.settle();
    // Controllers are numbered from 1. For 0 the subtraction wraps round, and at throws as for a
    // number too large.
    const ControllerPosition& position = access->controllers.at(number - 1);
    // On a shared rack the bus has one holder, with 0 for nobody; on other kinds each running
    // controller has it.
    return {.running = position.plugged,
            .hasBus =
                position.plugged && (access->kind != Kind::Shared || access->busHolder == number),
            .forceLed = position.forceLed};
}

std::uint64_t Rack::writes() const {
    return Access(*_mapping)->writes;
}

std::vector<TracedWrite> Rack::writesSince(std::uint64_t number) const {
    Access access(*_mapping);
    const std::uint64_t known = access->trace.size();
    // Write n stands at n % known, so older writes are overwritten. With 100 places and 250
    // writes, a call from 0 starts at 150, one from 200 at 200. The inner min keeps the
    // subtraction from wrapping while there are fewer writes than places.
    std::uint64_t next = std::max(number, access->writes - std::min(access->writes, known));
    std::vector<TracedWrite> found;
    for (; next < access->writes; ++next)
        found.push_back(access->trace[next % known]);
    return found;
}

std::string FirstOrderLag::step(const Rack& outputs, Rack& inputs, double seconds) {
    const std::optional<double> signal = outputs.get(_output, Unit::Percent);
    // get reads inputs as well, so the direction needs a test of its own. On failure the lag keeps
    // its value.
    if (!signal || !outputs.isOutput(_output))
        return "channel " + std::to_string(_output) + " is no analog output";
    // A signal below the live zero moves nothing.
    const double target = std::max(0.0, *signal) * gain + bias;
    // This is exact for a target that stays constant during the step: with a time constant of 10,
    // one step of 10 seconds covers 63% of the distance, and so do two steps of 5. With a time
    // constant of zero the value jumps to the target.
    _value += (target - _value) * (timeConstant > 0 ? 1 - std::exp(-seconds / timeConstant) : 1);
    return inputs.set(_input, _value, Unit::Percent);
}

} // namespace backplane
