// The schedule executes a block and feeds its inputs by short ways of its own. They must leave
// every block exactly as the requests do that everyone makes: a read of each output, a write of the
// input as a link, and an execution.
//
// All function blocks stand in chains, linked at random, while hosts write, lock and delete. With
// --gtest_repeat each round draws anew.

#include "LivelyBlock.h"
#include "RackBlocks.h"
#include <APShell/Links.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>

#include <bitset>
#include <random>

namespace {

using Bytes = LivelyBlock::Bytes;

// The clock that the blocks see through ReadAppTime. Only the constructor and act change it, so
// both runs of the test see the same times.
std::uint64_t applicationTime;

/// The other types show the device, in which time passes.
bool isFunctionBlock(const BlockType& type) {
    return type.blockClass == BlockClass::FBFree || type.blockClass == BlockClass::FBIo;
}

/// The areas of all blocks, by their slots.
std::vector<Bytes> memoryOfBlocks() {
    std::vector<Bytes> areas;
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        // An empty slot is represented by the areas of slot 0. The list thus has an entry for
        // every slot, and its index is the slot number.
        const Block block = blockAt(isOccupied(slot) ? slot : std::uint8_t{0});
        const auto* s = reinterpret_cast<const std::uint8_t*>(&block.staticArea);
        const auto* d = reinterpret_cast<const std::uint8_t*>(&block.dynamicArea);
        // The static area comes first and the dynamic one is appended. In a reported difference, a
        // byte offset from staticSize on therefore lies in the dynamic area.
        areas.emplace_back(s, s + block.type.staticSize)
            .insert(areas.back().end(), d, d + block.type.dynamicSize);
    }
    return areas;
}

// Goes through the whole link table and serves the local links that end in this block: reads the
// source as a host would and writes the result as a linked value.
void feedByRequests(std::uint8_t slot) {
    for (const LinkObject& link : asLinkObject) {
        const auto source = static_cast<std::uint16_t>(link.localIndex);
        const auto input = static_cast<std::uint16_t>(link.remoteIndex);
        if (link.service != LinkService::Local || FbsGetBlockPos(input) != slot)
            continue;
        // Room for the longest value expected; afterwards cut to the length that was really read.
        // An empty result means that there is nothing to pass on, and the input keeps its value.
        Bytes value(300);
        value.resize(
            readParameter(FbsGetBlockPos(source), FbsGetRelativeIndex(source), SUB_WHOLE, value)
                .size());
        if (!value.empty())
            writeLinkedValue(slot, FbsGetRelativeIndex(input), value);
    }
}

void executeByRequests(std::uint8_t slot) {
    // Follows the chain from block to block. act() joins blocks at random, so a chain may run in a
    // circle; the bitset ends it at the first block met again, and an empty slot ends it too.
    for (std::bitset<BLOCK_SLOTS> executed; isOccupied(slot) && !executed[slot];) {
        executed.set(slot);
        FbkApExecuteFunctionBlock(255); // the links that have changed
        feedByRequests(slot);
        // executeBlock gives the index of the next block in the chain, which is turned back into a
        // slot here.
        slot = FbsGetBlockPos(executeBlock(blockAt(slot)));
    }
}

// A set of function blocks whose treatment depends on the seed alone. Two objects with the same
// seed draw the same numbers as long as their blocks behave alike, so every draw must come from
// _random and in a fixed order.
class LinkedBlocks : BlocksOnRack {
public:
    explicit LinkedBlocks(unsigned seed) : _random(seed) {
        applicationTime = 0;
        shellSide.ReadAppTime = [] { return applicationTime; };
        std::ranges::fill(asLinkObject, LinkObject{});
        // The link table was cleared directly and not by a write request, so the change is
        // announced by hand.
        ucUpdateFbInfo = 1;
        startScan();
        for (const std::uint8_t number : builtTypes())
            if (isFunctionBlock(*FunctionInfoAccess(number)))
                _blocks.emplace_back(number);
        // These go to random places among 150, so later links may replace earlier ones.
        for (int i = 0; i < 100; ++i)
            link();
    }

    /// What happens between two macrocycles.
    void act() {
        applicationTime += 32000;
        constexpr std::uint8_t TARGETS[] = {AUTO, AUTO | CAS, AUTO | RCAS, MAN, OOS};
        const LivelyBlock& block = any();
        // The block may have been deleted by an earlier call; its entry in _blocks stays, and this
        // macrocycle then passes without a change.
        if (!isOccupied(block.slot))
            return;
        // Of twelve equally likely numbers, 7 to 11 fall to the default, so writing a parameter is
        // the most frequent act.
        switch (below(12)) {
        case 0:
            return link();
        case 1:
            sRsPrmUsed.writeLock = below(2) ? LOCKED : UNLOCKED;
            return;
        case 2:
            sRsPrmUsed.faultState = below(2) ? FAULT_STATE_SET : FAULT_STATE_CLEAR;
            return;
        case 3: // the next block of its chain
            blockAt(block.slot).staticArea.header.nextBlock =
                FbsGetIdxFromPosAndRelIdx(any().slot, 0);
            return;
        case 4:
            // Deletes in one of ten cases only, so that enough blocks remain over the macrocycles.
            // The update is announced even if nothing was deleted.
            if (below(10) == 0)
                FBDelete(block.slot);
            ucUpdateFbInfo = 1;
            return;
        case 5:
        case 6:
            return block.setTarget(TARGETS[below(std::size(TARGETS))]);
        default:
            writeAny(block);
        }
    }

    template <typename Execute>
    void run(Execute execute) {
        for (const LivelyBlock& block : _blocks)
            execute(block.slot);
    }

private:
    // limit must not be 0. The plain remainder is used because the results of the standard
    // distributions differ between libraries, while those of mt19937 are fixed.
    std::uint32_t below(std::uint32_t limit) {
        return static_cast<std::uint32_t>(_random() % limit);
    }
    const LivelyBlock& any() { return _blocks[below(static_cast<std::uint32_t>(_blocks.size()))]; }
    std::uint16_t anyParameter(const LivelyBlock& block) {
        return static_cast<std::uint16_t>(below(block.type.numberOfParameters));
    }

    /// Mostly between an output and an input of one type, but hosts may link anything.
    void link() {
        const bool sound = below(10) != 0;
        // Draws until a pair fits. A sound link needs an output, an input and the same type; if
        // 1000 attempts find none, no link is written.
        for (int attempt = 0; attempt < 1000; ++attempt) {
            const LivelyBlock &from = any(), &to = any();
            const std::uint16_t out = anyParameter(from), in = anyParameter(to);
            const Parameter &output = *from.type.find(out), &input = *to.type.find(in);
            if (sound && (output.role != Role::Output || input.role != Role::Input ||
                          input.type != output.type))
                continue;
            const LinkObject link{.localIndex = FbsGetIdxFromPosAndRelIdx(from.slot, out),
                                  .remoteIndex = FbsGetIdxFromPosAndRelIdx(to.slot, in),
                                  .service = LinkService::Local};
            FBWriteLinkObject(static_cast<std::uint16_t>(FIRST_LINK_INDEX + below(150)), SUB_WHOLE,
                              memoryOf(link));
            return;
        }
    }

    // A value with status gets any status and a number from 0 to 199. In another dynamic parameter
    // one byte becomes 0 to 3. Other static parameters are written with the value they have.
    void writeAny(const LivelyBlock& block) {
        const std::uint16_t index = anyParameter(block);
        const Parameter& parameter = *block.type.find(index);
        Bytes value = block.read(index);
        if (value.size() == sizeof(FloatStatus))
            value = LivelyBlock::bytes(
                FloatStatus{static_cast<std::uint8_t>(_random()), static_cast<float>(below(200))});
        else if (!parameter.isStatic && !value.empty())
            value[below(static_cast<std::uint32_t>(value.size()))] =
                static_cast<std::uint8_t>(below(4));
        block.write(index, SUB_WHOLE, value);
    }

    std::mt19937 _random;
    std::vector<LivelyBlock> _blocks;
};

TEST(LinkedBlocksTest, TheScheduleLeavesThemAsRequestsDo) {
    static unsigned seed = 0;
    ++seed;
    constexpr int MACROCYCLES = 400;
    std::vector<std::vector<Bytes>> expected;
    {
        // The inner scope ends the first set of blocks before the second is made, as both use the
        // same slots, link table and shell.
        LinkedBlocks blocks(seed);
        for (int i = 0; i < MACROCYCLES; ++i) {
            blocks.act();
            blocks.run(executeByRequests);
            expected.push_back(memoryOfBlocks());
        }
    }
    LinkedBlocks blocks(seed);
    for (int i = 0; i < MACROCYCLES; ++i) {
        blocks.act();
        // The same acts as in the first run, but the schedule now feeds and executes. Memory is
        // compared after each macrocycle, so the first difference is reported close to its cause.
        blocks.run(FbkApExecuteFunctionBlock);
        const auto memory = memoryOfBlocks();
        for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
            ASSERT_TRUE(memory[slot] == expected[i][slot])
                << blockAt(slot).type.mnemonic << " in macrocycle " << i << " of run " << seed
                << ", from byte "
                << std::ranges::mismatch(memory[slot], expected[i][slot]).in1 -
                       memory[slot].begin();
    }
}

} // namespace
