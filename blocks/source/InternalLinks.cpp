// Links between inputs and outputs of this device that blocks copy themselves, in the fast
// schedule.
//
// Each belongs to the block with the input, which has room for one link for each of its inputs.
#include "InternalLinks.h"

#include <APShell/Links.h>

namespace {

enum LinkResult : std::uint8_t { LINKED = 0, NOT_LINKABLE = 2, DIFFERENT_LENGTHS = 3 };

std::span<InternalLink> linksOf(std::uint8_t slot) {
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    return {info.links.get(), info.numberOfLinks};
}

/// One end of a link: a parameter of an instance by its OD index, or nothing.
struct End {
    const Parameter* parameter = nullptr;
    std::span<std::uint8_t> value;

    explicit End(std::uint16_t index) {
        const std::uint8_t slot = FbsGetBlockPos(index);
        if (!isOccupied(slot))
            return;
        const Block block = blockAt(slot);
        const std::uint16_t relativeIndex = FbsGetRelativeIndex(index);
        parameter = block.type.find(relativeIndex);
        if (parameter)
            value = {parameter->place(block, relativeIndex), parameter->type->size};
    }
    Role role() const { return parameter ? parameter->role : Role::None; }
};

} // namespace

void copyInternalLinks(std::uint8_t slot) {
    for (const InternalLink& link : linksOf(slot)) {
        const End output(link.uiIdxBlkOut), input(link.uiIdxBlkIn);
        if (output.role() != Role::None && output.value.size() == input.value.size())
            std::ranges::copy(output.value, input.value.begin());
    }
}

std::uint8_t AddInternalLink(std::uint16_t inputIndex, std::uint16_t outputIndex) {
    const End input(inputIndex), output(outputIndex);
    if (input.role() != Role::Input || output.role() == Role::None)
        return NOT_LINKABLE;
    if (input.value.size() != output.value.size())
        return DIFFERENT_LENGTHS;

    RemoveInternalLink(inputIndex);
    BlockInfoStatic& info = sBlockInfoStatic[FbsGetBlockPos(inputIndex)];
    if (info.numberOfLinks >= info.roomForLinks)
        return NOT_LINKABLE;
    info.links.get()[info.numberOfLinks] = {outputIndex, inputIndex};
    ++info.numberOfLinks;
    return LINKED;
}

std::uint8_t RemoveInternalLink(std::uint16_t inputIndex) {
    const std::uint8_t slot = FbsGetBlockPos(inputIndex);
    if (isOccupied(slot)) {
        const auto links = linksOf(slot);
        const auto removed = std::ranges::remove(links, inputIndex, &InternalLink::uiIdxBlkIn);
        sBlockInfoStatic[slot].numberOfLinks -= static_cast<std::uint16_t>(removed.size());
    }
    return 0;
}

std::uint8_t RebuildInternalLink() {
    for (BlockInfoStatic& info : sBlockInfoStatic)
        info.numberOfLinks = 0;
    std::uint8_t result = 0;
    for (const LinkObject& link : asLinkObject)
        if (link.service == LinkService::Local)
            result = AddInternalLink(static_cast<std::uint16_t>(link.remoteIndex),
                                     static_cast<std::uint16_t>(link.localIndex));
    return result;
}

std::uint8_t NewLinkAnnunciation(std::uint16_t index, std::uint8_t linked) {
    const std::uint8_t slot = FbsGetBlockPos(index);
    return isOccupied(slot) && blockAt(slot).type.blockClass == BlockClass::FBIo &&
           writeParameter(slot, FbsGetRelativeIndex(index), SUB_LINK_ANNOUNCED, linked) ==
               WRITE_DONE;
}

std::uint8_t CheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex) {
    return FbsCheckInputLinked(slot, relativeIndex);
}
