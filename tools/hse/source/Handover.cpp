#include "Handover.h"

#include <blocks/names/Control.h>

#include <thread>

namespace hsehost {
namespace {

using blocks::InvBitString;
using namespace blocks::names;

// Modes as the module sends them.
constexpr std::uint8_t OOS = InvBitString(blocks::OOS), MAN = InvBitString(blocks::MAN),
                       AUTO = InvBitString(blocks::AUTO), CAS = InvBitString(blocks::CAS);

/// The element of an input or output behind its status.
constexpr std::uint32_t VALUE = 2;

bool isBad(Bytes value) {
    constexpr unsigned QUALITY_SHIFT = 6;
    return value[0] >> QUALITY_SHIFT == 0;
}

/// Target and actual mode.
std::array<std::uint8_t, 2> readModes(Session& session, const Block& block) {
    return answered<std::array<std::uint8_t, 2>>(session.read(block.objectOf("MODE_BLK")));
}

/// The relative index of the input from which a block in Cas takes its setpoint, or 0.
std::uint16_t cascadeInputOf(const blocks::BlockType& type) {
    return std::max(type.indexOf(CAS_IN), type.indexOf(CAS_IN_D));
}

/// The relative index of a type's only analog input or output; 0 for none or several.
std::uint16_t onlyAnalog(const blocks::BlockType& type, blocks::Role role) {
    std::uint16_t found = 0;
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* parameter = type.find(i); ++i)
        if (parameter->role == role &&
            parameter->type == &blocks::TypeOf<blocks::FloatStatus>::value) {
            if (found != 0)
                return 0;
            found = i;
        }
    return found;
}

/// The relative index of what has the input's value when the block is at rest, or 0: its setpoint,
/// or its only output behind its only input.
std::uint16_t followerOf(const blocks::BlockType& type, std::uint16_t input) {
    if (input == cascadeInputOf(type))
        return std::max(type.indexOf(SP), type.indexOf(SP_D));
    return input == onlyAnalog(type, blocks::Role::Input) ? onlyAnalog(type, blocks::Role::Output)
                                                          : std::uint16_t{0};
}

} // namespace

std::uint32_t Handover::indexOf(const Strategy::End& end) const {
    return _places[end.block].block->objectOf(end.item).index;
}

// --- new blocks ----------------------------------------------------------------------------------

void Handover::give(std::uint32_t source, const Block& block, std::uint32_t place) {
    const auto startOf = [this](std::uint32_t index) {
        return std::ranges::find(_starts, index, [](const Start& one) { return one.place.index; });
    };
    if (startOf(place) != _starts.end())
        return;
    Buffer value = _site.session.read(application(source));
    if (isBad(value) && startOf(source) == _starts.end())
        return;
    value.erase(value.begin());
    const Start start{&block, application(place, VALUE), value};
    try {
        _site.session.write(start.place, value);
        _starts.push_back(start);
    } catch (const Refusal&) { // the block computes it by itself
    }
}

/// An output begins with what the input behind it has had, and else with what it is to follow.
void Handover::giveStartValues() {
    for (const auto& [line, output, input] : _strategy.links)
        if (isNew(output) && !isNew(input))
            give(indexOf(input), *_places[output.block].block, indexOf(output));
    for (std::size_t i = 0; i < _places.size(); ++i) // as many may follow one another
        for (const auto& [line, output, input] : _strategy.links) {
            const Block& block = *_places[input.block].block;
            const std::uint16_t follower = followerOf(*block.type, input.item.relativeIndex);
            if (isNew(input) && follower != 0)
                give(indexOf(output), block, block.index + follower);
        }
}

void Handover::withholdFilters() {
    for (const Place& place : _places)
        if (const std::uint16_t time = place.block->type->indexOf(PV_FTIME);
            place.isNew && time != 0) {
            const Object object = application(place.block->index + time);
            const Buffer value = _site.session.read(object);
            _site.session.write(object, Buffer(value.size()));
            _filters.emplace_back(object, value);
        }
}

/// A block leaves Man in its second execution. Some never do.
bool Handover::isStarting(const Place& place) const {
    if (!place.isNew || !place.block->isScheduled())
        return false;
    const auto [target, actual] = readModes(_site.session, *place.block);
    return target != OOS && (actual == OOS || (actual == MAN && !(target & MAN)));
}

/// What has computed from its first values began with an input of 0 before them, which a filter
/// would remember.
void Handover::startFilters() {
    for (const auto& [object, value] : _filters)
        _site.session.write(object, value);
    for (const auto& [block, output, value] : _starts) {
        const Object target = block->objectOf("MODE_BLK.TARGET");
        if (output.index != block->index + onlyAnalog(*block->type, blocks::Role::Output) ||
            onlyAnalog(*block->type, blocks::Role::Input) == 0 ||
            readModes(_site.session, *block)[0] != AUTO)
            continue;
        try {
            _site.session.write(target, MAN);
            _site.session.write(output, value);
        } catch (const Refusal&) { // it may not be in Man
        }
        _site.session.write(target, AUTO);
    }
}

/// The blocks that the schedule leaves out hold their last values for five macrocycles.
void Handover::awaitFirstValues() {
    const auto end = Clock::now() + 3 * period();
    while (Clock::now() < end &&
           std::ranges::any_of(_places, [this](const Place& place) { return isStarting(place); }))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::this_thread::sleep_for(period());
    startFilters();
}

// --- cascades ------------------------------------------------------------------------------------

/// Since this download or one that was broken off.
bool Handover::isWaiting(const Block& block) const {
    return _site.notes.noteOf(block.index).resting == (CAS | AUTO) &&
           readModes(_site.session, block)[0] == AUTO;
}

/// By the setpoint, in the units of PV_SCALE. Other blocks have no ends.
bool Handover::isAtEnd(const Block& block) const {
    const std::uint16_t scale = block.type->indexOf(PV_SCALE);
    if (scale == 0)
        return false;
    const auto ends = _site.session.read<std::array<befloat, 2>>(application(block.index + scale));
    const float value = _site.session.read<befloat>(block.objectOf("SP.VALUE"));
    const float fraction = (value - ends[1]) / (ends[0] - ends[1]);
    constexpr float NEAR = 0.001f;
    return !(fraction > NEAR && fraction < 1 - NEAR);
}

void Handover::hold(const Block& block) {
    if (!isWaiting(block)) {
        if (readModes(_site.session, block)[0] != (CAS | AUTO))
            return;
        Note note = _site.notes.noteOf(block.index);
        note.resting = CAS | AUTO;
        _site.notes.note(block.index, note);
        try {
            _site.session.write(block.objectOf("MODE_BLK.TARGET"), AUTO);
        } catch (const Refusal&) { // it may not be in Auto
            return;
        }
    }
    if (std::ranges::none_of(_held,
                             [&](const Held& held) { return held.block.index == block.index; }))
        _held.push_back({block, isAtEnd(block)});
}

void Handover::hold(const std::vector<Wire>& wires) {
    const auto getsSource = [&](std::uint32_t input) {
        return std::ranges::any_of(
            wires, [&](const Wire& wire) { return wire.isLate && inputOf(wire.link) == input; });
    };
    for (const auto& [block, isNew] : _places)
        if (const std::uint16_t input = cascadeInputOf(*block->type);
            input != 0 && (getsSource(block->index + input) || isWaiting(*block)))
            hold(*block);
}

void Handover::release(const Block& block) {
    if (!isWaiting(block))
        return;
    _site.session.write(block.objectOf("MODE_BLK.TARGET"), std::uint8_t{CAS | AUTO});
    Note note = _site.notes.noteOf(block.index);
    note.resting = 0;
    _site.notes.note(block.index, note);
}

/// A block that shares a setpoint out begins at the first that asks. Those at an end of their scale
/// tell it little, so they come last.
void Handover::release() {
    if (_held.empty())
        return;
    std::this_thread::sleep_for(2 * period()); // until those upstream follow
    for (const Held& held : _held)
        if (!held.isAtEnd)
            release(held.block);
    constexpr int HANDSHAKE = 8; // macrocycles, through a splitter and a master
    const auto isAway = [this](const Held& held) {
        return !held.isAtEnd && readModes(_site.session, held.block)[1] != CAS;
    };
    const auto end = Clock::now() + HANDSHAKE * period();
    while (std::ranges::any_of(_held, &Held::isAtEnd) && std::ranges::any_of(_held, isAway) &&
           Clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    for (const Held& held : _held)
        release(held.block);
    _held.clear();
}

} // namespace hsehost
