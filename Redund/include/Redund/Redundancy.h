// Who may act: the hot-standby redundancy's answers to the other subsystems.
//
// Booleans are 0xFF for true and 0 for false. The answers are those of a module that stands alone,
// until the machinery of a pair connects itself (Machinery.h).
#pragma once

#include <Redund/PairStatus.h>

#include <array>
#include <cstdint>
#include <span>

inline constexpr std::uint8_t RED_TRUE = 0xFF;
inline constexpr std::uint8_t RED_FALSE = 0;

enum RedundancyRole : std::uint8_t { ACTIVE_RED = 1, STANDBY_RED = 2 };

// --- start-up ------------------------------------------------------------------------------------

/// Solve the role at a cold or a warm start and settle who holds the module bus.
void RedundancyFirstStartUp();
void RedundancyNotFirstStartUp();
/// On the STANDBY of a pair, waits until every database is synchronised.
void RedWaitSynchronismComplete();
void RedSignalizeEndOfInitHseStack();

// --- role and state ------------------------------------------------------------------------------

/// Whether this module may execute, and publish for, a block of that type now. Refuses every block
/// until the redundancy start-up has run.
std::uint8_t RedCanExecuteBlock(std::uint8_t blockType);
// After a take-over all blocks wait for the 1131 block, but for no longer than a whole macrocycle.
void RedMacrocycleBegins();
void RedLadderBlockHasExecuted();
std::uint8_t RedDeviceRoleIsPrimary();
std::uint8_t RedDeviceRoleIsSecondary();
/// 2 ACTIVE with the module bus, 1 synchronised STANDBY, 0 neither.
std::uint8_t RedDeviceRoleIsPrimaryAndHasTheBus();
std::uint8_t RedundDeviceIsStandAlone();
std::uint8_t RedIsCommunicatingWithPartner();
/// The role as the configuration interface shows it: 2 ACTIVE, 1 STANDBY.
std::uint8_t RedGetRole();
std::uint32_t RedGetRemoteSerialNumber();
/// Whether it is an address of the partner, as far as that has told them.
bool RedIsPartnersAddress(const std::array<std::uint8_t, 4>& address);
redund::PairStatus RedGetPairStatus();

/// Whether the module has just taken over the ACTIVE role; the ladder clears it after its first
/// scan.
std::uint8_t RedGetHasJustTakenOver();
void RedSetHasJustTakenOver(std::uint8_t flag);

/// Whether a take-over would go on with the partner's blocks.
std::uint8_t RedHasMirroredSchedule();

// --- the HSE stack -------------------------------------------------------------------------------

/// 6 ACTIVE, 10 STANDBY, 255 before the role is known.
std::uint8_t RedundGetDeviceRedundancyState();
/// Every subscription has timed out, and one has recovered since.
void RedundHSESubscriptionTimeoutInd();
void RedundHSESubscriptionRecoveryInd();

// --- mirroring of the 1131 data ------------------------------------------------------------------

std::uint8_t RedIs1131CyclicTransferAllowed(std::uint8_t run);
std::uint8_t RedMake1131CyclicTransfer(); ///< RED_TRUE: the previous one still occupies its slot
/// Between two passes: takes the data that the partner has sent meanwhile.
void RedApply1131Data();
std::uint32_t RedGetTimeInMsToSync1131();
std::uint32_t Red1131DifRef();
void RedSetLS_TransferencePending();
void RedSetFS_TransferencePending();
void RedSetStartOf1131Download();
void RedSetEndOf1131Download();
/// The redundancy's log switch DBG_1131_CMDS, which the ladder's HART and remote modules obey too.
bool RedLogs1131Commands();

/// A host has just written that datum. No image that is older undoes it, and the STANDBY gets it
/// even if it is not sent now.
void RedNote1131Write(std::uint8_t kind, std::uint16_t index);

/// A host's write into the 1131 data, as it goes to the partner.
struct Write1131 {
    static constexpr std::uint8_t VIEW = 8;

    std::uint8_t kind;     ///< of the tag, or VIEW
    std::uint16_t address; ///< the tag's index, or the view's number
    std::uint16_t offset;  ///< the view's element
    std::span<const std::uint8_t> value;
};
/// From the STANDBY to the ACTIVE, and back. RED_FALSE when it could not be sent.
std::uint8_t RedForward1131WriteToPrimary(const Write1131& write);
std::uint8_t Red1131Write(const Write1131& write);
