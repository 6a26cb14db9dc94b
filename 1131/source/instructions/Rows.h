// How an instruction's body becomes its row in the instruction table and its step in a running
// program.
//
// A family of instructions is one source file with its bodies and its rows; Instructions.cpp joins
// the families. A body has one of two forms, and its operand struct says what its words name:
//
//     std::uint8_t body(std::uint8_t accumulator, const Operands& o);   // bit logic
//     void body(CLadder& ladder, const Operands& o);                    // everything else
#pragma once

#include <1131/Instructions.h>
#include <1131/Ladder.h>

#include <cstdint>
#include <span>
#include <string_view>

namespace ladder {

template <typename Body>
struct BodyForm;
template <typename O>
struct BodyForm<std::uint8_t (*)(std::uint8_t, const O&)> {
    using Operands = O;
    static constexpr bool onAccumulator = true;
};
template <typename O>
struct BodyForm<void (*)(CLadder&, const O&)> {
    using Operands = O;
    static constexpr bool onAccumulator = false;
};

constexpr std::uint8_t truth(bool value) {
    return value ? BOOL_ON : BOOL_OFF;
}

struct Interpreter {
    /// Goes on with the step at `at`: the steps call each other where the compiler turns that into
    /// a jump, otherwise the interpreter's loop calls one after the other.
    static std::uint8_t proceed(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
#ifdef LADDER_STEPS_JUMP
        return at->step(accumulator, at, ladder);
#else
        ladder._next = at;
        return accumulator;
#endif
    }
    /// Ends the pass.
    static std::uint8_t end(std::uint8_t accumulator, CLadder& ladder) {
        ladder._next = nullptr;
        return accumulator;
    }
    static Program::Pass pass(const CLadder& ladder) {
        return ladder._pass;
    }
};

template <auto Body>
using OperandsOf = typename BodyForm<decltype(Body)>::Operands;

/// Runs the body of the instruction at `at`, whose operand cells are its operand struct.
template <auto Body>
std::uint8_t call(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
    const auto& operands = *reinterpret_cast<const OperandsOf<Body>*>(at + 1);
    if constexpr (BodyForm<decltype(Body)>::onAccumulator) {
        return Body(accumulator, operands);
    } else {
        Body(ladder, operands);
        return accumulator;
    }
}

template <auto Body>
inline constexpr std::size_t cellsOfStep = 1 + sizeof(OperandsOf<Body>) / CELL;

template <auto Body>
std::uint8_t step(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
    accumulator = call<Body>(accumulator, at, ladder);
    return Interpreter::proceed(accumulator, at + cellsOfStep<Body>, ladder);
}

/// Two instructions that follow one another, as one step.
template <auto First, auto Second>
std::uint8_t doubleStep(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
    accumulator = call<First>(accumulator, at, ladder);
    at += cellsOfStep<First>;
    accumulator = call<Second>(accumulator, at, ladder);
    return Interpreter::proceed(accumulator, at + cellsOfStep<Second>, ladder);
}

struct Row {
    std::uint16_t opcode;
    OpCodeInfo info;
};

constexpr OpCodeInfo named(std::string_view name, double seconds, std::uint32_t words,
                           OpCodeStatus status) {
    OpCodeInfo info{};
    name.copy(info.name, sizeof info.name - 1);
    info.time = seconds;
    info.words = words;
    info.eStatus = status;
    return info;
}

/// The row of an instruction with a body.
template <auto Body>
constexpr Row row(std::uint16_t opcode, std::string_view name, double seconds,
                  Trait trait = Trait::None) {
    Row result{opcode, named(name, seconds, 0, OpCodeStatus_Used)};
    result.info.operands = operandKinds<OperandsOf<Body>>;
    for (const Kind kind : result.info.operands)
        result.info.words += kind != Kind::EdgeMemory;
    result.info.step = step<Body>;
    result.info.trait = trait;
    return result;
}

/// An instruction with EN and ENO before the operands of its plain form.
template <typename Operands>
struct Enabled {
    Bool en, eno;
    Operands operands;
};

/// The body of an instruction whose operand struct does the work: `run(ladder)`, and in the form
/// with EN and ENO `disable()` while EN is off.
template <typename Operands>
void enabled(CLadder& ladder, const Enabled<Operands>& o) {
    if (o.en == BOOL_OFF) {
        o.eno = BOOL_OFF;
        o.operands.disable();
    } else {
        o.eno = BOOL_ON;
        o.operands.run(ladder);
    }
}
template <typename Operands>
void plain(CLadder& ladder, const Operands& operands) {
    operands.run(ladder);
}

/// The families. Each is defined in the file of its name.
std::span<const Row> programFlow();
std::span<const Row> bitLogic();
std::span<const Row> timersAndCounters();
std::span<const Row> valueLogic();

/// The step that does the work of two in a row, or null when there is none.
Step joined(Step first, Step second);
/// Takes the place of an instruction that cannot run: reports it and ends the pass.
std::uint8_t unknownInstruction(std::uint8_t accumulator, const Cell* at, CLadder& ladder);

} // namespace ladder
