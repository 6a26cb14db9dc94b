#include "HartModule.h"

#include "Bytes.h"

#include <algorithm>

namespace backplane {
namespace {

enum Offset : std::uint8_t { PAGE = 0, FUNCTION = 1, PORT = 2 };

/// The page of the module, and the first of the eight pages of each kind.
enum Page : std::uint8_t { MODULE = 0, LOOP = 1, BURST = 9, COMMAND = 18 };

enum Function : std::uint8_t {
    STATUS = 0,
    FRAME = 1,
    VARIABLES = 4, ///< of the module's page: the loops with a device
    CURRENT = 0x3C,
    MESSAGE = 0x43,
    IDENTITY = 0x63,
    CODES = 0x99,
    SAFE_BEHAVIOUR = 0xA3,
};

enum CommandStatus : std::uint8_t { WAITING = 1, IN_PROGRESS = 2, ANSWERED = 3 };

constexpr std::uint8_t GOOD = 0x80, UNKNOWN_VARIABLE = 0x04, OUT_OF_SERVICE = 0x1C;
constexpr std::uint8_t NO_VARIABLE = 0xFF;
constexpr std::uint16_t MILLIAMPERE = 1211;

template <typename Bytes>
std::uint8_t* putBytes(std::uint8_t* to, const Bytes& bytes) {
    return std::ranges::copy(bytes, to).out;
}

std::uint8_t* putVariable(std::uint8_t* to, const HartVariable& variable) {
    to = putFloat(to, variable.value);
    *to++ = variable.status;
    return putWord(to, variable.unit);
}

std::uint8_t* putVariables(std::uint8_t* to, const HartLoop& loop) {
    for (const std::uint8_t code : loop.codes) {
        const HartVariable* found = loop.attached ? loop.device.variable(code) : nullptr;
        const bool wanted = loop.attached && code != NO_VARIABLE;
        to = putVariable(
            to,
            found ? *found : HartVariable{.status = wanted ? UNKNOWN_VARIABLE : OUT_OF_SERVICE});
    }
    return to;
}

std::uint8_t* putIdentity(std::uint8_t* to, const HartDevice& device) {
    to = putBytes(to, device.tag);
    to = putFloat(putFloat(to, device.lowerRange), device.upperRange);
    *to++ = device.protocolRevision;
    to = putWord(putWord(putWord(to, device.manufacturer), device.distributor), device.deviceType);
    to = std::fill_n(to, 4, 0);
    return putBytes(to, std::array{device.softwareRevision, device.deviceRevision, device.profile});
}

/// Four records that tell nothing but their own number.
std::uint8_t* putBurstRecords(std::uint8_t* to) {
    for (std::uint8_t number = 1; number <= 4; ++number) {
        *to++ = number;
        to = std::fill_n(to, 31, 0);
    }
    return to;
}

/// A device needs some looks at the status to answer. Its answer is the frame with the delimiter of
/// an acknowledgement.
std::uint8_t* putCommandStatus(std::uint8_t* to, HartLoop& loop) {
    constexpr std::uint8_t LONG_ADDRESS = 0x80, ACKNOWLEDGE = 0x06;
    const bool works = loop.commandStatus == IN_PROGRESS && loop.attached && !loop.mute;
    if (works && loop.looksUntilAnswer-- == 0)
        loop.commandStatus = ANSWERED;
    *to++ = loop.commandStatus;
    if (loop.commandStatus != ANSWERED)
        return to;
    std::uint8_t* end = putBytes(to, loop.frame);
    *to = (*to & LONG_ADDRESS) | ACKNOWLEDGE;
    return end;
}

std::uint8_t* putFunction(std::uint8_t* to, const HartLoop& loop, std::uint8_t function) {
    switch (function) {
    case STATUS:
        return putVariables(putBytes(to, std::array{loop.commandStatus, loop.identityChanges,
                                                    loop.messageChanges, loop.updates}),
                            loop);
    case VARIABLES:
        return putVariables(to, loop);
    case CURRENT:
        return putVariable(to, {.value = loop.milliampere, .unit = MILLIAMPERE, .status = GOOD});
    case MESSAGE:
        return putBytes(to, loop.device.message);
    case IDENTITY:
        return putIdentity(to, loop.device);
    case CODES:
        return putBytes(to, loop.codes);
    case SAFE_BEHAVIOUR:
        return putBytes(to, std::array{loop.safeBehaviour});
    default:
        return to;
    }
}

} // namespace

HartDevice::Text HartDevice::text(std::string_view letters) {
    Text padded;
    padded.fill(' ');
    letters.copy(padded.data(), padded.size());
    return padded;
}

const HartVariable* HartDevice::variable(std::uint8_t code) const {
    const auto known = std::span(variables).first(std::min<std::size_t>(count, variables.size()));
    const auto found = std::ranges::find(known, code, &HartVariable::code);
    return found == known.end() ? nullptr : &*found;
}

bool HartDevice::set(const HartVariable& next) {
    const HartVariable* known = variable(next.code);
    if (!known && count >= variables.size())
        return false;
    variables[known ? known - variables.data() : count++] = next;
    return true;
}

void HartLoop::attach(const HartDevice& next) {
    identityChanges += !attached || static_cast<const HartIdentity&>(device) != next;
    messageChanges += !attached || device.message != next.message;
    device = next;
    attached = true;
}

void HartModule::powerOn() {
    for (HartLoop& loop : loops)
        loop.codes.fill(NO_VARIABLE);
}

HartLoop* HartModule::loopOf(std::uint8_t first) {
    const auto number = static_cast<std::uint8_t>(_page - first);
    return number < loops.size() ? &loops[number] : nullptr;
}

std::uint8_t HartModule::read(std::uint8_t offset) {
    if (offset != PORT)
        return 0;
    if (_moved == 0)
        _length = static_cast<std::uint16_t>(compose(_stream.data()) - _stream.data());
    return _moved < std::min<std::size_t>(_length, _stream.size()) ? _stream[_moved++] : 0;
}

void HartModule::write(std::uint8_t offset, std::uint8_t value, bool outputs) {
    if (offset == PAGE) {
        _page = value;
    } else if (offset == FUNCTION) {
        _function = value;
        _moved = _length = 0;
    } else if (offset == PORT && _moved < _stream.size()) {
        _stream[_moved++] = value;
        take(outputs);
    }
}

/// Fills the stream of the selected function, and answers its end.
std::uint8_t* HartModule::compose(std::uint8_t* stream) {
    if (HartLoop* loop = loopOf(LOOP)) {
        loop->updates += _function == STATUS && loop->attached && !loop->mute;
        return putFunction(stream, *loop, _function);
    }
    if (loopOf(BURST) && _function == STATUS)
        return putBurstRecords(stream);
    if (HartLoop* loop = loopOf(COMMAND); loop && _function == STATUS)
        return putCommandStatus(stream, *loop);
    if (_page != MODULE || _function != VARIABLES)
        return stream;
    *stream = 0;
    for (std::size_t number = 0; number < loops.size(); ++number)
        *stream |= static_cast<std::uint8_t>(loops[number].attached << number);
    return stream + 1;
}

/// What is written takes force with its last byte.
void HartModule::take(bool outputs) {
    const auto ends = [&](Function function, std::size_t length) {
        return _function == function && _moved == length;
    };
    if (HartLoop* loop = loopOf(LOOP)) {
        if (outputs && ends(CURRENT, sizeof(float)))
            loop->milliampere = floatAt(_stream.data());
        else if (ends(CODES, loop->codes.size()))
            std::copy_n(_stream.begin(), _moved, loop->codes.begin());
        else if (ends(SAFE_BEHAVIOUR, 1))
            loop->safeBehaviour = _stream[0];
    } else if ((loop = loopOf(COMMAND))) {
        if (ends(FRAME, loop->frame.size())) {
            std::copy_n(_stream.begin(), _moved, loop->frame.begin());
            ++loop->frames;
        } else if (ends(STATUS, 1)) {
            loop->commandStatus = _stream[0] == WAITING ? std::uint8_t{IN_PROGRESS} : _stream[0];
            loop->looksUntilAnswer = 1;
        }
    }
}

} // namespace backplane
