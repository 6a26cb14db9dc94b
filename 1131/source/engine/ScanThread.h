// The thread that runs the program.
#pragma once

namespace ladder {

/// Creates and starts the thread "Ladder", which scans for ever.
void startScanThread();

/// In the last pass the program had still to wait for a module (rackio/Readings.h).
extern bool scanIsPutOff;

/// Whether the program runs, and the 1131 block gets its outputs.
bool givesBlockOutputs();
/// After a restart: waits until a program that runs has computed with what the 1131 block gives it.
void awaitBlockOutputs();

} // namespace ladder
