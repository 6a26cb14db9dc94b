// The engine's vocabulary: the one table of all instructions, indexed by opcode.
//
// A program is a sequence of 16-bit words: an opcode, then exactly as many operand words as its row
// says, then the next opcode, to the first _END. Preparation, interpreter, move-only pass and
// assembler work from the rows; a new instruction is its row and its body (instructions/Rows.h).
#pragma once

#include <1131/Operands.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class CLadder;

namespace ladder {

/// One element of a program that is ready to run: an instruction's step, or one of its operands.
union Cell;
/// Runs the instruction at `at` and gives the accumulator on.
using Step = std::uint8_t (*)(std::uint8_t accumulator, const Cell* at, CLadder& ladder);
union Cell {
    Step step;
    void* element;
    Channel channel;
    const char* role; ///< of an operand that belongs to no program

    Cell() {}
};
static_assert(sizeof(Cell) == CELL);

/// What sets an instruction apart from the others.
enum class Trait : std::uint8_t {
    None,
    Moves,      ///< also runs in the move-only pass
    Clock,      ///< needs the time of day before each scan
    SafeValues, ///< its operands name the safe output values of a module
};

} // namespace ladder

enum OpCodeStatus : std::uint32_t {
    OpCodeStatus_Reserved = 0,
    OpCodeStatus_Used = 1,
    OpCodeStatus_Internal = 2, ///< put in by the preparation, not by the tool
};

struct OpCodeInfo {
    char name[12];
    double time; ///< estimated seconds; places the yields
    std::uint32_t words;
    OpCodeStatus eStatus;
    std::span<const ladder::OperandKind> operands; ///< empty when the instruction has no body
    ladder::Step step; ///< null: a program that uses the opcode is refused
    ladder::Trait trait;
    const char* meaning; ///< a few words for a person
    const void* roles;   ///< the operand struct as it is declared

    /// Whether it begins a rung, whatever the accumulator is.
    bool beginsRung() const {
        return std::string_view(name).starts_with("LD") && !operands[0].isCoil;
    }
};

inline constexpr std::uint32_t NUM_OF_OPCODES = 241;
extern const std::array<OpCodeInfo, NUM_OF_OPCODES> kasOpCodeInfo;

namespace ladder {

/// The opcodes that the engine treats by name.
enum OpCode : std::uint16_t {
    OPCODE_END = 2,
    OPCODE_YIELD = 191,
};

/// What one operand word is, for a person.
struct OperandRole {
    Kind kind;
    std::string role; ///< one that the instruction has several times is numbered: "input 2"
};
std::vector<OperandRole> rolesOf(const OpCodeInfo& instruction);

} // namespace ladder
