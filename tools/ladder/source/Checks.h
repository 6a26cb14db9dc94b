// Mistakes that a module would take without a word, and a plant would show.
#pragma once

#include "Project.h"
#include "Slots.h"

namespace host {

/// Refuses what the text alone shows.
void checkProject(const Project& project);
/// Refuses operands that never meet a point in that kind of rack.
void checkChannels(const Project& project, backplane::Kind rack);
/// Warns of such points in other lines: a host or master would read and write them in vain.
void warnOfNamedPoints(const Project& project, backplane::Kind rack);

/// Warns of outputs that the project before has driven, and that nobody will switch off.
void warnOfDroppedOutputs(const Project& before, const Project& project);

/// Warns of instructions whose module the project does not declare: their outputs stay as they are.
void warnOfUndeclaredModules(const Project& project);

/// Warns of data in which an instruction remembers something, and which another one changes.
void warnOfSharedMemory(const Project& project);

/// Finds the types of the digital modules, and declares both groups of one of which the project
/// names the first. The module would take it for another type, and the function blocks may have
/// declared what it is.
void completeModules(Project& project, const backplane::Rack& declared);

/// Warns of the project's groups, points and modules that the rack does not have as such.
void warnOfRack(const Project& project, const backplane::Rack& rack, const SlotsOfBlocks& ofBlocks);

} // namespace host
