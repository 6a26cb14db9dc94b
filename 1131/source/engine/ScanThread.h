// The thread that runs the program.
#pragma once

namespace ladder {

/// Creates and starts the thread "Ladder", which scans for ever.
void startScanThread();

/// In the last pass the program had still to wait for a module (rackio/Readings.h).
extern bool scanIsPutOff;

} // namespace ladder
