// A module for KeptBlocksTest to kill: it starts as the module does, checks that every block it
// finds is a whole one, and then makes, links, executes and deletes blocks of every type until it
// is killed.
//
//     kept_blocks DIRECTORY blocks

#include "support/LivelyBlock.h"
#include <KeptProgram.h>
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <bsp/Settings.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <cstdio>
#include <random>
#include <string>

namespace {

// Counts the starts whose checks passed. It seeds the random choices, so that one life does not
// repeat the course of the last.
NV_COLDZ std::uint32_t lives;
NV_COLDZ std::uint8_t isNamed[BLOCK_SLOTS]; ///< the block has its tag
NV_COLDZ std::uint32_t emptyHeap;           ///< free room beside the first instances

using ::require;
void require(bool holds, const char* what, int slot) {
    if (!holds)
        std::printf("in slot %d: ", slot);
    require(holds, what);
}

Text<32> tagOf(std::uint8_t slot) {
    return Text<32>::of("FB-" + std::to_string(slot));
}

// The signature is written last: a process killed during its first start leaves none, and the next
// one erases the memory and begins again. With a valid signature the heap and the blocks are
// checked before FBPowerUp works with them.
void start() {
    IMBInit();
    if (HrdwVerifyNVRamSignature() != NvRamState::Valid) {
        HrdwEraseNVRam();
        redundancy().RedundancyFirstStartUp();
        IOSInitPointerMioAreas(StartKind::Cold);
        require(FBFirstTime(), "no first instances");
        emptyHeap = static_cast<std::uint32_t>(get_heap_X_available());
        HrdwWriteNVRamSignature();
        return;
    }
    redundancy().RedundancyNotFirstStartUp();
    IOSInitPointerMioAreas(StartKind::Warm);
    require(checkHeapX() && checkBlocks(), "damaged memory");
    require(FBPowerUp(), "a block did not start");
}

// The barriers keep the flag in step with what it tells of. A tag is stored before its flag is
// set, and a flag is cleared before the deletion begins, so a kill in between leaves a block
// without a flag, whose tag is not compared.
void name(std::uint8_t slot, bool named) {
    bsp::orderStores();
    isNamed[slot] = named;
    bsp::orderStores();
}

void setTarget(std::uint8_t slot, std::uint8_t target) {
    writeParameter(slot, blockAt(slot).type.indexOf(names::MODE_BLK), 1, bits8{target});
}

/// Deletes a block, unless it is one of the first instances.
bool remove(std::uint8_t slot) {
    if (!isOccupied(slot) || blockAt(slot).type.atFirstStart)
        return true;
    name(slot, false);
    setTarget(slot, OOS);
    return FBDelete(slot) == Deletion::Done;
}

void checkAndDelete(std::uint8_t slot) {
    if (!isOccupied(slot))
        return;
    const BlockStatic& s = blockAt(slot).staticArea;
    const BlockType& type = blockAt(slot).type;
    require(!isNamed[slot] || s.header.tag.characters == tagOf(slot).characters, "a lost tag",
            slot);
    // The views of neighbouring slots start 6 apart: at 20053 for slot 1 and at 20059 for slot 2.
    require(s.header.ddItem == type.ddItem &&
                s.header.numberOfParameters >= type.numberOfParameters &&
                s.header.startOfViews == 20047u + 6u * slot && (s.mode.permitted & AUTO),
            "a half-made block", slot);
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    require(info.numberOfLinks <= info.roomForLinks, "too many links", slot);
    require(remove(slot), "a block that stays", slot);
}

// Runs until the process is killed, at whatever step that may be. The seed makes the choices of
// one life repeatable.
[[noreturn]] void useBlocks() {
    std::minstd_rand random(lives);
    const auto anySlot = [&random] { return static_cast<std::uint8_t>(1 + random() % 98); };
    const auto anyParameter = [&random](std::uint8_t slot) {
        return FbsGetIdxFromPosAndRelIdx(slot, static_cast<std::uint16_t>(random() % 30));
    };
    const auto types = builtTypes();
    for (;;) {
        const BlockType& type = *FunctionInfoAccess(types[random() % types.size()]);
        // One turn in three deletes, the others make a block of a random type; a turn in which
        // FBInstantiate makes none is no failure.
        if (random() % 3 == 0) {
            remove(anySlot());
        } else if (const std::optional made = FBInstantiate(type.ddItem)) {
            const std::uint8_t slot = *made;
            blockAt(slot).staticArea.header.tag = tagOf(slot);
            name(slot, true);
            // Both ends are random, and the answers are not looked at: what counts is the state
            // that the links leave for the next start.
            for (int i = 0; i < 20; ++i)
                AddInternalLink(anyParameter(slot), anyParameter(anySlot()));
            setTarget(slot, AUTO);
        }
        FbkApExecuteFunctionBlock(anySlot());
        if (random() % 20 == 0)
            FBDefault();
    }
}

} // namespace

int main(int, char** arguments) {
    processor::Visitor visitor("Module", 16);
    attachDirectory(arguments[1]);
    settings::set("rack", arguments[1] + std::string("/rack"));
    start();
    // With the blocks deleted down to the first instances, the heap must have exactly the room it
    // had beside them. Memory that a kill left with no owner shows here.
    for (std::uint8_t slot = 1; slot < BLOCK_SLOTS; ++slot)
        checkAndDelete(slot);
    require(get_heap_X_available() == emptyHeap, "lost memory");
    // Counted after the checks, so that the number reported tells of starts that passed.
    ++lives;
    sayReady(lives, lives);
    useBlocks();
}
