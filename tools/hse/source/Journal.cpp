/*
 * Stores, ahead of a change to a block, a step that undoes it, and runs the steps backwards when a
 * download is taken back. A step leaves a value alone that has become another since the download
 * wrote it. Steps that the module refuses get a second try behind the others. For all settings of
 * a block, keep comes first, then the writes, then settle.
 */
#include "Journal.h"

#include <blocks/names/Transfer.h>

namespace hsehost {

void writeAnyhow(Session& session, const Block& block, const Object& object, const Buffer& value) {
    try {
        return session.write(object, value);
    } catch (const Refusal& refusal) {
        if (!refusal.is(blocks::WRITE_WRONG_MODE))
            throw;
    }
    const Object target = block.objectOf("MODE_BLK.TARGET");
    const Buffer mode = session.read(target);
    session.write(target, blocks::bits8{blocks::OOS});
    session.write(object, value);
    session.write(target, mode);
}

void Journal::addPatient(std::function<void()> takeBack) {
    add([this, takeBack = std::move(takeBack)] {
        try {
            takeBack();
        } catch (const Refusal&) {
            _waiting.push_back(takeBack);
        }
    });
}

void Journal::write(const Block& block, const Variable& variable, const Buffer& value) {
    const Object object = variable.object;
    const Buffer before = _session.read(object);
    // The step is stored before the write and shares this. If the write's answer is lost, it stays
    // empty, and the step restores whatever differs from before.
    const auto left = std::make_shared<Buffer>(); // empty until the module has confirmed the value
    addPatient([this, block, object, before, left] {
        const Buffer present = _session.read(object);
        if (present != before && (left->empty() || present == *left))
            writeAnyhow(_session, block, object, before);
    });
    variable.write(_session, value);
    *left = _session.read(object);
}

void Journal::writeTarget(const Block& block, std::uint8_t mode) {
    write(block, {block.objectOf("MODE_BLK.TARGET"), std::nullopt}, {mode});
}

std::shared_ptr<Surroundings> Journal::keep(const Block& block) {
    constexpr std::uint32_t DISABLED = 4; // the alarms themselves change the rest of ALARM_SUM
    const auto kept = std::make_shared<Surroundings>();
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* parameter = block.type->find(i);
         ++i)
        if (parameter->isStatic && parameter->write != blocks::rules::readOnly &&
            parameter->name != blocks::names::ON_APPLY) { // it closes all Modbus connections
            const Object place = application(
                block.index + i, parameter->name == blocks::names::ALARM_SUM ? DISABLED : 0);
            kept->values.push_back({place, _session.read(place), {}});
        }
    // A loop of its own, because the steps refer to elements of the vector, which must not grow
    // once they exist.
    for (const Surroundings::Value& value : kept->values)
        addPatient([this, block, kept, &value] {
            if (value.isLeft && _session.read(value.place) != value.before)
                writeAnyhow(_session, block, value.place, value.before);
        });
    return kept;
}

void Journal::settle(const std::shared_ptr<Surroundings>& surroundings) {
    for (Surroundings::Value& value : surroundings->values)
        value.left = _session.read(value.place);
    // Added last, it runs first and compares all values before a restored one can alter others.
    // Without settle, isLeft stays true and all that differs is written back.
    add([this, surroundings] {
        for (Surroundings::Value& value : surroundings->values)
            value.isLeft = _session.read(value.place) == value.left;
    });
}

bool Journal::takeBack() {
    const auto take = [this](Steps& steps) {
        // A step leaves the list once it has run or been refused. Another exception passes through
        // with the step still there, so the next call repeats it.
        for (; !steps.empty(); steps.pop_back())
            try {
                steps.back()();
            } catch (const Refusal&) {
                _isComplete = false;
            }
    };
    take(_steps);
    take(_waiting);
    return _isComplete;
}

} // namespace hsehost
