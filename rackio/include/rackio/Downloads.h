// How far the newest configuration of each client has come on its way into the scan.
//
//     Scanned ──> Declaring ──> Declared ──> Seen ──> Confirmed ──> Scanned
//                                Changed ──┘
//
// A download is declared in the backup area: by the ladder at once, by the blocks for as long as
// their host takes. Where an HC block runs it has to be executed twice before the scan makes the
// backup the active area, so that output blocks can claim their points in between. The blocks have
// their new inputs already, and begin with outputs that they have computed. The phases are
// battery-backed: a download goes on after a restart.
//
// Only the events below change a phase; what follows from it is asked.
#pragma once

#include <rackio/IoTypes.h>

enum class ConfigPhase : std::uint8_t {
    Scanned = 0, ///< the scan uses all that the client has declared
    Declaring,   ///< a download is running
    Declared,    ///< it is complete
    Changed,     ///< the blocks have changed a module in use, without a download
    Seen,        ///< the HC block has been executed since
    Confirmed,   ///< and once more: the next scan-in takes the configuration into use
};

// --- questions -----------------------------------------------------------------------------------

ConfigPhase phaseOf(IOClient client);

/// Whether a download of the client is running.
inline bool IOSIsDownloading(IOClient client) {
    return phaseOf(client) == ConfigPhase::Declaring;
}
/// Whether the HC block has still to see what the client has declared.
inline bool IOSAwaitsHcBlock(IOClient client) {
    return phaseOf(client) != ConfigPhase::Scanned && phaseOf(client) != ConfigPhase::Confirmed;
}
/// Whether the blocks run on the configuration that they have declared.
inline bool getFlagHcBlkOnline() {
    return phaseOf(IO_BLOCKS) != ConfigPhase::Declaring &&
           phaseOf(IO_BLOCKS) != ConfigPhase::Declared;
}
/// Whether a download of the ladder is complete and not in use yet.
inline bool getFlagLadderNewDownload() {
    return phaseOf(IO_LADDER) >= ConfigPhase::Declared;
}
/// Whether the HC block has confirmed a configuration that is not in use yet.
inline bool getFlagBlkNewDownload() {
    return phaseOf(IO_LADDER) == ConfigPhase::Confirmed ||
           phaseOf(IO_BLOCKS) == ConfigPhase::Confirmed;
}

// --- events --------------------------------------------------------------------------------------

/// A download of the client begins: prepares the backup area for it.
void IOSIniDownload(IOClient client);
/// The client has declared all of it.
void IOSEndDownload(IOClient client);
/// The blocks have declared another module, in a download or without one.
void IOSBlocksChangeModules();
/// The HC block is executed, and the output blocks will be.
void IOSHcBlockSeesConfiguration();
/// A scan-in begins: exchanges the areas when the downloads that were started are complete.
void IOSChkNewDownload();

// --- in a pair -----------------------------------------------------------------------------------

/// Answers whether no download is under way, so that the areas can go to the partner. One that is
/// complete is taken into use for that if nobody scans, and so is one whose HC block is not
/// executed.
bool IOSSettleAreas();
