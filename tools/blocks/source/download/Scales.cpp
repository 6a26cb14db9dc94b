/*
 * Works out what a change of a block's scales means for the numbers that lie on them. The
 * functions compare the scales that a block has with those it would get from the lines of a Plan.
 * moveLimits edits that plan, as it adds lines or marks them as not known, and keepPosition writes
 * to the block through the journal. The others only answer or throw a Failure. Some of them go by
 * the duty of the lines, so the duties have to be settled before these are asked.
 */
#include "download/Scales.h"

#include <tools/TextFile.h>

#include <cmath>

namespace hsehost {
namespace {

using blocks::Scale;
using namespace blocks::names;

/// Whether a limit comes closer. What it bounds does not come back with the limit of before.
bool isNarrower(const Item& item, const Buffer& present, const Buffer& next) {
    // A high limit that goes from 100 to 80 is narrower, and so is a low one that goes from 0 to
    // 10. Equal values are not.
    return (isOne(item, OUT_HI_LIM, SP_HI_LIM) &&
            answered<befloat>(next) < answered<befloat>(present)) ||
           (isOne(item, OUT_LO_LIM, SP_LO_LIM) &&
            answered<befloat>(present) < answered<befloat>(next));
}

/// Whether a number is another place on the next scale. In the same units it stays what it is.
bool isElsewhere(const Scale& scale, const Scale& next, float value) {
    // With other units, 50 is elsewhere when 0 to 100 becomes 0 to 200: it was at 0.5 and would be
    // at 0.25. Where both fractions agree, the number may stay.
    return next.units != scale.units && next.fraction(value) != scale.fraction(value);
}

/// Blocks with the scales that the block has, and with those of the lines.
struct Samples {
    explicit Samples(const Plan& plan) : present(*plan.block.type), next(*plan.block.type) {
        for (std::uint16_t i = 0; const auto* one = plan.block.type->find(i); ++i)
            if (one->type == &blocks::TypeOf<Scale>::value) {
                // Only scales are filled in. Everything else in both samples stays as the type
                // begins with it, which is enough to check a range against a scale.
                const Buffer scale = plan.read({one, i});
                present.set(i, scale);
                next.set(i, overlaidBy(plan.lines, {one, i}, scale));
            }
    }
    Sample present, next;
};

/// A limit whose line has gone is as in a new block then. So is one that somebody has set and that
/// is another place in other units, unless the file has a line for it.
void moveLimits(Plan& plan, std::uint16_t place, const Scale& scale, const Scale& next) {
    const Block& before = plan.before();
    Sample sample(*plan.block.type), moved(*plan.block.type);
    moved.set(place, bytesOf(next));
    for (std::uint16_t i = 0; const auto* one = plan.block.type->find(i); ++i) {
        // The block of before may be of another type, so the limit is looked up there and passed
        // over if that type has no counterpart.
        const std::optional<Item> limit = itemIn(*before.type, {one, i});
        if (!limit || !one->isStatic || one->type != &blocks::TypeOf<befloat>::value)
            continue;
        const auto isIt = [i](const Item& item) { return item.relativeIndex == i; };
        const auto present = plan.session.read<befloat>(before.objectOf(*limit));
        const bool isMoved = std::ranges::any_of(plan.leftBehind, isIt, &Setting::item) ||
                             isElsewhere(scale, next, present);
        if (!isMoved || !sample.isOnScale(i, place))
            continue;
        // The limit is dealt with from here on, so it must not also count as left behind.
        std::erase_if(plan.leftBehind, [&](auto& left) { return isIt(left.item); });
        if (const auto line = std::ranges::find_if(plan.lines, isIt, &Line::item);
            line != plan.lines.end()) {
            // The file's own value wins. Its line counts as new from now on, and no second line is
            // added for the same limit.
            line->isKnown = false;
            continue;
        }
        auto value = answered<befloat>(sample.value(i));
        if (value == present)
            continue;
        // If a new block has 100 on a first scale of 0 to 100, and the next one ends at 50, the
        // value is at fraction 1 and becomes 50. A value within the next scale stays as it is.
        if (moved.isOutOfRange(i, bytesOf(value))) // it stands for an end of the first scale
            value = next.value(answered<Scale>(sample.value(place)).fraction(value));
        // The 0 marks a line that the file does not name, which requireLimits passes over.
        plan.lines.push_back({{plan.wanted.line, {one, i}, joined(value), 0}, false});
    }
}

} // namespace

void moveLimits(Plan& plan) {
    const Block& before = plan.before();
    for (std::uint16_t i = 0; const auto* one = plan.block.type->find(i); ++i) {
        const std::optional<Item> place = itemIn(*before.type, {one, i});
        if (!place || one->type != &blocks::TypeOf<Scale>::value)
            continue;
        const Buffer scale = plan.session.read(before.objectOf(*place));
        // Lines that are known do not count here: for them, the scale is taken as the block has
        // it.
        const Buffer next =
            overlaidBy(plan.lines, {one, i}, scale, [](auto& line) { return !line.isKnown; });
        // When both scales are equal, isElsewhere holds for no limit, so a scale that is half way
        // only moves limits whose line has gone.
        if (next != scale ||
            (plan.notes.isHalfWay(before, *place) &&
             (readModes(plan.session, before).target & (blocks::MAN | blocks::OOS))))
            moveLimits(plan, i, answered<Scale>(scale), answered<Scale>(next));
    }
}

bool changesUnits(const Plan& plan) {
    const blocks::BlockType& type = *plan.block.type;
    // An index of 0 means that the type lacks the parameter.
    if (type.indexOf(OUT_SCALE) == 0 ||
        std::ranges::count(plan.lines, Duty::Write, &Line::duty) == 0)
        return false;
    const auto unitsBy = [&type](const auto& valueOf) {
        constexpr std::uint8_t DIRECT = 1; // an AI hands on what its point has
        // L_TYPE is read the same way as the scale, once as it is and once as it will be. So a
        // change of L_TYPE alone can change the units, with both scales untouched.
        const bool isDirect =
            type.indexOf(L_TYPE) != 0 && valueOf(parseItem(type, "L_TYPE"))[0] == DIRECT;
        const Buffer scale = valueOf(parseItem(type, isDirect ? "XD_SCALE" : "OUT_SCALE"));
        return answered<Scale>(scale).units.get();
    };
    return unitsBy([&](const Item& item) { return plan.read(item); }) !=
           unitsBy([&](const Item& item) { return plan.next(item); });
}

bool isOneWay(const Plan& plan, const Setting& line, const Buffer& present) {
    const auto& [parameter, relativeIndex, element, ordinal] = line.item;
    if (element != 0 || ordinal != 0 || isBinding(line.item))
        return false;
    Samples samples(plan);
    // The present value is checked against the present scale, and the new one below against the
    // next scale.
    const bool isLost = isNarrower(line.item, present, line.value) ||
                        samples.present.isOutOfRange(relativeIndex, present);
    return isLost && !samples.next.isOutOfRange(relativeIndex, line.value);
}

void keepPosition(const Plan& plan) {
    const auto isNewScale = [](const Line& line) {
        return isOne(line.item, PV_SCALE) && !line.isKnown;
    };
    const float position = plan.notes.setpointOf(plan.block);
    // A position that is not finite means there is none to keep. If the valve's position already
    // matches, nothing is written.
    if (std::ranges::none_of(plan.lines, isNewScale) || !std::isfinite(position) ||
        positionOf(plan, plan.block) == position)
        return;
    // The scale comes from the block and not from the plan, so the new one has to be written by
    // now. A position of 0.5 on 0 to 200 then gives a setpoint of 100.
    const auto scale = plan.session.read<Scale>(plan.block.objectOf("PV_SCALE"));
    plan.journal.write(plan.block, plan.block.variable("SP.VALUE"),
                       joined(befloat(scale.value(position))));
}

void requireLimits(const Plan& plan) {
    const auto isScale = [](const Line& line) {
        return line.duty == Duty::Write && hasLimits(line.item);
    };
    if (std::ranges::none_of(plan.lines, isScale))
        return;
    Samples samples(plan);
    // When 0 to 200 becomes 0 to 100, a limit of 150 is refused, as it fits only the first. One
    // that fits neither scale is not refused here.
    for (const Line& line : plan.lines)
        if (const std::uint16_t index = line.item.relativeIndex;
            line.duty != Duty::Leave && line.named != 0 && isSetByHosts(line.item) &&
            line.item.element == 0 && !samples.present.isOutOfRange(index, line.value) &&
            samples.next.isOutOfRange(index, line.value))
            throw Failure(tools::atLine(line.line, plan.nameOf(line.item) + " = " +
                                                       textOf(line.item, line.value) +
                                                       " would be beyond the new scale"));
}

/// The setpoint stays as a number, which is another place in other units. So does what gives it to
/// a controller in Cas, and that may be any number next.
void requireSetpoint(const Plan& plan, const Block& before) {
    const blocks::BlockType& type = *plan.block.type;
    if (!isController(*before.type) || !isController(type))
        return;
    const Buffer scale = plan.session.read(before.objectOf("PV_SCALE"));
    const auto present = answered<Scale>(scale);
    const auto next = answered<Scale>(plan.next(parseItem(type, "PV_SCALE"), scale));
    const Buffer setpoint = plan.session.read(before.objectOf("SP"));
    const befloat value = answered<blocks::FloatStatus>(setpoint).value;
    const blocks::ModeBlock mode = readModes(plan.session, before);
    // The upper end is tested as well, since a setpoint of 0 is at fraction 0 on both 0 to 100 and
    // 0 to 200 and would hide the change. In Cas the next setpoint may be any other.
    if (!isElsewhere(present, next, value) &&
        !(mode.actual == blocks::CAS && isElsewhere(present, next, present.eu100)))
        return;
    const bool isGiven = plan.next(parseItem(type, "SP"), setpoint) != setpoint;
    // Man or out of service is enough in either target, the one that the block has or the new one
    // of the file.
    const int targets = mode.target | (plan.hasNewTarget() ? plan.target() : 0);
    if (!isGiven && !(targets & (blocks::MAN | blocks::OOS)))
        throw Failure(plan.wanted.tag + " would go on at " +
                      textOf(parseItem(type, "SP.VALUE"), joined(value)) +
                      " in other units: put it in Man first, or in Auto give it another SP.VALUE");
}

void requireRoom(const Plan& plan) {
    const float position = positionOf(plan, plan.block);
    if (std::isnan(position) || plan.givesSetpoint())
        return;
    const auto scale = answered<Scale>(plan.next(parseItem(*plan.block.type, "PV_SCALE")));
    const befloat setpoint = scale.value(std::clamp(position, 0.0f, 1.0f)); // it moves no further
    // The sign turns the comparison round for the low limit, so one test serves both ends.
    for (const float sign : {-1.0f, 1.0f}) {
        const Item item = parseItem(*plan.block.type, sign < 0 ? "SP_LO_LIM" : "SP_HI_LIM");
        const Buffer limit = plan.next(item);
        // The tolerance is a thousandth of the span, 0.1 on 0 to 100, so that rounding refuses
        // nothing. At position 0.9 the setpoint is 90, and a high limit of 80 is exceeded by 10
        // and refused.
        constexpr float NEAR = 0.001f;
        if (sign * (setpoint - answered<befloat>(limit)) > NEAR * std::abs(scale.span()))
            throw Failure(plan.wanted.tag + " would move from " + textOf(item, joined(setpoint)) +
                          " to its " + nameOf(item) + " of " + textOf(item, limit) +
                          ", which holds in Auto: change that too");
    }
}

} // namespace hsehost
