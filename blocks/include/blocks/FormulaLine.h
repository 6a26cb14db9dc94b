// What a person is told of a line of the FMTH block's language.
#pragma once

#include <blocks/Fields.h>

namespace blocks::formula {

/// The first word that the language does not know, or an empty one.
std::string_view unknownWord(const Text<100>& line);

} // namespace blocks::formula
