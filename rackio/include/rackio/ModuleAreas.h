// The configuration of the rack that the ladder engine and the function blocks share.
//
// Each client declares the module it expects in a slot and the output points it drives. Conflicts
// leave an ErrorModule code in the slot. There are two areas: the module scan uses the active one,
// a download fills the backup, and the two change places at the start of a later scan-in. Only the
// configuration is double, the images of the modules are single.
//
// No lock guards the areas. Racks are 0..15 and slots 0..7: beyond them the operations refuse.
#pragma once

#include <Platform/NvRam.h>
#include <rackio/BlocksImage.h>
#include <rackio/Clients.h>
#include <rackio/IoTypes.h>
#include <rackio/LadderRef.h>

#include <array>
#include <cstddef>
#include <cstdint>

/// The clients that claim an output point. As a value it is the one that drives the point, 0 for
/// none: the blocks as long as they claim it, then the ladder again.
struct PointOwner {
    IOClients claims;
    constexpr operator IOClients() const {
        return claims & IO_BLOCKS ? IOClients{IO_BLOCKS} : claims;
    }
};

/// One rack slot of an area. Mirrored to the partner module as it is.
struct ConfModule {
    std::uint8_t type;           ///< IOType
    std::uint8_t error;          ///< ErrorModule
    std::uint8_t errorPoints[2]; ///< of groups 0 and 1
    std::uint8_t registrations;  ///< number of clients
    std::uint8_t direction;      ///< IODirection
    std::uint8_t clients;        ///< set of IOClient
    /// Of the output points, at group x points per group + point. The 4 outputs of an 8DI4DO
    /// module, its group 1, follow the 8 inputs.
    PointOwner owners[72];
    std::uint8_t blocksType; ///< as the blocks declared it: they are served only if it is `type`
    BlocksRef blocks;        ///< the blocks' area of the module
    LadderRef ladder;        ///< the ladder's record of the module
    LadderRef ladderStatus;  ///< its status records, for remote discrete modules
};
static_assert(sizeof(ConfModule) == 92 && offsetof(ConfModule, blocks) == 80);

using ModuleArea = std::array<ConfModule, IO_RACKS * IO_SLOTS>; ///< index rack x 8 + slot
static_assert(sizeof(ModuleArea) == 11776);

extern ModuleArea asConfModule1;
extern ModuleArea asConfModule2;
extern std::uint8_t ucActiveMioArea; ///< 1 or 2

/// The clients that declared the slot's type: only their data meet the module.
IOClients usersOf(const ConfModule& module);

// --- start-up ------------------------------------------------------------------------------------

/// Whether all that is kept names types and areas that there are; asked at a warm start, which is a
/// cold one if not.
bool IOSCheckKept();
/// A cold start frees every slot.
void IOSInitPointerMioAreas(StartKind start);

// --- looking up ----------------------------------------------------------------------------------

enum class MioArea : std::uint8_t { Active = 1, Backup = 2 };
ModuleArea& IOSgetMIOArea(MioArea area);
/// The slot's record in that area; null for a slot beyond the rack.
ConfModule* IOSgetMIOAreaRS(MioArea area, std::uint8_t rack, std::uint8_t slot);
/// The slot's record in the area that the client configures now: the backup during its download.
ConfModule* IOSgetMIOCfgRS(std::uint8_t rack, std::uint8_t slot, IOClient client);

IODirection getInOutType(std::uint8_t type);

/// Who has declared a module in a slot, as the client that asks sees it.
enum class SlotHolder : std::uint8_t { Nobody, ThisClient, Both, OtherClient };
struct SlotUse {
    SlotHolder holder;
    std::uint8_t type; ///< the slot's IOType
};
SlotUse chkRackSlot(std::uint8_t rack, std::uint8_t slot, IOClient client);

/// Who drives an output point. There is none that a client could drive where it has no module.
enum class PointHolder : std::uint8_t { Nobody, ThisClient, OtherClient, NoSuchPoint };
PointHolder chkPointAvailable(std::uint8_t rack, std::uint8_t slot, std::uint8_t group,
                              std::uint8_t point, IOClient client);

/// Whether the client drives the point, or would if the other one did not.
bool IOSClaimsPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient client);
/// The output points that the ladder claims in one of its groups (rack x 8 + slot x 2 + group).
/// Only these have save values: what no project can switch is off.
std::uint8_t IOSPointsOfLadder(std::size_t group);
/// What the blocks have on in such a group.
std::uint8_t IOSOutputsOfBlocks(std::size_t group);

/// The error that stands in a slot of the active area. Without one there are no points.
struct SlotError {
    std::uint8_t code;      ///< ErrorModule
    std::uint8_t points[2]; ///< of groups 0 and 1
};
SlotError IOSgetModuleErr(std::uint8_t rack, std::uint8_t slot);
/// Whether the client uses the slot that a `CHANNEL` names.
bool IOSchkOwner(std::uint16_t channel, IOClient client);
std::uint8_t IOSCountHartModule(IOClient client);

// --- registration --------------------------------------------------------------------------------

enum IOSSetModuleResult : std::uint8_t {
    iIOSDone = 0,
    iIOSInvalidType = 1, ///< also: a block did not release its channel, nothing was changed
    iIOSRejectedConflict = 2,
    iIOSNrClientExceeded = 3, ///< the client has registered that type already
    iIOSNumOfModulesExceeded = 4,
};

/// Declares the module that the client expects in the slot; type 0 removes it. The record is the
/// ladder's, unused for the blocks.
IOSSetModuleResult IOSSetModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type,
                                IOClient client, LadderRef record = {});
void IOSDelModule(std::uint8_t rack, std::uint8_t slot, IOClient client);
void IOSDelAllModule(IOClient client);

/// Claims an output point, or with point 9 the group; for the ladder with point 9 every output from
/// the group's first point on. The blocks come first: they take points over from the ladder, which
/// leaves an error, and the ladder gets them when the blocks give them back. False when one of them
/// is refused or has to be waited for, also with an error.
bool IOSAddMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient client);
/// Releases what the client has of the point or group, and the errors of these points.
void IOSDelMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient client);

/// Records an error for a point, or with point 255 for the module, unless a smaller code stands
/// there. Code 0 clears the error and its points.
void IOSSetErrorModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                       ErrorModule code, IOClient client);

// --- exchanging the areas (Downloads.h tells when) -----------------------------------------------

/// Makes the backup the active area, which ends every download.
void IOSSwapMIOArea();
/// Makes the partner's areas this module's; `active` is the number of the one in use. False, and
/// nothing is changed, when they are not sound.
bool IOSTakeAreas(const ModuleArea& first, const ModuleArea& second, std::uint8_t active);
