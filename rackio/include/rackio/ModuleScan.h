// The module scan: moves data between the I/O modules of the active area and the images of the two
// clients, and the table that tells for every module type how.
//
// Exactly one client drives it, in its own thread (ScanOwner.h): the ladder engine calls the
// scan-in at the start and the scan-out at the end of its scan, the HC block the scan-out and then
// the scan-in in its execution.
#pragma once

#include <rackio/ModuleAreas.h>

#include <array>
#include <cstdint>

/// Reads or writes one module for the clients of the set that are not stopped.
using Handler = void(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                     std::uint8_t groups);
using ScanHandler = Handler*;

struct IoServerInfo {
    ScanHandler read; ///< null: nothing to read
    ScanHandler write;
    std::uint8_t inGroups;
    std::uint8_t inPoints; ///< per group
    std::uint8_t outGroups;
    std::uint8_t outPoints;
    IODirection direction;
    std::uint16_t imageSize; ///< of the default image of the blocks' area
    const void* image;
    const std::uint8_t*
        commands;  ///< configuration commands of a remote module: their number, then they
    bool isRemote; ///< it lies behind the remote-I/O scanner
    /// Where the scan spreads what a module tells over several passes, this reads it at once.
    ScanHandler readAll;
    /// Executes the blocks that follow every exchange with the module.
    void (*executeBlocks)(const ConfModule& module);
    bool losesByReading; ///< what it has counted goes to its reader, and to nobody else
};
extern const std::array<IoServerInfo, IO_TYPES> ksIoServerInfo; ///< index IOType

/// While one of them waits for the remote-I/O mailbox, the other client's calls do nothing.
void IOSMIOScanIn();
void IOSMIOScanOut();

extern bool ucIO_RunScan; ///< the modules exchange data

/// Reads the module in a place of the active area for the blocks alone, all of it, whatever their
/// part in the scan is. Pulses stay in their module until the scan counts them.
void IOSReadForBlocks(std::size_t place);

/// The outputs of the module in a slot have been switched off. Those that somebody drives go on
/// with the next scan; nobody's have no signal from now on.
void IOSOutputsAreOff(std::uint8_t rack, std::uint8_t slot);

/// Rests the module select on a place where no module's reading changes anything.
void parkModuleSelect();

// For the handlers of further module types.
/// Takes over the module's identification byte, or 0 while it does not answer.
void GetModuleIDReady(std::uint8_t rack, std::uint8_t slot);
void GetModuleIDNotReady(std::uint8_t rack, std::uint8_t slot);

/// Alternation of HART modules: 0 loop currents, 1 device variables; after every 0 `interval`
/// times 1.
extern std::uint8_t ucScanType;
extern std::uint8_t ucCurrentReadsInterval; ///< battery-backed, 2 after a cold start
extern std::uint8_t ucMaxPagePerCard;       ///< devices that a pass visits; likewise, 1
