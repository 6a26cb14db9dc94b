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
using backplane::SELECT_LATCH;
using backplane::WINDOW;

constexpr std::uint8_t MODULE_NOT_READY = 0x08; ///< in the bus status

/// Window bytes of the redundancy interface of a shared or a remote-I/O rack.
enum InterfaceByte : std::uint32_t {
    REVISION_REGISTER = 2,
    MESSAGE_BOX = 3, ///< read: the partner's last byte; write: ours
    PROBE_BOX = 4,
    CONTROL = 5, ///< read: the status
    ID_REGISTER = 6,
    COMMAND_PORT = 7,
};
enum InterfaceStatus : std::uint8_t {
    BUS_GRANTED = 0x01,
    BOX_FREE = 0x04, ///< the partner has read our last byte
    BOX_NOTHING_NEW = 0x08,
    ADDRESSED_NOT_READY = 0x10,
    PARTNER_PRESENT = 0x40,
};

inline std::uint8_t interfaceStatus() {
    return readRegister(std::uint32_t{WINDOW} + CONTROL);
}

/// Whether the bus was found to be shared with another controller module.
bool isSharedRack();
