// The program of an FMTH block. Its lines are edited while it is stopped, and a command takes them
// into use all at once. Whether they are right is known before.
#pragma once

#include "download/Site.h"

namespace hsehost {

/// Whether the parameter is a line of the program.
bool isOfFormula(const Item& item);
/// Fails, and names the file's line, when the program has an error. `lineOf` answers the text that
/// a line is to have.
void requireFormula(const Strategy::Block& wanted,
                    const std::function<Buffer(const Item&)>& lineOf);
/// Whether the parameter is the command.
bool startsFormula(const Item& item);
/// Whether the block is one whose program runs.
bool runsFormula(const Site& site, const Block& block);
void stopFormula(const Site& site, const Block& block);
/// Starts the lines that the block has.
void startFormula(const Site& site, const Block& block);

} // namespace hsehost
