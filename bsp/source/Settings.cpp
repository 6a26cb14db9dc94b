#include <bsp/Settings.h>

#include <bsp/Text.h>

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <optional>

namespace settings {
namespace {

// Every setting of the module. Adding a line here is all that a new one needs.
constexpr std::array SETTINGS{
    Setting{"state", Kind::Text, "",
            "directory where the module keeps its memory; two modules need two of them. Default: "
            "$XDG_STATE_HOME/qkrm or ~/.local/state/qkrm"},
    Setting{"interface-a", Kind::Address, "127.0.0.1",
            "address of this machine that is the module's Ethernet interface A"},
    Setting{"interface-b", Kind::Address, "127.0.1.1",
            "address of this machine that is the module's Ethernet interface B"},
    Setting{"telnet-port", Kind::Port, "2323", "TCP port of the maintenance console"},
    Setting{"log-port", Kind::Port, "6972", "UDP port that log lines are broadcast to"},
    Setting{"log-multicast-port", Kind::Port, "7580",
            "UDP port that log lines are sent to when the group 224.0.0.50 gets them"},
    Setting{
        "login-user", Kind::Text, "admin",
        "user of the maintenance console and the web pages, at most 8 characters; applied together "
        "with the password"},
    Setting{"login-password", Kind::Secret, "",
            "that user's password, of which the first 8 characters count. Applied at every start; "
            "without it the module keeps the one it has, and the first start makes one up"},
    Setting{"serial-number", Kind::Number, "0",
            "the module's serial number; 0 keeps the one it has, and the first start makes one up"},
    Setting{
        "service-code", Kind::Secret, "",
        "number up to 65535 that a host writes to MANUFAC_ID, DEV_TYPE or a serial number to be "
        "allowed one change of it; without it they cannot be changed"},
    Setting{
        "rack", Kind::Text, "",
        "file that is the rack of I/O modules; two modules can share one, and qkrm-rack handles "
        "it. Default: the file rack in the state directory"},
    Setting{"controller", Kind::Number, "1",
            "the module's controller position in the rack, 1 or 2"},
    Setting{"simulate-jumper", Kind::Number, "0",
            "1 when the jumper is fitted that lets hosts simulate the inputs of function blocks"},
    Setting{"time", Kind::Text, "real",
            "\"real\", or the factor by which the module's time runs faster than the machine's"},
};

constexpr std::string_view FILE_NAME = "qkrm.conf";

/// The values given so far, in the order of the table.
std::array<std::optional<std::string>, SETTINGS.size()> values;

const Setting* find(std::string_view name) {
    const auto found = std::find_if(SETTINGS.begin(), SETTINGS.end(),
                                    [&](const Setting& setting) { return setting.name == name; });
    return found == SETTINGS.end() ? nullptr : &*found;
}

const Setting& declared(std::string_view name) {
    if (auto* setting = find(name))
        return *setting;
    std::fprintf(stderr, "There is no setting \"%.*s\".\n", static_cast<int>(name.size()),
                 name.data());
    std::abort();
}

std::optional<std::string>& valueOf(const Setting& setting) {
    return values[static_cast<std::size_t>(&setting - SETTINGS.data())];
}

/// What is wrong with a value, or nothing.
std::string_view objection(Kind kind, const std::string& value) {
    in_addr address;
    switch (kind) {
    case Kind::Text:
    case Kind::Secret:
        break;
    case Kind::Number:
        if (!bsp::parseNumber<std::uint32_t>(value))
            return "must be a whole number from 0 to 4294967295";
        break;
    case Kind::Port:
        if (auto number = bsp::parseNumber<std::uint32_t>(value);
            !number || *number < 1 || *number > 65535)
            return "must be a port from 1 to 65535";
        break;
    case Kind::Address:
        if (inet_pton(AF_INET, value.c_str(), &address) != 1)
            return "must be an IPv4 address such as 127.0.0.1";
        break;
    }
    return {};
}

/// Takes a value from one source, unless one that comes first has given one. Answers the error.
std::string offer(const Setting& setting, std::string value, std::string_view source) {
    if (auto wrong = objection(setting.kind, value); !wrong.empty())
        return std::string(setting.name) + " " + std::string(wrong) + " (" + std::string(source) +
               ")";
    if (auto& known = valueOf(setting); !known)
        known = std::move(value);
    return {};
}

std::string readArgument(std::string_view argument) {
    const auto equals = argument.find('=');
    auto* setting = argument.starts_with("--") && equals != argument.npos
                        ? find(argument.substr(2, equals - 2))
                        : nullptr;
    if (!setting)
        return "There is no option \"" + std::string(argument.substr(0, equals)) +
               "\"; settings are given as --name=value and listed by --help";
    if (setting->kind == Kind::Secret)
        return std::string(setting->name) +
               " is not taken from the command line, where other users " +
               "can read it; give it as " + environmentName(setting->name) + " or in " +
               std::string(FILE_NAME);
    return offer(*setting, std::string(argument.substr(equals + 1)), "command line");
}

std::string readLine(std::string_view line, const std::string& source) {
    line = bsp::trimmed(line);
    if (line.empty() || line.front() == '#')
        return {};
    const auto equals = line.find('=');
    if (equals == line.npos) // not shown: it may hold a secret
        return "Settings are written as name = value (" + source + ")";
    auto* setting = find(bsp::trimmed(line.substr(0, equals)));
    if (!setting || setting->name == "state")
        return "\"" + std::string(bsp::trimmed(line.substr(0, equals))) +
               "\" is no setting of this file (" + source + ")";
    return offer(*setting, std::string(bsp::trimmed(line.substr(equals + 1))), source);
}

std::string readFile(const std::string& path) {
    std::ifstream file(path);
    std::string line;
    for (int number = 1; std::getline(file, line); ++number)
        if (auto error = readLine(line, path + ", line " + std::to_string(number)); !error.empty())
            return error;
    return {};
}

std::string standardStateDirectory() {
    if (const char* states = std::getenv("XDG_STATE_HOME"); states && *states)
        return std::string(states) + "/qkrm";
    const char* home = std::getenv("HOME");
    return std::string(home ? home : ".") + "/.local/state/qkrm";
}

} // namespace

std::span<const Setting> all() {
    return SETTINGS;
}

std::string help() {
    std::string result;
    for (const Setting& setting : SETTINGS) {
        result += setting.kind == Kind::Secret ? environmentName(setting.name)
                                               : "--" + std::string(setting.name);
        result += "=" + std::string(setting.standard) + "\n    " + std::string(setting.help) + "\n";
    }
    return result;
}

std::string load(std::span<char* const> arguments) {
    for (const char* argument : arguments)
        if (auto error = readArgument(argument); !error.empty())
            return error;
    for (const Setting& setting : SETTINGS) {
        const auto variable = environmentName(setting.name);
        if (const char* value = std::getenv(variable.c_str()))
            if (auto error = offer(setting, value, variable); !error.empty())
                return error;
    }
    return readFile(text("state") + "/" + std::string(FILE_NAME));
}

std::string text(std::string_view name) {
    auto& setting = declared(name);
    if (auto& value = valueOf(setting))
        return *value;
    return name == "state" ? standardStateDirectory() : std::string(setting.standard);
}

std::uint32_t number(std::string_view name) {
    return bsp::parseNumber<std::uint32_t>(text(name)).value_or(0);
}
std::uint16_t port(std::string_view name) {
    return static_cast<std::uint16_t>(number(name));
}

void set(std::string_view name, std::string_view value) {
    valueOf(declared(name)) = value;
}

std::string environmentName(std::string_view name) {
    std::string result = "QKRM_";
    for (const char letter : name)
        result +=
            letter == '-' ? '_' : static_cast<char>(letter >= 'a' ? letter - 'a' + 'A' : letter);
    return result;
}

} // namespace settings
