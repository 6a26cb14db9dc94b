// The program of an FMTH block. Its lines are edited while it is stopped, and a command takes them
// into use all at once.
#pragma once

#include "download/Site.h"

namespace hsehost {

/// Whether the parameter is a line of the program.
bool isOfFormula(const Item& item);
/// Whether the parameter is the command.
bool startsFormula(const Item& item);
/// Whether the block is one whose program runs.
bool runsFormula(const Site& site, const Block& block);
void stopFormula(const Site& site, const Block& block);
/// Starts the lines that the block has. Fails, and names the file's line, when they have an error.
void startFormula(const Site& site, const Block& block, const Strategy::Block& wanted);

} // namespace hsehost
