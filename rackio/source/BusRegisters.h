// The board's module-bus registers and the redundancy interface behind them.
#pragma once

#include <backplane/Board.h>

#include <cstdint>

/// Puts the module into the place in the rack that the settings name; a place that it cannot have
/// ends the program with a message.
void plugIntoRack();

// Before that, registers read 0 and take nothing.
std::uint8_t readRegister(std::uint32_t address);
void writeRegister(std::uint32_t address, std::uint8_t value);

using backplane::BUS_STATUS;
using backplane::FAIL_LINE;
using backplane::FAST_WINDOW;
using backplane::FORCE_LED;
using backplane::INTERFACE_VERSION;
using backplane::MODULE_NOT_READY;
using backplane::SELECT_LATCH;
using backplane::WINDOW;
using enum backplane::InterfaceByte;
using enum backplane::InterfaceStatus;

inline std::uint8_t interfaceStatus() {
    return readRegister(std::uint32_t{WINDOW} + CONTROL);
}

/// Whether the bus was found to be shared with another controller module.
bool isSharedRack();
