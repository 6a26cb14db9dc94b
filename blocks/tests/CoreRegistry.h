// A registry with the resource block and what a test adds: a test of one core links no other.
#pragma once

#include <blocks/BlockType.h>

/// By type number.
inline std::array<const BlockType*, BLOCK_TYPES> addedTypes{};
