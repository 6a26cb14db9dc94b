/*
 * Finds out by trial what a block type's own rules allow: it builds a block in two buffers, writes
 * values to it and puts the answers into words. Trials for ranges and modes go through write(),
 * which calls the parameter's rule by way of give() and then restores both buffers, so that no
 * trial affects the next. findLimits() bisects with such trials, and rangeOnScale() repeats that
 * with a scale moved, to see what follows it. Between calls the block stands in OOS; a method that
 * moves the mode or a scale puts it back. A relative index must exist in the type.
 */
#include "text/Sample.h"

#include <bit>
#include <cmath>
#include <sstream>

namespace hsehost {

using namespace blocks;

namespace {

/// The numbers of a simple type.
struct Numbers {
    double least, greatest;
    bool areFloats;
    std::size_t size;

    double nearest(double value) const {
        return areFloats ? static_cast<float>(value) : std::trunc(value);
    }
    // The number is laid out in four bytes, high byte first, of which the last ones are kept: 300
    // as Unsigned16 is 00 00 01 2C and gives 01 2C. The step through int64_t lets -1 wrap to FF;
    // casting a negative double straight to unsigned is undefined.
    Buffer bytes(double number) const {
        const be32 value = areFloats
                               ? std::bit_cast<std::uint32_t>(static_cast<float>(number))
                               : static_cast<std::uint32_t>(static_cast<std::int64_t>(number));
        const Bytes all = bytesOf(value);
        return {all.end() - static_cast<std::ptrdiff_t>(size), all.end()};
    }
};

std::optional<Numbers> numbersOf(const DataType& type) {
    if (type.code != ObjectCode::Simple || type.size > sizeof(be32))
        return std::nullopt;
    // Shifted in 64 bits, since a 32-bit type needs 2^32. One byte gives 256, hence 0 to 255 or
    // -128 to 127.
    const auto values = static_cast<double>(std::int64_t{1} << 8 * type.size);
    constexpr double GREATEST = std::numeric_limits<float>::max();
    switch (type.index) {
    case TYPE_FLOAT:
        return Numbers{-GREATEST, GREATEST, true, type.size};
    case TYPE_UNSIGNED8:
    case TYPE_UNSIGNED16:
    case TYPE_UNSIGNED32:
        return Numbers{0, values - 1, false, type.size};
    case TYPE_INTEGER8:
    case TYPE_INTEGER16:
    case TYPE_INTEGER32:
        return Numbers{-values / 2, values / 2 - 1, false, type.size};
    default:
        return std::nullopt;
    }
}

/// The ends of another scale, to see what moves with it.
constexpr double EU_0 = -100, EU_100 = 300;

} // namespace

// _block refers to the storage of the two buffers, so they must not be resized or reassigned while
// it lives, and must be declared before it.
Sample::Sample(const BlockType& type)
    : _static(type.staticSize), _dynamic(type.dynamicSize),
      _block{type, 0, reinterpret_cast<BlockStatic&>(*_static.data()),
             reinterpret_cast<BlockDynamic&>(*_dynamic.data())} {
    type.init(_block, FBInitKind::New);
    _block.staticArea.mode.target = _block.staticArea.mode.actual = OOS;
}

// This is a view into the block. Whoever needs the old bytes after a change must copy them first,
// as findLimitsOn() does.
Bytes Sample::value(std::uint16_t relativeIndex) const {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    return {parameter.place(_block, relativeIndex), parameter.type->size};
}

void Sample::set(std::uint16_t relativeIndex, Bytes value) {
    std::ranges::copy(value, _block.type.find(relativeIndex)->place(_block, relativeIndex));
}

FBWriteResult Sample::give(std::uint16_t relativeIndex, Bytes value) {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    BlockWrite write{_block, parameter, relativeIndex, SUB_WHOLE, value};
    return parameter.write(write);
}

/// Tries a value, and leaves the block as it was.
FBWriteResult Sample::write(std::uint16_t relativeIndex, Bytes value) {
    const Buffer statics = _static, dynamics = _dynamic;
    const FBWriteResult result = give(relativeIndex, value);
    // Both areas go back whole, since a rule may change more than its own parameter. They are
    // copied into the old storage because _block refers to it.
    std::ranges::copy(statics, _static.begin());
    std::ranges::copy(dynamics, _dynamic.begin());
    return result;
}

/// The ends of the numbers around a value that it takes, so far as they are taken without a gap.
std::optional<Sample::Limits> Sample::findLimits(std::uint16_t relativeIndex) {
    // Needs a type for which numbersOf() has an answer; range() and isOnScale() ask that first.
    const Numbers numbers = *numbersOf(*_block.type.find(relativeIndex)->type);
    const auto takes = [&](double number) {
        return this->takes(relativeIndex, numbers.bytes(number));
    };
    // The search must start from a number that is taken. A parameter for 1 to 10 refuses 0 and
    // starts from 1; if all four are refused, there are no limits to tell.
    constexpr double GUESSES[] = {0, 1, 50, 1000};
    const double* const taken = std::ranges::find_if(GUESSES, takes);
    if (taken == std::end(GUESSES))
        return std::nullopt;
    const auto last = [&](double end) {
        double good = *taken, bad = end;
        if (takes(end))
            return end;
        // Here good is taken and bad refused, until no number of the type lies between them. For
        // an Unsigned16 with a limit of 100 the last pair is 100 and 101: the middle, 100.5,
        // becomes 100, which is good, and the loop ends.
        for (double middle;
             middle = numbers.nearest(good + (bad - good) / 2), middle != good && middle != bad;)
            (takes(middle) ? good : bad) = middle;
        return good;
    };
    return Limits{last(numbers.least), last(numbers.greatest)};
}

std::optional<Sample::Limits> Sample::findLimitsOn(std::uint16_t scale,
                                                   std::uint16_t relativeIndex) {
    const Buffer before = joined(value(scale));
    Scale moved = answered<Scale>(before);
    moved.eu0 = static_cast<float>(EU_0);
    moved.eu100 = static_cast<float>(EU_100);
    set(scale, bytesOf(moved));
    const std::optional<Limits> limits = findLimits(relativeIndex);
    set(scale, before);
    return limits;
}

/// Names the limits by the scale with which they move; empty where they move with none.
std::string Sample::rangeOnScale(std::uint16_t relativeIndex, const Limits& limits) {
    // With the scale at -100 to 300 the span is 400 and a tenth of it 40, so the rows are -100 to
    // 300, -140 to 340, 0 to 400 and -400 to 0. A scale of 0 to 100 could not tell its range from
    // its span.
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
        // Limits that stay the same do not hang on this scale. The first scale that moves them
        // gives the name.
        const std::optional<Limits> moved = findLimitsOn(i, relativeIndex);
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
        // 256 must stop here: the cast would make it 0, and a run could go on past 255.
        return number <= 0xFF && this->takes(relativeIndex, {&byte, 1});
    };
    for (int first = 0; first <= 0xFF; ++first) {
        int last = first;
        if (!takes(first))
            continue;
        while (takes(last + 1))
            ++last;
        text += text.empty() ? "" : ", ";
        // If 1, 2, 3 and 5 are taken, the text is "1 to 3, 5".
        text += last == 0xFF
                    ? "from " + std::to_string(first)
                    : std::to_string(first) + (last == first ? "" : " to " + std::to_string(last));
        count += last - first + 1;
        first = last;
    }
    return count == 1 || count > 0xFF ? "" : text;
}

std::string Sample::range(std::uint16_t relativeIndex) {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    const std::optional<Numbers> numbers = numbersOf(*parameter.type);
    if (!numbers || parameter.write == rules::readOnly)
        return "";
    if (numbers->size == 1 && numbers->least == 0)
        return rangesOfByte(relativeIndex);
    const std::optional<Limits> limits = findLimits(relativeIndex);
    if (!limits || limits->low == limits->high) // a single one depends on more than this block
        return "";
    if (const std::string onScale = rangeOnScale(relativeIndex, *limits); !onScale.empty())
        return onScale;
    // Rounds for reading, then tries the rounded number to choose the word. Where all above 0 is
    // taken, the low limit is a tiny float that rounds to 0; 0 itself is refused, so the text is
    // "above 0".
    const auto end = [&](double limit, const char* taken, const char* beyond) {
        constexpr double DECIMALS = 1e5;
        const double rounded = std::round(limit * DECIMALS) / DECIMALS;
        std::ostringstream text;
        text.precision(7);
        text << (takes(relativeIndex, numbers->bytes(rounded)) ? taken : beyond) << rounded;
        return text.str();
    };
    const bool hasLow = limits->low > numbers->least;
    const bool hasHigh = limits->high < numbers->greatest;
    return hasHigh  ? end(limits->low, "", "above ") + " to " + end(limits->high, "", "below ")
           : hasLow ? end(limits->low, "from ", "above ")
                    : "";
}

bool Sample::isOnScale(std::uint16_t relativeIndex, std::uint16_t scale) {
    return numbersOf(*_block.type.find(relativeIndex)->type) &&
           findLimits(relativeIndex) != findLimitsOn(scale, relativeIndex);
}

bool Sample::isWrittenIn(std::uint16_t relativeIndex, std::uint8_t mode) {
    blocks::ModeBlock& modes = _block.staticArea.mode;
    modes.target = modes.actual = mode;
    const Buffer present = joined(value(relativeIndex));
    // Writes the value that is there already, so that the mode is what is tested. A refusal for
    // another reason still counts as written.
    const bool isWritten = write(relativeIndex, present) != WRITE_WRONG_MODE;
    modes.target = modes.actual = OOS;
    return isWritten;
}

std::string Sample::modes(std::uint16_t relativeIndex) {
    return isWrittenIn(relativeIndex, AUTO)                               ? ""
           : (_block.type.modes & MAN) && isWrittenIn(relativeIndex, MAN) ? "written in Man or OOS"
                                                                          : "written in OOS";
}

std::uint16_t Sample::keptBits(std::uint16_t relativeIndex) {
    const bits16 all = 0xFFFF;
    const Parameter& parameter = *_block.type.find(relativeIndex);
    const DataType& type = *parameter.type;
    const bool isSummary = &type == &TypeOf<AlarmSummary>::value;
    if (parameter.write == rules::readOnly || (!isSummary && type.size != sizeof all))
        return all;
    const auto disabled = static_cast<std::uint8_t>(type.elements.size());
    // Elements count from 1, so the number of elements names the last one, which holds the
    // disabled bits. The rule is called directly, because write() would restore the old bytes
    // before the kept bits could be read.
    BlockWrite write{_block, parameter, relativeIndex,
                     isSummary ? disabled : std::uint8_t{SUB_WHOLE}, bytesOf(all)};
    if (parameter.write(write) != WRITE_DONE)
        return all;
    return isSummary ? write.target<AlarmSummary>().disabled : write.target<bits16>();
}

} // namespace hsehost
