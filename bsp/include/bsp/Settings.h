// What the board and the plant around the module are set to: addresses, ports, paths.
//
// A setting is an object at file scope, in the subsystem that reads it, and its class is its kind:
//
//     settings::Port logPort("log-port", "6972", "UDP port that log lines are broadcast to");
//
// Its value comes, the first that has one, from the command line (`--log-port=6972`), the
// environment (`QKRM_LOG_PORT`), or the file `qkrm.conf` in the state directory (`log-port =
// 6972`).
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace settings {

/// What a value must look like.
enum class Kind : std::uint8_t {
    Text,
    Path, ///< may begin with ~/
    Number,
    Port,    ///< 1 to 65535
    Address, ///< of this machine, IPv4
    Group,   ///< a multicast address
    Secret,  ///< a text that is never shown, and not taken from the command line, where others see
             ///< it
};

class Setting {
public:
    Setting(const Setting&) = delete;
    Setting& operator=(const Setting&) = delete;

    /// The value as a person writes it.
    std::string text() const;
    /// The environment variable that sets it.
    std::string environmentName() const;

    const std::string_view name;
    const Kind kind;
    const std::string_view standard; ///< the default
    const std::string_view help;
    std::optional<std::string> given;

protected:
    /// A name that another setting has, or a default that cannot be, ends the program.
    Setting(std::string_view ownName, Kind ownKind, std::string_view ownStandard,
            std::string_view ownHelp);
    ~Setting() = default;

    void read(std::string& value) const { value = text(); }
    void read(std::uint32_t& value) const;
    void read(std::uint16_t& value) const;
    void read(std::array<std::uint8_t, 4>& value) const;
};

template <Kind OwnKind, typename Value>
class SettingOf : public Setting {
public:
    SettingOf(std::string_view ownName, std::string_view ownStandard, std::string_view ownHelp)
        : Setting(ownName, OwnKind, ownStandard, ownHelp) {}

    Value value() const {
        Value result{};
        read(result);
        return result;
    }
};

using Text = SettingOf<Kind::Text, std::string>;
using Path = SettingOf<Kind::Path, std::string>;
using Number = SettingOf<Kind::Number, std::uint32_t>;
using Port = SettingOf<Kind::Port, std::uint16_t>;
using Address = SettingOf<Kind::Address, std::array<std::uint8_t, 4>>;
using Group = SettingOf<Kind::Group, std::array<std::uint8_t, 4>>;
using Secret = SettingOf<Kind::Secret, std::string>;

// Where the module stands; its tools find it by these.
extern Path state;
extern Path rack;
extern Address interfaceA;
extern Address interfaceB;

/// One paragraph for each setting, for `--help`.
std::string help();

/// Reads environment and file, for a tool: the file may hold settings that only the module knows. A
/// value that cannot be is an error, told in the result, which is otherwise empty.
std::string load();
/// The same for the module, with its command line (without the program's name). A name that is
/// unknown and a stray word are errors too.
std::string loadAll(std::span<char* const> arguments);

/// For tests: gives a setting a value as a user would. An unknown name ends the program.
void set(std::string_view name, std::string_view value);

} // namespace settings
