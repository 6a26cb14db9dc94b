// Writing a parameter: the request as a rule sees it, and the rules that blocks share.
//
// A rule checks the value and stores it, or answers why not. What follows a successful write of a
// static parameter (static revision, update event, the mark for the partner) is the framework's.
//
// Rules are plain functions; those with a parameter are templates of them, and a rule may wrap
// another: whileTargetOos<masked<0x33BF>>.
#pragma once

#include <blocks/Parameter.h>

namespace blocks {

enum FBWriteResult : std::uint8_t {
    WRITE_DONE = 0,
    WRITE_BAD_INDEX = 1, ///< bad relative index, subindex or value, or a linked input
    WRITE_OUT_OF_RANGE = 2,
    WRITE_WRONG_MODE = 3,
    WRITE_REFUSED = 4,
    WRITE_READ_ONLY = 5,
    WRITE_UNKNOWN = 6,
    WRITE_BUSY = 255, ///< from writeParameter only
};

/// Subindexes beyond the elements of a parameter.
enum Subindex : std::uint8_t {
    SUB_LINK_ANNOUNCED = 249, ///< one byte: 1 linked, 0 unlinked
    SUB_INTERNAL = 253,       ///< other writes of the framework itself
    SUB_LINKED_VALUE = 254,   ///< a link's or subscription's write of the whole input
    SUB_WHOLE = 255,
};

struct BlockWrite {
    const Block& block;
    const Parameter& parameter;
    std::uint16_t relativeIndex;
    std::uint8_t subindex;
    /// The bytes written. Their number fits the element or whole that a subindex up to 248 or 255
    /// names; for the framework's own subindexes the rule checks it.
    std::span<const std::uint8_t> data;

    /// The data as a T, zeros where fewer bytes were given.
    template <typename T>
    T value() const {
        checkRule(sizeof(T));
        return ByteReader(data.first(std::min(data.size(), sizeof(T)))).take<T>();
    }
    bool namesNoElement() const {
        return subindex < SUB_LINK_ANNOUNCED && parameter.type->range(subindex).size == 0;
    }
    /// Whether a link feeds the parameter.
    bool isLinked() const;
    std::uint8_t* place() const { return parameter.place(block, relativeIndex); }
    /// The parameter itself.
    template <typename T>
    T& target() const {
        return *reinterpret_cast<T*>(place());
    }
    /// Stores the data where its subindex says: WRITE_DONE, or WRITE_BAD_INDEX without such an
    /// element.
    FBWriteResult store() const { return storeInto(place()); }
    /// The same if the value is acceptable.
    FBWriteResult storeIf(bool acceptable, FBWriteResult refusal = WRITE_OUT_OF_RANGE) const {
        return acceptable ? store() : refusal;
    }
    /// The same in a copy of the parameter.
    FBWriteResult storeInto(void* copy) const;

private:
    /// A rule for values of another size than its parameter's would judge some of their bytes.
    void checkRule(std::size_t size) const;
};

namespace rules {

FBWriteResult readOnly(BlockWrite& write);
FBWriteResult any(BlockWrite& write);
/// A byte that must not be 0.
FBWriteResult notZero(BlockWrite& write);
/// A float that is no negative number; -0, NaN and infinity pass.
FBWriteResult notNegative(BlockWrite& write);

/// A finite float above 0.
FBWriteResult positive(BlockWrite& write);

/// A byte that is one of the values.
template <std::uint8_t... Values>
FBWriteResult oneOf(BlockWrite& write) {
    const auto value = write.value<std::uint8_t>();
    return ((value == Values) || ...) ? write.store() : WRITE_OUT_OF_RANGE;
}

/// A byte from Low to High.
template <std::uint8_t Low, std::uint8_t High>
FBWriteResult range(BlockWrite& write) {
    const auto value = write.value<std::uint8_t>();
    return value < Low || value > High ? WRITE_OUT_OF_RANGE : write.store();
}

/// The same two for 16 bits.
template <std::uint16_t... Values>
FBWriteResult wordOneOf(BlockWrite& write) {
    return write.storeIf(((write.value<be16>() == Values) || ...));
}
template <std::uint16_t Low, std::uint16_t High>
FBWriteResult wordRange(BlockWrite& write) {
    const std::uint16_t value = write.value<be16>();
    return write.storeIf(value >= Low && value <= High);
}

/// A float from 0 to High; NaN is refused.
template <int High>
FBWriteResult upTo(BlockWrite& write) {
    const float value = write.value<befloat>();
    return value >= 0 && value <= High ? write.store() : WRITE_OUT_OF_RANGE;
}

/// A bit string of which only the given bits are kept.
template <std::uint16_t Mask>
FBWriteResult masked(BlockWrite& write) {
    write.target<bits16>() = static_cast<std::uint16_t>(write.value<bits16>() & Mask);
    return WRITE_DONE;
}

/// Another rule, obeyed only while the block's target mode is exactly OOS.
template <WriteRule Rule>
FBWriteResult whileTargetOos(BlockWrite& write) {
    return write.block.staticArea.mode.target == OOS ? Rule(write) : WRITE_WRONG_MODE;
}
/// STATUS_OPTS and its like: the given bits, changed only out of service.
template <std::uint16_t Mask>
inline constexpr WriteRule options = whileTargetOos<masked<Mask>>;
/// Another rule, obeyed only while the target includes OOS or Man.
template <WriteRule Rule>
FBWriteResult whileTargetManOrOos(BlockWrite& write) {
    return write.block.staticArea.mode.target & (OOS | MAN) ? Rule(write) : WRITE_WRONG_MODE;
}

/// Whether hosts may write by hand what the block computes otherwise: in Man and OOS.
bool isManOrOos(const Block& block);
/// Another rule, obeyed only then.
template <WriteRule Rule>
FBWriteResult whileManOrOos(BlockWrite& write) {
    return isManOrOos(write.block) ? Rule(write) : WRITE_WRONG_MODE;
}
/// Whether target and actual mode are both OOS or both Man.
bool isSettledManOrOos(const Block& block);
template <WriteRule Rule>
FBWriteResult whileSettledManOrOos(BlockWrite& write) {
    return isSettledManOrOos(write.block) ? Rule(write) : WRITE_WRONG_MODE;
}
template <WriteRule Rule>
FBWriteResult whileActualOos(BlockWrite& write) {
    return write.block.staticArea.mode.actual == OOS ? Rule(write) : WRITE_WRONG_MODE;
}

/// Another rule, whose refusal of a host's subindex that names no element is `Answer` instead.
/// A linked input is refused as such first.
template <FBWriteResult Answer, WriteRule Rule>
FBWriteResult noSuchElement(BlockWrite& write) {
    const FBWriteResult result = Rule(write);
    const bool missed = result == WRITE_BAD_INDEX && write.namesNoElement() && !write.isLinked();
    return missed ? Answer : result;
}

/// How far beyond its ends a scale allows a value.
enum class Margin { None, Tenth };
struct Interval {
    float low;
    float high;
};
/// A scale's range and a tenth of its span beyond either end.
Interval widened(const Scale& scale);
/// A float within a scale of the same block; `Also` (an infinity) passes too.
FBWriteResult withinScale(BlockWrite& write, const Scale& scale, Margin margin, float also);
template <auto ScaleMember>
FBWriteResult within(BlockWrite& write) {
    return withinScale(write, parameters::memberOf<ScaleMember>(write.block), Margin::Tenth, 0.0f);
}
/// Limits of high and low alarms: within the scale, or switched off by an infinity.
template <auto ScaleMember>
FBWriteResult highLimit(BlockWrite& write) {
    return withinScale(write, parameters::memberOf<ScaleMember>(write.block), Margin::None,
                       INFINITE);
}
template <auto ScaleMember>
FBWriteResult lowLimit(BlockWrite& write) {
    return withinScale(write, parameters::memberOf<ScaleMember>(write.block), Margin::None,
                       -INFINITE);
}
/// Limits of deviation alarms: from 0 to the scale's span or infinity, with the given sign.
FBWriteResult deviationLimit(BlockWrite& write, const Scale& scale, float sign);
template <auto ScaleMember>
FBWriteResult highDeviation(BlockWrite& write) {
    return deviationLimit(write, parameters::memberOf<ScaleMember>(write.block), 1.0f);
}
template <auto ScaleMember>
FBWriteResult lowDeviation(BlockWrite& write) {
    return deviationLimit(write, parameters::memberOf<ScaleMember>(write.block), -1.0f);
}

/// A value that only service may change: a host writes the service code, which is refused but opens
/// the parameter for one write. `open` has a bit for each such parameter of the block.
FBWriteResult guardedValue(BlockWrite& write, std::uint8_t& open, std::uint8_t bit);
template <auto Open, std::uint8_t Bit>
FBWriteResult guarded(BlockWrite& write) {
    return guardedValue(write, parameters::memberOf<Open>(write.block), Bit);
}

// --- records -------------------------------------------------------------------------------------

/// The block header: tag, period of execution and next block may be written.
FBWriteResult header(BlockWrite& write);

/// MODE_BLK, with the modes that the block's type registers.
FBWriteResult modeRecord(BlockWrite& write);

/// A scale, which may be written while the target mode is `Least` or one of lower rank.
FBWriteResult scaleRecord(BlockWrite& write, Scale& scale, Mode least);
template <Mode Least>
FBWriteResult scale(BlockWrite& write) {
    return scaleRecord(write, write.target<Scale>(), Least);
}

/// A value and status, which may be written while the actual mode is `least` or one of lower rank;
/// a value beyond the limits is stored as the limit, with the status's limit bits set.
FBWriteResult valueRecord(BlockWrite& write, Mode least, float low = -INFINITE,
                          float high = INFINITE);
template <Mode Least>
FBWriteResult floatValue(BlockWrite& write) {
    return valueRecord(write, Least);
}
/// An output that may be set by hand, up to a tenth of a scale's span beyond its ends.
template <auto ScaleMember>
FBWriteResult outputWithin(BlockWrite& write) {
    const auto [low, high] = widened(parameters::memberOf<ScaleMember>(write.block));
    return valueRecord(write, MAN, low, high);
}
/// The same as valueRecord for a discrete value, which has no limits.
FBWriteResult discreteRecord(BlockWrite& write, Mode least);
template <Mode Least>
FBWriteResult discreteValue(BlockWrite& write) {
    return discreteRecord(write, Least);
}

/// An input that links may feed: a host may write it only while none does.
FBWriteResult input(BlockWrite& write);
/// A discrete one, to which a host may write the values from 0 to `highest`.
FBWriteResult discreteInputRecord(BlockWrite& write, std::uint8_t highest);
template <std::uint8_t Highest>
FBWriteResult discreteInput(BlockWrite& write) {
    return discreteInputRecord(write, Highest);
}

FBWriteResult simulation(BlockWrite& write); ///< float and discrete
FBWriteResult grantDeny(BlockWrite& write);

// --- events and alarms: acknowledged by hosts, reported by the framework -------------------------

FBWriteResult updateEvent(BlockWrite& write);
FBWriteResult blockAlarm(BlockWrite& write);
/// A limit or discrete alarm with the given bit in the alarm summary.
FBWriteResult alarmRecord(BlockWrite& write, AlarmBit bit);
template <AlarmBit Bit>
FBWriteResult alarm(BlockWrite& write) {
    return alarmRecord(write, Bit);
}
/// OUT_ALM_SUM: the limit alarms that drive OUT_ALM (8 HI_HI, 4 HI, 2 LO, 1 LO_LO), in the
/// combinations offered.
inline constexpr WriteRule alarmSelection = whileManOrOos<oneOf<0, 1, 2, 3, 4, 6, 8, 9, 12, 15>>;
/// ALARM_SUM: only DISABLED, of which the given alarms are kept.
FBWriteResult alarmSummaryRecord(BlockWrite& write, std::uint16_t alarms);
template <std::uint16_t Alarms>
FBWriteResult alarmSummary(BlockWrite& write) {
    return alarmSummaryRecord(write, Alarms);
}

} // namespace rules

} // namespace blocks
