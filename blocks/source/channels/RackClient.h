// The function blocks as a client of the rack's I/O server.
#pragma once

/// Connects them, before the first block is initialised.
void connectToRack();
