// The write rules that blocks share.

#include <blocks/Write.h>

#include <Platform/Log.h>
#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>
#include <bsp/Settings.h>
#include <bsp/Text.h>

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <string>

namespace blocks {

bool BlockWrite::isLinked() const {
    return CheckInputLinked(block.slot, relativeIndex);
}

FBWriteResult BlockWrite::storeInto(void* copy) const {
    // An element that the type does not have gets size 0 and is refused, like data of another
    // length, before anything is copied. The copy must have the layout of the parameter's type,
    // since the element's offset is applied to it.
    const auto [offset, size] = parameter.type->range(subindex);
    if (size == 0 || data.size() != size)
        return WRITE_BAD_INDEX;
    std::copy_n(data.data(), size, static_cast<std::uint8_t*>(copy) + offset);
    return WRITE_DONE;
}

void BlockWrite::checkRule(std::size_t size) const {
    // A record is left out because a rule may handle one of its elements, which is shorter than
    // the whole. For a parameter without elements, another size means that its row names a rule
    // for a different type.
    const bool isWhole = parameter.type->elements.empty() &&
                         (subindex < SUB_LINK_ANNOUNCED || subindex == SUB_WHOLE);
    if (isWhole && size != parameter.type->size)
        SoftAssertionFailed(
            (std::string("the rule of ") + parameter.name.text + " is for its type").c_str(),
            __FILE__, __func__, __LINE__);
}

namespace rules {

namespace {

/// The mode by which a block allows writes.
std::uint8_t decidingMode(const Block& block) {
    const ModeBlock& mode = block.staticArea.mode;
    // While ucInitPrm is set, the target decides in place of the actual mode, reduced to a single
    // mode.
    return ucInitPrm ? singleMode(mode.target) : std::uint8_t{mode.actual};
}

// The record and the block's summary both hold the unacknowledged state, so they are changed
// together. A block without a summary has just the record.
void acknowledgeAlarm(BlockWrite& write, AlarmBit bit) {
    write.target<AlarmHead>().unacknowledged = ACKNOWLEDGED;
    if (AlarmSummary* summary = alarmSummaryOf(write.block))
        summary->unacknowledged.set(bit, false);
}

// Works by exclusion. MAN | CAS and AUTO | CAS pass, while CAS alone fails because neither MAN nor
// AUTO goes with it. Beside OOS the rest must be one of the listed combinations, so OOS | MAN |
// CAS fails although MAN | CAS passes.
bool isValidTarget(std::uint8_t target) {
    const auto has = [target](std::uint8_t modes) { return (target & modes) == modes; };
    if ((target & (IMAN | LO)) || has(MAN | AUTO) || has(RCAS | ROUT))
        return false;
    if (target & OOS) {
        const std::uint8_t rest = target & ~OOS;
        return rest == 0 || rest == MAN || rest == AUTO || rest == (AUTO | CAS) ||
               rest == (AUTO | RCAS) || rest == (AUTO | ROUT);
    }
    if (target & MAN)
        return !has(RCAS | CAS) && !has(ROUT | CAS);
    return (target & AUTO) != 0;
}

// Compares whole values and is therefore stricter than isValidTarget: MAN | CAS or OOS | AUTO can
// be a target but not a normal mode.
bool isValidNormal(std::uint8_t normal) {
    return normal == OOS || normal == MAN || normal == AUTO || normal == (AUTO | CAS) ||
           normal == (AUTO | RCAS) || normal == (AUTO | ROUT);
}

/// A value between the limits, and the limit bits that its status gets.
struct Clamped {
    float value;
    std::uint8_t limits;
};
// Reaching a limit is enough for its bit: with limits 0 and 100, both 100 and 120 give 100 and
// HIGH_LIMITED. Infinite limits are drawn in to FLT_MAX, so an infinite value becomes a finite one
// there. When the value reaches both limits at once, as 5 does between 5 and 5, it stays as it is
// and counts as constant. NaN passes through without bits, so callers must sort it out first.
Clamped clamp(float value, float low, float high) {
    const float top = std::min(high, FLT_MAX);
    const float bottom = std::max(low, -FLT_MAX);
    const bool reachesTop = value >= top;
    const bool reachesBottom = value <= bottom;
    if (reachesTop && reachesBottom)
        return {value, CONSTANT};
    if (reachesTop)
        return {top, HIGH_LIMITED};
    if (reachesBottom)
        return {bottom, LOW_LIMITED};
    return {value, 0};
}

settings::Secret serviceCode(
    "service-code", "",
    "number up to 65535 that a host writes to MANUFAC_ID, DEV_TYPE or a serial number to be "
    "allowed one change of it; without it they cannot be changed");

/// Whether the data is the service code as a big-endian number. Without a code nothing is.
bool isServiceCode(std::span<const std::uint8_t> data) {
    std::uint32_t number = 0;
    for (const std::uint8_t octet : data)
        number = number << 8 | octet;
    // Zero never matches, so data without octets, which adds up to 0, opens nothing. The octets 12
    // 34 (hex) make 4660.
    return number != 0 && number == bsp::parseNumber<std::uint32_t>(serviceCode.value());
}

} // namespace

FBWriteResult readOnly(BlockWrite&) {
    return WRITE_READ_ONLY;
}
FBWriteResult any(BlockWrite& write) {
    return write.store();
}

FBWriteResult notZero(BlockWrite& write) {
    return write.value<std::uint8_t>() == 0 ? WRITE_OUT_OF_RANGE : write.store();
}

FBWriteResult notNegative(BlockWrite& write) {
    const float value = write.value<befloat>();
    // Negative zero has its sign bit set but equals 0, so it is let through.
    return std::signbit(value) && value != 0 ? WRITE_OUT_OF_RANGE : write.store();
}

FBWriteResult positive(BlockWrite& write) {
    const float value = write.value<befloat>();
    // NaN fails the comparisons and is refused along with infinity.
    return value > 0 && value < INFINITE ? write.store() : WRITE_OUT_OF_RANGE;
}

Interval widened(const Scale& scale) {
    // A tenth of the span is added at either end: a scale from 0 to 100 allows -10 to 110.
    const auto margin = static_cast<float>(scale.span() * 0.1);
    return {scale.eu0 - margin, scale.eu100 + margin};
}

FBWriteResult withinScale(BlockWrite& write, const Scale& scale, Margin margin, float also) {
    const float value = write.value<befloat>();
    const Interval range =
        margin == Margin::Tenth ? widened(scale) : Interval{scale.eu0, scale.eu100};
    // The extra value counts when it is infinite; a finite one has no effect. NaN equals nothing
    // and lies in no range, so it is refused.
    const bool isAlso = std::isinf(also) && value == also;
    return isAlso || (value >= range.low && value <= range.high) ? write.store()
                                                                 : WRITE_OUT_OF_RANGE;
}

FBWriteResult deviationLimit(BlockWrite& write, const Scale& scale, float sign) {
    // The sign turns the permitted direction into a positive number. With sign -1 and a span of
    // 100, -5 is checked as 5 and passes, 5 is checked as -5 and fails, and minus infinity passes
    // as INFINITE. What is stored is the value as written.
    const float deviation = sign * write.value<befloat>();
    return (deviation >= 0 && deviation <= scale.span()) || deviation == INFINITE
               ? write.store()
               : WRITE_OUT_OF_RANGE;
}

// A change from outside takes two writes. The first carries the service code: it sets the bit and
// is still answered with read-only, as a wrong code is. The second is stored and uses the opening
// up, even if store() then refuses the data. Internal writes need no opening, but they close one
// that is pending.
FBWriteResult guardedValue(BlockWrite& write, std::uint8_t& open, std::uint8_t bit) {
    if (write.subindex != SUB_INTERNAL && !(open & bit)) {
        if (isServiceCode(write.data))
            open |= bit;
        return WRITE_READ_ONLY;
    }
    open &= static_cast<std::uint8_t>(~bit);
    return write.store();
}

// --- records -------------------------------------------------------------------------------------

FBWriteResult header(BlockWrite& write) {
    BlockHeader& header = write.target<BlockHeader>();
    // A block with a fixed period answers such writes with done and keeps what it has.
    const bool scheduled = !write.block.type.fixedPeriod;
    switch (write.subindex) {
    case 1:
        return write.store();
    case 8:
    case SUB_INTERNAL:
        if (write.data.size() != sizeof(be32))
            return WRITE_BAD_INDEX;
        if (scheduled)
            header.periodOfExecution = write.value<be32>();
        return WRITE_DONE;
    case 10:
        return scheduled ? write.store() : WRITE_DONE;
    case SUB_WHOLE: {
        // Tag, period and next block are taken over from a whole header; its other members are
        // dropped without an error.
        const auto wanted = write.value<BlockHeader>();
        header.tag = wanted.tag;
        if (scheduled) {
            header.periodOfExecution = wanted.periodOfExecution;
            header.nextBlock = wanted.nextBlock;
        }
        return WRITE_DONE;
    }
    default:
        return write.subindex >= 2 && write.subindex <= 13 ? WRITE_READ_ONLY : WRITE_BAD_INDEX;
    }
}

FBWriteResult modeRecord(BlockWrite& write) {
    const std::uint8_t supported = write.block.type.modes;
    ModeBlock& mode = write.target<ModeBlock>();
    // The target may hold several modes; the single mode it comes down to must be among the
    // permitted ones.
    const auto permits = [](std::uint8_t permitted, std::uint8_t target) {
        return isValidTarget(target) && (singleMode(target) & permitted) != 0;
    };
    // A target towards OOS or Man takes effect without waiting for the next execution.
    const auto setTarget = [&mode](std::uint8_t target) {
        mode.target = target;
        // Modes nearer to OOS have larger numbers, so the maximum acts towards OOS only. From AUTO
        // a target of MAN shows at once; from MAN a target of AUTO leaves the actual mode at MAN.
        mode.actual = std::max<std::uint8_t>(mode.actual, singleMode(target));
    };
    const std::uint8_t value = write.value<bits8>();
    switch (write.subindex) {
    case 1:
        if (!permits(mode.permitted, value))
            return WRITE_BAD_INDEX;
        setTarget(value);
        return WRITE_DONE;
    case 2:
        return WRITE_READ_ONLY;
    case 3:
        // The new set may not exclude the present target or name a mode that the type lacks. OOS
        // is added after this check, so while the target is OOS the written set must contain it.
        if ((value & ~supported) || !(singleMode(mode.target) & value))
            return WRITE_BAD_INDEX;
        mode.permitted = value | OOS;
        return WRITE_DONE;
    case 4:
        if (!isValidNormal(value) || !(singleMode(value) & mode.permitted))
            return WRITE_BAD_INDEX;
        mode.normal = value;
        return WRITE_DONE;
    case SUB_WHOLE: {
        const auto wanted = write.value<ModeBlock>();
        // All three members are checked before the first is stored, so a refused record leaves the
        // mode untouched. Target and normal are measured against the permitted set that comes with
        // them, not the one in force.
        if (!permits(wanted.permitted, wanted.target) || (wanted.permitted & ~supported) ||
            !isValidNormal(wanted.normal) || !(singleMode(wanted.normal) & wanted.permitted))
            return WRITE_BAD_INDEX;
        setTarget(wanted.target);
        mode.permitted = wanted.permitted | OOS;
        mode.normal = wanted.normal;
        return WRITE_DONE;
    }
    default:
        return WRITE_BAD_INDEX;
    }
}

FBWriteResult scaleRecord(BlockWrite& write, Scale& scale, Mode least) {
    // The mode is compared by rank: with least OOS the target must be OOS, with least MAN it may
    // be MAN or anything above. The result goes to the given scale, which may be a local copy that
    // the caller still has to hand on, as for a temperature module's XD_SCALE.
    return singleMode(write.block.staticArea.mode.target) < least ? WRITE_WRONG_MODE
                                                                  : write.storeInto(&scale);
}

FBWriteResult valueRecord(BlockWrite& write, Mode least, float low, float high) {
    FloatStatus& target = write.target<FloatStatus>();
    // Internal writes set the status alone and are exempt from the mode check.
    if (write.subindex == SUB_INTERNAL) {
        target.status = write.value<std::uint8_t>();
        return WRITE_DONE;
    }
    const std::uint8_t actual = write.block.staticArea.mode.actual;
    // IMAN and LO rank above MAN and would pass the first comparison, yet in them the block does
    // not follow the operator, so they are excluded by name.
    if (decidingMode(write.block) < least || (least == MAN && (actual == IMAN || actual == LO)))
        return WRITE_WRONG_MODE;
    // Starting from the present record lets a write of the value alone keep its status.
    FloatStatus wanted = target;
    switch (write.subindex) {
    case 1:
        return write.store();
    case 2:
        wanted.value = write.value<befloat>();
        break;
    case SUB_WHOLE:
        wanted = write.value<FloatStatus>();
        break;
    default:
        return WRITE_BAD_INDEX;
    }
    if (std::isnan(wanted.value))
        return WRITE_OUT_OF_RANGE;
    const auto [value, limits] = clamp(wanted.value, low, high);
    target.value = value;
    // With limits 0 and 100, a written 120 is stored as 100, and HIGH_LIMITED replaces the limit
    // bits of the wanted status. In the constant case the written status is dropped and the
    // present one just gains the bits.
    target.status = limits == CONSTANT
                        ? target.status | CONSTANT
                        : static_cast<std::uint8_t>((wanted.status & WITHOUT_LIMITS) | limits);
    return WRITE_DONE;
}

// IMAN and LO do not count as Man here.
bool isManOrOos(const Block& block) {
    return (decidingMode(block) & (OOS | MAN)) != 0;
}

// The block must have arrived where it was sent: with target MAN and actual mode still IMAN, this
// is false while the target alone would look right.
bool isSettledManOrOos(const Block& block) {
    const ModeBlock& mode = block.staticArea.mode;
    const std::uint8_t target = singleMode(mode.target);
    return (target == OOS || target == MAN) && mode.actual == target;
}

FBWriteResult discreteRecord(BlockWrite& write, Mode least) {
    // With least AUTO, the mode AUTO is let in beside Man and OOS, but the cascade modes are not.
    if (!isManOrOos(write.block) && !(least == AUTO && decidingMode(write.block) == AUTO))
        return WRITE_WRONG_MODE;
    write.store(); // an unknown element changes nothing
    return WRITE_DONE;
}

// The two special subindexes serve the program itself and bypass the link check: one sets the
// first octet, where a value record has its status, the other puts in a complete value from the
// link. Any other write is refused while the input is linked.
FBWriteResult input(BlockWrite& write) {
    switch (write.subindex) {
    case SUB_INTERNAL:
        if (write.data.empty())
            return WRITE_BAD_INDEX;
        *write.place() = write.data[0];
        return WRITE_DONE;
    case SUB_LINKED_VALUE:
        if (write.data.size() != write.parameter.type->size)
            return WRITE_BAD_INDEX;
        std::ranges::copy(write.data, write.place());
        return WRITE_DONE;
    default:
        return write.isLinked() ? WRITE_BAD_INDEX : write.store();
    }
}

FBWriteResult discreteInputRecord(BlockWrite& write, std::uint8_t highest) {
    const bool hasValue = write.subindex == 2 || write.subindex == SUB_WHOLE;
    // The value is the last octet of both forms, so the data must not be empty. A linked input
    // skips the range check and gets its refusal from input().
    const bool refused = hasValue && write.data.back() > highest && !write.isLinked();
    return refused ? WRITE_OUT_OF_RANGE : input(write);
}

// Elements count from 1, so their number is also the subindex of the last one.
FBWriteResult simulation(BlockWrite& write) {
    // The enable element is the last one of both records.
    const auto enable = static_cast<std::uint8_t>(write.parameter.type->elements.size());
    // Simulation can be switched off at any time, but on only while the resource block's simulate
    // parameter is enabled.
    const auto accepts = [](std::uint8_t value) {
        return value == SIMULATION_DISABLED ||
               (value == SIMULATION_ENABLED && sRsPrmUsed.simulate == SIMULATION_ENABLED);
    };
    const std::uint16_t transducer = write.parameter.type->range(3).offset;
    std::uint8_t* place = write.place();
    if (write.subindex == 3 || write.subindex == 4)
        return WRITE_READ_ONLY;
    if (write.subindex == enable && !accepts(write.value<std::uint8_t>()))
        return WRITE_OUT_OF_RANGE;
    if (write.subindex != SUB_WHOLE)
        return write.store();
    if (!accepts(write.data.back()))
        return WRITE_BAD_INDEX;
    // Copies what lies before element 3 and then the enable octet, so the transducer's value and
    // status between them survive a write of the whole record.
    std::copy_n(write.data.data(), transducer, place);
    place[write.parameter.type->size - 1] = write.data.back();
    return WRITE_DONE;
}

FBWriteResult grantDeny(BlockWrite& write) {
    Permissions& permissions = write.target<Permissions>();
    const std::uint8_t value = write.value<bits8>();
    switch (write.subindex) {
    case 1:
    case SUB_WHOLE:
        permissions.grant = value;
        // A grant also denies the rest of the lower four bits: granting 0x03 sets deny to 0x0C. In
        // a whole record the written deny is therefore not used. Writing element 2 changes deny
        // and leaves grant alone.
        permissions.deny = static_cast<std::uint8_t>(~value & 0x0F);
        return WRITE_DONE;
    case 2:
        permissions.deny = value;
        return WRITE_DONE;
    default:
        return WRITE_BAD_INDEX;
    }
}

// --- events and alarms ---------------------------------------------------------------------------

FBWriteResult updateEvent(BlockWrite& write) {
    // Any number but 1 is answered with done and changes nothing.
    const bool one = write.value<std::uint8_t>() == 1;
    switch (write.subindex) {
    case 1:
    case SUB_WHOLE:
        if (one)
            write.target<UpdateEvent>().unacknowledged = ACKNOWLEDGED;
        return WRITE_DONE;
    default:
        return WRITE_READ_ONLY;
    }
}

FBWriteResult blockAlarm(BlockWrite& write) {
    switch (write.subindex) {
    case 1:
    case SUB_WHOLE:
        // Other numbers are accepted without effect, unlike in alarmRecord, which refuses them.
        if (write.value<std::uint8_t>() == 1)
            acknowledgeAlarm(write, BLOCK_ALARM);
        return WRITE_DONE;
    default:
        return WRITE_READ_ONLY;
    }
}

FBWriteResult alarmRecord(BlockWrite& write, AlarmBit bit) {
    switch (write.subindex) {
    case 1:
    case SUB_WHOLE:
        if (write.value<std::uint8_t>() != 1)
            return WRITE_BAD_INDEX;
        acknowledgeAlarm(write, bit);
        return WRITE_DONE;
    default:
        return WRITE_READ_ONLY;
    }
}

// Hosts can change just the disabled alarms. Bits for alarms that the block does not have are
// dropped without an error, and the other members of a whole record are ignored.
FBWriteResult alarmSummaryRecord(BlockWrite& write, std::uint16_t alarms) {
    AlarmSummary& summary = write.target<AlarmSummary>();
    switch (write.subindex) {
    case 4:
        summary.disabled = write.value<bits16>() & alarms;
        return WRITE_DONE;
    case SUB_WHOLE:
        summary.disabled = write.value<AlarmSummary>().disabled & alarms;
        return WRITE_DONE;
    default:
        return WRITE_READ_ONLY;
    }
}

} // namespace rules

} // namespace blocks
