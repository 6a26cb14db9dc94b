#include "download/Plan.h"

#include "download/Formula.h"
#include "download/Scales.h"
#include <blocks/ModeCalc.h>
#include <blocks/RackPoint.h>
#include <tools/TextFile.h>

namespace hsehost {
namespace {

using blocks::AUTO, blocks::CAS, blocks::MAN, blocks::OOS, blocks::Role;
using namespace blocks::names;

/// Whether the plant follows the value as soon as a block has it that works toward that mode. No
/// block refuses a factor, such as that of a ratio or controller.
bool isFollowed(const Item& item, std::uint8_t target) {
    const blocks::Parameter& parameter = *item.parameter;
    if (isOne(item, CAS_IN, CAS_IN_D))
        return target & CAS;
    const bool isFactor =
        parameter.write == blocks::rules::any && parameter.type == &blocks::TypeOf<befloat>::value;
    return isSetpoint(item) || isFactor || parameter.role != Role::None;
}

/// The mode in which the block works, also when a download that was broken off keeps it from that.
std::uint8_t workingModeOf(const Plan& plan) {
    const blocks::BlockType& type = *plan.block.type;
    const blocks::ModeBlock mode = plan.modes();
    const std::uint8_t target = lastingTargetOf(plan, plan.block);
    if (target == mode.target && mode.actual != OOS)
        return mode.actual;
    const auto input = std::max(type.indexOf(CAS_IN), type.indexOf(CAS_IN_D));
    const bool isDriven = plan.wiring.sourceOf(plan.block.index + input) != nullptr;
    return blocks::singleMode(isDriven ? target : target & ~CAS);
}

/// The lines of the file, and what becomes of those that have gone.
void takeLines(Plan& plan, bool hasOtherDevice) {
    const Block& before = plan.before();
    Sample sample(*plan.block.type);
    const auto isMeant = [&](const Item& item) { return isMeaning(sample, item); };
    Strategy::Block mapped = plan.wanted; // as the block of before has them
    for (Setting& line : mapped.settings) {
        Found found{
            .line = line.value, .isMeaning = isMeant(line.item), .hasOtherDevice = hasOtherDevice};
        Line& next = plan.lines.emplace_back(line);
        line.item = itemIn(*before.type, line.item).value_or(line.item);
        if (plan.notes.had(before, line))
            found.before = line.value;
        next.isKnown = judge(found) != Verdict::Line;
    }

    std::vector<Setting> gone;
    for (const Setting& one : plan.notes.leftBy(before, mapped))
        if (const std::optional<Item> item = itemIn(*plan.block.type, one.item))
            gone.push_back({plan.wanted.line, *item, one.value, 0});
    std::ranges::stable_partition(gone, isMeant, &Setting::item); // scales before limits
    for (Setting& one : gone) {
        const Item& item = one.item;
        Buffer lost = joined(sample.value(item.relativeIndex));
        const Buffer first = overlaidBy(plan.wanted.settings, item, lost);
        replace(lost, item, one.value);
        lost = overlaidBy(plan.wanted.settings, item, lost);
        if (lost == first)
            continue;
        const Found found{.before = lost,
                          .present = lost,
                          .first = first,
                          .isMeaning = isMeant(item) || isOfFormula(item),
                          .hasOtherDevice = hasOtherDevice};
        if (judge(found) == Verdict::Present) {
            plan.leftBehind.push_back(one);
            continue;
        }
        const auto begin = first.begin() + item.parameter->type->range(item.element).offset;
        std::copy_n(begin, one.value.size(), one.value.begin());
        plan.lines.push_back({one, false});
    }
}

/// Under another tag, a terminal may have another device. What no line says of its values has to be
/// as in a new block.
void findUnnamed(Plan& plan) {
    Sample sample(*plan.block.type);
    for (std::uint16_t i = blocks::COMMON_PARAMETERS;
         const blocks::Parameter* const parameter = plan.block.type->find(i); ++i) {
        const Item item{parameter, i};
        if (!isMeaning(sample, item))
            continue;
        const Found found{.present = overlaidBy(plan.lines, item, plan.read(item)),
                          .first = overlaidBy(plan.lines, item, joined(sample.value(i))),
                          .isMeaning = true,
                          .hasOtherDevice = true};
        if (judge(found) == Verdict::Unknown)
            plan.unnamed += ", " + plan.nameOf(item) + wordsFor(item, found);
    }
}

/// An input that has a source refuses a value only when that has gone, and there is no way back.
void requireRange(const Plan& plan, const Line& line) {
    if (line.item.ordinal != 0) // the 1131 block takes every value
        return;
    Sample sample(*plan.block.type);
    Buffer value = joined(sample.value(line.item.relativeIndex));
    replace(value, line.item, line.value);
    if (sample.isOutOfRange(line.item.relativeIndex, value))
        throw Failure(plan.nameOf(line.item) + " would be out of range");
}

Duty dutyFor(const Plan& plan, const Line& line) {
    if (isMode(line.item))
        return Duty::Mode;
    if (plan.isNew)
        return Duty::Write;
    const Buffer present = lastingValueOf(plan, plan.block, line.item);
    if (plan.isFed(line.item)) {
        requireRange(plan, line);
        return Duty::Input;
    }
    if (plan.isInForce(line, present))
        return isSetByHosts(line.item) ? Duty::Keep : Duty::Leave;
    // A download that was broken off may have taken the channel for another block. Its note may be
    // gone by then, as the block was to go too.
    const bool hasGivenUp =
        isBinding(line.item) && answered<be16>(present) == 0 && plan.state() != State::Settled;
    if (line.isKnown && !hasGivenUp) {
        plan.tellDifference(line);
        return Duty::Leave;
    }
    // Out of service for another line, the block would take what it has from elsewhere in its mode.
    if (!isSetByHosts(line.item) &&
        !Sample(*plan.block.type).isWrittenIn(line.item.relativeIndex, workingModeOf(plan))) {
        plan.tellLeft(line.item);
        return Duty::Leave;
    }
    return isOneWay(plan, line, present) ? Duty::Last : Duty::Write;
}

/// Finds for which lines the block has to go out of service, and which ones come last.
void planRest(Plan& plan) {
    const std::uint8_t mode = blocks::singleMode(plan.modes().target);
    Sample sample(*plan.block.type);
    for (const Line& line : plan.lines) {
        if (line.duty != Duty::Write || !isSetByHosts(line.item) || mode == OOS ||
            sample.isWrittenIn(line.item.relativeIndex, mode))
            continue;
        constexpr int INVERTING = blocks::IoOptions::INVERT | blocks::IoOptions::INCREASE_TO_CLOSE;
        const auto bitsOf = [](const Buffer& value) { return answered<blocks::bits16>(value); };
        const bool isInverted = isOne(line.item, INVERT_OPTS) ||
                                (isOne(line.item, IO_OPTS) &&
                                 ((bitsOf(plan.read(line.item)) ^ bitsOf(line.value)) & INVERTING));
        plan.needsRest = true;
        plan.inverts |= isInverted;
        const bool mayTurn = isInverted || !isOne(line.item, STATUS_OPTS, CONTROL_OPTS, IO_OPTS);
        plan.changesMeaning |= mayTurn;
        plan.changesOutput |=
            mayTurn && !(isBinding(line.item) && plan.block.tag == plan.wanted.tag);
    }
    const std::uint8_t target = lastingTargetOf(plan, plan.block);
    // With what it gets at rest, or in Man before another mode, a block begins.
    const bool isToBegin = plan.needsRest || plan.state() == State::Resting ||
                           (plan.hasNewTarget() && (target & (MAN | OOS)));
    for (Line& line : plan.lines)
        if (line.duty == Duty::Write && isFollowed(line.item, target) && !isToBegin)
            line.duty = Duty::Last;
}

} // namespace

Plan compare(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew,
             const Block* former) {
    Plan plan{site, wanted, block, isNew, former, site.notes.targetOf(former ? *former : block)};
    const bool hasDevice = // and no whole module
        wanted.channel.value_or(0) != 0 && !measuresTemperatures(*block.type);
    const bool hasOtherDevice = !isNew && hasDevice && block.tag != wanted.tag;
    takeLines(plan, hasOtherDevice);
    if (hasOtherDevice)
        findUnnamed(plan);
    if (!isNew || former)
        moveLimits(plan);
    // The setpoint comes last: it is one on the new scale, and within the new limits.
    std::ranges::stable_partition(plan.lines, std::not_fn(isSetpoint), &Line::item);
    for (Line& line : plan.lines)
        tools::forLine(line.line, [&] { line.duty = dutyFor(plan, line); });
    requireLimits(plan);
    planFormula(plan);
    if (isNew)
        return plan;
    requireSetpoint(plan, block);
    const bool isLeft = // by downloads, or to a person who has ended its wait
        plan.state() == State::Settled ||
        (plan.state() == State::Waiting && !site.notes.waitsFor(block));
    if (plan.mode() && !plan.hasNewTarget() && isLeft)
        plan.tellDifference(*plan.mode());
    planRest(plan);
    return plan;
}

bool Plan::invertsOutput() const {
    return block.type->indexOf(IO_OPTS) != 0 &&
           (answered<blocks::bits16>(next(parseItem(*block.type, "IO_OPTS"))) &
            blocks::IoOptions::INVERT);
}

std::optional<std::uint8_t> Plan::turnedSetpoint() const {
    if (isNew || block.type->indexOf(SP_D) == 0 || !(lastingTargetOf(*this, block) & CAS))
        return std::nullopt;
    const auto isOn = [this](const char* name) {
        return read(parseItem(*block.type, name)).at(0) != 0;
    };
    const bool setpoint = isOn("OUT_D.VALUE") != invertsOutput();
    return setpoint == isOn("SP_D.VALUE") ? std::nullopt : std::optional<std::uint8_t>(setpoint);
}

bool Plan::isInForce(const Setting& line, const Buffer& present) const {
    if (isMode(line.item))
        return present[0] == line.value[0];
    if (startsFormula(line.item) && line.value[0] != 0)
        return hsehost::runsFormula(*this);
    return appliesModbus(line.item) || overlaid(present, line.value) == present;
}

void Plan::tellDifference(const Setting& line) const {
    const Buffer present = lastingValueOf(*this, block, line.item);
    const Buffer next = overlaid(present, line.value);
    const std::string words =
        wordsFor(line.item, {.line = next, .before = next, .present = present});
    if (!words.empty() && !isInForce(line, present))
        tell(nameOf(line.item) + words);
}

Buffer lastingValueOf(const Site& site, const Block& block, const Item& item) {
    Buffer value = site.session.read(block.objectOf(item));
    if (isSetpoint(item) && value.size() >= sizeof(befloat) && site.notes.waitsFor(block) == AUTO) {
        const befloat setpoint = site.notes.setpointOf(block);
        std::ranges::copy(bytesOf(setpoint), value.end() - sizeof setpoint);
    }
    return value;
}

} // namespace hsehost
