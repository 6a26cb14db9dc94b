// How a client declares its modules and claims output points in the shared configuration
// (ModuleAreas.h).

#include "Handlers.h"
#include "areas/Slot.h"
#include <bsp/KeptMemory.h>
#include <rackio/Debug.h>
#include <rackio/RemoteIo.h>

#include <algorithm>
#include <bit>

namespace {

bool isRemoteDiscrete(std::uint8_t type) {
    return type == IO_16DI_IOR || type == IO_16DO_IOR;
}

/// The ladder declares a discrete module by the groups that its project names: one of two groups
/// may so be named by its first. The blocks' declaration then tells the type.
bool isFirstGroupOf(std::uint8_t part, std::uint8_t type) {
    return (part == IO_8DI && (type == IO_16DI || type == IO_8DI4DO)) ||
           (part == IO_8DO && type == IO_16DO);
}

/// Whether the client may declare that type in the slot. The ladder's module decides the slot's
/// type; the blocks may declare another one beside it and are then not served. `active` is the slot
/// as it is in use: the ladder's next download does not lose it to the blocks.
IOSSetModuleResult admit(const ConfModule& module, const ConfModule& active, std::uint8_t type,
                         IOClient client) {
    if (module.clients == 0)
        return iIOSDone;
    // The same client may not declare the same type twice. This has to be tested before the next
    // condition, which lets the two clients share a type.
    if ((module.clients & client) && declaredType(module, client) == type)
        return iIOSNrClientExceeded;
    if (module.type == type)
        return iIOSDone;
    const bool ladderHasIt = (active.clients & IO_LADDER) && active.type == type;
    // The ladder may change a slot that is its alone, or declare again a type that it has in the
    // active area; otherwise a different type of the blocks keeps it out. The blocks may put a
    // different type beside the ladder's module, but not once both are registered, unless they
    // declare IO_NONE.
    const bool admitted = client == IO_LADDER ? module.clients == IO_LADDER || ladderHasIt
                                              : module.clients != IO_BOTH || type == IO_NONE;
    return admitted ? iIOSDone : iIOSRejectedConflict;
}

bool hasPlaceForHart(const ConfModule& module, std::uint8_t type, IOClient client) {
    const bool full = IOSCountHartModule(client) >= IO_HART_MODULES;
    if (client == IO_LADDER)
        return !full || module.type == type;
    // Counts the areas taken in a row from number 0: 0b1011 gives 2, the lowest free number.
    const bool areaFree = std::countr_one(ulAllocHartModule) < IO_HART_MODULES;
    const bool replaces = module.clients == IO_BLOCKS && isHartType(module.type);
    // With the count full, the blocks may still exchange a HART module that is theirs alone, or
    // join a module of the same type, which is counted already; only the latter is tested for a
    // free area.
    return full ? replaces || (areaFree && module.type == type) : areaFree;
}

BlocksRef takeBlocksArea(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
    if (!isHartType(type))
        return BlocksRef::slotArea(rack, slot);
    // Takes the lowest free HART area: with 0b1011 taken it is number 2, and the mask becomes
    // 0b1111. The caller must have made sure that one is free.
    const auto number = static_cast<std::uint8_t>(std::countr_one(ulAllocHartModule));
    ulAllocHartModule |= 1u << number;
    return BlocksRef::hartArea(number);
}

void join(ConfModule& module, std::uint8_t rack, std::uint8_t slot, std::uint8_t type,
          IOClient client, LadderRef record) {
    setClients(module, module.clients | client);
    if (client == IO_BLOCKS) {
        module.blocksType = type;
        module.blocks = takeBlocksArea(rack, slot, type);
        ModuleInfo& declared = sModuleInfo[rack * IO_SLOTS + slot];
        declared.type = IO_NONE; // the old one does not get an area that may be too small for it
        bsp::orderStores();
        declared.area = module.blocks;
    } else {
        constexpr std::uint32_t STATUS_RECORDS = REMOTE_GROUP_OFFSET * sizeof(SPoint);
        module.ladder = record;
        module.ladderStatus = isRemoteDiscrete(type) ? record + STATUS_RECORDS : LadderRef{};
    }
}

// Tests first, changes after: a refusal by the type, the slot or the HART count leaves the module
// as it was. IO_NONE passes through without join and so takes the client out of the slot.
IOSSetModuleResult setModule(ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                             std::uint8_t type, IOClient client, LadderRef record) {
    if (type >= IO_TYPES)
        return iIOSInvalidType;
    // A ladder that names IO_8DI where the blocks have IO_16DI gets IO_16DI, so the two do not
    // count as a conflict.
    if (client == IO_LADDER && isFirstGroupOf(type, module.blocksType))
        type = module.blocksType;
    const ConfModule& active = *IOSgetMIOAreaRS(MioArea::Active, rack, slot);
    if (const IOSSetModuleResult result = admit(module, active, type, client); result != iIOSDone)
        return result;
    if (isHartType(type) && !hasPlaceForHart(module, type, client))
        return iIOSNumOfModulesExceeded;
    // The blocks' old module has to let go of its channels before its registration is removed; if
    // that fails, the declaration is refused.
    if (client == IO_BLOCKS && isModule(module.blocksType) &&
        !blocksSide.ReleaseChannel(rack, slot))
        return iIOSInvalidType;

    resetModuleState(rack, slot);
    removeClient(module, client);
    // The blocks' declaration leaves the type alone when the ladder has the slot, except to widen
    // it: IO_8DI of the ladder becomes IO_16DI.
    if (module.clients == 0 || client == IO_LADDER || isFirstGroupOf(module.type, type))
        setType(module, type);
    if (isModule(type))
        join(module, rack, slot, type, client, record);
    const bool differ = module.clients == IO_BOTH && module.blocksType != module.type;
    IOSSetErrorModule(rack, slot, 0, IO_WHOLE_MODULE, differ ? SlotUsedBlock : NoErr, client);
    return iIOSDone;
}

// What a refused declaration leaves in the slot, by client, and the text to log. The rows below
// must stay in the order of IOSSetModuleResult, as the result is the index.
struct Refusal {
    ErrorModule ladderError, blocksError;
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

IOSSetModuleResult IOSSetModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type,
                                IOClient client, LadderRef record) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    // Kept now because setModule may overwrite the type, and switchOffGroupsLeft needs the old one
    // beside the new.
    const std::uint8_t before = module ? module->type : std::uint8_t{IO_NONE};
    const IOSSetModuleResult result =
        module ? setModule(*module, rack, slot, type, client, record) : iIOSInvalidType;
    // Blocks that leave the rack itself have put their outputs into fault state, which stays.
    if (module && !downloadUnderWay() && (ucMIOClients & client))
        switchOffGroupsLeft(placeOf(rack, slot), before, module->type);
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

void IOSDelModule(std::uint8_t rack, std::uint8_t slot, IOClient client) {
    if (ConfModule* module = IOSgetMIOCfgRS(rack, slot, client))
        removeClient(*module, client);
}

void IOSDelAllModule(IOClient client) {
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack) {
        for (std::uint8_t slot = 0; slot < IO_SLOTS; ++slot) {
            // The error belongs to the slot, so this also clears one that the other client caused.
            IOSSetErrorModule(rack, slot, 0, IO_WHOLE_MODULE, NoErr, client);
            IOSDelModule(rack, slot, client);
        }
    }
}

bool IOSAddMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient client) {
    const ErrorModule conflict = client == IO_BLOCKS ? PointUsedLadder : PointUsedBlock;
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || !(usersOf(*module) & client)) {
        IOSSetErrorModule(rack, slot, group, 0, conflict, client);
        return false;
    }

    const auto claim = [&](std::uint8_t inGroup, std::uint8_t number) {
        PointOwner* owner = ownerOf(*module, inGroup, number);
        // The blocks win a contested point: they get it, with PointUsedBlock noted for the module,
        // while the ladder is refused a point that the blocks hold.
        const bool takesOver = owner && *owner == IO_LADDER && client == IO_BLOCKS;
        const bool granted = owner && (*owner == 0 || *owner == client || takesOver);
        if (takesOver || !granted)
            IOSSetErrorModule(rack, slot, inGroup, number, takesOver ? PointUsedBlock : conflict,
                              client);
        // The claim is recorded even when the point is refused, so both claims can stand side by
        // side, and IOSDelMIOPoint can later take back either one alone.
        if (owner)
            owner->claims |= client;
        return granted;
    };
    if (point != IO_WHOLE_GROUP)
        return claim(group, point);

    // In the loop the claim comes before the && so that the points after a refused one are claimed
    // too. The ladder goes on through the following groups until one has no points; the blocks get
    // just the group they named.
    bool all = true;
    do {
        // A group that the module does not have is refused with its first point.
        const int points = std::max<int>(pointsOfGroup(module->type, group), 1);
        for (std::uint8_t i = 0; i < points; ++i)
            all = claim(group, i) && all;
        ++group;
    } while (client == IO_LADDER && pointsOfGroup(module->type, group) > 0);
    return all;
}

/// The clients share the point no more.
static void forgetConflict(ConfModule& module, std::uint8_t group, std::uint8_t point) {
    const auto isContested = [](PointOwner owner) { return owner.claims == IO_BOTH; };
    if (module.error != PointUsedBlock)
        return;
    if (group < std::size(module.errorPoints) && point < 8)
        module.errorPoints[group] &= ~(1 << point);
    // The maps hold only 8 points of each group, so contested points beyond them show only in the
    // owners, which are searched as well.
    if (!module.errorPoints[0] && !module.errorPoints[1] &&
        std::ranges::none_of(module.owners, isContested))
        module.error = NoErr;
}

void IOSDelMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || !(module->clients & client))
        return;
    const ConfModule before = *module;
    const bool wholeGroup = point == IO_WHOLE_GROUP;
    const std::uint8_t end =
        wholeGroup ? pointsOfGroup(module->type, group) : static_cast<std::uint8_t>(point + 1);
    for (std::uint8_t i = wholeGroup ? 0 : point; i < end; ++i)
        if (PointOwner* owner = ownerOf(*module, group, i)) {
            owner->claims &= ~client;
            forgetConflict(*module, group, i);
        }
    // In the active area an output can lose its user at once, so it is compared with the copy
    // taken before. During a download the change is in the backup, and takeIntoUse calls
    // saveOutputsLeft when the areas change places.
    if (!downloadUnderWay())
        saveOutputsLeft(before, *module, placeOf(rack, slot));
}

void IOSSetErrorModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                       ErrorModule code, IOClient client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    // The lower code wins: a new error with a higher code is dropped, while an equal one passes
    // and can add its point to the map.
    if (!module || (module->error != NoErr && module->error < code))
        return;
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("IOSSetErrorModule [%d,%d,%d,%d] --> Error=%d ErrMod=%d", rack, slot, group,
                  point, code, module->error);
    module->error = code;
    if (code == NoErr) {
        module->errorPoints[0] = module->errorPoints[1] = 0;
    } else if (group < std::size(module->errorPoints) && point < 8) {
        const IoServerInfo& info = ksIoServerInfo[module->type];
        const bool isInput = group < info.inGroups && point < info.inPoints;
        // Points that the module's type does not have set no bit; point 3 of a group sets the
        // value 8.
        if (isInput || point < pointsOfGroup(module->type, group))
            module->errorPoints[group] |= static_cast<std::uint8_t>(1 << point);
        if (DBG_IOS_MIOCFG)
            UdpLogMsg("IOSSetErrorPointOut [%d,%d,%d,%d] --> Error=%d ErrPt=%d", rack, slot, group,
                      point, code, module->errorPoints[group]);
    }
}
