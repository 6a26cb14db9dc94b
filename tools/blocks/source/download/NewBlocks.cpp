#include "download/NewBlocks.h"

#include "download/Filters.h"
#include <blocks/ModeCalc.h>
#include <blocks/names/Logic.h>

namespace hsehost {

using blocks::AUTO, blocks::CAS, blocks::MAN, blocks::OOS, blocks::Role;
using namespace blocks::names;

namespace {

/// Whether it is a controller that another one can drive.
bool isSlave(const Block& block) {
    return block.type->indexOf(CAS_IN) != 0 && block.type->indexOf(CONTROL_OPTS) != 0;
}

} // namespace

// --- first values --------------------------------------------------------------------------------

/// The first step that knows a new output's value has the say.
void NewBlocks::begin() {
    noteTrueOutputs();
    followPlant();
    findControllers();
    followSources();
    for (Wire& wire : _wires)
        feedLag(wire);
}

/// What discrete outputs of the rack go by, where their blocks show another value.
void NewBlocks::noteTrueOutputs() {
    for (const auto& [line, output, input] : _links)
        if (drivesNothing(input)) // its motor is to stand
            _firstValues.emplace(_diagram.indexOf(input),
                                 Buffer{blocks::GOOD, _places[input.block].plan->invertsOutput()});
    for (const Place& place : _places)
        if (const auto setpoint = place.plan->turnedSetpoint())
            _firstValues.emplace(place.block->index + place.block->type->indexOf(CAS_IN_D),
                                 Buffer{blocks::GOOD, *setpoint});
}

/// A new output begins with what the block behind it has had. Of several inputs behind it one by
/// which the plant goes comes first, and of those a switch that is off: a new latch must start
/// none.
void NewBlocks::followPlant() {
    const std::set<std::uint32_t> followed = followedInputs();
    for (const bool isAny : {false, true})
        for (const bool isLast : {false, true})
            for (const auto& [line, output, input] : _links)
                if (_diagram.isNew(output) &&
                    (isAny || followed.contains(_diagram.indexOf(input))) &&
                    (_diagram.isNew(input) || !isOfOtherLoop(input)))
                    if (const auto held = heldAt(input); held && (isLast || isOff(*held)))
                        startWith(*held, _diagram.indexOf(output));
}

/// Finds the new controllers without a setpoint, also those of a download that was broken off. One
/// that has only been out of service is found when it gets its mode (`beginWait` in Writing.cpp).
void NewBlocks::findControllers() {
    for (Place& place : _places) {
        const Block& block = *place.block;
        const bool begins =
            _site.notes.stateOf(block) == State::HalfMade || _site.notes.awaitsMeasurement(block);
        if (begins && isSlave(block) && _diagram.wireTo(block.objectOf("IN").index) &&
            !getsSetpoint(place))
            place.setpoint = NAN;
    }
}

/// What is left begins with what it is to follow. New blocks may follow one another.
void NewBlocks::followSources() {
    std::size_t known;
    do {
        known = _firstValues.size();
        for (const auto& [line, output, input] : _links) {
            const std::uint32_t follower =
                followerOf(*_places[input.block].block, _diagram.indexOf(input));
            if (_diagram.isNew(input) && follower != 0)
                startWith(_diagram.indexOf(output), follower);
        }
        if (_firstValues.size() > known)
            continue;
        // Of several that hand on a measurement that has failed, those upstream begin like the
        // last.
        for (const auto& [line, output, input] : _links) {
            const auto begun =
                _firstValues.find(followerOf(*_places[input.block].block, _diagram.indexOf(input)));
            if (_diagram.isNew(output) && begun != _firstValues.end() && isBad(begun->second) &&
                handsOn(*_places[output.block].block->type))
                startWith(begun->first, _diagram.indexOf(output));
        }
    } while (_firstValues.size() > known);
}

/// While its input fails, a lag goes on from the last good one. A new one gets the value that it
/// begins with, and new blocks upstream that which their source has had. The source itself comes
/// after their first execution.
void NewBlocks::feedLag(Wire& wire) {
    const std::uint32_t input = inputOf(wire.link), source = wire.link.localIndex;
    if (wire.link.service != LinkService::Local || _firstValues.contains(source))
        return;
    const Place& fed = *_diagram.placeOf(input);
    if (!fed.isNew)
        return;
    const auto begun = _firstValues.find(followerOf(*fed.block, input));
    const bool hasBegun = begun != _firstValues.end();
    const Place& giver = *_diagram.placeOf(source);
    std::uint32_t measured = source;
    if (!hasBegun && giver.isNew) { // one of another type has measured before
        const auto output = static_cast<std::uint16_t>(source - giver.block->index);
        const std::uint16_t before =
            giver.former ? giver.former->type->indexOf(giver.block->type->find(output)->name) : 0;
        if (before == 0)
            return;
        measured = giver.former->index + before;
    }
    Buffer value = _site.session.read(application(measured));
    const auto isOnWayToLag = [&](const Strategy::Link& link) {
        return _diagram.isNew(link.input) && handsOn(*_places[link.input.block].block->type) &&
               std::ranges::count(_diagram.wayTo(_diagram.indexOf(link.input)).inputs, input) > 0;
    };
    if (!isBad(value) || std::ranges::none_of(_links, isOnWayToLag))
        return;
    if (hasBegun)
        value = begun->second;
    value[0] = blocks::GOOD;
    _site.session.write(application(input), value);
    wire.isLate = true;
}

// --- what the plant goes by ----------------------------------------------------------------------

/// Has a new block's output or setpoint begin with the value of an input or output, unless it has
/// begun already, or nobody knows what the other one has. What hands on a measurement begins with
/// the last one also when that has failed: else it would hold 0 until the measurement is back, some
/// types as a good value.
void NewBlocks::startWith(std::uint32_t source, std::uint32_t index) {
    if (_firstValues.contains(index))
        return;
    const auto begun = _firstValues.find(source);
    const bool isKnown = begun != _firstValues.end() || !_diagram.isNew(source);
    const Buffer value =
        begun != _firstValues.end() ? begun->second : _site.session.read(application(source));
    if (isBad(value) && !(isKnown && handsOn(*_diagram.placeOf(index)->block->type)))
        return;
    try {
        _site.session.write(application(index, VALUE), Bytes(value).subspan(1));
        _firstValues.emplace(index, value);
    } catch (const Refusal&) { // the block computes it by itself
    }
}

/// What an input's block goes by: the input, or while that is bad, what has followed it. A new
/// controller goes by what the one that it replaces has. None where nobody knows.
std::optional<std::uint32_t> NewBlocks::heldAt(const Strategy::End& input) const {
    const Place& place = _places[input.block];
    const Block* const block = place.isNew ? place.former : &*place.block;
    if (!block || (place.isNew && !(isSlave(*block) && isSlave(*place.block))))
        return std::nullopt;
    const blocks::ParameterName& name = input.item.parameter->name;
    const std::uint32_t index =
        place.isNew ? block->objectOf(name.text).index : _diagram.indexOf(input);
    if (_firstValues.contains(index) || !isBad(_site.session.read(application(index))))
        return index;
    if (isSlave(*block) && name == IN) { // one that began with a bad input has measured nothing yet
        const Object measured = block->objectOf("PV.VALUE");
        return _site.session.read<befloat>(measured) != 0 ? measured.index : index;
    }
    const std::uint32_t follower = followerOf(*block, index);
    return follower != 0 ? follower : index;
}

/// Whether an output of the running blocks has been the setpoint of a controller.
bool NewBlocks::wasSetpoint(std::uint32_t output) const {
    return std::ranges::any_of(_site.application.blocks(), [&](const Block& block) {
        if (!isSlave(block) || _site.notes.stateOf(block) == State::HalfMade)
            return false;
        const auto* const source = _site.wiring.sourceOf(block.objectOf("CAS_IN").index);
        return source && source->localIndex == output;
    });
}

/// Whether it is an output of the 1131 block to which the ladder has yet to give a value. It may be
/// stopped for long.
bool NewBlocks::awaitsLadder(const LinkObject& link) const {
    const Block* const source =
        link.service == LinkService::Local ? _site.application.owner(link.localIndex) : nullptr;
    return source && source->type->blockClass == blocks::BlockClass::FlexFB &&
           (_diagram.isNew(source->index) ||
            isBad(_site.session.read(application(link.localIndex))));
}

/// Whether a new controller gets a setpoint: in Cas from a block that does not begin where the
/// controller is, and else from the file or the one of another type in whose place it is.
bool NewBlocks::getsSetpoint(const Place& place) const {
    const Wire* const cascade = _diagram.wireTo(place.block->objectOf("CAS_IN").index);
    if (cascade && (place.plan->target() & CAS) && !awaitsLadder(cascade->link)) {
        const std::uint32_t told = place.block->objectOf("BKCAL_OUT").index;
        return cascade->link.service != LinkService::Local ||
               wasSetpoint(cascade->link.localIndex) ||
               std::ranges::none_of(_wires, [&](auto& one) { return one.link.localIndex == told; });
    }
    return (place.former && !_site.notes.awaitsMeasurement(*place.former)) ||
           place.plan->hasSetpoint();
}

/// Whether it is the measurement of a controller that goes to another valve. What that has had is
/// another loop's.
bool NewBlocks::isOfOtherLoop(const Strategy::End& input) const {
    const Block& block = *_places[input.block].block;
    const std::uint16_t told = block.type->indexOf(BKCAL_IN);
    return input.item.parameter->name == IN && told != 0 && _diagram.isFedLate(block.index + told);
}

/// The inputs by which outputs of the rack and the ladder go, perhaps through blocks that compute.
/// A group of outputs has no Cas, and goes by them in Auto.
std::set<std::uint32_t> NewBlocks::followedInputs() const {
    std::set<std::uint32_t> followed;
    for (const auto& [index, link] : _site.wiring.links()) {
        const Block* const block = _site.application.owner(inputOf(link));
        if (block && (block->type->blockClass == blocks::BlockClass::FlexFB ||
                      (drivesOutputs(*block->type) &&
                       (lastingTargetOf(_site, *block) & (block->type->modes & CAS ? CAS : AUTO)))))
            for (const std::uint32_t input : _diagram.wayTo(inputOf(link)).inputs)
                followed.insert(input);
    }
    return followed;
}

/// Whether it is a discrete value of 0 with which new blocks may begin.
bool NewBlocks::isOff(std::uint32_t index) const {
    const auto begun = _firstValues.find(index);
    const Buffer value =
        begun != _firstValues.end() ? begun->second : _site.session.read(application(index));
    return value.size() == sizeof(blocks::DiscreteStatus) && value.back() == 0;
}

/// Whether it is the input of a discrete output, and has no source. The output has no point then,
/// whatever its block shows.
bool NewBlocks::drivesNothing(const Strategy::End& input) const {
    return !_diagram.isNew(input) && drivesOutputs(*_places[input.block].block->type) &&
           input.item.parameter->type == &blocks::TypeOf<blocks::DiscreteStatus>::value &&
           !_site.wiring.sourceOf(_diagram.indexOf(input));
}

// --- the first executions ------------------------------------------------------------------------

/// Whether a new block only delays what its inputs tell. A pulse, or what turns that, moves what is
/// behind it anyway, and has to do so in its time.
bool NewBlocks::isNewDelay(const Block& block) const {
    constexpr std::uint8_t ANY = 1;   // of COMB_TYPE: those above it count
    constexpr std::uint8_t PULSE = 6; // of TIMER_TYPE: the one above it is another pulse
    Session& session = _site.session;
    return _diagram.isNew(block.index) && block.type->indexOf(TIMER_SP) != 0 &&
           session.read<blocks::bits16>(block.objectOf("INVERT_OPTS")) == 0 &&
           session.read<std::uint8_t>(block.objectOf("COMB_TYPE")) <= ANY &&
           session.read<std::uint8_t>(block.objectOf("TIMER_TYPE")) < PULSE;
}

/// Whether a new delay comes into a link: its only source, but for what resets it, is the one that
/// something behind it has until now. There may be other new blocks between, and delays before it.
bool NewBlocks::isDelayInLink(const Block& delay) const {
    const LinkObject* source = nullptr;
    const Block* first = &delay;
    for (std::size_t passed = 0; first && passed < _places.size(); ++passed) {
        const std::uint32_t reset = first->index + first->type->indexOf(RESET_IN);
        std::map<std::uint32_t, const LinkObject*> sources;
        for (const Wire& wire : _wires)
            if (const std::uint32_t input = inputOf(wire.link); first->has(input) && input != reset)
                sources[sourceIn(wire.link)] = &wire.link;
        if (sources.size() != 1)
            return false;
        source = sources.begin()->second;
        const Place* const giver =
            source->service == LinkService::Local ? _diagram.placeOf(source->localIndex) : nullptr;
        first = giver && isNewDelay(*giver->block) ? &*giver->block : nullptr;
    }
    std::vector<std::uint32_t> behind{delay.index};
    for (std::size_t i = 0; i < behind.size(); ++i)
        for (const Wire& wire : _wires) {
            const std::uint32_t input = inputOf(wire.link);
            const Place* const fed = _diagram.placeOf(input);
            if (!fed || !_site.application.owner(behind[i])->has(wire.link.localIndex))
                continue;
            const LinkObject* const present = _site.wiring.sourceOf(input);
            if (present && sourceIn(*present) == sourceIn(*source))
                return true;
            if (fed->isNew && std::ranges::count(behind, fed->block->index) == 0)
                behind.push_back(fed->block->index);
        }
    return false;
}

void NewBlocks::prepareStart() {
    for (Place& place : _places) {
        if (!place.isNew)
            continue;
        const Block& block = *place.block;
        // Until now, its limits were those of any new block.
        if (const auto setpoint = _firstValues.find(block.index + block.type->indexOf(SP));
            drivesOutputs(*block.type) && setpoint != _firstValues.end() &&
            !place.plan->hasSetpoint())
            _site.session.write(application(setpoint->first, VALUE),
                                Bytes(setpoint->second).subspan(1));
        if (const auto time = block.type->indexOf(
                isNewDelay(block) && isDelayInLink(block) ? TIMER_SP : PV_FTIME)) {
            const Object object = application(block.index + time);
            const Buffer value = _site.session.read(object);
            _site.session.write(object, Buffer(value.size()));
            _times.emplace_back(object, value);
        }
        if (!place.setpoint && block.type->indexOf(CONTROL_OPTS) != 0 &&
            block.type->indexOf(SP) != 0)
            if (const auto first = _site.session.read<befloat>(block.objectOf("SP.VALUE"));
                first != 0 || place.plan->hasSetpoint())
                place.setpoint = first;
    }
}

/// What has computed from its first values began with an input of 0 before them if its source is
/// new too, and a filter would remember that. One whose first value nobody knew, or only that of
/// a measurement that had failed, begins at its input, when those upstream have begun.
void NewBlocks::startFilters() {
    for (const auto& [object, value] : _times)
        _site.session.write(object, value);
    std::map<std::size_t, std::vector<Block>> unknown; // by how many filters are upstream
    for (const Place& place : _places) {
        const Block& block = *place.block;
        if (!place.isNew || !isFilter(*block.type))
            continue;
        if (const auto begun = _firstValues.find(endOf(block, Role::Output));
            begun != _firstValues.end() && !isBad(begun->second))
            restart(_site, block, Bytes(begun->second).subspan(1));
        else
            unknown[_diagram.wayTo(endOf(block, Role::Input)).filters.size()].push_back(block);
    }
    for (const auto& [before, filters] : unknown) {
        bool isBehind = before > 0;
        for (const Block& filter : filters)
            isBehind |= feedAgain(endOf(filter, Role::Input));
        if (isBehind)
            _site.session.pause(2 * _diagram.period());
        for (const Block& filter : filters)
            if (const Buffer input = _site.session.read(application(endOf(filter, Role::Input)));
                !isBad(input))
                restart(_site, filter, Bytes(input).subspan(1));
    }
    if (!unknown.empty()) // new ones behind them have what came before that
        _site.session.pause(3 * _diagram.period());
}

/// Gives an input that has its first value the one that the source has by now, if any.
bool NewBlocks::feedAgain(std::uint32_t input) {
    for (const Wire& wire : _wires)
        if (wire.isLate && inputOf(wire.link) == input)
            if (const Buffer value = _site.session.read(application(wire.link.localIndex));
                !isBad(value)) {
                _site.session.write(application(input), value);
                return true;
            }
    return false;
}

/// The blocks that the schedule leaves out hold their last values for ten macrocycles.
void NewBlocks::awaitFirstValues() {
    if (_times.empty() && std::ranges::none_of(_wires, &Wire::isLate))
        return;
    const auto isAwaited = [this](const Place& place) {
        return (place.isNew || place.rests()) && isStarting(_site, *place.block);
    };
    await(3 * _diagram.period(), [&] { return std::ranges::none_of(_places, isAwaited); });
    _site.session.pause(_diagram.period());
    startFilters();
}

} // namespace hsehost
