// What reaching a block costs above the block itself: a PID executed directly, and as the schedule
// does it, with the shell's work around it; and one host access to a parameter. Then an execution
// of each registered type, the share of a core that a full schedule takes, and the cost of a link.

#include "BlocksOnRack.h"
#include "LivelyBlock.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Schedule.h>
#include <APShell/Shell.h>
#include <Figure.h>
#include <Instructions.h>
#include <Measure.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Measurement.h>
#include <bsp/Processor.h>

#include <cstdio>
#include <vector>

namespace {

using namespace names;

constexpr int ROUNDS = 20;
constexpr int STEPS = 100'000;

template <typename Step>
double nanoseconds(Step step) {
    return microseconds(ROUNDS, STEPS, step) * 1000;
}

// Looks the name up among the PID's parameters, so the slot must hold a PID.
template <typename T>
void set(std::uint8_t slot, ParameterName name, const T& value) {
    writeParameter(slot, kPidBlock.indexOf(name), SUB_WHOLE, value);
}

/// A PID that controls in Auto.
std::uint8_t makePid() {
    const std::uint8_t slot = FBInstantiate(kPidBlock.ddItem).value();
    set(slot, IN, FloatStatus{GOOD, 50.0f});
    set(slot, BKCAL_IN, FloatStatus{GOOD_CASCADE, 0.0f});
    set(slot, GAIN, befloat{1.0f});
    set(slot, RESET, befloat{10.0f});
    writeParameter(slot, kPidBlock.indexOf(MODE_BLK), 1, bits8{AUTO});
    // The mode written above is a request. It takes executions until the actual mode follows, and
    // a PID that is not in Auto would be measured without its algorithm, hence the message below.
    for (int i = 0; i < 3; ++i)
        FbkApExecuteFunctionBlock(slot);
    if (blockAt(slot).staticArea.mode.actual != AUTO)
        std::printf("The PID does not control: its algorithm is not measured.\n");
    return slot;
}

// --- every type ----------------------------------------------------------------------------------

std::size_t allocations = 0, allocationsInExecutions = 0;

/// Of one execution, in nanoseconds.
double costOf(std::uint8_t slot) {
    // Fetched once, so that the timed step holds the type's algorithm without the search for the
    // block and without the shell's work.
    const Block block = blockAt(slot);
    const std::size_t before = allocations;
    const double time = microseconds(10, 5000, [&] { block.type.execute(block); }) * 1000;
    // The counter is global: an allocation by the measuring function within this span would count
    // as well.
    allocationsInExecutions += allocations - before;
    return time;
}

/// HC scans the whole rack, and LCF has a target of its own.
void measureTypes(std::uint8_t pid) {
    const double ofPid = costOf(pid);
    // Starts as 0 and a null name, which the first type measured replaces. Pairs compare by time
    // first, so the name follows the larger time.
    std::pair<double, const char*> dearest;
    for (const std::uint8_t number : builtTypes()) {
        const bool wasThere = std::ranges::count(sBlockInfoStatic, number, &BlockInfoStatic::type);
        const LivelyBlock block(number);
        const double time = costOf(block.slot);
        report(worded("  %s", block.type.mnemonic), time / ofPid, "PIDs", {},
               worded("%.0f ns%s", time, block.mode().actual == AUTO ? "" : ", not in Auto"));
        if (&block.type != &kHcBlock && &block.type != &kLcfBlock)
            dearest = std::max(dearest, {time, block.type.mnemonic});
        // Deletes what this loop added and keeps types that had a block before, above all the PID,
        // which main goes on using as the source of LCF's links. The block goes out of service
        // before it is deleted.
        if (!wasThere) {
            block.setTarget(OOS);
            FBDelete(block.slot);
        }
    }
    report("the dearest type but HC and LCF", dearest.first / ofPid, "PIDs", atMost(5),
           dearest.second);
}

/// An execution that translated its formula would cost more than the command that does.
void measureFormula() {
    constexpr std::uint8_t STOP = 0, ACTIVATE = 1;
    const std::uint8_t slot = FBInstantiate(kFmthBlock.ddItem).value();
    const auto write = [slot](ParameterName name, std::uint8_t subindex, const auto& value) {
        writeParameter(slot, kFmthBlock.indexOf(name), subindex, value);
    };
    // Uses each kind of step: sums, a product, a division and a function. With all inputs at 0 it
    // gives 2 * 3 / 4 + 1 = 2.5.
    write(EXPRESSION_1, SUB_WHOLE, Text<100>::of("AO1 = (AI1 + 2) * (AI2 + 3) / 4 + abs(AI3 - 1)"));
    write(MODE_BLK, 1, bits8{AUTO});
    // Stopping first makes every activation a new one, so the time covers both writes. The last
    // write is an activation, which leaves the formula active for the executions measured next.
    const double translation = 1000 * microseconds(10, 500, [&] {
                                   write(OP_CMD_FMTH, SUB_WHOLE, STOP);
                                   write(OP_CMD_FMTH, SUB_WHOLE, ACTIVATE);
                               });
    const double execution = costOf(slot);
    FloatStatus out = NO_VALUE;
    readParameter(slot, kFmthBlock.indexOf(OUT_1), SUB_WHOLE, out);
    report("an execution of FMTH against its translation", execution / translation, "times",
           under(1),
           worded("%.0f ns against %.0f, result %g", execution, translation, out.value.get()));
}

/// LCF runs only with links, here from a block that rests. Its tables search for the base density.
void measureCorrection(std::uint8_t source) {
    const std::uint8_t slot = FBInstantiate(kLcfBlock.ddItem).value();
    const auto write = [slot](ParameterName name, std::uint8_t subindex, const auto& value) {
        writeParameter(slot, kLcfBlock.indexOf(name), subindex, value);
    };
    const std::pair<ParameterName, float> inputs[] = {
        {TEMPERATURE_METER, 40}, {PRESSURE_METER, 1000}, {DENSITY_METER, 832}};
    // The value is written by hand and the link only makes the input count as connected. All three
    // links start at the OUT of the same PID, which is not executed while LCF is measured.
    for (std::size_t link = 0; const auto& [name, value] : inputs) {
        write(name, SUB_WHOLE, FloatStatus{GOOD, value});
        asLinkObject[link++] = {
            .localIndex = FbsGetIdxFromPosAndRelIdx(source, kPidBlock.indexOf(OUT)),
            .remoteIndex = FbsGetIdxFromPosAndRelIdx(slot, kLcfBlock.indexOf(name)),
            .service = LinkService::Local};
    }
    // The table of links has been changed directly, so it has to be evaluated again before the
    // block runs. The same holds after the links are cleared below.
    FbLinkTrendInit();
    write(DENSITY_TYPE, SUB_WHOLE, std::uint8_t{2});
    write(MODE_BLK, 1, bits8{AUTO});

    const double time = costOf(slot) / 1000;
    FloatStatus ccf = NO_VALUE;
    readParameter(slot, kLcfBlock.indexOf(CCF_OUT), SUB_WHOLE, ccf);
    report("LCF from an observed density, with pressure", time, "us", under(10),
           worded("CCF %.5f", ccf.value.get()));
    // Takes back entries 0 to 2. makeChains later writes its links from entry 1 on and would leave
    // entry 0 as it is.
    std::fill_n(&asLinkObject[0], std::size(inputs), LinkObject{});
    FbLinkTrendInit();
}

// --- the schedule --------------------------------------------------------------------------------

void startThread(const char* name, RtosThreadEntry entry, std::uint32_t priority,
                 ShellWakeUpEvent event) {
    RtosEventGroup* group = RTOS_CreateEventGroup(name);
    // Registered before the thread exists, so the event is in place when the thread starts to
    // wait. The thread gets the same group as its argument.
    registerWakeUpEvent(event, group);
    RTOS_CreateThread(entry, reinterpret_cast<std::uintptr_t>(group), name, 40000, 0, priority);
}

/// Of three seconds in which the calling thread sleeps in steps of `ms`.
double coreShareOfSteps(std::uint32_t ms) {
    constexpr std::uint32_t DURATION_MS = 3000;
    return coreShare([ms] {
        // Steps of 10 ms wake the thread 300 times, one step of 3000 ms just once. The first shows
        // the price of waking up, the second leaves the core to the other threads.
        for (std::uint32_t slept = 0; slept < DURATION_MS; slept += ms)
            RTOS_Sleep(ms);
    });
}

/// Fills all slots with PIDs, each fed by the one before it, in chains of the given length; answers
/// the starts of the chains.
std::vector<FbStart> makeChains(std::uint8_t length) {
    const std::uint16_t in = kPidBlock.indexOf(IN), out = kPidBlock.indexOf(OUT);
    // Fills free slots only, so a second call creates nothing and just chains anew. Slots already
    // occupied must hold PIDs, because the PID's indexes are used for all of them.
    for (std::uint8_t slot = 1; slot < BLOCK_SLOTS; ++slot)
        if (!isOccupied(slot))
            makePid();
    std::vector<FbStart> starts;
    for (std::uint8_t slot = 1; slot < BLOCK_SLOTS; ++slot) {
        const std::uint16_t index = FbsGetIdxFromPosAndRelIdx(slot, 0);
        // With a length of 20 the slots 1, 21, 41, 61 and 81 start chains, at 0, 64, 128, 192 and
        // 256; with 100 only slot 1 does. The length must be above 1, since no remainder of 1
        // equals 1. A start does not clear the nextBlock of the slot before it, so a later call
        // may join chains but not split them: chains of 20 have to be measured before the one of
        // 100.
        if (slot % length == 1)
            starts.push_back({static_cast<std::uint32_t>(starts.size()) * 64, index});
        else
            blockAt(slot - 1).staticArea.header.nextBlock = index;
        // The links form one ring across the chains: slot 1 feeds 2, and slot 99 feeds 99 % 99 + 1
        // = 1.
        asLinkObject[slot] = {.localIndex = FbsGetIdxFromPosAndRelIdx(slot, out),
                              .remoteIndex = FbsGetIdxFromPosAndRelIdx(slot % 99 + 1, in),
                              .service = LinkService::Local};
    }
    return starts;
}

/// The resource block and 99 PIDs every 10 ms, beside a thread that only sleeps as often.
void measureSchedule() {
    const auto fiveChains = makeChains(20);
    APShellInit(StartKind::Cold);
    startThread("FB-TSK", FunctionBlocksTask, 4, EVENT_BLOCK_QUEUED);
    startThread("SEND_IR", SendInfoReportTask, 8, EVENT_BLOCK_EXECUTED);
    const auto measure = [](std::uint32_t msBetweenStarts, const std::vector<FbStart>& starts) {
        // Taken before the schedule is ordered, as the share that mere waking up costs. Five
        // starts in 10 ms mean one every 2 ms, a single chain one every 10 ms.
        const double sleeping = coreShareOfSteps(msBetweenStarts);
        SmSetTargetFbMacrocycle(10 * TICKS_PER_MS);
        OrderFBStart(starts);
        // The calling thread sleeps through in one step, so the share measured is that of the
        // schedule's threads.
        const double working = coreShareOfSteps(3000);
        stopSchedule();
        report(worded("100 blocks every 10 ms in chains of %zu, of a core", 100 / starts.size()),
               working, "%", under(5), worded("waking up as often takes %.2f %%", sleeping));
    };
    measure(2, fiveChains);
    measure(10, makeChains(100));
}

// --- the link ------------------------------------------------------------------------------------

/// The least that a block can do.
struct Copy {
    using Static = BlockStatic;
    struct Dynamic : BlockDynamic {
        FloatStatus in = NO_VALUE;
        FloatStatus out = NO_VALUE;
    };
    static constexpr Parameter parameters[] = {kUpdateEvent, kBlockAlarm};
    static void run(Run<Copy>& run) { run.d.out = run.d.in; }
};
constexpr BlockType kCopyBlock = blockType<Copy>({});

/// The last ten of a chain of linked PIDs. Chain and link cost every block the same.
void compareWithCopy() {
    constexpr std::uint8_t BLOCKS = 10;
    const Block pid = blockAt(BLOCK_SLOTS - 1);
    Copy::Static s;
    Copy::Dynamic d;
    s.mode = {AUTO, AUTO, OOS | AUTO, AUTO};
    // Borrows the PID's slot number but has its own data, and takes no slot of the shell. It is
    // executed directly and not through the schedule.
    const Block copy{kCopyBlock, pid.slot, s, d};
    const auto compare = [&](auto cost) {
        // Starts in the middle of the chain, at slot 90, and follows it to slot 99, ten blocks.
        // This needs the chain that measureSchedule left behind.
        const double linked =
            cost([] { FbkApExecuteFunctionBlock(BLOCK_SLOTS - BLOCKS); }) / BLOCKS;
        const double algorithm = cost([&] { pid.type.execute(pid); });
        // Replaces the algorithm and keeps the rest: if a linked PID took 500 ns and its algorithm
        // 300, a copy of 10 ns would count as 500 - 300 + 10 = 210.
        return std::pair(linked, linked - algorithm + cost([&] { copy.type.execute(copy); }));
    };
    const auto [pidTime, copyTime] = compare([](auto step) { return nanoseconds(step); });
    report("a linked PID against a block that only copies", pidTime / copyTime, "times",
           atMost(3.5), worded("%.0f ns against %.0f", pidTime, copyTime));
    const auto [pidCount, copyCount] =
        compare([](auto step) { return static_cast<double>(instructions(step)); });
    report("instructions of a linked block that only copies", copyCount, "", atMost(850),
           worded("%.0f of the PID", pidCount));
}

} // namespace

// Replaces the operator for the whole program, so that costOf also sees allocations deep inside a
// block's code. The standard array form ends up here too.
void* operator new(std::size_t size) {
    ++allocations;
    return std::malloc(size);
}
// The memory comes from malloc, so both forms of delete have to hand it to free.
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}

int main() {
    processor::Visitor visitor("Benchmark", 4);
    BlocksOnRack rack;
    rack.startScan();
    FbkApExecuteFunctionBlock(0);
    const std::uint8_t slot = makePid();
    const Block block = blockAt(slot);

    // The same block twice, first its algorithm alone and then through the shell: the difference
    // is what the shell adds.
    const double algorithm = nanoseconds([&] { block.type.execute(block); });
    const double scheduled = nanoseconds([slot] { FbkApExecuteFunctionBlock(slot); });
    report("an execution by the schedule, above its algorithm", scheduled - algorithm, "ns",
           under(1000), worded("a PID's algorithm takes %.0f ns", algorithm));

    const std::uint16_t gain = kPidBlock.indexOf(GAIN);
    befloat value = 1.0f;
    const double read = nanoseconds([&] { readParameter(slot, gain, SUB_WHOLE, value); });
    const double write = nanoseconds([&] { writeParameter(slot, gain, SUB_WHOLE, value); });
    report("a read of a parameter", read, "ns", {}, worded("a write %.0f ns", write));
    measureTypes(slot);
    measureFormula();
    measureCorrection(slot);
    report("allocations in all these executions", static_cast<double>(allocationsInExecutions), "",
           atMost(0));
    // The program ends with _Exit, which runs no destructors, so the rack's file has to be removed
    // by hand.
    std::remove(rack.plant.path.c_str());
    // The formula and correction blocks still occupy slots. makeChains would take them for PIDs,
    // so the blocks have to start afresh here.
    FBFirstTime();
    measureSchedule();
    // Comes after the schedule has been stopped, so that no other thread executes the chain it
    // measures.
    compareWithCopy();
    std::_Exit(0); // the threads go on until then
}
