/*
 * Supplies the small block types the shell tests run on, the registry that finds them and the
 * helpers of ShellTest. Types built on Plain note slot and application time in executions whenever
 * they run, then call duringExecution if it is set. A test makes blocks, orders a schedule, lets
 * time pass with run or runUntil and compares the list.
 */
#include "TestBlocks.h"

#include <APShell/ApplicationTime.h>
#include <APShell/Shell.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>

std::vector<Execution> executions;
std::function<void(std::uint8_t slot)> duringExecution;
std::vector<int> announced;

namespace {

// Notes what the block is told of its links instead of storing it; other writes follow the usual
// rule for inputs.
FBWriteResult input(BlockWrite& write) {
    if (write.subindex != SUB_LINK_ANNOUNCED)
        return rules::input(write);
    announced.push_back(write.value<std::uint8_t>());
    return WRITE_DONE;
}

struct Plain {
    using Static = BlockStatic;
    struct Dynamic : BlockDynamic {
        FloatStatus in = NO_VALUE;
        FloatStatus out{GOOD, 0.0f};
        FloatStatus pv{GOOD, 0.0f};
    };
    static constexpr Parameter parameters[] = {
        parameter<&Dynamic::in>(names::IN, input).as(Role::Input),
        parameter<&Dynamic::out>(names::OUT, rules::any).as(Role::Output),
        parameter<&Dynamic::pv>(names::PV, rules::any),
    };
    static void before(Run<Plain>& run) {
        // Noted before duringExecution is called, so the time is that of the start even if the
        // block then sleeps.
        executions.push_back({run.slot, ReadAppTime()});
        if (duringExecution)
            duringExecution(run.slot);
    }
    static void run(Run<Plain>&) {}
};

// Has no before, so its runs leave nothing in executions.
struct Flexible {
    using Static = BlockStatic;
    struct Dynamic : BlockDynamic {
        std::array<FloatStatus, 259> inputs;
    };
    static constexpr std::uint16_t FIRST_INPUT = 10;

    // Relative index 10 is inputs[0] and 268 is inputs[258].
    static FloatStatus& place(const Block& block, std::uint16_t relativeIndex) {
        return static_cast<Dynamic&>(block.dynamicArea).inputs[relativeIndex - FIRST_INPUT];
    }
    static constexpr Parameter flexibleInput =
        elsewhere<FloatStatus, place>(names::IN, false, rules::input).as(Role::Input);
    static constexpr Parameter parameters[] = {kGrantDeny, kUpdateEvent, kBlockAlarm};
    // One description serves these indexes; place finds the value for the index asked.
    static const Parameter* atRunTime(std::uint16_t relativeIndex) {
        return relativeIndex < FLEXIBLE_PARAMETER_ROOM ? &flexibleInput : nullptr;
    }
    static void run(Run<Flexible>&) {}
};

using enum BlockClass;
constexpr BlockType kFree{};
constexpr BlockType kResource =
    blockType<Plain>({.ddItem = RESOURCE, .atFirstStart = 1, .blockClass = Rs});
constexpr BlockType kPlain = blockType<Plain>({.ddItem = PLAIN});
constexpr BlockType kOutputBlock = blockType<Plain>({.ddItem = OUTPUT_BLOCK, .blockClass = FBIo});
constexpr BlockType kHc = blockType<Plain>({.ddItem = HC, .blockClass = Trd});
constexpr BlockType kTransducer = blockType<Plain>({.ddItem = TRANSDUCER, .blockClass = Trd});
constexpr BlockType kFlexible = blockType<Flexible>({.ddItem = FLEXIBLE, .blockClass = FlexFB});

} // namespace

// The registry of these tests.
const BlockType* blocks::FunctionInfoAccess(std::uint8_t type) {
    switch (type) {
    case RESOURCE_TYPE:
        return &kResource;
    case 2:
        return &kPlain;
    case 3:
        return &kOutputBlock;
    case HC_TYPE:
        return &kHc;
    case 17:
        return &kTransducer;
    case 29:
        return &kFlexible;
    }
    // Unused types below 48 are free entries, anything from 48 on is no type.
    return type < 48 ? &kFree : nullptr;
}

ShellTest::ShellTest() {
    startShell(StartKind::Cold);
    // Milliseconds begin together in node and application time.
    FbsTimeSync(1'700'000'000ull * 32000 + DltfpDlTime31msc());
}

std::uint8_t ShellTest::makeBlock(std::uint32_t executionTime, TestType type) {
    const std::uint8_t slot = FBInstantiate(type).value();
    blockAt(slot).staticArea.header.executionTime = executionTime;
    return slot;
}

std::uint64_t ShellTest::startSchedule(std::uint32_t macrocycle, std::vector<FbStart> starts) {
    SmSetTargetFbMacrocycle(macrocycle);
    OrderFBStart(starts);
    // The next multiple, even if now is one itself: with 3200 ticks and a time of 6500 it is 3 *
    // 3200 = 9600.
    return (ReadAppTime() / macrocycle + 1) * macrocycle;
}

std::vector<Execution> ShellTest::run(std::uint64_t time) {
    // Each run starts an empty list. The time is cut to whole milliseconds, so 1001 ticks sleep
    // for 31 ms.
    executions.clear();
    RTOS_Sleep(static_cast<std::uint32_t>(time / TICKS_PER_MS));
    return executions;
}

std::vector<Execution> ShellTest::runUntil(std::uint64_t applicationTime) {
    // The time must not have passed, or the unsigned difference wraps to a huge one.
    return run(applicationTime - ReadAppTime());
}
