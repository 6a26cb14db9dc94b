// Byte access to the I/O modules of the rack, and what two controller modules on one bus settle
// between them.
//
// A module is named by rack 0..15 and slot 0..7 and shows a window of 64 bytes. The first operation
// probes the bus hardware and chooses the driver. Until the bus has been acquired, reads answer 0,
// every module counts as ready, and writes do nothing. An access is no kernel call, so no other
// thread comes between those that a caller makes in a row.
#pragma once

#include <cstdint>
#include <string>

inline constexpr std::uint8_t IO_WINDOW_SIZE = 64;

/// What IMBRackType answers.
enum RackKind : std::uint8_t {
    RACK_STANDARD = 0,  ///< one controller module
    RACK_SHARED = 4,    ///< two redundant controller modules on one bus
    RACK_REMOTE_IO = 16 ///< remote I/O behind a redundant interface
};

/// Puts the module into the rack that the settings `rack` and `controller` name; a rack that cannot
/// be used ends the program with a message. Called at the start, before any other call of this
/// header; another call takes the module out and plugs it in again.
void IMBInit();
/// The file that is the rack and the module's position in it, for a person.
std::string IMBRackPlace();
/// Comes back when the rack's file takes writes, which a frozen disk holds up. Callable from every
/// host thread.
void IMBAwaitRack();

// --- module access -------------------------------------------------------------------------------

std::uint8_t IMBGetByte(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset);
void IMBPutByte(std::uint8_t value, std::uint8_t rack, std::uint8_t slot, std::uint8_t offset);
/// Whether the module is ready. An 8AI module answers the opposite: false while data are available.
bool IMBCheckReadyStatus(std::uint8_t rack, std::uint8_t slot);

// --- the bus as a whole --------------------------------------------------------------------------

RackKind IMBRackType();
std::uint8_t IMBGetSlotNumber();   ///< identification value of the interface, 0 when there is none
const char* IMBGetInterfaceName(); ///< the driver in use
bool IMBCanUseFastAddress();       ///< whether the board's bus logic has the fast windows

/// The identification registers of the board's programmable logic.
struct BusLogic {
    std::uint8_t program, interface, device;
};
BusLogic IMBGetBusLogic();

/// The fail line: while it is low the output modules hold their outputs off.
void IMBRaiseFail();
void IMBLowerFail();
/// The fail-line register itself. On a shared rack it is also this module's bus request.
enum FailLine : std::uint8_t { FAIL_LINE_LOW = 0, FAIL_LINE_HIGH = 1 };
void IMBPutFailRegister(FailLine line);
void IMBPutForceLed(bool on);

/// Asks for the bus, and answers whether this module now holds it. Always granted on a rack that is
/// not shared.
bool IMBTryAcquireBus();
/// Gives the bus up on a shared rack. Call IMBTryAcquireBus after it.
void IMBReleaseBus();

// --- the other controller module on a shared rack ------------------------------------------------

/// One step of the heartbeat with the partner. It is never present on a rack that is not shared.
bool IMBIsAnotherCPUModulePresent();
/// The byte that the partner has sent last. It tells how the racks' supplies are, in two codes that
/// take turns.
std::uint8_t HotCoreGetLastReadMessageBox();
constexpr bool tellsFailure(std::uint8_t message) {
    return message == 1 || message == 2;
}
constexpr bool tellsGoodSupplies(std::uint8_t message) {
    return message == 3 || message == 4;
}
