#include "download/Writing.h"

#include "download/Channels.h"
#include "download/Formula.h"
#include "download/Scales.h"
#include "download/Succession.h"
#include "module/Refusals.h"
#include <blocks/ModeCalc.h>
#include <tools/TextFile.h>

#include <cmath>

namespace hsehost {
namespace {

using blocks::AUTO, blocks::MAN, blocks::OOS;
using namespace blocks::names;
using tools::forLine;

bool write(Plan& plan, Line& line, bool isAgain);

/// Has blocks make way for the value, or its scale come: a limit may stand above that in the file.
/// Answers whether the module may take it now.
bool makeWay(Plan& plan, const Line& line, const Refusal& refusal) {
    if (refusal.is(blocks::WRITE_BAD_INDEX) && isBinding(line.item))
        return freeChannel(plan, plan.block, answered<be16>(line.value));
    if (refusal.is(blocks::WRITE_OUT_OF_RANGE) && !hasLimits(line.item)) {
        bool hasWritten = false;
        for (Line& scale : plan.lines)
            if (scale.duty == Duty::Write && hasLimits(scale.item))
                forLine(scale.line, [&] { hasWritten |= write(plan, scale, true); });
        return hasWritten;
    }
    if (plan.isNew || !refusal.is(blocks::WRITE_WRONG_MODE) || plan.modes().target == OOS)
        return false;
    tell(plan.wanted.tag + " goes out of service for it, and all blocks wait");
    rest(plan, plan.block);
    return true;
}

/// A new block goes when all is taken back, but only behind the others: these need their channels.
/// Answers whether the block was to have the value.
bool send(Plan& plan, Line& line) {
    const Block& block = plan.block;
    const Variable variable = block.variable(line.item);
    if (isSetpoint(line.item) && plan.state() == State::Resting) // it has no place to keep then
        plan.notes.set(block, State::Resting, plan.notes.returnOf(block), NAN);
    if (!plan.isNew && isOne(line.item, BYPASS)) { // changes SP, too
        const Object setpoint = block.objectOf("SP.VALUE");
        plan.journal.keep(block, setpoint, setpoint);
    }
    for (;;)
        try {
            if (plan.isNew && !isBinding(line.item))
                variable.write(plan.session, line.value);
            else
                plan.journal.write(block, variable, line.value);
            if (isSetpoint(line.item))
                plan.notes.changeSetpoint(block, line.value);
            return true;
        } catch (Refusal& refusal) {
            if (!plan.isNew && !isSetByHosts(line.item) && refusal.is(blocks::WRITE_WRONG_MODE)) {
                plan.tellLeft(line.item); // a setpoint may have a cascade by now
                return false;
            }
            if (makeWay(plan, line, refusal))
                continue;
            if (line.named == 0) { // it is none of a line
                tell(plan.nameOf(line.item) + " stays: the block refuses to go back to " +
                     textOf(line.item, line.value));
                line.duty = Duty::Leave;
                return false;
            }
            explain(refusal, plan.session, variable, line.value);
            throw;
        }
}

/// A block confirms some values that it does not take, and makes others of some.
void check(const Plan& plan, const Line& line) {
    const Buffer present = plan.read(line.item);
    if (plan.isInForce(line, present))
        return;
    const bool isPartlyOwn = // a host can write only a part of it
        line.item.element == 0 && isOne(line.item, ALARM_SUM, BLOCK);
    const std::string text = outcomeOf(plan.nameOf(line.item), line.item, present, line.value);
    if (isSetByHosts(line.item) && !isPartlyOwn)
        throw Failure(text);
    tell(text);
}

/// Answers whether the block had another value.
bool write(Plan& plan, Line& line, bool isAgain) {
    if (!plan.isNew || isAgain) {
        const Buffer present = plan.read(line.item);
        if (plan.isInForce(line, present))
            return false;
        plan.tellChange(line.item, present, line.value);
    }
    if (isBinding(line.item) || declaresModules(*line.item.parameter))
        plan.announce();
    if (send(plan, line) && (isAgain || !isSetByHosts(line.item)))
        check(plan, line);
    plan.hasChanged |=
        isSetByHosts(line.item) && line.item.relativeIndex >= blocks::COMMON_PARAMETERS;
    return true;
}

/// Of a value that has set others.
void tellEffects(Plan& plan) {
    if (!std::exchange(plan.isKept, false))
        return;
    const Block& block = plan.block;
    for (const auto& [place, before, after] : plan.journal.close(block)) {
        const auto index = static_cast<std::uint16_t>(place.index - block.index);
        const auto isIt = [index](const Item& one) { return one.relativeIndex == index; };
        const Item item{block.type->find(index), index, static_cast<std::uint8_t>(place.element)};
        if (block.has(place.index) && item.parameter && isSetByHosts(item) && !isMode(item) &&
            std::ranges::none_of(plan.lines, isIt, &Line::item))
            plan.tellChange(item, before, after);
    }
}

/// A limit that has come last may bound the setpoint with which the block begins.
void setAgain(Plan& plan) {
    const std::uint8_t target = plan.modes().target;
    const bool rests = plan.state() == State::Resting;
    if (rests && target != OOS)
        plan.journal.writeTarget(plan.block, OOS);
    if (rests)
        keepPosition(plan);
    for (Line& line : plan.lines)
        if (line.duty == Duty::Write && isSetpoint(line.item))
            forLine(line.line, [&] {
                if (send(plan, line))
                    check(plan, line);
            });
    if (rests && target != OOS)
        plan.journal.writeTarget(plan.block, target);
}

/// A block that rests for its settings gets its mode back, unless a person has given it another.
void endRest(const Plan& plan) {
    if (plan.state() != State::Resting || plan.modes().target != OOS)
        return;
    const Block& block = plan.block;
    keepPosition(plan);
    if (const auto setpoint = plan.turnedSetpoint())
        plan.journal.write(block, block.variable("SP_D.VALUE"), joined(std::array{*setpoint}));
    plan.journal.writeTarget(block, plan.notes.returnOf(block));
}

/// Whether the block is a controller that would lose the file's setpoint before its cascade lets it
/// be in Auto, or has none yet, as it has never been in service. It waits in Man then, and returns
/// when all is in place (Cascades.h).
bool beginWait(const Plan& plan) {
    constexpr int FOLLOWING = blocks::SP_TRACKS_PV_IN_MAN | blocks::SP_TRACKS_PV_IN_LO;
    const Block& block = plan.block;
    if (plan.notes.waitsFor(block) == AUTO)
        return true;
    if (!isController(*block.type))
        return false;
    const auto setpoint = plan.session.read<blocks::FloatStatus>(block.objectOf("SP"));
    const bool hasNone =
        setpoint.status == blocks::BAD_OUT_OF_SERVICE && setpoint.value == 0 && !plan.hasSetpoint();
    if (!hasNone &&
        !(plan.givesSetpoint() &&
          (plan.session.read<blocks::bits16>(block.objectOf("CONTROL_OPTS")) & FOLLOWING)))
        return false;
    plan.notes.set(block, State::Waiting, AUTO, hasNone ? NAN : setpoint.value.get());
    return true;
}

/// What was set since the last download stays, unless the file's target has changed.
void writeMode(Plan& plan, std::optional<std::uint8_t> inherited) {
    Line next = *plan.mode();
    std::uint8_t& target = next.value[0];
    if (inherited)
        target = blocks::InvBitString(*inherited);
    if (plan.isNew) {
        send(plan, next);
        return;
    }
    const Buffer present = plan.read(next.item);
    if (!plan.hasNewTarget())
        target = present[0];
    if (next.value.size() > 1)
        next.value[1] = present[1]; // the actual mode is the block's
    if (next.value == present)
        return;
    plan.tellChange(next.item, present, next.value);
    plan.notes.forgetTarget(plan.block);
    const bool begins = answered<blocks::bits8>(next.value) == AUTO &&
                        plan.state() != State::Resting &&
                        (answered<blocks::bits8>(present) & (MAN | OOS));
    if (begins && beginWait(plan))
        target = blocks::InvBitString(waitingModeOf(AUTO));
    send(plan, next);
    // A setpoint may have followed the measured value since it was written.
    for (Line& line : plan.lines)
        if (begins && line.duty == Duty::Write && isSetpoint(line.item))
            forLine(line.line, [&] { send(plan, line); });
}

} // namespace

void keep(Plan& plan) {
    const auto isDue = [](Duty duty) { return duty == Duty::Write || duty == Duty::Last; };
    if (plan.isNew || plan.isKept || std::ranges::none_of(plan.lines, isDue, &Line::duty))
        return;
    plan.isKept = true;
    plan.journal.keep(plan.block);
    std::vector<Item> changing;
    for (const Line& line : plan.lines)
        if (!line.isKnown)
            changing.push_back(line.item);
    plan.notes.forget(plan.block, changing);
}

Written write(Plan& plan) {
    Written block{plan};
    keep(plan);
    // A value may set others as well, whose lines came before. They are written again.
    bool hasWritten = true;
    for (int pass = 0; pass < PASSES && std::exchange(hasWritten, false); ++pass)
        for (Line& line : plan.lines) {
            const bool isDue = pass > 0 ? isSetByHosts(line.item) && line.duty <= Duty::Keep
                                        : line.duty == Duty::Write ||
                                              (line.duty == Duty::Keep && isBinding(line.item));
            if (isDue && !isOfFormula(line.item) && !startsFormula(line.item) &&
                !appliesModbus(line.item))
                forLine(line.line, [&] { hasWritten |= write(plan, line, pass > 0); });
        }
    if (plan.formula == Plan::Formula::Due)
        writeFormula(block);
    if (plan.former)
        block.inherited = succeed(plan);
    if (!plan.needsRest)
        tellEffects(plan);
    return block;
}

void writeModes(const Written& block) {
    Plan& plan = block.plan;
    shareTemperature(plan, plan.block);
    endRest(plan);
    if (plan.mode())
        forLine(plan.mode()->line, [&] { writeMode(plan, block.inherited); });
}

void writeLast(const Written& block) {
    Plan& plan = block.plan;
    bool applies = plan.hasChanged, isLate = false;
    for (Line& line : plan.lines) {
        applies |= line.duty == Duty::Write && appliesModbus(line.item);
        if (line.duty == Duty::Last)
            forLine(line.line, [&] { isLate |= write(plan, line, true); });
    }
    if (isLate)
        setAgain(plan);
    const std::uint16_t order = plan.block.type->indexOf(ON_APPLY);
    if (order != 0 && applies && !plan.isNew) // a new one does it by itself
        plan.session.write(application(plan.block.index + order), std::uint8_t{1});
    endRest(plan);
}

void writeFormula(const Written& block) {
    writeFormula(block.plan, [&](Line& line) { write(block.plan, line, false); });
}

void writeInputs(const Written& block) {
    Plan& plan = block.plan;
    for (Line& line : plan.lines)
        if (line.duty != Duty::Input)
            continue;
        else if (!plan.isFed(line.item))
            forLine(line.line, [&] { write(plan, line, true); });
        else if (!line.isKnown)
            plan.tellLeft(line.item);
}

/// Another block may write the same parameter, and has done so by now.
void tellOthers(const Written& block) {
    Plan& plan = block.plan;
    tellEffects(plan);
    for (const Setting& left : plan.leftBehind)
        if (const Buffer present = plan.read(left.item);
            plan.isInForce(left, present) && !plan.isFed(left.item)) {
            const Found found{.before = present, .present = present};
            tell(plan.nameOf(left.item) + wordsFor(left.item, found));
        }
    for (const Line& line : plan.lines)
        if ((line.duty == Duty::Write || line.duty == Duty::Last) && isSetByHosts(line.item))
            plan.tellDifference(line);
}

void note(const Written& block) {
    const Plan& plan = block.plan;
    plan.notes.take(plan.block, plan.wanted, plan.mode() ? plan.target() : std::uint8_t{0});
}

} // namespace hsehost
