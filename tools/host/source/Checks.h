// Mistakes that a module would take without a word, and a plant would show.
#pragma once

#include "Project.h"

#include <backplane/Rack.h>

namespace host {

/// Refuses what the text alone shows. `lines` tells where each word of the program stands.
void checkProject(const Project& project, std::span<const int> lines);

/// Warns of outputs that the project before has driven, and that nobody will switch off.
void warnOfDroppedOutputs(const Project& before, const Project& project);

/// Warns of instructions whose module the project does not declare: their outputs stay as they are.
void warnOfUndeclaredModules(const Project& project);

/// Declares both groups of a module of which the project names the first. The module would take it
/// for another type, and the function blocks may have declared what it is.
void completeModules(Project& project, const backplane::Rack& rack);

/// The slots, by rack x 10 + slot, that the module refuses to the ladder: the function blocks have
/// another type of module there.
using SlotsOfBlocks = std::set<unsigned>;
SlotsOfBlocks readSlotsOfBlocks(Link& link);

/// Warns of the project's groups and modules that the rack does not have as such.
void warnOfRack(const Project& project, const backplane::Rack& rack, const SlotsOfBlocks& ofBlocks);
/// A rack with the modules that the module has found where its project or its blocks have some.
std::unique_ptr<backplane::Rack> readRack(Link& link);

} // namespace host
