#include "download/Cascades.h"

#include "download/Filters.h"
#include "download/Scales.h"
#include <blocks/ModeCalc.h>

namespace hsehost {

using blocks::AUTO, blocks::CAS, blocks::IMAN, blocks::MAN, blocks::OOS, blocks::Role;
using namespace blocks::names;

namespace {

/// Macrocycles that the handshake of a cascade takes, through a splitter and a master.
constexpr int HANDSHAKE = 8;
/// Until a module of the rack that has just been declared has values.
constexpr std::chrono::seconds RACK_START(5);

} // namespace

// --- who waits -----------------------------------------------------------------------------------

/// Whether a block stands where its splitter leaves it while the other one moves. From there the
/// splitter does not find the setpoint that it has had.
bool Cascades::isLeftBySplitter(const Place& place) const {
    return std::ranges::any_of(_diagram.strategy.links, [&](const Strategy::Link& link) {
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

/// Whether a block is at the beginning of another one's way, and hears where that one is. A formula
/// may only read it.
bool Cascades::drives(const Place* driver, const Place* driven, const Way& way) const {
    return way.drivers.contains(driver) && _diagram.hears(*driver, *driven->block);
}

/// A block waits when its cascade gets another source on its way, when it is below a controller
/// that rests, and when it waits since a download that was broken off. A controller that has rested
/// begins anew while nothing follows it, else its output jumps. With the block wait new ones with
/// the same driver, which has to begin where the plant is. The driver waits too if nothing else
/// keeps it in Cas. A discrete cascade has no handshake: its block can follow another source at
/// once, and has to obey.
void Cascades::findWaiting() {
    std::map<const Place*, Way> ways;
    for (const Place& place : _places)
        if (const std::uint16_t input = place.block->type->indexOf(CAS_IN))
            ways.emplace(&place, _diagram.wayTo(place.block->index + input));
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

    for (const auto& [place, way] : ways) {
        // It obeys the ladder, unless that only hands on what one says which hears the block.
        const Way behindLadder = _diagram.wayTo(way.inputs[0], true);
        const auto isFollowed = [&](const Place* driver) {
            return behindLadder.drivers.contains(driver) || drives(driver, place, way);
        };
        const auto isUpset = [&](const Place* driver) {
            return driver->rests() && isFollowed(driver);
        };
        const auto isFedLate = [&](std::uint32_t input) {
            return _diagram.isFedLate(input) &&
                   (std::ranges::count(behindLadder.inputs, input) > 0 ||
                    std::ranges::any_of(_diagram.wayTo(input).drivers, isFollowed));
        };
        if (std::ranges::any_of(way.inputs, isFedLate) ||
            std::ranges::any_of(way.drivers, isUpset) || isWaiting(place))
            add(place);
    }
    for (std::size_t next = 0; next < _waiting.size(); ++next)
        for (const Place* const driver : ways[_waiting[next].place].drivers) {
            if (!drives(driver, _waiting[next].place, _waiting[next].way))
                continue;
            bool keepsCas = false;
            for (const auto& [place, way] : ways)
                if (drives(driver, place, way)) {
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
void Cascades::hold(bool areOthersDue) {
    for (const Place& place : _places) // a download has ended while the filter took a value
        if (isFilter(*place.block->type) && _site.notes.waitsFor(*place.block))
            release(*place.block);
    holdControllers(areOthersDue);
    for (Waiting& one : _waiting)
        if (areOthersDue || one.place->isNew)
            one.isHeld = hold(*one.place->block, CAS | AUTO);
}

/// Has a block wait one mode below the one to which it is to return. Answers whether it does.
bool Cascades::hold(const Block& block, std::uint8_t returnMode) {
    if (const std::uint8_t awaited = _site.notes.waitsFor(block))
        return awaited == returnMode;
    const std::optional<befloat> first = firstSetpointOf(block);
    const std::uint8_t target = readModes(_site.session, block).target;
    if (isWithoutSetpoint(block) ? target == OOS : target != returnMode)
        return false;
    _site.notes.set(block, _diagram.isNew(block.index) ? State::HalfMade : State::Waiting,
                    returnMode,
                    returnMode != AUTO ? befloat{}
                    : first            ? *first
                                       : _site.session.read<befloat>(block.objectOf("SP.VALUE")));
    try {
        writeTarget(_site.session, block, waitingModeOf(returnMode));
        return true;
    } catch (const Refusal&) { // it may not be in that mode
        if (returnMode == AUTO)
            tell(block.tag + " may not wait in Man: its setpoint follows the measured value");
        _site.notes.set(block, State::Settled);
        return false;
    }
}

/// Has the controllers wait that are upstream of blocks which leave their mode, or that begin anew
/// themselves. One that is to be removed waits until then: if the tool dies before that, the next
/// download finds its setpoint in its note.
void Cascades::holdControllers(bool areOthersDue) {
    std::vector<Block> leaving;
    for (const Place& place : _places)
        if (place.isNew || place.setpoint || place.rests() || _site.notes.waitsFor(*place.block) ||
            std::ranges::count(_waiting, &place, &Waiting::place) > 0)
            leaving.push_back(*place.block);
    _controllers.clear();
    for (const Block& block : withUpstream(leaving, false))
        if ((areOthersDue || _diagram.isNew(block.index)) &&
            (_site.notes.waitsFor(block) || losesSetpoint(block)) && hold(block, AUTO) &&
            _diagram.placeOf(block.index))
            _controllers.push_back(block);
}

void Cascades::holdAfterFailure() {
    const auto hasRested = [this](const Block& block) { // as another one wanted its channel
        const blocks::ModeBlock mode = readModes(_site.session, block);
        return mode.actual == OOS && mode.target != OOS;
    };
    std::vector<Block> leaving;
    for (const Block& block : _site.application.blocks())
        if (const Place* const place = _diagram.placeOf(block.index);
            place ? place->rests() : hasRested(block))
            leaving.push_back(block);
    for (const Block& block : withUpstream(leaving, true)) {
        // A controller is listed already when the module has fallen silent meanwhile.
        if (std::ranges::count(_controllers, block.index, &Block::index) == 0) {
            const Place* const place = _diagram.placeOf(block.index);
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
std::vector<Block> Cascades::withUpstream(std::vector<Block> blocks, bool isRefused) const {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> answers; // outputs and inputs
    for (const auto& [line, output, input] : _diagram.strategy.links)
        if (!isRefused && isBackCalculation(input.item.parameter->name))
            answers.emplace_back(_diagram.indexOf(output), _diagram.indexOf(input));
    for (const Block& upper : _site.application.blocks())
        for (const blocks::ParameterName& name : BACK_CALCULATIONS)
            if (const std::uint16_t input = upper.type->indexOf(name);
                input != 0 && (isRefused || !_diagram.placeOf(upper.index)))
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

/// With which it begins if it is a new controller (`Place::setpoint`).
std::optional<befloat> Cascades::firstSetpointOf(const Block& block) const {
    const Place* const place = _diagram.placeOf(block.index);
    return place ? place->setpoint : std::nullopt;
}

/// Whether it is a new controller that begins at its measured value.
bool Cascades::isWithoutSetpoint(const Block& block) const {
    const std::optional<befloat> first = firstSetpointOf(block);
    return first && std::isnan(first->get());
}

/// Whether it is a controller whose own setpoint follows the measured value while the block behind
/// it does not follow the controller. A new one begins in Man, with its first setpoint if any.
bool Cascades::losesSetpoint(const Block& block) const {
    if (isWithoutSetpoint(block))
        return true;
    const bool isNew = _diagram.isNew(block.index);
    const int following = blocks::SP_TRACKS_PV_IN_LO | (isNew ? blocks::SP_TRACKS_PV_IN_MAN : 0);
    const std::uint16_t options = block.type->indexOf(CONTROL_OPTS);
    return options != 0 &&
           (isNew ? firstSetpointOf(block).has_value()
                  : !(readModes(_site.session, block).actual & (IMAN | blocks::LO))) &&
           (_site.session.read<blocks::bits16>(application(block.index + options)) & following);
}

// --- the return ----------------------------------------------------------------------------------

void Cascades::release(const Block& block) {
    const std::uint8_t mode = _site.notes.waitsFor(block);
    if (mode == AUTO && !isFilter(*block.type))
        releaseToAuto(block);
    else if (mode != 0)
        writeTarget(_site.session, block, mode);
    _site.notes.set(block, State::Settled);
}

/// A controller begins with the setpoint of its first execution in Auto: with another one its
/// output jumps. If it is executed in Man once more behind the write, its setpoint is lost. The
/// next try comes right behind such an execution, when there is the most time.
void Cascades::releaseToAuto(const Block& block) {
    const auto valueOf = [&](const char* name) {
        return _site.session.read<befloat>(block.objectOf(name)).get();
    };
    if (std::isnan(_site.notes.setpointOf(block).get())) {
        const std::uint8_t target = _diagram.placeOf(block.index)->plan->target();
        const Buffer measured = _site.session.read(block.objectOf("IN"));
        // A person may have given it one since the last download.
        if (!isBad(measured) &&
            (_diagram.isNew(block.index) || (target & CAS) || valueOf("SP.VALUE") == 0))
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
        await(2 * _diagram.period(), isLost);
        if (!_site.notes.waitsFor(block))
            return; // a person has given it another mode
    }
}

/// A block returns when those that it drives have: until then it tells its own driver little of
/// where they are. Some drive each other, by way of a formula: so those come next that drive the
/// fewest. One that shares a setpoint out begins at the first that asks. So those that have
/// followed none come last, and those at an end of their scale.
std::vector<Cascades::Waiting*> Cascades::nextToReturn() {
    std::map<std::ptrdiff_t, std::vector<Waiting*>> held; // by how many of these they drive
    for (Waiting& one : _waiting)
        if (one.isHeld)
            held[std::ranges::count_if(_waiting, [&](const Waiting& other) {
                return other.isHeld && drives(one.place, other.place, other.way);
            })].push_back(&one);
    std::vector<Waiting*> next = held.empty() ? std::vector<Waiting*>() : held.begin()->second;
    if (std::ranges::count(next, false, &Waiting::isLast) > 0)
        std::erase_if(next, std::mem_fn(&Waiting::isLast));
    return next;
}

/// The blocks between a driver and the one that is to return come to where that is, as the driver
/// does. A filter would still have a value of before, and move the block away. One before a curve
/// comes to where the driver is told to be, which is another value. Answers whether they are there,
/// or will never be, as no driver hears.
bool Cascades::bringAlong(Waiting& one) {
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
            restart(_site, *filter, joined(befloat(valueAt(input))));
        return isInputThere;
    });
    const auto drivesIt = [&](const Place* place) { return drives(place, one.place, one.way); };
    return std::ranges::none_of(one.way.drivers, drivesIt) || isThere(one.way.inputs[0]);
}

void Cascades::release() {
    const auto isBack = [this](const Waiting* one) {
        return readModes(_site.session, *one->place->block).actual == CAS;
    };
    // Until those upstream follow: a block that has rested asks for it in its first execution. What
    // lies between still has its value of before until then, and only seems to be there.
    if (!_controllers.empty() || std::ranges::any_of(_waiting, &Waiting::isHeld))
        _site.session.pause(4 * _diagram.period());
    for (auto next = nextToReturn(); !next.empty(); next = nextToReturn()) {
        await(HANDSHAKE * _diagram.period(), [&] {
            return std::ranges::count_if(next, [this](Waiting* one) { return bringAlong(*one); }) ==
                   std::ssize(next);
        });
        for (Waiting* const one : next) {
            release(*one->place->block);
            one->isHeld = false;
        }
        if (std::ranges::any_of(_waiting, &Waiting::isHeld))
            await(HANDSHAKE * _diagram.period(), [&] { return std::ranges::all_of(next, isBack); });
    }
    if (!_waiting.empty())
        releaseControllers(false);
}

/// Each as soon as it can: one above others follows them only then.
void Cascades::releaseControllers(bool isLast) {
    const auto canBegin = [this](const Block& one) {
        return !_site.notes.waitsFor(one) || (!isBad(_site.session.read(one.objectOf("IN"))) &&
                                              (_site.notes.awaitsMeasurement(one) ||
                                               readModes(_site.session, one).actual == MAN));
    };
    await(HANDSHAKE * _diagram.period() + (isLast ? RACK_START : RACK_START.zero()), [&] {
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
            _site.notes.awaitsMeasurement(one) && !_diagram.placeOf(one.index)->plan->hasSetpoint();
        tell(one.tag +
             (goesOnWaiting
                  ? " has no measured value to begin at: it waits in Man for another download"
                  : " cannot begin yet: its setpoint follows the measured value"));
        if (!goesOnWaiting)
            release(one);
    }
}

} // namespace hsehost
