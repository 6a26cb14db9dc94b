// The module that a tool means when no option names one: that of the same settings, which the tool
// finds as the module does, in the environment and in the state directory's qkrm.conf.
#pragma once

#include <bsp/Settings.h>
#include <tools/Network.h>

namespace tools {

inline void loadSettings() {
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
    "The module is the one at --module. Without the option the setting interface-a decides:\n"
    "QKRM_INTERFACE_A, or else that line of qkrm.conf in the state directory, or else 127.0.0.1.\n"
    "A state directory alone does not tell the address with which its module was started.\n";

} // namespace tools
