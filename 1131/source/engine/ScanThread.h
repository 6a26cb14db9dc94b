// The thread that runs the program.
#pragma once

/// Creates and starts the thread "Ladder", which scans for ever.
void startScanThread();
