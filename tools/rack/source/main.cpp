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
        {"%", Unit::Percent}, {"p", Unit::Pulses},
    };
    const auto unit = units.find(end);
    if (unit == units.end())
        return std::nullopt;
    return Signal{value, unit->second};
}

// --- showing -------------------------------------------------------------------------------------

std::string textOf(double value, Unit unit) {
    char text[64];
    switch (unit) {
    case Unit::Bit:
        return value != 0 ? "on" : "off";
    case Unit::Pulses:
        std::snprintf(text, sizeof text, "%.0f pulses", value);
        break;
    default:
        std::snprintf(text, sizeof text, "%.3f mA", value);
    }
    return text;
}

void showModule(const Rack& rack, unsigned number, unsigned slot) {
    std::printf("  %u.%u  %s%s\n", number, slot, nameOf(rack.plugged(number, slot)),
                rack.isSilent(number, slot) ? ", does not answer" : "");
    for (unsigned group = 0; group < 2; ++group) {
        const unsigned first = number * 1000 + slot * 100 + group * 10;
        const auto unit = rack.unitOf(first);
        if (!unit)
            continue;
        std::printf("       %04u  %s ", first, rack.isOutput(first) ? "out" : "in ");
        for (unsigned channel = first; rack.unitOf(channel); ++channel) {
            const double value = rack.get(channel, *unit).value_or(NAN);
            if (*unit == Unit::Milliampere)
                std::printf(" %7.3f", value);
            else
                std::printf(" %.0f", value);
        }
        std::printf("%s\n", *unit == Unit::Milliampere ? "  mA"
                            : *unit == Unit::Pulses    ? "  pulses"
                                                       : "");
    }
}

std::string show(Rack& rack, Arguments) {
    const bool shared = rack.kind() == Kind::Shared;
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
    static const char* const supplies[] = {"no supply", "supply good", "supply failed"};
    for (unsigned number = 0; number < RACKS; ++number) {
        if (rack.supply(number) == Supply::Absent)
            continue;
        std::printf("Rack %u: %s\n", number, supplies[static_cast<int>(rack.supply(number))]);
        for (unsigned slot = 0; slot < SLOTS; ++slot)
            if (rack.plugged(number, slot) != ModuleType::None)
                showModule(rack, number, slot);
    }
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
    const std::string_view kind = arguments[0];
    if (kind != "standard" && kind != "shared")
        return "a rack is \"standard\" or \"shared\"";
    const auto revision = arguments.size() > 1 ? bsp::parseNumber<unsigned>(arguments[1]) : 2;
    return rack.rebuild(kind == "shared" ? Kind::Shared : Kind::Standard, revision.value_or(0));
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

std::string set(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    if (!channel)
        return std::string("\"") + arguments[0] + "\" is not a channel number";
    const auto signal = parseSignal(arguments[1]);
    if (!signal)
        return std::string("\"") + arguments[1] +
               "\" is not a signal; write for example on, off, 12mA, 2.5V, 50% or 10p";
    return rack.set(*channel, signal->value, signal->unit);
}

std::string get(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    const auto unit = channel ? rack.unitOf(*channel) : std::nullopt;
    if (!unit)
        return std::string("no module has the channel ") + arguments[0];
    std::printf("%s\n", textOf(rack.get(*channel, *unit).value_or(NAN), *unit).c_str());
    return {};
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
    for (const std::string_view text : arguments.subspan(2)) {
        const std::size_t sign = text.find('=');
        const auto parameter = parameters.find(text.substr(0, sign));
        char* end = nullptr;
        if (parameter != parameters.end() && sign != std::string_view::npos)
            *parameter->second = std::strtod(text.data() + sign + 1, &end);
        if (!end || end == text.data() + sign + 1 || *end != 0)
            return "\"" + std::string(text) + "\" is not lag=SECONDS, gain=FACTOR or bias=PERCENT";
    }

    std::string error = process.step(rack, 0);
    if (!error.empty())
        return error;
    auto last = std::chrono::steady_clock::now();
    auto nextReport = last;
    do { // the process goes on while a module is pulled
        const auto now = std::chrono::steady_clock::now();
        error = process.step(rack, std::chrono::duration<double>(now - last).count());
        last = now;
        if (now >= nextReport) {
            std::printf("output %6.1f %%   input %6.1f %%   %s\n",
                        rack.get(*output, Unit::Percent).value_or(NAN), process.value(),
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
     "Plugs a module: 8DI, 16DI, 8DO, 16DO, 8DI4DO, 8AI, 4AO or 16Pul.\n"
     "A rack that had no power supply gets one."},
    {"furnish", "", 0, 0, furnish,
     "Plugs an 8AI, a 4AO, a 16DI and a 16DO module into rack 0 if there is no module yet."},
    {"remove", "RACK.SLOT", 1, 1, removeModule, "Pulls the module out."},
    {"set", "CHANNEL SIGNAL", 2, 2, set,
     "Puts a signal on an input: on, off, 12mA, 2.5V, 50% (of 4 to 20 mA), or 10p for 10 pulses."},
    {"get", "CHANNEL", 1, 1, get, "Prints the signal on an input or an output."},
    {"supply", "RACK good|failed|absent", 2, 2, setSupply, "Changes a rack's power supply."},
    {"silence", "RACK.SLOT on|off", 2, 2, silence,
     "Makes a plugged module stop answering the controller (on), or answer again (off)."},
    {"trace", "", 0, 0, trace,
     "Prints every byte that controllers write to modules, until Ctrl-C."},
    {"simulate", "OUTPUT INPUT [lag=SECONDS] [gain=FACTOR] [bias=PERCENT]", 2, 5, simulate,
     "Runs a process between two analog channels, until Ctrl-C: the input follows gain x output\n"
     "+ bias with a first-order lag. Without parameters: lag 5 s, gain 1, bias 0."},
    {"new", "standard|shared [REVISION]", 1, 2, rebuild,
     "Empties the rack and makes it one for one controller module, or one that two redundant\n"
     "modules share (interface revision 1 or 2). No module may be running on it."},
};

void printHelp() {
    std::printf("Usage: qkrm-rack [--rack=FILE] COMMAND ...\n\n"
                "Handles the rack of I/O modules that a QKRM module is plugged into.\n\n");
    tools::printCommands(COMMANDS);
    std::printf(
        "\nCHANNEL is the number that blocks use: rack x 1000 + slot x 100 + group x 10 + point.\n"
        "RACK is 0 to 15, SLOT 0 to 6; blocks and ladder programs use the slots 0 to 3.\n\n"
        "Without --rack the settings \"rack\" and \"state\" decide, as for the module: the file\n"
        "is QKRM_RACK, or else that line of qkrm.conf, or else \"rack\" in the state directory\n"
        "QKRM_STATE. A file that is missing is made.\n\n"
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
