// Mistakes that a module would take without a word, and a plant would show.
#pragma once

#include "Project.h"

#include <backplane/Rack.h>

namespace host {

/// Refuses what the text alone shows. `lines` tells where each word of the program stands.
void checkProject(const Project& project, std::span<const int> lines);

/// Warns of outputs that the project before has driven, and that nobody will switch off.
void warnOfDroppedOutputs(const Project& before, const Project& project);

/// Warns of the project's groups and modules that the rack does not have as such.
void warnOfRack(const Project& project, const backplane::Rack& rack);
/// A rack with the modules that a running module has found in its project's slots.
std::unique_ptr<backplane::Rack> readRack(Link& link);

} // namespace host
