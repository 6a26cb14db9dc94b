// Runs word-code programs given as text on the data areas, without the engine around them.
#pragma once

#include <1131/Assembler.h>
#include <1131/Ladder.h>

#include <gtest/gtest.h>
#include <memory>
#include <string>

namespace ladder {

inline std::vector<be16> wordCode(std::string_view text) {
    Assembly assembly = assemble(text);
    EXPECT_EQ(assembly.error, "");
    return {assembly.words.begin(), assembly.words.end()};
}

class TestProgram {
public:
    explicit TestProgram(std::string_view text) {
        std::vector<be16> words = wordCode(std::string(text) + "; _END");
        EXPECT_FALSE(findFault(words, Form::Downloaded, FIRST_TEMPORARY_BOOL));
        CLadder::Pre_Process_opcode(words, CLadder::activeProgram());
    }

    void scan(std::int32_t delta = 10) {
        _ladder->lScanDelta = delta;
        _ladder->Execute_opcode();
    }
    CLadder& ladder() { return *_ladder; }

private:
    std::unique_ptr<CLadder> _ladder = std::make_unique<CLadder>();
};

/// A bool written as in a timing diagram: "0110" is off, on, on, off.
inline std::uint8_t level(char c) {
    return c == '1' ? BOOL_ON : BOOL_OFF;
}
inline char letter(std::uint8_t value) {
    return value == BOOL_ON ? '1' : value == BOOL_OFF ? '0' : '?';
}

} // namespace ladder
