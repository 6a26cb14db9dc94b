// Links between inputs and outputs of this device that blocks copy themselves, in the fast
// schedule.
//
// Each belongs to the block with the input, which has room for one link for each of its inputs.

#include "framework/InternalLinks.h"

#include <Platform/Log.h>
#include <blocks/Shell.h>

#include <cstdio>
#include <string>

namespace blocks {

std::uint8_t DGB_INTLINK = 0;

namespace {

enum LinkResult : std::uint8_t { LINKED = 0, NOT_LINKABLE = 2, DIFFERENT_LENGTHS = 3 };

std::span<InternalLink> linksOf(std::uint8_t slot) {
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    return {info.links.get(), info.numberOfLinks};
}

/// One end of a link: a parameter by its OD index, or nothing where there is none.
struct End {
    explicit End(std::uint16_t odIndex)
        : index(odIndex), slot(FbsGetBlockPos(odIndex)),
          relativeIndex(FbsGetRelativeIndex(odIndex)) {
        if (!isOccupied(slot))
            return;
        const Block block = blockAt(slot);
        if (const Parameter* parameter = block.type.find(relativeIndex)) {
            role = parameter->role;
            value = {parameter->place(block, relativeIndex), parameter->type->size};
        }
    }

    std::uint16_t index;
    std::uint8_t slot;
    std::uint16_t relativeIndex;
    Role role = Role::None;
    std::span<std::uint8_t> value;
};

LinkResult checkLink(const End& input, const End& output) {
    if (input.role != Role::Input || output.role == Role::None)
        return NOT_LINKABLE;
    return input.value.size() == output.value.size() ? LINKED : DIFFERENT_LENGTHS;
}

/// Where the value lies and its first bytes, for the log.
unsigned placeOf(const End& end) {
    return heapXAddress(end.value.data());
}
std::string bytesOf(const End& end, std::size_t count) {
    std::string text;
    for (const std::uint8_t byte : end.value.first(std::min(count, end.value.size()))) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%2x", byte);
        text += digits;
    }
    return text;
}

void logLink(const End& input, const End& output, LinkResult result) {
    const auto inputLength = static_cast<int>(input.value.size());
    const auto outputLength = static_cast<int>(output.value.size());
    UdpLogMsg("AddLink0 - ucBlkIn=%d uiRIdxBlkIn=%d ucBlkOut=%d uiRIdxBlkOut=%d ", input.slot,
              input.relativeIndex, output.slot, output.relativeIndex);
    if (output.role == Role::None)
        return UdpLogMsg("AddLink Error ==>ucBlkOut<== sFBRdMeth.uRetLength = %d", 0);
    if (input.role != Role::Input)
        return UdpLogMsg("AddLink Error ==>ucBlkIn<== sFBRdMeth.uRetLength = %d", 0);
    UdpLogMsg("AddLink - BlkOut=%d RIdx=%d Len=%d pvLinkOut=%x buf=%s ", output.slot,
              output.relativeIndex, outputLength, placeOf(output), bytesOf(output, 6).c_str());
    UdpLogMsg("AddLink - BlkIn=%d RIdx=%d Len=%d pvLinkIn=%x buf=%s ", input.slot,
              input.relativeIndex, inputLength, placeOf(input), bytesOf(input, 6).c_str());
    if (result == DIFFERENT_LENGTHS)
        return UdpLogMsg("AddLink Error uiLenLinkOut = %d uiLenLinkIn =%d", outputLength,
                         inputLength);
    UdpLogMsg("AddLink - uiIdxBlkOut=%d uiIdxBlkIn=%d uiSizeOfLink=%d pvLinkIn=%x pvLinkOut=%x ",
              output.index, input.index, inputLength, placeOf(input), placeOf(output));
}

/// Puts the link in the place of the one that the input has, or behind the others.
void store(const InternalLink& link) {
    RemoveInternalLink(link.uiIdxBlkIn);
    BlockInfoStatic& info = sBlockInfoStatic[FbsGetBlockPos(link.uiIdxBlkIn)];
    if (SoftAssertion(info.numberOfLinks < info.roomForLinks))
        info.links.get()[info.numberOfLinks++] = link;
}

} // namespace

void copyInternalLinks(std::uint8_t slot) {
    for (const InternalLink& link : linksOf(slot)) {
        const End output(link.uiIdxBlkOut), input(link.uiIdxBlkIn);
        if (checkLink(input, output) != LINKED)
            continue;
        std::ranges::copy(output.value, input.value.begin());
        if (DGB_INTLINK)
            UdpLogMsg("Exe[%d] -> (%x) --> (%x) size(%d) buf=%s ", slot, placeOf(output),
                      placeOf(input), static_cast<int>(input.value.size()),
                      bytesOf(input, 5).c_str());
    }
}

std::uint8_t AddInternalLink(std::uint16_t inputIndex, std::uint16_t outputIndex) {
    const End input(inputIndex), output(outputIndex);
    const LinkResult result = checkLink(input, output);
    if (DGB_INTLINK)
        logLink(input, output, result);
    if (result == LINKED)
        store({outputIndex, inputIndex});
    return result;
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

void removeInternalLinks() {
    for (BlockInfoStatic& info : sBlockInfoStatic)
        info.numberOfLinks = 0;
}

std::uint8_t NewLinkAnnunciation(std::uint16_t index, std::uint8_t linked) {
    const std::uint8_t slot = FbsGetBlockPos(index);
    return isOccupied(slot) && blockAt(slot).type.blockClass == BlockClass::FBIo &&
           writeParameter(slot, FbsGetRelativeIndex(index), SUB_LINK_ANNOUNCED, linked) ==
               WRITE_DONE;
}

std::uint8_t CheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex) {
    return shellSide.FbsCheckInputLinked(slot, relativeIndex);
}

bool isConnected(const Block& block, ParameterName input) {
    const std::uint16_t index = block.type.indexOf(input);
    const std::uint8_t status = *block.type.find(index)->place(block, index);
    return !isUnconnected(status) || CheckInputLinked(block.slot, index);
}

} // namespace blocks
