#include "download/Handover.h"

#include "download/Scales.h"
#include "text/Bindings.h"
#include <blocks/ModeCalc.h>
#include <blocks/names/Control.h>
#include <blocks/names/Logic.h>

#include <cmath>
#include <thread>

namespace hsehost {
namespace {

using blocks::AUTO, blocks::CAS, blocks::IMAN, blocks::MAN, blocks::OOS, blocks::Role;
using namespace blocks::names;

/// Macrocycles that the handshake of a cascade takes, through a splitter and a master.
constexpr int HANDSHAKE = 8;
/// Until another module has sent a value.
constexpr std::chrono::seconds OTHER_MODULE(3);
/// Until a module of the rack that has just been declared has values.
constexpr std::chrono::seconds RACK_START(5);

/// The element of an input or output behind its status.
constexpr std::uint32_t VALUE = 2;

bool isBad(Bytes value) {
    return (value[0] & blocks::QUALITY) == 0;
}

/// Whether a block follows the one behind it while that does not follow.
bool holdsOutput(const blocks::BlockType& type) {
    return type.indexOf(BKCAL_IN) != 0 || type.indexOf(BKCAL_IN_1) != 0;
}

/// The inputs that tell a block where the one behind it is.
constexpr std::array BACK_CALCULATIONS{BKCAL_IN, BKCAL_IN_1, BKCAL_IN_2};

/// Whether it is a controller that another one can drive.
bool isSlave(const Block& block) {
    return block.type->indexOf(CAS_IN) != 0 && block.type->indexOf(CONTROL_OPTS) != 0;
}

/// The relative index of a type's only analog input or output; 0 for none or several.
std::uint16_t onlyAnalog(const blocks::BlockType& type, Role role) {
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

/// Whether a block follows its only input with its only output.
bool isFilter(const blocks::BlockType& type) {
    return onlyAnalog(type, Role::Input) != 0 && onlyAnalog(type, Role::Output) != 0;
}

/// Whether it is a dead time. Its inputs are a measurement and what else tells of that.
bool isDeadTime(const blocks::BlockType& type) {
    return type.indexOf(PRED_SELECTOR) != 0;
}

/// OD index of what has an input's value when its block is at rest, or 0: its setpoint, or its only
/// output behind its only input.
std::uint32_t followerOf(const Block& block, std::uint32_t index) {
    const blocks::BlockType& type = *block.type;
    const auto input = static_cast<std::uint16_t>(index - block.index);
    std::uint16_t follower = 0;
    if (input == std::max(type.indexOf(CAS_IN), type.indexOf(CAS_IN_D)))
        follower = std::max(type.indexOf(SP), type.indexOf(SP_D));
    else if (isDeadTime(type) ? input != type.indexOf(DELAY_TIME)
                              : input == onlyAnalog(type, Role::Input))
        follower = onlyAnalog(type, Role::Output);
    return follower != 0 ? block.index + follower : 0;
}

/// OD index of a filter's only input or output.
std::uint32_t endOf(const Block& filter, Role role) {
    return filter.index + onlyAnalog(*filter.type, role);
}

/// Waits for something, but no longer than that.
void await(std::chrono::milliseconds patience, const std::function<bool()>& isSo) {
    for (const auto end = Clock::now() + patience; Clock::now() < end && !isSo();)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

} // namespace

bool handsOn(const blocks::BlockType& type) {
    return isFilter(type) || isDeadTime(type);
}

bool isBackCalculation(const blocks::ParameterName& input) {
    return std::ranges::count(BACK_CALCULATIONS, input) > 0;
}

const Place* Handover::placeOf(std::uint32_t index) const {
    const auto place =
        std::ranges::find_if(_places, [index](const Place& one) { return one.block->has(index); });
    return place == _places.end() ? nullptr : &*place;
}

/// The link that the file has to an input, or null.
const Wire* Handover::wireTo(std::uint32_t input) const {
    const auto wire = std::ranges::find_if(
        _wires, [input](const Wire& one) { return inputOf(one.link) == input; });
    return wire == _wires.end() ? nullptr : &*wire;
}

bool Handover::isFedLate(std::uint32_t input) const {
    const Wire* const wire = wireTo(input);
    return wire && wire->isLate;
}

// --- new blocks ----------------------------------------------------------------------------------

/// Has a new block's output or setpoint begin with the value of an input or output, unless it has
/// begun already, or nobody knows what the other one has. What hands on a measurement begins with
/// the last one also when that has failed: else it would hold 0 until the measurement is back, some
/// types as a good value.
void Handover::startWith(std::uint32_t source, std::uint32_t index) {
    if (_firstValues.contains(index))
        return;
    const auto begun = _firstValues.find(source);
    const bool isKnown = begun != _firstValues.end() || !isNew(source);
    const Buffer value =
        begun != _firstValues.end() ? begun->second : _site.session.read(application(source));
    if (isBad(value) && !(isKnown && handsOn(*placeOf(index)->block->type)))
        return;
    try {
        _site.session.write(application(index, VALUE), Bytes(value).subspan(1));
        _firstValues.emplace(index, value);
    } catch (const Refusal&) { // the block computes it by itself
    }
}

/// What an input's block goes by: the input, or while that is bad, what has followed it. A new
/// controller goes by what the one before it has. None where nobody knows.
std::optional<std::uint32_t> Handover::heldAt(const Strategy::End& input) const {
    const Place& place = _places[input.block];
    const Block* const block = place.isNew ? place.former : &*place.block;
    if (!block || (place.isNew && !(isSlave(*block) && isSlave(*place.block))))
        return std::nullopt;
    const blocks::ParameterName& name = input.item.parameter->name;
    const std::uint32_t index = place.isNew ? block->objectOf(name.text).index : indexOf(input);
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
bool Handover::wasSetpoint(std::uint32_t output) const {
    return std::ranges::any_of(_site.application.blocks(), [&](const Block& block) {
        if (!isSlave(block) || _site.notes.stateOf(block) == State::HalfMade)
            return false;
        const auto* const source = _site.wiring.sourceOf(block.objectOf("CAS_IN").index);
        return source && source->localIndex == output;
    });
}

/// Whether a new controller has a setpoint: in Cas from a block that does not begin where the
/// controller is, and else from the file or the one of another type in whose place it is.
bool Handover::hasSetpoint(const Place& place) const {
    const Wire* const cascade = wireTo(place.block->objectOf("CAS_IN").index);
    if (cascade && (place.plan->target() & CAS)) {
        const std::uint32_t told = place.block->objectOf("BKCAL_OUT").index;
        return cascade->link.service != LinkService::Local ||
               wasSetpoint(cascade->link.localIndex) ||
               std::ranges::none_of(_wires, [&](auto& one) { return one.link.localIndex == told; });
    }
    return (place.former && !awaitsMeasurement(*place.former)) || place.plan->hasSetpoint();
}

/// Whether a new controller has no setpoint yet, and waits for its first measured value.
bool Handover::awaitsMeasurement(const Block& block) const {
    return _site.notes.waitsFor(block) == AUTO && std::isnan(_site.notes.setpointOf(block).get());
}

/// Whether it is the measurement of a controller that goes to another valve. What that has had is
/// another loop's.
bool Handover::isOfOtherLoop(const Strategy::End& input) const {
    const Block& block = *_places[input.block].block;
    const std::uint16_t told = block.type->indexOf(BKCAL_IN);
    return input.item.parameter->name == IN && told != 0 && isFedLate(block.index + told);
}

/// The inputs by which outputs of the rack and the ladder go, perhaps through blocks that compute.
/// A group of outputs has no Cas, and goes by them in Auto.
std::set<std::uint32_t> Handover::followedInputs() const {
    std::set<std::uint32_t> followed;
    for (const auto& [index, link] : _site.wiring.links()) {
        const Block* const block = _site.application.owner(inputOf(link));
        if (block && (block->type->blockClass == blocks::BlockClass::FlexFB ||
                      (drivesOutputs(*block->type) &&
                       (lastingTargetOf(_site, *block) & (block->type->modes & CAS ? CAS : AUTO)))))
            for (const std::uint32_t input : wayTo(inputOf(link)).inputs)
                followed.insert(input);
    }
    return followed;
}

/// Whether it is a discrete value of 0 with which new blocks may begin.
bool Handover::isOff(std::uint32_t index) const {
    const auto begun = _firstValues.find(index);
    const Buffer value =
        begun != _firstValues.end() ? begun->second : _site.session.read(application(index));
    return value.size() == sizeof(blocks::DiscreteStatus) && value.back() == 0;
}

/// Whether it is the input of a discrete output, and has no source. The output has no point then,
/// whatever its block shows.
bool Handover::drivesNothing(const Strategy::End& input) const {
    return !isNew(input) && drivesOutputs(*_places[input.block].block->type) &&
           input.item.parameter->type == &blocks::TypeOf<blocks::DiscreteStatus>::value &&
           !_site.wiring.sourceOf(indexOf(input));
}

/// An output begins with what the block behind it has had, and else with what it is to follow.
void Handover::begin() {
    for (const auto& [line, output, input] : _strategy.links)
        if (drivesNothing(input)) // its motor is to stand
            _firstValues.emplace(indexOf(input),
                                 Buffer{blocks::GOOD, _places[input.block].plan->invertsOutput()});
    for (const Place& place : _places)
        if (const auto setpoint = place.plan->turnedSetpoint())
            _firstValues.emplace(place.block->index + place.block->type->indexOf(CAS_IN_D),
                                 Buffer{blocks::GOOD, *setpoint});
    // Of several inputs behind a new output one by which the plant goes comes first, and of those a
    // switch that is off: a new latch must start none.
    const std::set<std::uint32_t> followed = followedInputs();
    for (const bool isAny : {false, true})
        for (const bool isLast : {false, true})
            for (const auto& [line, output, input] : _strategy.links)
                if (isNew(output) && (isAny || followed.contains(indexOf(input))) &&
                    (isNew(input) || !isOfOtherLoop(input)))
                    if (const auto held = heldAt(input); held && (isLast || isOff(*held)))
                        startWith(*held, indexOf(output));
    for (const Place& place : _places) {
        const Block& block = *place.block;
        const bool begins =
            _site.notes.stateOf(block) == State::HalfMade || awaitsMeasurement(block);
        if (begins && isSlave(block) && wireTo(block.objectOf("IN").index) && !hasSetpoint(place))
            _setpoints.emplace(block.index, NAN);
    }
    std::size_t known;
    do { // new ones may follow one another
        known = _firstValues.size();
        for (const auto& [line, output, input] : _strategy.links) {
            const std::uint32_t follower = followerOf(*_places[input.block].block, indexOf(input));
            if (isNew(input) && follower != 0)
                startWith(indexOf(output), follower);
        }
        if (_firstValues.size() > known)
            continue;
        // Several may hand on a measurement that has failed, one to the other.
        for (const auto& [line, output, input] : _strategy.links) {
            const auto begun =
                _firstValues.find(followerOf(*_places[input.block].block, indexOf(input)));
            if (isNew(output) && begun != _firstValues.end() && isBad(begun->second) &&
                handsOn(*_places[output.block].block->type))
                startWith(begun->first, indexOf(output));
        }
    } while (_firstValues.size() > known);
    for (Wire& wire : _wires)
        feedFirst(wire);
}

/// While its input fails, a lag goes on from the last good one. A new one gets the value that it
/// begins with, and new blocks before it that which their source has had. The source itself comes
/// after their first execution.
void Handover::feedFirst(Wire& wire) {
    const std::uint32_t input = inputOf(wire.link), source = wire.link.localIndex;
    if (wire.link.service != LinkService::Local || _firstValues.contains(source))
        return;
    const Place& fed = *placeOf(input);
    if (!fed.isNew)
        return;
    const auto begun = _firstValues.find(followerOf(*fed.block, input));
    const bool hasBegun = begun != _firstValues.end();
    const Place& giver = *placeOf(source);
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
        return isNew(link.input) && handsOn(*_places[link.input.block].block->type) &&
               std::ranges::count(wayTo(indexOf(link.input)).inputs, input) > 0;
    };
    if (!isBad(value) || std::ranges::none_of(_strategy.links, isOnWayToLag))
        return;
    if (hasBegun)
        value = begun->second;
    value[0] = blocks::GOOD;
    _site.session.write(application(input), value);
    wire.isLate = true;
}

/// Whether a new block only delays what its inputs tell. A pulse, or what turns that, moves what is
/// behind it anyway, and has to do so in its time.
bool Handover::isNewDelay(const Block& block) const {
    constexpr std::uint8_t ANY = 1;   // of COMB_TYPE: those above it count
    constexpr std::uint8_t PULSE = 6; // of TIMER_TYPE: the one above it is another pulse
    Session& session = _site.session;
    return isNew(block.index) && block.type->indexOf(TIMER_SP) != 0 &&
           session.read<blocks::bits16>(block.objectOf("INVERT_OPTS")) == 0 &&
           session.read<std::uint8_t>(block.objectOf("COMB_TYPE")) <= ANY &&
           session.read<std::uint8_t>(block.objectOf("TIMER_TYPE")) < PULSE;
}

/// Whether a new delay comes into a link: its only source, but for what resets it, is the one that
/// something behind it has until now. There may be other new blocks between, and delays before it.
bool Handover::isDelayInLink(const Block& delay) const {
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
            source->service == LinkService::Local ? placeOf(source->localIndex) : nullptr;
        first = giver && isNewDelay(*giver->block) ? &*giver->block : nullptr;
    }
    std::vector<std::uint32_t> behind{delay.index};
    for (std::size_t i = 0; i < behind.size(); ++i)
        for (const Wire& wire : _wires) {
            const std::uint32_t input = inputOf(wire.link);
            const Place* const fed = placeOf(input);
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

void Handover::prepareStart() {
    for (const auto& [wanted, block, isNew, former, before, plan, written] : _places) {
        if (!isNew)
            continue;
        // Until now, its limits were those of any new block.
        if (const auto setpoint = _firstValues.find(block->index + block->type->indexOf(SP));
            drivesOutputs(*block->type) && setpoint != _firstValues.end() && !plan->hasSetpoint())
            _site.session.write(application(setpoint->first, VALUE),
                                Bytes(setpoint->second).subspan(1));
        if (const auto time = block->type->indexOf(
                isNewDelay(*block) && isDelayInLink(*block) ? TIMER_SP : PV_FTIME)) {
            const Object object = application(block->index + time);
            const Buffer value = _site.session.read(object);
            _site.session.write(object, Buffer(value.size()));
            _times.emplace_back(object, value);
        }
        if (block->type->indexOf(CONTROL_OPTS) != 0 && block->type->indexOf(SP) != 0)
            if (const auto first = _site.session.read<befloat>(block->objectOf("SP.VALUE"));
                first != 0 || plan->hasSetpoint())
                _setpoints.emplace(block->index, first);
    }
}

/// What has computed from its first values began with an input of 0 before them if its source is
/// new too, and a filter would remember that. One whose first value nobody knew, or only that of
/// a measurement that had failed, begins at its input, when those before it have begun.
void Handover::startFilters() {
    for (const auto& [object, value] : _times)
        _site.session.write(object, value);
    std::map<std::size_t, std::vector<Block>> unknown; // by how many filters are before them
    for (const Place& place : _places) {
        const Block& block = *place.block;
        if (!place.isNew || !isFilter(*block.type))
            continue;
        if (const auto begun = _firstValues.find(endOf(block, Role::Output));
            begun != _firstValues.end() && !isBad(begun->second))
            restart(block, Bytes(begun->second).subspan(1));
        else
            unknown[wayTo(endOf(block, Role::Input)).filters.size()].push_back(block);
    }
    for (const auto& [before, filters] : unknown) {
        bool isBehind = before > 0;
        for (const Block& filter : filters)
            isBehind |= feedAgain(endOf(filter, Role::Input));
        if (isBehind)
            _site.session.pause(2 * period());
        for (const Block& filter : filters)
            if (const Buffer input = _site.session.read(application(endOf(filter, Role::Input)));
                !isBad(input))
                restart(filter, Bytes(input).subspan(1));
    }
    if (!unknown.empty()) // new ones behind them have what came before that
        _site.session.pause(3 * period());
}

/// Gives an input that has its first value the one that the source has by now, if any.
bool Handover::feedAgain(std::uint32_t input) {
    for (const Wire& wire : _wires)
        if (wire.isLate && inputOf(wire.link) == input)
            if (const Buffer value = _site.session.read(application(wire.link.localIndex));
                !isBad(value)) {
                _site.session.write(application(input), value);
                return true;
            }
    return false;
}

/// Has a filter go on from a value, which it takes in Man. Its note tells so, for whichever
/// download finds it there.
void Handover::restart(const Block& filter, Bytes value) {
    const bool isNew = _site.notes.stateOf(filter) == State::HalfMade;
    if (!_site.notes.waitsFor(filter) && readModes(_site.session, filter).target != AUTO)
        return;
    _site.notes.set(filter, isNew ? State::HalfMade : State::Waiting, AUTO);
    try {
        writeTarget(_site.session, filter, waitingModeOf(AUTO));
        _site.session.write(application(endOf(filter, Role::Output), VALUE), value);
    } catch (const Refusal&) { // it may not be in Man
    }
    writeTarget(_site.session, filter, AUTO);
    _site.notes.set(filter, isNew ? State::HalfMade : State::Settled);
}

/// The blocks that the schedule leaves out hold their last values for ten macrocycles.
void Handover::awaitFirstValues() {
    if (_times.empty() && std::ranges::none_of(_wires, &Wire::isLate))
        return;
    const auto isStarting = [this](const Place& place) { // it leaves Man in its second execution
        if (!(place.isNew || rests(place)) || !place.block->isScheduled())
            return false;
        const blocks::ModeBlock mode = readModes(_site.session, *place.block);
        return mode.target != OOS &&
               (mode.actual == OOS || (mode.actual == MAN && !(mode.target & MAN)));
    };
    await(3 * period(), [&] { return std::ranges::none_of(_places, isStarting); }); // some never do
    _site.session.pause(period());
    startFilters();
}

void Handover::awaitSources(const Block& block, bool haveChanged) const {
    const auto isMissing = [&](const Wire& wire) {
        const std::uint32_t input = inputOf(wire.link);
        return wire.isLate && block.has(input) && isBad(_site.session.read(application(input)));
    };
    if (haveChanged)
        _site.session.pause(2 * period());
    await(OTHER_MODULE, [&] { return std::ranges::none_of(_wires, isMissing); });
}

// --- cascades ------------------------------------------------------------------------------------

/// Whether a block stands where its splitter leaves it while the other one moves. From there the
/// splitter does not find the setpoint that it has had.
bool Handover::isLeftBySplitter(const Place& place) const {
    return std::ranges::any_of(_strategy.links, [&](const Strategy::Link& link) {
        const Block& splitter = *_places[link.input.block].block;
        const std::uint16_t ends = splitter.type->indexOf(OUT_ARRAY);
        if (&_places[link.output.block] != &place ||
            !isBackCalculation(link.input.item.parameter->name) || ends == 0)
            return false;
        const auto [from1, to1, from2, to2] =
            _site.session.read<std::array<befloat, 4>>(application(splitter.index + ends));
        const float position = _site.session.read<befloat>(place.block->objectOf("SP.VALUE"));
        const auto isAt = [position](float end, float span) {
            constexpr float NEAR = 0.01f;
            return std::abs(position - end) <= NEAR * std::abs(span);
        };
        return link.input.item.parameter->name == BKCAL_IN_2
                   ? isAt(from2, to2 - from2)
                   : isAt(to1, to1 - from1) || isAt(std::min(from1, to1), to1 - from1);
    });
}

/// A controller that was out of service for a setting has to begin anew too, or its output jumps.
/// It does while the block that it drives does not follow it.
bool Handover::rests(const Place& place) const {
    return !place.isNew &&
           (place.plan->needsRest || _site.notes.stateOf(*place.block) == State::Resting);
}

/// It also leads through blocks that only compute.
Handover::Way Handover::wayTo(std::uint32_t input) const {
    Way way{{input}, {}, {}};
    std::set<std::size_t> passed;
    for (std::size_t i = 0; i < way.inputs.size(); ++i)
        for (const auto& [line, output, fed] : _strategy.links) {
            const Place& place = _places[output.block];
            if (indexOf(fed) != way.inputs[i])
                continue;
            else if (holdsOutput(*place.block->type))
                way.drivers.insert(&place);
            else if (passed.insert(output.block).second) {
                if (isFilter(*place.block->type))
                    way.filters.push_back(&*place.block);
                for (const Strategy::Link& link : _strategy.links)
                    if (link.input.block == output.block)
                        way.inputs.push_back(indexOf(link.input));
            }
        }
    return way;
}

/// A block waits when its cascade gets another source on its way, when it is below a controller
/// that rests, and when it waits since a download that was broken off. With it wait new blocks with
/// the same driver, which has to begin where the plant is. The driver waits too if nothing else
/// keeps it in Cas. A discrete cascade has no handshake: its block can follow another source at
/// once, and has to obey.
void Handover::findWaiting() {
    std::map<const Place*, Way> ways;
    for (const Place& place : _places)
        if (const std::uint16_t input = place.block->type->indexOf(CAS_IN))
            ways.emplace(&place, wayTo(place.block->index + input));
    const auto isWaiting = [this](const Place* place) { // since that download
        return _site.notes.waitsFor(*place->block) == (CAS | AUTO);
    };
    const auto isInCas = [&](const Place* place) {
        return place->before.actual == CAS || isWaiting(place);
    };
    const auto isFree = [this](const Place* place) {
        return std::ranges::count(_waiting, place, &Waiting::place) == 0;
    };
    const auto add = [&](const Place* place) {
        if (const auto way = ways.find(place); way != ways.end() && isFree(place))
            _waiting.push_back({place, way->second, !isInCas(place) || isLeftBySplitter(*place)});
    };

    const auto isResting = [this](const Place* driver) { return rests(*driver); };
    for (const auto& [place, way] : ways)
        if (std::ranges::any_of(way.inputs, std::bind_front(&Handover::isFedLate, this)) ||
            std::ranges::any_of(way.drivers, isResting) || isWaiting(place))
            add(place);
    for (std::size_t next = 0; next < _waiting.size(); ++next)
        for (const Place* const driver : ways[_waiting[next].place].drivers) {
            bool keepsCas = false;
            for (const auto& [place, way] : ways)
                if (way.drivers.contains(driver)) {
                    if (place->isNew)
                        add(place);
                    keepsCas |= isFree(place) && isInCas(place);
                }
            if (isInCas(driver) && !keepsCas)
                add(driver);
        }

    for (const Place& place : _places)
        if (const std::uint8_t mode = place.before.actual;
            (mode & (AUTO | CAS | blocks::RCAS)) &&
            (place.plan->needsRest || (mode != AUTO && !isFree(&place))))
            requireRoom(*place.plan);
}

/// The controllers first, before their setpoints can move.
void Handover::hold() {
    for (const Place& place : _places) // a download has ended while the filter took a value
        if (isFilter(*place.block->type) && _site.notes.waitsFor(*place.block))
            release(*place.block);
    holdControllers();
    for (Waiting& one : _waiting)
        one.isHeld = hold(*one.place->block, CAS | AUTO);
}

/// Answers whether the block waits to return to the mode.
bool Handover::hold(const Block& block, std::uint8_t mode) {
    if (const std::uint8_t awaited = _site.notes.waitsFor(block))
        return awaited == mode;
    const auto first = _setpoints.find(block.index);
    const std::uint8_t target = readModes(_site.session, block).target;
    if (isWithoutSetpoint(block) ? target == OOS : target != mode)
        return false;
    _site.notes.set(block, isNew(block.index) ? State::HalfMade : State::Waiting, mode,
                    mode != AUTO ? befloat{}
                    : first != _setpoints.end()
                        ? first->second
                        : _site.session.read<befloat>(block.objectOf("SP.VALUE")));
    try {
        writeTarget(_site.session, block, waitingModeOf(mode));
        return true;
    } catch (const Refusal&) { // it may not be in that mode
        if (mode == AUTO)
            tell(block.tag + " may not wait in Man: its setpoint follows the measured value");
        _site.notes.set(block, State::Settled);
        return false;
    }
}

/// Has the controllers wait that are upstream of blocks which leave their mode, or that begin anew
/// themselves. One that is to be removed waits until then: if the tool dies before that, the next
/// download finds its setpoint in its note.
void Handover::holdControllers() {
    std::vector<Block> leaving;
    for (const Place& place : _places)
        if (place.isNew || _setpoints.contains(place.block->index) || rests(place) ||
            _site.notes.waitsFor(*place.block) ||
            std::ranges::count(_waiting, &place, &Waiting::place) > 0)
            leaving.push_back(*place.block);
    _controllers.clear();
    for (const Block& block : withUpstream(leaving, false))
        if ((_site.notes.waitsFor(block) || losesSetpoint(block)) && hold(block, AUTO) &&
            placeOf(block.index))
            _controllers.push_back(block);
}

void Handover::holdFormerControllers() {
    const auto hasRested = [this](const Block& block) { // as another one wanted its channel
        const blocks::ModeBlock mode = readModes(_site.session, block);
        return mode.actual == OOS && mode.target != OOS;
    };
    std::vector<Block> leaving;
    for (const Block& block : _site.application.blocks())
        if (const Place* const place = placeOf(block.index);
            place ? rests(*place) : hasRested(block))
            leaving.push_back(block);
    for (const Block& block : withUpstream(leaving, true)) {
        // A controller is listed already when the module has fallen silent meanwhile.
        if (std::ranges::count(_controllers, block.index, &Block::index) == 0) {
            const Place* const place = placeOf(block.index);
            const bool wasInAuto = !place || place->before.target == AUTO;
            if (!wasInAuto || _site.notes.isInWaitingMode(block) || !losesSetpoint(block))
                continue;
            _controllers.push_back(block);
        }
        hold(block, AUTO);
    }
}

/// The blocks, and all those above them that they tell where they are. The links are those of the
/// file, and the module's own for blocks that the file does not have, or when it has been refused.
std::vector<Block> Handover::withUpstream(std::vector<Block> blocks, bool isRefused) const {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> answers; // outputs and inputs
    for (const auto& [line, output, input] : _strategy.links)
        if (!isRefused && isBackCalculation(input.item.parameter->name))
            answers.emplace_back(indexOf(output), indexOf(input));
    for (const Block& upper : _site.application.blocks())
        for (const blocks::ParameterName& name : BACK_CALCULATIONS)
            if (const std::uint16_t input = upper.type->indexOf(name);
                input != 0 && (isRefused || !placeOf(upper.index)))
                if (const auto* const source = _site.wiring.sourceOf(upper.index + input))
                    answers.emplace_back(source->localIndex, upper.index + input);
    for (std::size_t i = 0; i < blocks.size(); ++i)
        for (const auto& [output, input] : answers)
            if (const Block* const upper = _site.application.owner(input);
                upper && blocks[i].has(output) &&
                std::ranges::count(blocks, upper->index, &Block::index) == 0)
                blocks.push_back(*upper);
    return blocks;
}

/// Whether it is a new controller that begins at its measured value.
bool Handover::isWithoutSetpoint(const Block& block) const {
    const auto first = _setpoints.find(block.index);
    return first != _setpoints.end() && std::isnan(first->second.get());
}

/// Whether it is a controller whose own setpoint follows the measured value while the block behind
/// it does not follow the controller. A new one begins in Man, with its first setpoint if any.
bool Handover::losesSetpoint(const Block& block) const {
    if (isWithoutSetpoint(block))
        return true;
    const bool isNew = this->isNew(block.index);
    const int following = blocks::SP_TRACKS_PV_IN_LO | (isNew ? blocks::SP_TRACKS_PV_IN_MAN : 0);
    const std::uint16_t options = block.type->indexOf(CONTROL_OPTS);
    return options != 0 &&
           (isNew ? _setpoints.contains(block.index)
                  : !(readModes(_site.session, block).actual & (IMAN | blocks::LO))) &&
           (_site.session.read<blocks::bits16>(application(block.index + options)) & following);
}

// --- the return ----------------------------------------------------------------------------------

void Handover::release(const Block& block) {
    const std::uint8_t mode = _site.notes.waitsFor(block);
    if (mode == AUTO && !isFilter(*block.type))
        releaseToAuto(block);
    else if (mode != 0)
        writeTarget(_site.session, block, mode);
    _site.notes.set(block, State::Settled);
}

/// A controller begins with the setpoint of its first execution in Auto: with another one its
/// output jumps. One more in Man, behind the write, takes the setpoint away, which also tells when
/// there is the most time for the next try.
void Handover::releaseToAuto(const Block& block) {
    const auto valueOf = [&](const char* name) {
        return _site.session.read<befloat>(block.objectOf(name)).get();
    };
    if (std::isnan(_site.notes.setpointOf(block).get())) {
        const std::uint8_t target = placeOf(block.index)->plan->target();
        const Buffer measured = _site.session.read(block.objectOf("IN"));
        // A person may have given it one since the last download.
        if (!isBad(measured) && (isNew(block.index) || (target & CAS) || valueOf("SP.VALUE") == 0))
            _site.session.write(block.objectOf("SP.VALUE"), Bytes(measured).subspan(1));
        return writeTarget(_site.session, block, target);
    }
    const befloat setpoint = std::min(
        std::max(_site.notes.setpointOf(block).get(), valueOf("SP_LO_LIM")), valueOf("SP_HI_LIM"));
    const auto isLost = [&] { return valueOf("SP.VALUE") != setpoint; };
    for (int tries = 5;; --tries) {
        _site.session.write(block.objectOf("SP.VALUE"), setpoint);
        writeTarget(_site.session, block, AUTO);
        if (!isLost())
            return;
        if (tries == 1)
            return tell(block.tag + " begins at the measured value: write its setpoint again");
        writeTarget(_site.session, block, waitingModeOf(AUTO));
        _site.session.write(block.objectOf("SP.VALUE"), setpoint);
        await(2 * period(), isLost);
        if (!_site.notes.waitsFor(block))
            return; // a person has given it another mode
    }
}

/// A block returns when those that it drives have: until then it tells its own driver little of
/// where they are. One that shares a setpoint out begins at the first that asks. So those that have
/// followed none come last, and those at an end of their scale.
std::vector<Handover::Waiting*> Handover::nextToReturn() {
    const auto drives = [this](const Place* place) {
        return std::ranges::any_of(_waiting, [place](const Waiting& other) {
            return other.isHeld && other.way.drivers.contains(place);
        });
    };
    std::vector<Waiting*> next;
    for (Waiting& one : _waiting)
        if (one.isHeld && !drives(one.place))
            next.push_back(&one);
    if (std::ranges::count(next, false, &Waiting::isLast) > 0)
        std::erase_if(next, std::mem_fn(&Waiting::isLast));
    return next;
}

/// The blocks between a driver and the one that is to return come to where that is, as the driver
/// does. A filter would still have a value of before, and move the block away. One before a curve
/// comes to where the driver is told to be, which is another value. Answers whether they are there.
bool Handover::bringAlong(Waiting& one) {
    const Block& block = *one.place->block;
    const auto valueAt = [this](std::uint32_t index) {
        return _site.session.read<befloat>(application(index, VALUE)).get();
    };
    const auto isAt = [&](std::uint32_t index, std::uint32_t other) {
        const float position = valueAt(other);
        return std::abs(valueAt(index) - position) <= 0.001f * std::max(1.0f, std::abs(position));
    };
    const auto isThere = [&](std::uint32_t index) {
        return isAt(index, block.objectOf("SP").index);
    };
    const auto isToldTo = [&](std::uint32_t index) {
        return std::ranges::any_of(one.way.drivers, [&](const Place* place) {
            const Block& driver = *place->block;
            const std::uint16_t told = driver.type->indexOf(BKCAL_IN);
            return told != 0 && isAt(index, driver.index + told);
        });
    };
    if (one.way.drivers.empty() || one.way.inputs.size() == 1)
        return true;
    std::erase_if(one.way.filters, [&](const Block* filter) {
        const std::uint32_t input = endOf(*filter, Role::Input);
        const std::uint32_t output = endOf(*filter, Role::Output);
        const bool isInputThere = isThere(input);
        if ((isInputThere || isToldTo(input)) && !isThere(output) && !isAt(output, input))
            restart(*filter, joined(befloat(valueAt(input))));
        return isInputThere;
    });
    return isThere(one.way.inputs[0]);
}

void Handover::release() {
    const auto isBack = [this](const Waiting* one) {
        return readModes(_site.session, *one->place->block).actual == CAS;
    };
    // Until those upstream follow: a block that has rested asks for it in its first execution. What
    // lies between still has its value of before until then, and only seems to be there.
    if (!_controllers.empty() || std::ranges::any_of(_waiting, &Waiting::isHeld))
        _site.session.pause(4 * period());
    for (auto next = nextToReturn(); !next.empty(); next = nextToReturn()) {
        await(HANDSHAKE * period(), [&] {
            return std::ranges::count_if(next, [this](Waiting* one) { return bringAlong(*one); }) ==
                   std::ssize(next);
        });
        for (Waiting* const one : next) {
            release(*one->place->block);
            one->isHeld = false;
        }
        if (std::ranges::any_of(_waiting, &Waiting::isHeld))
            await(HANDSHAKE * period(), [&] { return std::ranges::all_of(next, isBack); });
    }
    if (!_waiting.empty())
        releaseControllers(false);
}

/// Each as soon as it can: one above others follows them only then.
void Handover::releaseControllers(bool isLast) {
    const auto canBegin = [this](const Block& one) {
        return !_site.notes.waitsFor(one) ||
               (!isBad(_site.session.read(one.objectOf("IN"))) &&
                (awaitsMeasurement(one) || readModes(_site.session, one).actual == MAN));
    };
    await(HANDSHAKE * period() + (isLast ? RACK_START : RACK_START.zero()), [&] {
        bool haveBegun = true;
        for (const Block& one : _controllers)
            if (!canBegin(one))
                haveBegun = false;
            else if (_site.notes.stateOf(one) != State::Settled)
                release(one);
        return haveBegun;
    });
    for (const Block& one : _controllers) {
        if (!isLast || !_site.notes.waitsFor(one))
            continue;
        const bool goesOnWaiting =
            awaitsMeasurement(one) && !placeOf(one.index)->plan->hasSetpoint();
        tell(one.tag +
             (goesOnWaiting
                  ? " has no measured value to begin at: it waits in Man for another download"
                  : " cannot begin yet: its setpoint follows the measured value"));
        if (!goesOnWaiting)
            release(one);
    }
}

} // namespace hsehost
