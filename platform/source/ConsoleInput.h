// What a telnet peer sends: its lines, freed of the protocol's own bytes.
//
// The peer edits and echoes its lines itself; every option that it asks for or offers is refused,
// except that the console echoes (which is to say nothing) while a secret is typed. A peer that
// knows nothing of telnet, such as `nc`, sends the same lines without the protocol.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

class ConsoleInput {
public:
    static constexpr std::size_t LONGEST_LINE = 255;

    enum class Got : std::uint8_t {
        Nothing,
        Line,    ///< text() holds it until the next byte is taken
        TooLong, ///< a line of more than LONGEST_LINE characters has ended; it is dropped
        Request, ///< answer() must be sent to the peer
    };
    Got take(std::uint8_t byte);

    char* text() { return _text; }
    std::span<const std::uint8_t> answer() const { return _answer; }

    /// What to send before a secret is typed, and after it.
    std::span<const std::uint8_t> hideTyping();
    std::span<const std::uint8_t> showTyping();

    /// Forgets everything, also what was typed.
    void reset();

private:
    enum class Expecting : std::uint8_t {
        Text,
        LineFeed, ///< of a line that ended in a carriage return already
        Command,
        Option,
        Subnegotiation,
        SubnegotiationEnd,
    };

    Got takeText(std::uint8_t byte);
    Got takeCommand(std::uint8_t command);
    Got takeOption(std::uint8_t option);
    Got endLine();
    void append(std::uint8_t byte);
    std::span<const std::uint8_t> option(std::uint8_t command, std::uint8_t option);

    Expecting _expecting = Expecting::Text;
    std::uint8_t _command = 0; ///< whose option comes next
    bool _hidden = false;
    std::size_t _length = 0; ///< as typed, also beyond the buffer
    char _text[LONGEST_LINE + 1] = {};
    std::uint8_t _answer[3] = {};
};
