/*
 * Keeps for each slot which of two clients, the ladder and the blocks, registered a module, of
 * which type, and who owns its points. The registrations exist twice: in the active area and in a
 * backup that a download fills. IOSIniDownload prepares the backup and makes the two area numbers
 * differ; from then on, registering goes to the backup, until IOSChkNewDownload or
 * IOSAreasAreSettled finds the download complete, or has waited long enough, and swaps. The code
 * also decides which client calls the module scan and tells whether the blocks' outputs are still
 * held after IOSHoldOutputsOfBlocks.
 */
#include <rackio/ModuleAreas.h>

#include "Handlers.h"
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <bsp/KeptMemory.h>
#include <rackio/Debug.h>
#include <rackio/LadderRecords.h>
#include <rackio/ModuleScan.h>
#include <rackio/RemoteIo.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

NV_COLDZ ModuleArea asConfModule1;
NV_COLDZ ModuleArea asConfModule2;
NV_COLDZ std::uint8_t ucActiveMioArea;

namespace {

/// The area that a download is to make the active one; without a download, the active one itself.
/// The store to ucActiveMioArea that makes them equal ends the download, so a kill before or after
/// it cannot exchange the areas twice.
NV_COLDZ std::uint8_t ucNextMioArea;

bool downloadUnderWay() {
    return ucNextMioArea != ucActiveMioArea;
}
std::uint8_t numberOfBackup() {
    return ucActiveMioArea == 2 ? 1 : 2;
}

constexpr std::uint8_t BACKUP_AREA = 2; ///< as an argument; any other value is the active one

bool isRemoteDiscrete(std::uint8_t type) {
    return type == IO_16DI_IOR || type == IO_16DO_IOR;
}
/// Types 0 and 1 say that the client has no module in the slot.
bool isModule(std::uint8_t type) {
    return type > IO_NOIO;
}

// --- points with an owner ------------------------------------------------------------------------

/// The outputs of the group; of a mixed module also its inputs, which come first.
std::uint8_t pointsOfGroup(std::uint8_t type, std::uint8_t group) {
    const IoServerInfo& info = ksIoServerInfo[type];
    if (type == IO_8DI4DO)
        return group == 0 ? info.inPoints : group == 1 ? info.outPoints : 0;
    return group < info.outGroups ? info.outPoints : 0;
}

std::uint8_t* ownerOf(ConfModule& module, std::uint8_t group, std::uint8_t point) {
    if (point >= pointsOfGroup(module.type, group))
        return nullptr;
    // Each group has its own stretch of owners: in the mixed module, group 1, point 2 is entry 1 *
    // 8 + 2 = 10. The test above also refuses groups that the module does not have, as
    // pointsOfGroup gives 0 for them.
    const unsigned stride = module.type == IO_8DI4DO ? 8 : ksIoServerInfo[module.type].outPoints;
    return &module.owners[group * stride + point];
}

// --- registrations of one slot -------------------------------------------------------------------

std::uint8_t declaredType(const ConfModule& module, std::uint8_t client) {
    return client == IO_BLOCKS ? module.blocksType : module.type;
}

void setType(ConfModule& module, std::uint8_t type) {
    module.type = type;
    module.direction = getInOutType(type);
}

void setClients(ConfModule& module, std::uint8_t clients) {
    module.clients = clients;
    module.registrations = static_cast<std::uint8_t>(std::popcount(clients));
}

/// The errors stay: the slot shows them until the next registration.
void release(ConfModule& module) {
    const ConfModule old = module;
    module = {};
    setType(module, IO_NONE);
    module.error = old.error;
    std::memcpy(module.errorPoints, old.errorPoints, sizeof old.errorPoints);
}

// Takes one client out of the slot and leaves the other one's registration and points alone. The
// HART number is given back first, while module.blocks still holds it. When the last client
// leaves, release empties the slot, owners included.
void removeClient(ConfModule& module, std::uint8_t client) {
    if (!(module.clients & client))
        return;
    if (client == IO_BLOCKS && module.blocks.hartNumber() < IO_HART_MODULES)
        ulAllocHartModule &= ~(1u << module.blocks.hartNumber());
    setClients(module, static_cast<std::uint8_t>(module.clients & ~client));
    if (module.clients == 0)
        return release(module);

    for (std::uint8_t& owner : module.owners)
        if (owner == client)
            owner = 0;
    if (client == IO_BLOCKS) {
        module.blocks = {};
        module.blocksType = IO_NONE;
    } else {
        module.ladder = module.ladderStatus = {};
        // Without the ladder the slot takes the type that the blocks declared, so blocks that were
        // not served beside a different ladder module become users of the slot.
        setType(module, module.blocksType);
    }
}

/// Takes over what the client registered in `from`. A type that the slot already has stays.
void copyClient(const ConfModule& from, ConfModule& to, std::uint8_t client) {
    if (!(from.clients & client))
        return;
    // The first client copied sets the type, so the ladder must be copied before the blocks, as
    // IOSIniDownload does; otherwise the blocks' type would win where the two differ.
    if (to.clients == 0)
        setType(to, declaredType(from, client));
    setClients(to, to.clients | client);
    if (client == IO_BLOCKS) {
        to.blocks = from.blocks;
        to.blocksType = from.blocksType;
        if (to.blocks.hartNumber() < IO_HART_MODULES)
            ulAllocHartModule |= 1u << to.blocks.hartNumber();
        if (to.blocksType != to.type)
            to.error = SlotUsedBlock;
    } else {
        to.ladder = from.ladder;
        to.ladderStatus = from.ladderStatus;
    }
    for (std::size_t i = 0; i < std::size(from.owners); ++i)
        if (from.owners[i] == client)
            to.owners[i] = client;
}

// --- registering ---------------------------------------------------------------------------------

/// Whether the client may declare that type in the slot. The ladder's module decides the slot's
/// type; the blocks may declare another one beside it and are then not served. `active` is the slot
/// as it is in use: the ladder's next download does not lose it to the blocks.
IOSSetModuleResult admit(const ConfModule& module, const ConfModule& active, std::uint8_t type,
                         std::uint8_t client) {
    if (module.clients == 0)
        return iIOSDone;
    if ((module.clients & client) && declaredType(module, client) == type)
        return iIOSNrClientExceeded;
    if (module.type == type)
        return iIOSDone;
    // During a ladder download the backup begins with the blocks' registrations alone. If the
    // blocks hold the slot there with another type, the ladder may still declare the type it has
    // in the active area; one that is new to it is refused.
    const bool ladderHasIt = (active.clients & IO_LADDER) && active.type == type;
    // The ladder may change the type of a slot that it holds alone. The blocks may declare a
    // differing type unless both clients are in the slot; then they can only withdraw with
    // IO_NONE.
    const bool admitted = client == IO_LADDER ? module.clients == IO_LADDER || ladderHasIt
                                              : module.clients != IO_BOTH || type == IO_NONE;
    return admitted ? iIOSDone : iIOSRejectedConflict;
}

// The count goes by the type of the slots, so a slot that already has this type adds nothing to
// it. The blocks also need a free HART area. At the limit they may replace a HART module that they
// hold alone, because setModule gives its area back before join takes one.
bool hasPlaceForHart(const ConfModule& module, std::uint8_t type, std::uint8_t client) {
    const bool full = IOSCountHartModule(client) >= IO_HART_MODULES;
    if (client == IO_LADDER)
        return !full || module.type == type;
    const bool areaFree = std::countr_one(ulAllocHartModule) < IO_HART_MODULES;
    const bool replaces = module.clients == IO_BLOCKS && isHartType(module.type);
    return full ? replaces || (areaFree && module.type == type) : areaFree;
}

BlocksRef takeBlocksArea(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
    if (!isHartType(type))
        return BlocksRef::slotArea(rack, slot);
    // The run of set bits from bit 0 gives the lowest free number: a mask of 0b1011 gives 2.
    // hasPlaceForHart must have found a place before, since the number is not checked here.
    const auto number = static_cast<std::uint8_t>(std::countr_one(ulAllocHartModule));
    ulAllocHartModule |= 1u << number;
    return BlocksRef::hartArea(number);
}

void join(ConfModule& module, std::uint8_t rack, std::uint8_t slot, std::uint8_t type,
          std::uint8_t client, LadderRef record) {
    setClients(module, module.clients | client);
    if (client == IO_BLOCKS) {
        module.blocksType = type;
        module.blocks = takeBlocksArea(rack, slot, type);
        sModuleInfo[rack * IO_SLOTS + slot].area = module.blocks;
    } else {
        constexpr std::uint32_t STATUS_RECORDS = REMOTE_GROUP_OFFSET * sizeof(SPoint);
        module.ladder = record;
        module.ladderStatus = isRemoteDiscrete(type) ? record + STATUS_RECORDS : LadderRef{};
    }
}

// Replaces the client's registration in the slot, or just withdraws it when the type is no module.
// All refusals come before the slot's entry is changed; from resetModuleState on, nothing is
// refused any more.
IOSSetModuleResult setModule(ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                             std::uint8_t type, std::uint8_t client, LadderRef record) {
    if (type >= IO_TYPES)
        return iIOSInvalidType;
    const ConfModule& active = *IOSgetMIOAreaRS(1, rack, slot);
    if (const IOSSetModuleResult result = admit(module, active, type, client); result != iIOSDone)
        return result;
    if (isHartType(type) && !hasPlaceForHart(module, type, client))
        return iIOSNumOfModulesExceeded;
    // Function blocks may still be bound to channels of the module that is given up. They are
    // unbound first; if one refuses, the old registration stays, though other blocks may have been
    // unbound by then.
    if (client == IO_BLOCKS && isModule(module.blocksType) &&
        ReleaseChannel(rack, slot, module.blocksType) != 0)
        return iIOSInvalidType;

    resetModuleState(rack, slot);
    // Removing comes before setType and join: it returns the old HART number to the mask, clears
    // the client's points, and shows whether the slot is now empty and may take the blocks' type.
    removeClient(module, client);
    if (module.clients == 0 || client == IO_LADDER)
        setType(module, type);
    if (isModule(type))
        join(module, rack, slot, type, client, record);
    const bool differ = module.clients == IO_BOTH && module.blocksType != module.type;
    IOSSetErrorModule(rack, slot, 0, IO_WHOLE_MODULE, differ ? SlotUsedBlock : NoErr, client);
    return iIOSDone;
}

struct Refusal {
    std::uint8_t ladderError, blocksError;
    const char* text;
};
/// By IOSSetModuleResult.
constexpr Refusal REFUSALS[] = {
    {},
    {SlotUsedLadder, SlotUsedLadder,
     "IOServerSetModule-iIOSInvalidType [%d,%d] IoType=%d CliType=%d "},
    {SlotUsedBlock, SlotUsedLadder,
     "IOServerSetModule-iIOSRejectedConflict [%d,%d] IoType=%d CliType=%d "},
    {SlotUsedLadder, SlotUsedLadder,
     "IOServerSetModule-iIOSNrClientExceeded [%d,%d] IoType=%d CliType=%d "},
    {TooManyHartModules, TooManyHartModules,
     "IOServerSetModule-iIOSNumOfModulesExceeded [%d,%d] IoType=%d CliType=%d "},
};

} // namespace

// Gives the clients that the slot serves. With type 7 from the ladder and 9 from the blocks, the
// ladder alone remains; with equal types, everyone registered does.
std::uint8_t usersOf(const ConfModule& module) {
    return module.blocksType == module.type ? module.clients : module.clients & ~IO_BLOCKS;
}

// --- areas ---------------------------------------------------------------------------------------

void IOSInitPointerMioAreas(std::uint8_t kind) {
    if (kind == 0) {
        ucActiveMioArea = ucNextMioArea = 1;
        ucCurrentReadsInterval = 2;
        ucMaxPagePerCard = 1;
    }
    IOSEnableDebug();
}

void IOSInitMIOArea(std::uint8_t area) {
    for (ConfModule& module : IOSgetMIOArea(area)) {
        module = {};
        setType(module, IO_NONE);
    }
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("InitIOServerMIOMap ucTypeArea=%d ucActiveMioArea=%d  Done!!!!!", area,
                  ucActiveMioArea);
}

ModuleArea& IOSgetMIOArea(std::uint8_t area) {
    // The argument is a role, and the active number maps it to an array: with 2 active, area 1 is
    // asConfModule2 and the backup is asConfModule1.
    return (area == BACKUP_AREA) == (ucActiveMioArea == 2) ? asConfModule1 : asConfModule2;
}

ConfModule* IOSgetMIOAreaRS(std::uint8_t area, std::uint8_t rack, std::uint8_t slot) {
    return inRack(rack, slot) ? &IOSgetMIOArea(area)[rack * IO_SLOTS + slot] : nullptr;
}

ConfModule* IOSgetMIOCfgRS(std::uint8_t rack, std::uint8_t slot, std::uint8_t client) {
    // A single client works on the active area until a download starts, then on the backup.
    // Another client value, such as IO_BOTH, gets the backup even without a download. A pointer
    // obtained here may name the wrong area once a download begins or ends, so look it up anew.
    const bool active = !downloadUnderWay() && (client == IO_LADDER || client == IO_BLOCKS);
    return IOSgetMIOAreaRS(active ? 1 : BACKUP_AREA, rack, slot);
}

std::uint8_t getInOutType(std::uint8_t type) {
    return type < IO_TYPES && isModule(type) ? ksIoServerInfo[type].direction
                                             : std::uint8_t{IO_NO_DIRECTION};
}

// --- looking up ----------------------------------------------------------------------------------

std::uint8_t chkRackSlot(std::uint8_t rack, std::uint8_t slot, std::uint8_t* type,
                         std::uint8_t client) {
    const ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    *type = module ? module->type : std::uint8_t{IO_NONE};
    const std::uint8_t clients = module ? module->clients : 0;
    // Becomes 0 for an empty or unknown slot, 1 when the asking client holds it alone, 2 when both
    // hold it, and 3 when just the other one does. For IO_BOTH, a single holder gives 1.
    std::uint8_t held;
    if (clients == 0 || clients == IO_BOTH)
        held = clients == 0 ? 0 : 2;
    else
        held = client == IO_BOTH || clients == client ? 1 : 3;
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("chkRackSlot-->[%d,%d] CliType=%d ActualType=%d IOType=%d ucRet=%d "
                  "psIOModule->iData=%x",
                  rack, slot, client, clients, *type, held, module && module->blocks);
    return held;
}

// Returns 0 for a free point, 1 for one that the client owns, 2 for one that the other client
// owns, and 3 when the slot does not serve the client or has no such point.
std::uint8_t chkPointAvailable(std::uint8_t rack, std::uint8_t slot, std::uint8_t group,
                               std::uint8_t point, std::uint8_t client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || !(usersOf(*module) & client))
        return 3;
    const std::uint8_t* owner = ownerOf(*module, group, point);
    if (!owner)
        return 3;
    return *owner == 0 ? 0 : *owner == client ? 1 : 2;
}

std::uint8_t IOSgetModuleErr(std::uint8_t rack, std::uint8_t slot, std::uint8_t points[2]) {
    const ConfModule* module = IOSgetMIOAreaRS(1, rack, slot);
    const std::uint8_t error = module ? module->error : std::uint8_t{NoErr};
    points[0] = error ? module->errorPoints[0] : 0;
    points[1] = error ? module->errorPoints[1] : 0;
    return error;
}

std::uint8_t IOSchkOwner(std::uint16_t channel) {
    const IOChannel at(channel);
    const ConfModule* module =
        IOSgetMIOAreaRS(blocksSide.downloadInProgress() ? BACKUP_AREA : 1, at.rack, at.slot);
    return module ? module->clients : 0;
}

std::uint8_t IOSCountHartModule(std::uint8_t client) {
    std::uint8_t count = 0;
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
        for (std::uint8_t slot = 0; slot < IO_SLOTS; ++slot)
            count += isHartType(IOSgetMIOCfgRS(rack, slot, client)->type);
    return count;
}

// --- registration --------------------------------------------------------------------------------

std::uint8_t IOSSetModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type, std::uint8_t,
                          std::uint8_t client, LadderRef record) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    const IOSSetModuleResult result =
        module ? setModule(*module, rack, slot, type, client, record) : iIOSInvalidType;
    if (result != iIOSDone) {
        const Refusal& refusal = REFUSALS[result];
        IOSSetErrorModule(rack, slot, 0, IO_WHOLE_MODULE,
                          client == IO_LADDER ? refusal.ladderError : refusal.blocksError, client);
        if (DBG_IOS_MIOCFG)
            UdpLogMsg(refusal.text, rack, slot, type, client);
    } else if (DBG_IOS_MIOCFG) {
        UdpLogMsg("IOServerSetModule-Others [%d,%d] IoType=%d CliType=%d ucRet=%d", rack, slot,
                  type, client, result);
    }
    return result;
}

std::uint8_t IOSDelModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || module->clients == 0)
        return 1;
    removeClient(*module, client);
    return 0;
}

void IOSDelAllModule(std::uint8_t client) {
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack) {
        for (std::uint8_t slot = 0; slot < IO_SLOTS; ++slot) {
            IOSSetErrorModule(rack, slot, 0, IO_WHOLE_MODULE, NoErr, client);
            IOSDelModule(rack, slot, client);
        }
    }
}

// Gives the client one point or, with IO_WHOLE_GROUP, a whole group. The result is 1 only if all
// points asked for were granted; a refused point does not undo the others.
std::uint8_t IOSAddMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group,
                            std::uint8_t point, std::uint8_t client) {
    const ErrorModule conflict = client == IO_BLOCKS ? PointUsedLadder : PointUsedBlock;
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || !(usersOf(*module) & client)) {
        IOSSetErrorModule(rack, slot, group, 0, conflict, client);
        return 0;
    }

    const auto claim = [&](std::uint8_t inGroup, std::uint8_t number) {
        std::uint8_t* owner = ownerOf(*module, inGroup, number);
        // The blocks can take a point away from the ladder, but not the ladder one from the
        // blocks. In both cases the slot is to show PointUsedBlock; the difference is whether the
        // owner changes.
        const bool takesOver = owner && *owner == IO_LADDER && client == IO_BLOCKS;
        const bool granted = owner && (*owner == 0 || *owner == client || takesOver);
        if (takesOver || !granted)
            IOSSetErrorModule(rack, slot, inGroup, number, takesOver ? PointUsedBlock : conflict,
                              client);
        if (granted)
            *owner = client;
        return granted;
    };
    if (point != IO_WHOLE_GROUP)
        return claim(group, point);

    bool all = true;
    // For the blocks this ends after the given group. The ladder goes on to the module's last one:
    // from group 0 of two output groups with 8 points each, it claims 16.
    do {
        // A group that the module does not have is refused with its first point.
        const int points = std::max<int>(pointsOfGroup(module->type, group), 1);
        for (std::uint8_t i = 0; i < points; ++i)
            all = claim(group, i) && all;
        ++group;
    } while (client == IO_LADDER && pointsOfGroup(module->type, group) > 0);
    return all;
}

std::uint8_t IOSDelMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group,
                            std::uint8_t point, std::uint8_t client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || !(module->clients & client))
        return 0;
    const bool wholeGroup = point == IO_WHOLE_GROUP;
    const std::uint8_t end =
        wholeGroup ? pointsOfGroup(module->type, group) : static_cast<std::uint8_t>(point + 1);
    for (std::uint8_t i = wholeGroup ? 0 : point; i < end; ++i)
        if (std::uint8_t* owner = ownerOf(*module, group, i); owner && *owner == client)
            *owner = 0;
    return 1;
}

std::uint8_t IOSSetErrorModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t group,
                               std::uint8_t point, std::uint8_t code, std::uint8_t client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    // A recorded error gives way to the same or a lower code: 3 stays when 5 arrives, but is
    // replaced by 2. The same code has to pass, or only the first of several refused points would
    // get its bit.
    if (!module || (module->error != NoErr && module->error < code))
        return 0;
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("IOSSetErrorModule [%d,%d,%d,%d] --> Error=%d ErrMod=%d", rack, slot, group,
                  point, code, module->error);
    module->error = code;
    if (code == NoErr) {
        module->errorPoints[0] = module->errorPoints[1] = 0;
    } else if (group < std::size(module->errorPoints) && point < 8) {
        // errorPoints has a byte per group and a bit per point, so point 3 sets 0x08. The bits add
        // up until NoErr clears them.
        const IoServerInfo& info = ksIoServerInfo[module->type];
        const bool isInput = group < info.inGroups && point < info.inPoints;
        if (isInput || point < pointsOfGroup(module->type, group))
            module->errorPoints[group] |= static_cast<std::uint8_t>(1 << point);
        if (DBG_IOS_MIOCFG)
            UdpLogMsg("IOSSetErrorPointOut [%d,%d,%d,%d] --> Error=%d ErrPt=%d", rack, slot, group,
                      point, code, module->errorPoints[group]);
    }
    return 1;
}

// --- releasing channels --------------------------------------------------------------------------

namespace {

/// A type of block that can be bound to a module, and where its `CHANNEL` is.
struct ChannelUser {
    std::uint8_t blockType;
    std::uint8_t relativeIndex;
};
constexpr ChannelUser AO = {2, 22}, AI = {3, 15}, DO = {10, 18}, DI = {11, 15}, STEP = {13, 28},
                      PUL = {14, 17}, TEMP = {16, 7}, SMDO = {39, 7}, SMAO = {40, 7},
                      SMDI = {41, 7}, SMAI = {42, 7}, EAI = {45, 15};
/// A TBH block names its channel in RRSGP, or with 19999 there in STRATEGY.
constexpr ChannelUser TBH = {46, 70};
constexpr std::uint16_t BY_STRATEGY = 19999;
constexpr std::uint8_t STRATEGY_INDEX = 3;

constexpr std::array<std::array<ChannelUser, 5>, IO_TYPES> ksIoConfigInfo = {{
    {},
    {},
    {SMDI, DI},
    {SMDI, DI},
    {SMDO, DO, STEP},
    {SMDO, DO, STEP},
    {SMDI, DI, SMDO, DO, STEP},
    {SMAI, AI, EAI},
    {SMAO, AO},
    {SMAI, AI, EAI, TEMP},
    {PUL},
    {SMAI, AI, EAI, TBH},
    {SMAO, AO, TBH},
}};

/// False when the block is bound to the slot and stays so.
bool releaseBlock(std::uint8_t position, const ChannelUser& user, std::uint8_t rack,
                  std::uint8_t slot) {
    std::uint16_t channel = 0;
    if (!blocksSide.readChannel(position, user.relativeIndex, &channel))
        return true;
    // The second call looks at index 3 instead of 70, so this test cannot hold again and the
    // recursion ends after one step.
    if (channel == BY_STRATEGY && user.relativeIndex == TBH.relativeIndex)
        return releaseBlock(position, {TBH.blockType, STRATEGY_INDEX}, rack, slot);
    const IOChannel at(channel);
    return channel == 0 || at.rack != rack || at.slot != slot ||
           blocksSide.releaseChannel(position, user.relativeIndex) == 0;
}

} // namespace

// Unbinds from this slot the blocks that could use a module of the old type. A refusal is
// remembered but does not stop the loop, so with result 1 other blocks may be unbound already.
std::uint8_t ReleaseChannel(std::uint8_t rack, std::uint8_t slot, std::uint8_t oldType) {
    if (oldType >= IO_TYPES)
        return 0;
    std::uint8_t refused = 0;
    for (std::uint8_t position = 0; position < NO_BLOCK_POSITION; ++position) {
        const std::uint8_t blockType = blocksSide.blockType(position);
        if (blockType == 0)
            continue;
        for (const ChannelUser& user : ksIoConfigInfo[oldType])
            if (user.blockType == blockType && !releaseBlock(position, user, rack, slot))
                refused = 1;
    }
    return refused;
}

// --- downloads -----------------------------------------------------------------------------------

namespace {

std::optional<std::uint32_t> lastHcExecution; ///< tick
int heldExecutions = 0; ///< of the HC block, until the blocks' outputs are written again

/// Whether the HC block is executed: it has not missed its turn twice.
bool hcBlockRuns() {
    constexpr std::uint32_t LATENESS_MS = 100;
    // Two macrocycles plus a margin: a target of 32000 gives 2 * 1000 + 100 = 2100 ms.
    const std::uint32_t patience = 2 * (blocksSide.SmGetTargetFbMacrocycle() / 32) + LATENESS_MS;
    // The tick is forgotten, not just found too old: the 32-bit counter wraps in time, and a block
    // that stopped long ago would then look recent again.
    if (lastHcExecution && HrdwGet1msTickCounter() - *lastHcExecution > patience)
        lastHcExecution.reset();
    return lastHcExecution.has_value();
}

/// Since when the download under way is known to wait for an HC block that is not executed.
std::optional<std::uint32_t> unconfirmedSince; ///< tick

/// A host starts the schedule a moment after its download; later the HC block's word will not come.
bool hcBlockStaysAway() {
    constexpr std::uint32_t PATIENCE_MS = 10'000;
    const std::uint32_t now = HrdwGet1msTickCounter();
    if (hcBlockRuns())
        return false;
    // The time runs from the first call that finds no running HC block, and later calls keep it:
    // from tick 5000, the wait is over at 15000.
    unconfirmedSince = unconfirmedSince.value_or(now);
    return now - *unconfirmedSince >= PATIENCE_MS;
}

/// Whether every download that was started is complete. One of the ladder also needs the word of an
/// HC block that runs; one of the blocks does not wait for a ladder that downloads nothing.
bool downloadsComplete() {
    const bool ladder = ladderSide.getFlagLadderNewDownload();
    switch (ucMIOClients) {
    case IO_LADDER:
        return ladder;
    case IO_BLOCKS:
        return ucBlockNewDownload;
    case IO_BOTH:
        if (ladder && !hcBlockRuns())
            return true;
        return ucBlockNewDownload && (ladder || !ladderSide.getLadDownInProg());
    default:
        return false;
    }
}

} // namespace

void IOSIniDownload(std::uint8_t client) {
    // The backup begins with the newest registrations of both clients, which it has already when
    // another download is under way. The ladder then declares all of its modules anew, the blocks
    // what changes.
    const ModuleArea& newest = IOSgetMIOArea(downloadUnderWay() ? BACKUP_AREA : 1);
    ModuleArea& backup = IOSgetMIOArea(BACKUP_AREA);
    for (std::size_t i = 0; i < backup.size(); ++i) {
        ConfModule module = {};
        setType(module, IO_NONE);
        if (client != IO_LADDER)
            copyClient(newest[i], module, IO_LADDER);
        copyClient(newest[i], module, IO_BLOCKS);
        // Built apart and stored last: during another download `newest` is the backup itself, and
        // the slot must be read completely before it is replaced.
        backup[i] = module;
    }
    if (client != IO_LADDER)
        ucHcBlkOnline = 0;
    ucFlagDownloadPending = 1;
    unconfirmedSince.reset();
    bsp::orderStores();
    // This store starts the download for the lookups, so the barrier puts the finished backup and
    // the pending flag before it; a registration must not reach a half-filled backup.
    ucNextMioArea = numberOfBackup();
}

void IOSChkNewDownload() {
    if (blocksSide.downloadInProgress())
        return;
    if (downloadsComplete()) {
        // If the work stopped between the swap and the clearing of the flags, the next call comes
        // here with equal numbers. The test then skips the swap, which would bring the old area
        // back.
        if (downloadUnderWay())
            IOSSwapMIOArea();
        bsp::orderStores();
        ucBlockNewDownload = 0;
        ladderSide.setFlagLadderNewDownload(0);
        ucFlagDownloadPending = 0;
    }
    IOSchkMIOScanOwner();
}

void IOSSwapMIOArea() {
    ucNextMioArea = numberOfBackup();
    updateIORState();
    bsp::orderStores();
    ucActiveMioArea = ucNextMioArea;
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("IOSSwapMIOArea --> New ActiveMioArea = %d", ucActiveMioArea);
}

// Chooses which client calls the module scan. The blocks get it when they are the only client or,
// with both clients and a running HC block, when the ladder is stopped or slower, as with a ladder
// cycle of 50 against a target of 1280 / 32 = 40. Otherwise it is the ladder.
void IOSchkMIOScanOwner() {
    const bool ladderIsSlower =
        ladderSide.ladderGetActualMacrocyle() > blocksSide.SmGetTargetFbMacrocycle() / 32;
    const bool ladderRests = ladderSide.getLadInScanType() == LadStop;
    const bool bothRun = ucMIOClients == IO_BOTH && hcBlockRuns();
    const bool blocks = ucMIOClients == IO_BLOCKS || (bothRun && (ladderIsSlower || ladderRests));
    ucCallMIOScan = blocks ? IO_BLOCKS : IO_LADDER;
}

void IOSHcBlockExecutes() {
    lastHcExecution = HrdwGet1msTickCounter();
    // From 2, the count reaches 1 at the first execution and 0 at the second, which alone ends the
    // hold. The first test keeps it from running below zero.
    const bool holdEnds = heldExecutions > 0 && --heldExecutions == 0;
    IOSchkMIOScanOwner();
    if (holdEnds && ucCallMIOScan == IO_LADDER)
        scanOutModulesOfBlocks(); // they have waited two macrocycles already
}

// --- in a pair -----------------------------------------------------------------------------------

bool IOSAreasAreSettled() {
    if (!downloadUnderWay() || blocksSide.downloadInProgress() || ladderSide.getLadDownInProg())
        return !downloadUnderWay();
    if (!(ucMIOClients & IO_BLOCKS) && !ladderSide.getFlagLadderNewDownload())
        IOSSwapMIOArea(); // one of the blocks that has brought no HC block to confirm it
    else if (ladderSide.getLadInScanType() == LadStop && !hcBlockRuns())
        IOSChkNewDownload();
    // The numbers are compared anew because a step above may have swapped, and a second swap would
    // return to the old area. If the download still waits, it is ended without confirmation once
    // the HC block has stayed away for 10 seconds.
    if (downloadUnderWay() && (ucMIOClients & IO_BLOCKS) && hcBlockStaysAway())
        IOSSwapMIOArea();
    return !downloadUnderWay();
}

bool IOSTakeAreas(const ModuleArea& first, const ModuleArea& second, std::uint8_t active) {
    // Types serve as table indexes and the blocks need an area for their data, so types out of
    // range and blocks without an area are refused. Both areas are tested before either is copied,
    // so a refusal changes nothing.
    const auto isSound = [](const ConfModule& module) {
        const bool hasArea = isHartType(module.blocksType)
                                 ? module.blocks.hartNumber() < IO_HART_MODULES
                                 : module.blocks.as<std::byte>() != nullptr;
        return module.type < IO_TYPES && module.blocksType < IO_TYPES &&
               module.clients <= IO_BOTH && (hasArea || !(module.clients & IO_BLOCKS));
    };
    if ((active != 1 && active != 2) || !std::ranges::all_of(first, isSound) ||
        !std::ranges::all_of(second, isSound))
        return false;
    asConfModule1 = first;
    asConfModule2 = second;
    // The other number goes in first so that the swap ends on the wanted one: for 1, 2 is stored
    // and the swap makes it 1. So updateIORState runs as after a download, and both numbers end
    // equal.
    ucActiveMioArea = active == 1 ? 2 : 1;
    IOSSwapMIOArea();
    ucFlagDownloadPending = 0;
    IOS_SetSMStateInit();
    return true;
}

void IOSHoldOutputsOfBlocks() {
    // The first execution begins the macrocycle, the second one writes what it has computed.
    heldExecutions = 2;
    // Counts as an execution for hcBlockRuns, which gives the block its full patience to start
    // before it is taken as not running.
    lastHcExecution = HrdwGet1msTickCounter();
}

bool IOSOutputsAreHeld(const ConfModule& module) {
    const auto drives = [&](IOClient client) { return std::ranges::count(module.owners, client); };
    // When the HC block does not run, a module in which the ladder drives points too is let go, so
    // that the ladder's outputs are not held with it; one driven by the blocks alone stays held.
    return heldExecutions > 0 && drives(IO_BLOCKS) && (hcBlockRuns() || !drives(IO_LADDER));
}
