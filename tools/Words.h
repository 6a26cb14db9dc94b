// The words that the module has for its values (blocks/Words.h), on their way to a person.
#pragma once

#include <blocks/Words.h>

#include <cstdint>
#include <sstream>
#include <string>

namespace tools {

/// Calls `visit` with each value that has a word, and the word.
template <typename Visit>
void forEachWord(const char* words, Visit visit) {
    std::istringstream in(words ? words : "");
    std::uint64_t value = 0;
    for (std::string word; in >> value >> word;)
        visit(value, word);
}

/// Empty for a value without one.
inline std::string wordFor(const char* words, std::uint64_t value) {
    std::string found;
    forEachWord(words, [&](std::uint64_t known, const std::string& word) {
        if (known == value)
            found = word;
    });
    return found;
}

} // namespace tools
