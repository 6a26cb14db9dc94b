#include "module/Journal.h"

#include <blocks/names/Io.h>
#include <blocks/names/Transfer.h>

namespace hsehost {

Journal::Value& Journal::remember(const Block& block, const Object& place, const Object& effect,
                                  bool isKept) {
    const Buffer before = _session.read(place);
    Value& value = _values.emplace_back(Value{block, place, before, effect, before, isKept});
    if (effect.index != place.index)
        value.effectBefore = _session.read(effect);
    add([this, &value] { giveBack(value); });
    return value;
}

/// The channel last, as it comes back first: the others may need its module.
void Journal::keep(const Block& block) {
    using namespace blocks::names;
    constexpr std::uint32_t DISABLED = 4; // the alarms themselves change the rest of ALARM_SUM
    for (const bool isChannel : {false, true})
        for (std::uint16_t i = blocks::COMMON_PARAMETERS;
             const auto* parameter = block.type->find(i); ++i)
            if (parameter->isStatic && parameter->write != blocks::rules::readOnly &&
                parameter->name != ON_APPLY && // it closes all Modbus connections
                (parameter->name == CHANNEL || parameter->name == RRSGP) == isChannel) {
                const Object place =
                    application(block.index + i, parameter->name == ALARM_SUM ? DISABLED : 0);
                remember(block, place, place, true);
            }
}

void Journal::write(const Block& block, const Variable& variable, const Buffer& value) {
    Value& remembered = remember(block, variable.object, variable.object, false);
    variable.write(_session, value);
    remembered.left = _session.read(variable.object);
}

void Journal::writeTarget(const Block& block, std::uint8_t mode) {
    write(block, block.variable("MODE_BLK.TARGET"), joined(blocks::bits8{mode}));
}

std::vector<Journal::Change> Journal::close(const Block& block) {
    std::vector<Change> changes;
    for (Value& value : _values)
        if (value.block.index == block.index) {
            value.left = _session.read(value.effect);
            if (value.left != value.effectBefore)
                changes.push_back({value.effect, value.effectBefore, value.left});
        }
    return changes;
}

void Journal::returnToService() {
    if (_outOfService)
        hsehost::writeTarget(_session, *_outOfService, _target);
    _outOfService.reset();
}

void Journal::giveBack(Value& value) {
    const Buffer present = _session.read(value.effect);
    const bool isOthers =
        value.isKept ? value.isOthers : !value.left.empty() && present != value.left;
    if (isOthers || present == value.effectBefore)
        return;
    try {
        _session.write(value.place, value.before);
    } catch (const Refusal& refusal) {
        if (!refusal.is(blocks::WRITE_WRONG_MODE))
            throw;
        _stopBlocks();
        _target = readModes(_session, value.block).target;
        _outOfService = value.block;
        hsehost::writeTarget(_session, value.block, blocks::OOS);
        _session.write(value.place, value.before);
    }
    value.left = _session.read(value.effect);
    value.isDue = value.left != value.effectBefore;
}

/// A limit that has bounded a value may be as before by now.
void Journal::giveAgain() {
    for (Value& value : _values)
        if (value.isDue) {
            try {
                giveBack(value);
            } catch (const Refusal&) { // others have to come back first
            }
            returnToService();
        }
}

/// A block may take a value back only when another one is as before. So what is refused is tried
/// again behind all others.
bool Journal::takeBack() {
    returnToService();
    if (!_isTakingBack)
        for (Value& value : _values) // one that comes back may change others
            value.isOthers =
                value.isKept && !value.left.empty() && _session.read(value.effect) != value.left;
    _isTakingBack = true;
    for (Steps* const steps : {&_steps, &_refused})
        for (; !steps->empty(); steps->pop_back()) {
            try {
                steps->back()();
            } catch (const Refusal&) {
                if (steps == &_steps)
                    _refused.push_back(steps->back());
                else
                    _isComplete = false;
            }
            returnToService();
            giveAgain();
        }
    return _isComplete;
}

} // namespace hsehost
