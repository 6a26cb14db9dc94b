// The thread that runs the program.
#pragma once

namespace ladder {

/// Creates and starts the thread "Ladder", which scans for ever.
void startScanThread();

} // namespace ladder
