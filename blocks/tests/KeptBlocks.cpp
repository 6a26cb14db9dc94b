// A module for KeptBlocksTest to kill: it starts as the module does, checks that every block it
// finds is a whole one, and then makes, links and deletes blocks until it is killed.
//
//     kept_blocks DIRECTORY blocks

#include <KeptProgram.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>

#include <cstdio>
#include <random>
#include <string>

using namespace blocks;

namespace {

constexpr std::uint32_t PID = 0x800202B0;
constexpr std::uint16_t IN = 15, OUT = 9;

NV_COLDZ std::uint32_t lives;
NV_COLDZ std::uint8_t isNamed[BLOCK_SLOTS]; ///< the block has its tag
NV_COLDZ std::uint32_t emptyHeap;           ///< free room beside the resource block

using ::require;
void require(bool holds, const char* what, int slot) {
    if (!holds)
        std::printf("in slot %d: ", slot);
    require(holds, what);
}

Text<32> tagOf(std::uint8_t slot) {
    return Text<32>::of("PID-" + std::to_string(slot));
}

void start() {
    if (HrdwVerifyNVRamSignature() != NvRamState::Valid) {
        HrdwEraseNVRam();
        RedundancyFirstStartUp();
        require(FBFirstTime(), "no first instances");
        emptyHeap = static_cast<std::uint32_t>(get_heap_X_available());
        HrdwWriteNVRamSignature();
        return;
    }
    RedundancyNotFirstStartUp();
    require(checkHeapX() && checkBlocks(), "damaged memory");
    require(FBPowerUp() == 0, "a block did not start");
}

void checkAndDelete(std::uint8_t slot) {
    if (!isOccupied(slot))
        return;
    const BlockStatic& s = blockAt(slot).staticArea;
    require(!isNamed[slot] || s.header.tag.characters == tagOf(slot).characters, "a lost tag",
            slot);
    require(s.header.ddItem == PID && s.header.numberOfParameters == 66 &&
                s.header.startOfViews == 20047u + 6u * slot && (s.mode.permitted & AUTO),
            "a half-made block", slot);
    const BlockInfoStatic& info = sBlockInfoStatic[slot];
    require(info.numberOfLinks <= info.roomForLinks, "too many links", slot);
    isNamed[slot] = false;
    require(FBDelete(slot) == 0, "a block that stays", slot);
}

void name(std::uint8_t slot, bool named) {
    bsp::orderStores();
    isNamed[slot] = named;
    bsp::orderStores();
}

[[noreturn]] void useBlocks() {
    std::minstd_rand random(lives);
    const auto anySlot = [&random] { return static_cast<std::uint8_t>(1 + random() % 98); };
    for (;;) {
        if (random() % 3 == 0) {
            const std::uint8_t slot = anySlot();
            name(slot, false);
            FBDelete(slot);
        } else if (const std::uint8_t slot = FBInstantiate(PID); slot != 255) {
            blockAt(slot).staticArea.header.tag = tagOf(slot);
            name(slot, true);
            AddInternalLink(FbsGetIdxFromPosAndRelIdx(slot, IN),
                            FbsGetIdxFromPosAndRelIdx(anySlot(), OUT));
        }
        if (random() % 20 == 0)
            FBDefault();
    }
}

} // namespace

int main(int, char** arguments) {
    processor::Visitor visitor("Module", 16);
    attachDirectory(arguments[1]);
    start();
    for (std::uint8_t slot = 1; slot < BLOCK_SLOTS; ++slot)
        checkAndDelete(slot);
    require(get_heap_X_available() == emptyHeap, "lost memory");
    ++lives;
    sayReady(lives, lives);
    useBlocks();
}
