// How an instruction's body becomes its row in the instruction table and its step in a running
// program.
//
// A family of instructions is one source file with its bodies and its rows; Instructions.cpp joins
// the families. A row that is wrong in itself does not build; rows that do not fit together end the
// program at its start. A body has one of two forms, and its operand struct says what its words
// name:
//
//     std::uint8_t body(std::uint8_t accumulator, const Operands& o);   // bit logic
//     void body(CLadder& ladder, const Operands& o);                    // everything else
#pragma once

#include <1131/Instructions.h>
#include <1131/Ladder.h>

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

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

/// Adds the scan delta to an elapsed time. It stops at the end of its range, so that the longest
/// preset time passes too.
inline void advance(const LongD& elapsed, const CLadder& ladder) {
    const std::uint32_t sum = elapsed + ladder.lScanDelta;
    elapsed = sum < elapsed ? std::numeric_limits<std::uint32_t>::max() : sum;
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
    static Program::Pass pass(const CLadder& ladder) { return ladder._pass; }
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

/// One instruction, or several that follow one another.
template <auto... Bodies>
std::uint8_t step(std::uint8_t accumulator, const Cell* at, CLadder& ladder) {
    ((accumulator = call<Bodies>(accumulator, at, ladder), at += cellsOfStep<Bodies>), ...);
    return Interpreter::proceed(accumulator, at, ladder);
}

struct Row {
    std::uint16_t opcode;
    OpCodeInfo info;
};

/// Stands where a row is wrong: calling it while the table is compiled stops the compiler.
void wrongRow(const char* why);

/// The row of an instruction without a body: a program that uses it is refused. `words` and
/// `seconds` are the configuration tool's count of its operands and estimate of its run time.
constexpr Row bodiless(std::uint16_t opcode, std::string_view name, std::uint32_t words,
                       double seconds, OpCodeStatus status = OpCodeStatus_Used) {
    Row row{opcode, {.time = seconds, .words = words, .eStatus = status}};
    if (opcode >= NUM_OF_OPCODES || name.size() >= sizeof row.info.name)
        wrongRow("no such opcode, or too long a name");
    name.copy(row.info.name, name.size());
    return row;
}

template <typename Operands>
inline constexpr Operands declared{};

/// The row of an instruction with a body, whose operands must come to the tool's word count.
template <auto Body>
consteval Row row(std::uint16_t opcode, std::string_view name, std::uint32_t words, double seconds,
                  const char* meaning, Trait trait = Trait::None) {
    Row result = bodiless(opcode, name, words, seconds);
    result.info.operands = operandKinds<OperandsOf<Body>>;
    for (const Kind kind : result.info.operands)
        words -= kind != Kind::EdgeMemory;
    if (words != 0)
        wrongRow("the operands disagree with the word count");
    result.info.step = step<Body>;
    result.info.trait = trait;
    result.info.meaning = meaning;
    result.info.roles = &declared<OperandsOf<Body>>;
    return result;
}

// --- bodies for operand structs that do the work themselves --------------------------------------

/// ENO, with what it tells. Where the work cannot fail that is only EN, whatever the values are.
template <typename Operands>
constexpr Bool enoOf() {
    if constexpr (requires(const Operands& o) { o.run(true); })
        return Bool("enabled, and not in save mode");
    else if constexpr (requires(const Operands& o, CLadder& ladder) {
                           { o.run(ladder) } -> std::same_as<void>;
                       })
        return Bool("enabled");
    else
        return Bool("enabled, and the result is valid");
}

/// An instruction with EN and ENO before the operands of its plain form.
template <typename Operands>
struct Enabled {
    Bool en{"enable"}, eno = enoOf<Operands>();
    Operands operands;
};

/// `run(ladder)`, in every scan.
template <typename Operands>
void plain(CLadder& ladder, const Operands& operands) {
    operands.run(ladder);
}

/// What ENO becomes.
using Eno = std::optional<bool>;
inline constexpr Eno ENO_STAYS = std::nullopt;

/// `disable()` while EN is off, otherwise `run(ladder)`. One that can fail answers what ENO
/// becomes.
template <typename Operands>
void enabled(CLadder& ladder, const Enabled<Operands>& o) {
    if (o.en == BOOL_OFF) {
        o.eno = BOOL_OFF;
        o.operands.disable();
    } else if constexpr (std::is_void_v<decltype(o.operands.run(ladder))>) {
        o.eno = BOOL_ON;
        o.operands.run(ladder);
    } else if (const Eno eno = o.operands.run(ladder)) {
        o.eno = truth(*eno);
    }
}

/// `out` becomes `result()`, which is optional where it can fail. While there is none, or EN is
/// off, `out` and ENO are zero.
template <typename Operands>
void function(CLadder&, const Enabled<Operands>& o) {
    o.eno = truth(o.en != BOOL_OFF);
    if (o.en == BOOL_OFF) {
        o.operands.out = 0;
    } else if (const std::optional result = o.operands.result()) {
        o.operands.out = *result;
    } else {
        o.eno = BOOL_OFF;
        o.operands.out = 0;
    }
}

// --- the table -----------------------------------------------------------------------------------

using Family = std::span<const Row>;

Family programFlow(); ///< in engine/Ladder.cpp; the others in the files of their names
Family bitLogic();
Family timersAndCounters();
Family valueLogic();
Family severalInputs();
Family analogProcessing();
Family totalisers();
Family ramps();
Family setpointProgram();
Family alarms();
Family fifo();
Family realTimeAlarm();
Family pid();
Family enhancedPid();
Family rackReadings();
Family analogModules();
Family inputConditioning();
Family pulseAccumulators();

/// Why the families do not make up the table: an opcode or a name twice, or an opcode without a
/// row. Empty when they do.
std::string findMisfit(std::span<const Family> families);

/// The step that does the work of two in a row, the first of which may be such a one itself, or
/// null when there is none.
Step joined(Step first, Step next);
/// Takes the place of an instruction that cannot run: reports it and ends the pass.
std::uint8_t unknownInstruction(std::uint8_t accumulator, const Cell* at, CLadder& ladder);

} // namespace ladder
