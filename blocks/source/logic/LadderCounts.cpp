// The counts of the 1131 block's groups, and what a download of others does to the block.

#include "logic/LadderImage.h"

#include <Platform/Log.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <blocks/Shell.h>
#include <blocks/names/Device.h>
#include <bsp/KeptMemory.h>

namespace blocks {

bool FB1131FfbNumIOValid() {
    return fitsBlock(sFfbNumIO);
}
std::size_t ownParameters() {
    return FB1131FfbNumIOValid() ? sFfbNumIO.sum() : 0;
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

/// While it is under way, links and image are aside, as they will be. A kill in between ends it at
/// the next start.
struct CountsChange {
    bool isUnderWay;
    LadderCounts before; ///< unused; without its place every module would start cold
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

LadderImage movedImage(const LadderImage& old, const SNumIO& declared, const LadderPlaces& places) {
    LadderImage image = newImage(declared);
    image.analog = {}, image.multipleAnalog = {}; // bad: a setpoint that nobody has given is not 0
    for (std::uint16_t number = 0; number < ownParameters(); ++number) {
        const auto from = positionOf(FIRST_LADDER_PARAMETER + number, sFfbNumIO.counts());
        const auto to = positionOf(FIRST_LADDER_PARAMETER + places[number], declared.counts());
        if (from && to && from->group == to->group)
            CARRY_ENTRY[to->group / 2](image, to->entry, old, from->entry);
    }
    return image;
}

} // namespace

void FB1131LeavePlaces(const SNumIO& declared, const LadderPlaces& places) {
    if (countsChange.isUnderWay)
        return;
    shellSide.liftLinks(places);
    if (!FB1131Exist())
        *ladderEngine.sMirrorVars = {};
    else
        putAside(movedImage(imageOf(blockAt(LADDER_BLOCK_SLOT)), declared, places));
    bsp::orderStores();
    countsChange.isUnderWay = true;
}

void FB1131ForgetPlaces() {
    countsChange.isUnderWay = false;
}

void FB1131TakeNumIO(const SNumIO& declared) {
    sFfbNumIO = declared;
    ucNeedTransfNVGStat = 1;
    takeIdentity(declared);
    if (FB1131Exist()) {
        const Block block = blockAt(LADDER_BLOCK_SLOT);
        takeBack(imageOf(block));
        takeHeader(block);
    }
    shellSide.putLinksDown();
    bsp::orderStores();
    countsChange.isUnderWay = false;
    if (!FB1131FfbNumIOValid()) {
        const auto n = declared.counts();
        UdpLogMsg("FB1131FfbNumIOValid:(DI=%d,DO=%d,AI=%d,AO=%d,DI64=%d,DO64=%d,AI16=%d,AO16=%d).",
                  n[0], n[1], n[2], n[3], n[4], n[5], n[6], n[7]);
    }
}

} // namespace blocks
