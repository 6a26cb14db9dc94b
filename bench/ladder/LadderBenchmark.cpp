// How fast the interpreter is: 1,000 boolean instructions and 100 controllers against the same
// compiled from C++ in the same run, and a whole scan of a long program.
//
// The logic is a table made at compile time. The interpreter runs it as word code; a template turns
// every row into a C++ statement, which the compiler optimises like any other code.

#include "CompiledPid.h"
#include <1131/Assembler.h>
#include <1131/LadderHW.h>
#include <Figure.h>
#include <Measure.h>
#include <Redund/Redundancy.h>
#include <bsp/Clock.h>
#include <bsp/Processor.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <OwnRack.h>
#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

// Runs the same work through the interpreter and through compiled C++ and compares the times, once
// both results agree. For the boolean logic, LOGIC is the single source: its rows become word
// code, where the values of Bit serve as opcodes and so must match the interpreter's, and also the
// template arguments that choose the C++ statements. The controllers are assembled from text and
// set beside CompiledPid. All of them work on the global nvol1131 and on one active program, so
// each comparison loads its program and sets its data first. The long program goes through a
// staged download into the global engine instead.
enum Bit : std::uint16_t {
    ANDC = 6,
    ANDM = 7,
    ORM = 12,
    ANDNM = 19,
    ORNM = 28,
    STM = 29,
    STC = 30,
    STNM = 31,
    LDM = 35,
    LDC = 36,
    LDNM = 37,
    STRM = 73,
    STSM = 74,
};

// Goes into the word code as two words, the opcode and its operand.
struct Row {
    Bit bit;
    std::uint16_t operand; ///< a bool, or a channel number
};

/// Answers numbers below a limit, in no order and the same in every run.
struct Random {
    std::uint32_t state = 1;

    // Takes the upper half of the state, as the low bits of such a generator repeat soon. The
    // limit must not be 0. It is constexpr because makeLogic runs in the compiler.
    constexpr std::uint16_t operator()(std::uint32_t limit) {
        state = state * 1664525 + 1013904223;
        return static_cast<std::uint16_t>((state >> 16) % limit);
    }
};

constexpr std::size_t ROWS = 1000;
// Contacts read bools below this number and coils write from it on, so no rung depends on the coil
// of another.
constexpr std::uint16_t INPUTS = 600;

/// Rungs of two to six contacts on 600 bools and 64 points, with one or two coils. Every coil has a
/// bool of its own.
constexpr std::array<Row, ROWS> makeLogic() {
    // An entry that stands here twice is drawn twice as often: half of the rungs open with LDM.
    constexpr Bit OPENINGS[] = {LDM, LDM, LDNM, LDC};
    constexpr Bit CONTACTS[] = {ANDM, ANDM, ANDNM, ORM, ORNM, ANDC};
    constexpr Bit COILS[] = {STM, STM, STM, STNM, STRM, STSM, STC};
    std::array<Row, ROWS> rows{};
    Random below;
    std::uint16_t coil = INPUTS;
    const auto operand = [&](Bit bit) -> std::uint16_t {
        // The digits of a channel select a group of eight points and one point in it. 4 x 2 x 8
        // choices make 64 points. Coils get 1000 on top, so a contact never reads a point that the
        // logic writes, and a second run finds the same inputs.
        if (bit == LDC || bit == ANDC || bit == STC)
            return below(4) * 100 + below(2) * 10 + below(8) + (bit == STC ? 1000 : 0);
        return below(INPUTS);
    };
    for (std::size_t i = 0; i < ROWS;) {
        const auto add = [&](Bit bit, std::uint16_t index) {
            // Only here does i advance. Once the table is full, further rows are dropped, so the
            // last rung may end early.
            if (i < ROWS)
                rows[i++] = {bit, index};
        };
        const Bit opening = OPENINGS[below(std::size(OPENINGS))];
        add(opening, operand(opening));
        for (int n = 1 + below(5); n > 0; --n) {
            const Bit contact = CONTACTS[below(std::size(CONTACTS))];
            add(contact, operand(contact));
        }
        for (int n = 1 + below(2); n > 0; --n) {
            const Bit bit = COILS[below(std::size(COILS))];
            add(bit, bit == STC ? operand(bit) : coil++);
        }
    }
    return rows;
}
// Has to be constexpr, since statement chooses its code from the row at compile time.
constexpr std::array<Row, ROWS> LOGIC = makeLogic();

// --- the same logic as C++ -----------------------------------------------------------------------

std::uint8_t& pointsOf(std::uint16_t channel) {
    // Channel 1312 gives 1 x 8 + 3 x 2 + 1 = group 15. Its last digit, 2, is the bit within the
    // group.
    return nvol1131.sPoint[channel / 1000 * 8 + channel / 100 % 10 * 2 + channel / 10 % 10].bits;
}

template <std::size_t I>
[[gnu::always_inline]] inline void statement(std::uint8_t& result) {
    constexpr Row row = LOGIC[I];
    // Has a meaning for channels only. For a bool whose number ends in 8 or 9 the cast leaves 0,
    // which nothing uses.
    constexpr auto bit = static_cast<std::uint8_t>(1 << row.operand % 10);
    std::uint8_t& value = nvol1131.B[row.operand];
    if constexpr (row.bit == LDM)
        result = value;
    else if constexpr (row.bit == LDNM)
        result = ~value;
    else if constexpr (row.bit == ANDM)
        result &= value;
    else if constexpr (row.bit == ANDNM)
        result &= ~value;
    else if constexpr (row.bit == ORM)
        result |= value;
    else if constexpr (row.bit == ORNM)
        result |= ~value;
    else if constexpr (row.bit == STM)
        value = result;
    else if constexpr (row.bit == STNM)
        value = ~result;
    else if constexpr (row.bit == STRM)
        value = result ? 0 : value;
    else if constexpr (row.bit == STSM)
        value = result ? result : value;
    else if constexpr (row.bit == LDC)
        result = pointsOf(row.operand) & bit ? 0xFF : 0;
    else if constexpr (row.bit == ANDC)
        result &= pointsOf(row.operand) & bit ? 0xFF : 0;
    else if constexpr (row.bit == STC)
        pointsOf(row.operand) = result ? pointsOf(row.operand) | bit : pointsOf(row.operand) & ~bit;
}

// The fold over the comma operator runs the statements in the order of the rows, all on one
// result. Without noinline the compiler could merge the repeated calls in the timing loop.
template <std::size_t... I>
[[gnu::noinline]] void compiledLogic(std::index_sequence<I...>) {
    std::uint8_t result = ladder::BOOL_ON;
    (statement<I>(result), ...);
}

// --- measuring -----------------------------------------------------------------------------------

constexpr int ROUNDS = 30;

void load(const std::vector<be16>& program) {
    // A program with a fault is never run: the position and reason are printed and the benchmark
    // ends with 1.
    if (auto fault =
            ladder::findFault(program, ladder::Form::Downloaded, ladder::FIRST_TEMPORARY_BOOL)) {
        std::printf("word %u: %s\n", fault->position, fault->reason);
        std::exit(1);
    }
    nvol1131.sVar1131.ulForegroundTime = 1000000; // no yields
    CLadder::Pre_Process_opcode(program, CLadder::activeProgram());
}

void mixInputs() {
    // Every third bool is off: 0, 3, 6 and so on, since 7i leaves no remainder there. It covers
    // the coils as well, which matters because STRM and STSM may keep the old value.
    for (std::size_t i = 0; i < nvol1131.B.size(); ++i)
        nvol1131.B[i] = i * 7 % 3 ? ladder::BOOL_ON : ladder::BOOL_OFF;
}

void compareBooleanLogic() {
    std::vector<be16> program;
    for (const Row& row : LOGIC) {
        program.push_back(row.bit);
        program.push_back(row.operand);
    }
    // The table has no end of its own, and the interpreter needs one to stop at.
    program.push_back(ladder::OPCODE_END);
    load(program);
    const auto engine = std::make_unique<CLadder>();

    mixInputs();
    compiledLogic(std::make_index_sequence<ROWS>{});
    // Keeps what the compiled logic left, then the same start is restored for the interpreter.
    // Comparing all bools shows a wrong coil wherever it is.
    const auto expected = nvol1131.B;
    mixInputs();
    engine->Execute_opcode();
    if (expected != nvol1131.B) {
        std::printf("The interpreter and the compiled logic disagree.\n");
        std::exit(1);
    }

    const double compiled =
        microseconds(ROUNDS, 2000, [] { compiledLogic(std::make_index_sequence<ROWS>{}); });
    const double interpreted = microseconds(ROUNDS, 2000, [&] { engine->Execute_opcode(); });
    // The limit of 5 us allows 5 ns for an instruction on average.
    report("1,000 boolean instructions", interpreted, "us", under(5));
    report("  against compiled logic", interpreted / compiled, "times", atMost(5),
           worded("%.2f us", compiled));
}

/// Controller n has the elements from n x 60 on, each at the number of its operand.
void compareControllers() {
    // 58 operands fit into a room of 60, so neighbours never share an element. Controller 2 starts
    // from 120 and has its measurement at 174.
    constexpr int CONTROLLERS = 100, WORDS = 58, ROOM = 60, DELTA = 100;
    constexpr int EN = 1, AUTOMATIC = 43, OUT = 57;
    std::vector<CompiledPid> pids(CONTROLLERS);
    // Stays valid because the vector does not grow. It supplies the parameters now and the result
    // to compare after the runs.
    const CompiledPid& pid = pids[0];
    // Operand numbers with the values that CompiledPid starts with. Changing a default there
    // changes both sides, but a parameter that is missing here stays as it was in the
    // interpreter's data.
    const std::pair<int, float> parameters[] = {{5, pid.gain},           {6, pid.integralTime},
                                                {7, pid.derivativeTime}, {9, pid.high},
                                                {11, pid.high},          {21, pid.rangeHigh},
                                                {30, pid.deviationBand}, {31, pid.deviationDelay},
                                                {53, pid.setpoint},      {54, pid.measurement}};
    nvol1131.B.fill(ladder::BOOL_OFF);
    std::string text;
    for (int first = 0; first < CONTROLLERS * ROOM; first += ROOM) {
        text += "\n_EPID";
        for (int operand = 1; operand <= WORDS; ++operand)
            text += ' ' + std::to_string(first + operand);
        nvol1131.B[first + EN] = nvol1131.B[first + AUTOMATIC] = ladder::BOOL_ON;
        for (const auto& [operand, value] : parameters)
            nvol1131.FS[first + operand] = value;
    }
    const std::vector<std::uint16_t> words = ladder::assemble(text + "\n_END").words;
    load({words.begin(), words.end()});
    const auto engine = std::make_unique<CLadder>();
    // Set by hand, as no scan loop runs here to measure it. Both sides get the same 100 ms per
    // run.
    engine->lScanDelta = DELTA;

    const double interpreted = microseconds(ROUNDS, 200, [&] { engine->Execute_opcode(); });
    // The integral grows with each run, so both sides need the same number of runs for equal
    // outputs.
    const double compiled = microseconds(ROUNDS, 200, [&] {
        for (CompiledPid& each : pids)
            each.run(engine->lScanDelta);
    });
    // Compares the first controller, whose elements start from 0, so OUT is its element directly.
    // The tolerance leaves room for rounding in different places.
    if (std::fabs(pid.out - nvol1131.FD[OUT]) > 0.01f) {
        std::printf("The interpreter and the compiled controller disagree.\n");
        std::exit(1);
    }
    report("100 _EPID against compiled arithmetic", interpreted / compiled, "times", atMost(3),
           worded("%.2f us against %.2f", interpreted, compiled));
}

/// A program as tools write them, mostly contacts and coils, with timers, counters, arithmetic and
/// comparisons between them, in an order and on data that do not repeat.
std::vector<be16> makeLongProgram() {
    constexpr const char* names[] = {"LDM",  "LDM",   "LDNM",  "LDC",   "ANDM",  "ANDM",  "ANDNM",
                                     "ORM",  "ORNM",  "ANDC",  "STM",   "STM",   "STNM",  "STSM",
                                     "STC",  "LDPEM", "_TON",  "_TONr", "_CUPr", "_ADDr", "_MULr",
                                     "_DIV", "_GTr",  "MOVFF", "MOVLL", "_AND4", "_LMT",  "_SEL2"};
    Random below;
    std::string text;
    // Starts at 1 for the closing _END, and each instruction adds one word and its operands. The
    // last one may pass 59,990 by its own length.
    for (std::size_t words = 1; words < 59990;) {
        std::string name = names[below(std::size(names))];
        // The result is dereferenced at once, so every name in the list must have a row in
        // kasOpCodeInfo.
        const OpCodeInfo& info = *std::ranges::find_if(
            kasOpCodeInfo, [&](const OpCodeInfo& row) { return name == row.name; });
        text += name;
        for (std::uint32_t i = 0; i < info.words; ++i) {
            const bool channel = info.operands[i] == ladder::Kind::Channel;
            // Channels stay within 100 to 107, one group of eight points. Other operands are
            // spread over 12,000 elements, so that the scan does not keep hitting the same few.
            text += ' ' + std::to_string(channel ? 100 + below(8) : below(12000));
        }
        text += '\n';
        words += 1 + info.words;
    }
    std::vector<std::uint16_t> words = ladder::assemble(text + "_END").words;
    return {words.begin(), words.end()};
}

/// The program alone, and whole scans, which also read and write the modules of four racks.
void measureLongProgram() {
    // Must stay until the function ends, because the scans below exchange data with its modules.
    const OwnRack plant;
    for (unsigned rack = 0; rack < 4; ++rack)
        for (unsigned slot = 0; slot < 4; ++slot)
            plant->plug(rack, slot,
                        slot % 2 ? backplane::ModuleType::DO16 : backplane::ModuleType::DI16);
    IMBInit();
    redundancy().RedundancyFirstStartUp();
    IOSInitPointerMioAreas(StartKind::Cold);
    pLadder = new CLadderHW;
    pLadder->InitLadder(StartKind::Cold);
    nvol1131.sVar1131.ulForegroundTime = 1000000; // no yields

    ladder::StagedDownload& staged = pLadder->staged;
    staged.beginSession({});
    // 32 groups of eight are the 256 points of the sixteen modules. Of each four groups the first
    // two are inputs and the next two outputs, in step with the input modules in even slots and
    // the output modules in odd ones.
    for (std::size_t group = 0; group < 32; ++group) {
        staged.sPoint[group].configured = FLAG_ON;
        staged.sPoint[group].input = group % 4 < 2 ? FLAG_ON : FLAG_OFF;
    }
    // The number of the last rack, not their count: racks 0 to 3.
    staged.ucMaxRack = 3;
    staged.aucRetainPointMask.fill(0xFF);
    std::vector<be16> program = makeLongProgram();
    std::copy(program.begin(), program.end(), staged.program.begin());
    // The staged program has room for more, so its length has to be told.
    staged.programWords = static_cast<std::uint32_t>(program.size());
    pLadder->commitDownload({}, 0);
    pLadder->ChooseMode(ladder::RunMode::Run);
    RTOS_Sleep(1000);
    nvol1131.sVar1131.ulBackgroundTime = 1000000; // the engine's thread sleeps meanwhile
    RTOS_Sleep(100);

    mixInputs();
    const double alone = microseconds(ROUNDS, 50, [] { pLadder->Execute_opcode(); });
    // Does what the line before does and the exchange with the modules around it, so the
    // difference is the price of a scan's other work.
    const double whole = microseconds(ROUNDS, 50, [] { pLadder->Run_Ladder(); });
    report("a scan of 60,000 words with 256 points", whole, "us", under(500),
           worded("the program alone %.0f us", alone));
    const double takingOver = microseconds(ROUNDS, 1, [&] {
        // The staged data is still complete from above. Each round commits it again, since
        // CheckNewDownload needs a new download to take over.
        staged.commit();
        pLadder->CheckNewDownload();
    });
    report("taking its download over", takingOver, "us", {});
}

} // namespace

int main() {
    bsp::setTimeMode(bsp::TimeMode::Jumping);
    // Never left: no other thread runs while the program ends.
    new processor::Visitor("Benchmark", 16);
    // The first two run engines of their own. The long program comes last, as it starts the global
    // engine.
    compareBooleanLogic();
    compareControllers();
    measureLongProgram();
}
