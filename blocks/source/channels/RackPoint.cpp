#include <blocks/RackPoint.h>

#include <Platform/Log.h>
#include <blocks/FBAccess.h>
#include <blocks/Resource.h>
#include <rackio/Downloads.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleAreas.h>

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
    const bool isOutput = type == HcChannelType::Ao || type == HcChannelType::Do;
    for (Channels taken(wanted.first, 0); wanted.has(taken.end); ++taken.end) {
        const auto channel = static_cast<std::uint16_t>(taken.end);
        if ((isOutput && !mayTake(outputOf(channel))) ||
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
    const bool hasUnits = write.subindex == 3 || write.subindex == SUB_WHOLE;
    if (channel != 0 && hasUnits && HcWrConfig(channel, HC_UNITS, scale.units) != HC_DONE)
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
    if (DBG_BLOCKS_MIOCFG)
        UdpLogMsg("FBS%sWrite -> IOSAddMIOPoint [%d,%d,%d,%d] %s", name, channel.rack, channel.slot,
                  channel.group, channel.point, claimed ? "" : refusal);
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
