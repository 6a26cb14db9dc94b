/*
 * Supplies the block types that the framework tests instantiate and the lookup that finds them by
 * number. Each type is a struct with its static and dynamic data, a parameter table and a run
 * function, which blockType turns into a description. The blocks do no work of their own: their
 * behaviour comes from global hooks and flags that a test sets, such as duringExecution, isDamaged
 * and refusesLinkedValues.
 */
#include "TestRegistry.h"

#include <blocks/ResourceBlock.h>

namespace {

// Handles the two subindexes that concern links itself and leaves all else to the normal input
// rule. An announcement stores nothing in the block; its first byte is kept in a global where a
// test can read it.
FBWriteResult writeInput(BlockWrite& write) {
    if (write.subindex == SUB_LINKED_VALUE && refusesLinkedValues)
        return WRITE_REFUSED;
    if (write.subindex != SUB_LINK_ANNOUNCED)
        return rules::input(write);
    announced = write.data[0];
    return WRITE_DONE;
}

// The basis of two further types, which inherit its parameters and defaults. The initial values
// here are what a reset to defaults restores, such as a gain of 1.
struct Plain {
    struct Static : BlockStatic {
        befloat gain = 1.0f;
        std::array<befloat, 3> curve{1.0f, 2.0f, 3.0f};
    };
    struct Dynamic : BlockDynamic {
        FloatStatus in = NO_VALUE;
        DiscreteStatus inD = NO_DISCRETE_VALUE;
        FloatStatus out = NO_VALUE;
    };
    static constexpr Parameter parameters[] = {
        parameter<&Dynamic::in>(names::IN, writeInput, VIEW_3).as(Role::Input),
        parameter<&Dynamic::inD>(names::TRK_IN_D, writeInput).as(Role::Input),
        parameter<&Dynamic::out>(names::OUT, rules::any, VIEW_1).as(Role::Output),
        parameter<&Static::gain>(names::GAIN, rules::notNegative, VIEW_1 | VIEW_4),
        parameter<&Static::curve>(names::HI_LIM, rules::any),
        kUpdateEvent,
    };
    /// VIEW_2 does not follow from the rows.
    static constexpr std::uint8_t secondView[] = {GAIN, OUT, OUT};
    // An empty list leaves a view to the flags in the parameter rows; only the second is given by
    // hand.
    static constexpr std::array<ViewList, 4> ownViews{{{}, secondView, {}, {}}};

    // Runs within the execution, so a hook can try things that must be refused meanwhile, such as
    // deleting the block. The hook may be empty, hence the check.
    static void before(Run<Plain>& run) {
        if (duringExecution)
            duringExecution(run.slot);
    }
    static void run(Run<Plain>&) {}
};

struct IoBlock : Plain {
    // Needed again although the body is the same, because the inherited one takes a Run of the
    // plain type.
    static void before(Run<IoBlock>& run) {
        if (duringExecution)
            duringExecution(run.slot);
    }
    static void run(Run<IoBlock>&) {}
};

// Each instance takes over 50000 bytes, so that the heap runs out long before the slots do.
struct Large : Plain {
    struct Dynamic : Plain::Dynamic {
        std::array<std::uint8_t, 50000> room{};
    };
    static void before(Run<Large>&) {}
    static void run(Run<Large>&) {}
};

struct Flexible {
    using Static = BlockStatic;
    struct Dynamic : BlockDynamic {
        std::array<DiscreteStatus, 8> inputs;
        std::array<FloatStatus, 2> outputs;
    };
    // The first index after the common parameters and the two fixed rows of this type.
    static constexpr std::uint16_t FIRST = COMMON_PARAMETERS + 2;

    // Index FIRST is element 0. There is no range check, so the index must be one for which
    // atRunTime gives the input row.
    static DiscreteStatus& input(const Block& block, std::uint16_t relativeIndex) {
        return static_cast<Dynamic&>(block.dynamicArea).inputs[relativeIndex - FIRST];
    }
    static FloatStatus& output(const Block& block, std::uint16_t relativeIndex) {
        return static_cast<Dynamic&>(block.dynamicArea).outputs[relativeIndex - FIRST - 8];
    }
    static constexpr Parameter parameters[] = {kUpdateEvent, kBlockAlarm};
    // One row serves all eight inputs; the relative index decides which element is meant.
    static constexpr Parameter inputRow =
        elsewhere<DiscreteStatus, input>(names::IN, false, rules::input).as(Role::Input);
    static constexpr Parameter outputRow =
        elsewhere<FloatStatus, output>(names::OUT, false, rules::any).as(Role::Output);
    // Expects an index from FIRST on, since a lower one would get the input row as well. Beyond
    // the ten run-time parameters it returns null.
    static const Parameter* atRunTime(std::uint16_t relativeIndex) {
        return relativeIndex < FIRST + 8    ? &inputRow
               : relativeIndex < FIRST + 10 ? &outputRow
                                            : nullptr;
    }
    static void run(Run<Flexible>&) {}
};

constexpr BlockType kFree{};
constexpr BlockType kPlain = blockType<Plain>({.mnemonic = "PLAIN", .ddItem = PLAIN});
constinit const BlockType kIo = [] {
    BlockType type = blockType<IoBlock>(
        {.mnemonic = "IO", .ddItem = IO_BLOCK, .maximum = 2, .blockClass = BlockClass::FBIo});
    type.init = [](const Block& block, FBInitKind kind) {
        // The normal initialisation comes first, also when deleting. The execution attempted after
        // it lets a test see whether a block still runs at that point.
        execution::init<IoBlock>(block, kind);
        if (kind == FBInitKind::Delete)
            FbkApExecuteFunctionBlock(block.slot);
    };
    // Reads the flag at each call, so a test can damage instances that already exist.
    type.isDamaged = [](const Block&) { return isDamaged; };
    return type;
}();
constexpr BlockType kLarge = blockType<Large>({.mnemonic = "LARGE", .ddItem = LARGE});
constexpr BlockType kFlexible = blockType<Flexible>(
    {.mnemonic = "FLEX", .ddItem = FLEXIBLE, .maximum = 1, .blockClass = BlockClass::FlexFB});

// The position is the number by which a type is found, so entries must not be reordered. Position
// 0 stands for a free slot.
constexpr const BlockType* registry[] = {&kFree, &kResourceBlock, &kPlain,
                                         &kIo,   &kLarge,         &kFlexible};

} // namespace

const BlockType* blocks::FunctionInfoAccess(std::uint8_t type) {
    return type < std::size(registry) ? registry[type] : nullptr;
}
