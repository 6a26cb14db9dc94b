#include "download/Settings.h"

#include "download/Channels.h"
#include "download/Formula.h"
#include "module/Refusals.h"
#include "text/Bindings.h"
#include <blocks/ModeCalc.h>
#include <blocks/RackPoint.h>
#include <blocks/names/Common.h>
#include <blocks/names/Control.h>
#include <blocks/names/Transfer.h>
#include <tools/TextFile.h>

#include <cmath>

namespace hsehost {
namespace {

using tools::forLine;

/// So often are values written that change or bound each other.
constexpr int PASSES = 4;

/// The target mode, alone or with the others.
bool isMode(const Item& item) {
    constexpr std::uint8_t TARGET = 1;
    return item.parameter->name == blocks::names::MODE_BLK && item.element <= TARGET;
}

bool isSetpoint(const Item& item) {
    return item.parameter->name == blocks::names::SP || item.parameter->name == blocks::names::SP_D;
}

/// Whether it is a number that no block refuses, such as the factor of a ratio or controller.
bool isFactor(const Item& item) {
    return item.parameter->write == blocks::rules::any &&
           item.parameter->type == &blocks::TypeOf<befloat>::value;
}

bool isCascadeInput(const Item& item) {
    return item.parameter->name == blocks::names::CAS_IN ||
           item.parameter->name == blocks::names::CAS_IN_D;
}

/// Whether the plant follows the value as soon as a block has it that works toward that mode.
bool isFollowed(const Item& item, std::uint8_t target) {
    if (isCascadeInput(item))
        return target & blocks::CAS;
    return isSetpoint(item) || isFactor(item) || item.parameter->role != blocks::Role::None;
}

/// Whether a limit comes closer. What it bounds does not come back with the limit of before.
bool isNarrower(const Item& item, const Buffer& present, const Buffer& next) {
    using namespace blocks::names;
    const auto isOne = [&](auto... names) { return ((item.parameter->name == names) || ...); };
    const auto isBelow = [](const Buffer& one, const Buffer& other) {
        return answered<befloat>(one) < answered<befloat>(other);
    };
    return (isOne(OUT_HI_LIM, SP_HI_LIM) && isBelow(next, present)) ||
           (isOne(OUT_LO_LIM, SP_LO_LIM) && isBelow(present, next));
}

/// Whether limits of the block lie on that scale.
bool hasLimits(const Item& item) {
    return item.parameter->name == blocks::names::PV_SCALE ||
           item.parameter->name == blocks::names::OUT_SCALE;
}

/// Whether a number is another place on the next scale. In the same units it stays what it is.
bool isElsewhere(const blocks::Scale& scale, const blocks::Scale& next, float value) {
    return next.units != scale.units && next.fraction(value) != scale.fraction(value);
}

/// By it an MBCF block gives its settings to the Modbus slave, which closes all connections.
bool appliesModbus(const Item& item) {
    return item.parameter->name == blocks::names::ON_APPLY;
}

/// Whether the parameter changes only when a host writes it.
bool isSettled(const Item& item) {
    return item.parameter->isStatic && !appliesModbus(item);
}

/// Of some records, a host can write only a part.
bool isPartlyOwn(const Item& item) {
    return item.element == 0 &&
           (item.parameter->type == &blocks::TypeOf<blocks::AlarmSummary>::value ||
            item.parameter->type == &blocks::TypeOf<blocks::BlockHeader>::value);
}

std::uint8_t modeIn(const Strategy::Setting& setting) {
    return answered<blocks::bits8>(setting.value);
}

/// The same parameter of another type, if that has it in the same form.
std::optional<Item> itemIn(const blocks::BlockType& type, Item item) {
    item.relativeIndex = type.indexOf(item.parameter->name);
    const blocks::Parameter* const parameter = type.find(item.relativeIndex);
    if (item.relativeIndex == 0 || !parameter || parameter->type != item.parameter->type)
        return std::nullopt;
    item.parameter = parameter;
    return item;
}

/// The lines as they name what a block of another type has.
Strategy::Block linesIn(const blocks::BlockType& type, Strategy::Block lines) {
    for (Strategy::Setting& setting : lines.settings)
        setting.item = itemIn(type, setting.item).value_or(setting.item);
    return lines;
}

/// Whether a block takes it only out of service, as it says what its other values mean.
bool isMeaning(Sample& sample, const Item& item) {
    return isSettled(item) && !isBinding(item) && !declaresModules(*item.parameter) &&
           !sample.isWrittenIn(item.relativeIndex, blocks::AUTO);
}

/// The mode in which the block works, also when a download that was broken off keeps it from that.
std::uint8_t workingModeOf(const Site& site, const Block& block) {
    const blocks::ModeBlock mode = readModes(site.session, block);
    const std::uint8_t target = lastingTargetOf(site, block);
    if (target == mode.target && mode.actual != blocks::OOS)
        return mode.actual;
    const std::uint16_t input = std::max(block.type->indexOf(blocks::names::CAS_IN),
                                         block.type->indexOf(blocks::names::CAS_IN_D));
    const bool isDriven = site.wiring.sourceOf(block.index + input) != nullptr;
    return blocks::singleMode(isDriven ? target : target & ~blocks::CAS);
}

/// What the block has, or will have again: a controller that waits shows another setpoint.
Buffer lastingValueOf(const Site& site, const Block& block, const Item& item) {
    Buffer value = site.session.read(block.objectOf(item));
    if (isSetpoint(item) && value.size() >= sizeof(befloat) &&
        site.notes.waitsFor(block) == blocks::AUTO) {
        const befloat setpoint = site.notes.setpointOf(block);
        std::ranges::copy(bytesOf(setpoint), value.end() - sizeof setpoint);
    }
    return value;
}

bool isController(const blocks::BlockType& type) {
    return type.indexOf(blocks::names::CONTROL_OPTS) != 0;
}

/// Whether it tells that the block has just those alarms off that its type begins without. Nobody
/// has set that, and another type begins without others.
bool hasFirstAlarms(const Site& site, const Block& block, const Item& item) {
    if (item.parameter->name != blocks::names::ALARM_SUM)
        return false;
    const auto disabledIn = [](Bytes value) {
        return answered<blocks::AlarmSummary>(value).disabled;
    };
    return disabledIn(site.session.read(block.objectOf(item))) ==
           disabledIn(Sample(*block.type).value(item.relativeIndex));
}

} // namespace

// --- the comparison ------------------------------------------------------------------------------

Settings::Settings(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew,
                   const Block* former)
    : _site(site), _wanted(completed(wanted, former ? *former : block)), _block(block),
      _isNew(isNew), _former(former), _targetBefore(site.notes.targetOf(former ? *former : block)),
      _known(site.notes.had(former ? *former : block,
                            linesIn(former ? *former->type : *block.type, _wanted))) {
    const bool hasDevice = // and no whole module
        wanted.channel.value_or(0) != 0 && !measuresTemperatures(*block.type);
    if (!isNew && hasDevice && block.tag != wanted.tag)
        findUnnamed();
    if (!isNew || former)
        moveLimits(former ? *former : block);
    // The setpoint comes last: it is one on the new scale, and within the new limits.
    for (const bool isLast : {false, true})
        for (std::size_t i = 0; i < _known.size(); ++i) {
            const Setting& setting = _wanted.settings[i];
            if (isMode(setting.item))
                _mode = &setting;
            else if (isSetpoint(setting.item) == isLast)
                forLine(setting.line,
                        [&] { _lines.push_back({setting, dutyFor(setting, _known[i])}); });
        }
    requireLimits();
    planFormula();
    if (isNew)
        return;
    requireSetpoint(block);
    keepTemperature(site, block);
    const State state = site.notes.stateOf(block);
    const bool isLeft = // by downloads, or to a person who has ended its wait
        state == State::Settled || (state == State::Waiting && !site.notes.waitsFor(block));
    if (_mode && modeIn(*_mode) == _targetBefore && isLeft)
        tellDifference(*_mode);
    const auto needsRest = [&](const Line& line) {
        const Item& item = line.setting.item;
        if (line.duty != Duty::Write || !isSettled(item))
            return false;
        const std::uint8_t mode = blocks::singleMode(readModes(site.session, block).target);
        return mode != blocks::OOS && !Sample(*block.type).isWrittenIn(item.relativeIndex, mode);
    };
    const auto inverts = [&](const Line& line) {
        constexpr int INVERTING = blocks::IoOptions::INVERT | blocks::IoOptions::INCREASE_TO_CLOSE;
        const auto& [number, item, value, named] = line.setting;
        if (item.parameter->name != blocks::names::IO_OPTS)
            return item.parameter->name == blocks::names::INVERT_OPTS && needsRest(line);
        const auto present = site.session.read<blocks::bits16>(block.objectOf(item));
        return ((present ^ answered<blocks::bits16>(value)) & INVERTING) != 0 && needsRest(line);
    };
    const auto mayTurn = [&](const Line& line) {
        const blocks::ParameterName& name = line.setting.item.parameter->name;
        const bool isOption = name == blocks::names::STATUS_OPTS ||
                              name == blocks::names::CONTROL_OPTS || name == blocks::names::IO_OPTS;
        return isOption ? inverts(line) : needsRest(line);
    };
    _needsRest = std::ranges::any_of(_lines, needsRest);
    _inverts = std::ranges::any_of(_lines, inverts);
    _changesMeaning = _needsRest && std::ranges::any_of(_lines, mayTurn);
    _changesOutput = std::ranges::any_of(_lines, [&](const Line& line) {
        return mayTurn(line) && !(isBinding(line.setting.item) && block.tag == wanted.tag);
    });
    const std::uint8_t target = lastingTargetOf(site, block);
    // With what it gets at rest, or in Man before another mode, a block begins.
    const bool isToBegin =
        _needsRest || site.notes.stateOf(block) == State::Resting ||
        (_mode && modeIn(*_mode) != _targetBefore && (target & (blocks::MAN | blocks::OOS)));
    for (Line& line : _lines)
        if (line.duty == Duty::Write && isFollowed(line.setting.item, target) && !isToBegin)
            line.duty = Duty::Last;
}

/// The lines of a file, and where one of before has gone that was the file's alone, what a new
/// block has there. So have the lines of a formula, which is one program.
Strategy::Block Settings::completed(Strategy::Block wanted, const Block& before) {
    Sample sample(*wanted.type);
    const std::vector<Setting> lines = wanted.settings;
    std::vector<Setting> left;
    for (const Setting& one : _site.notes.leftBy(before, linesIn(*before.type, wanted)))
        if (const std::optional<Item> item = itemIn(*wanted.type, one.item))
            left.push_back({wanted.line, *item, one.value, 0});
    std::ranges::stable_partition( // scales before limits
        left, [&](const Setting& one) { return isMeaning(sample, one.item); });
    for (Setting& one : left) {
        const Item& item = one.item;
        Buffer next = joined(sample.value(item.relativeIndex)), present = next;
        replace(present, item, one.value);
        for (const Setting& line : lines)
            if (line.item.relativeIndex == item.relativeIndex) {
                replace(present, line.item, line.value);
                replace(next, line.item, line.value);
            }
        if (present == next)
            continue;
        if (isMeaning(sample, item) || isOfFormula(item)) {
            const auto first = next.begin() + item.parameter->type->range(item.element).offset;
            std::copy_n(first, one.value.size(), one.value.begin());
            wanted.settings.push_back(one);
        } else {
            _leftBehind.push_back(one);
        }
    }
    return wanted;
}

/// Limits go with their scale, also with one that a download may have changed that was broken off:
/// the block is still in the mode for that.
void Settings::moveLimits(const Block& before) {
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* one = _block.type->find(i); ++i) {
        const std::optional<Item> place = itemIn(*before.type, {one, i});
        if (!place || one->type != &blocks::TypeOf<blocks::Scale>::value)
            continue;
        const Buffer scale = _site.session.read(before.objectOf(*place));
        Buffer next = scale;
        for (const Setting& line : _wanted.settings)
            if (line.item.relativeIndex == i && !hadLine(line))
                replace(next, line.item, line.value);
        if (next != scale ||
            (_site.notes.isHalfWay(before, *place) &&
             (readModes(_site.session, before).target & (blocks::MAN | blocks::OOS))))
            moveLimits(before, i, answered<blocks::Scale>(scale), answered<blocks::Scale>(next));
    }
}

/// A limit whose line has gone is as in a new block then. So is one that somebody has set and that
/// is another place in other units, unless the file has a line for it.
void Settings::moveLimits(const Block& before, std::uint16_t place, const blocks::Scale& scale,
                          const blocks::Scale& next) {
    Sample sample(*_block.type), moved(*_block.type);
    moved.set(place, bytesOf(next));
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* one = _block.type->find(i); ++i) {
        const std::optional<Item> limit = itemIn(*before.type, {one, i});
        if (!limit || !one->isStatic || one->type != &blocks::TypeOf<befloat>::value)
            continue;
        const auto isIt = [i](const Setting& setting) { return setting.item.relativeIndex == i; };
        const auto present = _site.session.read<befloat>(before.objectOf(*limit));
        const bool isMoved =
            std::ranges::any_of(_leftBehind, isIt) || isElsewhere(scale, next, present);
        if (!isMoved || !sample.isOnScale(i, place))
            continue;
        std::erase_if(_leftBehind, isIt);
        if (const auto line = std::ranges::find_if(_wanted.settings, isIt);
            line != _wanted.settings.end()) {
            _known[static_cast<std::size_t>(line - _wanted.settings.begin())] = false;
            continue;
        }
        auto value = answered<befloat>(sample.value(i));
        if (value == present)
            continue;
        if (moved.isOutOfRange(i, bytesOf(value))) // it stands for an end of the first scale
            value = next.value(answered<blocks::Scale>(sample.value(place)).fraction(value));
        _wanted.settings.push_back({_wanted.line, {one, i}, joined(value), 0});
        _known.push_back(false);
    }
}

/// Under another tag, a terminal may have another device. What its values mean is the file's alone
/// then, whatever an operator has changed, and where no line says it, it has to be as in a new
/// block.
void Settings::findUnnamed() {
    Sample sample(*_block.type);
    for (std::uint16_t i = blocks::COMMON_PARAMETERS;
         const blocks::Parameter* const parameter = _block.type->find(i); ++i) {
        const Item item{parameter, i};
        if (!isMeaning(sample, item))
            continue;
        Buffer present = _site.session.read(_block.objectOf(item)), next = joined(sample.value(i));
        for (std::size_t line = 0; line < _known.size(); ++line)
            if (const Setting& one = _wanted.settings[line]; one.item.relativeIndex == i) {
                _known[line] = false;
                replace(present, one.item, one.value);
                replace(next, one.item, one.value);
            }
        if (present != next)
            _unnamed += (_unnamed.empty() ? "" : ", ") + fullNameOf(item) + " = " +
                        textOf(item, present) + " (a new block has " + textOf(item, next) + ")";
    }
}

/// Whether the item is an input that has a source.
bool Settings::isFed(const Item& item) const {
    return item.parameter->role == blocks::Role::Input &&
           _site.wiring.sourceOf(_block.objectOf(item).index);
}

/// An input that has a source refuses a value only when that has gone, and there is no way back.
void Settings::requireRange(const Setting& setting) const {
    const auto& [parameter, relativeIndex, element, ordinal] = setting.item;
    if (ordinal != 0) // the 1131 block takes every value
        return;
    Sample sample(*_block.type);
    Buffer value = joined(sample.value(relativeIndex));
    replace(value, setting.item, setting.value);
    if (sample.isOutOfRange(relativeIndex, value))
        throw Failure(fullNameOf(setting.item) + " would be out of range");
}

/// Names what has been changed since the last file had the line.
Settings::Duty Settings::dutyFor(const Setting& setting, bool isKnown) const {
    if (_isNew)
        return Duty::Write;
    const Buffer present = lastingValueOf(_site, _block, setting.item);
    if (isFed(setting.item)) {
        requireRange(setting);
        return Duty::Input;
    }
    if (isInForce(setting, present))
        return isSettled(setting.item) ? Duty::Keep : Duty::Leave;
    // A download that was broken off may have taken the channel for another block. Its note may be
    // gone by then, as the block was to go too.
    const bool hasGivenUp = isBinding(setting.item) && answered<be16>(present) == 0 &&
                            _site.notes.stateOf(_block) != State::Settled;
    if (isKnown && !hasGivenUp) {
        tellDifference(setting);
        return Duty::Leave;
    }
    // Out of service for another line, the block would take what it has from elsewhere in its mode.
    if (!isSettled(setting.item) &&
        !Sample(*_block.type)
             .isWrittenIn(setting.item.relativeIndex, workingModeOf(_site, _block))) {
        tellLeft(setting.item);
        return Duty::Leave;
    }
    return isOneWay(setting, present) ? Duty::Last : Duty::Write;
}

/// The plant changes inputs and outputs all the time.
void Settings::tellDifference(const Setting& setting) const {
    const Buffer present = lastingValueOf(_site, _block, setting.item);
    if (setting.item.parameter->role == blocks::Role::None && !isInForce(setting, present))
        tell(fullNameOf(setting.item) + " stays " + textOf(setting.item, present) +
             ", the file has " + textOf(setting.item, overlaid(present, setting.value)));
}

void Settings::tellLeftBehind() const {
    for (const Setting& left : _leftBehind) {
        const Buffer present = _site.session.read(_block.objectOf(left.item));
        if (isInForce(left, present) && !isFed(left.item))
            tell(fullNameOf(left.item) + " stays " + textOf(left.item, present) +
                 ", though its line has gone" +
                 (declaresModules(*left.item.parameter)
                      ? ": " + textOf(left.item, Buffer(left.item.size())) + " clears it"
                      : ""));
    }
}

/// An order that has been obeyed reads otherwise.
bool Settings::isInForce(const Setting& setting, const Buffer& present) const {
    if (isMode(setting.item))
        return present[0] == setting.value[0];
    if (startsFormula(setting.item) && setting.value[0] != 0)
        return runsFormula(_site, _block);
    return appliesModbus(setting.item) || overlaid(present, setting.value) == present;
}

// --- the values ----------------------------------------------------------------------------------

void Settings::prepare() {
    const auto isDue = [](const Line& line) {
        return line.duty == Duty::Write || line.duty == Duty::Last;
    };
    if (_isNew || _isKept || std::ranges::none_of(_lines, isDue))
        return;
    _isKept = true;
    _site.journal.keep(_block);
    _site.notes.forget(_block, _wanted, _known);
}

void Settings::write() {
    if (std::exchange(_isWritten, true))
        return;
    prepare();
    // A value may set others as well, whose lines came before. They are written again.
    bool hasWritten = true;
    for (int pass = 0; pass < PASSES && std::exchange(hasWritten, false); ++pass)
        for (const auto& [setting, duty] : _lines) {
            const Item& item = setting.item;
            const bool isDue = pass > 0
                                   ? isSettled(item) && duty <= Duty::Keep
                                   : duty == Duty::Write || (duty == Duty::Keep && isBinding(item));
            if (isDue && !isOfFormula(item) && !startsFormula(item) && !appliesModbus(item))
                forLine(setting.line, [&] { hasWritten |= write(setting, pass > 0); });
        }
    if (_formula == Formula::Due)
        writeFormula();
    if (_former)
        succeed(*_former);
    if (!_needsRest)
        tellEffects();
}

/// Of a value that has set others.
void Settings::tellEffects() {
    if (!std::exchange(_isKept, false))
        return;
    for (const auto& [place, before, after] : _site.journal.settle(_block)) {
        const auto index = static_cast<std::uint16_t>(place.index - _block.index);
        const auto isOfLine = [&](const Line& line) {
            return line.setting.item.relativeIndex == index;
        };
        const Item item{_block.type->find(index), index, static_cast<std::uint8_t>(place.element)};
        if (_block.has(place.index) && item.parameter && isSettled(item) && !isMode(item) &&
            std::ranges::none_of(_lines, isOfLine))
            tellChange(item, before, after);
    }
}

/// A parameter's value when the file's lines are in force.
Buffer Settings::withLines(const Item& item, Buffer value) const {
    for (const auto& [setting, duty] : _lines)
        if (setting.item.relativeIndex == item.relativeIndex && duty != Duty::Leave)
            replace(value, setting.item, setting.value);
    return value;
}

/// A controller keeps its setpoint as a number, which is another place in other units. One in Cas
/// gets its setpoint anew all the time, unless it tells its driver where it is.
void Settings::requireSetpoint(const Block& before) const {
    if (!isController(*before.type) || !isController(*_block.type))
        return;
    const auto scale = _site.session.read<blocks::Scale>(before.objectOf("PV_SCALE"));
    const auto next =
        answered<blocks::Scale>(withLines(parseItem(*_block.type, "PV_SCALE"), joined(scale)));
    const Buffer present = _site.session.read(before.objectOf("SP"));
    const befloat setpoint = answered<blocks::FloatStatus>(present).value;
    if (!isElsewhere(scale, next, setpoint))
        return;
    const bool isGiven = withLines(parseItem(*_block.type, "SP"), present) != present;
    const blocks::ModeBlock mode = readModes(_site.session, before);
    std::uint8_t target = mode.target;
    if (_mode && modeIn(*_mode) != _targetBefore)
        target |= modeIn(*_mode);
    const bool isFollowing =
        mode.actual == blocks::CAS && !_site.wiring.hasReader(before.objectOf("BKCAL_OUT").index);
    if (!isGiven && !isFollowing && !(target & (blocks::MAN | blocks::OOS)))
        throw Failure(_wanted.tag + " would go on at " +
                      textOf(parseItem(*_block.type, "SP.VALUE"), joined(setpoint)) +
                      " in other units: put it in Man first, or in Auto give it another SP.VALUE");
}

std::uint8_t Settings::target() const {
    return _mode ? modeIn(*_mode) : std::uint8_t{blocks::AUTO};
}

bool Settings::hasSetpoint() const {
    return std::ranges::any_of(_wanted.settings, [](auto& one) { return isSetpoint(one.item); });
}

bool Settings::givesSetpoint() const {
    return std::ranges::any_of(_lines, [](const Line& line) {
        return line.duty != Duty::Leave && isSetpoint(line.setting.item);
    });
}

void Settings::requireRoom() const {
    const float position = positionOf(_site, _block);
    if (std::isnan(position) || givesSetpoint())
        return;
    const auto nextOf = [this](const Item& item) {
        return withLines(item, _site.session.read(_block.objectOf(item)));
    };
    const auto scale = answered<blocks::Scale>(nextOf(parseItem(*_block.type, "PV_SCALE")));
    const befloat setpoint = scale.value(std::clamp(position, 0.0f, 1.0f)); // it moves no further
    for (const float sign : {-1.0f, 1.0f}) {
        const Item item = parseItem(*_block.type, sign < 0 ? "SP_LO_LIM" : "SP_HI_LIM");
        const Buffer limit = nextOf(item);
        constexpr float NEAR = 0.001f;
        if (sign * (setpoint - answered<befloat>(limit)) > NEAR * std::abs(scale.span()))
            throw Failure(_wanted.tag + " would move from " + textOf(item, joined(setpoint)) +
                          " to its " + nameOf(item) + " of " + textOf(item, limit) +
                          ", which holds in Auto: change that too");
    }
}

/// With another scale, a valve gets another setpoint: also when a download has written the scale
/// that was broken off.
void Settings::keepPosition() {
    const auto isNewScale = [this](const Setting& one) {
        return one.item.parameter->name == blocks::names::PV_SCALE && !hadLine(one);
    };
    const float position = _site.notes.setpointOf(_block);
    if (std::ranges::none_of(_wanted.settings, isNewScale) || !std::isfinite(position) ||
        positionOf(_site, _block) == position)
        return;
    const auto scale = _site.session.read<blocks::Scale>(_block.objectOf("PV_SCALE"));
    _site.journal.write(_block, _block.variable("SP.VALUE"),
                        joined(befloat(scale.value(position))));
}

/// A new block has had no value that anybody knows.
void Settings::tellChange(const Item& item, const Buffer& present, const Buffer& next) const {
    if (!_isNew)
        tell(fullNameOf(item) + ": " + textOf(item, present) + " becomes " +
             textOf(item, overlaid(present, next)));
}

/// Answers whether the block had another value.
bool Settings::write(const Setting& setting, bool isAgain) {
    if (!_isNew || isAgain) {
        const Buffer present = _site.session.read(_block.objectOf(setting.item));
        if (isInForce(setting, present))
            return false;
        tellChange(setting.item, present, setting.value);
    }
    if (isBinding(setting.item) || declaresModules(*setting.item.parameter))
        _site.announce();
    if (send(setting) && (isAgain || !isSettled(setting.item)))
        check(setting);
    _hasChanged |=
        isSettled(setting.item) && setting.item.relativeIndex >= blocks::COMMON_PARAMETERS;
    return true;
}

/// Whether the plant cannot get back what it has with the present value, or the block not the value
/// itself, as it takes it from no host: it has begun with it, or has had another scale then.
bool Settings::isOneWay(const Setting& setting, const Buffer& present) const {
    const auto& [parameter, relativeIndex, element, ordinal] = setting.item;
    if (element != 0 || ordinal != 0 || isBinding(setting.item))
        return false;
    Sample sample(*_block.type);
    giveScales(sample, {});
    const bool isLost = isNarrower(setting.item, present, setting.value) ||
                        sample.isOutOfRange(relativeIndex, present);
    giveScales(sample, _wanted.settings);
    return isLost && !sample.isOutOfRange(relativeIndex, setting.value);
}

/// Gives a sample the scales that the block has, and those of the lines.
void Settings::giveScales(Sample& sample, const std::vector<Setting>& lines) const {
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* one = _block.type->find(i); ++i) {
        if (one->type != &blocks::TypeOf<blocks::Scale>::value)
            continue;
        Buffer scale = _site.session.read(application(_block.index + i));
        for (const Setting& line : lines)
            if (line.item.relativeIndex == i)
                replace(scale, line.item, line.value);
        sample.set(i, scale);
    }
}

/// Refuses a line whose limit lies on the scale of before and beyond the next one. The block has it
/// by now, or may take it before the scale.
void Settings::requireLimits() const {
    const auto isScale = [](const Line& line) {
        return line.duty == Duty::Write && hasLimits(line.setting.item);
    };
    if (std::ranges::none_of(_lines, isScale))
        return;
    Sample present(*_block.type), next(*_block.type);
    giveScales(present, {});
    giveScales(next, _wanted.settings);
    for (const auto& [setting, duty] : _lines)
        if (const auto& [parameter, relativeIndex, element, ordinal] = setting.item;
            duty != Duty::Leave && setting.named != 0 && isSettled(setting.item) && element == 0 &&
            !present.isOutOfRange(relativeIndex, setting.value) &&
            next.isOutOfRange(relativeIndex, setting.value))
            forLine(setting.line, [&, &item = setting.item, &value = setting.value] {
                throw Failure(fullNameOf(item) + " = " + textOf(item, value) +
                              " would be beyond the new scale");
            });
}

/// A new block goes when all is taken back, but only behind the others: these need their channels.
/// Answers whether the block was to have the value.
bool Settings::send(const Setting& setting) {
    const Variable variable = _block.variable(setting.item);
    if (isSetpoint(setting.item) &&
        _site.notes.stateOf(_block) == State::Resting) // it has no place to keep then
        _site.notes.set(_block, State::Resting, _site.notes.returnOf(_block), NAN);
    if (!_isNew && setting.item.parameter->name == blocks::names::BYPASS) { // changes SP, too
        const Object setpoint = _block.objectOf("SP.VALUE");
        _site.journal.keep(_block, setpoint, setpoint);
    }
    for (;;)
        try {
            if (_isNew && !isBinding(setting.item))
                variable.write(_site.session, setting.value);
            else
                _site.journal.write(_block, variable, setting.value);
            if (isSetpoint(setting.item))
                _site.notes.changeSetpoint(_block, setting.value);
            return true;
        } catch (Refusal& refusal) {
            if (isLeftToBlock(setting, refusal)) {
                tellLeft(setting.item);
                return false;
            }
            if (canGiveWay(setting, refusal))
                continue;
            if (setting.named == 0) { // it is none of a line
                tell(fullNameOf(setting.item) + " stays: the block refuses to go back to " +
                     textOf(setting.item, setting.value));
                std::ranges::find(_lines, &setting, [](auto& line) {
                    return &line.setting;
                })->duty = Duty::Leave;
                return false;
            }
            explain(refusal, _site.session, variable, setting.value);
            throw;
        }
}

/// A block confirms some values that it does not take, and makes others of some.
void Settings::check(const Setting& setting) const {
    const Buffer present = _site.session.read(_block.objectOf(setting.item));
    if (isInForce(setting, present))
        return;
    const std::string text =
        outcomeOf(fullNameOf(setting.item), setting.item, present, setting.value);
    if (isSettled(setting.item) && !isPartlyOwn(setting.item))
        throw Failure(text);
    tell(text);
}

/// A setpoint may have a cascade by now.
bool Settings::isLeftToBlock(const Setting& setting, const Refusal& refusal) const {
    return !_isNew && !isSettled(setting.item) && refusal.is(blocks::WRITE_WRONG_MODE);
}

/// Whether the module may take the value now, as blocks have made way for it, or its scale has
/// come.
bool Settings::canGiveWay(const Setting& setting, const Refusal& refusal) {
    if (refusal.is(blocks::WRITE_BAD_INDEX) && isBinding(setting.item))
        return freeChannel(_site, _block, answered<be16>(setting.value));
    if (refusal.is(blocks::WRITE_OUT_OF_RANGE) && !hasLimits(setting.item))
        return writeScales();
    if (_isNew || !refusal.is(blocks::WRITE_WRONG_MODE))
        return false;
    if (readModes(_site.session, _block).target == blocks::OOS)
        return false;
    tell(_wanted.tag + " goes out of service for it, and all blocks wait");
    rest(_site, _block);
    return true;
}

/// A limit may stand above its scale in the file. Answers whether the block has got another scale.
bool Settings::writeScales() {
    bool hasWritten = false;
    for (const auto& [setting, duty] : _lines)
        if (duty == Duty::Write && hasLimits(setting.item))
            forLine(setting.line, [&] { hasWritten |= write(setting, true); });
    return hasWritten;
}

/// A download that breaks off may leave the formula stopped: the next one has to know that it runs.
void Settings::planFormula() {
    const auto isDue = [](const Line& line) {
        return line.duty == Duty::Write &&
               (isOfFormula(line.setting.item) || startsFormula(line.setting.item));
    };
    if (std::ranges::none_of(_lines, isDue))
        return;
    _runsFormula = !_isNew && runsFormula(_site, _block);
    for (const auto& [setting, duty] : _lines)
        if (!startsFormula(setting.item))
            continue;
        else if (duty == Duty::Write)
            _runsFormula = setting.value[0] != 0;
        else if (_runsFormula)
            _known[static_cast<std::size_t>(&setting - _wanted.settings.data())] = false;
    if (_runsFormula)
        requireFormula(_wanted, [this](const Item& line) {
            return withLines(line, _site.session.read(_block.objectOf(line)));
        });
    const bool computes = !_isNew && readModes(_site.session, _block).actual == blocks::AUTO;
    _formula = computes ? Formula::Waiting : Formula::Due;
}

void Settings::writeFormula() {
    const auto isDue = [this](const Line& line) {
        return line.duty == Duty::Write && isOfFormula(line.setting.item) &&
               !isInForce(line.setting, _site.session.read(_block.objectOf(line.setting.item)));
    };
    for (const auto& [setting, duty] : _lines)
        if (duty == Duty::Write && startsFormula(setting.item))
            if (const Buffer present = _site.session.read(_block.objectOf(setting.item));
                !isInForce(setting, present))
                tellChange(setting.item, present, setting.value);
    if (runsFormula(_site, _block) && (!_runsFormula || std::ranges::any_of(_lines, isDue)))
        stopFormula(_site, _block);
    for (const Line& line : _lines)
        if (isDue(line))
            forLine(line.setting.line, [&] { write(line.setting, false); });
    if (_runsFormula && !runsFormula(_site, _block))
        startFormula(_site, _block);
    _formula = Formula::Settled;
}

/// A limit that has come last may bound the setpoint with which the block begins.
void Settings::setAgain() {
    const std::uint8_t target = readModes(_site.session, _block).target;
    const bool rests = _site.notes.stateOf(_block) == State::Resting;
    if (rests && target != blocks::OOS)
        _site.journal.writeTarget(_block, blocks::OOS);
    if (rests)
        keepPosition();
    for (const auto& [setting, duty] : _lines)
        if (duty == Duty::Write && isSetpoint(setting.item))
            forLine(setting.line, [&] {
                if (send(setting))
                    check(setting);
            });
    if (rests && target != blocks::OOS)
        _site.journal.writeTarget(_block, target);
}

void Settings::writeLast() {
    bool applies = _hasChanged, isLate = false;
    for (Line& line : _lines) {
        applies |= line.duty == Duty::Write && appliesModbus(line.setting.item);
        if (line.duty == Duty::Last)
            forLine(line.setting.line, [&] { isLate |= write(line.setting, true); });
    }
    if (isLate)
        setAgain();
    const std::uint16_t order = _block.type->indexOf(blocks::names::ON_APPLY);
    if (order != 0 && applies && !_isNew) // a new one does it by itself
        _site.session.write(application(_block.index + order), std::uint8_t{1});
    endRest();
}

void Settings::writeInputs() {
    for (const auto& [setting, duty] : _lines)
        if (duty != Duty::Input)
            continue;
        else if (!isFed(setting.item))
            forLine(setting.line, [&] { write(setting, true); });
        else if (!hadLine(setting))
            tellLeft(setting.item);
}

/// The file's lines, and what it leaves to operators, a controller's setpoint too, stay as in any
/// other block.
void Settings::succeed(const Block& before) {
    std::vector<Legacy> legacies = legaciesOfLines(before);
    std::ranges::move(legaciesBesideLines(before), std::back_inserter(legacies));
    // One may bound another, as SP_HI_LIM does SP. They are written again.
    bool hasWritten = true;
    for (int pass = 0; pass < PASSES && std::exchange(hasWritten, false); ++pass)
        for (const auto& [item, value, line] : legacies) {
            const Object object = _block.objectOf(item);
            if (_site.session.read(object) == value)
                continue;
            try {
                _site.session.write(object, value);
            } catch (const Refusal&) { // the types differ there: the file's value stays
                continue;
            }
            hasWritten = true;
            if (line)
                line->duty = Duty::Leave;
        }
    for (const Legacy& one : legacies)
        if (one.line && one.line->duty == Duty::Leave)
            tellDifference(one.line->setting);
    requireSetpoint(before);
    const std::uint8_t target = lastingTargetOf(_site, before);
    if (_mode && modeIn(*_mode) == _targetBefore && !(target & ~_block.type->modes))
        _inherited = target;
}

/// Of the lines that were the old block's too.
std::vector<Settings::Legacy> Settings::legaciesOfLines(const Block& before) {
    std::vector<Legacy> legacies;
    for (Line& line : _lines) {
        const Setting& setting = line.setting;
        const std::optional<Item> former = itemIn(*before.type, setting.item);
        if (!hadLine(setting) || !former || isBinding(setting.item))
            continue;
        if (const Buffer present = lastingValueOf(_site, before, *former);
            overlaid(present, setting.value) != present)
            legacies.push_back({setting.item, present, &line});
    }
    return legacies;
}

/// Also inputs that have no source, which operators write, and the output of a transmitter: out of
/// service or in Man the new one would have 0 there.
std::vector<Settings::Legacy> Settings::legaciesBesideLines(const Block& before) const {
    constexpr std::uint8_t VALUE = 2;
    const auto both = [&](auto&& is) { return is(*before.type) && is(*_block.type); };
    const bool areControllers = both(isController);
    const bool areTransmitters = both([](auto& type) {
        return type.indexOf(blocks::names::CHANNEL) != 0 &&
               type.indexOf(blocks::names::CAS_IN) == 0;
    });
    std::vector<Legacy> legacies;
    for (std::uint16_t i = 1; const blocks::Parameter* const parameter = _block.type->find(i);
         ++i) {
        const bool isValue = (areControllers && parameter->name == blocks::names::SP) ||
                             (areTransmitters && parameter->name == blocks::names::OUT);
        const Item item{parameter, i, isValue ? VALUE : std::uint8_t{0}};
        const std::optional<Item> former = itemIn(*before.type, item);
        const auto isNamed = [i](const Setting& one) { return one.item.relativeIndex == i; };
        if (!former || isMode(item) || isBinding(item) || hasFirstAlarms(_site, before, *former) ||
            std::ranges::any_of(_wanted.settings, isNamed))
            continue;
        const bool isWrittenInput = parameter->role == blocks::Role::Input &&
                                    !_site.wiring.sourceOf(before.objectOf(*former).index);
        if (isValue || isSettled(item) || isWrittenInput)
            legacies.push_back({item, lastingValueOf(_site, before, *former), nullptr});
    }
    return legacies;
}

// --- the modes -----------------------------------------------------------------------------------

/// Whether the block is a controller that would lose the file's setpoint before its cascade lets it
/// be in Auto, or has none yet, as it has never been in service. It waits in Man then, and returns
/// when all is in place (Handover.h).
bool Settings::awaitsSetpoint() {
    constexpr int FOLLOWING = blocks::SP_TRACKS_PV_IN_MAN | blocks::SP_TRACKS_PV_IN_LO;
    if (_site.notes.waitsFor(_block) == blocks::AUTO)
        return true;
    if (!isController(*_block.type))
        return false;
    const auto setpoint = _site.session.read<blocks::FloatStatus>(_block.objectOf("SP"));
    const bool hasNone =
        setpoint.status == blocks::BAD_OUT_OF_SERVICE && setpoint.value == 0 && !hasSetpoint();
    if (!hasNone &&
        !(givesSetpoint() &&
          (_site.session.read<blocks::bits16>(_block.objectOf("CONTROL_OPTS")) & FOLLOWING)))
        return false;
    _site.notes.set(_block, State::Waiting, blocks::AUTO, hasNone ? NAN : setpoint.value.get());
    return true;
}

/// A setpoint may have followed the measured value since it was written. So the file's comes once
/// more.
void Settings::beginInAuto(Setting mode) {
    if (awaitsSetpoint())
        mode.value[0] = blocks::InvBitString(waitingModeOf(blocks::AUTO));
    send(mode);
    for (const auto& [setting, duty] : _lines)
        if (duty == Duty::Write && isSetpoint(setting.item))
            forLine(setting.line, [&] { send(setting); });
}

/// What was set since the last download stays, unless the file's target has changed.
void Settings::writeMode() {
    Setting next = *_mode;
    std::uint8_t& target = next.value[0];
    if (_inherited)
        target = blocks::InvBitString(*_inherited);
    if (!_isNew) {
        const Buffer present = _site.session.read(_block.objectOf(next.item));
        if (modeIn(*_mode) == _targetBefore)
            target = present[0];
        if (next.value.size() > 1)
            next.value[1] = present[1]; // the actual mode is the block's
        if (next.value == present)
            return;
        tellChange(next.item, present, next.value);
        _site.notes.forgetTarget(_block);
        if (modeIn(next) == blocks::AUTO && _site.notes.stateOf(_block) != State::Resting &&
            (answered<blocks::bits8>(present) & (blocks::MAN | blocks::OOS)))
            return beginInAuto(next);
    }
    send(next);
}

bool Settings::invertsOutput() const {
    if (_block.type->indexOf(blocks::names::IO_OPTS) == 0)
        return false;
    const Item options = parseItem(*_block.type, "IO_OPTS");
    return answered<blocks::bits16>(
               withLines(options, _site.session.read(_block.objectOf(options)))) &
           blocks::IoOptions::INVERT;
}

std::optional<std::uint8_t> Settings::turnedSetpoint() const {
    if (_isNew || _block.type->indexOf(blocks::names::SP_D) == 0 ||
        !(lastingTargetOf(_site, _block) & blocks::CAS))
        return std::nullopt;
    const auto isOn = [this](const char* name) {
        return _site.session.read(_block.objectOf(name)).at(0) != 0;
    };
    const bool setpoint = isOn("OUT_D.VALUE") != invertsOutput();
    return setpoint == isOn("SP_D.VALUE") ? std::nullopt : std::optional<std::uint8_t>(setpoint);
}

/// A block that rests for its settings gets its mode back, unless a person has given it another.
void Settings::endRest() {
    if (_site.notes.stateOf(_block) != State::Resting ||
        readModes(_site.session, _block).target != blocks::OOS)
        return;
    keepPosition();
    if (const auto setpoint = turnedSetpoint())
        _site.journal.write(_block, _block.variable("SP_D.VALUE"), joined(std::array{*setpoint}));
    _site.journal.writeTarget(_block, _site.notes.returnOf(_block));
}

void Settings::writeModes() {
    shareTemperature(_site, _block);
    endRest();
    if (_mode)
        forLine(_mode->line, [this] { writeMode(); });
}

/// Another block may write the same parameter, and has done so by now.
void Settings::tellOthers() {
    tellEffects();
    tellLeftBehind();
    for (const auto& [setting, duty] : _lines)
        if ((duty == Duty::Write || duty == Duty::Last) && isSettled(setting.item))
            tellDifference(setting);
}

void Settings::note() {
    _site.notes.take(_block, _wanted, _mode ? modeIn(*_mode) : std::uint8_t{0});
}

} // namespace hsehost
