#include "transfer/RemoteNumber.h"

#include <cmath>

namespace blocks {

namespace {

bool isSigned(std::uint16_t type) {
    return type == TYPE_INTEGER16 || type == TYPE_INTEGER32;
}

/// The whole part as 32 bits; what lies beyond them is the nearest that does not, NaN is 0.
std::uint32_t wholePart(double value, bool withSign) {
    const double low = withSign ? INT32_MIN : 0;
    const double high = withSign ? double{INT32_MAX} : double{UINT32_MAX};
    return std::isnan(value) ? 0
                             : static_cast<std::uint32_t>(
                                   static_cast<std::int64_t>(std::clamp(value, low, high)));
}

} // namespace

std::optional<RemoteNumber> RemoteNumber::find(const Text<32>& tag, std::uint16_t relativeIndex,
                                               std::uint8_t subindex, std::uint8_t& slot) {
    const std::uint8_t found = slot == NO_SLOT ? FBFindTag(tag).value_or(NO_SLOT) : slot;
    const std::optional number = in(found, relativeIndex, subindex);
    if (number)
        slot = found;
    return number;
}

std::optional<RemoteNumber> RemoteNumber::in(std::uint8_t slot, std::uint16_t relativeIndex,
                                             std::uint8_t subindex) {
    const Parameter* parameter =
        isOccupied(slot) ? blockAt(slot).type.find(relativeIndex) : nullptr;
    if (!parameter)
        return {};

    const DataType& data = *parameter->type;
    RemoteNumber number;
    number._slot = slot;
    number._relativeIndex = relativeIndex;
    number._type = data.index;
    number._size = data.size;
    if (data.code != ObjectCode::Simple) {
        if (subindex == 0 || subindex > data.elements.size())
            return {};
        number._subindex = subindex;
        number._type = data.elementTypes[subindex - 1];
        number._size = data.elements[subindex - 1];
    }
    if (number._type != TYPE_BIT_STRING) {
        const int lowest = data.code == ObjectCode::Record ? TYPE_BOOLEAN : TYPE_INTEGER8;
        return number._type >= lowest && number._type <= TYPE_FLOAT ? std::optional(number)
                                                                    : std::nullopt;
    }
    // The subindex of an element names its octet too, where it has that many.
    const bool namesOctet = subindex >= 1 && subindex <= number._size;
    if (number._size > number._bytes.size() || (!namesOctet && data.code == ObjectCode::Simple))
        return {};
    number._octet = namesOctet ? subindex - 1 : 0;
    return number;
}

std::optional<double> RemoteNumber::read() {
    if (readParameter(_slot, _relativeIndex, _subindex, bytes()).size() != _size)
        return {};
    ByteReader in(_bytes);
    switch (_type) {
    case TYPE_INTEGER16:
        return in.take<be16s>().get();
    case TYPE_INTEGER32:
        return in.take<be32s>().get();
    case TYPE_UNSIGNED16:
        return in.take<be16>().get();
    case TYPE_UNSIGNED32:
        return in.take<be32>().get();
    case TYPE_FLOAT:
        return in.take<befloat>().get();
    case TYPE_BIT_STRING:
        return InvBitString(_bytes[_octet]);
    default:
        return in.byte();
    }
}

bool RemoteNumber::write(double value) {
    const std::uint32_t whole = wholePart(value, isSigned(_type));
    if (_type == TYPE_FLOAT)
        ByteWriter(_bytes).put(befloat{static_cast<float>(value)});
    else if (_type == TYPE_BIT_STRING)
        _bytes[_octet] = InvBitString(static_cast<std::uint8_t>(whole));
    else
        for (std::size_t i = 0; i < _size; ++i)
            _bytes[_size - 1 - i] = static_cast<std::uint8_t>(whole >> 8 * i);
    // No host has read success, and the block will write again: no change of roles waits for it.
    std::uint8_t& changedByHost = sBlockInfoNonStatic[_slot].staticChanged;
    const std::uint8_t before = changedByHost;
    const bool written = writeParameter(_slot, _relativeIndex, _subindex, bytes()) == WRITE_DONE;
    changedByHost = before;
    return written;
}

std::uint8_t RemoteNumber::lowOctet(double value) const {
    return static_cast<std::uint8_t>(wholePart(value, isSigned(_type)));
}

} // namespace blocks
