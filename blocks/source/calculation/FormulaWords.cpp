/*
 * Cuts a formula line into tokens from its head onwards. Each call of next() takes one token off
 * the front of `_rest` and hands digits to number() and letters to word(). An unknown word stays
 * at the head of `_rest` and leaves its code in `_error`, so the two free functions at the end can
 * first find its column and then walk there again to quote it.
 */
#include "calculation/FormulaWords.h"

#include <blocks/FormulaLine.h>

#include <cmath>
#include <numbers>
#include <string>

namespace blocks::formula {

namespace {

using enum Operation;

constexpr Token constant(float value) {
    return {OPERAND, {.operation = Number, .number = value}};
}
// `index` counts from 0, while the names in a formula count from 1.
constexpr Token load(Bank bank, int index = 0) {
    return {OPERAND, {.operation = Load, .variable = {bank, static_cast<std::uint8_t>(index)}}};
}

// Tried from top to bottom by prefix, and case matters: good is a test, GOOD a constant. No entry
// begins with another one; a new word that did would have to stand before the shorter one.
constexpr std::pair<std::string_view, Token> WORDS[] = {
    {"abs", {FUNCTION, {Abs}}},
    {"acos", {FUNCTION, {Acos}}},
    {"and", {FUNCTION, {And}}},
    {"asin", {FUNCTION, {Asin}}},
    {"ceil", {FUNCTION, {Ceil}}},
    {"cos", {FUNCTION, {Cos}}},
    {"exp", {FUNCTION, {Exp}}},
    {"floor", {FUNCTION, {Floor}}},
    {"if", {FUNCTION, {If}}},
    {"log", {FUNCTION, {Log}}},
    {"or", {FUNCTION, {Or}}},
    {"round", {FUNCTION, {Round}}},
    {"sin", {FUNCTION, {Sin}}},
    {"tan", {FUNCTION, {Tan}}},
    {"bad", {STATUS_TEST, {IsBad}}},
    {"good", {STATUS_TEST, {IsGood}}},
    {"uob", {STATUS_TEST, {IsNotGood}}},
    {"uog", {STATUS_TEST, {IsNotBad}}},
    {"BAD", constant(0)},
    {"UNC", constant(UNCERTAIN)},
    {"GOOD", constant(GOOD)},
    {"E", constant(std::numbers::e_v<float>)},
    {"PI", constant(std::numbers::pi_v<float>)},
    {"MC", load(Bank::MC)},
};

/// Variables are numbered from 1; an S behind the number names the status.
struct Series {
    std::string_view letters;
    int count;
    Bank value;
    Bank status; ///< the same where they have none
};
constexpr Series SERIES[] = {
    {"AI", 10, Bank::AI, Bank::AIS}, {"DI", 4, Bank::DI, Bank::DIS}, {"AO", 2, Bank::AO, Bank::AOS},
    {"DO", 2, Bank::DO, Bank::DOS},  {"AA", 20, Bank::AA, Bank::AA}, {"DA", 10, Bank::DA, Bank::DA},
};

/// They stand for themselves, and end a word.
constexpr std::string_view SIGNS = "=+-*/^();><#";

bool startsWithDigit(std::string_view text) {
    return !text.empty() && text[0] >= '0' && text[0] <= '9';
}

// Changes the text only when the prefix is there, so a failed try costs nothing.
bool takePrefix(std::string_view& text, std::string_view prefix) {
    const bool found = text.starts_with(prefix);
    if (found)
        text.remove_prefix(prefix.size());
    return found;
}

/// The longest number from 1 to `highest` at the head of the text, or 0.
int takeNumber(std::string_view& text, int highest) {
    int number = 0;
    for (; startsWithDigit(text); text.remove_prefix(1)) {
        const int longer = number * 10 + text[0] - '0';
        // Stops before the digit that would exceed the limit: with `highest` 20, "25" gives 2 and
        // leaves "5". A leading 0 is not taken, so "0" gives 0.
        if (longer == 0 || longer > highest)
            break;
        number = longer;
    }
    return number;
}

} // namespace

Token Words::number() {
    float value = 0;
    // Goes on with the same `value` behind the point: 12.5 is gathered as 125 with one decimal,
    // then divided by 10.
    const auto takeDigits = [&] {
        int count = 0;
        for (; startsWithDigit(_rest); _rest.remove_prefix(1), ++count)
            value = value * 10 + static_cast<float>(_rest[0] - '0');
        return count;
    };
    takeDigits();
    const int decimals = takePrefix(_rest, ".") ? takeDigits() : 0;
    return {NUMBER,
            {.operation = Number, .number = static_cast<float>(value / std::pow(10.0, decimals))}};
}

Token Words::word() {
    for (const auto& [text, token] : WORDS)
        if (takePrefix(_rest, text))
            return token;
    // Set in advance and withdrawn once a variable is found. The first letter alone decides which
    // of the two errors it is.
    _error =
        std::string_view("ABDGMU").find(_rest[0]) != _rest.npos ? UNKNOWN_VARIABLE : UNKNOWN_WORD;
    for (const Series& series : SERIES) {
        // Works on a copy, so that a failed try leaves `_rest` at the start of the unknown word.
        // AI3S becomes index 2 of the AIS bank; behind AA3 an S is left for the next token.
        std::string_view rest = _rest;
        const int number = takePrefix(rest, series.letters) ? takeNumber(rest, series.count) : 0;
        if (number == 0)
            continue;
        const bool status = series.status != series.value && takePrefix(rest, "S");
        _rest = rest;
        _error = NO_ERROR;
        return load(status ? series.status : series.value, number - 1);
    }
    return {END_OF_LINE};
}

Token Words::next() {
    while (takePrefix(_rest, " ") || takePrefix(_rest, "\t")) {
    }
    if (_rest.empty())
        return {END_OF_LINE};
    // A point begins a number only with a digit behind it; otherwise it goes to word().
    if (startsWithDigit(_rest) || (_rest[0] == '.' && startsWithDigit(_rest.substr(1))))
        return number();
    const char first = _rest[0];
    if (SIGNS.find(first) == SIGNS.npos)
        return word();
    _rest.remove_prefix(1);
    return {first};
}

Report checkWords(const Line& line, std::uint8_t number) {
    Words words(line);
    // Counts tokens, not characters, so an unknown third word gives column 3.
    std::uint8_t column = 1;
    for (char kind = words.next().kind; kind != END_OF_LINE && kind != CONTINUATION;
         kind = words.next().kind)
        ++column;
    return words.error() == NO_ERROR ? Report{} : Report{number, column, words.error()};
}

std::string_view unknownWord(const Text<100>& line) {
    Words words(line);
    // As many calls as the column says, the last of which meets the unknown word again.
    for (int column = checkWords(line, 1).column; column > 0; --column)
        words.next();
    if (words.error() == NO_ERROR)
        return {};
    const std::string_view rest = words.rest();
    return rest.substr(0, std::min(rest.find_first_of(SIGNS, 1), rest.find(' ')));
}

} // namespace blocks::formula
