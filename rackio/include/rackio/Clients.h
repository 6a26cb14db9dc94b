// The agreement between the I/O server and its two clients, the ladder engine and the function
// blocks: how they take part in the module scan. ScanOwner.h tells who drives it, Downloads.h how a
// new configuration comes into use.
//
// The I/O server stands below its clients. Each of them connects itself once at every start with a
// record of functions, through which the server asks what it needs to know. Until then the client
// counts as absent: the ladder as stopped, the blocks as without features, schedule and instances.
#pragma once

#include <Platform/Records.h>
#include <rackio/IoTypes.h>

#include <cstdint>

// --- scan types ----------------------------------------------------------------------------------

/// How a client takes part in the module scan. Each client sets its two types before the scan.
enum ScanType : std::uint8_t {
    InScan = 0,         ///< inputs are refreshed
    OutScanMirror = 1,  ///< outputs follow the client
    OutScanFault = 2,   ///< every output of the blocks takes its fault-state value
    OutScanPowerUp = 3, ///< the selected outputs of the blocks do
    BlockStop = 4,      ///< the blocks are stopped, in either direction
    LadSafeMode = 5,    ///< the ladder writes safe values
    LadFreeze = 6,      ///< the ladder's inputs or outputs are frozen
    LadStop = 7,        ///< the ladder program is stopped
};

// --- what the clients tell -----------------------------------------------------------------------

/// The ladder engine. Every member must be set.
struct LadderSide {
    ScanType (*getLadInScanType)();
    ScanType (*getLadOutScanType)();
    std::uint32_t (*ladderGetActualMacrocyle)(); ///< duration of the last complete scan in ms
    std::uint32_t (*getTypeOfRack)();            ///< 1 local, 2 remote I/O
    /// Identification bytes of the modules, 0 while one does not answer; the server writes them.
    std::uint8_t* ucModuleIdHW;    ///< 64, index rack x 4 + slot
    std::uint8_t* ucIORModuleIdHW; ///< 32, index rack x 8 + slot of the remote racks
    /// For each group of outputs, at rack x 8 + slot x 2 + group: their save values, and those of
    /// remote ones that keep their last value instead. The slot of a remote module is its pair's.
    const std::uint8_t* ucSaveMode;
    const std::uint8_t* ucSaveIORSafeBehavior;
    /// The points of such a group to which the program, while it runs, gives a value: by a coil, or
    /// from the 1131 block. It may only read the others. A bit for each.
    std::uint8_t (*pointsWithValue)(std::size_t group);
};
void IOSConnectLadder(const LadderSide& side);

/// The function block framework. Every member must be set. Positions are 0..99.
struct BlocksSide {
    std::uint8_t (*featureSel)();                     ///< byte 0 of its FEATURE_SEL, as stored
    std::uint32_t (*SmGetTargetFbMacrocycle)();       ///< in 1/32 ms
    std::uint8_t (*blockType)(std::uint8_t position); ///< 0 none
    /// Writes 0 to the `CHANNEL` of every block that is bound to the module in the slot, as that is
    /// going. False when one of them stays bound.
    bool (*ReleaseChannel)(std::uint8_t rack, std::uint8_t slot);
    void (*FbkApExecuteFunctionBlock)(std::uint8_t position);
};
void IOSConnectBlocks(const BlocksSide& side);

/// The clients as they connected themselves.
extern LadderSide ladderSide;
extern BlocksSide blocksSide;

extern ScanType ucBlkInScanType; ///< the blocks', set by the HC block
extern ScanType ucBlkOutScanType;
