// The module-bus registers of a controller module's board.
//
// A controller reaches the rack through byte registers at fixed addresses and through nothing else.
// Window addresses take the offset 0..63 in the module's or the interface's memory.
#pragma once

#include <backplane/Rack.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace backplane {

class Access;

// Register addresses.
inline constexpr std::uint32_t FORCE_LED = 0x3100000;  ///< write
inline constexpr std::uint32_t FAIL_LINE = 0x3200000;  ///< write; also the request of a shared bus
inline constexpr std::uint32_t BUS_STATUS = 0x3300000; ///< read; of the selected module
inline constexpr std::uint32_t LOGIC_VERSION = 0x3400000; ///< read; of the bus logic's program
inline constexpr std::uint32_t INTERFACE_VERSION =
    0x3500000;                                           ///< read; above 1 there is a fast window
inline constexpr std::uint32_t LOGIC_DEVICE = 0x3600000; ///< read; the chip that it runs in
inline constexpr std::uint32_t FAST_WINDOW = 0x3C00000;
inline constexpr std::uint32_t SELECT_LATCH = 0x3D00000; ///< write: rack + 16 x slot
inline constexpr std::uint32_t WINDOW = 0x3E00000;       ///< modules' bytes are inverted on the bus

constexpr std::uint8_t MODULE_NOT_READY = 0x08; ///< in the bus status

/// Window bytes of the redundancy interface, which are not inverted. That of a shared rack lies
/// between board and bus: its bytes stand in the window whatever module is selected. That of a
/// remote-I/O rack has only revision, probe box and identification, in the master scanner's first
/// page.
enum InterfaceByte : std::uint32_t {
    REVISION_REGISTER = 2,
    MESSAGE_BOX = 3, ///< read: the partner's last byte; write: ours
    PROBE_BOX = 4,
    CONTROL = 5, ///< write; read: the status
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

/// A controller module plugged into the rack. It leaves the rack with the object or its process,
/// and with it go its bus request and its part of the fail line.
class Board {
public:
    /// Null and a reason when the position cannot be had.
    static std::unique_ptr<Board> plug(std::unique_ptr<Rack> rack, unsigned controller,
                                       std::string& error);
    ~Board();

    std::uint8_t read(std::uint32_t address);
    void write(std::uint32_t address, std::uint8_t value);
    /// Comes back when the rack's file takes writes, which a frozen disk holds up. For any thread.
    void awaitRack() const;

private:
    Board(std::unique_ptr<Rack> rack, unsigned controller);

    std::uint8_t readInterface(Access& access, std::uint8_t offset);
    void writeInterface(Access& access, std::uint8_t offset, std::uint8_t value);
    std::uint8_t interfaceStatus(Access& access) const;
    void writeCommand(Access& access, std::uint8_t value);
    std::uint8_t readCommand(Access& access);
    bool hasBus(Access& access) const;
    bool selectsRemoteInterface(Access& access, std::uint8_t offset) const;

    std::unique_ptr<Rack> _rack;
    const std::uint8_t _controller; ///< 0 or 1
    std::uint8_t _latch = 0;

    // The interface's side of this controller.
    std::uint8_t _probeBox = 0;
    std::uint8_t _control = 0;
    std::array<std::uint8_t, 5> _command = {};
    std::size_t _commandLength = 0;
};

} // namespace backplane
