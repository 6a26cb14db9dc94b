// The entry into the block instances: checks a request and hands it to the block's type.
//
// No lock is taken. A slot is marked busy while its block runs or a parameter is written: another
// thread's read then answers nothing and its write is refused, and neither waits.

#include <blocks/FBAccess.h>

#include "framework/InternalLinks.h"
#include <Redund/Redundancy.h>
#include <blocks/LadderBlock.h>
#include <blocks/ResourceBlock.h>
#include <bsp/Processor.h>

#include <cstring>

namespace blocks {

namespace {

/// Marks a slot busy for the length of a scope. A write of the framework may come while the block
/// runs: the slot then stays busy behind it.
class BusyMark {
public:
    explicit BusyMark(std::uint8_t slot) : _busy(sBlockInfoNonStatic[slot].busy), _before(_busy) {
        _busy = 1;
    }
    ~BusyMark() { _busy = _before; }
    BusyMark(const BusyMark&) = delete;
    BusyMark& operator=(const BusyMark&) = delete;

private:
    std::uint8_t& _busy;
    const std::uint8_t _before;
};

/// What follows a successful write of a static parameter.
void countStaticChange(const BlockWrite& write) {
    const Block& block = write.block;
    sBlockInfoNonStatic[block.slot].staticChanged |= WRITTEN_STATIC;
    ucNeedTransfNVGStat = 1;
    if (write.parameter.name == names::BLOCK && write.subindex == SUB_INTERNAL)
        return;
    ++block.staticArea.stRev;
    if (block.staticArea.mode.actual != OOS)
        reportUpdate(block, write.relativeIndex);
    else
        block.dynamicArea.changedOutOfService = 1;
}

/// Hands a write to the parameter's own rule, and does what follows from it.
FBWriteResult obeyRule(BlockWrite&& write) {
    const Block& block = write.block;
    BusyMark busy(block.slot);
    const FBWriteResult result = write.parameter.write(write);
    if (result != WRITE_DONE)
        return result;
    if (write.parameter.isStatic)
        countStaticChange(write);
    if (block.type.written)
        block.type.written(block, write.relativeIndex);
    return WRITE_DONE;
}

/// A write under one of the framework's own subindexes. What links do is for inputs only, though a
/// link may end at any parameter.
FBWriteResult writeAs(Subindex subindex, std::uint8_t slot, std::uint16_t relativeIndex,
                      WireBytes value) {
    processor::require("A write of a block");
    if (!isOccupied(slot))
        return WRITE_BAD_INDEX;
    const Block block = blockAt(slot);
    const Parameter* parameter = block.type.find(relativeIndex);
    if (!parameter)
        return block.type.beyondLastParameter;
    if (subindex != SUB_INTERNAL && parameter->role != Role::Input)
        return WRITE_BAD_INDEX;
    return obeyRule({block, *parameter, relativeIndex, subindex, value});
}

/// Whether a host may name it: the others are the framework's own.
bool isHosts(std::uint8_t subindex) {
    return subindex < SUB_LINK_ANNOUNCED || subindex == SUB_WHOLE;
}

/// Puts the values of a view's parameters one after another; `view` counts from 0 for VIEW_1.
std::span<std::uint8_t> readView(const Block& block, unsigned view, std::span<std::uint8_t> room) {
    if (view >= block.type.ownViews.size())
        return {};
    ByteWriter values(room);
    block.type.forEachInView(view, [&](std::uint16_t i) {
        const Parameter& parameter = *block.type.find(i);
        values.bytes({parameter.place(block, i), parameter.type->size});
    });
    return room.first(values.good() ? values.size() : 0);
}

} // namespace

// --- what the schedule does all the time ---------------------------------------------------------

void copyValue(const LocalLink& link) {
    if (!isOccupied(link.source) || !isOccupied(link.target) ||
        sBlockInfoNonStatic[link.source].busy)
        return;
    const Block source = blockAt(link.source), target = blockAt(link.target);
    const Parameter* output = source.type.find(link.output);
    const Parameter* input = target.type.find(link.input);
    if (!output || !input || input->role != Role::Input)
        return;
    const std::span value(output->place(source, link.output), output->type->size);
    // Most inputs have the common rule, which takes every value of their length.
    if (input->write != rules::input || input->isStatic || target.type.written)
        obeyRule({target, *input, link.input, SUB_LINKED_VALUE, value});
    else if (value.size() == input->type->size)
        std::ranges::copy(value, input->place(target, link.input));
}

std::uint16_t executeBlock(const Block& block) {
    if (sBlockInfoNonStatic[block.slot].busy)
        return static_cast<std::uint16_t>(block.staticArea.header.nextBlock);
    BusyMark busy(block.slot);
    std::uint16_t next = 0;
    const std::uint8_t type = sBlockInfoStatic[block.slot].type;
    if (redundancy().RedCanExecuteBlock(type)) {
        if (ucFastSchedule)
            copyInternalLinks(block.slot);
        next = block.type.execute(block);
        restartedSlots.reset(block.slot);
        if (type == LADDER_BLOCK_TYPE)
            redundancy().ladderBlockHasExecuted();
    }
    return next;
}

// --- parameters ----------------------------------------------------------------------------------

FBWriteResult writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                             WireBytes value) {
    processor::require("A write of a block");
    if (!isOccupied(slot) || !isHosts(subindex))
        return WRITE_BAD_INDEX;
    if (sBlockInfoNonStatic[slot].busy)
        return WRITE_BUSY;
    const Block block = blockAt(slot);
    const Parameter* parameter = block.type.find(relativeIndex);
    const bool unlocks = parameter && parameter->name == names::WRITE_LOCK;
    if (sRsPrmUsed.writeLock == LOCKED && !unlocks)
        return WRITE_REFUSED;
    if (!parameter)
        return block.type.beyondLastParameter;
    const std::uint16_t size = parameter->type->range(subindex).size;
    if (size != 0 && value.size() != size)
        return WRITE_BAD_INDEX;
    const FBWriteResult result = obeyRule({block, *parameter, relativeIndex, subindex, value});
    if (result == WRITE_DONE)
        sBlockInfoNonStatic[slot].staticChanged |= WRITTEN_VALUE;
    return result;
}

FBWriteResult writeInternally(std::uint8_t slot, std::uint16_t relativeIndex, WireBytes value) {
    return writeAs(SUB_INTERNAL, slot, relativeIndex, value);
}

FBWriteResult writeLinkedValue(std::uint8_t slot, std::uint16_t relativeIndex, WireBytes value) {
    return writeAs(SUB_LINKED_VALUE, slot, relativeIndex, value);
}

void NewLinkAnnunciation(std::uint16_t index, bool linked) {
    const std::uint8_t slot = FbsGetBlockPos(index);
    if (isOccupied(slot) && blockAt(slot).type.blockClass == BlockClass::FBIo)
        writeAs(SUB_LINK_ANNOUNCED, slot, FbsGetRelativeIndex(index), std::uint8_t{linked});
}

std::span<std::uint8_t> readParameter(std::uint8_t slot, std::uint16_t relativeIndex,
                                      std::uint8_t subindex, std::span<std::uint8_t> room) {
    processor::require("A read of a block");
    if (!isOccupied(slot) || sBlockInfoNonStatic[slot].busy || !isHosts(subindex))
        return {};
    const Block block = blockAt(slot);
    if (relativeIndex >= block.type.parameterRoom())
        return readView(block, relativeIndex - block.type.parameterRoom(), room);
    const Parameter* parameter = block.type.find(relativeIndex);
    if (!parameter)
        return {};
    const std::uint8_t* place = parameter->place(block, relativeIndex);
    const auto [offset, size] = parameter->type->range(subindex);
    if (size > room.size())
        return {};
    std::copy_n(place + offset, size, room.begin());
    return room.first(size);
}

std::optional<std::uint8_t> FBFindTag(WireBytes tag) {
    processor::require("A search of a block");
    std::array<char, 33> wanted{};
    std::copy_n(tag.begin(), std::min<std::size_t>(tag.size(), 32), wanted.begin());
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && std::strncmp(blockAt(slot).staticArea.header.tag.characters.data(),
                                             wanted.data(), 32) == 0)
            return slot;
    return std::nullopt;
}

} // namespace blocks
