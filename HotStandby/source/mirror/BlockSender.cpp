// The ACTIVE's side of the block transfer. A message is built without a kernel call, so it shows
// one moment; only a block that was interrupted in its execution or a write is busy then.

#include "mirror/BlockTransfer.h"

#include "commands/Commands.h"
#include "link/Link.h"
#include "mirror/Diagnostics.h"
#include "mirror/Services.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Crc.h>
#include <blocks/Instances.h>
#include <blocks/Mirrored.h>
#include <blocks/Resource.h>
#include <bsp/KeptMemory.h>
#include <rackio/BlocksImage.h>
#include <rackio/Downloads.h>

#include <algorithm>
#include <bitset>
#include <optional>
#include <ranges>
#include <utility>

using namespace blocks;

namespace redund {
namespace {

constexpr std::uint32_t PAUSE_MS = 1000;
constexpr std::size_t VARIABLES_IN_MESSAGE =
    LONGEST_ITEM - sizeof(BlockMessageHead) - sizeof(VariablesHead);

TransferPhase ucTransfPhase = TransferPhase::Mirroring;
std::uint8_t uiActualBlockPosTransf = 0;  ///< the next slot to look at
std::optional<std::size_t> nextVariables; ///< offset, while the global variables are being sent
bool sentVariablesLast = false;
/// Blocks to be sent before the variables go again: writes without end must not starve them.
int blocksOwed = 0;
/// Of each static area as it was sent last; none: it has to go again. Blocks need not tell what
/// they change in theirs.
std::array<std::optional<std::uint32_t>, BLOCK_SLOTS> sentCrc;
RedTimer PauseTimer;
/// Of the settings among the variables, as the partner has them and as they are on their way.
std::optional<std::uint32_t> settingsSent, settingsUnderWay;
/// What a host has written and the message brings that was built last.
std::uint8_t bringsWritten = 0;
std::bitset<BLOCK_SLOTS> owedToSuccessor; ///< blocks that go once more before the roles change
bool bringsOwed = false;                  ///< that message brings one of them

auto occupiedSlots() {
    return std::views::iota(std::uint8_t{0}, BLOCK_SLOTS) | std::views::filter(isOccupied);
}

std::uint32_t crcOfStaticArea(std::uint8_t slot) {
    const Bytes area = areasOf(slot).staticArea;
    return crc32_calculate(area.data(), area.size());
}

/// By a host.
bool isWritten(std::uint8_t slot, std::uint8_t what) {
    return sBlockInfoNonStatic[slot].staticChanged & what;
}

bool hasStaticChange(std::uint8_t slot) {
    return isWritten(slot, WRITTEN_STATIC) || crcOfStaticArea(slot) != sentCrc[slot];
}

/// No resource travels that says that a download is under way.
bool takesTurn(std::uint8_t slot) {
    if (!isOccupied(slot) || sBlockInfoNonStatic[slot].busy)
        return false;
    return !blockAt(slot).type.tellsOfModule ||
           ((isWritten(slot, WRITTEN_VALUE) || hasStaticChange(slot)) &&
            !IOSIsDownloading(IO_BLOCKS));
}

/// One of the plant's, and not one that tells of the module or the pair.
bool isPlants(std::uint8_t slot) {
    const BlockType& type = blockAt(slot).type;
    return !type.tellsOfModule && !type.executesOnStandby;
}

/// A block may have been deleted since it was noted.
bool isOwed(std::uint8_t slot) {
    return owedToSuccessor[slot] && isOccupied(slot);
}

bool someAreOwed() {
    return std::ranges::any_of(occupiedSlots(), isOwed);
}

void putAreas(ByteWriter& message, std::uint8_t slot, Storage storage) {
    const BlockAreas areas = areasOf(slot);
    if (storage == Storage::StaticAndDynamic) {
        message.bytes(areas.staticArea);
        sentCrc[slot] = crcOfStaticArea(slot);
    }
    message.bytes(areas.dynamicArea);
    BlockInfoNonStatic& info = sBlockInfoNonStatic[slot];
    bringsWritten |= info.staticChanged;
    if (info.busy)
        return;
    info.staticChanged = 0;
    bringsOwed |= owedToSuccessor[slot];
    owedToSuccessor.reset(slot);
}

void putHeads(ByteWriter& message, std::size_t number, std::uint8_t type = 0,
              Storage storage = Storage::None) {
    message.put(BlockMessageHead{BlockData::Blocks, ucTransfPhase})
        .put(BlocksHead{static_cast<std::uint16_t>(number), type, storage});
}

// --- the global variables ------------------------------------------------------------------------

/// Most of the variables are images of the rack, which never rest. The others follow from writes.
std::uint32_t crcOfSettings() {
    std::array<Bytes, 2> images{
        memoryOf(uImageIO),
        Bytes(BlocksRef::hartArea(0).bytes(), IO_HART_MODULES * IO_HART_SIZE),
    };
    std::ranges::sort(images, {}, &Bytes::data);
    const Bytes all = globalStaticVariables();
    const std::uint8_t* rest = all.data();
    std::uint32_t crc = 0;
    for (const Bytes image : images) {
        crc = crc32_buffer_update(rest, static_cast<std::size_t>(image.data() - rest), crc);
        rest = image.data() + image.size();
    }
    return crc32_buffer_update(rest, static_cast<std::size_t>(all.data() + all.size() - rest), crc);
}

/// A write from now on asks for them again.
void beginVariables() {
    nextVariables = 0;
    settingsUnderWay = crcOfSettings();
    ucNeedTransfNVGStat = 0;
    blocksOwed = ucTransfPhase == TransferPhase::Mirroring
                     ? static_cast<int>(std::ranges::count_if(occupiedSlots(), takesTurn))
                     : 0;
}

void sendVariables(ByteWriter& message) {
    const Bytes rest = globalStaticVariables().subspan(*nextVariables);
    const Bytes part = rest.first(std::min(rest.size(), VARIABLES_IN_MESSAGE));
    message.put(BlockMessageHead{BlockData::StaticVariables, ucTransfPhase})
        .put(VariablesHead{BlockData::StaticVariables, static_cast<std::uint32_t>(*nextVariables),
                           static_cast<std::uint32_t>(part.size())})
        .bytes(part);
    ucUpdFinished = ucTransfPhase == TransferPhase::Mirroring;
    *nextVariables += part.size();
    if (part.size() < rest.size())
        return;
    nextVariables.reset();
    bringsWritten = settingsSent != settingsUnderWay ? WRITTEN_STATIC : 0;
    settingsSent = settingsUnderWay;
    if (ucTransfPhase == TransferPhase::FullCopy)
        ucConFinished = FullCopy::LastMessage;
    ucTransfPhase = TransferPhase::Mirroring;
}

// --- the three phases ----------------------------------------------------------------------------

void sendList(ByteWriter& message) {
    putHeads(message, static_cast<std::size_t>(std::ranges::distance(occupiedSlots())));
    for (const std::uint8_t slot : occupiedSlots())
        message.put(be32{blockAt(slot).type.ddItem});
    ucTransfPhase = TransferPhase::FullCopy;
    PauseTimer.start();
}

void sendFullCopy(ByteWriter& message) {
    std::size_t length = sizeof(BlockMessageHead) + sizeof(BlocksHead), count = 0;
    std::uint8_t end = uiActualBlockPosTransf;
    for (; end < BLOCK_SLOTS; ++end) {
        if (!isOccupied(end))
            continue;
        const BlockInfoStatic& info = sBlockInfoStatic[end];
        length += sizeof(BlockEntry) + info.staticSize + info.dynamicSize;
        if (length >= LONGEST_ITEM)
            break;
        ++count;
    }
    putHeads(message, count);
    for (std::uint8_t slot = uiActualBlockPosTransf; slot < end; ++slot)
        if (isOccupied(slot))
            putAreas(message.put(BlockEntry{slot, sBlockInfoStatic[slot].type}), slot,
                     Storage::StaticAndDynamic);
    uiActualBlockPosTransf = end % BLOCK_SLOTS;
    PauseTimer.start();
    if (end == BLOCK_SLOTS)
        beginVariables();
}

std::optional<std::uint8_t> firstWritten(std::uint8_t what) {
    for (const std::uint8_t slot : occupiedSlots())
        if (isWritten(slot, what) && takesTurn(slot))
            return slot;
    return std::nullopt;
}

/// Every other message brings one that a host has written, if there is one: the others go on too.
/// Many hosts write values in every cycle. Those go ahead only where a change of roles waits.
std::optional<std::uint8_t> nextWritten() {
    static bool isTheirTurn = false;
    const bool onlyTheyAreLeft = switchOverWaits() && !someAreOwed();
    isTheirTurn = !isTheirTurn || onlyTheyAreLeft;
    if (!isTheirTurn)
        return std::nullopt;
    const std::optional<std::uint8_t> slot = firstWritten(WRITTEN_STATIC);
    return slot || !onlyTheyAreLeft ? slot : firstWritten(WRITTEN_VALUE);
}

std::optional<std::uint8_t> nextInRound() {
    blocksOwed = std::max(blocksOwed - 1, 0);
    const bool owedComeFirst = std::ranges::any_of(
        occupiedSlots(), [](std::uint8_t slot) { return isOwed(slot) && takesTurn(slot); });
    for (int tried = 0; tried < BLOCK_SLOTS; ++tried) {
        const std::uint8_t slot = uiActualBlockPosTransf;
        uiActualBlockPosTransf = static_cast<std::uint8_t>((slot + 1) % BLOCK_SLOTS);
        if (takesTurn(slot) && (isOwed(slot) || !owedComeFirst))
            return slot;
    }
    return std::nullopt;
}

bool areUnsent(std::uint8_t what) {
    return ((bringsWritten & what) && (dataSeg.inProgress() || sDBQueueTx.full())) ||
           std::ranges::any_of(occupiedSlots(),
                               [what](std::uint8_t slot) { return isWritten(slot, what); });
}

void sendNextBlock(ByteWriter& message) {
    const std::optional<std::uint8_t> written = nextWritten();
    if (const std::optional<std::uint8_t> slot = written ? written : nextInRound()) {
        const Storage storage =
            hasStaticChange(*slot) ? Storage::StaticAndDynamic : Storage::Dynamic;
        putHeads(message, *slot, sBlockInfoStatic[*slot].type, storage);
        putAreas(message, *slot, storage);
    } else {
        ++transferCounters.uiCntFblk_Er;
    }
    if (ucNeedTransfNVGStat && blocksOwed == 0)
        beginVariables();
    ucUpdFinished = !nextVariables;
}

} // namespace

FullCopy ucConFinished = FullCopy::UnderWay;
bool ucUpdFinished = false;

std::span<std::uint8_t> globalStaticVariables() {
    const std::span<std::byte> section = bsp::keptSection(".NVGStatVars");
    return {reinterpret_cast<std::uint8_t*>(section.data()), section.size()};
}

std::uint32_t CalculateCrcOverInstantiatedBlocks() {
    const auto count = static_cast<std::uint8_t>(std::ranges::distance(occupiedSlots()));
    std::uint32_t crc = crc32_byte_update(count, 0);
    const auto add = [&crc](const auto& field) {
        crc = crc32_buffer_update(&field, sizeof field, crc);
    };
    for (const std::uint8_t slot : occupiedSlots()) {
        const BlockHeader& header = blockAt(slot).staticArea.header;
        add(sBlockInfoStatic[slot].type);
        add(header.tag);
        add(header.ddMember);
        add(header.ddItem);
        add(header.profile);
    }
    return crc;
}

void TransfAppInit(TransferPhase phase) {
    ucTransfPhase = phase;
    uiActualBlockPosTransf = 0;
    nextVariables.reset();
    settingsSent.reset();
    blocksOwed = 0;
    owedToSuccessor.reset();
    ucNeedTransfNVGStat = phase == TransferPhase::List;
    markAllBlocksChanged();
    for (BlockInfoNonStatic& info : sBlockInfoNonStatic)
        info.staticChanged = 0;
    trace(DBG_FB_EVS, "TransfAppInit : ucAppMode = %s",
          phase == TransferPhase::List ? "FIRST_TIME_CONNECTING" : "JUST_UPDATING");
    trace(DBG_FB_EVS, "TransfAppInit : ulSizeOfNVGStatVars = %zu", globalStaticVariables().size());
}

bool blockMessageIsDue() {
    return ucTransfPhase != TransferPhase::FullCopy || nextVariables ||
           PauseTimer.timeout(PAUSE_MS);
}

void TransfAppSender(ByteWriter& message) {
    ucUpdFinished = bringsOwed = false;
    bringsWritten = 0;
    sentVariablesLast = nextVariables.has_value();
    if (nextVariables)
        sendVariables(message);
    else if (ucTransfPhase == TransferPhase::List)
        sendList(message);
    else if (ucTransfPhase == TransferPhase::FullCopy)
        sendFullCopy(message);
    else
        sendNextBlock(message);
}

void abandonBlockMessages() {
    // Before any block, or the partner would take the series for torn and ask for a full copy.
    if (nextVariables || (sentVariablesLast && dataSeg.inProgress()))
        nextVariables = 0;
    const std::uint8_t lost = std::exchange(bringsWritten, 0);
    if (lost && dataSeg.inProgress()) {
        settingsSent.reset();
        for (BlockInfoNonStatic& info : sBlockInfoNonStatic)
            info.staticChanged |= lost; // it is not known which one it was
    }
    sentVariablesLast = false;
    ucTransfPhase = TransferPhase::Mirroring;
}

bool hostsWritesAreUnsent() {
    const bool variables = ucNeedTransfNVGStat || nextVariables;
    return areUnsent(WRITTEN_STATIC) || (variables && settingsSent != crcOfSettings());
}

bool hostsValuesAreUnsent() {
    return areUnsent(WRITTEN_VALUE);
}

void sendAllBlocksOnce() {
    for (const std::uint8_t slot : occupiedSlots())
        owedToSuccessor[slot] = isPlants(slot);
}

bool allBlocksHaveGone() {
    return !someAreOwed() && !(bringsOwed && (dataSeg.inProgress() || sDBQueueTx.full()));
}

bool blocksAreUrgent() {
    return someAreOwed() ||
           (switchOverWaits() && (hostsWritesAreUnsent() || hostsValuesAreUnsent()));
}

void markAllBlocksChanged() {
    sentCrc.fill(std::nullopt);
}

} // namespace redund
