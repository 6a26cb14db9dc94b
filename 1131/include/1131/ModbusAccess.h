// What the engine's Get_1131 and Set_1131 take: Modbus functions, and addresses counted from 0.
#pragma once

#include <1131/NvData.h>

#include <optional>

namespace ladder {

enum ModbusFunction : std::uint8_t {
    READ_COILS = 1,
    READ_DISCRETE_INPUTS = 2,
    READ_HOLDING_REGISTERS = 3,
    READ_INPUT_REGISTERS = 4,
    WRITE_COIL = 5,
    WRITE_REGISTER = 6,
    WRITE_COILS = 15,
    WRITE_REGISTERS = 16,
};

// How many addresses each map has: its first entry belongs to none.
inline constexpr std::size_t DISCRETE_INPUTS = std::tuple_size_v<decltype(Nvol1131::sModBusDI)> - 1;
inline constexpr std::size_t COILS = std::tuple_size_v<decltype(Nvol1131::sModBusDO)> - 1;
inline constexpr std::size_t INPUT_REGISTERS = std::tuple_size_v<decltype(Nvol1131::sModBusAI)> - 1;
inline constexpr std::size_t HOLDING_REGISTERS =
    std::tuple_size_v<decltype(Nvol1131::sModBusAO)> - 1;

/// Input registers show only what the program computes.
constexpr bool isResult(std::uint8_t kind) {
    return kind == DATA_LD || kind == DATA_FD;
}

// --- low halves of values that wait for their high half -----------------------------------------

/// For new maps, and in a STANDBY that becomes synchronised: it has missed writes.
void dropLowHalves();
/// In an ACTIVE that becomes synchronised: its partner has none of those that wait now.
void markLowHalvesUnshared();
/// The half of these that a write to the register would complete, if any.
std::optional<std::uint16_t> unsharedLowHalf(std::uint16_t address);

} // namespace ladder
