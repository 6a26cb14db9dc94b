// The console's options for the redundancy.
#pragma once

#include <cstdint>

namespace redund {

/// Registers `dred`, `txsync` and `rxsync`.
void registerConsoleCommands();
/// Has the next pass run the option. 24 acts on the switch; from 100 on an option is the partner's.
void askForOption(std::uint8_t option, std::uint8_t debugSwitch);
/// Runs the option that the console has asked for, if any. In every pass.
void RedDebug_2();
/// Runs what the partner's configuration analysis asks for, if anything.
void runPartnersOption(std::uint8_t debugRequest);

} // namespace redund
