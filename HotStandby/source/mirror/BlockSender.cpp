// The ACTIVE's side of the block transfer. A message is built without a kernel call, so it shows
// one moment; only a block that was interrupted in its execution or a write is busy then.

#include "mirror/BlockTransfer.h"

#include "link/Link.h"
#include "mirror/Delivery.h"
#include "mirror/Diagnostics.h"
#include "mirror/Services.h"
#include "roles/HandOver.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Crc.h>
#include <Platform/Rtos.h>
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
constexpr std::uint32_t LOST_ON_MEDIUM = 2000; ///< ms: a dead one is used for little more than 1 s
constexpr std::size_t VARIABLES_IN_MESSAGE =
    LONGEST_ITEM - sizeof(BlockMessageHead) - sizeof(VariablesHead);

TransferPhase ucTransfPhase = TransferPhase::Mirroring;
std::uint8_t uiActualBlockPosTransf = 0;  ///< the next slot to look at
std::optional<std::size_t> nextVariables; ///< offset, while the global variables are being sent
bool sentVariablesLast = false;
/// Blocks to be sent before the variables go again: writes without end must not starve them.
int blocksOwed = 0;
std::bitset<BLOCK_SLOTS> staticAreasDue; ///< they go once more, changed or not
/// The CRC of each block's switches, modes and statuses, as they were sent last.
std::array<std::uint32_t, BLOCK_SLOTS> statesSent;
/// The tick at which each block was sent last.
std::array<std::uint32_t, BLOCK_SLOTS> sentAt;
std::uint32_t variablesCrc = 0; ///< of those of the series that have gone
/// The CRC of the settings among them, as the partner has them and as they are on their way.
std::optional<std::uint32_t> settingsSent, settingsUnderWay;
RedTimer PauseTimer;

auto occupiedSlots() {
    return std::views::iota(std::uint8_t{0}, BLOCK_SLOTS) | std::views::filter(isOccupied);
}

std::uint32_t crcOf(Bytes area) {
    return crc32_calculate(area.data(), area.size());
}

bool isState(std::uint8_t type) {
    return type == TYPE_BOOLEAN || type == TYPE_UNSIGNED8 || type == TYPE_BIT_STRING;
}

std::uint32_t crcOfStates(std::uint8_t slot) {
    const Block block = blockAt(slot);
    std::uint32_t crc = 0;
    for (std::uint16_t i = 0; i < block.type.numberOfParameters; ++i) {
        const Parameter* parameter = block.type.find(i);
        if (!parameter || parameter->isStatic || parameter->area == 0)
            continue;
        const DataType& type = *parameter->type;
        const std::uint8_t* place = parameter->place(block, i);
        if (type.elements.empty() && isState(static_cast<std::uint8_t>(type.index)))
            crc = crc32_buffer_update(place, type.size, crc);
        for (std::size_t n = 0; n < type.elements.size(); place += type.elements[n++])
            if (isState(type.elementTypes[n]))
                crc = crc32_buffer_update(place, type.elements[n], crc);
    }
    return crc;
}

/// A host has written something that the partner lacks.
bool isWritten(std::uint8_t slot) {
    return sBlockInfoNonStatic[slot].staticChanged != 0;
}

/// Blocks need not tell what they change in their static areas.
bool hasStaticChange(std::uint8_t slot) {
    return crcOf(areasOf(slot).staticArea) != delivered.blocks[slot].staticArea;
}

/// No resource travels that says that a download is under way.
bool takesTurn(std::uint8_t slot) {
    if (!isOccupied(slot) || sBlockInfoNonStatic[slot].busy)
        return false;
    return !blockAt(slot).type.tellsOfModule ||
           ((isWritten(slot) || staticAreasDue[slot] || hasStaticChange(slot)) &&
            !IOSIsDownloading(IO_BLOCKS));
}

/// Whether a change of roles would lose something of the block. Of its numbers the partner may have
/// those of the last round where the serial line alone is left: there a round takes a minute.
bool isMissed(std::uint8_t slot) {
    const BlockType& type = blockAt(slot).type;
    if (sBlockInfoNonStatic[slot].busy || isWritten(slot) || hasStaticChange(slot))
        return true;
    if (type.tellsOfModule || type.executesOnStandby)
        return false;
    return ucEthSync() ? crcOf(areasOf(slot).dynamicArea) != delivered.blocks[slot].dynamicArea
                       : crcOfStates(slot) != statesSent[slot];
}

void putAreas(ByteWriter& message, std::uint8_t slot, Storage storage) {
    BlockAreas areas = areasOf(slot);
    if (storage == Storage::StaticAndDynamic)
        staticAreasDue.reset(slot);
    else
        areas.staticArea = {};
    message.bytes(areas.staticArea).bytes(areas.dynamicArea);
    delivered.note(slot, areas.staticArea, areas.dynamicArea);
    statesSent[slot] = crcOfStates(slot);
    sentAt[slot] = RTOS_GetTicks();
    if (!sBlockInfoNonStatic[slot].busy)
        sBlockInfoNonStatic[slot].staticChanged = 0;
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

bool settingsAreMissed() {
    return (ucNeedTransfNVGStat || nextVariables) && settingsSent != crcOfSettings();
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
    variablesCrc =
        crc32_buffer_update(part.data(), part.size(), *nextVariables == 0 ? 0 : variablesCrc);
    ucUpdFinished = ucTransfPhase == TransferPhase::Mirroring;
    *nextVariables += part.size();
    if (part.size() < rest.size())
        return;
    nextVariables.reset();
    delivered.variables = variablesCrc;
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

/// A host has been told that its write is done, so that must soon outlive this module. The other
/// blocks go on in every other message, as some hosts write without end.
std::optional<std::uint8_t> nextWritten() {
    static bool hasJustGone = false;
    hasJustGone = !hasJustGone;
    if (hasJustGone)
        for (const std::uint8_t slot : occupiedSlots())
            if ((sBlockInfoNonStatic[slot].staticChanged & WRITTEN_STATIC) && takesTurn(slot))
                return slot;
    hasJustGone = false;
    return std::nullopt;
}

std::optional<std::uint8_t> nextInRound() {
    blocksOwed = std::max(blocksOwed - 1, 0);
    for (int tried = 0; tried < BLOCK_SLOTS; ++tried) {
        const std::uint8_t slot = uiActualBlockPosTransf;
        uiActualBlockPosTransf = static_cast<std::uint8_t>((slot + 1) % BLOCK_SLOTS);
        if (takesTurn(slot) && (!isHandingOver() || isMissed(slot)))
            return slot;
    }
    return std::nullopt;
}

void sendNextBlock(ByteWriter& message) {
    const std::optional<std::uint8_t> written = nextWritten();
    if (const std::optional<std::uint8_t> slot = written ? written : nextInRound()) {
        const Storage storage = staticAreasDue[*slot] || hasStaticChange(*slot)
                                    ? Storage::StaticAndDynamic
                                    : Storage::Dynamic;
        putHeads(message, *slot, sBlockInfoStatic[*slot].type, storage);
        putAreas(message, *slot, storage);
    } else {
        ++transferCounters.uiCntFblk_Er;
    }
    if (isHandingOver() ? message.size() == 0 && settingsAreMissed()
                        : ucNeedTransfNVGStat && blocksOwed == 0)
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
    if (phase == TransferPhase::List)
        delivered.blocks = {};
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
    ucUpdFinished = false;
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
    // The series begins anew before any block goes, or the partner would take it for torn and ask
    // for a full copy.
    if (nextVariables || (sentVariablesLast && dataSeg.inProgress()))
        nextVariables = 0;
    if (dataSeg.inProgress())
        delivered.blocks = {}; // it is not known which one it was
    sentVariablesLast = false;
    ucTransfPhase = TransferPhase::Mirroring;
}

bool blocksAreDelivered() {
    return !dataSeg.inProgress() && !sDBQueueTx.full() && !settingsAreMissed() &&
           std::ranges::none_of(occupiedSlots(), isMissed);
}

void mediumHasChanged() {
    if (!isActive())
        return; // the account is of what has arrived
    for (const std::uint8_t slot : occupiedSlots())
        if (RTOS_GetTicks() - sentAt[slot] < LOST_ON_MEDIUM)
            delivered.blocks[slot] = {};
}

void forgetDelivery() {
    delivered = {};
    settingsSent.reset();
    ucNeedTransfNVGStat = 1;
}

void markAllBlocksChanged() {
    staticAreasDue.set();
}

} // namespace redund
