// Tells whether a state file was written by a program that lays its battery-backed memory out in
// the same way.
#pragma once

#include <cstdint>

namespace bsp {

/// Takes the one fingerprint of the tables in the program that kept numbers refer to. Both of those
/// below count it; called before the state directory is opened.
void countToLayout(std::uint64_t tables);

/// Equal for two programs when all that they keep has the same names, places, types and sizes. A
/// program that the build has given no fingerprint, as one with sanitizers, is equal only to
/// itself.
std::uint64_t keptLayoutFingerprint();
/// The same of what one module of a pair copies from the other as raw bytes.
std::uint64_t copiedLayoutFingerprint();

} // namespace bsp
