// Comparisons, arithmetic, selection and bitwise logic of two to fourteen inputs, and bytes as
// bools.
//
// Where their number can vary, an operand tells how many are in use; with any other than 2 to 14
// the instruction fails. In most the output stands between the first inputs and the further ones.

#include "instructions/Rows.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace ladder {
namespace {

// Also fixes the size of the operand lists below: those before the output and those after it add
// up to this number.
constexpr std::uint32_t MOST_INPUTS = 14;

struct InputsUsed {
    LongS count{"inputs used, 2 to 14"};

    // The result methods and MUX ask this before they touch an input. That keeps every index
    // passed to input() below 14, and makes sure that there is a first input to start from.
    bool sound() const { return count >= 2 && count <= MOST_INPUTS; }
};

/// An input by its number from 0 on, of an instruction with `first` and `further` ones.
template <typename Operands>
auto input(const Operands& o, std::size_t number) {
    // With 4 inputs in `first`, number 3 is first[3] and number 5 is further[1]. The caller keeps
    // the number below the sum of both sizes, since nothing is checked here.
    return number < o.first.size() ? o.first[number].get()
                                   : o.further[number - o.first.size()].get();
}

/// The inputs in use, combined from left to right.
template <typename Operands, typename Operation>
auto folded(const Operands& o, std::size_t count, const Operation& operation) {
    // The first input is the start value, so no neutral element such as 0 or 1 is needed. Inputs
    // from `count` on are not read.
    auto value = input(o, 0);
    for (std::size_t i = 1; i < count; ++i)
        value = static_cast<decltype(value)>(operation(value, input(o, i)));
    return value;
}

// --- comparisons ---------------------------------------------------------------------------------

/// Each input is compared with the first one.
struct AllEqual {
    InputsUsed used;
    FloatS tolerance{"tolerance"};
    Bool out{"output"};
    Several<IfUsed<FloatS>, MOST_INPUTS> in = each("input");

    std::optional<std::uint8_t> result() const {
        if (!used.sound())
            return std::nullopt;
        // The test is negated so that a NaN, for which every comparison is false, gives off. Only
        // the distance to the first input matters: 10, 10.4 and 9.6 with a tolerance of 0.5 give
        // on, though the last two are 0.8 apart.
        for (std::size_t i = 1; i < used.count; ++i)
            if (!(std::fabs(in[0] - in[i]) <= tolerance))
                return BOOL_OFF;
        return BOOL_ON;
    }
};

/// Each input is compared with the next one.
template <template <typename> typename Relation>
struct Chain {
    InputsUsed used;
    Bool out{"output"};
    Several<IfUsed<FloatS>, MOST_INPUTS> in = each("input");

    std::optional<std::uint8_t> result() const {
        if (!used.sound())
            return std::nullopt;
        // Comparing neighbours is enough to order the whole row: with std::greater 5, 3, 1 gives
        // on, while 5, 3, 4 stops at the second pair with off. A NaN in any pair gives off as
        // well.
        for (std::size_t i = 1; i < used.count; ++i)
            if (!Relation<float>{}(in[i - 1], in[i]))
                return BOOL_OFF;
        return BOOL_ON;
    }
};

// --- arithmetic and selection --------------------------------------------------------------------

template <auto Operation>
struct Fold {
    InputsUsed used;
    Several<IfUsed<FloatS>, 4> first = each("input");
    FloatD out{"output"};
    Several<IfUsed<FloatS>, MOST_INPUTS - 4> further = each("input");

    // An unsound count gives none before an input is read. Otherwise the inputs of both lists are
    // folded in order, which for floats can matter to the rounding of a sum or product.
    std::optional<float> result() const {
        return used.sound() ? std::optional(folded(*this, used.count, Operation)) : std::nullopt;
    }
};

// Among equal values the earliest wins.
constexpr auto largest = [](float a, float b) { return a < b ? b : a; };
// A NaN never wins a comparison, so as a later input it is passed over, but as the first input it
// stays: 3 and NaN give 3, NaN and 3 give NaN.
constexpr auto smallest = [](float a, float b) { return a > b ? b : a; };

// MUX serves this type and FloatChoice alike, through the member names that they share. Their
// operands stand in a different order, so the two cannot be one template over the value type
// alone.
struct BoolChoice {
    InputsUsed used;
    Several<IfUsed<Bool>, 1> first = each("input");
    Bool out{"output"};
    LongS selector{"selector: 0 is input 1"};
    Several<IfUsed<Bool>, MOST_INPUTS - 1> further = each("input");
};
struct FloatChoice {
    InputsUsed used;
    LongS selector{"selector: 0 is input 1"};
    Several<IfUsed<FloatS>, 2> first = each("input");
    FloatD out{"output"};
    Several<IfUsed<FloatS>, MOST_INPUTS - 2> further = each("input");
};

/// A selector beyond the inputs in use takes the last of them, and ENO is off.
template <typename Choice>
void MUX(CLadder&, const Enabled<Choice>& gated) {
    const Choice& o = gated.operands;
    // The count must be sound before it is used below, where count - 1 is the highest index in
    // use.
    const bool on = gated.en != BOOL_OFF && o.used.sound();
    // With 3 inputs in use, selector 2 gives the third input and ENO on; selector 3 gives the
    // third input too, but ENO off.
    gated.eno = truth(on && o.selector < o.used.count);
    o.out = on ? input(o, std::min(o.selector.get(), o.used.count - 1)) : 0;
}

// --- bitwise logic: the result is one byte -------------------------------------------------------

struct BitFunction {
    LongS code{"0 AND, 1 OR, 2 XOR, 3 NAND, 4 NOR, 5 XNOR"};

    // The order has to match the codes, and the last name is the number of functions, 3. The same
    // functions with complement follow at 3 to 5.
    enum : std::uint32_t { AND, OR, XOR, PLAIN_FUNCTIONS };

    /// The function without its complement.
    std::uint32_t operator()(std::uint32_t a, std::uint32_t b) const {
        // Code 4 leaves 1, which is OR; finished() then turns it into NOR.
        const std::uint32_t plain = code % PLAIN_FUNCTIONS;
        return plain == AND ? a & b : plain == OR ? a | b : a ^ b;
    }
    std::optional<std::uint8_t> finished(std::uint32_t bits) const {
        // Codes from 6 on are refused here and not in the operator, which works with their
        // remainder until then.
        if (code >= 2 * PLAIN_FUNCTIONS)
            return std::nullopt;
        // The complement also sets the upper bits, and the cast drops them: 0x0F becomes
        // 0xFFFFFFF0 and then 0xF0.
        return static_cast<std::uint8_t>(code < PLAIN_FUNCTIONS ? bits : ~bits);
    }
};

// `First` is how many inputs stand before the output, 1 for bools and 4 for bytes in the rows
// below.
template <typename In, typename Out, std::size_t First>
struct Bitwise {
    BitFunction function;
    InputsUsed used;
    Several<IfUsed<In>, First> first = each("input");
    Out out{"output"};
    Several<IfUsed<In>, MOST_INPUTS - First> further = each("input");

    std::optional<std::uint8_t> result() const {
        return used.sound() ? function.finished(folded(*this, used.count, function)) : std::nullopt;
    }
};

// Both inputs are always in use, so there is no count to check, and only a bad function code gives
// none.
struct TwoBools {
    BitFunction function;
    Bool a{"input"}, out{"output"}, b{"input"};

    std::optional<std::uint8_t> result() const { return function.finished(function(a, b)); }
};
struct TwoBytes {
    BitFunction function;
    LongS a{"input"}, b{"input"};
    LongD out{"output"};

    std::optional<std::uint8_t> result() const { return function.finished(function(a, b)); }
};

// --- the bits of a byte as bools -----------------------------------------------------------------

struct ByteToBools {
    Bool lowest{"bit 0"};
    LongS in{"input"};
    Several<Bool, 7> further = each("bit 0");

    // The shift comes before each test, as bit 0 is already done. An input of 5 sets the lowest
    // bool and further[1], which is bit 2. Bits above 7 are ignored.
    void spread(std::uint32_t bits) const {
        lowest = truth(bits & 1);
        for (const Bool& bit : further)
            bit = truth((bits >>= 1) & 1);
    }
    void disable() const { spread(0); }
    void run(const CLadder&) const { spread(in); }
};

struct BoolsToByte {
    Several<Bool, 1> first = each("bit 0");
    LongD out{"output"};
    Several<Bool, 7> further = each("bit 0");

    std::uint32_t result() const {
        std::uint32_t bits = 0;
        // input() joins the single bool before the output to the seven after it. Anything but
        // BOOL_OFF counts as a 1, so on, off, on and the rest off give 1 + 4 = 5.
        for (std::size_t i = 0; i < 8; ++i)
            bits |= (input(*this, i) != BOOL_OFF) << i;
        return bits;
    }
};

// The wrapper follows from what a type offers: `function` takes those with result(), `enabled`
// those with run() and disable(). MUX is a function of its own because it writes the output even
// when it turns ENO off.
constexpr Row ROWS[] = {
    row<function<AllEqual>>(100, "_EQ", 19, 85.1e-6, "all inputs equal the first"),
    row<function<Chain<std::greater>>>(102, "_GT", 18, 33.4e-6, "each input > the next"),
    row<function<Chain<std::greater_equal>>>(103, "_GE", 18, 64.8e-6, "each input >= the next"),
    row<function<Chain<std::less>>>(104, "_LT", 18, 23.9e-6, "each input < the next"),
    row<function<Chain<std::less_equal>>>(105, "_LE", 18, 49.5e-6, "each input <= the next"),
    row<function<Fold<std::plus<float>{}>>>(124, "_ADD", 18, 53.6e-6, "sum"),
    row<function<Fold<std::multiplies<float>{}>>>(126, "_MUL", 18, 50.8e-6, "product"),
    row<enabled<ByteToBools>>(134, "_BTB", 11, 47.35e-6, "a byte as bools, the lowest bit first"),
    row<function<BoolsToByte>>(137, "_BINT", 11, 35.6e-6, "bools as a byte, the lowest bit first"),
    row<function<Bitwise<Bool, Bool, 1>>>(148, "_BWL1", 19, 57.2e-6, "logic of bools"),
    row<function<Bitwise<LongS, LongD, 4>>>(149, "_BWL2", 19, 57.2e-6, "bitwise logic of bytes"),
    row<function<Fold<largest>>>(150, "_MAX", 18, 68.2e-6, "the largest input"),
    row<function<Fold<smallest>>>(151, "_MIN", 18, 65.7e-6, "the smallest input"),
    row<MUX<BoolChoice>>(152, "_MUX1", 19, 27.5e-6, "one of the bools, by number"),
    row<MUX<FloatChoice>>(153, "_MUX2", 19, 27.9e-6, "one of the values, by number"),
    row<function<TwoBools>>(173, "_BWL1r", 6, 22.05e-6, "logic of two bools"),
    row<function<TwoBytes>>(174, "_BWL2r", 6, 31.5e-6, "bitwise logic of two bytes"),
};

} // namespace

Family severalInputs() {
    return ROWS;
}

} // namespace ladder
