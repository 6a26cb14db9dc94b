// qkrm-host: a module's ladder program in a person's hands.

#include "Project.h"

#include <1131/Instructions.h>
#include <bsp/Settings.h>
#include <tools/CommandLine.h>

#include <arpa/inet.h>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

using namespace host;
using tools::Arguments;

namespace {

/// The module and this host, as the options name them.
struct Place {
    HostAddress module;
    HostAddress own;
    Link link() const { return Link(module, own); }
};

HostAddress parseAddress(const std::string& text) {
    HostAddress result;
    if (inet_pton(AF_INET, text.c_str(), result.data()) != 1)
        throw Failure("\"" + text + "\" is not an address such as 127.0.0.1");
    return result;
}

bool parseSwitch(std::string_view text) {
    if (text != "on" && text != "off")
        throw Failure("say \"on\" or \"off\"");
    return text == "on";
}

// --- finding and showing -------------------------------------------------------------------------

/// A text of fixed length that is filled up with blanks.
template <std::size_t Size>
std::string text(const char (&padded)[Size]) {
    const std::string_view all(padded, Size);
    return std::string(all.substr(0, all.find_last_not_of(std::string_view(" \0", 2)) + 1));
}

void print(const Module& module) {
    const HostIdentityRecord& identity = module.identity;
    const std::time_t built = identity.firmwareDate.get();
    char date[16];
    std::strftime(date, sizeof date, "%Y-%m-%d", std::gmtime(&built));
    std::printf("%-15s  serial number %u, firmware %s of %s", textOf(module.address).c_str(),
                identity.serialNumber.get(), text(identity.firmwareVersion).c_str(), date);
    if (identity.partnerSerialNumber != 0)
        std::printf(", partner %u", identity.partnerSerialNumber.get());
    std::printf("\n");
}

void find(const Place&, Arguments) {
    const std::vector<Module> modules = findModules();
    for (const Module& module : modules)
        print(module);
    if (modules.empty())
        throw Failure("no module answers on this machine and in its networks");
}

/// The modes that a host switches, in the order in which the module tells them.
struct Mode {
    std::string_view name;
    LadderCommandCode command;
};
constexpr Mode MODES[] = {
    {"freeze-inputs", COMMAND_FREEZE_INPUTS},
    {"freeze-outputs", COMMAND_FREEZE_OUTPUTS},
    {"save", COMMAND_SAVE_MODE},
    {"force", COMMAND_FORCE_MODE},
};

std::uint32_t readScanTime(Link& link) {
    constexpr std::uint32_t SYNCHRONISATION = 1'000'000; // the module tells both in turn
    std::uint32_t time = SYNCHRONISATION;
    for (int i = 0; i < 2 && time >= SYNCHRONISATION; ++i)
        time = ByteReader(link.command(COMMAND_SCAN_TIME)).take<le32>();
    return time;
}

void show(const Place& place, Arguments) {
    print(askModule(place.module));
    Link link = place.link();
    static constexpr const char* states[] = {"stopped", "runs", "waits: the partner is active"};
    const Bytes state = link.ask(SERVICE_CHECK_FUNCTIONALITY);
    std::printf("Program          %s\n", state.at(1) < 3 ? states[state.at(1)] : "?");
    std::printf("Project          %s\n", readProjectName(link).c_str());
    std::printf("Scan time        %u ms\n", readScanTime(link));
    std::printf("Modes           ");
    const Bytes switches = link.command(COMMAND_READ_MODES);
    for (std::size_t i = 0; i < std::size(MODES); ++i)
        std::printf(" %s %s%s", MODES[i].name.data(), switches.at(i) ? "on" : "off",
                    i + 1 < std::size(MODES) ? "," : "\n");
}

void showProject(const Place& place, Arguments) {
    Link link = place.link();
    std::printf("%s", readProject(link).text.c_str());
}

const char* nameOf(ladder::Kind kind) {
    switch (kind) {
    case ladder::Kind::Bool:
        return "bool";
    case ladder::Kind::Channel:
        return "channel";
    case ladder::Kind::LongS:
        return "LS";
    case ladder::Kind::LongD:
        return "LD";
    case ladder::Kind::FloatS:
        return "FS";
    case ladder::Kind::FloatD:
        return "FD";
    case ladder::Kind::Unread:
        return "any";
    case ladder::Kind::EdgeMemory:
        break;
    }
    return nullptr;
}

void listInstructions(const Place&, Arguments) {
    for (const OpCodeInfo& instruction : kasOpCodeInfo) {
        if (instruction.eStatus != OpCodeStatus_Used || !instruction.step)
            continue;
        std::printf("%-12s", instruction.name);
        for (const ladder::Kind kind : instruction.operands)
            if (const char* name = nameOf(kind))
                std::printf(" %s", name);
        std::printf("\n");
    }
}

// --- changing ------------------------------------------------------------------------------------

void loadProject(const Place& place, Arguments arguments) {
    const std::string file = arguments[0];
    std::ifstream opened(file);
    if (file != "-" && (!opened || std::filesystem::is_directory(file)))
        throw Failure("there is no file " + file);
    std::istream& in = file == "-" ? std::cin : opened;
    const std::string text(std::istreambuf_iterator<char>(in), {});
    const Project project =
        parseProject(text, file.substr(file.find_last_of('/') + 1).substr(0, 32));
    Link link = place.link();
    download(link, project);
}

void chooseMode(const Place& place, std::uint8_t run) {
    place.link().ask(SERVICE_CHOOSE_MODE, {run});
}

void switchMode(const Place& place, Arguments arguments) {
    for (const Mode& mode : MODES)
        if (mode.name == arguments[0]) {
            place.link().command(mode.command, {parseSwitch(arguments[1])});
            return;
        }
    throw Failure(std::string("there is no mode \"") + arguments[0] + "\"");
}

void read(const Place& place, Arguments arguments) {
    std::vector<Variable> variables;
    for (const char* name : arguments)
        variables.push_back(parseVariable(name));
    Link link = place.link();
    std::map<const Area*, std::vector<std::uint32_t>> areas;
    for (const Variable& variable : variables) {
        const Area& area = *variable.area;
        if (!areas.contains(&area))
            areas[&area] = readAll(link, area);
        const std::size_t position = variable.index - area.first;
        if (position >= areas[&area].size())
            throw Failure("the module's project does not use " + textOf(variable));
        std::printf("%s = %s\n", textOf(variable).c_str(),
                    textOf(area, areas[&area][position]).c_str());
    }
}

void writeValues(const Place& place, Arguments arguments) {
    std::map<Variable, std::uint32_t> values;
    for (const std::string_view argument : arguments) {
        const auto equals = std::min(argument.find('='), argument.size());
        const Variable variable = parseVariable(argument.substr(0, equals));
        values[variable] = parseValue(
            *variable.area, std::string(argument.substr(std::min(equals + 1, argument.size()))));
    }
    Link link = place.link();
    write(link, values);
}

// --- commands ------------------------------------------------------------------------------------

constexpr std::size_t ANY = 1000;
constexpr tools::Command<void(const Place& place, Arguments arguments)> COMMANDS[] = {
    {"find", "", 0, 0, find, "Lists the modules on this machine and in its networks."},
    {"show", "", 0, 0, show, "Shows what the module tells of itself and of its program."},
    {"download", "FILE", 1, 1, loadProject,
     "Puts a project into the module; \"-\" reads it from the standard input."},
    {"run", "", 0, 0, [](const Place& place, Arguments) { chooseMode(place, 1); },
     "Runs the program."},
    {"stop", "", 0, 0, [](const Place& place, Arguments) { chooseMode(place, 0); },
     "Stops it: outputs take their save values."},
    {"read", "VALUE...", 1, ANY, read, "Prints values of the program."},
    {"write", "VALUE=NUMBER...", 1, ANY, writeValues,
     "Changes values of a project that this tool has downloaded; the program goes on."},
    {"mode", "freeze-inputs|freeze-outputs|save|force on|off", 2, 2, switchMode,
     "Holds inputs or outputs as they are, puts the save values out, or marks forced values."},
    {"project", "", 0, 0, showProject, "Prints the project that this tool has downloaded."},
    {"instructions", "", 0, 0, listInstructions,
     "Lists the instructions of a program, each with what its operands are."},
};

void printHelp() {
    std::printf("Usage: qkrm-host [--module=ADDRESS] [--from=ADDRESS] COMMAND ...\n\n"
                "Handles the ladder program of a QKRM module.\n\n");
    tools::printCommands(COMMANDS);
    std::printf(
        "\nVALUE is LS0, LS1 ... (whole numbers), FS0 ... (floating-point numbers) or B10240 ...\n"
        "(0 or 1).\n\n"
        "A project is a text. Example:\n\n"
        "  project TANK 1     # programs of one project take over each other's values\n"
        "  inputs 0 1         # groups of 8 points: rack x 100 + slot x 10 + group\n"
        "  outputs 10\n"
        "  LS0 = 1000         # a value to begin with\n"
        "  LDC 3              # all other lines are the program: here, when input 0003 is on,\n"
        "  STM 10240          # bool 10240 is,\n"
        "  _TONr 10240,10241,0,0\n"
        "  LDM 10241          # and 1000 ms later bool 10241 and output 0105\n"
        "  STC 105\n"
        "  _END\n\n"
        "The module is the one that has the same settings as this tool, unless --module names\n"
        "another. It connects to this host's port %u. The address --from is chosen by itself;\n"
        "name it when the module reaches this machine at another one.\n",
        HOST_LINK_PORT);
}

/// The module that has the same settings.
HostAddress usualModule() {
    if (const std::string error = settings::load({}); !error.empty())
        throw Failure(error);
    return parseAddress(settings::text("interface-a"));
}

/// Takes the options that come before the command.
Place takeOptions(Arguments& arguments) {
    Place place{};
    for (; !arguments.empty(); arguments = arguments.subspan(1)) {
        const std::string_view argument = arguments[0];
        const std::string value(argument.substr(std::min(argument.find('=') + 1, argument.size())));
        if (argument.starts_with("--module="))
            place.module = parseAddress(value);
        else if (argument.starts_with("--from="))
            place.own = parseAddress(value);
        else
            break;
    }
    return place;
}

void execute(Arguments arguments) {
    Place place = takeOptions(arguments);
    const auto* command = tools::takeCommand(COMMANDS, arguments, "qkrm-host");
    if (!command)
        return printHelp();
    if (place.module == HostAddress{})
        place.module = usualModule();
    command->run(place, arguments);
}

} // namespace

int main(int count, char** values) {
    return tools::run("qkrm-host", execute, count, values);
}
