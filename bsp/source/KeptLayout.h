// Tells whether a state file was written by a program that lays its battery-backed memory out in
// the same way.
#pragma once

#include <cstdint>

namespace bsp {

/// Equal for two programs when every battery-backed variable has the same name, place and size in
/// both. A program without a symbol table is equal only to itself.
std::uint64_t keptLayoutFingerprint();

} // namespace bsp
