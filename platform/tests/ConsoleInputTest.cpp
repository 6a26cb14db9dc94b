/*
 * Feeds byte strings to the console's input and compares a transcript of the results with the
 * expected text. The helper read() hands over one byte at a time and writes down whatever take()
 * reports, so that lines, refusals and protocol answers appear in the order in which they arise.
 * The protocol is Telnet, whose commands start with 0xFF.
 */
#include <ConsoleInput.h>
#include <gtest/gtest.h>
#include <string>
#include <string_view>

using namespace std::string_view_literals;

namespace {

/// What comes out of the bytes: each line in brackets, "!" for one too long, and each answer of the
/// console's as it is sent.
std::string read(ConsoleInput& input, std::string_view bytes) {
    std::string result;
    for (const char byte : bytes)
        switch (input.take(static_cast<std::uint8_t>(byte))) {
        case ConsoleInput::Got::Nothing:
            break;
        case ConsoleInput::Got::Line:
            result += "[" + std::string(input.text()) + "]";
            break;
        case ConsoleInput::Got::TooLong:
            result += "!";
            break;
        case ConsoleInput::Got::Request:
            result.append(input.answer().begin(), input.answer().end());
            break;
        }
    return result;
}

TEST(ConsoleInput, ReadsLinesFreeOfTheProtocol) {
    // Strings with a NUL inside need the sv suffix, as they would otherwise end at the NUL. Some
    // literals are split because a hex escape swallows all hex digits after it: "\x03cd" would be
    // one escape.
    struct Case {
        std::string_view what, bytes, expected;
    } cases[] = {
        {"carriage return and line feed", "one\r\ntwo\r\n", "[one][two]"},
        {"carriage return and NUL", "one\r\0two\r\0"sv, "[one][two]"},
        {"line feed alone", "one\ntwo\n", "[one][two]"},
        {"empty lines", "\r\n\r\n\n", "[][][]"},
        {"control characters and NULs",
         "a\0b\x1b\x03\x7f\x07"
         "c\td\n"sv,
         "[ac d]"},
        {"erasing more than there is", "ab\b\b\b\bc\n", "[c]"},
        {"a doubled 0xFF is a character", "a\xFF\xFF\n", "[a\xFF]"},
        {"erase character, erase line",
         "abc\xFF\xF7\nabc\xFF\xF8"
         "d\n",
         "[ab][d]"},
        {"an option in mid-line",
         "ab\xFF\xFD\x03"
         "cd\n",
         "\xFF\xFC\x03[abcd]"},
        {"an offer is declined", "\xFF\xFB\x1F", "\xFF\xFE\x1F"},
        {"refusals need no answer", "\xFF\xFC\x01\xFF\xFE\x01", ""},
        {"a subnegotiation, with line ends and 0xFF inside",
         "a\xFF\xFA\x18\r\n\xFF\xFFxyz\xFF\xF0"
         "b\n",
         "[ab]"},
    };
    // A new input for each case, so that nothing half read gets into the next one.
    for (auto& [what, bytes, expected] : cases) {
        ConsoleInput input;
        EXPECT_EQ(read(input, bytes), expected) << what;
    }
}

TEST(ConsoleInput, DropsALineThatIsTooLong) {
    ConsoleInput input;
    const std::string longest(ConsoleInput::LONGEST_LINE, 'x');
    EXPECT_EQ(read(input, longest + "\n"), "[" + longest + "]");
    EXPECT_EQ(read(input, longest + "x\nnext\n"), "![next]");
    // Characters beyond the limit still count: two too many and two erased leave exactly the
    // longest line, which is accepted.
    EXPECT_EQ(read(input, longest + "xy\b\b\n"), "[" + longest + "]");
}

TEST(ConsoleInput, TakesConsentToTheHiddenEchoWithoutAnswer) {
    ConsoleInput input;
    input.hideTyping();
    // With the typing hidden, DO ECHO only agrees to what the console does already. After
    // showTyping() the same bytes are a fresh request, which is refused with WONT ECHO.
    EXPECT_EQ(read(input, "\xFF\xFD\x01"), "");
    input.showTyping();
    EXPECT_EQ(read(input, "\xFF\xFD\x01"), "\xFF\xFC\x01");
}

} // namespace
