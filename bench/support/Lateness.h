// How late the blocks of the module in this process start. Every service is held to one figure: the
// 99th percentile of that lateness stays within twice that of a plain host thread with the same
// deadlines, plus 200 us.
#pragma once

#include <cstddef>

/// Watches so many macrocycles and prints one line: the lateness of the first block of each, beside
/// the plain thread, which is the caller. One that is a whole macrocycle late shows as missing.
void printLateness(const char* what, std::size_t cycles);
