// The counts of the 1131 block's groups, and what a download of others does to the block.

#include "logic/LadderImage.h"

#include <Platform/Log.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <blocks/Shell.h>
#include <blocks/names/Device.h>
#include <bsp/KeptMemory.h>

#include <numeric>

namespace blocks {

std::size_t declaredParameters() {
    const auto counts = sFfbNumIO.counts();
    return std::reduce(counts.begin(), counts.end(), std::size_t{0});
}

bool FB1131FfbNumIOValid() {
    return declaredParameters() <= MOST_LADDER_PARAMETERS && fitsImage(sFfbNumIO);
}

std::optional<LadderPosition> positionOf(std::uint16_t relativeIndex, const LadderCounts& counts) {
    std::size_t rest = relativeIndex - FIRST_LADDER_PARAMETER;
    for (std::size_t group = 0; group < counts.size(); rest -= counts[group++])
        if (rest < counts[group])
            return LadderPosition{group, rest + (group % 2 ? counts[group - 1] : 0)};
    return std::nullopt;
}
std::optional<LadderPosition> positionOf(std::uint16_t relativeIndex) {
    return FB1131FfbNumIOValid() ? positionOf(relativeIndex, sFfbNumIO.counts()) : std::nullopt;
}

// --- a download ----------------------------------------------------------------------------------

namespace {

using namespace names;

void takeIdentity(const SNumIO& declared) {
    ulRManufId = declared.ulFFBManuf;
    uiRDevType = declared.uiFFBDevType;
    if (!isOccupied(0))
        return;
    const Block resource = blockAt(0);
    const std::uint8_t* value = declared.aucResource;
    for (const ParameterName name : {DEV_REV, DD_REV}) {
        const std::uint16_t index = resource.type.indexOf(name);
        *resource.type.find(index)->place(resource, index) = *value++;
    }
}

/// New counts are being taken. A kill in between begins that again.
struct CountsChange {
    bool isUnderWay;
    LadderCounts before;
};
NV_COLDZ CountsChange countsChange;

template <auto Part>
void carryEntry(LadderImage& to, std::size_t toEntry, const LadderImage& from,
                std::size_t fromEntry) {
    (to.*Part)[toEntry] = (from.*Part)[fromEntry];
}
constexpr decltype(&carryEntry<&LadderImage::analog>) CARRY_ENTRY[] = {
    carryEntry<&LadderImage::discrete>,
    carryEntry<&LadderImage::analog>,
    carryEntry<&LadderImage::multipleDiscrete>,
    carryEntry<&LadderImage::multipleAnalog>,
};

/// A parameter that is of the same kind as before keeps its value and its links.
void changeParameters(const Block& block, const LadderCounts& before) {
    const LadderImage old = imageOf(block);
    beginAnew(block);
    for (std::uint16_t i = 0; i < MOST_LADDER_PARAMETERS; ++i) {
        const std::uint16_t index = FIRST_LADDER_PARAMETER + i;
        const auto from = positionOf(index, before), to = positionOf(index);
        if (from && to && from->group == to->group)
            CARRY_ENTRY[to->group / 2](imageOf(block), to->entry, old, from->entry);
        else if (from)
            shellSide.removeLinks(FbsGetIdxFromPosAndRelIdx(block.slot, index), 1);
    }
}

} // namespace

void FB1131TakeNumIO(const SNumIO& declared) {
    if (!countsChange.isUnderWay)
        countsChange.before = sFfbNumIO.counts();
    bsp::orderStores();
    countsChange.isUnderWay = declared.counts() != countsChange.before;
    bsp::orderStores();
    sFfbNumIO = declared;
    ucNeedTransfNVGStat = 1;
    takeIdentity(declared);
    if (!FB1131FfbNumIOValid()) {
        const auto n = declared.counts();
        UdpLogMsg("FB1131FfbNumIOValid:(DI=%d,DO=%d,AI=%d,AO=%d,DI64=%d,DO64=%d,AI16=%d,AO16=%d).",
                  n[0], n[1], n[2], n[3], n[4], n[5], n[6], n[7]);
    }
    if (FB1131Exist()) {
        const Block block = blockAt(LADDER_BLOCK_SLOT);
        takeProfile(block);
        if (countsChange.isUnderWay)
            changeParameters(block, countsChange.before);
    }
    bsp::orderStores();
    countsChange.isUnderWay = false;
}

} // namespace blocks
