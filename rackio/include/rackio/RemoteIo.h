// Remote I/O: up to four racks that a master scanner polls through their slave scanners.
//
// The master scanner shows its status and a mailbox in pages on the module bus. A remote module is
// a pair of cards in slots 2n and 2n + 1, with one window for their data. The module scan
// configures the scanner, sends each card its commands and then exchanges the data.
//
// The operations with the mailbox sleep, and so does a step of the scanner that has to use it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

inline constexpr std::uint8_t IOR_RACKS = 4;
inline constexpr std::uint8_t IOR_PAIRS = 4; ///< of a rack

/// As the log numbers them.
enum IORResult : std::uint8_t {
    IOR_DONE = 0,
    IOR_SILENT = 2, ///< the master scanner does not answer, or the module is not there
    IOR_CONFIGURED_ALREADY = 3,
    IOR_OUT_OF_RANGE = 4,
    IOR_NO_BYTES = 5,
    IOR_CHECK_FAILED = 7,
    IOR_NOT_STARTED = 8,
    IOR_NOT_STOPPED = 9,
    IOR_NOT_CONFIGURABLE = 10,
    IOR_NO_GRANT = 11, ///< for a block transfer
};

// --- bytes: as many as lie in the window from the offset on --------------------------------------

/// Whether the master scanner answers.
bool IOR_CheckMSReady();
/// Of page 0 to 7 of the master scanner.
IORResult IOR_GetMSBytes(std::uint8_t page, std::uint8_t offset, std::span<std::uint8_t> bytes);
/// Of a slave scanner (slot 0) or a pair (slots 1 to 4).
IORResult IOR_GetSSIOBytes(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                           std::span<std::uint8_t> bytes);
/// Of the pair that the card in the slot belongs to; several bytes move as one block.
IORResult IOR_GetModuleBytes(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                             std::span<std::uint8_t> bytes);
IORResult IOR_PutModuleBytes(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                             std::span<const std::uint8_t> bytes);

/// Whether the card is the one that the scanner was configured for.
bool IOR_CheckModuleReady(std::uint8_t rack, std::uint8_t slot);
/// Whether the card says that it is good.
bool IOR_CheckStatusModule(std::uint8_t rack, std::uint8_t slot);

// --- the mailbox: one command at a time ----------------------------------------------------------

/// A card may answer with another byte, which is a failure too.
enum IORAnswer : std::uint8_t {
    IOR_CMD_RESP_OK = 0xAA,
    IOR_CMD_RESP_NOT_READY = 0xAE,
    IOR_CMD_RESP_ERROR = 0xEE,
};

enum IORCommand : std::uint8_t {
    IOR_FORCE_FAIL = 1, ///< the other card of the pair takes over
    IOR_START_EXCHANGE = 2,
    IOR_SAFE_BEHAVIOURS = 3,
    IOR_ENTER_SAFE_MODE = 4,
    IOR_LEAVE_SAFE_MODE = 5,
    IOR_SAFE_VALUES = 6,
    IOR_FORCE_FAIL_PERMANENT = 13,
};

struct IORResponse {
    std::array<std::uint8_t, 63> bytes; ///< the first is the card's answer
    std::uint8_t size;
};

/// With IOR_CMD_RESP_OK the command is the outstanding one, until its response has been taken or it
/// is released. Meanwhile other requests get IOR_CMD_RESP_NOT_READY.
IORAnswer IOR_SendModuleCommandRequest(std::uint8_t rack, std::uint8_t slot, std::uint8_t command,
                                       std::span<const std::uint8_t> data = {});
IORAnswer IOR_GetModuleCommandResponse(std::uint8_t rack, std::uint8_t slot, std::uint8_t command,
                                       IORResponse& response);
/// Request and response in one; leaves no command outstanding.
IORAnswer IOR_DoSendcmd(std::uint8_t command, std::uint8_t rack, std::uint8_t slot,
                        std::span<const std::uint8_t> data, IORResponse& response);
/// Gives up the outstanding command, if it is one to that card.
void IOR_Release_State_Machine(std::uint8_t rack, std::uint8_t slot);

// --- the scanner ---------------------------------------------------------------------------------

enum IORScannerState : std::uint8_t { IOR_INIT = 0, IOR_EXCHANGE = 1, IOR_STANDBY = 6 };
extern std::uint8_t ucSMState;

/// One step: keeps the scanner configured for the modules of the active area, and lets it scan
/// while this module is the ACTIVE one. Sets ucIO_RunScan.
void IOSTreatSM();
void IOS_SetSMStateInit();
/// At a start with frozen outputs, before the first scan: they go on as the scanner has them.
void IOR_KeepOutputs();

/// The partner controller, as the scanners see it.
enum class RemotePartner : std::uint8_t { Unknown, Runs, Failed };
RemotePartner IOR_GetRemoteStatus();
/// Whether each scanner is good: the four slaves, then the master.
std::array<bool, IOR_RACKS + 1> IOR_GetLocalScannersStatus();
/// A status byte as the last step found it. Index 4 is the master scanner's, from 5 on the slaves',
/// from 9 on the cards' at rack x 8 + slot; none for another.
std::optional<std::uint8_t> GetIORStatus(unsigned index);

/// The points' statuses, at rack x 64 + pair x 16 + point: 255 good, 3 switched off, 1 or 2 an
/// analog module's own code, 0 bad or not read.
extern std::array<std::uint8_t, IOR_RACKS * IOR_PAIRS * 16> ucIORPointStatus;

// --- the cards -----------------------------------------------------------------------------------

enum IORCardState : std::uint8_t {
    iIORInit = 0, ///< its commands are sent from the first on
    iIORExchange = 1,
    iIORSendReq = 3,
    iIORSendRes = 4,
    iIORSafe = 5, ///< analog outputs
};

struct ModuleState {
    std::uint8_t state;    ///< IORCardState
    std::uint8_t command;  ///< in progress
    std::uint8_t position; ///< in its list of commands, from 1 on
    std::uint8_t notReady; ///< scans in a row
};
/// Beyond the remote racks it is that of a card that was never configured.
ModuleState getModuleState(std::uint8_t rack, std::uint8_t slot);
/// The card is configured again; all of them.
void resetModuleState(std::uint8_t rack, std::uint8_t slot);
void updateIORState();

/// While the object lives, the scan leaves the pair alone if it has analog inputs.
class SuspendedInputs {
public:
    SuspendedInputs(std::uint8_t rack, std::uint8_t slot);
    ~SuspendedInputs();
    SuspendedInputs(const SuspendedInputs&) = delete;
    SuspendedInputs& operator=(const SuspendedInputs&) = delete;
};
