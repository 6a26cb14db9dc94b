/*
 * Finds out which values a block type accepts by trying them on a block in local memory. The
 * constructor lets the type initialise that block, and trial values then go to the parameter's own
 * write rule, so the texts follow from the same rules that judge a real write. Numbers are mapped
 * to gapless integers, on which the ends of a range are found by bisection; unsigned bytes are
 * tried one by one. Trials share the one block, which write puts back after each of them.
 */
#include "Sample.h"

#include <bit>
#include <cmath>
#include <sstream>

namespace hsehost {

using namespace blocks;

namespace {

/// The numbers of a simple type in their order, as integers without a gap.
struct Order {
    // Both ends are places, not numbers, and both belong to the type.
    std::int64_t least, greatest;
    bool isFloat;
    std::size_t size;

    /// Floats lie in the order of their bits, those below zero backwards.
    double number(std::int64_t place) const {
        if (!isFloat)
            return static_cast<double>(place);
        // The bits of a positive float grow with its value, so they serve as its place: 1.0 has
        // the bits 0x3F800000 and thus the place 1065353216, and -1.0 has the same place below
        // zero.
        const auto bits = static_cast<std::uint32_t>(place < 0 ? -place : place);
        const float magnitude = std::bit_cast<float>(bits);
        return place < 0 ? -magnitude : magnitude;
    }
    Buffer bytes(std::int64_t place) const {
        const be32 value = isFloat ? std::bit_cast<std::uint32_t>(static_cast<float>(number(place)))
                                   : static_cast<std::uint32_t>(place);
        const Bytes all = bytesOf(value);
        // The value is big-endian, so its low bytes come last. Place -2 of a 16-bit type is FF FF
        // FF FE in full, of which FF FE is kept.
        return {all.end() - static_cast<std::ptrdiff_t>(size), all.end()};
    }
    std::int64_t place(double number) const {
        if (!isFloat)
            return static_cast<std::int64_t>(number);
        const auto bits = std::int64_t{std::bit_cast<std::uint32_t>(std::abs(float(number)))};
        return number < 0 ? -bits : bits;
    }
};

std::optional<Order> orderOf(const DataType& type) {
    if (type.code != ObjectCode::Simple || type.size > sizeof(be32))
        return std::nullopt;
    // For two bytes this is 65536, which gives 0 to 65535 or -32768 to 32767. It takes 64 bits, as
    // four bytes would overflow a 32-bit shift.
    const std::int64_t values = std::int64_t{1} << 8 * type.size;
    switch (type.index) {
    case TYPE_FLOAT: {
        // The greatest finite float. Infinity and NaN have higher bits and are therefore not
        // tried.
        constexpr std::int64_t GREATEST = std::bit_cast<std::uint32_t>(3.4028235e38f);
        return Order{-GREATEST, GREATEST, true, type.size};
    }
    case TYPE_UNSIGNED8:
    case TYPE_UNSIGNED16:
    case TYPE_UNSIGNED32:
        return Order{0, values - 1, false, type.size};
    case TYPE_INTEGER8:
    case TYPE_INTEGER16:
    case TYPE_INTEGER32:
        return Order{-values / 2, values / 2 - 1, false, type.size};
    default:
        return std::nullopt;
    }
}

} // namespace

// The block refers into the memory of both buffers, so they must be initialised before it and must
// not be reallocated while the sample lives.
Sample::Sample(const BlockType& type)
    : _static(type.staticSize), _dynamic(type.dynamicSize),
      _block{type, 0, reinterpret_cast<BlockStatic&>(*_static.data()),
             reinterpret_cast<BlockDynamic&>(*_dynamic.data())} {
    type.init(_block, FBInitKind::New);
    _block.staticArea.mode.target = _block.staticArea.mode.actual = OOS;
}

// The result is a view into the block and changes with it. The index must belong to a parameter of
// the type.
Bytes Sample::value(std::uint16_t relativeIndex) const {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    return {parameter.place(_block, relativeIndex), parameter.type->size};
}

/// Leaves the block as it was.
FBWriteResult Sample::write(std::uint16_t relativeIndex, Bytes value) {
    // Both areas are saved whole, since a write rule gets the whole block and not just its
    // parameter. They are copied back into the same memory, because the block refers to it.
    const Buffer statics = _static, dynamics = _dynamic;
    const Parameter& parameter = *_block.type.find(relativeIndex);
    BlockWrite write{_block, parameter, relativeIndex, SUB_WHOLE, value};
    const FBWriteResult result = parameter.write(write);
    std::ranges::copy(statics, _static.begin());
    std::ranges::copy(dynamics, _dynamic.begin());
    return result;
}

/// The ends of the numbers around a value that it takes, so far as they are taken without a gap.
std::optional<Sample::Limits> Sample::findLimits(std::uint16_t relativeIndex) {
    // The parameter's type must have an order; range checks that before it calls.
    const Order order = *orderOf(*_block.type.find(relativeIndex)->type);
    const auto takes = [&](std::int64_t place) {
        return this->takes(relativeIndex, order.bytes(place));
    };
    std::int64_t taken = 0;
    // The search needs one accepted number to start from. Zero may be refused, so larger ones
    // follow; if none is taken, there are no limits to tell.
    for (const double guess : {0.0, 1.0, 50.0, 1000.0})
        if (taken = order.place(guess); takes(taken))
            break;
    if (!takes(taken))
        return std::nullopt;
    const auto last = [&](std::int64_t end) {
        std::int64_t good = taken, bad = end;
        if (takes(end))
            return end;
        // Good is always taken and bad always refused, until they are neighbours. If 0 to 100 are
        // taken and the end is 65535, the first middle is 32767, and the search stops at good 100
        // and bad 101. It works downwards too, as bad - good is then negative.
        while (std::abs(bad - good) > 1) {
            const std::int64_t middle = good + (bad - good) / 2;
            (takes(middle) ? good : bad) = middle;
        }
        return good;
    };
    return Limits{order.number(last(order.least)), order.number(last(order.greatest))};
}

/// What the limits are on a scale with which they move.
std::string Sample::rangeOnScale(std::uint16_t relativeIndex, const Limits& limits) {
    // With a span of 400, the four reaches become -100 to 300, -140 to 340, 0 to 400 and -400 to
    // 0. They all differ, and each end is exact as a float, so an exact comparison can tell them
    // apart.
    constexpr double EU_0 = -100, EU_100 = 300;
    constexpr std::pair<Limits, const char*> REACHES[] = {
        {{EU_0, EU_100}, "within "},
        {{EU_0 - 40, EU_100 + 40}, "up to 10 % beyond "},
        {{0, EU_100 - EU_0}, "0 to the span of "},
        {{EU_0 - EU_100, 0}, "0 to minus the span of "},
    };
    for (std::uint16_t i = COMMON_PARAMETERS; const Parameter* parameter = _block.type.find(i);
         ++i) {
        if (parameter->type != &TypeOf<Scale>::value)
            continue;
        auto& scale = *reinterpret_cast<Scale*>(parameter->place(_block, i));
        const Scale before = scale;
        scale.eu0 = static_cast<float>(EU_0);
        scale.eu100 = static_cast<float>(EU_100);
        const std::optional<Limits> moved = findLimits(relativeIndex);
        // The trial scale was set past the write rule, and write restores the block with that
        // scale in it, so the old one must be put back here.
        scale = before;
        // Limits that stay the same do not depend on this scale, so the next one is tried.
        if (moved == limits)
            continue;
        const std::string name = parameter->name.text;
        const auto* reach =
            std::ranges::find_if(REACHES, [&](const auto& row) { return moved == row.first; });
        return reach == std::end(REACHES) ? "as " + name + " allows" : reach->second + name;
    }
    return "";
}

/// Each number that a byte takes. There are gaps between those of codes.
std::string Sample::rangesOfByte(std::uint16_t relativeIndex) {
    std::string text;
    int count = 0;
    const auto takes = [&](int number) {
        const auto byte = static_cast<std::uint8_t>(number);
        // The bound keeps 256 from wrapping round to 0 when a run reaches the last byte.
        return number <= 0xFF && this->takes(relativeIndex, {&byte, 1});
    };
    // Each turn gathers one run: if 0, 1, 2 and 5 are taken, the text is "0 to 2, 5" and the count
    // 4.
    for (int first = 0; first <= 0xFF; ++first) {
        int last = first;
        if (!takes(first))
            continue;
        while (takes(last + 1))
            ++last;
        text += text.empty() ? "" : ", ";
        text += last == 0xFF
                    ? "from " + std::to_string(first)
                    : std::to_string(first) + (last == first ? "" : " to " + std::to_string(last));
        count += last - first + 1;
        first = last;
    }
    // A single number is not told as a range, and all 256 are no restriction.
    return count == 1 || count > 0xFF ? "" : text;
}

std::string Sample::range(std::uint16_t relativeIndex) {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    const std::optional<Order> order = orderOf(*parameter.type);
    if (!order || parameter.write == rules::readOnly)
        return "";
    if (order->size == 1 && order->least == 0)
        return rangesOfByte(relativeIndex);
    const std::optional<Limits> limits = findLimits(relativeIndex);
    if (!limits || limits->low == limits->high) // a single one depends on more than this block
        return "";
    // Asked before the plain numbers, which would hold only for the scale that the sample happens
    // to have.
    if (const std::string onScale = rangeOnScale(relativeIndex, *limits); !onScale.empty())
        return onScale;
    const auto end = [&](double limit, const char* taken, const char* beyond) {
        constexpr double DECIMALS = 1e5;
        // Rounding hides the tail of a float, so 0.1 is not shown as 0.1000000015. It may also
        // step onto a refused number: if all above 0 is taken, the least float found rounds to 0,
        // which is refused, and the text says "above 0".
        const double rounded = std::round(limit * DECIMALS) / DECIMALS;
        std::ostringstream text;
        text.precision(7);
        text << (takes(relativeIndex, order->bytes(order->place(rounded))) ? taken : beyond)
             << rounded;
        return text.str();
    };
    const bool hasLow = limits->low > order->number(order->least);
    const bool hasHigh = limits->high < order->number(order->greatest);
    // An upper limit brings the lower end with it, even if that is the type's own: an unsigned
    // 16-bit number up to 100 reads "0 to 100". With neither limit there is nothing to tell.
    return hasHigh  ? end(limits->low, "", "above ") + " to " + end(limits->high, "", "below ")
           : hasLow ? end(limits->low, "from ", "above ")
                    : "";
}

bool Sample::isWrittenIn(std::uint16_t relativeIndex, std::uint8_t mode) {
    blocks::ModeBlock& modes = _block.staticArea.mode;
    modes.target = modes.actual = mode;
    // A copy, as value gives a view into the memory that is about to be written. Since the block
    // holds this value already, only a refusal for the mode counts.
    const Buffer present = joined(value(relativeIndex));
    const bool isWritten = write(relativeIndex, present) != WRITE_WRONG_MODE;
    modes.target = modes.actual = OOS;
    return isWritten;
}

std::string Sample::modes(std::uint16_t relativeIndex) {
    // What can be written in Auto needs no remark. Man is tried only if the type has it, and OOS
    // is what remains, without a trial.
    return isWrittenIn(relativeIndex, AUTO)                               ? ""
           : (_block.type.modes & MAN) && isWrittenIn(relativeIndex, MAN) ? "written in Man or OOS"
                                                                          : "written in OOS";
}

std::uint16_t Sample::keptBits(std::uint16_t relativeIndex) {
    const bits16 all = 0xFFFF;
    const Parameter& parameter = *_block.type.find(relativeIndex);
    const DataType& type = *parameter.type;
    const bool isSummary = &type == &TypeOf<AlarmSummary>::value;
    // All bits set also stands for "nothing to tell": read-only, not 16 bits wide, or refused.
    if (parameter.write == rules::readOnly || (!isSummary && type.size != sizeof all))
        return all;
    // Elements count from 1, so their number is also the sub-index of the last one, the mask of
    // disabled alarms.
    const auto disabled = static_cast<std::uint8_t>(type.elements.size());
    BlockWrite write{_block, parameter, relativeIndex,
                     isSummary ? disabled : std::uint8_t{SUB_WHOLE}, bytesOf(all)};
    // Goes straight to the rule, because Sample::write would put back the very bits that are read
    // next.
    if (parameter.write(write) != WRITE_DONE)
        return all;
    return isSummary ? write.target<AlarmSummary>().disabled : write.target<bits16>();
}

} // namespace hsehost
