// The language of the FMTH block: ten lines of text, translated once and run in every execution.
//
//     AO1 = if(good(AI1S); AI1 * 2; AO1)     a statement is an expression, normally an assignment
//     AA1 = AA1 + #                          it goes on in the next line; what follows # is comment
//           AI2 * MC
//
// The translation is a list of steps in postfix order, for a stack of floats. Neither translating
// nor running recurses, allocates or keeps anything outside the records below.
#pragma once

#include <blocks/Fields.h>

#include <span>

namespace blocks::formula {

inline constexpr std::size_t LINES = 10;
inline constexpr std::size_t LINE_LENGTH = 100;
/// A token takes at least a character.
inline constexpr std::size_t MOST_TOKENS = LINES * LINE_LENGTH;

using Line = Text<LINE_LENGTH>;

enum ErrorCode : std::uint8_t {
    NO_ERROR = 0,
    UNKNOWN_VARIABLE = 1,
    UNKNOWN_WORD = 2,
    DIVISION_BY_ZERO = 3,
    LOG_DOMAIN = 4,
    POWER_DOMAIN = 5,
    ARC_DOMAIN = 6,
    SYNTAX_ERROR = 7,
};

/// Lines count from 1. The column is 1 more than the tokens that had been taken from the line.
struct Report {
    std::uint8_t line = 0;
    std::uint8_t column = 0;
    std::uint8_t code = NO_ERROR;
};

// --- variables -----------------------------------------------------------------------------------

struct Inputs {
    std::span<const FloatStatus, 10> analog;     ///< AI1 to AI10
    std::span<const DiscreteStatus, 4> discrete; ///< DI1 to DI4
    float period;                                ///< MC
};

/// What statements may assign.
struct Results {
    std::array<FloatStatus, 2> analog;           ///< AO1 and AO2
    std::array<DiscreteStatus, 2> discrete;      ///< DO1 and DO2
    std::array<befloat, 20> analogLocals;        ///< AA1 to AA20
    std::array<std::uint8_t, 10> discreteLocals; ///< DA1 to DA10
};

/// The kinds of variable, as the language names them; from AO on they may be assigned.
enum class Bank : std::uint8_t { MC, AI, AIS, DI, DIS, AO, AOS, DO, DOS, AA, DA };

struct Variable {
    Bank bank;
    std::uint8_t index; ///< from 0
};

// --- programs ------------------------------------------------------------------------------------

enum class Operation : std::uint8_t {
    Statement, ///< begins one
    // without operands
    Number,
    Load,
    // of one operand
    Assign,
    Negate,
    Truth,
    Abs,
    Asin,
    Acos,
    Ceil,
    Cos,
    Exp,
    Floor,
    Round,
    Sin,
    Tan,
    IsBad,
    IsGood,
    IsNotGood,
    IsNotBad,
    // of two
    Add,
    Subtract,
    Multiply,
    Divide,
    Power,
    Log,
    And,
    Or,
    Equal,
    Unequal,
    Greater,
    NotLess,
    Less,
    NotGreater,
    // of three
    If,
};

struct Step {
    Operation operation;
    std::uint8_t place; ///< for reports: the line of a Statement, else the column
    Variable variable;
    befloat number;
};

struct Program {
    be16 length = 0;
    /// Besides a step for each statement, no text has more steps than characters.
    std::array<Step, LINES + MOST_TOKENS> steps{};
};

/// Reports the first word of a line that the language does not know. The line counts up to there.
Report checkWords(const Line& line, std::uint8_t number);

/// Translates the lines, or reports the first unknown word or else the first syntax error.
/// `written` has a bit for each line that was ever written: a statement that is continued into
/// another line is left unfinished.
Report translate(std::span<const Line, LINES> lines, std::uint16_t written, Program& program);

/// Whether a statement asks for the value of an input, AI or DI, or for its status.
bool asksFor(const Program& program, Variable input);

/// Whether a statement sets the status of an output.
bool setsStatus(const Program& program);

enum class Outcome { Done, Warned, Failed };

/// Runs the statements until one fails, and reports why. With `tolerant` a division by zero gives 0
/// and only warns.
Outcome evaluate(const Program& program, const Inputs& inputs, bool tolerant, Results& results,
                 Report& report);

} // namespace blocks::formula
