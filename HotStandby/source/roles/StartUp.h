// The redundancy's start-up, from power on to a solved role.
#pragma once

#include <Platform/NvRam.h>
#include <Platform/SyncPath.h>

namespace redund {

/// Returns when the role is solved and the module bus is settled, which a role conflict prevents.
void RedundancyInit(StartKind start, SyncPath& path, void (*resumeThreads)());

/// False for a module that can have no partner.
bool hasSyncLine();

} // namespace redund
