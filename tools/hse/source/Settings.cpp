#include "Settings.h"

#include "Channels.h"
#include "Refusals.h"
#include "Report.h"
#include <Platform/Crc.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Transfer.h>
#include <tools/TextFile.h>

namespace hsehost {
namespace {

using tools::forLine;

/// A parameter by which a block takes its other settings into use, all at once.
struct Order {
    blocks::ParameterName parameter;
    bool isUsual; ///< else only a block that has been given it before gets it again
};
constexpr Order ORDERS[] = {{blocks::names::ON_APPLY, true}, {blocks::names::OP_CMD_FMTH, false}};
enum OrderValue : std::uint8_t { WAIT = 0, TAKE = 1 };

enum class Group { Settled, Starting, Mode };

Group groupOf(const Item& item) {
    constexpr std::uint8_t TARGET = 1;
    const blocks::Parameter& parameter = *item.parameter;
    if (parameter.name == blocks::names::MODE_BLK && item.element <= TARGET)
        return Group::Mode;
    const bool isOrder = std::ranges::count(ORDERS, parameter.name, &Order::parameter) > 0;
    return parameter.isStatic && !isOrder ? Group::Settled : Group::Starting;
}

std::uint32_t extended(std::uint32_t checkSum, Bytes bytes) {
    return crc32_buffer_update(bytes.data(), bytes.size(), checkSum);
}

std::uint32_t extended(std::uint32_t checkSum, const Strategy::Setting& setting) {
    const auto& [parameter, relativeIndex, element, ordinal] = setting.item;
    const std::array<std::uint8_t, 1> elements{element};
    return extended(checkSum, joined(be16(relativeIndex), be16(ordinal), elements, setting.value));
}

template <typename IsMeant>
std::uint32_t checkSumOf(const Strategy::Block& block, IsMeant isMeant) {
    std::uint32_t sum = 0;
    for (const Strategy::Setting& setting : block.settings)
        if (isMeant(setting.item))
            sum = extended(sum, setting);
    return sum;
}

std::uint32_t checkSumOfStarting(const Strategy::Block& block) {
    return checkSumOf(block, [](const Item& item) { return groupOf(item) == Group::Starting; });
}
std::uint32_t checkSumOfLines(const Strategy::Block& block) {
    return checkSumOf(block, [](const Item&) { return true; });
}
/// The starting values of one parameter have a note of their own beside the one for all.
std::uint32_t checkSumOfStarting(const Strategy::Block& block, const Item& item) {
    return checkSumOf(block, [&](const Item& one) {
        return one.parameter == item.parameter && one.ordinal == item.ordinal;
    });
}

/// In the note about a parameter's lines. The module would take one without it for a link of the
/// parameter that leaves the device, and refuse another.
constexpr std::uint32_t IS_NO_LINK = 1 << 16;

/// Where the note about all lines of a block lies: at the counter of its changes. It also tells the
/// millisecond behind the one in which the block starts.
std::uint32_t placeOfLines(const Block& block) {
    return block.objectOf("ST_REV").index;
}

/// The target mode that the file gives the block last, or 0.
std::uint8_t targetOf(const Strategy::Block& block) {
    std::uint8_t target = 0;
    for (const Strategy::Setting& setting : block.settings)
        if (groupOf(setting.item) == Group::Mode)
            target = setting.value[0];
    return target;
}

/// Of an array, the file may give the first elements.
bool has(Bytes present, const Buffer& value) {
    return present.size() >= value.size() && std::ranges::equal(present.first(value.size()), value);
}

constexpr std::uint8_t OUT_OF_SERVICE = InvBitString(blocks::OOS);
constexpr std::uint8_t IN_CASCADE = blocks::InvBitString(blocks::CAS | blocks::AUTO);

} // namespace

bool hadLines(const Wiring& notes, const Strategy::Block& wanted, const Block& block) {
    const Note note = notes.noteOf(placeOfLines(block));
    return note == Note{} || note.starting == checkSumOfLines(wanted);
}

std::optional<std::uint32_t> offsetBefore(const Wiring& notes, const Block& block) {
    const std::uint32_t next = notes.noteOf(placeOfLines(block)).settled;
    return next == 0 ? std::nullopt : std::optional(next - 1);
}

bool isWaiting(const Note& note, std::uint8_t target) {
    return note.resting == IN_CASCADE && target == InvBitString(blocks::AUTO);
}

void rest(const Site& site, const Block& block) {
    site.announce();
    site.stopBlocks();
    Note note = site.notes.noteOf(block.index);
    const std::uint8_t target = site.session.read(block.objectOf("MODE_BLK.TARGET")).at(0);
    if (target == OUT_OF_SERVICE)
        return;
    if (!isWaiting(note, target))
        note.resting = target;
    site.notes.note(block.index, note);
    site.journal.writeTarget(block, OUT_OF_SERVICE);
}

Settings::Settings(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew)
    : _site(site), _wanted(wanted), _block(block), _isNew(isNew),
      _before(isNew ? Note{} : site.notes.noteOf(block.index)) {}

std::uint8_t Settings::readTarget() {
    return _site.session.read(_block.objectOf("MODE_BLK.TARGET")).at(0);
}

std::uint32_t Settings::checkSumOfSettled() {
    std::uint32_t sum = 0;
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Settled)
            sum =
                extended(extended(sum, setting), _site.session.read(_block.objectOf(setting.item)));
    return sum;
}

/// Whether the last download has given the block that starting value.
bool Settings::isStarted(const Setting& setting) const {
    const Note note = _site.notes.noteOf(_block.objectOf(setting.item).index);
    return !_isNew && (_before.starting == checkSumOfStarting(_wanted) ||
                       note.starting == checkSumOfStarting(_wanted, setting.item));
}

/// An input may have a link by now, and a setpoint a cascade.
bool Settings::isLeftToBlock(const Setting& setting, const Refusal& refusal) const {
    return !_isNew && groupOf(setting.item) == Group::Starting &&
           (refusal.is(blocks::WRITE_WRONG_MODE) ||
            (refusal.is(blocks::WRITE_BAD_INDEX) &&
             _site.notes.sourceOf(_block.objectOf(setting.item).index)));
}

/// Whether the module may take the value now, as blocks have made way for it.
bool Settings::canGiveWay(const Setting& setting, const Refusal& refusal) {
    if (refusal.is(blocks::WRITE_BAD_INDEX) && isBinding(setting.item))
        return _site.makeWay(_block, answered<be16>(setting.value));
    if (_isNew || !refusal.is(blocks::WRITE_WRONG_MODE) || readTarget() == OUT_OF_SERVICE)
        return false;
    tell(_wanted.tag + " goes out of service for it, and all blocks wait");
    rest(_site, _block);
    return true;
}

/// A new block goes when all is taken back, but only behind the others: these need their channels.
void Settings::send(const Variable& variable, const Buffer& value) {
    if (_isNew && !isBinding(*variable.item))
        variable.write(_site.session, value);
    else
        _site.journal.write(_block, variable, value);
}

void Settings::write(const Setting& setting) {
    const Variable variable{_block.objectOf(setting.item), setting.item};
    const std::string name = _wanted.tag + "." + nameOf(setting.item);
    if (!_isNew) {
        const Buffer present = _site.session.read(variable.object);
        if (has(present, setting.value))
            return;
        Buffer next = present;
        std::ranges::copy(setting.value, next.begin());
        tell(name + ": " + textOf(setting.item, present) + " becomes " +
             textOf(setting.item, next));
    }
    if (isBinding(setting.item) || declaresModules(setting.item))
        _site.announce();
    for (;;)
        try {
            return send(variable, setting.value);
        } catch (Refusal& refusal) {
            if (isLeftToBlock(setting, refusal))
                return tell(name + " stays: the block gets it elsewhere now");
            if (canGiveWay(setting, refusal))
                continue;
            explain(refusal, _site.session, variable, setting.value);
            throw;
        }
}

/// Answers the order's place if the block has to get it again when it has its settings.
std::optional<Object> Settings::withholdOrder() {
    for (const Order& order : ORDERS)
        if (const std::uint16_t index = _block.type->indexOf(order.parameter)) {
            const Object place = application(_block.index + index);
            const bool isInFile = std::ranges::any_of(_wanted.settings, [&](const Setting& one) {
                return one.item.parameter->name == order.parameter && one.value[0] == TAKE;
            });
            const bool isTaken = _site.session.read(place).at(0) != WAIT;
            _site.journal.add([&session = _site.session, place, isTaken] {
                if (isTaken)
                    session.write(place, std::array{TAKE});
            });
            _site.session.write(place, std::array{WAIT});
            return order.isUsual || isInFile || isTaken ? std::optional(place) : std::nullopt;
        }
    return std::nullopt;
}

void Settings::write() {
    _isSettled = !_isNew && _before.settled == checkSumOfSettled();
    const std::optional<Object> order = _isNew || _isSettled ? std::nullopt : withholdOrder();
    for (const Setting& setting : _wanted.settings) {
        const Group group = groupOf(setting.item);
        if (group != Group::Mode && !(group == Group::Starting ? isStarted(setting) : _isSettled))
            forLine(setting.line, [&] { write(setting); });
    }
    if (!order)
        return;
    _site.journal.add(
        [&session = _site.session, order] { session.write(*order, std::array{WAIT}); });
    _site.session.write(*order, std::array{TAKE});
}

void Settings::succeed(const Block& before) {
    const Note note = _site.notes.noteOf(before.index);
    for (const Setting& setting : _wanted.settings) {
        const blocks::Parameter* const parameter = before.type->find(setting.item.relativeIndex);
        if (groupOf(setting.item) != Group::Starting || !parameter ||
            parameter->name != setting.item.parameter->name)
            continue;
        const Object place = before.objectOf(setting.item);
        const bool isSameLine =
            note.starting == checkSumOfStarting(_wanted) ||
            _site.notes.noteOf(place.index).starting == checkSumOfStarting(_wanted, setting.item);
        try {
            if (isSameLine)
                _site.session.write(_block.objectOf(setting.item), _site.session.read(place));
        } catch (const Refusal&) { // the types differ there: the file's value stays
        }
    }
    const std::uint8_t present = _site.session.read(before.objectOf("MODE_BLK.TARGET")).at(0);
    const bool rests = present == OUT_OF_SERVICE && note.resting != 0;
    const std::uint8_t target = rests || isWaiting(note, present) ? note.resting : present;
    if (note.target == targetOf(_wanted) &&
        (blocks::InvBitString(target) & ~_block.type->modes) == 0)
        _inherited = target;
}

/// What was set since the last download stays, unless the file's target has changed.
void Settings::writeMode(const Setting& setting, bool isLast) {
    const Variable mode{_block.objectOf(setting.item), setting.item};
    Buffer value = setting.value;
    if (isLast && _inherited)
        value[0] = *_inherited;
    if (!_isNew) {
        const Buffer present = _site.session.read(mode.object);
        if (!isLast || value[0] == _before.target)
            value[0] = present[0];
        if (value.size() > 1)
            value[1] = present[1]; // the actual mode is the block's
        if (value == present)
            return;
        tell(_wanted.tag + "." + nameOf(setting.item) + ": " + textOf(setting.item, present) +
             " becomes " + textOf(setting.item, value));
    }
    try {
        send(mode, value);
    } catch (Refusal& refusal) {
        explain(refusal, _site.session, mode, value);
        throw;
    }
}

/// A block that rests for its settings gets its mode back, unless a person has given it another.
void Settings::writeModes() {
    const std::uint8_t resting = _site.notes.noteOf(_block.index).resting;
    if (!_isNew && resting != 0 && readTarget() == OUT_OF_SERVICE)
        _site.journal.writeTarget(_block, resting);
    const Setting* last = nullptr;
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Mode)
            last = &setting;
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Mode)
            forLine(setting.line, [&] { writeMode(setting, &setting == last); });
}

void Settings::note() {
    std::map<std::uint32_t, Note> notes{{placeOfLines(_block),
                                         {.starting = checkSumOfLines(_wanted),
                                          .settled = _wanted.offset ? *_wanted.offset + 1 : 0}}};
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Starting)
            notes[_block.objectOf(setting.item).index] = {
                .starting = checkSumOfStarting(_wanted, setting.item), .settled = IS_NO_LINK};
    for (std::uint32_t place = _block.index + 1u; _block.has(place); ++place)
        _site.notes.note(place, notes[place]);
    _site.notes.note(_block.index, {.starting = checkSumOfStarting(_wanted),
                                    .settled = _isSettled ? _before.settled : checkSumOfSettled(),
                                    .target = targetOf(_wanted)});
}

} // namespace hsehost
