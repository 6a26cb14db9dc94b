// Handlers of the discrete, analog and pulse modules of local racks.
//
// A client that takes no part has no image here: its pointer is null.
//
// Nothing here is a kernel call, so no other thread sees or changes an image during an exchange.

#include "Handlers.h"
#include <bsp/Kernel.h>

#include <algorithm>

namespace {

constexpr std::uint8_t IDENTIFICATION = 63;

/// Keeps the identification of a module for the ladder.
void identify(bool ready, std::uint8_t rack, std::uint8_t slot) {
    if (ready)
        GetModuleIDReady(rack, slot);
    else
        GetModuleIDNotReady(rack, slot);
}

/// A 16-bit value of the module's window, low byte first.
std::uint16_t readWord(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    const std::uint8_t low = IMBGetByte(rack, slot, offset);
    return static_cast<std::uint16_t>(IMBGetByte(rack, slot, offset + 1) << 8 | low);
}

// --- discrete inputs -----------------------------------------------------------------------------

void readInputs(ImageDI* blocks, SPoint* ladder, std::uint8_t rack, std::uint8_t slot,
                std::uint8_t groups) {
    if (!blocks && !ladder)
        return;
    bool allReady = true;
    for (std::uint8_t group = 0; group < groups; ++group) {
        const bool ready = IMBCheckReadyStatus(rack, slot);
        const std::uint8_t inputs = ready ? IMBGetByte(rack, slot, group) : 0;
        allReady = allReady && ready;
        if (blocks)
            blocks[group].faults = ready ? 0 : IO_FAULT;
        if (blocks && ready)
            blocks[group].inputs = inputs;
        if (ladder && ready && (groupsThatLadderTakes(placeOf(rack, slot)) >> group & 1))
            takeInputs(ladder[group], inputs);
        if (DBG_IOS_SCAN_IN)
            UdpLogMsg("IOSRdDI[%d,%d,%d,%d] RdySt=%d InData=%d ucClient=%d", rack, slot, group,
                      groups, !ready, inputs, (ladder ? IO_LADDER : 0) + (blocks ? IO_BLOCKS : 0));
    }
    if (ladder)
        identify(allReady, rack, slot);
    if (ladder && allReady)
        readingIsMade(placeOf(rack, slot));
}

// --- analog inputs -------------------------------------------------------------------------------

/// An 8AI module says when a value can be read; it may take some polls.
bool dataAvailable(std::uint8_t rack, std::uint8_t slot) {
    for (int poll = 0; poll < 5; ++poll)
        if (!IMBCheckReadyStatus(rack, slot))
            return true;
    return false;
}

/// The point's value, or the last one when it changes while it is read; 0 when there is none.
std::uint16_t readStable(const SAnalogIn* ladder, const Image8AI* blocks, std::uint8_t rack,
                         std::uint8_t slot, std::uint8_t point) {
    const std::uint16_t value = readWord(rack, slot, 2 * point);
    if (value == readWord(rack, slot, 2 * point))
        return value;
    if (ladder)
        return ladder->value[point];
    return blocks->faults ? std::uint16_t{0} : blocks->raw[point].get();
}

/// Reads one point for both clients. False when it is missing: it has no value, or no data for
/// longer than is tolerated.
bool readAnalogInput(SAnalogIn* ladder, Image8AI* blocks, std::uint8_t rack, std::uint8_t slot,
                     std::uint8_t point) {
    if (!dataAvailable(rack, slot)) {
        if (DBG_IOS_SCAN_IN)
            UdpLogMsg("IOSRdAI[%d,%d,%d,%d] not ready ", rack, slot, 0, point);
        const bool tolerated = blocks && blocks->notReady < TOLERATED;
        if (tolerated)
            ++blocks->notReady;
        return tolerated && !ladder;
    }
    const std::uint16_t value = readStable(ladder, blocks, rack, slot, point);
    if (value == 0)
        return false;
    if (blocks)
        blocks->raw[point] = value;
    if (ladder && ladder->bIsThere) {
        ladder->value[point] = value;
        ladder->bIsThere = 1;
        ladder->failures = 0;
    }
    return true;
}

void countFailure(SAnalogIn& ladder) {
    constexpr std::uint8_t LIMIT = 25;
    if (ladder.failures < LIMIT)
        ++ladder.failures;
    if (ladder.failures == LIMIT && ladder.bIsThere)
        ladder.bIsThere = 2;
}

// --- pulses --------------------------------------------------------------------------------------

/// When this module has read the counters of each pulse module last. They begin anew each time.
std::array<std::optional<kernel::Time>, IO_RACKS * IO_SLOTS> lastReadings;

/// Milliseconds since the last reading; none while that was before a start, or the partner's.
std::optional<std::uint32_t> countingTime(std::size_t place) {
    std::optional<kernel::Time>& last = lastReadings[place];
    if (!last) {
        last = kernel::now();
        return std::nullopt;
    }
    const kernel::Time elapsed = (kernel::now() - *last) / kernel::MILLISECOND;
    *last += elapsed * kernel::MILLISECOND;
    return static_cast<std::uint32_t>(elapsed);
}

void add(be16& sum, std::uint16_t pulses) {
    sum = static_cast<std::uint16_t>(std::min(sum + pulses, 0xFFFF));
}
void count(SPulseChannel& channel, std::uint16_t pulses) {
    add(channel.count, pulses);
}
void count(ImagePulse& channel, std::uint16_t pulses) {
    constexpr std::uint32_t MOST = 0xFFFFFF;
    const std::uint32_t sum = std::min(channel.counted() + pulses, MOST);
    channel.pulses = static_cast<std::uint16_t>(sum);
    channel.more = static_cast<std::uint8_t>(sum >> 16);
}

/// What arrives stays until its reader has taken it.
template <typename Channel, typename Time>
void addPulses(Channel& channel, Time& time, std::uint16_t counted,
               std::optional<std::uint32_t> elapsed) {
    if (elapsed)
        count(channel, counted);
    else
        add(channel.untimed, counted);
    time += static_cast<typename Time::value_type>(elapsed.value_or(0));
    if (channel.taken == PULSES_TAKEN)
        channel.taken = PULSES_NEW;
}

void addPulses(ImagePul& group, std::uint8_t point, std::uint16_t counted,
               std::optional<std::uint32_t> elapsed) {
    ImagePulse& channel = group.channels[point];
    if (!(group.inUse >> point & 1))
        channel = {};
    else
        addPulses(channel, channel.milliseconds, counted, elapsed);
}

} // namespace

// --- handlers ------------------------------------------------------------------------------------

void parkModuleSelect() {
    IMBCheckReadyStatus(15, 7);
}

bool holdsModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
    constexpr int OF_8DI = 12; // the others follow in the order of their types
    return IMBGetByte(rack, slot, IDENTIFICATION) == type - IO_8DI + OF_8DI;
}

void GetModuleIDReady(std::uint8_t rack, std::uint8_t slot) {
    if (slot < IO_LOCAL_SLOTS)
        ladderSide.ucModuleIdHW[rack * IO_LOCAL_SLOTS + slot] =
            IMBGetByte(rack, slot, IDENTIFICATION);
}

void GetModuleIDNotReady(std::uint8_t rack, std::uint8_t slot) {
    if (slot < IO_LOCAL_SLOTS)
        ladderSide.ucModuleIdHW[rack * IO_LOCAL_SLOTS + slot] = 0;
}

void IOSForgetModules() {
    lastReadings.fill({});
    for (const ModuleInfo& module : sModuleInfo)
        if (auto* groups = module.area.as<std::array<ImagePul, 2>>(); module.type == IO_16PUL)
            for (ImagePul& group : *groups)
                group.channels.fill({});
}

void IOSOutputsAreOff(std::uint8_t rack, std::uint8_t slot) {
    const ConfModule& module = *IOSgetMIOAreaRS(MioArea::Active, rack, slot);
    const ModuleInfo& declared = sModuleInfo[placeOf(rack, slot)];
    if (module.type != IO_4AO || declared.type != IO_4AO)
        return;
    auto& outputs = declared.area.as<Image4AO>()->outputs;
    for (std::size_t point = 0; point < outputs.size(); ++point)
        if (module.owners[point] == 0)
            outputs[point] = ksData4AO.outputs[point];
}

void IOSRdDI(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
             std::uint8_t groups) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    readInputs(imageOfBlocks<ImageDI>(readers, module),
               recordOfLadder<SPoint>(readers, module, groups), rack, slot, groups);
}

void IOSRd8DI4DO(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                 std::uint8_t groups) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    auto* image = imageOfBlocks<Image8DI4DO>(readers, module);
    readInputs(image ? &image->inputs : nullptr, recordOfLadder<SPoint>(readers, module), rack,
               slot, groups);
}

void IOSWrDO(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
             std::uint8_t groups) {
    const IOClients writers = writersOf(clients);
    if (writers == 0)
        return;
    const bool ready = IMBCheckReadyStatus(rack, slot);
    // Without the bus a module seems to be ready, and to have nothing on.
    const bool tells = ready && IMBGetByte(rack, slot, IDENTIFICATION) != 0;
    const std::uint8_t first = module.type == IO_8DI4DO ? 1 : 0; // behind the inputs
    for (std::uint8_t offset = first; offset < first + groups; ++offset) {
        const OutputGroup group = outputGroup(clients, module, offset);
        if (group.blocks && (writers & IO_BLOCKS))
            group.blocks->faults = ready ? 0 : IO_FAULT;
        if (tells)
            IMBPutByte(group.compose(IMBGetByte(rack, slot, offset), rack, slot), rack, slot,
                       offset);
    }
    if (writers & IO_LADDER)
        identify(ready, rack, slot);
}

/// With one missing point the module's reading has failed: the blocks read no further, and for the
/// ladder every point behind it counts as a failure. A good one clears the count first, so only a
/// module without any good one is failed in the end.
void IOSRdAI(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
             std::uint8_t) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    auto* blocks = imageOfBlocks<Image8AI>(readers, module);
    auto* ladder = recordOfLadder<SAnalogIn>(readers, module);
    if (!blocks && !ladder)
        return;

    if (ladder)
        identify(dataAvailable(rack, slot), rack, slot);
    bool allRead = true;
    for (std::uint8_t point = 0; point < 8; ++point) {
        const bool isRead = readAnalogInput(ladder, blocks, rack, slot, point);
        if (ladder && isRead)
            readingIsMade(placeOf(rack, slot));
        allRead = allRead && isRead;
        if (allRead)
            continue;
        if (ladder)
            countFailure(*ladder);
        if (blocks) {
            blocks->faults = IO_FAULT;
            return;
        }
    }
    if (blocks)
        blocks->faults = blocks->notReady = 0;
}

void IOSWr4AO(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
              std::uint8_t) {
    const IOClients writers = writersOf(clients);
    auto* blocks = imageOfBlocks<Image4AO>(writers, module);
    auto* ladder = recordOfLadder<SAnalogOut>(writers, module);
    auto* image = imageOfBlocks<Image4AO>(clients, module);
    auto* record = recordOfLadder<SAnalogOut>(clients, module);
    if (!blocks && !ladder)
        return;

    const bool ready = IMBCheckReadyStatus(rack, slot);
    if (ladder)
        identify(ready, rack, slot);
    if (!ready) {
        if (!blocks || blocks->notReady++ < TOLERATED)
            return;
        blocks->notReady = TOLERATED;
        blocks->faults = IO_FAULT;
        IOSOutputsAreOff(rack, slot); // the next one that answers may be another module
        return;
    }

    IMBGetByte(rack, slot, 0); // begins the transfer
    for (std::uint8_t point = 0; point < 4; ++point) {
        std::uint16_t value;
        if (ladder && module.owners[point] == IO_LADDER)
            value = ladder->value[point];
        else if (blocks && module.owners[point] == IO_BLOCKS)
            value = pointsInFaultState(blocks->faultSelection) >> point & 1
                        ? blocks->faultValues[point]
                        : blocks->outputs[point];
        else
            continue;
        if (image) // who gets the point next goes on from there
            image->outputs[point] = value;
        if (record)
            record->value[point] = value;
        IMBPutByte(static_cast<std::uint8_t>(point * 16 + (value >> 8 & 0x0F)), rack, slot, 0);
        IMBPutByte(static_cast<std::uint8_t>(value), rack, slot, 0);
        if (DBG_IOS_SCAN_OUT)
            UdpLogMsg("WR_AO [%d,%d,%d] Data=%d client=%d", rack, slot, point, value,
                      IOClients{module.owners[point]});
    }
    IMBGetByte(rack, slot, 48); // puts the outputs in force together
    if (blocks)
        blocks->faults = blocks->notReady = 0;
}

/// A client that is stopped or frozen finds its pulses when it goes on. While nobody reads them, or
/// the module does not answer, the module keeps them.
void IOSRdPul(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
              std::uint8_t groups) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    if (readers == 0)
        return;
    const bool ready = IMBCheckReadyStatus(rack, slot);
    auto* blocks = imageOfBlocks<ImagePul>(clients, module);
    auto* ladder = recordOfLadder<SDataPulse>(clients, module);
    if (readers & IO_LADDER)
        identify(ready, rack, slot);
    for (std::uint8_t group = 0; (readers & IO_BLOCKS) && group < groups; ++group)
        blocks[group].faults = ready ? 0 : IO_FAULT;
    if (!ready) {
        for (std::uint8_t number = 0; ladder && number < groups * 8; ++number)
            ladder->channel[number].taken = PULSES_NEW;
        return;
    }

    const auto elapsed = countingTime(placeOf(rack, slot));
    for (std::uint8_t number = 0; number < groups * 8; ++number) {
        const std::uint16_t counted = readWord(rack, slot, 2 * number);
        parkModuleSelect();
        if (blocks)
            addPulses(blocks[number / 8], number % 8, counted, elapsed);
        if (ladder) {
            SPulseChannel& channel = ladder->channel[number];
            addPulses(channel, channel.elapsed, counted, elapsed);
        }
        if (DBG_IOS_MIOCFG)
            UdpLogMsg("IOSRdPul --> %s [%d,%d,%d,%d] data=%d delta=%d", ladder ? "LAD" : "BLK",
                      rack, slot, number / 8, number % 8, counted,
                      static_cast<int>(elapsed.value_or(0)));
    }
}
