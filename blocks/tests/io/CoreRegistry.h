// A registry with the resource block and what a test adds: a test of one core links no other.
#pragma once

#include <blocks/BlockType.h>

using namespace blocks;

/// By type number.
inline std::array<const BlockType*, 48> addedTypes{};
