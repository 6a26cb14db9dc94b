#include "download/Rewiring.h"

#include "download/Formula.h"
#include "download/Scales.h"
#include "text/Bindings.h"
#include <APShell/BlockVfd.h>
#include <blocks/names/Logic.h>
#include <tools/TextFile.h>

#include <climits>

namespace hsehost {
namespace {

using tools::forLine;

/// Until another module has sent a value.
constexpr std::chrono::seconds OTHER_MODULE(3);

hse::SHseVcrEntry vcrOf(hse::VcrKind kind, std::uint32_t fdaAddress) {
    return {.VcrType = kind, .FdaAddress = fdaAddress, .VcrUserId = hse::FUNCTION_BLOCK_VFD};
}

bool isRenamed(const Place& place) {
    return place.block->tag != place.wanted->tag;
}

} // namespace

bool runsOn(const Block& leaving) {
    return leaving.type->blockClass != blocks::BlockClass::FBIo;
}

bool hasWaitingFormula(const Place& place) {
    return place.plan && place.plan->hasWaitingFormula();
}

// --- the links that the file wants ---------------------------------------------------------------

/// By the file's device index: in a pair, the ACTIVE may have the one behind it.
std::uint32_t Rewiring::fdaAddressOf(std::uint16_t low) const {
    return static_cast<std::uint32_t>(_strategy.deviceIndex) << 16 | low;
}

void Rewiring::findWires() {
    _wires.clear();
    for (const auto& [line, output, input] : _strategy.links)
        forLine(line, [&] {
            _wires.push_back({.line = line,
                              .link = {.localIndex = _diagram.indexOf(output),
                                       .remoteIndex = _diagram.indexOf(input),
                                       .service = LinkService::Local}});
        });
    for (const auto& [line, output] : _strategy.publications)
        forLine(line, [&] { addPublication(line, output); });
    for (std::size_t i = 0; i < _sources.size(); ++i)
        forLine(_strategy.subscriptions[i].line,
                [&] { addSubscription(_strategy.subscriptions[i], _sources[i]); });
    // Without a local index the link is for all alerts.
    _wires.push_back(
        {.link = {.service = LinkService::Alert},
         .vcr = vcrOf(hse::VcrKind::LocalReportSource, fdaAddressOf(shell::ALERT_OBJECTS.first))});
    for (Wire& wire : _wires)
        wire.isLate = !_wiring.has(wire) && (wire.link.service == LinkService::Publisher ||
                                             _diagram.isOld(inputOf(wire.link)));
    _switchesAtRest = canSwitchAtRest();
}

/// The address follows from the names of device and output, so that nobody takes another value for
/// that of a deleted or renamed block, or of a device that has had the index before. But a renamed
/// output keeps its own until another block gets the name (`endFormerNames`).
void Rewiring::addPublication(int line, const Strategy::End& output) {
    const LinkObject link{.localIndex = _diagram.indexOf(output),
                          .service = LinkService::Publisher};
    std::uint32_t address = _wiring.carrierOf(link).FdaAddress; // 0 for a new block's
    if (address >> 16 != _strategy.deviceIndex) {
        std::uint16_t low =
            sumOfName(_strategy.tag, _places[output.block].wanted->tag + "." + nameOf(output.item));
        while (low == 0 || isTaken(fdaAddressOf(low)) ||
               _ended.contains({fdaAddressOf(low), link.localIndex}))
            ++low;
        address = fdaAddressOf(low);
    }
    _wires.push_back(
        {.line = line, .link = link, .vcr = vcrOf(hse::VcrKind::LocalPublisher, address)});
}

/// Whether another block gets the name by which other modules may know a published output: the one
/// that it has had until now, or the one from which its address follows.
bool Rewiring::losesName(std::uint32_t fdaAddress, std::uint32_t output) const {
    const Place& own = *_diagram.placeOf(output);
    const std::string& former = own.block->tag;
    const std::string name = _application.nameOf(output);
    const std::string item = name.substr(std::min(former.size(), name.size()));
    return std::ranges::any_of(_places, [&](const Place& place) {
        const std::string& tag = place.wanted->tag;
        const bool getsName = !place.block || place.block->tag != tag;
        return &place != &own && getsName &&
               (tag == former ||
                sumOfName(_strategy.tag, tag + item) == static_cast<std::uint16_t>(fdaAddress));
    });
}

/// An output of a leaving block may have the address of the one that follows it: subscribers tell
/// the two by their indexes.
bool Rewiring::isTaken(std::uint32_t fdaAddress) const {
    const auto has = [&](const auto& value) {
        const auto [address, output] = value.first;
        return address == fdaAddress && _diagram.placeOf(output);
    };
    return fdaAddress == fdaAddressOf(shell::ALERT_OBJECTS.first) ||
           std::ranges::any_of(_wiring.published(), has) ||
           std::ranges::count(_wires, fdaAddress,
                              [](const Wire& wire) { return wire.vcr.FdaAddress.get(); }) > 0;
}

/// The blocks that get another tag and other units, and those that compute with them.
std::set<std::uint32_t> Rewiring::withOtherUnits() const {
    std::set<std::uint32_t> blocks;
    for (const Place& place : _places)
        if (place.plan && isRenamed(place) && changesUnits(*place.plan))
            blocks.insert(place.block->index);
    return withDownstream(std::move(blocks), [this](const Wire& wire) {
        return _application.owner(inputOf(wire.link))->type->indexOf(blocks::names::OUT_SCALE) == 0;
    });
}

/// Under another tag and in other units, a number is another value, and no renamed one. But what a
/// controller tells its master (`BKCAL_OUT`) is in the units of its input. Comes before any block
/// gets its new name. The tool that completes a broken download could not tell behind that which
/// names have changed.
void Rewiring::endFormerNames() {
    const std::set<std::uint32_t> others = withOtherUnits();
    const auto isOther = [&](std::uint32_t output) {
        const Place& place = *_diagram.placeOf(output);
        return isRenamed(place) && others.contains(place.block->index) && !isDiscrete(output) &&
               output - place.block->index != place.block->type->indexOf(blocks::names::BKCAL_OUT);
    };
    for (const auto& [value, name] : _wiring.published())
        if (const auto [address, output] = value;
            _diagram.isOld(output) && (losesName(address, output) || isOther(output))) {
            _ended.insert(value);
            _wiring.endPublication(output);
        }
}

/// The publisher has two addresses: the VCR keeps the one that it has.
void Rewiring::addSubscription(const Strategy::Subscription& subscription, const Source& source) {
    const LinkObject link{.localIndex = _diagram.indexOf(subscription.input),
                          .remoteIndex = source.index,
                          .service = LinkService::Subscriber,
                          .staleCountLimit = subscription.staleLimit,
                          .reserved = sumOfName(subscription.device, subscription.output)};
    hse::SHseVcrEntry vcr = vcrOf(hse::VcrKind::LocalSubscriber, source.fdaAddress);
    const hse::IpField present = _wiring.carrierOf(link).RemoteAddress;
    vcr.RemoteAddress = fieldOf(source.addresses[present == fieldOf(source.addresses[1]) ? 1 : 0]);
    _wires.push_back({.line = subscription.line, .link = link, .vcr = vcr});
}

// --- what may not come together ------------------------------------------------------------------

/// Whether an input or output is on or off.
bool Rewiring::isDiscrete(std::uint32_t index) const {
    return _session.read(application(index)).size() == sizeof(blocks::DiscreteStatus);
}

/// Whether all discrete links can change while the blocks stand still: when no analog link and no
/// subscription comes, and each discrete link of the file leads from an old block to an old one
/// that runs after it. One that runs before its source goes by what has been until then, which only
/// an output still tells.
bool Rewiring::canSwitchAtRest() const {
    const auto isNew = [](const Place& place) { return place.isNew || !place.block; };
    const auto startOf = [](const Place& place) { // of several at once, in the file's order
        return std::pair(place.wanted->offset, place.wanted);
    };
    const auto comes = [&](const Strategy::End& input) {
        return isNew(_places[input.block]) || _diagram.isFedLate(_diagram.indexOf(input));
    };
    return std::ranges::none_of(_strategy.subscriptions, comes, &Strategy::Subscription::input) &&
           std::ranges::all_of(_strategy.links, [&](const Strategy::Link& link) {
               const Place &source = _places[link.output.block], &fed = _places[link.input.block];
               if (link.input.item.size() != sizeof(blocks::DiscreteStatus))
                   return !comes(link.input);
               return !isNew(source) && !isNew(fed) &&
                      (drivesOutputs(*source.block->type) || startOf(source) < startOf(fed));
           });
}

/// A latch keeps for good what has meant the opposite for a macrocycle. So what a discrete
/// value means does not change together with its links. Nor does a measured one of a device that
/// gets another one's terminal. Whichever comes first, a motor may start meanwhile: a person
/// has to hold it.
void Rewiring::requireOrder() const {
    if (!_schedule.runs() || _switchesAtRest)
        return;
    std::vector<Block> leaving = _others;
    std::erase_if(leaving, [this](const Block& block) { // what it has led to until then counts
        return runsOn(block) && std::ranges::any_of(_wiring.links(), [&](const auto& link) {
                   return block.has(link.second.localIndex) && _diagram.isOld(inputOf(link.second));
               });
    });
    const std::vector<std::uint32_t> unwanted = _wiring.unwanted(_wires, leaving);
    for (const auto& [index, link] : _wiring.links()) {
        const std::uint32_t input = inputOf(link);
        const bool isLost = std::ranges::count(unwanted, index) != 0;
        const bool changes = isLost || _diagram.isFedLate(input);
        if (input == 0)
            continue;
        for (const Place& place : _places) {
            const std::optional<Block>& block = place.block;
            if (!block || !(changes ? place.plan->changesMeaning : place.plan->inverts) ||
                !(block->has(input) || block->has(link.localIndex)))
                continue;
            const std::uint32_t next = changes ? input : nextConditionBefore(input);
            if (next == 0)
                continue;
            const bool hasOtherDevice =
                place.wanted->channel && isRenamed(place) && !drivesOutputs(*block->type);
            if (isDiscrete(input) || (hasOtherDevice && !isLost && !block->has(input)))
                throw Failure(_application.nameOf(next) + " would " +
                              (isLost ? "lose its source" : "get another source") + ", and " +
                              place.wanted->tag +
                              " other settings for which it rests: put the outputs behind them "
                              "in Man, and download one before the other");
        }
    }
}

/// A discrete input with a late wire, of the gate that has this input or of one upstream; or 0.
/// Until the wire comes, the gates go by what they have.
std::uint32_t Rewiring::nextConditionBefore(std::uint32_t input) const {
    std::vector<const Block*> gates;
    const auto add = [&](std::uint32_t index) {
        const Block* const gate = _application.owner(index);
        if (gate && gate->type->blockClass == blocks::BlockClass::FBFree &&
            std::ranges::count(gates, gate) == 0)
            gates.push_back(gate);
    };
    add(input);
    if (const LinkObject* const source = _wiring.sourceOf(input))
        add(source->localIndex);
    for (std::size_t i = 0; i < gates.size(); ++i) {
        const Block& gate = *gates[i];
        for (const Wire& wire : _wires)
            if (const std::uint32_t next = inputOf(wire.link);
                wire.isLate && gate.has(next) && isDiscrete(next))
                return next;
        for (const auto& [index, link] : _wiring.links())
            if (const std::uint32_t other = inputOf(link); gate.has(other) && isDiscrete(other))
                add(link.localIndex);
    }
    return 0;
}

// --- formulas ------------------------------------------------------------------------------------

/// The place of a waiting formula that has the input or output; or null.
Place* Rewiring::waitingFormulaWith(std::uint32_t index) {
    const auto place = std::ranges::find_if(_places, [index](const Place& one) {
        return hasWaitingFormula(one) && one.block->has(index);
    });
    return place == _places.end() ? nullptr : &*place;
}

/// The blocks that read a value which gets another scale or inversion at rest, and the formulas
/// that drive one. A block that rests since a broken download may have such a value, too.
std::set<std::uint32_t> Rewiring::boundToRest() {
    std::set<std::uint32_t> changed;
    for (const Place& place : _places)
        if (place.plan->changesOutput ||
            (_notes.stateOf(*place.block) == State::Resting && !place.plan->needsRest))
            changed.insert(place.block->index);
    std::set<std::uint32_t> bound = withDownstream(changed, [this](const Wire& wire) {
        return _wiring.has(wire) && !waitingFormulaWith(wire.link.localIndex);
    });
    for (const Wire& wire : _wires)
        if (const Block* const driven = _application.owner(inputOf(wire.link));
            driven && changed.contains(driven->index))
            if (const Place* const formula = waitingFormulaWith(wire.link.localIndex))
                bound.insert(formula->block->index);
    return bound;
}

/// While all blocks stand still, the formulas that get a source only later, and all that are
/// linked with one. Their lines wait as well, unless they are bound to the rest.
std::set<std::uint32_t> Rewiring::lateFormulas() {
    std::set<std::uint32_t> late;
    if (_schedule.runs() || _switchesAtRest)
        return late;
    for (const Wire& wire : _wires)
        if (const Place* const formula = waitingFormulaWith(inputOf(wire.link));
            formula && !_wiring.has(wire))
            late.insert(formula->block->index);
    for (std::size_t known = 0; known != late.size();) {
        known = late.size();
        const std::set<std::uint32_t> downstream = withDownstream(late);
        for (const Place& place : _places)
            if (const std::uint32_t index = place.block->index;
                hasWaitingFormula(place) &&
                (downstream.contains(index) ||
                 std::ranges::any_of(withDownstream({index}),
                                     [&](std::uint32_t fed) { return late.contains(fed); })))
                late.insert(index);
    }
    if (!late.empty())
        for (const std::uint32_t index : boundToRest())
            late.erase(index);
    return late;
}

/// A formula that feeds another one changes first, and computes before the other one changes. Each
/// is stopped while it gets other sources, until it has the lines for them.
void Rewiring::changeFormulas() {
    const std::set<std::uint32_t> late = lateFormulas();
    std::set<const Place*> begun;
    const std::function<void(Place&)> change = [&](Place& place) {
        if (!hasWaitingFormula(place) || late.contains(place.block->index) ||
            !begun.insert(&place).second)
            return;
        bool isFed = false;
        for (const Wire& wire : _wires)
            if (Place* const source = waitingFormulaWith(wire.link.localIndex);
                source && source != &place && place.block->has(inputOf(wire.link))) {
                change(*source);
                isFed = true;
            }
        if (_schedule.runs()) {
            awaitSources(*place.block, isFed);
            for (const Wire& wire : _wires)
                if (wire.isLate && place.block->has(inputOf(wire.link)) && !_wiring.has(wire)) {
                    stopFormula(*place.plan);
                    put(wire);
                }
        }
        writeFormula(*place.written);
    };
    std::ranges::for_each(_places, change);
}

/// Waits until the formula's new sources have given it values, as far as they ever will, and until
/// those that have just changed have computed.
void Rewiring::awaitSources(const Block& formula, bool haveChanged) const {
    const auto isMissing = [&](const Wire& wire) {
        const std::uint32_t input = inputOf(wire.link);
        return wire.isLate && formula.has(input) && isBad(_session.read(application(input)));
    };
    if (haveChanged)
        _session.pause(2 * _diagram.period());
    await(OTHER_MODULE, [&] { return std::ranges::none_of(_wires, isMissing); });
}

/// The blocks, and all that go by them, as far as the wires lead.
std::set<std::uint32_t>
Rewiring::withDownstream(std::set<std::uint32_t> blocks,
                         const std::function<bool(const Wire&)>& leads) const {
    for (std::size_t known = 0; known != blocks.size();) {
        known = blocks.size();
        for (const Wire& wire : _wires) {
            const Block* const source = _application.owner(wire.link.localIndex);
            const Block* const fed = _application.owner(inputOf(wire.link));
            if (source && fed && blocks.contains(source->index) && leads(wire))
                blocks.insert(fed->index);
        }
    }
    return blocks;
}

// --- the change ----------------------------------------------------------------------------------

void Rewiring::put(const Wire& wire) {
    if (wire.line == 0)
        return _wiring.put(wire);
    const std::uint32_t input = inputOf(wire.link);
    if (_diagram.isOld(input) && !_wiring.sourceOf(input))
        tell(_application.nameOf(input) + " gets a source");
    forLine(wire.line, [&] { _wiring.put(wire); });
}

/// While the blocks stand still for a setting, all discrete links change with that, or none. A
/// number from a block that has rested may have another scale now: if its link has to go, it goes
/// before the blocks run. A waiting formula keeps the source if only the terminal changes.
void Rewiring::changeBeforeStart() {
    const bool areDiscreteDue = !_schedule.runs() && _switchesAtRest;
    for (const Wire& wire : _wires)
        if (areDiscreteDue && wire.isLate && inputOf(wire.link) != 0)
            put(wire);
    _wiring.keepOnly(_wires, _others, [&](const LinkObject& link) {
        const auto isOfRested = [&](const Place& place) {
            return place.block->has(link.localIndex) &&
                   _notes.stateOf(*place.block) == State::Resting &&
                   (place.plan->changesOutput || !waitingFormulaWith(inputOf(link)));
        };
        const std::uint32_t input = inputOf(link);
        return _application.owner(input) && isDiscrete(input)
                   ? areDiscreteDue
                   : std::ranges::any_of(_places, isOfRested);
    });
    for (Place& place : _places)
        if (areDiscreteDue)
            writeInputs(*place.written);
}

/// Whether an input is one of a gate that asks how many of its conditions are on.
bool Rewiring::isCounted(std::uint32_t input) const {
    const Block* const gate = _application.owner(input);
    const std::uint16_t type = gate ? gate->type->indexOf(blocks::names::COMB_TYPE) : 0;
    return type != 0 && _session.read(application(gate->index + type)).at(0) > 1;
}

/// What a block misses for a moment when the wire comes: nothing (0), a source that goes (1),
/// or one that comes to another of its inputs (2). For a gate that counts, whether it would have
/// a source twice (1). The wire with the least comes first.
int Rewiring::lossBy(const Wire& wire, const std::vector<const Wire*>& due, bool areCounted) const {
    const std::uint32_t input = inputOf(wire.link);
    const Block& block = *_application.owner(input);
    const auto isToOther = [&](const LinkObject& source, const LinkObject& link) {
        return sourceIn(link) == sourceIn(source) && inputOf(link) != input &&
               block.has(inputOf(link));
    };
    const auto hasTwice = [&](const LinkObject& source) {
        return std::ranges::any_of(_wiring.links(), [&](const auto& present) {
            return isToOther(source, present.second);
        });
    };
    if (areCounted)
        return hasTwice(wire.link) ? 1 : 0;
    const LinkObject* const leaving = _wiring.sourceOf(input);
    if (!leaving || hasTwice(*leaving))
        return 0;
    const auto bringsIt = [&](const Wire* other) { return isToOther(*leaving, other->link); };
    return std::ranges::any_of(due, bringsIt) ? 2 : 1;
}

void Rewiring::putOneByOne(std::vector<const Wire*>& due) {
    while (!due.empty()) { // one block after the other
        const std::uint32_t first = inputOf(due.front()->link);
        const Block& block = *_application.owner(first);
        const bool areCounted = isCounted(first);
        const auto next = std::ranges::min_element(due, {}, [&](const Wire* wire) {
            return block.has(inputOf(wire->link)) ? lossBy(*wire, due, areCounted) : INT_MAX;
        });
        put(**next);
        due.erase(next);
    }
}

/// Links that go, go first: of two contactors only one may be on. But a block that also gets
/// sources keeps the old ones until these have come. With the old and the new conditions together,
/// a gate shows what it has shown or will show; with fewer, it may start a motor that neither file
/// starts. Only a gate that counts its conditions loses the old ones first.
///
/// A formula gets its lines after its new sources, and before old ones go. What it is to drive is
/// linked after that, unless another block only comes between the two.
void Rewiring::changeSources() {
    for (Place& place : _places)
        if (place.isNew)
            note(*place.written);
    std::vector<const Wire*> due;
    for (const Wire& wire : _wires)
        if (const std::uint32_t input = inputOf(wire.link);
            input != 0 && wire.isLate && !_wiring.has(wire) &&
            !(waitingFormulaWith(input) && _wiring.sourceOf(input)))
            due.push_back(&wire);
    _wiring.keepOnly(_wires, _others, [&](const LinkObject& link) {
        const Block* const block = _application.owner(inputOf(link));
        const auto isOfBlock = [block](const Wire* wire) {
            return block && block->has(inputOf(wire->link));
        };
        return !waitingFormulaWith(inputOf(link)) &&
               (std::ranges::none_of(due, isOfBlock) || isCounted(inputOf(link)));
    });
    std::set<std::uint32_t> downstream;
    for (const Place& place : _places)
        if (hasWaitingFormula(place))
            downstream.insert(place.block->index);
    downstream = withDownstream(downstream);
    const auto followsFormula = [&](const Wire* wire) {
        const std::uint32_t input = inputOf(wire->link);
        const Block* const source = _application.owner(wire->link.localIndex);
        if (!source || !downstream.contains(source->index) || waitingFormulaWith(input))
            return false;
        const LinkObject* const present = _wiring.sourceOf(input);
        const Block* const before = present ? _application.owner(present->localIndex) : nullptr;
        return !before || !downstream.contains(before->index) ||
               !withDownstream({before->index}).contains(source->index);
    };
    const auto first = std::ranges::stable_partition(due, std::not_fn(followsFormula)).begin();
    std::vector<const Wire*> last(first, due.end());
    due.erase(first, due.end());
    putOneByOne(due);
    changeFormulas();
    if (!last.empty())
        _session.pause(2 * _diagram.period());
    putOneByOne(last);
    _wiring.keepOnly(_wires, _others);
    for (Place& place : _places)
        writeInputs(*place.written);
    publish();
}

/// Other modules go by a value as soon as it is published. One that they have not had waits until
/// its block has computed with all that has changed.
void Rewiring::publish() {
    const auto isDue = [this](const Wire& wire) { return wire.isLate && !_wiring.has(wire); };
    if (std::ranges::any_of(_wires, isDue))
        _session.pause(2 * _diagram.period());
    for (const Wire& wire : _wires)
        if (isDue(wire))
            put(wire);
}

} // namespace hsehost
