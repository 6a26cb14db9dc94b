// The program of an FMTH block. Its lines are edited while it is stopped, and a command takes them
// into use all at once. Whether they are right is known before.
#pragma once

#include "download/Plan.h"

namespace hsehost {

/// Whether the parameter is a line of the program.
bool isOfFormula(const Item& item);
/// Whether the parameter is the command.
bool startsFormula(const Item& item);
/// Whether the block is one whose program runs.
bool runsFormula(const Plan& plan);
void stopFormula(const Plan& plan);

/// Finds when the block can get its lines. Fails, and names the file's line, when the program has
/// an error.
void planFormula(Plan& plan);
/// Gives the block its lines, and starts the program if it is to run, whoever has stopped it.
void writeFormula(Plan& plan, const std::function<void(Line&)>& write);

} // namespace hsehost
