// One request: its effect on the ladder's data, and its answer. The same for TCP and the line.
#pragma once

#include <Modbus/Modbus.h>
#include <Platform/Records.h>

namespace modbus {

/// In front of every message over TCP.
struct TcpHeader {
    be16 transaction;
    be16 protocol;
    be16 length; ///< of the rest: the unit identifier, the function and its data
};
inline constexpr std::size_t LEAST_LENGTH = 2;
/// Of a write with the largest byte count, which is then refused.
inline constexpr std::size_t MOST_LENGTH = 262;

using Buffer = std::array<std::uint8_t, 500>;

/// The length of the request that begins there, from the unit identifier on; more than there is
/// while it cannot be told, and 0 when that is no request. The function tells it. What the master
/// has `told` counts only where that does not, and where it fits the byte count.
std::size_t requestLength(std::span<const std::uint8_t> bytes, std::size_t told = 0);

/// Serves a request, and answers how many bytes of `answer` go back: none when it is for another
/// slave. A write waits for the partner of a synchronised pair.
std::size_t respond(Form form, std::uint8_t slaveAddress, std::span<const std::uint8_t> request,
                    Buffer& answer);

} // namespace modbus
