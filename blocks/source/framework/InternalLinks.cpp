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

// Switches on the log lines of linking, copying and deleting; while it is off, the hex texts for
// them are not even built.
bool DGB_INTLINK = false;

namespace {

// Used when a link is made and again before each copy. The source may have any role but None, so
// one input can feed another; an end that LinkEnd could not resolve has role None and fails.
LinkResult checkLink(const LinkEnd& input, const LinkEnd& output) {
    if (input.role != Role::Input || output.role == Role::None)
        return LinkResult::NotLinkable;
    return input.value.size() == output.value.size() ? LinkResult::Linked
                                                     : LinkResult::DifferentLengths;
}

/// The first bytes of its value, for the log.
std::string bytesOf(const LinkEnd& end, std::size_t count) {
    std::string text;
    for (const std::uint8_t byte : end.value.first(std::min(count, end.value.size()))) {
        // Two hex digits and the closing zero. %2x pads with a space, so the byte 10 becomes " a".
        char digits[3];
        std::snprintf(digits, sizeof digits, "%2x", byte);
        text += digits;
    }
    return text;
}

void logLink(const LinkEnd& input, const LinkEnd& output, LinkResult result) {
    const auto inputLength = static_cast<int>(input.value.size());
    const auto outputLength = static_cast<int>(output.value.size());
    UdpLogMsg("AddLink0 - ucBlkIn=%d uiRIdxBlkIn=%d ucBlkOut=%d uiRIdxBlkOut=%d ", input.slot,
              input.relativeIndex, output.slot, output.relativeIndex);
    if (output.role == Role::None)
        return UdpLogMsg("AddLink Error ==>ucBlkOut<== sFBRdMeth.uRetLength = %d", 0);
    if (input.role != Role::Input)
        return UdpLogMsg("AddLink Error ==>ucBlkIn<== sFBRdMeth.uRetLength = %d", 0);
    UdpLogMsg("AddLink - BlkOut=%d RIdx=%d Len=%d pvLinkOut=%x buf=%s ", output.slot,
              output.relativeIndex, outputLength, output.place(), bytesOf(output, 6).c_str());
    UdpLogMsg("AddLink - BlkIn=%d RIdx=%d Len=%d pvLinkIn=%x buf=%s ", input.slot,
              input.relativeIndex, inputLength, input.place(), bytesOf(input, 6).c_str());
    if (result == LinkResult::DifferentLengths)
        return UdpLogMsg("AddLink Error uiLenLinkOut = %d uiLenLinkIn =%d", outputLength,
                         inputLength);
    UdpLogMsg("AddLink - uiIdxBlkOut=%d uiIdxBlkIn=%d uiSizeOfLink=%d pvLinkIn=%x pvLinkOut=%x ",
              output.index, input.index, inputLength, input.place(), output.place());
}

/// Puts the link in the place of the one that the input has, or behind the others.
void store(const InternalLink& link) {
    // Removing first keeps one link per input and makes room: with 3 of 3 places taken, relinking
    // an input drops the count to 2 and the new link goes to index 2, so it is now copied last.
    RemoveInternalLink(link.uiIdxBlkIn);
    BlockInfoStatic& info = sBlockInfoStatic[FbsGetBlockPos(link.uiIdxBlkIn)];
    if (SoftAssertion(info.numberOfLinks < info.roomForLinks))
        info.links.get()[info.numberOfLinks++] = link;
}

} // namespace

// Where the slot is free or has no such parameter, the role stays None and the value empty.
// Otherwise the value is a view and not a copy, so it must not be used once the block is gone.
LinkEnd::LinkEnd(std::uint16_t odIndex)
    : index(odIndex), slot(FbsGetBlockPos(odIndex)), relativeIndex(FbsGetRelativeIndex(odIndex)) {
    if (!isOccupied(slot))
        return;
    const Block block = blockAt(slot);
    const Parameter* parameter = block.type.find(relativeIndex);
    if (parameter && parameter->role != Role::None) {
        role = parameter->role;
        value = {parameter->place(block, relativeIndex), parameter->type->size};
    }
}

std::span<InternalLink> linksOf(std::uint8_t slot) {
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    return {info.links.get(), info.numberOfLinks};
}

void copyInternalLinks(std::uint8_t slot) {
    for (const InternalLink& link : linksOf(slot)) {
        // Both ends are looked up anew in each run, since the output's block may have been deleted
        // or replaced since linking. Such a link is skipped but stays in the table, and the input
        // keeps its last value.
        const LinkEnd output(link.uiIdxBlkOut), input(link.uiIdxBlkIn);
        if (checkLink(input, output) != LinkResult::Linked)
            continue;
        std::ranges::copy(output.value, input.value.begin());
        if (DGB_INTLINK)
            UdpLogMsg("Exe[%d] -> (%x) --> (%x) size(%d) buf=%s ", slot, output.place(),
                      input.place(), static_cast<int>(input.value.size()),
                      bytesOf(input, 5).c_str());
    }
}

LinkResult AddInternalLink(std::uint16_t inputIndex, std::uint16_t outputIndex) {
    const LinkEnd input(inputIndex), output(outputIndex);
    const LinkResult result = checkLink(input, output);
    if (DGB_INTLINK)
        logLink(input, output, result);
    // A refused link leaves the one that the input already has untouched. The output goes first
    // here, the reverse of this function's parameters; both have the same type, so the compiler
    // would not notice a swap.
    if (result == LinkResult::Linked)
        store({outputIndex, inputIndex});
    return result;
}

void RemoveInternalLink(std::uint16_t inputIndex) {
    const std::uint8_t slot = FbsGetBlockPos(inputIndex);
    if (!isOccupied(slot))
        return;
    const auto links = linksOf(slot);
    // The links that stay move forward in their order, and what is returned is the leftover tail.
    // Removing input 7 from links of inputs 5, 7 and 9 leaves 5 and 9 and a tail of one, so the
    // count falls from 3 to 2.
    const auto removed = std::ranges::remove(links, inputIndex, &InternalLink::uiIdxBlkIn);
    sBlockInfoStatic[slot].numberOfLinks -= static_cast<std::uint16_t>(removed.size());
}

void removeInternalLinks() {
    // Only the counts are cleared; the link areas stay allocated for new links.
    for (BlockInfoStatic& info : sBlockInfoStatic)
        info.numberOfLinks = 0;
}

bool CheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex) {
    return shellSide.FbsCheckInputLinked(slot, relativeIndex);
}

bool isFromBeforeRestart(const Block& block, std::uint16_t input) {
    if (!restartedSlots[block.slot] || !shellSide.isInputFed(block.slot, input))
        return false;
    const auto links = linksOf(block.slot);
    const auto link = std::ranges::find(links, FbsGetIdxFromPosAndRelIdx(block.slot, input),
                                        &InternalLink::uiIdxBlkIn);
    // A fed input without a link here counts as old as long as its own block is marked as
    // restarted. With a link, the source's slot decides: if its mark is already cleared, the value
    // is new.
    return link == links.end() || restartedSlots[FbsGetBlockPos(link->uiIdxBlkOut)];
}

} // namespace blocks
