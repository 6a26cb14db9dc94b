// What a person is told of a block type before using it.
#pragma once

#include <blocks/BlockType.h>

namespace hsehost {

void listTypes();
void listUnits();
/// Prints a type's parameters: what each does, what it begins with, and what it takes.
void listParameters(const blocks::BlockType& type);

} // namespace hsehost
