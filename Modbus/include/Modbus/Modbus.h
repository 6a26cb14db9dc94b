// The Modbus slave: masters read and write the ladder's data, over TCP and over a serial line.
//
// It runs while an MBCF block has applied its configuration. Every apply ends its threads, closes
// all connections and the line, and starts anew. "MB_ACCEPTCP" takes connections, "MB_RECV_TCP"
// serves all of them and "MB_SER_SLAV" the line. It keeps nothing over power loss: the maps are the
// ladder's, the settings the block's.
#pragma once

#include <Platform/NvRam.h>

#include <cstdint>
#include <span>

// --- start-up and applies ------------------------------------------------------------------------

/// Once, after the blocks have started and before any of them executes.
void CreateModbusServices(StartKind start);
/// Prints the line of the start that names the serial line.
void announceModbus();

/// The slave as a whole. Its callers have the processor and may wait.
class CBlockManager {
public:
    /// Asks the MBCF block to apply its configuration again, and takes the partner's revision.
    static void SetOnApply();
    static bool exists();         ///< since the start-up
    static bool threadsCreated(); ///< a configuration is in force
};

// --- the partner's writes ------------------------------------------------------------------------

namespace modbus {

/// How a request is framed: behind the TCP header, or behind the slave address and without a CRC.
enum class Form : std::uint8_t { Rtu = 0, Tcp = 1 };

/// Does a write that the partner has received, whatever its slave address. False when there is no
/// 1131 engine or the request is not sound; one that is no write has nothing to do.
bool executeWrite(Form form, std::span<const std::uint8_t> request);

} // namespace modbus

// --- statistics of the line, since the last apply ------------------------------------------------

struct ModbusSerialStats {
    std::uint32_t reserved;
    std::uint32_t bytesSent;        ///< with the CRC
    std::uint32_t bytesReceived;    ///< without it, also of frames where it is wrong
    std::uint32_t failedReceptions; ///< errors and single bytes
};
ModbusSerialStats getModbusStats();
void resetModbusStats();
