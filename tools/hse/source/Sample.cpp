#include "Sample.h"

#include <blocks/Write.h>

#include <bit>
#include <cmath>
#include <sstream>

namespace hsehost {

using namespace blocks;

namespace {

/// The numbers of a simple type in their order, as integers without a gap.
struct Order {
    std::int64_t least, greatest;
    bool isFloat;
    std::size_t size;

    /// Floats lie in the order of their bits, those below zero backwards.
    double number(std::int64_t place) const {
        if (!isFloat)
            return static_cast<double>(place);
        const auto bits = static_cast<std::uint32_t>(place < 0 ? -place : place);
        const float magnitude = std::bit_cast<float>(bits);
        return place < 0 ? -magnitude : magnitude;
    }
    Buffer bytes(std::int64_t place) const {
        const be32 value = isFloat ? std::bit_cast<std::uint32_t>(static_cast<float>(number(place)))
                                   : static_cast<std::uint32_t>(place);
        const Bytes all = bytesOf(value);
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
    const std::int64_t values = std::int64_t{1} << 8 * type.size;
    switch (type.index) {
    case TYPE_FLOAT: {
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

Sample::Sample(const BlockType& type)
    : _static(type.staticSize), _dynamic(type.dynamicSize),
      _block{type, 0, reinterpret_cast<BlockStatic&>(*_static.data()),
             reinterpret_cast<BlockDynamic&>(*_dynamic.data())} {
    type.init(_block, FBInitKind::New);
    _block.staticArea.mode.target = _block.staticArea.mode.actual = OOS;
}

Bytes Sample::value(std::uint16_t relativeIndex) const {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    return {parameter.place(_block, relativeIndex), parameter.type->size};
}

/// Leaves the block as it was.
bool Sample::takes(std::uint16_t relativeIndex, Bytes value) {
    const Buffer statics = _static, dynamics = _dynamic;
    const Parameter& parameter = *_block.type.find(relativeIndex);
    BlockWrite write{_block, parameter, relativeIndex, SUB_WHOLE, value};
    const bool done = parameter.write(write) == WRITE_DONE;
    std::ranges::copy(statics, _static.begin());
    std::ranges::copy(dynamics, _dynamic.begin());
    return done;
}

/// The ends of the numbers around a value that it takes, so far as they are taken without a gap.
std::optional<Sample::Limits> Sample::findLimits(std::uint16_t relativeIndex) {
    const Order order = *orderOf(*_block.type.find(relativeIndex)->type);
    const auto takes = [&](std::int64_t place) {
        return this->takes(relativeIndex, order.bytes(place));
    };
    std::int64_t taken = 0;
    for (const double guess : {0.0, 1.0, 50.0, 1000.0})
        if (taken = order.place(guess); takes(taken))
            break;
    if (!takes(taken))
        return std::nullopt;
    const auto last = [&](std::int64_t end) {
        std::int64_t good = taken, bad = end;
        if (takes(end))
            return end;
        while (std::abs(bad - good) > 1) {
            const std::int64_t middle = good + (bad - good) / 2;
            (takes(middle) ? good : bad) = middle;
        }
        return good;
    };
    return Limits{order.number(last(order.least)), order.number(last(order.greatest))};
}

/// The scale with which the limits move.
const char* Sample::findScale(std::uint16_t relativeIndex, const Limits& limits) {
    for (std::uint16_t i = COMMON_PARAMETERS; const Parameter* parameter = _block.type.find(i);
         ++i) {
        if (parameter->type != &TypeOf<Scale>::value)
            continue;
        auto& scale = *reinterpret_cast<Scale*>(parameter->place(_block, i));
        const Scale before = scale;
        scale.eu100 = 2 * before.eu100 + 1000;
        const bool moves = findLimits(relativeIndex) != limits;
        scale = before;
        if (moves)
            return parameter->name.text;
    }
    return nullptr;
}

std::string Sample::range(std::uint16_t relativeIndex) {
    const Parameter& parameter = *_block.type.find(relativeIndex);
    const std::optional<Order> order = orderOf(*parameter.type);
    if (!order || parameter.write == rules::readOnly)
        return "";
    const std::optional<Limits> limits = findLimits(relativeIndex);
    if (!limits)
        return "";
    if (const char* scale = findScale(relativeIndex, *limits))
        return std::string("as ") + scale + " allows";
    const bool hasLow = limits->low > order->number(order->least);
    const bool hasHigh = limits->high < order->number(order->greatest);
    std::ostringstream text;
    text.precision(7);
    if (hasLow && limits->low > 0 && limits->low < 1e-30)
        text << "above 0";
    else if (hasHigh)
        text << limits->low << " to " << limits->high;
    else if (hasLow)
        text << "from " << limits->low;
    return text.str();
}

std::uint16_t Sample::keptBits(std::uint16_t relativeIndex) {
    const bits16 all = 0xFFFF;
    const Parameter& parameter = *_block.type.find(relativeIndex);
    const DataType& type = *parameter.type;
    const bool isSummary = &type == &TypeOf<AlarmSummary>::value;
    if (parameter.write == rules::readOnly || (!isSummary && type.size != sizeof all))
        return all;
    const auto disabled = static_cast<std::uint8_t>(type.elements.size());
    BlockWrite write{_block, parameter, relativeIndex,
                     isSummary ? disabled : std::uint8_t{SUB_WHOLE}, bytesOf(all)};
    if (parameter.write(write) != WRITE_DONE)
        return all;
    return isSummary ? write.target<AlarmSummary>().disabled : write.target<bits16>();
}

} // namespace hsehost
