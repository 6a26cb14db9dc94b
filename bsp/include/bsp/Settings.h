// What the board and the plant around the module are set to: addresses, ports, paths.
//
// A setting is declared once, in the table of Settings.cpp, with its name, default and a line of
// help. Its value comes, the first that has one, from the command line (`--telnet-port=2323`), the
// environment (`QKRM_TELNET_PORT`), or the file `qkrm.conf` in the state directory
// (`telnet-port = 2323`).
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace settings {

/// What a value must look like.
enum class Kind : std::uint8_t {
    Text,
    Number,
    Port,    ///< 1 to 65535
    Address, ///< of this machine, IPv4
    Secret,  ///< a text that is never shown, and not taken from the command line, where others see
             ///< it
};

struct Setting {
    std::string_view name;
    Kind kind;
    std::string_view standard; ///< the default
    std::string_view help;
};

std::span<const Setting> all();

/// One paragraph for each setting, for `--help`.
std::string help();

/// Reads command line (without the program's name), environment and file. A name that is unknown, a
/// stray word and a value that cannot be are errors, told in the result, which is otherwise empty.
std::string load(std::span<char* const> arguments);

/// The value of a declared setting. An undeclared name is a fault of the caller and ends the
/// program.
std::string text(std::string_view name);
std::uint32_t number(std::string_view name);
std::uint16_t port(std::string_view name);

/// Gives a setting a value, for tests and for values that the start finds out.
void set(std::string_view name, std::string_view value);

/// The environment variable that sets a setting.
std::string environmentName(std::string_view name);

} // namespace settings
