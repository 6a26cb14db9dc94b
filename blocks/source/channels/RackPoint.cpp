#include <blocks/RackPoint.h>

#include <Platform/Log.h>
#include <blocks/FBAccess.h>
#include <blocks/Resource.h>
#include <blocks/names/Io.h>
#include <rackio/Downloads.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleAreas.h>

#include <bitset>

namespace blocks {

bool DBG_BLOCKS_MIOCFG = false;

namespace {

/// Whether the blocks may take an output point: during a download, or where it collides with
/// nothing that the ladder uses.
bool mayTake(const IOChannel& channel) {
    if (IOSIsDownloading(IO_BLOCKS))
        return true;
    switch (chkRackSlot(channel.rack, channel.slot, IO_BLOCKS).holder) {
    case SlotHolder::Nobody:
    case SlotHolder::ThisClient:
        return getFlagHcBlkOnline();
    case SlotHolder::Both:
        return isLeftToBlocks(channel);
    case SlotHolder::OtherClient:
        break;
    }
    return false;
}

bool isOutput(HcChannelType type) {
    return type == HcChannelType::Ao || type == HcChannelType::Do;
}

/// By the channel numbers of points, what all blocks together name.
struct NamedPoints {
    std::bitset<std::size_t{IO_RACKS} * 1000> bound, owned;
};
NamedPoints* named = nullptr; ///< while the blocks tell

std::size_t numberOf(const IOChannel& at) {
    return at.rack * 1000u + at.slot * 100u + at.group * 10u + at.point;
}

void releaseAllBut(const NamedPoints& points) {
    for (std::uint16_t number = 0; number < points.bound.size(); ++number) {
        const IOChannel at(number);
        const IOType module = moduleType(number);
        if (at.point == IO_WHOLE_GROUP || module == IO_NONE ||
            (module == IO_8HARTOUT && at.point != HART_CURRENT))
            continue;
        if (!points.bound[number])
            HcWrConfig(number, HC_POINTS_IN_USE, std::uint8_t{RELEASE});
        if (!points.owned[number] &&
            IOSClaimsPoint(at.rack, at.slot, at.group, at.point, IO_BLOCKS))
            IOSDelMIOPoint(at.rack, at.slot, at.group, at.point, IO_BLOCKS);
    }
}

/// Neighbouring channels; none from 0.
struct Channels {
    Channels(std::uint16_t from, std::uint8_t count) : first(from), end(from ? from + count : 0) {}
    bool has(int channel) const { return channel >= first && channel < end; }

    std::uint16_t first;
    int end;
};

/// A point may be gone with its module: then nothing is left to give back.
void releaseAllBut(const Channels& bound, const Channels& kept, HcChannelType type) {
    for (std::uint16_t channel = bound.first; bound.has(channel); ++channel)
        if (!kept.has(channel))
            HcChkCh(channel, type, RELEASE);
}

/// All of them, or none.
bool bindAllBut(const Channels& wanted, const Channels& bound, HcChannelType type) {
    for (Channels taken(wanted.first, 0); wanted.has(taken.end); ++taken.end) {
        const auto channel = static_cast<std::uint16_t>(taken.end);
        if ((isOutput(type) && !mayTake(outputOf(channel))) ||
            (!bound.has(channel) && HcChkCh(channel, type, BIND) != HC_DONE)) {
            releaseAllBut(taken, bound, type);
            return false;
        }
    }
    return true;
}

} // namespace

bool isLeftToBlocks(const IOChannel& output) {
    const PointHolder holder =
        chkPointAvailable(output.rack, output.slot, output.group, output.point, IO_BLOCKS);
    return holder == PointHolder::Nobody || holder == PointHolder::ThisClient;
}

IOType moduleType(std::uint16_t number) {
    return number != 0 ? IOType{declaredModule(IOChannel(number)).type} : IO_NONE;
}

bool hasUnits(std::uint16_t channel) {
    be16 units;
    return channel != 0 && HcRdConfig(channel, HC_UNITS, memoryOf(units)) == HC_DONE;
}

FBWriteResult checkChannelWrite(const BlockWrite& write) {
    if (write.data.size() != sizeof(be16))
        return WRITE_BAD_INDEX;
    if (write.subindex != SUB_INTERNAL && write.block.staticArea.mode.target != OOS)
        return WRITE_WRONG_MODE;
    return WRITE_DONE;
}

FBWriteResult bindPoints(BlockWrite& write, HcChannelType type, std::uint8_t count,
                         FBWriteResult wholeGroup) {
    be16& channel = write.target<be16>();
    const std::uint16_t old = channel;
    const std::uint16_t wanted = write.value<be16>();
    if (const FBWriteResult refusal = checkChannelWrite(write))
        return refusal;
    constexpr int POINTS_OF_A_GROUP = 8;
    if (IOChannel(wanted).point == IO_WHOLE_GROUP)
        return wholeGroup;
    if ((count > 1 && IOChannel(wanted).point + count > POINTS_OF_A_GROUP) ||
        !bindAllBut({wanted, count}, {old, count}, type))
        return WRITE_BAD_INDEX;
    releaseAllBut({old, count}, {wanted, count}, type);
    channel = wanted;
    return WRITE_DONE;
}

FBWriteResult bindGroup(BlockWrite& write, HcChannelType type, std::uint8_t mask) {
    be16& channel = write.target<be16>();
    const std::uint16_t wanted = write.value<be16>();
    if (const FBWriteResult refusal = checkChannelWrite(write))
        return refusal;
    if (wanted == channel)
        return WRITE_DONE;
    if (wanted != 0 &&
        (IOChannel(wanted).point != IO_WHOLE_GROUP || HcChkCh(wanted, type, mask) != HC_DONE))
        return WRITE_BAD_INDEX;
    releasePoint(channel, type);
    channel = wanted;
    return WRITE_DONE;
}

void releasePoint(std::uint16_t channel, HcChannelType type) {
    if (channel != 0)
        HcChkCh(channel, type, RELEASE);
}

FBWriteResult writeTransducerScale(BlockWrite& write, std::uint16_t channel) {
    Scale scale = write.target<Scale>();
    const FBWriteResult result = rules::scaleRecord(write, scale, OOS);
    if (result != WRITE_DONE)
        return result;
    const bool bringsUnits = write.subindex == 3 || write.subindex == SUB_WHOLE;
    if (channel != 0 && bringsUnits && HcWrConfig(channel, HC_UNITS, scale.units) != HC_DONE)
        return WRITE_BAD_INDEX;
    write.target<Scale>() = scale;
    return WRITE_DONE;
}

IOChannel outputOf(std::uint16_t channel, std::uint8_t number) {
    IOChannel output(channel);
    const bool loops = moduleType(channel) == IO_8HARTOUT;
    if (output.point == IO_WHOLE_GROUP)
        (loops ? output.group : output.point) = number;
    if (loops)
        output.point = HART_CURRENT;
    return output;
}

void followLink(const char* name, const IOChannel& output, bool linked) {
    if (linked)
        ownPoint(name, output);
    else
        IOSDelMIOPoint(output.rack, output.slot, output.group, output.point, IO_BLOCKS);
}

void ownPoint(const char* name, const IOChannel& channel, const char* refusal) {
    const bool claimed =
        IOSAddMIOPoint(channel.rack, channel.slot, channel.group, channel.point, IO_BLOCKS);
    if (named && channel.inRack())
        named->owned.set(numberOf(channel));
    if (DBG_BLOCKS_MIOCFG)
        UdpLogMsg("FBS%sWrite -> IOSAddMIOPoint [%d,%d,%d,%d] %s", name, channel.rack, channel.slot,
                  channel.group, channel.point, claimed ? "" : refusal);
}

void rebindPoint(std::uint16_t channel, HcChannelType type, std::uint8_t binding) {
    if (!named || !IOChannel(channel).inRack() || channel == 0)
        return;
    const bool wholeGroup = IOChannel(channel).point == IO_WHOLE_GROUP;
    for (std::uint8_t point = 0; point < 8; ++point) {
        if (!(binding >> point & 1))
            continue;
        const auto number = static_cast<std::uint16_t>(
            isOutput(type) ? numberOf(outputOf(channel, point))
                           : channel - (wholeGroup ? IO_WHOLE_GROUP - point : 0));
        named->bound.set(number);
        // Refused where it is so. Of a group of outputs some may be.
        HcWrConfig(isOutput(type) ? number : channel, HC_POINTS_IN_USE, std::uint8_t{BIND});
    }
}

void rebindBlocks() {
    static NamedPoints all;
    all = {};
    named = &all;
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        if (!isOccupied(slot) || !blockAt(slot).type.rebind)
            continue;
        const Block block = blockAt(slot);
        block.type.rebind(block);
        if (block.type.written)
            block.type.written(block, block.type.indexOf(names::CHANNEL));
    }
    named = nullptr;
    releaseAllBut(all);
}

void claimPoint(const Block& block, const OutputPoint& point, std::uint16_t number) {
    const bool linked = CheckInputLinked(block.slot, block.type.indexOf(point.cascadeInput));
    if (DBG_BLOCKS_MIOCFG)
        UdpLogMsg("%sAddMioPoint --> uiChannel=%d ucRetLink=%d", point.name, number,
                  linked ? 255 : 0);
    if (number != 0 && linked)
        ownPoint(point.name, outputOf(number));
}

void reclaimPoint(const Block& block, const OutputPoint& point, std::uint16_t channel) {
    if (!IOSAwaitsHcBlock(IO_BLOCKS))
        return;
    if (DBG_BLOCKS_MIOCFG)
        UdpLogMsg("%sEXE --> ucHcBlkChangeIO", block.type.mnemonic);
    claimPoint(block, point, channel);
}

FBWriteResult writeCascadeInput(BlockWrite& write, const OutputPoint& point, std::uint16_t number) {
    if (write.subindex != SUB_LINK_ANNOUNCED)
        return rules::input(write);
    if (number != 0)
        followLink(point.name, outputOf(number), write.value<std::uint8_t>() == 1);
    return WRITE_DONE;
}

} // namespace blocks
