/*
 * Runs the active ladder program as a chain of steps, each of which gets the accumulator and its
 * own cell. CLadder keeps one loaded Program; makeReady loads it again when nothing is loaded or
 * when the other pass is wanted, and run then follows the steps until none is next. A full scan is
 * framed by taking the program image before and putting it back after. The rest finds the active
 * and the free program buffer, sizes the temporary bools and provides the sleeps that leave time
 * for other threads.
 */
#include <1131/Ladder.h>

#include "instructions/Rows.h"
#include <1131/Mirrored.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>

#include <algorithm>
#include <utility>

namespace ladder {
namespace {

// The instruction has no operands, so the next step is in the very next cell.
std::uint8_t BEGIN(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
    return Interpreter::proceed(accumulator, at + 1, ladder);
}

std::uint8_t END(std::uint8_t accumulator, const Cell*, CLadder& ladder) {
    return Interpreter::end(accumulator, ladder);
}

/// Lets the threads below run in the middle of a long program.
std::uint8_t YIELD(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
    // Even with a background time of 0 this sleeps 1 ms, because the loop body runs once and
    // Ladder_Sleep raises 0 to 1.
    sleepBackgroundTime(0);
    return Interpreter::proceed(accumulator, at + 1, ladder);
}

// Adds the step, the trait and the meaning to a row made by bodiless, while compiling.
consteval Row flow(Row row, Step step, const char* meaning, Trait trait = Trait::None) {
    row.info.step = step;
    row.info.trait = trait;
    row.info.meaning = meaning;
    return row;
}

// _END has the trait Moves so that Program::load also keeps it in the pass of the moves; without
// it that pass would have no last step.
constexpr Row ROWS[] = {
    bodiless(0, "__NOP", 0, 3.8e-6, OpCodeStatus_Internal),
    flow(bodiless(1, "_BEGIN", 0, 4.6e-6), BEGIN, "does nothing"),
    flow(bodiless(OPCODE_END, "_END", 0, 3.8e-6), END, "ends the program", Trait::Moves),
    bodiless(190, "__SLEEP", 1, 3.8e-6, OpCodeStatus_Internal),
    flow(bodiless(OPCODE_YIELD, "__YIELD", 0, 3.8e-6, OpCodeStatus_Internal), YIELD, "pauses"),
};

} // namespace

Family programFlow() {
    return ROWS;
}

// Program::load puts this step where decoding failed. What stands before still runs; then the
// event is logged, with A for a scan and C for the moves, and the program ends.
std::uint8_t unknownInstruction(std::uint8_t accumulator, const Cell*, CLadder& ladder) {
    const bool scan = Interpreter::pass(ladder) == Program::Pass::Scan;
    LogTracebackEvent(TRACEBACK_LADDER, GetCurPC(), HrdwGetThreadID(),
                      scan ? "1131Error A" : "1131Error C", __LINE__);
    return Interpreter::end(accumulator, ladder);
}

} // namespace ladder

using ladder::Program;

void CLadder::Execute_opcode() {
    makeReady(Program::Pass::Scan); // the image must know the program's points
    ladder::programImage.take();
    run(Program::Pass::Scan);
    // Written after the run, so the listed values replace what the scan left in these memories.
    // The exchange empties the list, which limits this to one scan.
    for (const auto& [memory, value] : std::exchange(newEdges, {}))
        *memory = value;
    ladder::programImage.putBack();
}

// Works without the program image. A change between this and a full scan loads the program anew
// each time.
void CLadder::Execute_MOV_opcode() {
    run(Program::Pass::MovesOnly);
}

// Asks for the pass already in use, so that reading the results does not force a reload.
const ladder::Results& CLadder::results() {
    makeReady(_pass);
    return _program.results();
}

void CLadder::run(Program::Pass pass) {
    makeReady(pass);
    std::uint8_t accumulator = ladder::BOOL_ON;
    // Starts with the accumulator on and goes round until a step has left _next null.
    for (_next = _program.begin(); _next;)
        accumulator = _next->step(accumulator, _next, *this);
}

void CLadder::makeReady(Program::Pass pass) {
    if (_loaded && _pass == pass)
        return;
    _pass = pass;
    load(activeProgram(), nvol1131.sVar1131);
}

void CLadder::load(std::span<const be16, ladder::PROGRAM_WORDS> program,
                   const SExtent& configuration) {
    const std::uint16_t range = configuration.uiRangeBoolTemp;
    // The end of the temporary bools limits how many results find room; NO_RANGE counts as a range
    // of 0.
    _program.load(program, _pass, firstEdgeMemory(configuration),
                  ladder::FIRST_TEMPORARY_BOOL + (range == ladder::NO_RANGE ? 0u : range));
    _loaded = true;
    wantsLongScans = false;
}

// Edge memories begin behind the last retentive bool, but not below the temporary bools.
std::uint16_t CLadder::firstEdgeMemory(const SExtent& configuration) {
    return std::max<std::uint16_t>(configuration.uiBRetainEnd + 1, ladder::FIRST_TEMPORARY_BOOL);
}

// Counts the temporary bools that the edges and the results of a program need, from
// FIRST_TEMPORARY_BOOL on. The result object is static, so two calls must not overlap.
std::uint16_t CLadder::rangeOfTemporaryBools(std::span<const be16> program,
                                             const SExtent& configuration, bool withInputs) {
    static ladder::Results results; // too large for a thread's stack
    results.find(program, firstEdgeMemory(configuration), ladder::END_OF_TEMPORARY_BOOLS);
    return results.endOfBools(withInputs) - ladder::FIRST_TEMPORARY_BOOL;
}

std::span<be16, ladder::PROGRAM_WORDS> CLadder::activeProgram() {
    return nvol1131.sVar1131.ulActiveBuffer ? nvol1131.ucLadder1 : nvol1131.ucLadder2;
}

std::span<be16, ladder::PROGRAM_WORDS> CLadder::freeProgram() {
    return nvol1131.sVar1131.ulActiveBuffer ? nvol1131.ucLadder2 : nvol1131.ucLadder1;
}

void Ladder_Sleep(std::uint32_t ms) {
    RTOS_Sleep(std::max<std::uint32_t>(ms, 1));
}

// Sleeps for the background time in steps of at most a second and reads the setting again after
// each. A shorter time takes effect at the next step, a longer one is ignored: with 5000 lowered
// to 2000 during the first second, one more step follows.
void ladder::sleepBackgroundTime(std::uint32_t whenZero) {
    constexpr std::uint32_t STEP_MS = 1000;
    const auto set = [whenZero] {
        const std::uint32_t time = nvol1131.sVar1131.ulBackgroundTime;
        return time ? time : whenZero;
    };
    const std::uint32_t start = RTOS_GetTicks();
    std::uint32_t passed = 0;
    std::uint32_t wanted = set();
    // The condition also keeps wanted - passed from wrapping below 0.
    do {
        Ladder_Sleep(std::min(wanted - passed, STEP_MS));
        passed = RTOS_GetTicks() - start;
        wanted = std::min(wanted, set());
    } while (passed < wanted);
}
