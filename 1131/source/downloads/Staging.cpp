/*
 * Keeps a download apart from the configuration in nvol1131 until it is put in force. begin()
 * saves the earlier state for undoBeginning() and copies the tables in force, so a table the host
 * leaves out goes back unchanged; beginSession() then empties what a session declares anew. The
 * same table visitors serve both directions, and the function handed to them decides which side is
 * written. putInForce() writes back the whole copy, putInForce(table) a single table that means
 * something without the rest.
 */
#include <1131/Staging.h>

#include <1131/Supervision.h>
#include <Platform/Hardware.h>
#include <bsp/KeptMemory.h>
#include <rackio/ModuleAreas.h>

#include <algorithm>
#include <cstring>

namespace ladder {

NV_COLDZ StagedDownload stagedDownload{};

namespace {

StagedDownload before; ///< the last beginning of a download

/// Visits the tables that mean something alone, each with the kind of its blocks: the one in force
/// and the one staged.
template <typename Visit>
void forEachLoneTable(StagedDownload& staged, Visit visit) {
    visit(COMMAND_MODULE_IDS, nvol1131.ucModuleIdDWL, staged.ucModuleIdDWL);
    visit(COMMAND_TYPE_OF_RACK, nvol1131.ulTypeOfRack, staged.ulTypeOfRack);
    visit(TAG_BLOCKS, nvol1131.asTag1131, staged.asTag1131);
    visit(COMMAND_PROJECT_IMAGE, nvol1131.ucPgx, staged.ucPgx);
    visit(COMMAND_SAVE_MODES, nvol1131.ucSaveMode, staged.ucSaveMode);
    visit(COMMAND_REMOTE_SAVE_MODES, nvol1131.ucSaveIORSafeBehavior, staged.ucSaveIORSafeBehavior);
    visit(COMMAND_RETENTIVE_BOOLS, nvol1131.uiBoolRetentive, staged.uiBoolRetentive);
}

/// Visits all configuration tables that a download replaces as a whole.
template <typename Visit>
void forEachTable(StagedDownload& staged, Visit visit) {
    visit(nvol1131.sNumIO, staged.sNumIO);
    visit(nvol1131.sIOLocator, staged.sIOLocator);
    forEachLoneTable(staged, [&](auto, auto& inForce, auto& own) { visit(inForce, own); });
    visit(nvol1131.sModBusDI, staged.sModBusDI);
    visit(nvol1131.sModBusDO, staged.sModBusDO);
    visit(nvol1131.sModBusAI, staged.sModBusAI);
    visit(nvol1131.sModBusAO, staged.sModBusAO);
    staged.forEachModuleTable([&](auto& inForce, auto& own, IOType) { visit(inForce, own); });
    // The casts cut sVar1131 down to three of its base parts, so an assignment by the visitor
    // leaves its other fields, such as ucMaxRackActive, as they are.
    visit(static_cast<SProjectStamp&>(nvol1131.sVar1131), static_cast<SProjectStamp&>(staged));
    visit(static_cast<SExtent&>(nvol1131.sVar1131), static_cast<SExtent&>(staged));
    visit(static_cast<SModuleCounts&>(nvol1131.sVar1131), static_cast<SModuleCounts&>(staged));
}

// Has to agree with forEachLoneTable(): a kind accepted here but not visited there would be put in
// force without any effect.
bool isLoneTable(std::uint8_t kind) {
    return DownloadBlock{kind, 0}.isTable() || kind == COMMAND_PROJECT_IMAGE || kind == TAG_BLOCKS;
}

} // namespace

// Gives the place where a block belongs, or nothing if it is out of turn. With latest at 4, number
// 5 goes on at taken and number 0 starts over at place 0. With latest at 253 or more, number 0 is
// the numbering wrapping round, so it goes on at taken too.
std::optional<std::uint16_t> BlockList::placeOf(std::uint8_t number) const {
    constexpr std::uint8_t LAST_NUMBERS = 253; // hosts use up 254 or 255 numbers
    const bool beginsAgain = number == 0 && latest < LAST_NUMBERS;
    if (isUnfinished() && !beginsAgain)
        return number == LAST_BLOCK || number == 0 || number == latest + 1 ? std::optional(taken)
                                                                           : std::nullopt;
    return number == LAST_BLOCK || number == 0 ? std::optional<std::uint16_t>(0) : std::nullopt;
}

template <typename IsOne>
bool StagedDownload::bringsOnly(IsOne isOne) const {
    for (std::uint8_t kind = 0; kind < lists.size(); ++kind)
        if (lists[kind].hasBegun() && !isOne(kind))
            return false;
    return !hasSession;
}

// begin() copies the extent in force, so a difference here means that this download changed the
// sizes of the areas, and then it is more than values.
bool StagedDownload::bringsOnlyValues() const {
    const SExtent &inForce = nvol1131.sVar1131, &extent = *this;
    return bringsOnly([](std::uint8_t kind) { return DownloadBlock{kind, 0}.isOfValues(); }) &&
           std::memcmp(&inForce, &extent, sizeof extent) == 0;
}

bool StagedDownload::isWholeAlone() const {
    return bringsOnly([](std::uint8_t kind) { return isLoneTable(kind) || isOfModules(kind); }) &&
           !lacksImageParts && !lists[TAG_BLOCKS].isUnfinished() && !lacksModules();
}

/// A pause is not enough for tags. With those of a program that is still to come, a host's stop
/// button would write a datum that means nothing to the one that runs.
bool StagedDownload::mayStandAlone(std::uint8_t kind) const {
    // A table may go in force early when the download around it no longer goes on: it pauses,
    // another list is left unfinished, or image parts are missing. The kind asked about is left
    // out of these checks, so its own gaps do not count as a sign.
    bool isGivenUp = isPaused() && kind != TAG_BLOCKS;
    for (const std::uint8_t other : {PROGRAM_BLOCKS, PARAMETER_BLOCKS, TAG_BLOCKS})
        isGivenUp |= other != kind && lists[other].isUnfinished();
    isGivenUp |= lacksImageParts && kind != COMMAND_PROJECT_IMAGE;
    return isGivenUp && isLoneTable(kind) && !isOfSeparateLink();
}

void StagedDownload::begin(const HostLink& link, DownloadBlock first) {
    // Must come before the first change, the owner's included. There is one saved state, so a
    // second beginning replaces it and the first can no longer be undone.
    before = *this;
    DownloadOwner::begin(link, first);
    hasSession = declaresModules = declaresBlock = false;
    lists.fill({});
    half.fill({});
    modules.state.fill(FamilyState::Awaited);
    modules.carried = false;
    programWords = 0;
    tags = 0;
    ulPgxOffset = 0;
    lacksImageParts = false;
    LS.given.reset();
    FS.given.reset();
    internalBools.given.reset();
    keepLD.reset();
    keepFD.reset();
    keepB.reset();
    // Runs just while the mask is marked as lacking. The mark is cleared after the loop, and later
    // beginnings keep the mask they find.
    for (std::size_t group = 0; lacksPointMask && group < NUM_LOCAL_GROUPS; ++group)
        aucRetainPointMask[group] = IOSPointsOfLadder(group);
    lacksPointMask = false;
    sPoint = nvol1131.sPoint;
    ucMaxRack = nvol1131.sVar1131.ucMaxRackActive;
    forEachTable(*this, [](const auto& inForce, auto& copy) { copy = inForce; });
}

void StagedDownload::undoBeginning() {
    *this = before;
}

/// The modules stay: a family is replaced or emptied by its own command.
void StagedDownload::beginSession(const HostLink& link) {
    // Has to come first, as it copies the tables in force over the fields that are emptied below
    // and clears both flags set next.
    begin(link, {DOWNLOAD_SESSION, 0});
    hasSession = declaresModules = true;
    aucRetainPointMask.fill(0);
    for (std::size_t group = 0; group < NUM_LOCAL_GROUPS; ++group)
        sPoint[group].configured = FLAG_OFF;
    ucMaxRack = 0;
    uiBoolRetentive.fill(NO_INDEX);

    uiLongRangeS = uiLongRangeD = uiFloatRangeS = uiFloatRangeD = 0;
    uiRangeBoolUser = uiRangeBoolFFB = uiRangeBoolFunction = uiRangeBoolTemp = 0;
    uiBRetainEnd = FIRST_TEMPORARY_BOOL - 1;
    ulNumLS = ulNumFS = 0;

    // An address finds its entry in a Modbus map at address + 1. The modules that stay are counted
    // at the end.
    static_cast<SModuleCounts&>(*this) = {};
    // Address 0 finds entry 1, so entry 0 belongs to no address and a map without addresses still
    // counts 1.
    uiNumModbusDI = uiNumModbusDO = uiNumModbusAI = uiNumModbusAO = 1;
}

// Brings the staged value in line with one a host has written. It is read from the data area, not
// from the datum, so the write must be done before this call.
void StagedDownload::noteHostsValue(const Datum& datum) {
    if (state() != DownloadState::Committed || !isOfSameProject() ||
        !isInArea(datum.kind, datum.index))
        return;
    if (datum.kind == DATA_LS)
        LS.value[datum.index] = nvol1131.LS[datum.index];
    if (datum.kind == DATA_FS)
        FS.value[datum.index] = nvol1131.FS[datum.index];
    if (datum.kind == DATA_BOOL)
        internalBools.value[datum.index] = nvol1131.B[datum.index];
}

void StagedDownload::putInForce(std::uint8_t table) {
    const bool isImage = table == COMMAND_PROJECT_IMAGE, isTags = table == TAG_BLOCKS;
    if ((isImage && lacksImageParts) || (isTags && lists[TAG_BLOCKS].isUnfinished()))
        return;
    be32& imageSize = nvol1131.sVar1131.ulPgxSize;
    // Size 0 stands while the bytes are a mix of the old and the new image. The real size follows
    // after orderStores(), so it cannot reach memory ahead of the bytes it describes.
    if (isImage)
        imageSize = 0; // the power may fail meanwhile
    forEachLoneTable(*this, [&](std::uint8_t kind, auto& inForce, const auto& brought) {
        if (kind == table)
            inForce = brought;
    });
    bsp::orderStores();
    if (isImage)
        imageSize = ulPgxSize;
    if (isTags)
        tagsReplaced();
}

bool StagedDownload::isOfSameProject() const {
    return std::ranges::equal(aucIdentity, nvol1131.sVar1131.aucIdentity);
}

void StagedDownload::putInForce() {
    forEachTable(*this, [](auto& inForce, const auto& brought) { inForce = brought; });
    // Of a point, input and configured alone come from the download; its other members keep what
    // they have in nvol1131.
    for (std::size_t group = 0; group < sPoint.size(); ++group) {
        nvol1131.sPoint[group].input = sPoint[group].input;
        nvol1131.sPoint[group].configured = sPoint[group].configured;
    }
}

} // namespace ladder
