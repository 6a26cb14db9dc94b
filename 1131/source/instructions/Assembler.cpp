#include <1131/Assembler.h>

#include <1131/Instructions.h>
#include <bsp/Text.h>

#include <algorithm>
#include <optional>

namespace ladder {
namespace {

constexpr std::string_view SEPARATORS = " \t\r,";

/// Takes the next piece up to one of the delimiters, and the delimiter.
std::string_view takePiece(std::string_view& text, std::string_view delimiters) {
    const std::size_t end = std::min(text.find_first_of(delimiters), text.size());
    const std::string_view piece = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return piece;
}

std::string_view takeWord(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(SEPARATORS), text.size()));
    return takePiece(text, SEPARATORS);
}

std::optional<std::uint16_t> opcodeOf(std::string_view name) {
    for (std::uint16_t opcode = 0; opcode < NUM_OF_OPCODES; ++opcode)
        if (kasOpCodeInfo[opcode].eStatus == OpCodeStatus_Used &&
            name == kasOpCodeInfo[opcode].name)
            return opcode;
    return std::nullopt;
}

/// Adds one instruction; answers what is wrong with it, or nothing.
std::string assembleInstruction(std::string_view text, std::vector<std::uint16_t>& words) {
    const std::string_view name = takeWord(text);
    if (name.empty())
        return {};
    std::optional<std::uint16_t> opcode = opcodeOf(name);
    if (!opcode)
        return "there is no instruction " + std::string(name) +
               "; \"qkrm-ladder instructions\" lists them";
    words.push_back(*opcode);
    std::size_t operands = 0;
    for (std::string_view word = takeWord(text); !word.empty(); word = takeWord(text), ++operands) {
        const auto index = bsp::parseNumber<std::uint16_t>(word);
        if (!index)
            return std::string(name) + ": " + std::string(word) + " is no operand";
        words.push_back(*index);
    }
    if (operands != kasOpCodeInfo[*opcode].words)
        return std::string(name) + " has " + std::to_string(kasOpCodeInfo[*opcode].words) +
               " operands, not " + std::to_string(operands);
    return {};
}

} // namespace

Assembly assemble(std::string_view text) {
    Assembly result;
    for (int line = 1; !text.empty() && result.error.empty(); ++line) {
        std::string_view rest = takePiece(text, "\n");
        rest = takePiece(rest, "#");
        while (!rest.empty() && result.error.empty())
            result.error = assembleInstruction(takePiece(rest, ";"), result.words);
        result.lines.resize(result.words.size(), line);
        if (!result.error.empty())
            result.error = "line " + std::to_string(line) + ": " + result.error;
    }
    return result;
}

} // namespace ladder
