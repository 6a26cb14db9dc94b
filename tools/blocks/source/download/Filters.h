// Lags, dead times, and what else follows its input later. New ones begin where their input is, and
// filters in a cascade are brought to where the block behind them is.
#pragma once

#include "download/Site.h"

namespace hsehost {

/// Whether a block follows its only analog input with its only analog output, which can be
/// brought to a value in Man. That is a guess from the parameters of its type: a table would be
/// forgotten, and then a valve moves with a filter that still has its value of before.
/// FiltersTest.cpp has the types for which it is right.
bool isFilter(const blocks::BlockType& type);
/// Whether blocks of the type pass their input on, at once or later: filters and dead times.
bool handsOn(const blocks::BlockType& type);

/// OD index of a filter's only input or output.
std::uint32_t endOf(const Block& filter, blocks::Role role);
/// OD index of what has an input's value when that has been steady for long, or 0: its setpoint, or
/// its only output behind its only input.
std::uint32_t followerOf(const Block& block, std::uint32_t input);

/// Has a filter go on from a value, which it takes in Man. Its note tells so, for whichever
/// download finds it there.
void restart(const Site& site, const Block& filter, Bytes value);

} // namespace hsehost
