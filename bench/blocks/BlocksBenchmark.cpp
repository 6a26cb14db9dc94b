// What reaching a block costs above the block itself: a PID executed directly, through FBAccess and
// as the schedule does it, with the shell's work around it; and one host access to a parameter.
// Then an execution of each registered type, and the share of a core that a full schedule takes.

#include "BlocksOnRack.h"
#include "LivelyBlock.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Schedule.h>
#include <APShell/Shell.h>
#include <Measure.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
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

template <typename T>
void set(std::uint8_t slot, ParameterName name, const T& value) {
    writeParameter(slot, kPidBlock.indexOf(name), SUB_WHOLE, value);
}

/// A PID that controls in Auto.
std::uint8_t makePid() {
    const std::uint8_t slot = FBInstantiate(kPidBlock.ddItem);
    set(slot, IN, FloatStatus{GOOD, 50.0f});
    set(slot, BKCAL_IN, FloatStatus{GOOD_CASCADE, 0.0f});
    set(slot, GAIN, befloat{1.0f});
    set(slot, RESET, befloat{10.0f});
    writeParameter(slot, kPidBlock.indexOf(MODE_BLK), 1, bits8{AUTO});
    for (int i = 0; i < 3; ++i)
        FbkApExecuteFunctionBlock(slot);
    if (blockAt(slot).staticArea.mode.actual != AUTO)
        std::printf("The PID does not control: its algorithm is not measured.\n");
    return slot;
}

void report(const char* what, double time, double algorithm) {
    std::printf("%-28s %7.1f ns, %6.1f ns above the algorithm\n", what, time, time - algorithm);
}

// --- every type ----------------------------------------------------------------------------------

std::size_t allocations = 0;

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

/// Chain and link cost both blocks the same.
void compareWithCopy(std::uint8_t slot, double algorithm) {
    Copy::Static s;
    Copy::Dynamic d;
    s.mode = {AUTO, AUTO, OOS | AUTO, AUTO};
    const Block copy{kCopyBlock, slot, s, d};
    const double copying = nanoseconds([&] { copy.type.execute(copy); });
    asLinkObject[0] = {.localIndex = FbsGetIdxFromPosAndRelIdx(slot, kPidBlock.indexOf(OUT)),
                       .remoteIndex = FbsGetIdxFromPosAndRelIdx(slot, kPidBlock.indexOf(IN)),
                       .service = LinkService::Local};
    FbLinkTrendInit();
    const double linked = nanoseconds([slot] { FbkApExecuteFunctionBlock(slot); });
    std::printf("%-28s %7.1f ns, %6.2f times a block that only copies (at most 2.5)\n",
                "linked PID", linked, linked / (linked - algorithm + copying));
    asLinkObject[0] = {};
    FbLinkTrendInit();
}

void measureTypes(std::uint8_t pid) {
    const auto cost = [](std::uint8_t slot) {
        const Block block = blockAt(slot);
        return microseconds(10, 5000, [&] { block.type.execute(block); }) * 1000;
    };
    const double ofPid = cost(pid);
    std::printf("\ntype        ns   PIDs  allocations\n");
    for (const std::uint8_t number : builtTypes()) {
        const bool wasThere = std::ranges::count(sBlockInfoStatic, number, &BlockInfoStatic::type);
        const LivelyBlock block(number);
        const std::size_t before = allocations;
        const double time = cost(block.slot);
        std::printf("%-5s %8.1f %6.2f %12zu%s\n", block.type.mnemonic, time, time / ofPid,
                    allocations - before, block.mode().actual == AUTO ? "" : "  (not in Auto)");
        if (!wasThere) {
            block.setTarget(OOS);
            FBDelete(block.slot);
        }
    }
    std::printf("\n");
}

/// LCF runs only with links, here from a block that rests. Its tables search for the base density.
void measureCorrection(std::uint8_t source) {
    const std::uint8_t slot = FBInstantiate(kLcfBlock.ddItem);
    const auto write = [slot](ParameterName name, std::uint8_t subindex, const auto& value) {
        writeParameter(slot, kLcfBlock.indexOf(name), subindex, value);
    };
    const std::pair<ParameterName, float> inputs[] = {
        {TEMPERATURE_METER, 40}, {PRESSURE_METER, 1000}, {DENSITY_METER, 832}};
    for (std::size_t link = 0; const auto& [name, value] : inputs) {
        write(name, SUB_WHOLE, FloatStatus{GOOD, value});
        asLinkObject[link++] = {
            .localIndex = FbsGetIdxFromPosAndRelIdx(source, kPidBlock.indexOf(OUT)),
            .remoteIndex = FbsGetIdxFromPosAndRelIdx(slot, kLcfBlock.indexOf(name)),
            .service = LinkService::Local};
    }
    FbLinkTrendInit();
    write(DENSITY_TYPE, SUB_WHOLE, std::uint8_t{2});
    write(MODE_BLK, 1, bits8{AUTO});

    const Block block = blockAt(slot);
    const std::size_t before = allocations;
    const double time = microseconds(10, 5000, [&] { block.type.execute(block); });
    FloatStatus ccf = NO_VALUE;
    readParameter(slot, kLcfBlock.indexOf(CCF_OUT), SUB_WHOLE, ccf);
    std::printf("LCF from an observed density, with pressure: %.2f us (under 10), %zu allocations, "
                "CCF %.5f\n\n",
                time, allocations - before, ccf.value.get());
    std::fill_n(&asLinkObject[0], std::size(inputs), LinkObject{});
    FbLinkTrendInit();
}

// --- the schedule --------------------------------------------------------------------------------

void startThread(const char* name, RtosThreadEntry entry, std::uint32_t priority,
                 ShellWakeUpEvent event) {
    RtosEventGroup* group = RTOS_CreateEventGroup(name);
    registerWakeUpEvent(event, group);
    RTOS_CreateThread(entry, reinterpret_cast<std::uintptr_t>(group), 0, name, 40000, 0, priority,
                      true, true);
}

/// Of three seconds in which the calling thread sleeps in steps of `ms`.
double coreShareOfSteps(std::uint32_t ms) {
    constexpr std::uint32_t DURATION_MS = 3000;
    return coreShare([ms] {
        for (std::uint32_t slept = 0; slept < DURATION_MS; slept += ms)
            RTOS_Sleep(ms);
    });
}

/// Fills all slots with PIDs, each fed by the one before it, in chains of the given length; answers
/// the starts of the chains.
std::vector<FbStart> makeChains(std::uint8_t length) {
    const std::uint16_t in = kPidBlock.indexOf(IN), out = kPidBlock.indexOf(OUT);
    for (std::uint8_t slot = 1; slot < BLOCK_SLOTS; ++slot)
        if (!isOccupied(slot))
            makePid();
    std::vector<FbStart> starts;
    for (std::uint8_t slot = 1; slot < BLOCK_SLOTS; ++slot) {
        const std::uint16_t index = FbsGetIdxFromPosAndRelIdx(slot, 0);
        if (slot % length == 1)
            starts.push_back({static_cast<std::uint32_t>(starts.size()) * 64, index});
        else
            blockAt(slot - 1).staticArea.header.nextBlock = index;
        asLinkObject[slot] = {.localIndex = FbsGetIdxFromPosAndRelIdx(slot, out),
                              .remoteIndex = FbsGetIdxFromPosAndRelIdx(slot % 99 + 1, in),
                              .service = LinkService::Local};
    }
    return starts;
}

/// The resource block and 99 PIDs every 10 ms, beside a thread that only sleeps as often.
void measureSchedule() {
    const auto fiveChains = makeChains(20);
    APShellInit(COLD_START);
    startThread("FB-TSK", FunctionBlocksTask, 4, EVENT_BLOCK_QUEUED);
    startThread("SEND_IR", SendInfoReportTask, 8, EVENT_BLOCK_EXECUTED);
    const auto report = [](std::uint32_t msBetweenStarts, const std::vector<FbStart>& starts) {
        const double sleeping = coreShareOfSteps(msBetweenStarts);
        SmSetTargetFbMacrocycle(10 * TICKS_PER_MS);
        OrderFBStart(starts);
        const double working = coreShareOfSteps(3000);
        stopSchedule();
        std::printf(
            "100 blocks every 10 ms, starts: %zu  %5.2f %% of a core (under 5); waking up as "
            "often takes %.2f %%\n",
            starts.size(), working, sleeping);
    };
    report(2, fiveChains);
    report(10, makeChains(100));
}

} // namespace

void* operator new(std::size_t size) {
    ++allocations;
    return std::malloc(size);
}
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

    const double algorithm = nanoseconds([&] { block.type.execute(block); });
    report("PID", algorithm, algorithm);
    report("through FBAccess", nanoseconds([slot] {
               FBAccessRequest request{.command = FBCommand::Execute, .slot = slot};
               FBAccess(request);
           }),
           algorithm);
    report("in a chain, with the shell", nanoseconds([slot] { FbkApExecuteFunctionBlock(slot); }),
           algorithm);

    const std::uint16_t gain = kPidBlock.indexOf(GAIN);
    befloat value = 1.0f;
    std::printf("%-28s %7.1f ns\n", "read of a parameter",
                nanoseconds([&] { readParameter(slot, gain, SUB_WHOLE, value); }));
    std::printf("%-28s %7.1f ns\n", "write of a parameter",
                nanoseconds([&] { writeParameter(slot, gain, SUB_WHOLE, value); }));
    compareWithCopy(slot, algorithm);
    measureTypes(slot);
    measureCorrection(slot);
    std::remove(rack.plant.path.c_str());
    FBFirstTime();
    measureSchedule();
    std::fflush(stdout);
    std::_Exit(0); // the threads go on until then
}
