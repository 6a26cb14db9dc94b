// The function blocks as a client of the rack's I/O server.
#pragma once

namespace blocks {

/// Connects them, before the first block is initialised.
void connectToRack();

} // namespace blocks
