/*
 * Collects the program's settings from the command line, the environment and a file, and hands out
 * their values. A Setting registers itself by name when constructed, so it must exist before
 * load() or loadAll() runs. Both pass values through offer(), which checks each one and keeps the
 * first, so the command line beats the environment, and that beats the file. The environment has
 * to be read before the file, because it may give the state directory in which the file lies.
 * Errors travel back as text; an empty string means success.
 */
#include <bsp/Settings.h>

#include <bsp/Guard.h>
#include <bsp/IpAddress.h>
#include <bsp/Text.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <netinet/in.h>
#include <set>
#include <unistd.h>
#include <vector>

namespace settings {
namespace {

constexpr std::string_view FILE_NAME = "qkrm.conf";
constexpr std::string_view PREFIX = "QKRM_"; ///< of the environment variables

/// By name, so that the order of linking does not count.
std::map<std::string_view, Setting*>& declared() {
    // Made on the first call, so that a setting in another source file can register itself while
    // statics are still being constructed, in whatever order that happens.
    static std::map<std::string_view, Setting*> settings;
    return settings;
}

Setting* find(std::string_view name) {
    const auto found = declared().find(name);
    return found == declared().end() ? nullptr : found->second;
}

std::string homeDirectory() {
    const char* home = std::getenv("HOME");
    return home ? home : ".";
}

std::string standardStateDirectory() {
    // An empty variable counts as one that is not set.
    if (const char* states = std::getenv("XDG_STATE_HOME"); states && *states)
        return std::string(states) + "/qkrm";
    return homeDirectory() + "/.local/state/qkrm";
}

/// What is wrong with a value, or nothing.
std::string_view objection(Kind kind, const std::string& value) {
    switch (kind) {
    case Kind::Text:
    case Kind::Path:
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
        if (!bsp::parseAddress(value))
            return "must be an IPv4 address such as 127.0.0.1";
        break;
    case Kind::Group:
        if (auto group = bsp::parseAddress(value); !group || !IN_MULTICAST(bsp::numberOf(*group)))
            return "must be a multicast address such as 224.0.0.33";
        break;
    }
    return {};
}

/// The settings that one source has given so far.
using Given = std::set<const Setting*>;

/// Takes a value from one source, unless one that comes first has given one. Answers the error.
std::string offer(Setting& setting, std::string value, std::string_view source, Given& given) {
    const std::string_view wrong =
        given.insert(&setting).second ? objection(setting.kind, value) : "is given twice";
    if (!wrong.empty())
        return std::string(setting.name) + " " + std::string(wrong) + " (" + std::string(source) +
               ")";
    if (!setting.given)
        setting.given = std::move(value);
    return {};
}

std::string readArgument(std::string_view argument, Given& given) {
    const auto equals = argument.find('=');
    // With "--" in front, the first '=' is at index 2 or later, so the subtraction cannot wrap.
    // "--rack=a=b" gives the name "rack" and the value "a=b".
    auto* setting = argument.starts_with("--") && equals != argument.npos
                        ? find(argument.substr(2, equals - 2))
                        : nullptr;
    if (!setting)
        return "There is no option \"" + std::string(argument.substr(0, equals)) +
               "\"; settings are given as --name=value and listed by --help";
    if (setting->kind == Kind::Secret)
        return std::string(setting->name) +
               " is not taken from the command line, where other users " +
               "can read it; give it as " + setting->environmentName() + " or in " +
               std::string(FILE_NAME);
    return offer(*setting, std::string(argument.substr(equals + 1)), "command line", given);
}

// What happens to names that are not declared: loadAll() refuses them, load() skips them.
enum class Unknown { Refused, Skipped };

std::string readLine(std::string_view line, const std::string& source, Unknown unknown,
                     Given& given) {
    line = bsp::trimmed(line);
    // A '#' starts a comment only at the beginning of a line; further on it belongs to the value.
    if (line.empty() || line.front() == '#')
        return {};
    const auto equals = line.find('=');
    if (equals == line.npos) // not shown: it may hold a secret
        return "Settings are written as name = value (" + source + ")";
    auto* setting = find(bsp::trimmed(line.substr(0, equals)));
    if (!setting && unknown == Unknown::Skipped)
        return {};
    // The state directory is refused here in both modes: this file was found through it, so it
    // would come too late.
    if (!setting || setting == &state)
        return "\"" + std::string(bsp::trimmed(line.substr(0, equals))) +
               "\" is no setting of this file (" + source + ")";
    return offer(*setting, std::string(bsp::trimmed(line.substr(equals + 1))), source, given);
}

std::string readFile(Unknown unknown) {
    const std::string path = state.value() + "/" + std::string(FILE_NAME);
    std::error_code ignored;
    // A missing file is no error. The link itself is looked at, not its target, so a link that
    // leads nowhere goes on to the open below and is reported instead of passing for a missing
    // file.
    if (std::filesystem::symlink_status(path, ignored).type() ==
        std::filesystem::file_type::not_found)
        return {};
    std::ifstream file(path);
    std::string line;
    Given given;
    for (int number = 1; std::getline(file, line); ++number)
        if (auto error = readLine(line, path + ", line " + std::to_string(number), unknown, given);
            !error.empty())
            return error;
    // Reading to the end sets eof, also for an empty file. A file that could not be opened never
    // gets there, and so ends up as an error.
    return file.eof() ? "" : path + " cannot be read: " + std::strerror(errno);
}

/// How many letters were missed, added, changed or exchanged with their neighbour.
std::size_t mistakesBetween(std::string_view one, std::string_view other) {
    // least[i][j] is the number of mistakes between the first i letters of one and the first j of
    // the other; each entry is built from shorter beginnings.
    std::vector<std::vector<std::size_t>> least(one.size() + 1,
                                                std::vector<std::size_t>(other.size() + 1));
    for (std::size_t i = 0; i <= one.size(); ++i)
        for (std::size_t j = 0; j <= other.size(); ++j) {
            if (i == 0 || j == 0) {
                // Against nothing, every letter is a mistake.
                least[i][j] = i + j;
                continue;
            }
            const bool differs = one[i - 1] != other[j - 1];
            least[i][j] =
                std::min({least[i - 1][j] + 1, least[i][j - 1] + 1, least[i - 1][j - 1] + differs});
            // Two exchanged neighbours count once: RAKC is one mistake away from RACK, where
            // changing letters alone would make it two.
            if (i > 1 && j > 1 && one[i - 1] == other[j - 2] && one[i - 2] == other[j - 1])
                least[i][j] = std::min(least[i][j], least[i - 2][j - 2] + 1);
        }
    return least[one.size()][other.size()];
}

/// Whether somebody has meant one of the settings. Other variables may begin like theirs.
bool isMisspelt(std::string_view variable) {
    constexpr std::size_t LETTERS_FOR_A_MISTAKE = 3;
    variable.remove_prefix(PREFIX.size());
    return std::ranges::any_of(declared(), [&](const auto& one) {
        const std::string name = one.second->environmentName().substr(PREFIX.size());
        // One mistake is allowed for every three letters of the real name: RACK allows one,
        // INTERFACE_A with its 11 letters three, since 4 * 3 is more than 11.
        return mistakesBetween(variable, name) * LETTERS_FOR_A_MISTAKE <= name.size();
    });
}

std::string readEnvironment(Unknown unknown) {
    Given given;
    // Starts with every variable that has the prefix; the loop over the declared settings strikes
    // out those it knows, and what remains is unknown. The views point into the environment
    // itself, which must not change meanwhile.
    std::set<std::string_view> unread;
    for (char** variable = environ; *variable; ++variable)
        if (const std::string_view text = *variable; text.starts_with(PREFIX))
            unread.insert(text.substr(0, text.find('=')));
    for (const auto& [name, setting] : declared()) {
        const auto variable = setting->environmentName();
        unread.erase(variable);
        if (const char* value = std::getenv(variable.c_str()))
            if (auto error = offer(*setting, value, variable, given); !error.empty())
                return error;
    }
    // The caller may have declared only some of the settings, so the rest says nothing about
    // mistakes.
    if (unknown == Unknown::Skipped)
        return "";
    for (const std::string_view variable : unread) {
        if (isMisspelt(variable))
            return "There is no setting " + std::string(variable) + "; --help lists them";
        std::fprintf(stderr, "%s is none of the module's settings, and passed over\n",
                     std::string(variable).c_str());
    }
    return "";
}

std::string readEnvironmentAndFile(Unknown unknown) {
    // This order matters: readFile() asks for the state directory, which must be final by then.
    auto error = readEnvironment(unknown);
    return error.empty() ? readFile(unknown) : error;
}

} // namespace

Path state("state", "",
           "directory where the module keeps its memory; two modules need two of them. Default: "
           "$XDG_STATE_HOME/qkrm or ~/.local/state/qkrm");
Path rack("rack", "",
          "file that is the rack of I/O modules; two modules can share one, and qkrm-rack handles "
          "it. Default: the file rack in the state directory");
Address interfaceA("interface-a", "127.0.0.1",
                   "address of this machine that is the module's Ethernet interface A");
Address interfaceB("interface-b", "127.0.1.1",
                   "address of this machine that is the module's Ethernet interface B");

// A repeated name or a default that breaks the rules of its kind is a mistake in the program, not
// of its user, and ends it at once. Because defaults are checked here, text() can return them as
// they are.
Setting::Setting(std::string_view ownName, Kind ownKind, std::string_view ownStandard,
                 std::string_view ownHelp)
    : name(ownName), kind(ownKind), standard(ownStandard), help(ownHelp) {
    if (!declared().emplace(name, this).second)
        bsp::endForMistake("The setting %s is declared twice", std::string(name).c_str());
    if (const auto wrong = objection(kind, std::string(standard)); !wrong.empty())
        bsp::endForMistake("The default of %s %s", std::string(name).c_str(), wrong.data());
}

std::string Setting::text() const {
    // The default state directory depends on the environment and is worked out at each call, which
    // is why its declared default is empty.
    if (!given)
        return this == &state ? standardStateDirectory() : std::string(standard);
    // The shell need not have replaced the tilde, and in the file nobody else does. Only the '~'
    // is dropped, so "~/x" becomes the home directory followed by "/x".
    return kind == Kind::Path && given->starts_with("~/") ? homeDirectory() + given->substr(1)
                                                          : *given;
}

// "interface-a" becomes QKRM_INTERFACE_A. Digits come before 'a' in ASCII and stay as they are.
std::string Setting::environmentName() const {
    std::string result(PREFIX);
    for (const char letter : name)
        result +=
            letter == '-' ? '_' : static_cast<char>(letter >= 'a' ? letter - 'a' + 'A' : letter);
    return result;
}

// Defaults and values from offer() have already passed objection(); the fallback is for text that
// does not parse, which set() does not check.
void Setting::read(std::uint32_t& value) const {
    value = bsp::parseNumber<std::uint32_t>(text()).value_or(0);
}
void Setting::read(std::uint16_t& value) const {
    value = bsp::parseNumber<std::uint16_t>(text()).value_or(0);
}
void Setting::read(std::array<std::uint8_t, 4>& value) const {
    value = bsp::parseAddress(text()).value_or(bsp::IpAddress{});
}

std::string help() {
    std::string result;
    for (const auto& [name, setting] : declared()) {
        // A secret is listed by its variable, because readArgument() does not take it.
        result +=
            setting->kind == Kind::Secret ? setting->environmentName() : "--" + std::string(name);
        result += "=" + std::string(setting->standard) + "\n" + bsp::paragraph(setting->help, 4);
    }
    return result;
}

// For a caller that leaves the command line alone and may not know all settings.
std::string load() {
    return readEnvironmentAndFile(Unknown::Skipped);
}

// Each argument must have the form --name=value, so the program's own name and a plain --help must
// be taken out before.
std::string loadAll(std::span<char* const> arguments) {
    Given given;
    for (const char* argument : arguments)
        if (auto error = readArgument(argument, given); !error.empty())
            return error;
    return readEnvironmentAndFile(Unknown::Refused);
}

// Replaces a value that a source has given. When called before loading, its value stays, since
// offer() does not overwrite one.
void set(std::string_view name, std::string_view value) {
    Setting* setting = find(name);
    if (!setting)
        bsp::endForMistake("There is no setting %s", std::string(name).c_str());
    setting->given = value;
}

} // namespace settings
