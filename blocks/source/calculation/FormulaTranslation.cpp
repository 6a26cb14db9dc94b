// Translates the FMTH block's language by the precedence of its operators.
//
// An operand becomes a step at once. An operator waits on a stack until one that binds no tighter
// follows, a function or a parenthesis until it is closed. The tightest is ^ (to the right), then
// come * and /, then + and - (also as a sign), then comparison and assignment. Comparisons stand
// only in the conditions of if, and and or, where `AA1 = 5` as a whole is one too.

#include "calculation/FormulaWords.h"

namespace blocks::formula {

namespace {

using enum Operation;

/// The tokens of statements, across their continuations.
class Source {
public:
    Source(std::span<const Line, LINES> lines, std::uint16_t written)
        : _lines(lines), _written(written) {}

    /// To the next statement; false behind the last line.
    bool nextLine() {
        if (_line == LINES)
            return false;
        _words = Words(_lines[_line++]);
        _taken = 0;
        return true;
    }
    /// Passes one continuation; a second one is a token that nothing expects.
    const Token& take() {
        takeFromLine();
        if (_token.kind == CONTINUATION && nextLine())
            takeFromLine();
        return _token;
    }
    const Token& token() const { return _token; }
    std::uint8_t line() const { return _line; }
    std::uint8_t column() const { return static_cast<std::uint8_t>(_taken + 1); }

private:
    void takeFromLine() {
        _token = _written >> (_line - 1) & 1 ? _words.next() : Token{NEVER_WRITTEN};
        ++_taken;
    }

    std::span<const Line, LINES> _lines;
    std::uint16_t _written;
    std::uint8_t _line = 0; ///< from 1
    std::uint8_t _taken = 0;
    Words _words{_lines[0]};
    Token _token{};
};

enum Precedence : std::uint8_t { BRACKET, LOOSEST, SUM, PRODUCT, POWER };

/// An operator or an open bracket on the stack.
struct Waiting {
    Precedence precedence;
    Operation operation; ///< Statement for a bracket without a function
    Variable variable{};
    std::uint8_t arguments = 0; ///< of a bracket: those that are complete
    bool compares = false;      ///< of a bracket: the present argument has its comparison

    bool wantsCondition() const {
        return operation == And || operation == Or || (operation == If && arguments == 0);
    }
    bool mayCompare() const { return wantsCondition() && !compares; }
    int fewestArguments() const { return operation == If ? 3 : operation >= Log ? 2 : 1; }
    int mostArguments() const {
        return operation == And || operation == Or ? 3 : fewestArguments();
    }
};

/// Its functions answer false when the source's present token does not fit.
class Translator {
public:
    Translator(Source& source, Program& program) : _source(source), _program(program) {}

    bool statement() {
        if (_source.take().kind == END_OF_LINE)
            return true;
        _program.steps[_program.length] = {Statement, _firstLine};
        ++_program.length;
        push({BRACKET, Statement});
        do {
            if (!operand() || !closingBrackets())
                return false;
            if (_source.token().kind == END_OF_LINE) {
                reduce(LOOSEST);
                return _depth == 1;
            }
        } while (infix());
        return false;
    }

private:
    char kind() const { return _source.token().kind; }
    void push(const Waiting& waiting) { _stack[_depth++] = waiting; }
    Waiting& top() { return _stack[_depth - 1]; }
    /// The place of the innermost open bracket.
    std::size_t innermost() const {
        std::size_t place = _depth - 1;
        while (_stack[place].precedence != BRACKET)
            --place;
        return place;
    }
    Waiting& bracket() { return _stack[innermost()]; }

    void emit(Step step) {
        step.place = _source.column();
        _program.steps[_program.length] = step;
        ++_program.length;
    }
    void emitTop() {
        emit({.operation = top().operation, .variable = top().variable});
        --_depth;
    }
    /// Emits the operators that bind at least so much.
    void reduce(Precedence least) {
        while (top().precedence >= least)
            emitTop();
    }

    /// Whether the = behind the operand assigns. Behind other terms of a condition it compares.
    bool assigns(const Step& operand) {
        return kind() == '=' && operand.operation == Load && operand.variable.bank >= Bank::AO &&
               !(bracket().mayCompare() && top().precedence > LOOSEST);
    }

    bool statusTest(Operation test) {
        if (_source.take().kind != '(' || _source.take().kind != OPERAND)
            return false;
        emit(_source.token().step);
        emit({test});
        if (_source.take().kind != ')')
            return false;
        _source.take();
        return true;
    }

    /// An operand with the signs, brackets and assignments before it.
    bool operand() {
        for (;;) {
            const Step step = _source.token().step;
            switch (kind()) {
            case '-':
                push({SUM, Negate});
                break;
            case FUNCTION:
                if (_source.take().kind != '(')
                    return false;
                [[fallthrough]];
            case '(':
                push({BRACKET, step.operation});
                break;
            case STATUS_TEST:
                return statusTest(step.operation);
            case NUMBER:
            case OPERAND:
                _source.take();
                if (!assigns(step)) {
                    emit(step);
                    return true;
                }
                push({LOOSEST, Assign, step.variable});
                break;
            default:
                return false;
            }
            _source.take();
        }
    }

    void endArgument() {
        const std::size_t place = innermost(), inside = place + 1;
        Waiting& open = _stack[place];
        const bool equality =
            open.mayCompare() && inside < _depth && _stack[inside].operation == Assign;
        if (equality) {
            while (inside + 1 < _depth)
                emitTop();
            emit({.operation = Load, .variable = top().variable});
            top().operation = Equal;
        }
        reduce(LOOSEST);
        if (open.mayCompare() && !equality)
            emit({Truth});
        if ((open.operation == And || open.operation == Or) && open.arguments > 0)
            emit({open.operation});
        ++open.arguments;
        open.compares = false;
    }

    bool closingBrackets() {
        for (; kind() == ')'; _source.take()) {
            endArgument();
            const Waiting open = _stack[--_depth];
            if (_depth == 0 || open.arguments < open.fewestArguments())
                return false;
            if (open.operation != Statement && open.operation != And && open.operation != Or)
                emit({open.operation});
        }
        return true;
    }

    bool arithmetic(Precedence precedence, Operation operation) {
        if (precedence != POWER)
            reduce(precedence);
        push({precedence, operation});
        _source.take();
        return true;
    }

    bool comparison() {
        if (!bracket().mayCompare())
            return false;
        reduce(LOOSEST);
        top().compares = true;
        const char first = kind();
        const char second = _source.take().kind;
        Operation operation = first == '=' ? Equal : first == '>' ? Greater : Less;
        if ((first != '=' && second == '=') || (first == '<' && second == '>')) {
            operation = second == '>' ? Unequal : first == '>' ? NotLess : NotGreater;
            _source.take();
        }
        push({LOOSEST, operation});
        return true;
    }

    /// What stands between two operands.
    bool infix() {
        switch (kind()) {
        case '+':
            return arithmetic(SUM, Add);
        case '-':
            return arithmetic(SUM, Subtract);
        case '*':
            return arithmetic(PRODUCT, Multiply);
        case '/':
            return arithmetic(PRODUCT, Divide);
        case '^':
            return arithmetic(POWER, Power);
        case '=':
        case '>':
        case '<':
            return comparison();
        case ';':
            endArgument();
            if (top().arguments == top().mostArguments())
                return false;
            _source.take();
            return true;
        default:
            return false;
        }
    }

    Source& _source;
    Program& _program;
    const std::uint8_t _firstLine = _source.line();
    std::array<Waiting, 1 + MOST_TOKENS> _stack;
    std::size_t _depth = 0;
};

} // namespace

Report translate(std::span<const Line, LINES> lines, std::uint16_t written, Program& program) {
    // A word that is none ends its line, and what stands before it may well be a statement.
    for (std::uint8_t number = 1; const Line& line : lines)
        if (const Report report = checkWords(line, number++); report.code != NO_ERROR)
            return report;
    Source source(lines, written);
    program = {};
    while (source.nextLine())
        if (!Translator(source, program).statement() && source.token().kind != NEVER_WRITTEN)
            return {source.line(), source.column(), SYNTAX_ERROR};
    return {};
}

} // namespace blocks::formula
