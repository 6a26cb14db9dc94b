// How a download of either client comes into use: it is prepared in the backup area, which the scan
// then makes the active one.

#include <rackio/Downloads.h>

#include "Handlers.h"
#include "areas/Slot.h"
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>
#include <rackio/PowerSupply.h>
#include <rackio/ScanOwner.h>

#include <array>
#include <optional>

namespace {

NV_COLDZ std::array<ConfigPhase, 2> phases; ///< the ladder's and the blocks'

ConfigPhase& phaseFor(IOClient client) {
    return phases[client == IO_BLOCKS];
}

/// Since when the download under way is known to wait for an HC block that is not executed.
std::optional<kernel::Time> unconfirmedSince;

/// Counts how long the HC block's word has not come. A host starts the schedule a moment after its
/// download; true when it will not come any more.
bool giveUpHcBlock() {
    constexpr kernel::Time PATIENCE = 10000 * kernel::MILLISECOND;
    if (IOSHcBlockRuns())
        return false;
    unconfirmedSince = unconfirmedSince.value_or(kernel::now());
    return kernel::now() - *unconfirmedSince >= PATIENCE;
}

bool someoneDeclares() {
    return IOSIsDownloading(IO_LADDER) || IOSIsDownloading(IO_BLOCKS);
}

/// A HART module may be asked for other variables now, and a temperature module for other values.
bool mayTellOtherValues(const ConfModule& module) {
    const auto* temperatures = recordOfLadder<STemperatureIn>(IO_LADDER, module);
    return isHartType(module.type) ||
           (module.type == IO_8TEMP && temperatures && temperatures->configuring);
}

/// The input groups of the module that the ladder has not had as those of the one before.
std::uint8_t newGroups(const ConfModule& before, const ConfModule& next) {
    const bool areSamePoints =
        (usersOf(before) & IO_LADDER) && before.ladder.as<SPoint>() == next.ladder.as<SPoint>();
    const int known = areSamePoints ? ksIoServerInfo[before.type].inGroups : 0;
    return static_cast<std::uint8_t>(ALL_INPUT_GROUPS << known);
}

/// The ladder's new program runs from its next scan on and needs its inputs then, and the discrete
/// outputs beside them and in the modules that it has already, as it may set a coil only once.
/// Other outputs wait until the areas change places. With that the remote modules begin anew.
void takeInputsAhead() {
    const ModuleArea& backup = IOSgetMIOArea(MioArea::Backup);
    ModuleArea& active = IOSgetMIOArea(MioArea::Active);
    for (std::size_t place = 0; place < active.size(); ++place) {
        ConfModule next = backup[place];
        ConfModule ahead = active[place];
        const bool isNew = !(usersOf(ahead) & IO_LADDER) || ahead.type != next.type;
        for (std::size_t i = 0; !isNew && i < std::size(next.owners); ++i)
            if (ahead.owners[i] == 0 && next.owners[i] == IO_LADDER)
                active[place].owners[i] = next.owners[i];
        if (!readsForLadder(next))
            continue;
        if (isNew || mayTellOtherValues(next))
            awaitReading(place, isNew ? newGroups(ahead, next) : ALL_INPUT_GROUPS);
        const bool isUsed = (ahead.clients & IO_BLOCKS) && ahead.type != next.type;
        if (!isNew || isUsed || ksIoServerInfo[next.type].isRemote)
            continue;
        if (!(ahead.clients & IO_BLOCKS))
            ahead = {};
        for (PointOwner& owner : next.owners)
            if (owner != IO_LADDER || isHartType(next.type))
                owner = {};
        copyClient(next, ahead, IO_LADDER);
        switchOffGroupsLeft(place, active[place].type, next.type);
        active[place] = ahead;
    }
}

/// A discrete module that is in the active area only is nobody's from now on, so its outputs go
/// off. While the ladder's are frozen, or a failed supply holds all of them off, the module stays
/// in use until the next download, or until another one gets its slot, and nobody has a point
/// there: they are off when they are released.
void leaveModules() {
    for (std::size_t place = 0; place < IO_RACKS * IO_SLOTS; ++place) {
        ConfModule& left = IOSgetMIOArea(MioArea::Active)[place];
        ConfModule& next = IOSgetMIOArea(MioArea::Backup)[place];
        if (ksIoServerInfo[left.type].write != IOSWrDO ||
            ksIoServerInfo[next.type].write == IOSWrDO)
            continue;
        const bool isFrozen = usersOf(left) & restingOutputs() & IO_LADDER;
        ConfModule nobodys = {};
        setType(nobodys, left.type);
        setClients(nobodys, IO_LADDER); // without a record it has nothing on
        left = nobodys;
        if (next.clients == 0 && (isFrozen || !IsRackStatusPS_EnableInOut()))
            next = nobodys;
    }
}

/// Whether every download that was started is complete. An HC block that runs has to confirm it.
/// While it does not run, a download of the ladder is enough, and one of the blocks alone waits.
bool downloadsComplete() {
    if (someoneDeclares())
        return false;
    if (!(ucMIOClients & IO_BLOCKS) || IMBRackType() == RACK_REMOTE_IO)
        return true; // there the blocks have no modules
    if (ucMIOClients == IO_BOTH && !IOSHcBlockRuns())
        return getFlagLadderNewDownload();
    return getFlagBlkNewDownload() && !IOSAwaitsHcBlock(IO_LADDER) && !IOSAwaitsHcBlock(IO_BLOCKS);
}

/// Makes the backup the active area.
void takeIntoUse() {
    leaveModules();
    const ModuleArea& before = IOSgetMIOArea(MioArea::Active);
    const ModuleArea& next = IOSgetMIOArea(MioArea::Backup);
    for (std::size_t place = 0; place < next.size(); ++place) {
        switchOffGroupsLeft(place, before[place].type, next[place].type);
        saveOutputsLeft(before[place], next[place], place);
        if (!(next[place].clients & IO_LADDER)) // to the ladder no module answers there
            GetModuleIDNotReady(place / IO_SLOTS, place % IO_SLOTS);
    }
    IOSSwapMIOArea();
}

} // namespace

ConfigPhase phaseOf(IOClient client) {
    return phaseFor(client);
}

void endDownloads() {
    phases = {};
}

void IOSIniDownload(IOClient client) {
    // The backup begins with the newest registrations of both clients, which it has already when
    // another download is under way. The ladder then declares all of its modules anew, the blocks
    // what changes.
    ModuleArea& backup = IOSgetMIOArea(MioArea::Backup);
    const ModuleArea& newest = downloadUnderWay() ? backup : IOSgetMIOArea(MioArea::Active);
    for (std::size_t i = 0; i < backup.size(); ++i) {
        ConfModule module = {};
        setType(module, IO_NONE);
        if (client != IO_LADDER && newest[i].ladder)
            copyClient(newest[i], module, IO_LADDER);
        copyClient(newest[i], module, IO_BLOCKS);
        backup[i] = module;
    }
    phaseFor(client) = ConfigPhase::Declaring;
    unconfirmedSince.reset();
    bsp::orderStores();
    makeBackupTheNext();
}

void IOSEndDownload(IOClient client) {
    if (!IOSIsDownloading(client))
        return;
    phaseFor(client) = ConfigPhase::Declared;
    if (client == IO_LADDER) {
        leaveModules();
        takeInputsAhead();
    }
}

void IOSBlocksChangeModules() {
    if (getFlagHcBlkOnline())
        phaseFor(IO_BLOCKS) = ConfigPhase::Changed;
}

void IOSHcBlockSeesConfiguration() {
    if (someoneDeclares())
        return;
    for (ConfigPhase& phase : phases)
        if (phase == ConfigPhase::Declared || phase == ConfigPhase::Changed)
            phase = ConfigPhase::Seen;
        else if (phase == ConfigPhase::Seen)
            phase = ConfigPhase::Confirmed;
}

void IOSChkNewDownload() {
    if (downloadsComplete())
        downloadUnderWay() ? takeIntoUse() : endDownloads();
}

bool IOSSettleAreas() {
    if (!downloadUnderWay() || someoneDeclares())
        return !downloadUnderWay();
    if (ladderSide.getLadInScanType() == LadStop && !IOSHcBlockRuns())
        IOSChkNewDownload();
    if (downloadUnderWay() && (ucMIOClients & IO_BLOCKS) && giveUpHcBlock())
        takeIntoUse();
    return !downloadUnderWay();
}
