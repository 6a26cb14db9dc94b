/*
 * Gives uniform access to one item of the ladder's data, named by a kind and an index, inside the
 * shared nvol1131. Bits are points or bools, words are longs or floats. Each accessor first checks
 * the item with isBit or isWord; a read of an unsuitable item gives 0 and a write does nothing.
 * The helpers at the top rely on that check and test nothing themselves.
 */
#include <1131/Datum.h>

#include "instructions/Floats.h"
#include <1131/Program.h>

#include <bit>

namespace ladder {
namespace {

// Refers to the byte in nvol1131 itself, so an assignment to bits changes the stored group.
struct Point {
    std::uint8_t& bits;
    std::uint8_t mask;
};
// Needs a datum that has passed isBit, since the optional is dereferenced unchecked. Index 93
// gives group 11 and the mask 1 << 5, which is 0x20.
Point pointOf(const Datum& datum) {
    const std::uint16_t index = *channelIndex(datum.index);
    return {nvol1131.sPoint[index / 8].bits, static_cast<std::uint8_t>(1 << index % 8)};
}
// Any kind but DATA_LS lands in LD, so isWord and isFloat must have been asked before.
be32& longOf(const Datum& datum) {
    return (datum.kind == DATA_LS ? nvol1131.LS : nvol1131.LD)[datum.index];
}
befloat& floatOf(const Datum& datum) {
    return (datum.kind == DATA_FS ? nvol1131.FS : nvol1131.FD)[datum.index];
}

} // namespace

bool Datum::isBit() const {
    return kind == DATA_POINT ? channelIndex(index).has_value()
                              : kind == DATA_BOOL && index < NUM_BOOLS;
}

// Relies on the four value kinds lying together, from DATA_LS to DATA_FD.
bool Datum::isWord() const {
    return kind >= DATA_LS && kind <= DATA_FD && index < NUM_VALUES;
}

bool Datum::bit() const {
    // Handles two cases at once: an invalid item gives false before B is indexed, and a valid bool
    // is compared with BOOL_OFF.
    if (!isBit() || kind == DATA_BOOL)
        return isBit() && nvol1131.B[index] != BOOL_OFF;
    const Point point = pointOf(*this);
    return point.bits & point.mask;
}

void Datum::setBit(bool on) const {
    if (!isBit())
        return;
    if (kind == DATA_BOOL) {
        nvol1131.B[index] = on ? BOOL_ON : BOOL_OFF;
        return;
    }
    const Point point = pointOf(*this);
    // Rewrites the whole byte, with the other seven points of the group as they were read.
    point.bits = static_cast<std::uint8_t>(on ? point.bits | point.mask : point.bits & ~point.mask);
}

std::uint32_t Datum::word() const {
    if (!isWord())
        return 0;
    // A float is handed out as its bit pattern, not converted: 1.0 gives 0x3F800000.
    return isFloat() ? std::bit_cast<be32>(floatOf(*this)) : longOf(*this);
}

void Datum::setWord(std::uint32_t bits) const {
    if (!isWord())
        return;
    if (isFloat())
        floatOf(*this) = std::bit_cast<befloat>(be32(bits));
    else
        longOf(*this) = bits;
}

// A long counts as unsigned here; a float is rebuilt from its bits.
float Datum::number() const {
    return isFloat() ? std::bit_cast<float>(word()) : static_cast<float>(word());
}

void Datum::setNumber(float value) const {
    setWord(isFloat() ? std::bit_cast<std::uint32_t>(value) : truncated<std::uint32_t>(value));
}

} // namespace ladder
