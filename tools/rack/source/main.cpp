// qkrm-rack: the rack of I/O modules in a person's hands.

#include <backplane/Rack.h>
#include <bsp/Text.h>
#include <tools/UsualModule.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <map>
#include <string>

using namespace backplane;
using tools::Arguments;

namespace {

// --- what stands on the command line -------------------------------------------------------------

struct Slot {
    unsigned rack, slot;
};

constexpr char SLOT_FORM[] = "name the slot as RACK.SLOT, for example 0.2";

std::optional<Slot> parseSlot(std::string_view text) {
    const std::size_t dot = text.find('.');
    if (dot == std::string_view::npos)
        return std::nullopt;
    const auto rack = bsp::parseNumber<unsigned>(text.substr(0, dot));
    const auto slot = bsp::parseNumber<unsigned>(text.substr(dot + 1));
    if (!rack || !slot)
        return std::nullopt;
    return Slot{*rack, *slot};
}

/// The slot of a plugged module; without one, `error` tells why.
std::optional<Slot> parseModule(const Rack& rack, std::string_view text, std::string& error) {
    const auto slot = parseSlot(text);
    if (!slot)
        error = SLOT_FORM;
    else if (rack.plugged(slot->rack, slot->slot) == ModuleType::None)
        error = "there is no module in slot " + std::string(text);
    return error.empty() ? slot : std::nullopt;
}

struct Signal {
    double value;
    Unit unit;
};

std::optional<Signal> parseSignal(const std::string& text) {
    if (text == "on" || text == "off")
        return Signal{text == "on" ? 1.0 : 0.0, Unit::Bit};
    char* end;
    const double value = std::strtod(text.c_str(), &end);
    if (end == text.c_str())
        return std::nullopt;
    static const std::map<std::string_view, Unit> units = {
        {"", Unit::Bit},      {"mA", Unit::Milliampere}, {"V", Unit::Volt},
        {"%", Unit::Percent}, {"p", Unit::Pulses},       {"Hz", Unit::Hertz},
        {"C", Unit::Celsius}, {"ohm", Unit::Ohm},        {"mV", Unit::Millivolt},
    };
    const auto unit = units.find(end);
    if (unit == units.end())
        return std::nullopt;
    return Signal{value, unit->second};
}

/// How a person names the place of a fault, behind a blank.
std::string placeOf(const FaultInfo& info, unsigned channel) {
    const std::string rack = " " + std::to_string(channel / 1000);
    const std::string forms[] = {" " + std::to_string(channel),
                                 rack + "." + std::to_string(channel / 100 % 10), rack, ""};
    return forms[static_cast<int>(info.place)];
}
const char* formOf(FaultPlace place) {
    constexpr const char* FORMS[] = {" CHANNEL", " RACK.SLOT", " RACK", ""};
    return FORMS[static_cast<int>(place)];
}

/// The place as a channel number.
std::optional<unsigned> parsePlace(FaultPlace place, std::string_view text) {
    if (place == FaultPlace::Channel)
        return bsp::parseNumber<unsigned>(text);
    const auto slot = parseSlot(std::string(text) + (place == FaultPlace::Rack ? ".0" : ""));
    if (!slot || slot->rack >= RACKS || slot->slot >= SLOTS)
        return std::nullopt;
    return slot->rack * 1000 + slot->slot * 100;
}

// As SupplyReport has them.
constexpr std::array<std::string_view, 5> MEASUREMENTS = {"vin", "vout", "iout", "ripple", "temp"};
constexpr std::array<std::string_view, 4> STATE_BITS = {"warning-low", "warning-high", "fail-low",
                                                        "fail-high"};

/// "ok", or the names of bits with commas between them.
std::optional<std::uint8_t> parseState(std::string_view text) {
    unsigned state = 0;
    for (std::size_t next = 0; text != "ok" && next <= text.size();) {
        const std::string_view word = text.substr(next, text.find(',', next) - next);
        const auto bit = std::ranges::find(STATE_BITS, word);
        if (bit == STATE_BITS.end())
            return std::nullopt;
        state |= 1u << (bit - STATE_BITS.begin());
        next += word.size() + 1;
    }
    return static_cast<std::uint8_t>(state);
}

// --- showing -------------------------------------------------------------------------------------

/// What follows a number of that unit.
const char* wordFor(Unit unit) {
    static const std::map<Unit, const char*> words = {{Unit::Milliampere, "mA"},
                                                      {Unit::Pulses, "pulses"},
                                                      {Unit::Celsius, "C"},
                                                      {Unit::Ohm, "ohm"},
                                                      {Unit::Millivolt, "mV"}};
    return words.contains(unit) ? words.at(unit) : "";
}
bool isCounted(Unit unit) {
    return unit == Unit::Bit || unit == Unit::Pulses;
}

std::string textOf(const Rack& rack, unsigned channel, Unit unit) {
    const double value = rack.get(channel, unit).value_or(NAN);
    if (unit == Unit::Bit)
        return value != 0 ? "on" : "off";
    char text[400];
    std::snprintf(text, sizeof text, "%.*f %s", isCounted(unit) ? 0 : 3, value, wordFor(unit));
    return text;
}

std::string textOf(const HartDevice::Text& text) {
    const std::string letters(text.data(), strnlen(text.data(), text.size()));
    return letters.substr(0, letters.find_last_not_of(' ') + 1);
}

void showGroup(const Rack& rack, unsigned first, Unit unit) {
    std::printf("       %04u  %s ", first, rack.isOutput(first) ? "out" : "in ");
    for (unsigned channel = first; const auto own = rack.unitOf(channel); ++channel) {
        std::printf(isCounted(unit) ? " %.0f" : " %7.3f", rack.get(channel, *own).value_or(NAN));
        if (*own != unit)
            std::printf("%s", wordFor(*own));
        if (const double hertz = rack.get(channel, Unit::Hertz).value_or(0); hertz > 0)
            std::printf("(%gHz)", hertz);
    }
    std::printf("%s%s\n", unit == Unit::Bit ? "" : "  ", wordFor(unit));
}

void showLoop(const Rack& rack, unsigned channel, const HartLoopState& loop) {
    std::printf("       %04u  %s  %s", channel, rack.isOutput(channel) ? "out" : "in ",
                textOf(rack, channel, Unit::Milliampere).c_str());
    if (rack.isOutput(channel))
        std::printf("  safe behaviour %u", loop.safeBehaviour);
    if (const auto& device = loop.device) {
        std::printf("  %s \"%s\"", textOf(device->tag).c_str(), textOf(device->message).c_str());
        for (unsigned code = 0; code <= UINT8_MAX; ++code)
            if (const HartVariable* variable = device->variable(static_cast<std::uint8_t>(code)))
                std::printf(" %u=%g", code, variable->value);
        std::printf(", %u commands", loop.commandFrames);
    }
    std::printf("\n");
}

void showReport(const SupplyReport& report) {
    std::printf(", kind=%u", report.kind);
    for (std::size_t i = 0; i < MEASUREMENTS.size(); ++i) {
        std::string state;
        for (std::size_t bit = 0; bit < STATE_BITS.size(); ++bit)
            if (report.states[i] >> bit & 1)
                state.append(state.empty() ? "" : ",").append(STATE_BITS[bit]);
        std::printf(" %s=%s", MEASUREMENTS[i].data(), state.empty() ? "ok" : state.c_str());
    }
}

void showModule(const Rack& rack, unsigned number, unsigned slot) {
    static const char* const cards[] = {"pulled", "failed", "not started", "passive", "active"};
    const ModuleType type = rack.plugged(number, slot);
    std::printf("  %u.%u  %s%s", number, slot, nameOf(type),
                rack.isSilent(number, slot) ? ", does not answer" : "");
    for (unsigned card = 0; isRemote(type) && card < 2; ++card)
        std::printf(", card %c %s", 'A' + card,
                    cards[static_cast<int>(rack.card(number, slot, card))]);
    if (const auto report = rack.report(number, slot))
        showReport(*report);
    std::printf("\n");
    for (unsigned group = 0; group < 8; ++group) {
        const unsigned first = number * 1000 + slot * 100 + group * 10;
        if (const auto unit = rack.unitOf(first))
            showGroup(rack, first, *unit);
        else if (const auto loop = rack.loop(first + LOOP_POINT))
            showLoop(rack, first + LOOP_POINT, *loop);
    }
}

void showFaults(const Rack& rack) {
    for (const FaultInfo& info : faults()) {
        constexpr unsigned END = RACKS * 1000;
        constexpr unsigned STEPS[] = {1, 100, 1000, END}; // by FaultPlace
        for (unsigned channel = 0; channel < END; channel += STEPS[static_cast<int>(info.place)])
            if (rack.hasFault(info.fault, channel))
                std::printf("Fault %s%s: %s\n", info.name, placeOf(info, channel).c_str(),
                            info.what);
    }
}

std::string show(Rack& rack, Arguments) {
    const bool shared = rack.kind() != Kind::Standard;
    if (rack.kind() == Kind::Remote)
        std::printf("Remote I/O\n");
    else
        std::printf("%s rack, fail line %s\n", shared ? "Shared" : "Standard",
                    rack.failLineUp() ? "up" : "low: outputs are off");
    for (unsigned number = 1; number <= 2; ++number) {
        const ControllerState controller = rack.controller(number);
        if (controller.running || number == 1 || shared)
            std::printf("Controller %u: %s%s%s\n", number,
                        controller.running ? "running" : "not running",
                        controller.hasBus ? ", has the bus" : "",
                        controller.forceLed ? ", FORCE LED on" : "");
    }
    if (const unsigned falls = rack.failLineFalls(); falls > 0 && rack.kind() == Kind::Shared)
        std::printf("Falls of the fail line: %u\n", falls);
    static const char* const supplies[] = {"no supply", "supply good", "supply failed"};
    for (unsigned number = 0; number < RACKS; ++number) {
        if (rack.supply(number) == Supply::Absent)
            continue;
        std::printf("Rack %u: %s\n", number, supplies[static_cast<int>(rack.supply(number))]);
        for (unsigned slot = 0; slot < SLOTS; ++slot)
            if (rack.plugged(number, slot) != ModuleType::None)
                showModule(rack, number, slot);
    }
    showFaults(rack);
    return {};
}

std::string watch(Rack& rack, Arguments arguments) {
    do {
        std::printf("\033[H\033[J");
        show(rack, arguments);
    } while (tools::pause(std::chrono::milliseconds(500)));
    return {};
}

// --- changing ------------------------------------------------------------------------------------

std::string rebuild(Rack& rack, Arguments arguments) {
    static const std::map<std::string_view, Kind> kinds = {
        {"standard", Kind::Standard}, {"shared", Kind::Shared}, {"remote", Kind::Remote}};
    const auto kind = kinds.find(arguments[0]);
    if (kind == kinds.end())
        return "a rack is \"standard\", \"shared\" or \"remote\"";
    const auto revision = arguments.size() > 1 ? bsp::parseNumber<unsigned>(arguments[1]) : 2;
    return rack.rebuild(kind->second, revision.value_or(0));
}

std::string plug(Rack& rack, Arguments arguments) {
    const auto slot = parseSlot(arguments[0]);
    if (!slot)
        return SLOT_FORM;
    const auto type = typeNamed(arguments[1]);
    if (!type) {
        std::string names;
        for (const ModuleType known : moduleTypes())
            names += std::string(" ") + nameOf(known);
        return std::string("there is no module type \"") + arguments[1] + "\"; there are" + names;
    }
    return rack.plug(slot->rack, slot->slot, *type);
}

/// For a first start: a module of each common kind, unless somebody has plugged modules before.
std::string furnish(Rack& rack, Arguments) {
    for (unsigned number = 0; number < RACKS; ++number)
        for (unsigned slot = 0; slot < SLOTS; ++slot)
            if (rack.plugged(number, slot) != ModuleType::None)
                return {};
    unsigned slot = 0;
    for (const ModuleType type :
         {ModuleType::AI8, ModuleType::AO4, ModuleType::DI16, ModuleType::DO16})
        rack.plug(0, slot++, type);
    return {};
}

std::string removeModule(Rack& rack, Arguments arguments) {
    std::string error;
    if (const auto slot = parseModule(rack, arguments[0], error))
        rack.remove(slot->rack, slot->slot);
    return error;
}

std::string silence(Rack& rack, Arguments arguments) {
    const std::string_view state = arguments[1];
    if (state != "on" && state != "off")
        return "a module's silence is \"on\" or \"off\"";
    std::string error;
    if (const auto slot = parseModule(rack, arguments[0], error))
        rack.silence(slot->rack, slot->slot, state == "on");
    return error;
}

std::string setSupply(Rack& rack, Arguments arguments) {
    static const std::map<std::string_view, Supply> supplies = {
        {"good", Supply::Good}, {"failed", Supply::Failed}, {"absent", Supply::Absent}};
    const auto number = bsp::parseNumber<unsigned>(arguments[0]);
    const auto supply = supplies.find(arguments[1]);
    if (!number)
        return "name the rack by its number, 0 to 15";
    if (supply == supplies.end())
        return "a supply is \"good\", \"failed\" or \"absent\"";
    return rack.setSupply(*number, supply->second);
}

std::string setReport(Rack& rack, Arguments arguments) {
    const auto slot = parseSlot(arguments[0]);
    auto report = slot ? rack.report(slot->rack, slot->slot) : std::nullopt;
    if (!report)
        return std::string("there is no Supply module in slot ") + arguments[0];
    for (const std::string_view change : arguments.subspan(1)) {
        const std::string_view name = change.substr(0, change.find('='));
        const std::string_view text = change.substr(std::min(name.size() + 1, change.size()));
        const auto found = std::ranges::find(MEASUREMENTS, name);
        const auto value = name == "kind" ? bsp::parseNumber<std::uint8_t>(text) : parseState(text);
        if (!value || (name != "kind" && found == MEASUREMENTS.end()))
            return "\"" + std::string(change) + "\" is nothing like kind=3 or vin=warning-low";
        (name == "kind" ? report->kind : report->states[found - MEASUREMENTS.begin()]) = *value;
    }
    return rack.setReport(slot->rack, slot->slot, *report);
}

std::string set(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    if (!channel)
        return std::string("\"") + arguments[0] + "\" is not a channel number";
    const auto signal = parseSignal(arguments[1]);
    if (!signal)
        return std::string("\"") + arguments[1] +
               "\" is not a signal; write for example on, off, 12mA, 2.5V, 50%, 10p, 50Hz or 21.5C";
    return rack.set(*channel, signal->value, signal->unit);
}

std::string get(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    const auto unit = channel ? rack.unitOf(*channel) : std::nullopt;
    if (!unit)
        return std::string("no module has the channel ") + arguments[0];
    std::printf("%s\n", textOf(rack, *channel, *unit).c_str());
    return {};
}

std::string changeCard(Rack& rack, Arguments arguments) {
    const std::string_view card = arguments[1], state = arguments[2];
    if ((card != "A" && card != "B") || (state != "in" && state != "out"))
        return "card \"A\" or \"B\" goes \"in\" or \"out\"";
    std::string error;
    const auto slot = parseModule(rack, arguments[0], error);
    return slot ? rack.setCard(slot->rack, slot->slot, card == "B", state == "in") : error;
}

std::string causeFault(Rack& rack, Arguments arguments) {
    const std::vector<FaultInfo> known = faults();
    const auto info = std::ranges::find(known, std::string_view(arguments[0]), &FaultInfo::name);
    if (info == known.end())
        return std::string("there is no fault \"") + arguments[0] + "\"; the help lists them";
    const bool everywhere = info->place == FaultPlace::Nowhere;
    const auto channel = everywhere ? 0 : parsePlace(info->place, arguments[1]);
    const std::string_view state = arguments.back();
    if (!channel || arguments.size() != (everywhere ? 2 : 3) || (state != "on" && state != "off"))
        return std::string("usage: fault ") + info->name + formOf(info->place) + " on|off";
    return rack.setFault(info->fault, *channel, state == "on");
}

// --- HART devices --------------------------------------------------------------------------------

std::string attach(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    if (!channel)
        return "name the loop by its channel number";
    const auto loop = rack.loop(*channel);
    HartDevice device = loop && loop->device ? *loop->device : HartDevice{};
    device.tag = HartDevice::text(arguments[1]);
    device.message = HartDevice::text(arguments.size() > 2 ? arguments[2] : "");
    return rack.setDevice(*channel, device);
}

std::string detach(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    return channel ? rack.setDevice(*channel, std::nullopt) : "name the loop by its channel number";
}

std::string setVariable(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    auto loop = channel ? rack.loop(*channel) : std::nullopt;
    if (!loop || !loop->device)
        return std::string("there is no HART device on channel ") + arguments[0];
    const auto given = [&](std::size_t i, const char* otherwise) {
        return i < arguments.size() ? arguments[i] : otherwise;
    };
    const auto code = bsp::parseNumber<std::uint8_t>(arguments[1]);
    const auto value = bsp::parseNumber<double>(arguments[2]);
    const auto unit = bsp::parseNumber<std::uint16_t>(given(3, "0"));
    const auto status = bsp::parseNumber<std::uint8_t>(given(4, "128"));
    if (!code || !value || !unit || !status)
        return "code and status are 0 to 255, the unit is 0 to 65535, and the value a number";
    if (!loop->device->set({*code, *value, *unit, *status}))
        return "the device has room for 16 variables";
    return rack.setDevice(*channel, loop->device);
}

// --- following -----------------------------------------------------------------------------------

std::string trace(Rack& rack, Arguments) {
    std::uint64_t next = rack.writes();
    do {
        for (const TracedWrite& write : rack.writesSince(next)) {
            const auto seconds = static_cast<std::time_t>(write.time / 1000000000);
            std::tm time;
            localtime_r(&seconds, &time);
            std::printf("%02d:%02d:%02d.%06u  controller %u  module %u.%u  byte %2u <- 0x%02X\n",
                        time.tm_hour, time.tm_min, time.tm_sec,
                        static_cast<unsigned>(write.time % 1000000000 / 1000), write.controller,
                        write.rack, write.slot, write.offset, write.value);
            next = write.number + 1;
        }
    } while (tools::pause(std::chrono::milliseconds(20)));
    return {};
}

std::string simulate(Rack& rack, Arguments arguments) {
    const auto output = bsp::parseNumber<unsigned>(arguments[0]);
    const auto input = bsp::parseNumber<unsigned>(arguments[1]);
    if (!output || !input)
        return "name the output and the input by their channel numbers";
    FirstOrderLag process(*output, *input);
    const std::map<std::string_view, double*> parameters = {
        {"lag", &process.timeConstant}, {"gain", &process.gain}, {"bias", &process.bias}};
    std::unique_ptr<Rack> other;
    std::string error;
    for (const std::string_view text : arguments.subspan(2)) {
        const std::size_t sign = text.find('=');
        if (text.starts_with("output-rack=")) {
            if (!(other = Rack::open(std::string(text.substr(sign + 1)), error)))
                return error;
            continue;
        }
        const auto parameter = parameters.find(text.substr(0, sign));
        char* end = nullptr;
        if (parameter != parameters.end() && sign != std::string_view::npos)
            *parameter->second = std::strtod(text.data() + sign + 1, &end);
        if (!end || end == text.data() + sign + 1 || *end != 0)
            return "\"" + std::string(text) + "\" is not lag=SECONDS, gain=FACTOR or bias=PERCENT";
    }

    const Rack& outputs = other ? *other : rack;
    error = process.step(outputs, rack, 0);
    if (!error.empty())
        return error;
    auto last = std::chrono::steady_clock::now();
    auto nextReport = last;
    do { // the process goes on while a module is pulled
        const auto now = std::chrono::steady_clock::now();
        error = process.step(outputs, rack, std::chrono::duration<double>(now - last).count());
        last = now;
        if (now >= nextReport) {
            std::printf("output %6.1f %%   input %6.1f %%   %s\n",
                        outputs.get(*output, Unit::Percent).value_or(NAN), process.value(),
                        error.c_str());
            nextReport += std::chrono::seconds(1);
        }
    } while (tools::pause(std::chrono::milliseconds(20)));
    return {};
}

// --- commands ------------------------------------------------------------------------------------

constexpr tools::Command<std::string(Rack& rack, Arguments arguments)> COMMANDS[] = {
    {"show", "", 0, 0, show, "Shows the rack, its modules and all their signals."},
    {"watch", "", 0, 0, watch, "Shows them twice a second, until Ctrl-C."},
    {"plug", "RACK.SLOT TYPE", 2, 2, plug,
     "Plugs a module: 8DI, 16DI, 8DO, 16DO, 8DI4DO, 8AI, 4AO, 16Pul, 8Temp, 8HartIn or 8HartOut; "
     "into remote I/O both cards of a 16DI_IOR, 16DO_IOR, 8AI_IOR or 8AO_IOR. "
     "Supply is a power supply that measures; with remote I/O it goes into 15.0 or 15.1. "
     "A rack that had no power supply gets one."},
    {"furnish", "", 0, 0, furnish,
     "Plugs an 8AI, a 4AO, a 16DI and a 16DO module into rack 0 if there is no module yet."},
    {"remove", "RACK.SLOT", 1, 1, removeModule, "Pulls the module out."},
    {"set", "CHANNEL SIGNAL", 2, 2, set,
     "Puts a signal on an input: on, off, 12mA, 2.5V, 50% (of 4 to 20 mA); 10p for 10 pulses, "
     "50Hz "
     "for steady ones; on a temperature module 21.5C, 100ohm or 15mV."},
    {"get", "CHANNEL", 1, 1, get, "Prints the signal on an input or an output."},
    {"supply", "RACK good|failed|absent", 2, 2, setSupply,
     "Changes a rack's power supply. A failed one reports a fault: with fault-state in the RES "
     "block's FEATURE_SEL, all inputs are Bad and all outputs off until 3 s after its end; else "
     "nothing stops. An absent one does not answer, as where there is no rack: that is no fault, "
     "and nothing stops."},
    {"report", "RACK.SLOT NAME=VALUE...", 2, 7, setReport,
     "Sets what a Supply module reports: its kind (a number), and vin, vout, iout, ripple and "
     "temp: "
     "ok, warning-low, warning-high, fail-low, fail-high, or several with commas between them."},
    {"silence", "RACK.SLOT on|off", 2, 2, silence,
     "Makes a plugged module stop answering the controller (on), or answer again (off)."},
    {"card", "RACK.SLOT A|B in|out", 3, 3, changeCard,
     "Pulls one card of a remote module, or plugs a new one."},
    {"attach", "CHANNEL TAG [MESSAGE]", 2, 3, attach,
     "Puts a HART device on a loop, or changes its texts. A loop is point 8 of its group."},
    {"detach", "CHANNEL", 1, 1, detach, "Takes the device away."},
    {"variable", "CHANNEL CODE VALUE [UNIT [STATUS]]", 3, 5, setVariable,
     "Sets the device's variable of that code, with a fieldbus unit code and status (128 good)."},
    {"fault", "NAME [PLACE] on|off", 2, 3, causeFault, "Causes a fault (see below), or ends it."},
    {"trace", "", 0, 0, trace,
     "Prints every byte that controllers write to modules, until Ctrl-C."},
    {"simulate", "OUTPUT INPUT [NAME=VALUE...]", 2, 6, simulate,
     "Runs a process between two analog channels, until Ctrl-C: the input follows gain x output + "
     "bias with a first-order lag. Usually they are lag=5 (seconds), gain=1 and bias=0 (percent). "
     "With output-rack=FILE, the output is one of another module's rack."},
    {"new", "standard|shared|remote [REVISION]", 1, 2, rebuild,
     "Empties the rack and makes it one for one controller module, one that two redundant "
     "modules share (interface revision 1 or 2), or remote I/O: racks 0 to 3 with slots 0 to 3. "
     "No module may be running on it."},
};

void printHelp() {
    std::printf("Usage: qkrm-rack [--rack=FILE] COMMAND ...\n\n"
                "Handles the rack of I/O modules that a QKRM module is plugged into.\n\n");
    tools::printCommands(COMMANDS);
    std::printf("\nFaults:\n");
    for (const FaultInfo& info : faults())
        std::printf("  %-20s%s\n", (info.name + std::string(formOf(info.place))).c_str(),
                    info.what);
    std::printf(
        "\nCHANNEL is the number that blocks use: rack x 1000 + slot x 100 + group x 10 +\n"
        "point. RACK is 0 to 15, SLOT 0 to 6; blocks and ladder programs use the slots\n"
        "0 to 3.\n\n"
        "Without --rack the settings \"rack\" and \"state\" decide, as for the module: the\n"
        "file is QKRM_RACK, or else that line of qkrm.conf, or else \"rack\" in the state\n"
        "directory QKRM_STATE. A file that is missing is made.\n\n"
        "Example:\n\n"
        "  $ qkrm-rack plug 1.0 8AI\n"
        "  $ qkrm-rack set 1001 50%%\n"
        "  $ qkrm-rack get 1001\n"
        "  12.000 mA\n");
}

void execute(Arguments arguments) {
    tools::Option file{"--rack", "FILE"};
    tools::takeOptions({&file, 1}, arguments);
    const auto& command = tools::takeCommand(COMMANDS, arguments);
    const std::string path = file.given.empty() ? tools::usualRack() : file.given;
    // The state directory may not be there before the module's first start.
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    std::string error;
    const auto rack = Rack::open(path, error);
    if (!rack)
        throw tools::Failure(error);
    error = command.run(*rack, arguments);
    if (!error.empty())
        throw tools::Failure(error);
}

} // namespace

int main(int count, char** values) {
    return tools::run(execute, printHelp, count, values);
}
