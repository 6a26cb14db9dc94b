// The two areas of the shared configuration (ModuleAreas.h): their start, the questions about what
// stands in them, and how they change places.

#include "Handlers.h"
#include "areas/Slot.h"
#include <bsp/KeptMemory.h>
#include <rackio/Debug.h>
#include <rackio/Downloads.h>
#include <rackio/RemoteIo.h>
#include <rackio/ScanOwner.h>

#include <algorithm>

NV_MIRRORED ModuleArea asConfModule1;
NV_MIRRORED ModuleArea asConfModule2;
NV_MIRRORED std::uint8_t ucActiveMioArea;

namespace {

/// The area that a download is to make the active one; without a download, the active one itself.
/// The store to ucActiveMioArea that makes them equal ends the download, so a kill before or after
/// it cannot exchange the areas twice.
NV_MIRRORED std::uint8_t ucNextMioArea;

/// Whether a module of the type has its image there.
bool fitsType(BlocksRef area, std::uint8_t type) {
    return isHartType(type) ? area.hartNumber().has_value() : area.bytes() != nullptr;
}

/// Frees every slot.
void IOSInitMIOArea(MioArea area) {
    for (ConfModule& module : IOSgetMIOArea(area)) {
        module = {};
        setType(module, IO_NONE);
    }
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("InitIOServerMIOMap ucTypeArea=%d ucActiveMioArea=%d  Done!!!!!",
                  static_cast<int>(area), ucActiveMioArea);
}

} // namespace

bool downloadUnderWay() {
    return ucNextMioArea != ucActiveMioArea;
}
void makeBackupTheNext() {
    ucNextMioArea = ucActiveMioArea == 2 ? 1 : 2;
}

// --- areas ---------------------------------------------------------------------------------------

bool IOSCheckKept() {
    const auto isArea = [](std::uint8_t number) { return number == 1 || number == 2; };
    // A kill in the middle of a registration leaves a client without its area.
    const auto isSoundAfterKill = [](const ConfModule& module) {
        // The types are bounded because they serve as indexes into ksIoServerInfo, and clients
        // because it is a set of the two client bits. An empty blocks reference passes here;
        // IOSTakeAreas is stricter.
        return module.type < IO_TYPES && module.blocksType < IO_TYPES &&
               module.clients <= IO_BOTH &&
               (!module.blocks || fitsType(module.blocks, module.blocksType));
    };
    // An entry without a module needs no area; join relies on this when it sets the type to
    // IO_NONE before it changes the area.
    const auto isDeclared = [](const ModuleInfo& module) {
        return module.type < IO_TYPES &&
               (!isModule(module.type) || fitsType(module.area, module.type));
    };
    return isArea(ucActiveMioArea) && isArea(ucNextMioArea) &&
           std::ranges::all_of(asConfModule1, isSoundAfterKill) &&
           std::ranges::all_of(asConfModule2, isSoundAfterKill) &&
           std::ranges::all_of(sModuleInfo, isDeclared);
}

// A start other than a cold one keeps both areas and the two area numbers, so a download that was
// under way goes on afterwards.
void IOSInitPointerMioAreas(StartKind start) {
    if (start == StartKind::Cold) {
        ucActiveMioArea = ucNextMioArea = 1;
        IOSInitMIOArea(MioArea::Active);
        IOSInitMIOArea(MioArea::Backup);
        ucCurrentReadsInterval = 2;
        ucMaxPagePerCard = 1;
    }
    if (!downloadUnderWay())
        endDownloads(); // a kill may have come between the stores that begin or end one
    awaitFirstScan();
    IOSEnableDebug();
}

ModuleArea& IOSgetMIOArea(MioArea area) {
    // With area 2 active, Backup gives true == true and so asConfModule1, while Active gives
    // asConfModule2. With area 1 active both answers turn round.
    return (area == MioArea::Backup) == (ucActiveMioArea == 2) ? asConfModule1 : asConfModule2;
}

ConfModule* IOSgetMIOAreaRS(MioArea area, std::uint8_t rack, std::uint8_t slot) {
    return inRack(rack, slot) ? &IOSgetMIOArea(area)[rack * IO_SLOTS + slot] : nullptr;
}

ConfModule* IOSgetMIOCfgRS(std::uint8_t rack, std::uint8_t slot, IOClient client) {
    // While a download is under way both clients read and write the backup, so declarations do not
    // disturb the modules in use. Without one they work directly on the active area, except that
    // IO_BOTH always means the backup.
    const bool active = !downloadUnderWay() && client != IO_BOTH;
    return IOSgetMIOAreaRS(active ? MioArea::Active : MioArea::Backup, rack, slot);
}

IODirection getInOutType(std::uint8_t type) {
    return type < IO_TYPES && isModule(type) ? ksIoServerInfo[type].direction : IO_NO_DIRECTION;
}

// --- looking up ----------------------------------------------------------------------------------

SlotUse chkRackSlot(std::uint8_t rack, std::uint8_t slot, IOClient client) {
    const ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    const IOClients clients = module ? module->clients : 0;
    // The order of the tests matters: a caller that asks as IO_BOTH gets ThisClient for a slot
    // that both have, since its own number is compared before IO_BOTH. A place outside the rack
    // looks like a free one.
    const SlotUse use = {clients == 0         ? SlotHolder::Nobody
                         : clients == client  ? SlotHolder::ThisClient
                         : clients == IO_BOTH ? SlotHolder::Both
                                              : SlotHolder::OtherClient,
                         module ? module->type : std::uint8_t{IO_NONE}};
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("chkRackSlot-->[%d,%d] CliType=%d ActualType=%d IOType=%d ucRet=%d "
                  "psIOModule->iData=%x",
                  rack, slot, client, clients, use.type, static_cast<int>(use.holder),
                  module && module->blocks);
    return use;
}

PointHolder chkPointAvailable(std::uint8_t rack, std::uint8_t slot, std::uint8_t group,
                              std::uint8_t point, IOClient client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    if (!module || !(usersOf(*module) & client))
        return PointHolder::NoSuchPoint;
    const PointOwner* owner = ownerOf(*module, group, point);
    if (!owner)
        return PointHolder::NoSuchPoint;
    return *owner == 0        ? PointHolder::Nobody
           : *owner == client ? PointHolder::ThisClient
                              : PointHolder::OtherClient;
}

// Asks for the claim, not for who holds the point: IOSAddMIOPoint records a claim even when it
// refuses the point, so both clients can have one here.
bool IOSClaimsPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient client) {
    ConfModule* module = IOSgetMIOCfgRS(rack, slot, client);
    const PointOwner* owner = module ? ownerOf(*module, group, point) : nullptr;
    return owner && (owner->claims & client);
}

std::uint8_t IOSPointsOfLadder(std::size_t group) {
    // The groups are numbered two to a place and eight to a rack, and in a remote rack the places
    // are two slots apart. Group 3 is thus group 1 of slot 1, or of slot 2 in a remote rack.
    const std::size_t placesOfSlot = ladderSide.getTypeOfRack() == REMOTE_RACK ? 2 : 1;
    const auto rack = static_cast<std::uint8_t>(group / 8);
    const auto place = static_cast<std::uint8_t>(group / 2 % IO_LOCAL_SLOTS * placesOfSlot);
    std::uint8_t points = 0;
    for (std::uint8_t point = 0; point < 8; ++point)
        points |= IOSClaimsPoint(rack, place, group % 2, point, IO_LADDER) << point;
    return points;
}

SlotError IOSgetModuleErr(std::uint8_t rack, std::uint8_t slot) {
    // Read from the active area even during a download, while IOSSetErrorModule then writes to the
    // backup; new errors appear here once the areas have changed places.
    const ConfModule* module = IOSgetMIOAreaRS(MioArea::Active, rack, slot);
    if (!module || module->error == NoErr)
        return {};
    return {module->error, {module->errorPoints[0], module->errorPoints[1]}};
}

bool IOSchkOwner(std::uint16_t channel, IOClient client) {
    const IOChannel at(channel);
    const MioArea area = IOSIsDownloading(IO_BLOCKS) ? MioArea::Backup : MioArea::Active;
    const ConfModule* module = IOSgetMIOAreaRS(area, at.rack, at.slot);
    return module && (module->clients & client);
}

// The client only chooses the area, through IOSgetMIOCfgRS. The count goes by the type of the slot
// and takes in the HART modules of both clients there.
std::uint8_t IOSCountHartModule(IOClient client) {
    std::uint8_t count = 0;
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
        for (std::uint8_t slot = 0; slot < IO_SLOTS; ++slot)
            count += isHartType(IOSgetMIOCfgRS(rack, slot, client)->type);
    return count;
}

// --- exchanging the areas ------------------------------------------------------------------------

void IOSSwapMIOArea() {
    makeBackupTheNext();
    updateIORState();
    // What was stored for the new active area must be in place before the number that puts it into
    // use.
    bsp::orderStores();
    // From this store on downloadUnderWay is false. The phases are cleared after it; if a kill
    // comes between, IOSInitPointerMioAreas clears them at the next start.
    ucActiveMioArea = ucNextMioArea;
    bsp::orderStores();
    endDownloads();
    if (DBG_IOS_MIOCFG)
        UdpLogMsg("IOSSwapMIOArea --> New ActiveMioArea = %d", ucActiveMioArea);
}

// Both areas are checked before either is overwritten, so a refused pair leaves the configuration
// as it was.
bool IOSTakeAreas(const ModuleArea& first, const ModuleArea& second, std::uint8_t active) {
    const auto isComplete = [](const ConfModule& module) {
        return module.type < IO_TYPES && module.blocksType < IO_TYPES &&
               module.clients <= IO_BOTH &&
               (fitsType(module.blocks, module.blocksType) || !(module.clients & IO_BLOCKS));
    };
    if ((active != 1 && active != 2) || !std::ranges::all_of(first, isComplete) ||
        !std::ranges::all_of(second, isComplete))
        return false;
    asConfModule1 = first;
    asConfModule2 = second;
    // Names the other area first, so that the exchange makes the wanted one active: for active 2
    // this stores 1, and IOSSwapMIOArea turns it to 2.
    ucActiveMioArea = active == 1 ? 2 : 1;
    IOSSwapMIOArea();
    IOS_SetSMStateInit();
    return true;
}
