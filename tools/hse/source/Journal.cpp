#include "Journal.h"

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

void Journal::write(const Block& block, const Variable& variable, const Buffer& value) {
    const Object object = variable.object;
    const Buffer before = _session.read(object);
    const auto left = std::make_shared<Buffer>(); // empty until the module has confirmed the value
    add([this, block, object, before, left] {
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
    const auto kept = std::make_shared<Surroundings>();
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* parameter = block.type->find(i);
         ++i)
        if (parameter->isStatic && parameter->write != blocks::rules::readOnly) {
            const Object place = application(block.index + i);
            kept->values.push_back({place, _session.read(place), {}});
        }
    add([this, block, kept] {
        for (const auto& [place, before, left, isLeft] : kept->values) {
            const auto bringBack = [this, block, place, before] {
                if (_session.read(place) != before)
                    writeAnyhow(_session, block, place, before);
            };
            try {
                if (isLeft)
                    bringBack();
            } catch (const Refusal&) { // it may come back with another block's value
                _waiting.push_back(bringBack);
            }
        }
    });
    return kept;
}

void Journal::settle(const std::shared_ptr<Surroundings>& surroundings) {
    for (Surroundings::Value& value : surroundings->values)
        value.left = _session.read(value.place);
    add([this, surroundings] {
        for (Surroundings::Value& value : surroundings->values)
            value.isLeft = _session.read(value.place) == value.left;
    });
}

bool Journal::takeBack() {
    const auto take = [this](Steps& steps) {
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
