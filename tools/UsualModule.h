// The module that a tool means when no option names one: that of the same settings, which the tool
// finds as the module does, in the environment and in the state directory's qkrm.conf.
#pragma once

#include <bsp/Settings.h>
#include <tools/Network.h>

#include <algorithm>
#include <numeric>
#include <string_view>
#include <unistd.h>
#include <utility>
#include <vector>

namespace tools {

/// How many letters have to be put in, taken out or replaced to make one text of the other.
inline std::size_t distanceBetween(std::string_view one, std::string_view other) {
    std::vector<std::size_t> row(other.size() + 1);
    std::iota(row.begin(), row.end(), std::size_t{0});
    for (const char letter : one) {
        std::size_t diagonal = row[0]++;
        for (std::size_t i = 0; i < other.size(); ++i)
            diagonal = std::exchange(
                row[i + 1],
                std::min({row[i] + 1, row[i + 1] + 1, diagonal + (letter != other[i] ? 1 : 0)}));
    }
    return row.back();
}

/// A misspelt variable would leave the tool with another module than the person means. The tool
/// does not know all of the module's settings, so it judges by the likeness to its own.
inline void refuseMisspelling() {
    constexpr std::string_view OWN[] = {"QKRM_STATE", "QKRM_RACK", "QKRM_INTERFACE_A",
                                        "QKRM_INTERFACE_B", "QKRM_HSE_GROUP"};
    constexpr std::size_t ALIKE = 2;
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view text = *variable, name = text.substr(0, text.find('='));
        if (!name.starts_with("QKRM_") || std::ranges::find(OWN, name) != std::end(OWN))
            continue;
        for (const std::string_view own : OWN)
            if (distanceBetween(name, own) <= ALIKE)
                throw Failure("there is no setting " + std::string(name) + "; write it " +
                              std::string(own));
    }
}

inline void loadSettings() {
    refuseMisspelling();
    if (const std::string error = settings::load(); !error.empty())
        throw Failure(error);
}

inline Address usualAddress() {
    loadSettings();
    return settings::interfaceA.value();
}

/// The address of the module that the option --module names, or the usual one.
inline Address moduleAt(const Option& option) {
    return option.given.empty() ? usualAddress() : parseAddress(option.given);
}

inline std::string usualRack() {
    loadSettings();
    const std::string rack = settings::rack.value();
    return rack.empty() ? settings::state.value() + "/rack" : rack;
}

/// For the help of the tools that reach the module by its address.
inline constexpr char WHICH_MODULE[] =
    "The module is the one at --module. Without the option the setting interface-a\n"
    "decides: QKRM_INTERFACE_A, or else that line of qkrm.conf in the state\n"
    "directory, or else 127.0.0.1. A state directory alone does not tell the address\n"
    "with which its module was started.\n";

/// Stands behind a refusal by such a module.
inline constexpr char STANDBY_REFUSES[] = "; it is the STANDBY of its pair: turn to the ACTIVE";

} // namespace tools
