// The tokens of a line of the FMTH block's language.
#pragma once

#include "calculation/Formula.h"

#include <string_view>

namespace blocks::formula {

/// Beside these, the characters = + - * / ^ ( ) ; > < stand for themselves.
enum TokenKind : char {
    END_OF_LINE = '\n',
    CONTINUATION = '#',
    NUMBER = '0',
    OPERAND = 'x', ///< a variable or a constant
    FUNCTION = 'f',
    STATUS_TEST = 's',
    NEVER_WRITTEN = '\0', ///< all that such a line holds
};

struct Token {
    char kind;
    Step step{}; ///< what a number or a word stands for
};

/// A word is the longest one that fits, whatever follows it: AA25 is AA2 and 5.
class Words {
public:
    explicit Words(const Line& line) : _rest(line.view().substr(0, line.view().find('\0'))) {}

    /// An unknown word ends the line.
    Token next();
    ErrorCode error() const { return _error; }
    /// Begins with the unknown word, if there is one.
    std::string_view rest() const { return _rest; }

private:
    Token number();
    Token word();

    std::string_view _rest;
    ErrorCode _error = NO_ERROR;
};

} // namespace blocks::formula
