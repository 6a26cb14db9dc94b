/*
 * Carries values, bindings and configuration between the blocks and the I/O modules. A channel
 * gives rack, slot, group and point; find turns group and point into a range in the declared
 * module's area, and the driver in ksIoTypeInfo for the module's type does the rest. HcSetModule
 * has to declare the type first, since the later calls choose their driver by it. HcChkCh then
 * takes or gives back points, and HcConvIn and HcConvOut move values through convert.
 */
#include "channels/IoTypeInfo.h"

#include <Platform/Log.h>
#include <blocks/RackPoint.h>
#include <bsp/KeptMemory.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleScan.h>
#include <rackio/ScanOwner.h>
#include <rackio/Temperature.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace blocks {

// While this is not 0, convert answers HC_NOT_ALLOWED for inputs and outputs alike; bind and the
// configuration calls do not look at it.
NV_GLOBAL_STATIC std::uint8_t ucStopScanningIO;

namespace {

enum class Direction { In, Out };

// Pulse, Temperature and Hart channels count as inputs, so bind looks for their points among the
// input groups.
Direction directionOf(HcChannelType type) {
    return type == HcChannelType::Ao || type == HcChannelType::Do ? Direction::Out : Direction::In;
}

/// How many points the group has. The outputs of a mixed module follow its inputs.
std::uint8_t pointsOf(std::uint8_t type, std::uint8_t group, Direction direction) {
    const IoServerInfo& info = ksIoServerInfo[type];
    if (direction == Direction::In)
        return group < info.inGroups ? info.inPoints : 0;
    // With 1 input group and 1 output group a mixed module has its outputs in group 1, and group 0
    // gives 0 here; in a module that is not mixed the outputs start at group 0.
    const int first = info.direction == IO_MIXED ? info.inGroups : 0;
    return group >= first && group < first + info.outGroups ? info.outPoints : 0;
}

/// The points that the channel names; none (count 0) where the module has no such points.
IoPoints find(const ModuleInfo& module, const IOChannel& at, Direction direction) {
    const std::uint8_t size = module.area ? pointsOf(module.type, at.group, direction) : 0;
    if (at.point == IO_WHOLE_GROUP)
        return {module.area, at.group, 0, size, true};
    // The comparison gives the count: of 8 points, point 7 gives 1 and point 8 gives 0.
    return {module.area, at.group, at.point, at.point < size, false};
}
// For calls that name no channel type. Where a group number fits both kinds, the input points win.
IoPoints find(const ModuleInfo& module, const IOChannel& at) {
    const IoPoints inputs = find(module, at, Direction::In);
    return inputs.count ? inputs : find(module, at, Direction::Out);
}

// --- values --------------------------------------------------------------------------------------

template <typename Value>
HcResult convert(std::uint16_t number, std::span<Value> values, Direction direction,
                 bool (*IoTypeInfo::*conversion)(const IoPoints&, std::uint8_t, Value&)) {
    const IOChannel at(number);
    const ModuleInfo module = declaredModule(at);
    IoPoints points = find(module, at, direction);
    const auto convertPoint = ksIoTypeInfo[module.type]->*conversion;
    // These tests come before the loop, so a refused call has converted nothing. A null member
    // means that the module's type has no such conversion.
    if (!convertPoint || points.count == 0 || !fits(points, values.size()) || ucStopScanningIO)
        return HC_NOT_ALLOWED;
    bool works = true;
    for (std::uint8_t i = 0; i < points.count && i < values.size(); ++i) {
        const auto point = static_cast<std::uint8_t>(points.first + i);
        const IOChannel output = outputOf(number, point);
        // Looked up anew for each point, because the points of one group can be claimed
        // separately; the HART driver stores a current only if this is set.
        points.isClaimed =
            IOSClaimsPoint(output.rack, output.slot, output.group, output.point, IO_BLOCKS);
        // Without short-circuiting, so that a point that fails does not keep the later ones from
        // being converted.
        works &= convertPoint(points, point, values[i]);
    }
    if (direction == Direction::Out)
        IOSBlockPutsOut(at.rack, at.slot);
    return works ? HC_DONE : HC_FAULTY;
}

// --- binding -------------------------------------------------------------------------------------

/// Whether modules of the type have points of that kind.
bool serves(std::uint8_t moduleType, HcChannelType type) {
    const IoTypeInfo& info = *ksIoTypeInfo[moduleType];
    switch (type) {
    case HcChannelType::Ao:
        return info.writeAnalog;
    case HcChannelType::Ai:
        // A HART output module can read analog values too, but its channels are bound as Ao, so a
        // type that writes is refused here.
        return info.readAnalog && !info.writeAnalog;
    case HcChannelType::Do:
        return info.writeDiscrete;
    case HcChannelType::Di:
        return info.readDiscrete;
    case HcChannelType::Pulse:
        return info.readPulses;
    case HcChannelType::Temperature:
        return moduleType == IO_8TEMP;
    case HcChannelType::Hart:
        return isHartType(moduleType);
    }
    return false;
}

/// Shows in the slot that a block is bound to an output that the ladder drives.
void noteConflict(const IOChannel& at, const IoPoints& points) {
    // This marks the points and refuses nothing; bind goes on to the driver afterwards.
    for (std::uint8_t point = points.first; point < points.first + points.count; ++point)
        if (chkPointAvailable(at.rack, at.slot, at.group, point, IO_BLOCKS) ==
            PointHolder::OtherClient)
            IOSSetErrorModule(at.rack, at.slot, at.group, point, PointUsedBlock, IO_BLOCKS);
}

/// The outputs of a HART module are the currents of one loop, or of all.
void disown(const IOChannel& at, const ModuleInfo& module) {
    if (module.type != IO_8HARTOUT)
        return void(IOSDelMIOPoint(at.rack, at.slot, at.group, at.point, IO_BLOCKS));
    // A point in group 3 gives back the current of loop 3 alone, IO_WHOLE_GROUP those of all
    // loops.
    for (std::uint8_t loop = 0; loop < HART_LOOPS; ++loop)
        if (loop == at.group || at.point == IO_WHOLE_GROUP)
            IOSDelMIOPoint(at.rack, at.slot, loop, HART_CURRENT, IO_BLOCKS);
}

/// Shows in the slot whether the ladder has configured a temperature module otherwise.
void noteTemperatureConflict(const IOChannel& at, const ModuleInfo& module) {
    const ConfModule& slot = *IOSgetMIOCfgRS(at.rack, at.slot, IO_BLOCKS);
    if (module.type != IO_8TEMP || slot.type != IO_8TEMP)
        return;
    const bool differ = IOSchkTempCfg(module.area.as<ImageTemp>(),
                                      slot.ladder.as<STemperatureIn>()) == TEMP_DIFFERENT;
    // NoErr is set when the two agree, so the slot does not keep showing a difference that has
    // been settled.
    IOSSetErrorModule(at.rack, at.slot, 0, IO_WHOLE_MODULE, differ ? TempUsedBlock : NoErr,
                      IO_BLOCKS);
}

/// Whether the I/O server serves the blocks' module in the slot.
bool isServed(const IOChannel& at, const ModuleInfo& module) {
    const ConfModule& slot = *IOSgetMIOCfgRS(at.rack, at.slot, IO_BLOCKS);
    // The type is compared too, because the slot's entry can hold another type than the one the
    // blocks declared.
    return (usersOf(slot) & IO_BLOCKS) && slot.type == module.type;
}

/// A point can be given back whatever became of its slot.
HcResult bind(const IOChannel& at, HcChannelType type, std::uint8_t binding) {
    const ModuleInfo module = declaredModule(at);
    const IoServerInfo& info = ksIoServerInfo[module.type];
    if (at.group >= info.inGroups + info.outGroups)
        return HC_NO_MODULE;
    const Direction direction = directionOf(type);
    const IoPoints points = find(module, at, direction);
    if (!serves(module.type, type) || points.count == 0 ||
        (binding != RELEASE && !isServed(at, module)))
        return HC_REFUSED;
    // The HART outputs are left out because noteConflict asks for the group and point as named,
    // while their claim is on HART_CURRENT of a loop.
    if (direction == Direction::Out && binding != RELEASE && module.type != IO_8HARTOUT)
        noteConflict(at, points);
    else if (direction == Direction::Out && binding == RELEASE)
        disown(at, module);
    // Transducer blocks are recorded under an item of their own, since the HART driver lets points
    // of a loop be taken only when its transducer field is set.
    const bool transducer = type == HcChannelType::Temperature || type == HcChannelType::Hart;
    return ksIoTypeInfo[module.type]->WrCfg(points, transducer ? HC_TRANSDUCER : HC_POINTS_IN_USE,
                                            std::span(&binding, 1));
}

} // namespace

// --- values --------------------------------------------------------------------------------------

HcResult HcConvIn(std::uint16_t channel, std::span<FloatStatus> values) {
    const HcResult result = convert(channel, values, Direction::In, &IoTypeInfo::readAnalog);
    // Runs whatever the result is, so after a refusal it passes over the values that the caller
    // brought.
    for (FloatStatus& value : values) // a HART device may tell that it has no value
        value.status = trueStatus(value);
    return result;
}
HcResult HcConvIn(std::uint16_t channel, std::span<DiscreteStatus> values) {
    return convert(channel, values, Direction::In, &IoTypeInfo::readDiscrete);
}
HcResult HcConvIn(std::uint16_t channel, std::span<PulseCount> values) {
    return convert(channel, values, Direction::In, &IoTypeInfo::readPulses);
}
HcResult HcConvOut(std::uint16_t channel, std::span<const FloatStatus> values) {
    return convert(channel, values, Direction::Out, &IoTypeInfo::writeAnalog);
}
HcResult HcConvOut(std::uint16_t channel, std::span<const DiscreteStatus> values) {
    return convert(channel, values, Direction::Out, &IoTypeInfo::writeDiscrete);
}

HcResult RdAi(FloatStatus& value, std::uint16_t channel) {
    return HcConvIn(channel, std::span(&value, 1));
}
HcResult RdDi(DiscreteStatus& value, std::uint16_t channel) {
    return HcConvIn(channel, std::span(&value, 1));
}
HcResult WrAo(const FloatStatus& value, std::uint16_t channel) {
    return HcConvOut(channel, std::span(&value, 1));
}
HcResult WrDo(const DiscreteStatus& value, std::uint16_t channel) {
    return HcConvOut(channel, std::span(&value, 1));
}

// --- binding and configuration -------------------------------------------------------------------

HcResult HcChkCh(std::uint16_t channel, HcChannelType type, std::uint8_t binding) {
    const IOChannel at(channel);
    const HcResult result = bind(at, type, binding);
    if (DBG_BLOCKS_MIOCFG) {
        const std::uint8_t moduleType = declaredModule(at).type;
        UdpLogMsg("HcChkCh--> ucRet=%d ucChannelType=%d ulIoType=%d ucNOP=%d ucPoint=%d", result,
                  static_cast<int>(type), moduleType, ksIoServerInfo[moduleType].outPoints,
                  at.point);
    }
    return result;
}

HcResult HcWrConfig(std::uint16_t channel, HcItem item, std::span<const std::uint8_t> data) {
    const IOChannel at(channel);
    const ModuleInfo module = declaredModule(at);
    const IoPoints points = find(module, at);
    const auto write = ksIoTypeInfo[module.type]->WrCfg;
    if (!write || points.count == 0)
        return HC_NO_MODULE;
    // With no client on the slot the answer is HC_DONE although nothing is written; a caller
    // cannot take it as proof that the item was stored.
    if (IOSgetMIOCfgRS(at.rack, at.slot, IO_BLOCKS)->clients == 0)
        return HC_DONE;
    const HcResult result = write(points, item, data);
    // After the write, so that the comparison with the ladder sees the new settings.
    noteTemperatureConflict(at, module);
    return result;
}

HcResult HcRdConfig(std::uint16_t channel, HcItem item, std::span<std::uint8_t> room) {
    const IOChannel at(channel);
    const ModuleInfo module = declaredModule(at);
    const IoPoints points = find(module, at);
    const auto read = ksIoTypeInfo[module.type]->RdCfg;
    return read && points.count ? read(points, item, room) : HC_NO_MODULE;
}

// --- modules -------------------------------------------------------------------------------------

bool HcSetModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
    // The type is an index into ksIoServerInfo and ksIoTypeInfo, so a number beyond the tables
    // must not be stored.
    if (type >= IO_TYPES)
        return false;
    ModuleInfo& module = sModuleInfo[rack * IO_SLOTS + slot];
    // Declaring the same type again keeps the area with what has been configured in it; copying
    // the image would overwrite that.
    if (module.type == type)
        return true;
    // If the server refuses, this returns before the image is copied, and the old type stays
    // declared.
    if (IOSSetModule(rack, slot, type, IO_BLOCKS) != iIOSDone)
        return false;
    const IoServerInfo& info = ksIoServerInfo[type];
    if (info.image)
        std::memcpy(module.area.bytes(), info.image, info.imageSize);
    module.type = type;
    return true;
}

void HcInOutScan() {
    for (std::size_t place = 0; place < sModuleInfo.size(); ++place)
        IOSReadForBlocks(place);
}

ModuleFailures HcGetModStatus() {
    ModuleFailures failures{};
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack) {
        for (std::uint8_t slot = 0; slot < IO_LOCAL_SLOTS; ++slot) {
            const ModuleInfo& module = sModuleInfo[rack * IO_SLOTS + slot];
            const auto faults = ksIoTypeInfo[module.type]->faults;
            if (!faults || faults(module.area) == 0)
                continue;
            // One word holds four racks of four slots: rack 5, slot 2 is bit 1 * 4 + 2 = 6 of word
            // 1, thus 0x0040.
            failures.modules[rack / 4] |= static_cast<std::uint16_t>(1 << (rack % 4 * 4 + slot));
            // A mixed module is neither IO_OUTPUT nor IO_INPUT, so its fault counts for both.
            failures.inputs |= getInOutType(module.type) != IO_OUTPUT;
            failures.outputs |= getInOutType(module.type) != IO_INPUT;
        }
    }
    return failures;
}

} // namespace blocks
