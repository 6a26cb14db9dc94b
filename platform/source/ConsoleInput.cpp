#include "ConsoleInput.h"

#include <cstring>

namespace {

enum Telnet : std::uint8_t {
    SE = 240,
    BREAK = 243,
    INTERRUPT = 244,
    ERASE_CHARACTER = 247,
    ERASE_LINE = 248,
    SB = 250,
    WILL = 251,
    WONT = 252,
    DO = 253,
    DONT = 254,
    IAC = 255,
};
constexpr std::uint8_t ECHO = 1;
constexpr std::uint8_t BACKSPACE = 8;
constexpr std::uint8_t DELETE = 127;

} // namespace

ConsoleInput::Got ConsoleInput::take(std::uint8_t byte) {
    const Expecting expected = _expecting;
    _expecting = Expecting::Text;
    switch (expected) {
    case Expecting::LineFeed:
        if (byte == '\n' || byte == '\0')
            return Got::Nothing;
        break;
    case Expecting::Command:
        return takeCommand(byte);
    case Expecting::Option:
        return takeOption(byte);
    case Expecting::Subnegotiation:
        _expecting = byte == IAC ? Expecting::SubnegotiationEnd : Expecting::Subnegotiation;
        return Got::Nothing;
    case Expecting::SubnegotiationEnd:
        if (byte != SE)
            _expecting = Expecting::Subnegotiation;
        return Got::Nothing;
    case Expecting::Text:
        break;
    }
    return takeText(byte);
}

ConsoleInput::Got ConsoleInput::takeText(std::uint8_t byte) {
    switch (byte) {
    case IAC:
        _expecting = Expecting::Command;
        return Got::Nothing;
    case '\r':
        _expecting = Expecting::LineFeed;
        return endLine();
    case '\n':
        return endLine();
    case BACKSPACE:
    case DELETE:
        _length -= _length > 0;
        return Got::Nothing;
    case '\t':
        append(' ');
        return Got::Nothing;
    default:
        if (byte >= ' ')
            append(byte);
        return Got::Nothing;
    }
}

ConsoleInput::Got ConsoleInput::takeCommand(std::uint8_t command) {
    switch (command) {
    case SB:
        _expecting = Expecting::Subnegotiation;
        break;
    case WILL:
    case WONT:
    case DO:
    case DONT:
        _command = command;
        _expecting = Expecting::Option;
        break;
    case ERASE_CHARACTER:
        _length -= _length > 0;
        break;
    case BREAK:
    case INTERRUPT:
    case ERASE_LINE:
        _length = 0;
        break;
    case IAC:
        append(IAC);
        break;
    }
    return Got::Nothing;
}

/// Refuses what the peer asks for or offers. Its own refusals and its consent to the echo need no
/// answer, which keeps the two sides from answering each other for ever.
ConsoleInput::Got ConsoleInput::takeOption(std::uint8_t wanted) {
    const bool consent = _command == DO && wanted == ECHO && _hidden;
    if (consent || _command == WONT || _command == DONT)
        return Got::Nothing;
    option(_command == DO ? WONT : DONT, wanted);
    return Got::Request;
}

ConsoleInput::Got ConsoleInput::endLine() {
    const bool fits = _length <= LONGEST_LINE;
    _text[fits ? _length : 0] = '\0';
    _length = 0;
    return fits ? Got::Line : Got::TooLong;
}

void ConsoleInput::append(std::uint8_t byte) {
    if (_length < LONGEST_LINE)
        _text[_length] = static_cast<char>(byte);
    ++_length;
}

std::span<const std::uint8_t> ConsoleInput::option(std::uint8_t command, std::uint8_t option) {
    _answer[0] = IAC;
    _answer[1] = command;
    _answer[2] = option;
    return _answer;
}

std::span<const std::uint8_t> ConsoleInput::hideTyping() {
    _hidden = true;
    return option(WILL, ECHO);
}
std::span<const std::uint8_t> ConsoleInput::showTyping() {
    _hidden = false;
    return option(WONT, ECHO);
}

void ConsoleInput::reset() {
    explicit_bzero(_text, sizeof _text);
    _expecting = Expecting::Text;
    _hidden = false;
    _length = 0;
}
