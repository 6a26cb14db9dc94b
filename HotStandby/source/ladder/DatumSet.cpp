/*
 * Numbers every existing datum of the ladder and keeps a set of them as one bit for each number.
 * placeOf and datumAt translate in the two directions and must change together, and next() walks
 * through the members in rising order.
 */
#include "ladder/DatumSet.h"

#include <1131/Program.h>

#include <bit>

namespace redund {
namespace {

// The points come first, then the bools, then the four areas of values.
constexpr std::size_t FIRST_BOOL = ladder::NUM_CHANNELS;
constexpr std::size_t FIRST_VALUE = FIRST_BOOL + ladder::NUM_BOOLS;

} // namespace

std::optional<std::size_t> DatumSet::placeOf(const ladder::Datum& datum) {
    // The four kinds of values must be numbered without gaps from DATA_LS on. Index 5 of the
    // second kind lies at FIRST_VALUE + NUM_VALUES + 5.
    if (datum.isWord())
        return FIRST_VALUE + (datum.kind - ladder::DATA_LS) * ladder::NUM_VALUES + datum.index;
    if (!datum.isBit())
        return std::nullopt;
    // The dereference relies on isBit() being false for a point without a channel.
    return datum.kind == ladder::DATA_POINT ? *ladder::channelIndex(datum.index)
                                            : FIRST_BOOL + datum.index;
}

// The place must be below PLACES, as nothing checks it here.
ladder::Datum DatumSet::datumAt(std::size_t place) {
    if (place < FIRST_BOOL)
        return {ladder::DATA_POINT, ladder::channelNumber(static_cast<std::uint16_t>(place))};
    if (place < FIRST_VALUE)
        return {ladder::DATA_BOOL, static_cast<std::uint16_t>(place - FIRST_BOOL)};
    return {static_cast<std::uint8_t>(ladder::DATA_LS + (place - FIRST_VALUE) / ladder::NUM_VALUES),
            static_cast<std::uint16_t>((place - FIRST_VALUE) % ladder::NUM_VALUES)};
}

void DatumSet::add(const ladder::Datum& datum) {
    if (const auto place = placeOf(datum))
        _words[*place / WORD_BITS] |= std::uint64_t{1} << *place % WORD_BITS;
}

void DatumSet::remove(const ladder::Datum& datum) {
    if (const auto place = placeOf(datum))
        _words[*place / WORD_BITS] &= ~(std::uint64_t{1} << *place % WORD_BITS);
}

void DatumSet::add(const DatumSet& other) {
    for (std::size_t i = 0; i < _words.size(); ++i)
        _words[i] |= other._words[i];
}

// A set must not take itself, or it would end up empty.
void DatumSet::take(DatumSet& other) {
    add(other);
    other.clear();
}

std::optional<std::size_t> DatumSet::next(std::size_t from) const {
    // Each step goes to the start of the next word. With the members 70 and 130, next(71) finds
    // nothing left in word 1, goes on at 128 and returns 130.
    for (; from < PLACES; from += WORD_BITS - from % WORD_BITS)
        if (const std::uint64_t rest = _words[from / WORD_BITS] >> from % WORD_BITS)
            return from + std::countr_zero(rest);
    return std::nullopt;
}

} // namespace redund
