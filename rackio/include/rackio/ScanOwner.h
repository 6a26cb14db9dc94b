// Who drives the module scan: one client at a time, in its own thread.
//
//     start ──> power-up ──> ladder <──> blocks          the blocks used modules before the start
//     start ──> nobody ────> ladder <──> blocks          nobody did, or the ladder alone
//
// The state is `ucCallMIOScan`. After a start the blocks' images are those from before it, and so
// nobody scans until the HC block has: that scan refreshes their inputs and gives the outputs that
// ask for it their fault-state values. The ladder makes its first pass behind it. Of two clients
// that run, the faster one drives; each says when its turn comes, as the other may have stopped.
//
// Only the events below change the state; the questions leave everything as it is.
#pragma once

#include <rackio/ModuleAreas.h>

enum class ScanOwner : std::uint8_t {
    Nobody = 0,
    Ladder = IO_LADDER,
    Blocks = IO_BLOCKS,
    PowerUp = 4, ///< the HC block's first scan after a start is awaited
};

// Battery-backed.
extern std::uint8_t ucMIOClients; ///< the clients that use the modules, a set of IOClient
extern ScanOwner ucCallMIOScan;

// --- questions -----------------------------------------------------------------------------------

/// Whether the HC block is executed: it has not missed its turn twice.
bool IOSHcBlockRuns();
/// The client that should drive the scan, by what both do now.
ScanOwner IOSchkMIOScanOwner();

// --- events --------------------------------------------------------------------------------------

/// The module has started, and no client has yet.
void awaitFirstScan();
/// The HC block has started after a restart, and its scan types are set: makes the first scan. On a
/// STANDBY, which has no modules, it is left out, and the answer is false.
bool IOSPowerUpBlocks();
/// Every block has started: an HC block that has not scanned by now is gone.
void IOSBlocksHaveStarted();

void IOSClientJoins(IOClient client);
void IOSClientLeaves(IOClient client);

/// The ladder begins a scan.
void IOSLadderScans();
/// The HC block is executed.
void IOSHcBlockExecutes();
/// A block has put a value into the image of an output module. In the first macrocycle after a
/// start it goes out at once: the wires carry what was computed before the start.
void IOSBlockPutsOut(std::uint8_t rack, std::uint8_t slot);
/// The HC block is about to be executed, as the module takes over.
void IOSHcBlockIsDue();

/// The partner's clients and scan owner become this module's.
void IOSTakeClients(IOClients clients, ScanOwner owner);

// --- in a pair -----------------------------------------------------------------------------------

/// After a take-over: the partner has read the pulse modules and written the outputs last, and the
/// blocks' pulses in the image were taken there.
void IOSForgetModules();
/// After a take-over the blocks' image is old: their points keep what they have until the blocks
/// have run for a whole macrocycle. The ladder's points in the same modules do not wait.
void IOSHoldOutputsOfBlocks();
