// Runs the steps of a translated program of the FMTH block. All values are floats; the functions of
// the library are computed in double precision.

#include "calculation/Formula.h"

#include <algorithm>
#include <cmath>

namespace blocks::formula {

namespace {

using enum Operation;

/// The low bits of the whole part; 255 for what has none.
std::uint8_t toByte(float value) {
    // Within this bound the conversion to a 64-bit integer is defined, and the narrowing then
    // keeps the low eight bits: 300 gives 44, -1.7 gives 255. NaN fails the comparison and gives
    // 255 as well.
    constexpr float TOO_LARGE = 0x1p32f;
    return static_cast<std::uint8_t>(std::abs(value) < TOO_LARGE ? static_cast<std::int64_t>(value)
                                                                 : 255);
}

// Serves for one execution, as its outcome only ever rises. Results are written in place, so a
// statement sees what those before it assigned, and after a failure the caller has to discard
// them, as runProgram does with lastGood.
class Machine {
public:
    Machine(const Inputs& inputs, bool tolerant, Results& results, Report& report)
        : _inputs(inputs), _tolerant(tolerant), _results(results), _report(report) {}

    /// A statement in which an operation fails still runs to its end.
    Outcome run(std::span<const Step> steps) {
        std::array<float, MOST_TOKENS / 2 + 1> stack; // an operator stands between two operands
        float* next = stack.data();
        for (const Step& step : steps) {
            // The branches below depend on the order of Operation: an operation listed in the
            // wrong group would take the wrong number of operands from the stack.
            const Operation operation = step.operation;
            _column = step.place;
            if (operation == Statement) {
                // Checked only where a statement begins, so the failed one has still made its
                // assignment, and of several errors in it the last is reported.
                if (_outcome == Outcome::Failed)
                    break;
                _line = step.place;
                // Drops the value that the statement before has left.
                next = stack.data();
            } else if (operation < Assign) {
                *next++ = operation == Number ? step.number.get() : load(step.variable);
            } else if (operation == Assign) {
                // The value stays on the stack for an assignment further out, and unconverted: AA1
                // = DA1 = 2.7 stores 2 in DA1 but 2.7 in AA1.
                assign(step.variable, next[-1]);
            } else if (operation < Add) {
                next[-1] = static_cast<float>(ofOne(operation, next[-1]));
            } else if (operation < If) {
                --next;
                next[-1] = ofTwo(operation, next[-1], next[0]);
            } else {
                // Both alternatives have been computed by now, so an error in the one not chosen
                // counts too: if(AI1 > 0; 1 / AI1; 0) still divides by zero when AI1 is 0.
                next -= 2;
                next[-1] = next[-1] == 1 ? next[0] : next[1];
            }
        }
        return _outcome;
    }

private:
    float load(Variable variable) const {
        const std::size_t i = variable.index;
        switch (variable.bank) {
        case Bank::AI:
            return _inputs.analog[i].value;
        case Bank::AIS:
            return _inputs.analog[i].status;
        case Bank::DI:
            return _inputs.discrete[i].value;
        case Bank::DIS:
            return _inputs.discrete[i].status;
        case Bank::MC:
            return _inputs.period;
        case Bank::AO:
            return _results.analog[i].value;
        case Bank::AA:
            return _results.analogLocals[i];
        default:
            return byte(variable);
        }
    }

    // Shared by load and assign. Inputs and MC must not get here, for the default would take them
    // for DA; load handles them itself, and the translator lets only banks from AO on be assigned.
    std::uint8_t& byte(Variable variable) const {
        const std::size_t i = variable.index;
        switch (variable.bank) {
        case Bank::AOS:
            return _results.analog[i].status;
        case Bank::DO:
            return _results.discrete[i].value;
        case Bank::DOS:
            return _results.discrete[i].status;
        default:
            return _results.discreteLocals[i];
        }
    }

    void assign(Variable variable, float value) const {
        if (variable.bank == Bank::AO)
            _results.analog[variable.index].value = value;
        else if (variable.bank == Bank::AA)
            _results.analogLocals[variable.index] = value;
        else
            byte(variable) = toByte(value);
    }

    /// Reports the error; answers what the operation gives instead.
    float fail(ErrorCode code) {
        const bool warns = code == DIVISION_BY_ZERO && _tolerant;
        _report = {_line, _column, code};
        // Relies on Outcome being ordered by severity: a later warning cannot hide a failure.
        _outcome = std::max(_outcome, warns ? Outcome::Warned : Outcome::Failed);
        return warns ? 0.0f : 1.0f;
    }

    /// The result of an operation within its domain, which takes back an earlier execution's report
    /// of that error.
    float within(bool domain, ErrorCode code, double result) {
        if (!domain)
            return fail(code);
        // Without the test for Failed, asin(2) + asin(0) would lose the report of its first term.
        // A tolerated division by zero keeps its report, as no caller passes that code.
        if (_report.code == code && _outcome != Outcome::Failed)
            _report = {};
        return static_cast<float>(result);
    }

    double ofOne(Operation operation, double x) {
        switch (operation) {
        case Negate:
            return -x;
        case Truth:
            return x > 0;
        case Abs:
            return std::abs(x);
        case Asin:
            return within(std::abs(x) <= 1, ARC_DOMAIN, std::asin(x));
        case Acos:
            return within(std::abs(x) <= 1, ARC_DOMAIN, std::acos(x));
        case Ceil:
            return std::ceil(x);
        case Cos:
            return std::cos(x);
        case Exp:
            return std::exp(x);
        case Floor:
            return std::floor(x);
        case Round: // halves go down
            // 2.5 gives 2, 2.6 gives 3 and -2.5 gives -3.
            return std::floor(x) + (static_cast<float>(x - std::floor(x)) > 0.5f);
        case Sin:
            return std::sin(x);
        case Tan:
            return std::tan(x);
        case IsBad:
            return x < +UNCERTAIN;
        case IsGood:
            return x >= +GOOD;
        case IsNotGood:
            return x < +GOOD;
        // IsNotBad. An uncertain status is thus neither bad nor good.
        default:
            return x >= +UNCERTAIN;
        }
    }

    float ofTwo(Operation operation, float a, float b) {
        switch (operation) {
        case Add:
            return a + b;
        case Subtract:
            return a - b;
        case Multiply:
            return a * b;
        case Divide:
            return b != 0 ? a / b : fail(DIVISION_BY_ZERO);
        case Power:
            return within(!(a < 0 && b == 0.5f), POWER_DOMAIN, std::pow(double{a}, double{b}));
        case Log:
            // The second operand is the base: log(8; 2) is 3. Base 1 is excluded because its
            // logarithm, the divisor, is 0.
            return within(a > 0 && b > 0 && b != 1, LOG_DOMAIN,
                          std::log10(double{a}) / std::log10(double{b}));
        case And:
            // Tests for exactly 1, which suffices because the translator turns each argument into
            // 0 or 1 by a comparison or Truth.
            return a == 1 && b == 1;
        case Or:
            return a == 1 || b == 1;
        case Equal:
            return a == b;
        case Unequal:
            return a != b;
        case Greater:
            return a > b;
        case NotLess:
            return a >= b;
        case Less:
            return a < b;
        default:
            return a <= b;
        }
    }

    const Inputs& _inputs;
    const bool _tolerant;
    Results& _results;
    Report& _report;
    Outcome _outcome = Outcome::Done;
    std::uint8_t _line = 0;
    std::uint8_t _column = 0;
};

// Steps beyond the length are not part of the program. activate relies on this when it sets the
// length to 0 before it replaces them.
std::span<const Step> stepsOf(const Program& program) {
    return std::span(program.steps).first(program.length);
}

} // namespace

bool setsStatus(const Program& program) {
    return std::ranges::any_of(stepsOf(program), [](const Step& step) {
        const Bank bank = step.variable.bank;
        return step.operation == Assign && (bank == Bank::AOS || bank == Bank::DOS);
    });
}

// The input must be of bank AI or DI. Index 2 of AI matches both AI3 and AI3S.
bool asksFor(const Program& program, Variable input) {
    const Bank status = input.bank == Bank::AI ? Bank::AIS : Bank::DIS;
    return std::ranges::any_of(stepsOf(program), [&](const Step& step) {
        const auto [bank, index] = step.variable;
        return index == input.index && (bank == input.bank || bank == status);
    });
}

// The report goes in with what the last execution left, since a good operation may withdraw it. An
// empty program is Done and changes nothing.
Outcome evaluate(const Program& program, const Inputs& inputs, bool tolerant, Results& results,
                 Report& report) {
    return Machine(inputs, tolerant, results, report).run(stepsOf(program));
}

} // namespace blocks::formula
