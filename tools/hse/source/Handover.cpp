#include "Handover.h"

#include <blocks/ModeCalc.h>
#include <blocks/names/Control.h>

#include <thread>

namespace hsehost {
namespace {

using blocks::InvBitString;
using namespace blocks::names;

// Modes as the module sends them.
constexpr std::uint8_t OOS = InvBitString(blocks::OOS), MAN = InvBitString(blocks::MAN),
                       AUTO = InvBitString(blocks::AUTO), CAS = InvBitString(blocks::CAS);

/// Macrocycles that the handshake of a cascade takes, through a splitter and a master.
constexpr int HANDSHAKE = 8;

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

/// Whether a block follows the one behind it while that does not follow.
bool holdsOutput(const blocks::BlockType& type) {
    return type.indexOf(BKCAL_IN) != 0 || type.indexOf(BKCAL_IN_1) != 0;
}

/// The relative index of the input from which a block in Cas takes its setpoint, or 0. A discrete
/// one has no handshake: the block can follow another source at once, and has to obey.
std::uint16_t cascadeInputOf(const blocks::BlockType& type) {
    return type.indexOf(CAS_IN);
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
    if (input == std::max(type.indexOf(CAS_IN), type.indexOf(CAS_IN_D)))
        return std::max(type.indexOf(SP), type.indexOf(SP_D));
    return input == onlyAnalog(type, blocks::Role::Input) ? onlyAnalog(type, blocks::Role::Output)
                                                          : std::uint16_t{0};
}

} // namespace

void Handover::pause(int macrocycles) const {
    const auto end = Clock::now() + macrocycles * period();
    for (; Clock::now() < end; _site.session.idle())
        std::this_thread::sleep_for(std::min<Clock::duration>(end - Clock::now(), REPETITION));
}

std::uint32_t Handover::indexOf(const Strategy::End& end) const {
    return _places[end.block].block->objectOf(end.item).index;
}

// --- new blocks ----------------------------------------------------------------------------------

const Handover::Start* Handover::startOf(std::uint32_t index) const {
    const auto start =
        std::ranges::find(_starts, index, [](const Start& one) { return one.place.index; });
    return start == _starts.end() ? nullptr : &*start;
}

void Handover::give(std::uint32_t source, const Block& block, std::uint32_t place) {
    if (startOf(place))
        return;
    Buffer value = _site.session.read(application(source));
    if (isBad(value) && !startOf(source))
        return;
    start(block, place, value);
}

/// With the value of an input or output.
void Handover::start(const Block& block, std::uint32_t place, Buffer value) {
    value.erase(value.begin());
    const Start start{&block, application(place, VALUE), value};
    try {
        _site.session.write(start.place, value);
        _starts.push_back(start);
    } catch (const Refusal&) { // the block computes it by itself
    }
}

/// What an input's block goes by: the input, or while that is bad, what has followed it.
std::uint32_t Handover::heldAt(const Strategy::End& input) const {
    const Block& block = *_places[input.block].block;
    const std::uint32_t index = indexOf(input);
    const std::uint16_t follower = followerOf(*block.type, input.item.relativeIndex);
    return follower != 0 && isBad(_site.session.read(application(index))) ? block.index + follower
                                                                          : index;
}

/// An output begins with what the block behind it has had, and else with what it is to follow.
void Handover::begin(std::vector<Wire>& wires) {
    for (const auto& [block, isNew] : _places)
        if (!isNew)
            _modes[block->index] = readModes(_site.session, *block);
    for (const auto& [line, output, input] : _strategy.links)
        if (isNew(output) && !isNew(input))
            give(heldAt(input), *_places[output.block].block, indexOf(output));
    for (std::size_t i = 0; i < _places.size(); ++i) // as many may follow one another
        for (const auto& [line, output, input] : _strategy.links) {
            const Block& block = *_places[input.block].block;
            const std::uint16_t follower = followerOf(*block.type, input.item.relativeIndex);
            if (isNew(input) && follower != 0)
                give(indexOf(output), block, block.index + follower);
        }
    for (Wire& wire : wires)
        feedFirst(wire);
}

/// While its only input fails, a lag goes on from the last good one. A new one gets the value that
/// it begins with, and the source after its first execution.
void Handover::feedFirst(Wire& wire) {
    const std::uint32_t input = inputOf(wire.link);
    const auto place = std::ranges::find_if(
        _places, [input](const Place& one) { return one.isNew && one.block->has(input); });
    if (place == _places.end() || wire.link.service != LinkService::Local)
        return;
    const Block& block = *place->block;
    const std::uint16_t output = onlyAnalog(*block.type, blocks::Role::Output);
    const Buffer source = _site.session.read(application(wire.link.localIndex));
    if (output == 0 || input != block.index + onlyAnalog(*block.type, blocks::Role::Input) ||
        !isBad(source) || startOf(wire.link.localIndex))
        return;
    if (!startOf(block.index + output))
        start(block, block.index + output, source);
    if (const Start* const begun = startOf(block.index + output)) {
        _site.session.write(application(input), joined(std::uint8_t{blocks::GOOD}, begun->value));
        wire.isLate = true;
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
    pause(1);
    startFilters();
}

// --- cascades ------------------------------------------------------------------------------------

/// Since this download or one that was broken off.
bool Handover::isWaiting(const Block& block) const {
    return hsehost::isWaiting(_site.notes.noteOf(block.index), readModes(_site.session, block)[0]);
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
        _held.push_back({block, isAtEnd(block) || _modes[block.index][1] != CAS});
}

/// A controller that was out of service for a setting has to begin anew too, or its output jumps.
/// It does while the block that it drives does not follow it.
bool Handover::drivesAfterRest(const Strategy::Link& answer) const {
    const Block& controller = *_places[answer.input.block].block;
    return cascadeInputOf(*_places[answer.output.block].block->type) != 0 &&
           answer.output.item.parameter->name == BKCAL_OUT && !isNew(answer.input) &&
           _site.notes.noteOf(controller.index).resting != 0 && !isWaiting(controller);
}

/// Whether an input gets other values, also by way of blocks that only compute. A controller holds
/// its output while its input fails.
bool Handover::isFedAnew(const std::vector<Wire>& wires, std::uint32_t input) const {
    std::vector<std::uint32_t> inputs{input};
    std::set<std::size_t> passed;
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        const auto ends = [&](const Wire& wire) { return inputOf(wire.link) == inputs[i]; };
        const auto wire = std::ranges::find_if(wires, ends);
        if (wire != wires.end() && wire->isLate)
            return true;
        for (const auto& [line, output, fed] : _strategy.links)
            if (indexOf(fed) == inputs[i] && !holdsOutput(*_places[output.block].block->type) &&
                passed.insert(output.block).second)
                for (const Strategy::Link& link : _strategy.links)
                    if (link.input.block == output.block)
                        inputs.push_back(indexOf(link.input));
    }
    return false;
}

void Handover::hold(const std::vector<Wire>& wires) {
    rememberSetpoints();
    std::set<std::uint16_t> followers; // that have to wait
    for (const Strategy::Link& link : _strategy.links)
        if (drivesAfterRest(link))
            followers.insert(_places[link.output.block].block->index);
    for (const auto& [block, isNew] : _places)
        if (const std::uint16_t input = cascadeInputOf(*block->type);
            input != 0 && (followers.contains(block->index) || isWaiting(*block) ||
                           isFedAnew(wires, block->index + input)))
            hold(*block);
}

/// Of the controllers whose setpoints follow the measured value while they are not in Auto. Where
/// all blocks are new, the rack may need seconds for its first values.
void Handover::rememberSetpoints() {
    constexpr std::array IN_AUTO{AUTO, AUTO};
    const bool runs = std::ranges::count(_modes, IN_AUTO, &Modes::value_type::second) > 0;
    for (const auto& [block, isNew] : _places)
        if (const std::uint16_t options = block->type->indexOf(CONTROL_OPTS);
            options != 0 && runs && (isNew || _modes[block->index] == IN_AUTO) &&
            readModes(_site.session, *block)[0] == AUTO &&
            (_site.session.read<blocks::bits16>(application(block->index + options)) &
             (blocks::SP_TRACKS_PV_IN_MAN | blocks::SP_TRACKS_PV_IN_LO))) {
            const Object setpoint = block->objectOf("SP.VALUE");
            _setpoints.try_emplace(block->index, setpoint, _site.session.read(setpoint));
        }
}

/// A controller begins with the setpoint that it has when it returns to Auto, so it gets its own
/// before: a later change would move its output. Answers whether all are back.
bool Handover::restoreSetpoints() {
    bool areBack = true;
    for (const auto& [block, isNew] : _places) {
        const auto known = _setpoints.find(block->index);
        if (known == _setpoints.end())
            continue;
        const auto& [place, value] = known->second;
        const auto [target, actual] = readModes(_site.session, *block);
        if (target != AUTO)
            continue;
        try {
            if (_site.session.read(place) != value)
                _site.session.write(place, value);
        } catch (const Refusal&) { // it takes none in this mode
        }
        areBack &= actual == AUTO;
    }
    return areBack;
}

void Handover::release(const Block& block) {
    if (!isWaiting(block))
        return;
    _site.session.write(block.objectOf("MODE_BLK.TARGET"), std::uint8_t{CAS | AUTO});
    Note note = _site.notes.noteOf(block.index);
    note.resting = 0;
    _site.notes.note(block.index, note);
}

/// A block that shares a setpoint out begins at the first that asks. Those that have followed none
/// come last, and those at an end of their scale, which tell it little.
void Handover::release() {
    // A valve that was out of service asks its controller to begin anew after its first execution.
    const bool hasRested = std::ranges::any_of(_places, [this](const Place& place) {
        return _site.notes.noteOf(place.block->index).resting != 0;
    });
    const int beginning = hasRested && !_setpoints.empty() ? 4 : 0; // macrocycles
    if (!_held.empty())
        pause(3); // until those upstream follow
    const auto isAway = [this](const Held& held) {
        return !held.isLast && readModes(_site.session, held.block)[1] != CAS;
    };
    for (const bool isLast : {false, true}) {
        for (const Held& held : _held)
            if (held.isLast == isLast)
                release(held.block);
        const bool areMore = !isLast && std::ranges::any_of(_held, &Held::isLast);
        const auto end = Clock::now() + HANDSHAKE * period();
        const auto begun = Clock::now() + (isLast ? beginning : 0) * period();
        while ((!restoreSetpoints() || Clock::now() < begun ||
                (areMore && std::ranges::any_of(_held, isAway))) &&
               Clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    _held.clear();
}

} // namespace hsehost
