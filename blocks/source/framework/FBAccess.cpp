// The entry into the block instances: checks a request and hands it to the block's type.
//
// No lock is taken. A slot is marked busy while its block runs or a parameter is written: another
// thread's read then answers nothing and its write is refused, and neither waits.

#include <blocks/FBAccess.h>

#include "framework/InternalLinks.h"
#include "framework/ObjectDescriptions.h"
#include "framework/Views.h"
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

bool isFrameworks(std::uint8_t subindex) {
    return subindex == SUB_LINK_ANNOUNCED || subindex == SUB_ADDRESS || subindex == SUB_INTERNAL ||
           subindex == SUB_LINKED_VALUE;
}

/// What only an input takes: a link may end at any parameter.
bool isLinks(std::uint8_t subindex) {
    return subindex == SUB_LINK_ANNOUNCED || subindex == SUB_LINKED_VALUE;
}

/// What follows a successful write of a static parameter.
void countStaticChange(const BlockWrite& write) {
    const Block& block = write.block;
    markStaticChange(block);
    sBlockInfoNonStatic[block.slot].staticChanged |= CHANGED_BY_WRITE;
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

FBWriteResult write(const Block& block, const FBAccessRequest& request) {
    const std::uint8_t subindex = request.subindex;
    const Parameter* parameter = block.type.find(request.relativeIndex);
    if (!isFrameworks(subindex)) {
        if (sBlockInfoNonStatic[block.slot].busy)
            return WRITE_BUSY;
        const bool unlocks = parameter && parameter->name == names::WRITE_LOCK;
        if (sRsPrmUsed.writeLock == LOCKED && !unlocks)
            return WRITE_REFUSED;
    }
    if (!parameter)
        return block.type.beyondLastParameter;
    if (request.fromHost && isFrameworks(subindex))
        return WRITE_BAD_INDEX;
    if (isLinks(subindex) && parameter->role != Role::Input)
        return WRITE_BAD_INDEX;
    const std::uint16_t size = parameter->type->range(subindex).size;
    if (!isFrameworks(subindex) && size != 0 && request.data.size() != size)
        return WRITE_BAD_INDEX;

    return obeyRule({block, *parameter, request.relativeIndex, subindex, request.data});
}

std::uint16_t read(const Block& block, const FBAccessRequest& request) {
    const std::uint16_t relativeIndex = request.relativeIndex;
    const std::uint8_t subindex = request.subindex;
    if (sBlockInfoNonStatic[block.slot].busy || (request.fromHost && isFrameworks(subindex)))
        return 0;
    if (relativeIndex >= block.type.parameterRoom())
        return readView(block, relativeIndex - block.type.parameterRoom(), request.room);
    const Parameter* parameter = block.type.find(relativeIndex);
    if (!parameter)
        return 0;

    std::uint8_t* place = parameter->place(block, relativeIndex);
    if (subindex == SUB_ADDRESS) {
        ByteWriter out(request.room);
        if (parameter->role != Role::None)
            out.put(ParameterAddress{heapXAddress(place), parameter->type->size});
        return static_cast<std::uint16_t>(out.size());
    }
    const auto [offset, size] = parameter->type->range(subindex);
    if (size > request.room.size())
        return 0;
    std::copy_n(place + offset, size, request.room.begin());
    return size;
}

std::uint8_t init(const Block& block, FBInitKind kind) {
    const std::uint8_t result = block.type.init(block, kind);
    if (kind != FBInitKind::PowerUp && kind != FBInitKind::Delete)
        markStaticChange(block);
    return result;
}

/// The lowest slot whose block has the tag, of which a NUL ends the comparison.
std::uint8_t slotWithTag(std::span<const std::uint8_t> tag) {
    std::array<char, 33> wanted{};
    std::copy_n(tag.begin(), std::min<std::size_t>(tag.size(), 32), wanted.begin());
    const auto hasTag = [&wanted](std::uint8_t slot) {
        const char* own = blockAt(slot).staticArea.header.tag.characters.data();
        return std::strncmp(own, wanted.data(), 32) == 0;
    };
    std::uint8_t slot = 0;
    while (slot < BLOCK_SLOTS && !(isOccupied(slot) && hasTag(slot)))
        ++slot;
    return slot;
}

/// Finds a block by its tag, and one of its parameters by relative index or DD member.
void findByTag(FBAccessRequest& request) {
    request.dataType = nullptr;
    request.slot = slotWithTag(request.data);
    if (request.slot == NO_SLOT)
        return;
    const BlockType& type = blockAt(request.slot).type;
    if (request.relativeIndex >= type.parameterRoom() && request.ddItem != 0) {
        std::uint16_t i = 0;
        while (type.find(i) && ddMember(type, i) != request.ddItem)
            ++i;
        request.relativeIndex = i;
        if (!type.find(i))
            request.slot = NO_SLOT;
    }
    if (const Parameter* parameter = type.find(request.relativeIndex))
        request.dataType = parameter->type;
}

/// The alerts of a block, or its inputs and outputs, as lists that a 0 ends.
std::uint16_t listIndexes(const BlockType& type, std::uint8_t selector,
                          std::span<std::uint8_t> room) {
    ByteWriter list(room);
    const auto put = [&](auto belongs, auto entry) {
        for (std::uint16_t i = 0; const Parameter* parameter = type.find(i); ++i)
            if (belongs(*parameter))
                list.put(entry(*parameter, i));
        list.put(be16{0});
    };
    const auto index = [](const Parameter&, std::uint16_t i) { return be16{i}; };
    if (selector == 0) {
        put([](const Parameter& parameter) { return parameter.alert != Alert::None; },
            [&type](const Parameter& parameter, std::uint16_t i) {
                return AlertEntry{static_cast<std::uint16_t>(parameter.alert), i,
                                  type.indexOf(parameter.priority)};
            });
    } else {
        put([](const Parameter& parameter) { return parameter.role == Role::Input; }, index);
        put([](const Parameter& parameter) { return parameter.role == Role::Output; }, index);
    }
    return list.good() ? static_cast<std::uint16_t>(list.size()) : std::uint16_t{0};
}

void instantiateOrDelete(FBAccessRequest& request) {
    if (request.selector == 1) {
        request.slot = FBInstantiate(request.ddItem);
        request.result = request.slot == 255 ? 2 : 0;
    } else if (request.selector == 2) {
        request.result = FBDelete(request.slot);
    }
}

/// Serves the commands that need an instance.
void serve(const Block& block, FBAccessRequest& request) {
    switch (request.command) {
    case FBCommand::Execute:
        request.nextIndex = executeBlock(block);
        break;
    case FBCommand::Write:
        request.result = write(block, request);
        break;
    case FBCommand::Read:
        request.length = read(block, request);
        break;
    case FBCommand::Init:
        request.result = init(block, request.initKind);
        break;
    case FBCommand::ObjectDescription:
        request.length = FBGetOd(sBlockInfoStatic[block.slot].type, request.room,
                                 FbsGetIdxFromPosAndRelIdx(block.slot, 0), request.relativeIndex,
                                 request.subindex);
        break;
    case FBCommand::IndexLists:
        request.length = listIndexes(block.type, request.selector, request.room);
        break;
    case FBCommand::ConfigureView:
        request.result = configureView(block.slot, request.view, request.viewBuffer);
        break;
    case FBCommand::ParameterUse: {
        const Parameter* parameter = block.type.find(request.relativeIndex);
        const Role role = request.selector == 0 ? Role::Input : Role::Output;
        request.result = parameter && parameter->role == role;
        break;
    }
    default:
        break;
    }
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
        if (type == LADDER_BLOCK_TYPE)
            redundancy().ladderBlockHasExecuted();
    }
    takeSnapshot(block);
    return next;
}

// --- requests ------------------------------------------------------------------------------------

std::uint8_t FBAccess(FBAccessRequest& request) {
    processor::require("FBAccess");
    switch (request.command) {
    case FBCommand::InstantiateOrDelete:
        instantiateOrDelete(request);
        return 0;
    case FBCommand::FindByTag:
        findByTag(request);
        return 0;
    case FBCommand::AddInternalLink:
        request.result = AddInternalLink(request.inputIndex, request.outputIndex);
        return 0;
    case FBCommand::RemoveInternalLink:
        request.result = RemoveInternalLink(request.inputIndex);
        return 0;
    default:
        if (!isOccupied(request.slot))
            return 1;
        serve(blockAt(request.slot), request);
        return 0;
    }
}

FBWriteResult writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                             std::span<const std::uint8_t> data) {
    FBAccessRequest request{.command = FBCommand::Write,
                            .slot = slot,
                            .relativeIndex = relativeIndex,
                            .subindex = subindex,
                            .data = data};
    return FBAccess(request) == 0 ? static_cast<FBWriteResult>(request.result) : WRITE_BAD_INDEX;
}

std::uint16_t readParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                            std::span<std::uint8_t> room) {
    FBAccessRequest request{.command = FBCommand::Read,
                            .slot = slot,
                            .relativeIndex = relativeIndex,
                            .subindex = subindex,
                            .room = room};
    return FBAccess(request) == 0 ? request.length : std::uint16_t{0};
}

} // namespace blocks
