#include "Settings.h"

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

std::uint32_t checkSumOfStarting(const Strategy::Block& block) {
    std::uint32_t sum = 0;
    for (const Strategy::Setting& setting : block.settings)
        if (groupOf(setting.item) == Group::Starting)
            sum = extended(sum, setting);
    return sum;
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

} // namespace

Settings::Settings(Session& session, Wiring& notes, std::function<void()> stopBlocks,
                   const Strategy::Block& wanted, const Block& block, bool isNew)
    : _session(session), _notes(notes), _stopBlocks(std::move(stopBlocks)), _wanted(wanted),
      _block(block), _isNew(isNew), _before(isNew ? Note{} : notes.noteOf(block.index)) {
    if (_before.resting != 0 && readTarget() == OUT_OF_SERVICE)
        _resting = _before.resting; // the last download was broken off
}

std::uint8_t Settings::readTarget() {
    return _session.read(_block.objectOf("MODE_BLK.TARGET")).at(0);
}

void Settings::writeTarget(std::uint8_t mode) {
    _session.write(_block.objectOf("MODE_BLK.TARGET"), std::array{mode});
}

std::uint32_t Settings::checkSumOfSettled() {
    std::uint32_t sum = 0;
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Settled)
            sum = extended(extended(sum, setting), _session.read(_block.objectOf(setting.item)));
    return sum;
}

bool Settings::areAsBefore() {
    return _before.starting == checkSumOfStarting(_wanted) &&
           _before.settled == checkSumOfSettled() && _before.target == targetOf(_wanted);
}

void Settings::takeOutOfService() {
    _stopBlocks();
    _resting = readTarget();
    Note note = _before;
    note.resting = _resting;
    _notes.note(_block.index, note);
    writeTarget(OUT_OF_SERVICE);
}

/// An input may have a link by now, and a setpoint a cascade.
bool Settings::isLeftToBlock(const Setting& setting, const Refusal& refusal) const {
    return !_isNew && groupOf(setting.item) == Group::Starting &&
           (refusal.is(blocks::WRITE_WRONG_MODE) ||
            (refusal.is(blocks::WRITE_BAD_INDEX) &&
             _notes.sourceOf(_block.objectOf(setting.item).index)));
}

void Settings::write(const Setting& setting) {
    const Variable variable{_block.objectOf(setting.item), setting.item};
    const std::string name = _wanted.tag + "." + nameOf(setting.item);
    if (!_isNew) {
        const Buffer present = _session.read(variable.object);
        if (has(present, setting.value))
            return;
        Buffer next = present;
        std::ranges::copy(setting.value, next.begin());
        tell(name + ": " + textOf(setting.item, present) + " becomes " +
             textOf(setting.item, next));
    }
    try {
        variable.write(_session, setting.value);
    } catch (Refusal& refusal) {
        if (isLeftToBlock(setting, refusal))
            return tell(name + " stays: the block gets it elsewhere now");
        explain(refusal, _session, variable, setting.value);
        if (_isNew || _resting != 0 || !refusal.is(blocks::WRITE_WRONG_MODE) ||
            readTarget() == OUT_OF_SERVICE)
            throw;
        tell(_wanted.tag + " goes out of service for it, and all blocks wait");
        takeOutOfService();
        writeOrExplain(_session, variable, setting.value);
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
            const bool again = order.isUsual || isInFile || _session.read(place).at(0) != WAIT;
            _session.write(place, std::array{WAIT});
            return again ? std::optional(place) : std::nullopt;
        }
    return std::nullopt;
}

void Settings::write() {
    const bool isStarted = !_isNew && _before.starting == checkSumOfStarting(_wanted);
    _isSettled = !_isNew && _before.settled == checkSumOfSettled();
    const std::optional<Object> order = _isNew || _isSettled ? std::nullopt : withholdOrder();
    for (const Setting& setting : _wanted.settings) {
        const Group group = groupOf(setting.item);
        if (group != Group::Mode && !(group == Group::Starting ? isStarted : _isSettled))
            forLine(setting.line, [&] { write(setting); });
    }
    if (order)
        _session.write(*order, std::array{TAKE});
}

/// What was set since the last download stays, unless the file's target has changed.
void Settings::writeMode(const Setting& setting, bool isLast) {
    const Object mode = _block.objectOf(setting.item);
    Buffer value = setting.value;
    if (!_isNew) {
        const Buffer present = _session.read(mode);
        if (!isLast || value[0] == _before.target)
            value[0] = present[0];
        if (value.size() > 1)
            value[1] = present[1]; // the actual mode is the block's
        if (value == present)
            return;
        tell(_wanted.tag + "." + nameOf(setting.item) + ": " + textOf(setting.item, present) +
             " becomes " + textOf(setting.item, value));
    }
    writeOrExplain(_session, {mode, setting.item}, value);
}

void Settings::putBack() {
    if (_resting != 0)
        writeTarget(std::exchange(_resting, 0));
}

void Settings::writeModes() {
    putBack();
    const Setting* last = nullptr;
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Mode)
            last = &setting;
    for (const Setting& setting : _wanted.settings)
        if (groupOf(setting.item) == Group::Mode)
            forLine(setting.line, [&] { writeMode(setting, &setting == last); });
}

void Settings::note() {
    _notes.note(_block.index, {.starting = checkSumOfStarting(_wanted),
                               .settled = _isSettled ? _before.settled : checkSumOfSettled(),
                               .target = targetOf(_wanted)});
}

} // namespace hsehost
