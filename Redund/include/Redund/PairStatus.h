// The state of a redundant pair as it is shown to people.
#pragma once

#include <Platform/Records.h>

namespace redund {

enum class RedSyncStatus : std::uint8_t {
    NotDefined = 0,
    StandAlone = 1,
    Synchronizing = 2,
    UpdatingSecondary = 3,
    Synchronized = 4,
    RoleConflict = 5,
    SyncCableFailed = 6,
    UpdateFailed = 7,
};

/// Zeros where no module has the role.
struct ControllerStatus {
    std::uint16_t serialNumber = 0;        ///< its low half
    std::array<std::uint8_t, 4> address{}; ///< of interface A
    le16 badConditions = 0;
    std::uint8_t watchdog = 0; ///< of this module alone: counts while it has a sync line
};

struct PairStatus {
    RedSyncStatus syncStatus = RedSyncStatus::NotDefined;
    ControllerStatus primary;
    ControllerStatus secondary;
};

} // namespace redund
