// Making, restarting and deleting block instances.
//
// The areas of an instance are complete before its slot's type says that there is one, and are
// given back after it says that there is none. What a kill in between leaves on the non-volatile
// heap is swept at the next start: the blocks are the heap's only users.

#include "channels/RackClient.h"
#include "framework/InternalLinks.h"
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <blocks/FBAccess.h>
#include <blocks/LadderBlock.h>
#include <blocks/Mirrored.h>
#include <blocks/ModbusBlocks.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>
#include <rackio/Downloads.h>

namespace blocks {

NV_MIRRORED BlockInfoStatic sBlockInfoStatic[BLOCK_SLOTS];
NV_COLDZ BlockInfoNonStatic sBlockInfoNonStatic[BLOCK_SLOTS];
NV_GLOBAL_STATIC std::uint8_t ucHC_position;
NV_GLOBAL_STATIC SNumIO sFfbNumIO;

std::bitset<BLOCK_SLOTS> restartedSlots;
std::uint8_t ucNeedTransfNVGStat = 0;

namespace {

void findHcBlock() {
    const auto hc = std::ranges::find(sBlockInfoStatic, HC_TYPE, &BlockInfoStatic::type);
    ucHC_position = hc == std::end(sBlockInfoStatic)
                        ? std::uint8_t{255}
                        : static_cast<std::uint8_t>(hc - std::begin(sBlockInfoStatic));
}

/// Sets the slot's type, after all that was stored before and before all that follows.
void setType(std::uint8_t slot, std::uint8_t type) {
    bsp::orderStores();
    sBlockInfoStatic[slot].type = type;
    bsp::orderStores();
    findHcBlock();
}

/// Gives the memory of a slot back that holds no instance.
void freeAreas(std::uint8_t slot) {
    freeX(sBlockInfoStatic[slot].staticArea.get());
    freeX(sBlockInfoStatic[slot].links.get());
    freeX(sBlockInfoNonStatic[slot].dynamicArea.get());
    sBlockInfoStatic[slot] = {};
    sBlockInfoNonStatic[slot] = {};
}

/// While the block is still there: a kill in between must not leave it known to them.
void letOthersForget(std::uint8_t slot) {
    for (std::uint8_t other = 0; other < BLOCK_SLOTS; ++other)
        if (isOccupied(other) && blockAt(other).type.forget)
            blockAt(other).type.forget(blockAt(other), slot);
}

void drop(std::uint8_t slot) {
    setType(slot, FREE_SLOT);
    freeAreas(slot);
}

std::uint8_t typeOfItem(std::uint32_t ddItem) {
    for (std::uint8_t number = 1; const BlockType* type = FunctionInfoAccess(number); ++number)
        if (type->ddItem == ddItem)
            return number;
    return FREE_SLOT;
}

/// A free slot for an instance of the type, or NO_SLOT.
std::uint8_t chooseSlot(std::uint8_t number, const BlockType& type) {
    const auto instances = std::ranges::count(sBlockInfoStatic, number, &BlockInfoStatic::type);
    if (type.maximum != NO_LIMIT && instances >= type.maximum)
        return NO_SLOT;
    // Only the last slot has the indexes that a flexible block needs.
    if (type.blockClass == BlockClass::FlexFB)
        return isOccupied(LADDER_BLOCK_SLOT) ? NO_SLOT : LADDER_BLOCK_SLOT;
    const std::uint8_t end = isLadderBlockDeclared() ? LADDER_BLOCK_SLOT : BLOCK_SLOTS;
    for (std::uint8_t slot = 0; slot < end; ++slot)
        if (!isOccupied(slot))
            return slot;
    return NO_SLOT;
}

/// Of a flexible block, as many as it can ever be given.
std::uint16_t numberOfInputs(const BlockType& type) {
    if (type.blockClass == BlockClass::FlexFB)
        return MOST_LADDER_PARAMETERS;
    std::uint16_t inputs = 0;
    for (std::uint16_t i = 0; const Parameter* parameter = type.find(i); ++i)
        inputs += parameter->role == Role::Input;
    return inputs;
}

bool allocateAreas(std::uint8_t slot, const BlockType& type) {
    BlockInfoStatic& info = sBlockInfoStatic[slot];
    const std::uint16_t inputs = numberOfInputs(type);
    info = {.type = FREE_SLOT,
            .staticSize = type.staticSize,
            .dynamicSize = type.dynamicSize,
            .staticArea = static_cast<BlockStatic*>(mallocX(type.staticSize)),
            .numberOfLinks = 0,
            .roomForLinks = inputs,
            .links = static_cast<InternalLink*>(inputs ? mallocX(inputs * sizeof(InternalLink))
                                                       : nullptr)};
    sBlockInfoNonStatic[slot] = {.dynamicArea =
                                     static_cast<BlockDynamic*>(mallocX(type.dynamicSize)),
                                 .staticChanged = 0,
                                 .busy = 0};
    return info.staticArea && sBlockInfoNonStatic[slot].dynamicArea && (info.links || inputs == 0);
}

/// Whether a kept instance is of a type of this program, with the areas that this program gives it.
bool isUsable(std::uint8_t slot) {
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    const BlockType* type = FunctionInfoAccess(info.type);
    return type && type->dynamicSize != 0 && info.dynamicSize == type->dynamicSize &&
           info.staticSize == type->staticSize && info.staticArea &&
           sBlockInfoNonStatic[slot].dynamicArea;
}

/// Starts a kept instance with what it was set to. One that is damaged only lets go of what it
/// holds.
bool powerUp(const Block& block) {
    const bool damaged = block.type.isDamaged && block.type.isDamaged(block);
    block.type.init(block, damaged ? FBInitKind::Delete : FBInitKind::PowerUp);
    return !damaged;
}

/// Frees what a kill left behind that was neither an instance's any more nor yet.
void sweepHeap() {
    std::array<HeapXAddress, 3 * BLOCK_SLOTS> used{};
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot)) {
            used[3 * slot] = sBlockInfoStatic[slot].staticArea.address();
            used[3 * slot + 1] = sBlockInfoStatic[slot].links.address();
            used[3 * slot + 2] = sBlockInfoNonStatic[slot].dynamicArea.address();
        }
    keepInHeapX(used);
}

} // namespace

std::optional<std::uint8_t> FBInstantiate(std::uint32_t ddItem) {
    const std::uint8_t number = typeOfItem(ddItem);
    const BlockType& type = *FunctionInfoAccess(number);
    if (type.dynamicSize == 0)
        return std::nullopt;
    const std::uint8_t slot = chooseSlot(number, type);
    if (slot == NO_SLOT)
        return std::nullopt;
    if (!allocateAreas(slot, type)) {
        freeAreas(slot);
        return std::nullopt;
    }
    type.init(
        {type, slot, *sBlockInfoStatic[slot].staticArea, *sBlockInfoNonStatic[slot].dynamicArea},
        FBInitKind::New);
    setType(slot, number);
    return slot;
}

Deletion FBDelete(std::uint8_t slot) {
    if (!isOccupied(slot))
        return Deletion::FreeSlot;
    if (sBlockInfoStatic[slot].type == RESOURCE_TYPE)
        return Deletion::ResourceBlock;
    const Block block = blockAt(slot);
    if (block.staticArea.mode.actual != OOS || sBlockInfoNonStatic[slot].busy)
        return Deletion::NotOutOfService;
    sBlockInfoNonStatic[slot].busy = 1; // nobody uses it while it gives back what it holds
    block.type.init(block, FBInitKind::Delete);
    if (DGB_INTLINK)
        UdpLogMsg("Del - Block Type=%d pvLinkArea=%x", slot,
                  sBlockInfoStatic[slot].links.address());
    letOthersForget(slot);
    drop(slot);
    return Deletion::Done;
}

// --- copies of the partner's instances -----------------------------------------------------------

BlockAreas areasOf(std::uint8_t slot) {
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    return {{reinterpret_cast<std::uint8_t*>(info.staticArea.get()), info.staticSize},
            {reinterpret_cast<std::uint8_t*>(sBlockInfoNonStatic[slot].dynamicArea.get()),
             info.dynamicSize}};
}

bool hasApplication() {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && blockAt(slot).type.atFirstStart == 0)
            return true;
    return false;
}

void dropCopies() {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        while (sBlockInfoNonStatic[slot].busy)
            RTOS_Sleep(1);
        if (isOccupied(slot) && sBlockInfoStatic[slot].type != RESOURCE_TYPE)
            drop(slot);
    }
}

bool takeCopy(const BlockCopy& copy) {
    const bool isNew = !isOccupied(copy.slot);
    if (!isNew && sBlockInfoStatic[copy.slot].type != copy.type)
        return false;
    if (isNew && !allocateAreas(copy.slot, *FunctionInfoAccess(copy.type))) {
        freeAreas(copy.slot);
        return false;
    }
    const BlockAreas areas = areasOf(copy.slot);
    std::ranges::copy(copy.staticArea, areas.staticArea.begin());
    std::ranges::copy(copy.dynamicArea, areas.dynamicArea.begin());
    if (isNew)
        setType(copy.slot, copy.type);
    restartedSlots.reset(copy.slot);
    if (copy.type == RESOURCE_TYPE)
        publishResource();
    return true;
}

void globalsWereCopied() {
    findHcBlock();
    if (ucMBCFBlkPos == 0)
        modbusSide.mbcfDeleted();
}

// --- starts --------------------------------------------------------------------------------------

bool FBFirstTime() {
    const RackStart start;
    initHeapX();
    std::ranges::fill(sBlockInfoStatic, BlockInfoStatic{});
    std::ranges::fill(sBlockInfoNonStatic, BlockInfoNonStatic{});
    findHcBlock();
    ucInitPrm = 0;
    for (std::uint8_t number = 1; const BlockType* type = FunctionInfoAccess(number); ++number) {
        for (int i = 0; i < type->atFirstStart; ++i) {
            if (!FBInstantiate(type->ddItem))
                return false;
            HrdwResetWatchDog();
        }
    }
    return true;
}

bool checkBlocks() {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && !isUsable(slot))
            return false;
    return isOccupied(0);
}

bool FBPowerUp() {
    const RackStart start;
    sweepHeap();
    findHcBlock();
    bool allStarted = true;
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        sBlockInfoNonStatic[slot].staticChanged = sBlockInfoNonStatic[slot].busy = 0;
        if (!isOccupied(slot))
            continue;
        const bool started = isUsable(slot) && powerUp(blockAt(slot));
        if (!started)
            drop(slot);
        restartedSlots[slot] = started;
        allStarted = allStarted && started;
    }
    return allStarted;
}

void FBResume() {
    distrustCircles();
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && blockAt(slot).type.resumed)
            blockAt(slot).type.resumed(blockAt(slot));
}

void FBDefault() {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot))
            blockAt(slot).type.init(blockAt(slot), FBInitKind::DefaultsKeepingHeader);
    // All were made with the INIT_PRM in force, which has a default too.
    ucInitPrm = 0;
    ucNeedTransfNVGStat = 1;
}

void FFBlocksCycle_1s_Routine() {
    if (IOSIsDownloading(IO_BLOCKS))
        TimerDownloadInProgress();
}

} // namespace blocks
