// How late the blocks of the module in this process start. Every service is held to one figure: the
// 99th percentile of that lateness stays within twice that of a plain host thread with the same
// deadlines, plus 200 us.
#pragma once

#include "Figure.h"

#include <cstddef>

/// Watches so many macrocycles and reports the lateness of the first block of each; the caller is
/// the plain thread. One that is left out counts as a whole macrocycle late. Answers the limit.
Target measureLateness(const std::string& what, std::size_t cycles);
