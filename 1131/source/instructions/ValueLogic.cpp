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

std::uint32_t signedLong(float value) {
    return static_cast<std::uint32_t>(truncated<std::int32_t>(value));
}
std::uint8_t lowByte(std::uint32_t value) {
    return static_cast<std::uint8_t>(value);
}

// --- moves between the dynamic and the static areas ----------------------------------------------

template <typename From, typename To>
struct Move {
    From from;
    To to;
};
void MOVLL(CLadder&, const Move<LongD, LongS>& o) {
    o.to = o.from;
}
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

/// While a function is disabled its output is zero.
template <typename Operands>
void function(CLadder&, const Enabled<Operands>& o) {
    o.eno = truth(o.en != BOOL_OFF);
    if (o.en == BOOL_OFF)
        o.operands.out = 0;
    else
        o.operands.out = o.operands.result();
}

template <auto Operation>
struct Arithmetic {
    FloatS a, b;
    FloatD out;
    float result() const { return Operation(a, b); }
};

float quotient(float a, float b) {
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    if (b == 0)
        return a < 0 ? -INFINITE : INFINITE;
    return a / b;
}

/// Of the operands' integer parts.
float remainder(float a, float b) {
    const std::int64_t dividend = truncated<std::int32_t>(a);
    const std::int64_t divisor = truncated<std::int32_t>(b);
    return divisor == 0 ? 0 : static_cast<float>(dividend % divisor);
}

template <auto Operation>
struct Conversion {
    FloatS in;
    FloatD out;
    float result() const { return Operation(in); }
};

template <auto Operation>
struct ByteConversion {
    LongS in;
    LongD out;
    std::uint32_t result() const { return Operation(lowByte(in)); }
};

std::uint32_t fromBcd(std::uint8_t digits) {
    return std::min(digits >> 4, 9) * 10 + std::min(digits & 0xF, 9);
}
std::uint32_t toBcd(std::uint8_t value) {
    const std::uint32_t shown = std::min<std::uint32_t>(value, 99);
    return shown / 10 * 16 + shown % 10;
}

struct BoolToLong {
    Bool in;
    LongD out;
    std::uint32_t result() const { return in == BOOL_ON; }
};
struct LongToBool {
    Bool out;
    LongS in;
    std::uint8_t result() const { return truth(in & 1); }
};
struct Inversion {
    Bool in, out;
    std::uint8_t result() const { return truth(in == BOOL_OFF); }
};

template <auto Operation>
struct Comparison {
    Bool out;
    FloatS a, b;
    std::uint8_t result() const { return truth(Operation(a, b)); }
};
template <auto Operation>
struct DifferenceCheck {
    FloatS tolerance;
    Bool out;
    FloatS a, b;
    std::uint8_t result() const { return truth(Operation(std::fabs(a - b), tolerance)); }
};

struct Limiter {
    FloatS low, in, high;
    FloatD out;
    float result() const { return limited(in, low, high); }
};

struct FloatSelection {
    Bool second;
    FloatS in[2];
    FloatD out;
    float result() const { return in[second != BOOL_OFF]; }
};
struct BoolSelection {
    Bool second, out;
    Bool in[2];
    std::uint8_t result() const { return in[second != BOOL_OFF]; }
};
struct BoolMultiplexer {
    Bool in0, out;
    LongS selector;
    Bool in1;
    std::uint8_t result() const { return selector == 0 ? in0 : in1; }
};
struct FloatMultiplexer {
    LongS selector;
    FloatS in[2];
    FloatD out;
    float result() const { return in[selector != 0]; }
};

/// The float whose encoding the low bytes form, the first one most significant.
struct BytesToFloat {
    LongS bytes[4];
    FloatD out;
    Bool reversed;
    float result() const {
        std::uint32_t pattern = 0;
        for (const LongS& byte : bytes)
            pattern = pattern << 8 | lowByte(byte);
        return std::bit_cast<float>(reversed ? records::reverse(pattern) : pattern);
    }
};

// --- functions with several outputs --------------------------------------------------------------

struct Constants {
    FloatS in[3];
    FloatD out[3];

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
    Bool clear[2];
    Bool second;
    FloatD out0;
    FloatS in;
    FloatD out1;

    void disable() const {
        out0 = 0;
        out1 = 0;
    }
    void run(const CLadder&) const {
        const bool toSecond = second != BOOL_OFF;
        (toSecond ? out1 : out0) = in;
        if (clear[!toSecond] == BOOL_ON)
            (toSecond ? out0 : out1) = 0;
    }
};

/// Scales twelve floats into longs.
struct LongValues {
    struct Four {
        FloatS in[4];
        LongD out[4];
    };
    Bool en, eno;
    FloatS factor;
    Four values[3];
};
void LONGVALUE(CLadder&, const LongValues& o) {
    const bool on = o.en != BOOL_OFF && nvol1131.sVar1131.ulNewProgram == FLAG_OFF;
    o.eno = truth(on);
    for (const LongValues::Four& four : o.values)
        for (int i = 0; i < 4; ++i)
            four.out[i] = on ? signedLong(four.in[i] * o.factor) : 0;
}

constexpr auto sum = [](float a, float b) { return a + b; };
constexpr auto difference = [](float a, float b) { return a - b; };
constexpr auto product = [](float a, float b) { return a * b; };
constexpr auto larger = [](float a, float b) { return a >= b ? a : b; };
constexpr auto smaller = [](float a, float b) { return a <= b ? a : b; };
constexpr auto magnitude = [](float value) { return std::fabs(value); };
constexpr auto integerPart = [](float value) {
    return static_cast<float>(truncated<std::int32_t>(value));
};
constexpr auto complement = [](std::uint8_t byte) { return lowByte(~byte); };

constexpr Row ROWS[] = {
    row<function<DifferenceCheck<std::greater<float>{}>>>(101, "_DF", 16.5e-6),
    row<MOVLL>(116, "MOVLL", 5.92e-6, Trait::Moves),
    row<MOVLF>(117, "MOVLF", 5.92e-6, Trait::Moves),
    row<MOVFL>(118, "MOVFL", 5.92e-6, Trait::Moves),
    row<MOVFF>(119, "MOVFF", 5.92e-6, Trait::Moves),
    row<enabled<Constants>>(123, "_CONST", 13.6e-6),
    row<function<Arithmetic<difference>>>(125, "_SBT", 12.15e-6),
    row<function<Arithmetic<quotient>>>(127, "_DIV", 15e-6),
    row<function<Arithmetic<remainder>>>(128, "_MDL", 10e-6),
    row<function<FloatSelection>>(129, "_SEL2", 11.6e-6),
    row<function<Conversion<magnitude>>>(135, "_ABS", 13.2e-6),
    row<function<ByteConversion<fromBcd>>>(138, "_BTI2", 10.5e-6),
    row<function<LongToBool>>(139, "_ITB1", 9.35e-6),
    row<function<Inversion>>(140, "_NOT1", 9.1e-6),
    row<function<Limiter>>(141, "_LMT", 20.6e-6),
    row<enabled<OutputSelection>>(142, "_OSEL", 14.2e-6),
    row<function<BoolToLong>>(143, "_BTI1", 10.4e-6),
    row<function<ByteConversion<toBcd>>>(144, "_ITB2", 14.8e-6),
    row<function<ByteConversion<complement>>>(145, "_NOT2", 10.2e-6),
    row<function<BoolSelection>>(146, "_SEL1", 10.35e-6),
    row<function<Conversion<integerPart>>>(147, "_TRC", 13.3e-6),
    row<function<Arithmetic<sum>>>(164, "_ADDr", 11e-6),
    row<function<Arithmetic<product>>>(165, "_MULr", 10.2e-6),
    row<function<DifferenceCheck<std::less_equal<float>{}>>>(166, "_EQr", 24.15e-6),
    row<function<Comparison<std::greater<float>{}>>>(167, "_GTr", 17.4e-6),
    row<function<Comparison<std::greater_equal<float>{}>>>(168, "_GTEr", 16.6e-6),
    row<function<Comparison<std::less<float>{}>>>(169, "_LTr", 16.9e-6),
    row<function<Comparison<std::less_equal<float>{}>>>(170, "_LTEr", 16.35e-6),
    row<function<Arithmetic<larger>>>(171, "_MAXr", 17.2e-6),
    row<function<Arithmetic<smaller>>>(172, "_MINr", 16.35e-6),
    row<function<BoolMultiplexer>>(175, "_MUX1r", 11.05e-6),
    row<function<FloatMultiplexer>>(176, "_MUX2r", 11.05e-6),
    row<LONGVALUE>(177, "_LONGVALUE", 88.6e-6),
    row<function<BytesToFloat>>(188, "_BTF", 30e-6),
};

} // namespace

std::span<const Row> valueLogic() {
    return ROWS;
}

} // namespace ladder
