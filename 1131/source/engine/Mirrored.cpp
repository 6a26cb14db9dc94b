/*
 * Checks a set of ladder tables before it is relied on, and adapts the running engine once tables
 * or project have been replaced. isSound joins the checks of ranges, module places, Modbus maps,
 * block room and channels, and changes nothing. refersToRecord checks the references of one
 * configured module against the live nvol1131. The remaining functions clear what belonged to the
 * previous project, resize the room for results and tell whether a program or a download is there.
 */
#include <1131/Mirrored.h>

#include <1131/BlockPlaces.h>
#include <1131/LadderHW.h>
#include <1131/ModbusAccess.h>
#include <rackio/ModuleAreas.h>

#include <algorithm>

namespace ladder {
namespace {

// NO_RANGE stands for an unused range and passes; otherwise the size may equal the room.
bool isWithin(std::uint16_t range, std::size_t most) {
    return range == NO_RANGE || range <= most;
}

// Sizes may reach their limit, while uiBRetainEnd and ucMaxRackActive are indexes and must stay
// below it.
bool areRangesSound(const SVar1131& var) {
    return isWithin(var.uiLongRangeS, NUM_VALUES) && isWithin(var.uiLongRangeD, NUM_VALUES) &&
           isWithin(var.uiFloatRangeS, NUM_VALUES) && isWithin(var.uiFloatRangeD, NUM_VALUES) &&
           isWithin(var.uiRangeBoolUser, FIRST_BLOCK_BOOL - FIRST_USER_BOOL) &&
           isWithin(var.uiRangeBoolFFB, FIRST_FUNCTION_BOOL - FIRST_BLOCK_BOOL) &&
           isWithin(var.uiRangeBoolFunction, FIRST_TEMPORARY_BOOL - FIRST_FUNCTION_BOOL) &&
           isWithin(var.uiRangeBoolTemp, NUM_BOOLS - FIRST_TEMPORARY_BOOL) &&
           var.uiBRetainEnd < NUM_BOOLS && var.ulNumLS <= NUM_VALUES && var.ulNumFS <= NUM_VALUES &&
           var.ulPgxSize <= PROJECT_IMAGE_BYTES && var.ucMaxRackActive < IO_RACKS;
}

template <typename Table>
bool areInRack(const Table& modules, std::size_t count) {
    // Looks at the whole table, also beyond the count, but skips entries without a module.
    return count <= modules.size() && std::ranges::all_of(modules, [](const auto& module) {
               return !isPresent(module) || (module.rack < IO_RACKS && module.slot < IO_SLOTS);
           });
}

bool areModulesSound(const Nvol1131& tables) {
    const SModuleCounts& counts = tables.sVar1131;
    // The two X tables are given a count of 0, so just the places of their modules are checked.
    return areInRack(tables.sAnalogIn, counts.ucNumberOfAnalogInModules) &&
           areInRack(tables.sAnalogOut, counts.ucNumberOfAnalogOutModules) &&
           areInRack(tables.sAnalogInX, 0) && areInRack(tables.sAnalogOutX, 0) &&
           areInRack(tables.sTemperatureIn, counts.ucNumberOfTempModules) &&
           areInRack(tables.sDataPulse, counts.ucNumberOfPulseModules) &&
           areInRack(tables.sAnalogInHart, counts.ucNumberOfAnalogInHart) &&
           areInRack(tables.sAnalogOutHart, counts.ucNumberOfAnalogOutHart);
}

// An entry without a channel is fine, for bitAt then finds no point.
bool namesData(const SModBusBit& entry) {
    return entry.channel == NO_INDEX || entry.channel < NUM_CHANNELS;
}
bool namesData(const SModBusRegister& entry) {
    return isInArea(entry.area, entry.index);
}

template <typename Map>
bool isMapSound(const Map& map, std::size_t used) {
    // Unused entries are checked too, since a register lookup is bounded by the size of the map
    // and not by the used count.
    return used <= map.size() && std::ranges::all_of(map, [](auto& e) { return namesData(e); });
}

bool areMapsSound(const Nvol1131& tables) {
    const SModuleCounts& counts = tables.sVar1131;
    return isMapSound(tables.sModBusDI, counts.uiNumModbusDI) &&
           isMapSound(tables.sModBusDO, counts.uiNumModbusDO) &&
           isMapSound(tables.sModBusAI, counts.uiNumModbusAI) &&
           isMapSound(tables.sModBusAO, counts.uiNumModbusAO);
}

template <typename Record>
bool isOneOf(std::span<Record> records, LadderRef reference) {
    // Accepts an empty reference or the exact address of one of the records; an address inside a
    // record does not pass.
    const Record* named = reference.as<Record>();
    return !reference || std::ranges::any_of(records, [&](auto& one) { return &one == named; });
}

} // namespace

bool isSound(const Nvol1131& tables) {
    // The bit becomes a shift within one byte, hence the limit of 8.
    const auto namesPoint = [](const SChannel& c) { return c.point < NUM_POINTS && c.bit < 8; };
    return areRangesSound(tables.sVar1131) && areModulesSound(tables) && areMapsSound(tables) &&
           hasRoomFor(tables.sNumIO) && std::ranges::all_of(tables.sChannel, namesPoint);
}

// A module whose type has a table of its own must refer to a record there; the others refer to a
// point group. The status reference names a point group in either case.
bool refersToRecord(const ConfModule& slot) {
    const std::span<SPoint> groups(nvol1131.sPoint.data(), NUM_POINTS - 1); // a module has two
    bool sound = isOneOf(groups, slot.ladder);
    stagedDownload.forEachModuleTable([&]<typename Table>(Table& table, auto&, IOType type) {
        // Replaces the answer for the point groups, which holds for types without a table.
        if (slot.type == type)
            sound = isOneOf<typename Table::value_type>(table, slot.ladder);
    });
    return sound && isOneOf(groups, slot.ladderStatus);
}

// Does nothing where the partner's tables yield no block. Otherwise room is made for its places
// before the block takes them over.
void moveBlockCopy(const Nvol1131& partners) {
    const auto io = blockUnder(partners.sNumIO, declaresBlock(partners.sNumIO));
    if (!io)
        return;
    leavePlacesFor({*io, partners.sIOLocator});
    blocks::FB1131TakeNumIO(*io);
}

// Needs an existing pLadder. Half-written Modbus values and a staged download belong to the
// replaced configuration and are dropped.
void configurationReplaced() {
    pLadder->programReplaced();
    dropLowHalves();
    pLadder->staged.lose();
    pLadder->staged.lacksPointMask = true;
}

// Empties bools, LD, FD and the output points. Input points keep their bits, and LS and FS are
// left alone.
void projectReplaced() {
    nvol1131.B.fill(BOOL_OFF);
    nvol1131.LD.fill(0);
    nvol1131.FD.fill(0);
    for (SPoint& point : nvol1131.sPoint)
        if (!point.input)
            point.bits = 0;
}

void makeRoomForResults(bool andInputs) {
    SExtent& extent = nvol1131.sVar1131;
    // The new range is stored before roomChanged is called, so that a reload finds it.
    extent.uiRangeBoolTemp =
        CLadder::rangeOfTemporaryBools(CLadder::activeProgram(), extent, andInputs);
    if (pLadder)
        pLadder->roomChanged();
}

bool hasProgram() {
    // A first word of 0 means that no program was written; a cold start puts _END there instead.
    // Both count as no program.
    constexpr std::uint16_t NEVER_WRITTEN = 0;
    const std::uint16_t first = CLadder::activeProgram()[0];
    return first != OPCODE_END && first != NEVER_WRITTEN;
}

// Also answers before the engine object exists, with false.
bool isDownloadUnderWay() {
    return pLadder && pLadder->staged.isUnderWay();
}

bool isDownloadSettled() {
    return hasProgram() && !isDownloadUnderWay();
}

} // namespace ladder
