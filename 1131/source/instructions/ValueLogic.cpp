// Moves, conversions, arithmetic, comparison and selection of 32-bit values.
//
// Arithmetic is in single precision.

#include "instructions/Floats.h"
#include "instructions/Rows.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>

namespace ladder {
namespace {

// Truncates through the signed range and keeps the bit pattern: -2.7 becomes -2, stored as
// 0xFFFFFFFE. MOVFL truncates straight to an unsigned long instead.
std::uint32_t signedLong(float value) {
    return static_cast<std::uint32_t>(truncated<std::int32_t>(value));
}
std::uint8_t lowByte(std::uint32_t value) {
    return static_cast<std::uint8_t>(value);
}

// --- moves between the dynamic and the static areas ----------------------------------------------

template <typename From, typename To>
struct Move {
    From from{"input"};
    To to{"output"};
};
void MOVLL(CLadder&, const Move<LongD, LongS>& o) {
    o.to = o.from;
}
// The inner cast makes the word signed before it becomes a float: 0xFFFFFFFF gives -1, not
// 4294967296. A float holds 24 significant bits, so larger longs are rounded, for example 16777217
// to 16777216.
void MOVLF(CLadder&, const Move<LongD, FloatS>& o) {
    o.to = static_cast<float>(static_cast<std::int32_t>(o.from.get()));
}
void MOVFL(CLadder&, const Move<FloatD, LongS>& o) {
    o.to = truncated<std::uint32_t>(o.from);
}
void MOVFF(CLadder&, const Move<FloatD, FloatS>& o) {
    o.to = o.from;
}

// --- functions: the operands behind EN and ENO, and the result -----------------------------------

template <auto Operation>
struct Arithmetic {
    FloatS a{"input"}, b{"input"};
    FloatD out{"output"};
    // The operation is fixed at compile time, and input 1 is passed first, which matters to the
    // difference, the quotient and the remainder.
    float result() const { return Operation(a, b); }
};

// A zero divisor, -0 included, gives an infinity with the sign of the dividend alone: -3 / 0 is
// minus infinity, and 0 / 0 is plus infinity rather than NaN.
float quotient(float a, float b) {
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    if (b == 0)
        return a < 0 ? -INFINITE : INFINITE;
    return a / b;
}

/// Of the operands' integer parts.
float remainder(float a, float b) {
    // Both operands lose their fractions first, so 7.9 and 3.2 leave 7 % 3 = 1. The sign follows
    // the dividend: -7 and 3 leave -1. In 64 bits the lowest 32-bit integer % -1 cannot overflow.
    const std::int64_t dividend = truncated<std::int32_t>(a);
    const std::int64_t divisor = truncated<std::int32_t>(b);
    // A divisor between -1 and 1 has become 0 here and gives 0 instead of an integer division by
    // zero.
    return divisor == 0 ? 0 : static_cast<float>(dividend % divisor);
}

template <auto Operation>
struct Conversion {
    FloatS in{"input"};
    FloatD out{"output"};
    float result() const { return Operation(in); }
};

// Works on longs, but bits 8 to 31 of the input are dropped before the operation: 0x157 is treated
// as 0x57.
template <auto Operation>
struct ByteConversion {
    LongS in{"input"};
    LongD out{"output"};
    std::uint32_t result() const { return Operation(lowByte(in)); }
};

// A digit above 9 counts as 9: 0x57 gives 57, and 0x4C gives 4 * 10 + 9 = 49.
std::uint32_t fromBcd(std::uint8_t digits) {
    return std::min(digits >> 4, 9) * 10 + std::min(digits & 0xF, 9);
}
// Numbers above 99 are shown as 99, the most that two digits hold. 57 gives 5 * 16 + 7 = 0x57.
std::uint32_t toBcd(std::uint8_t value) {
    const std::uint32_t shown = std::min<std::uint32_t>(value, 99);
    return shown / 10 * 16 + shown % 10;
}

struct BoolToLong {
    Bool in{"input"};
    LongD out{"output"};
    // Tests for BOOL_ON, whereas Inversion and the selections below test against BOOL_OFF: a value
    // that is neither would count as 0 here but as on there.
    std::uint32_t result() const { return in == BOOL_ON; }
};
struct LongToBool {
    Bool out{"output"};
    LongS in{"input"};
    // Looks at bit 0 alone, so 2 gives off and 3 gives on.
    std::uint8_t result() const { return truth(in & 1); }
};
struct Inversion {
    Bool in{"input"}, out{"output"};
    std::uint8_t result() const { return truth(in == BOOL_OFF); }
};

// With a NaN operand the result is off for each of the four orderings used in the table.
template <auto Operation>
struct Comparison {
    Bool out{"output"};
    FloatS a{"input"}, b{"input"};
    std::uint8_t result() const { return truth(Operation(a, b)); }
};
// _DF uses this with above and _EQr with atMost, so the two are opposites: for 3.0 and 3.5 with a
// tolerance of 0.5, _EQr is on and _DF is off. If an input is NaN, both are off.
template <auto Operation>
struct DifferenceCheck {
    FloatS tolerance{"tolerance"};
    Bool out{"output"};
    FloatS a{"input"}, b{"input"};
    std::uint8_t result() const { return truth(Operation(std::fabs(a - b), tolerance)); }
};

struct Limiter {
    FloatS low{"low limit"}, in{"input"}, high{"high limit"};
    FloatD out{"output"};
    float result() const { return limited(in, low, high); }
};

struct FloatSelection {
    Bool second{"take input 2"};
    Several<FloatS, 2> in = each("input");
    FloatD out{"output"};
    // The comparison yields 0 or 1, which is the index of the input taken.
    float result() const { return in[second != BOOL_OFF]; }
};
struct BoolSelection {
    Bool second{"take input 2"}, out{"output"};
    Several<Bool, 2> in = each("input");
    std::uint8_t result() const { return in[second != BOOL_OFF]; }
};
// The inputs are two fields and not a Several, because the output and the selector are declared
// between them. A selector of 0 takes in0; another number, 7 as well as 1, takes in1.
struct BoolMultiplexer {
    Bool in0{"input"}, out{"output"};
    LongS selector{"selector: 0 is input 1"};
    Bool in1{"input"};
    std::uint8_t result() const { return selector == 0 ? in0 : in1; }
};
struct FloatMultiplexer {
    LongS selector{"selector: 0 is input 1"};
    Several<FloatS, 2> in = each("input");
    FloatD out{"output"};
    // Reduces the selector to 0 or 1, so that a large number cannot index past the second input.
    float result() const { return in[selector != 0]; }
};

/// The float whose encoding the low bytes form, the first one most significant.
struct BytesToFloat {
    Several<LongS, 4> bytes = each("byte");
    FloatD out{"output"};
    Bool reversed{"byte 1 is the lowest"};
    float result() const {
        // Each byte pushes the earlier ones up by 8 bits: 0x3F, 0x80, 0, 0 build 0x3F800000, which
        // is 1.0. In the opposite order they build 0x0000803F, which has to be reversed to give
        // the same float.
        std::uint32_t pattern = 0;
        for (const LongS& byte : bytes)
            pattern = pattern << 8 | lowByte(byte);
        return std::bit_cast<float>(reversed ? records::reverse(pattern) : pattern);
    }
};

// --- functions with several outputs --------------------------------------------------------------

struct Constants {
    Several<FloatS, 3> in = each("input");
    Several<FloatD, 3> out = each("output");

    // Clears the outputs, so that they do not keep the values of the last run.
    void disable() const {
        for (const FloatD& value : out)
            value = 0;
    }
    void run(const CLadder&) const {
        for (int i = 0; i < 3; ++i)
            out[i] = in[i];
    }
};

/// Passes the input to one of two outputs. The other keeps its value unless it is to be cleared.
struct OutputSelection {
    Several<Bool, 2> clear = each("clear the unused output");
    Bool second{"to output 2"};
    FloatD out0{"output"};
    FloatS in{"input"};
    FloatD out1{"output"};

    // Clears both outputs whatever the clear operands say; those matter to run alone.
    void disable() const {
        out0 = 0;
        out1 = 0;
    }
    void run(const CLadder&) const {
        const bool toSecond = second != BOOL_OFF;
        (toSecond ? out1 : out0) = in;
        // The index is that of the output not chosen: with the value sent to output 2, !toSecond
        // is 0, and clear[0] decides about out0.
        if (clear[!toSecond] == BOOL_ON)
            (toSecond ? out0 : out1) = 0;
    }
};

/// Scales twelve floats into longs.
struct LongValues {
    // Inputs and outputs alternate in blocks of four, so input 5 is declared after output 4.
    struct Four {
        Several<FloatS, 4> in = each("input");
        Several<LongD, 4> out = each("output");
    };
    FloatS factor{"factor"};
    Four values[3];
};
// Handles the gate itself because a second condition applies: unless ulNewProgram is FLAG_OFF, the
// function counts as disabled even with EN on. ENO is then off and the twelve outputs are 0, not
// held. Otherwise the product is truncated: 2.5 * 3 gives 7.
void LONGVALUE(CLadder&, const Enabled<LongValues>& gated) {
    const LongValues& o = gated.operands;
    const bool on = gated.en != BOOL_OFF && nvol1131.sVar1131.ulNewProgram == FLAG_OFF;
    gated.eno = truth(on);
    for (const LongValues::Four& four : o.values)
        for (int i = 0; i < 4; ++i)
            four.out[i] = on ? signedLong(four.in[i] * o.factor) : 0;
}

constexpr auto sum = [](float a, float b) { return a + b; };
constexpr auto difference = [](float a, float b) { return a - b; };
constexpr auto product = [](float a, float b) { return a * b; };
// Equal inputs give a. If a is NaN the comparison fails and b is returned, whereas a NaN in b is
// passed on. smaller behaves alike.
constexpr auto larger = [](float a, float b) { return a >= b ? a : b; };
constexpr auto smaller = [](float a, float b) { return a <= b ? a : b; };
// Objects rather than types, because the templates above take their operation as a value.
constexpr std::greater<float> above;
constexpr std::greater_equal<float> atLeast;
constexpr std::less<float> below;
constexpr std::less_equal<float> atMost;
constexpr auto magnitude = [](float value) { return std::fabs(value); };
constexpr auto integerPart = [](float value) {
    return static_cast<float>(truncated<std::int32_t>(value));
};
// The ~ works on an int and sets the upper bits too, so lowByte cuts them off: 0x0F gives 0xF0.
constexpr auto complement = [](std::uint8_t byte) { return lowByte(~byte); };

// The number after the name counts the operands, including EN and ENO where a function has them:
// MOVLL has 2, _SBT has three plus both, so 5, and _LONGVALUE has the factor, 24 values and both,
// so 27. It has to change together with the operand struct.
constexpr Row ROWS[] = {
    row<function<DifferenceCheck<above>>>(101, "_DF", 6, 16.5e-6, "the inputs are further apart"),
    row<MOVLL>(116, "MOVLL", 2, 5.92e-6, "copies", Trait::Moves),
    row<MOVLF>(117, "MOVLF", 2, 5.92e-6, "copies, signed", Trait::Moves),
    row<MOVFL>(118, "MOVFL", 2, 5.92e-6, "copies the integer part", Trait::Moves),
    row<MOVFF>(119, "MOVFF", 2, 5.92e-6, "copies", Trait::Moves),
    row<enabled<Constants>>(123, "_CONST", 8, 13.6e-6, "copies three values"),
    row<function<Arithmetic<difference>>>(125, "_SBT", 5, 12.15e-6,
                                          "subtracts: input 1 minus input 2"),
    row<function<Arithmetic<quotient>>>(127, "_DIV", 5, 15e-6, "input 1 / input 2"),
    row<function<Arithmetic<remainder>>>(128, "_MDL", 5, 10e-6, "remainder of whole numbers"),
    row<function<FloatSelection>>(129, "_SEL2", 6, 11.6e-6, "one of two values"),
    row<function<Conversion<magnitude>>>(135, "_ABS", 4, 13.2e-6, "magnitude"),
    row<function<ByteConversion<fromBcd>>>(138, "_BTI2", 4, 10.5e-6, "two BCD digits to a number"),
    row<function<LongToBool>>(139, "_ITB1", 4, 9.35e-6, "the lowest bit"),
    row<function<Inversion>>(140, "_NOT1", 4, 9.1e-6, "the input is off"),
    row<function<Limiter>>(141, "_LMT", 6, 20.6e-6, "the input, within limits"),
    row<enabled<OutputSelection>>(142, "_OSEL", 8, 14.2e-6, "a value to one of two outputs"),
    row<function<BoolToLong>>(143, "_BTI1", 4, 10.4e-6, "a bool as 0 or 1"),
    row<function<ByteConversion<toBcd>>>(144, "_ITB2", 4, 14.8e-6, "a number to two BCD digits"),
    row<function<ByteConversion<complement>>>(145, "_NOT2", 4, 10.2e-6, "inverts the low byte"),
    row<function<BoolSelection>>(146, "_SEL1", 6, 10.35e-6, "one of two bools"),
    row<function<Conversion<integerPart>>>(147, "_TRC", 4, 13.3e-6, "integer part"),
    row<function<Arithmetic<sum>>>(164, "_ADDr", 5, 11e-6, "sum"),
    row<function<Arithmetic<product>>>(165, "_MULr", 5, 10.2e-6, "product"),
    row<function<DifferenceCheck<atMost>>>(166, "_EQr", 6, 24.15e-6, "the inputs are equal"),
    row<function<Comparison<above>>>(167, "_GTr", 5, 17.4e-6, "input 1 > input 2"),
    row<function<Comparison<atLeast>>>(168, "_GTEr", 5, 16.6e-6, "input 1 >= input 2"),
    row<function<Comparison<below>>>(169, "_LTr", 5, 16.9e-6, "input 1 < input 2"),
    row<function<Comparison<atMost>>>(170, "_LTEr", 5, 16.35e-6, "input 1 <= input 2"),
    row<function<Arithmetic<larger>>>(171, "_MAXr", 5, 17.2e-6, "the larger input"),
    row<function<Arithmetic<smaller>>>(172, "_MINr", 5, 16.35e-6, "the smaller input"),
    row<function<BoolMultiplexer>>(175, "_MUX1r", 6, 11.05e-6, "one of two bools, by number"),
    row<function<FloatMultiplexer>>(176, "_MUX2r", 6, 11.05e-6, "one of two values, by number"),
    row<LONGVALUE>(177, "_LONGVALUE", 27, 88.6e-6, "scales twelve values to whole numbers"),
    row<function<BytesToFloat>>(188, "_BTF", 8, 30e-6, "the float of four bytes"),
};

} // namespace

Family valueLogic() {
    return ROWS;
}

} // namespace ladder
