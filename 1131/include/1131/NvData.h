// What the logic engine keeps over power loss: one section of battery-backed memory with the 1131
// data areas, the two program buffers, the configuration and the engine's own variables.
//
// The order and the sizes are fixed: the redundant partner mirrors parts of the section by place
// and length. Every multi-byte value is big-endian in memory, so that a part is the same bytes
// here, in the frame to the partner and in the partner. Fields convert on access; code sees plain
// values.
//
// The ladder thread works on these data between two of its kernel calls; other threads read and
// write single bytes and 32-bit words of `B`, `LS`, `LD`, `FS`, `FD` and the point bits without a
// lock. What a download brings lies in the staging record (Staging.h) until it is activated.
#pragma once

#include <Platform/Records.h>
#include <blocks/LadderBlock.h>
#include <bsp/KeptMemory.h>
#include <rackio/LadderRecords.h>

#include <array>
#include <cstddef>
#include <cstdint>

namespace ladder {

/// Bools are one byte: 0 is false, 0xFF true. Of these the engine makes no other value; a download
/// may bring some.
inline constexpr std::uint8_t BOOL_OFF = 0;
inline constexpr std::uint8_t BOOL_ON = 0xFF;

inline constexpr std::size_t NUM_BOOLS = 49152;
inline constexpr std::size_t NUM_VALUES = 12288; ///< elements of LS, LD, FS and FD each
inline constexpr std::size_t NUM_CHANNELS = 8192;
inline constexpr std::size_t NUM_RETENTIVE_BOOLS = 1024;
inline constexpr std::size_t NUM_TAGS = 3276;
inline constexpr std::size_t NUM_LOCATORS = 2048;
inline constexpr std::size_t PROGRAM_BYTES = 123010;
inline constexpr std::size_t PROGRAM_WORDS = PROGRAM_BYTES / 2;
inline constexpr std::size_t PROJECT_IMAGE_BYTES = 512000;

/// `B` is divided by use. Each range begins where the one before it ends.
inline constexpr std::uint16_t FIRST_USER_BOOL = 0;
inline constexpr std::uint16_t FIRST_BLOCK_BOOL = 8192; ///< of the 1131 flexible block
inline constexpr std::uint16_t FIRST_FUNCTION_BOOL = 10240;
inline constexpr std::uint16_t FIRST_TEMPORARY_BOOL = 20480; ///< no variable names them
inline constexpr std::uint16_t END_OF_TEMPORARY_BOOLS = 24576;

inline constexpr std::uint16_t NO_INDEX = 0xFFFF; ///< in lists and maps: names no datum

/// The kind of a 1131 datum in tags, I/O locators and Modbus maps.
enum DataKind : std::uint8_t {
    DATA_POINT = 1,
    DATA_BOOL = 2,
    DATA_LS = 4,
    DATA_FS = 5,
    DATA_LD = 6,
    DATA_FD = 7,
};
/// Whether the data area of a kind has an element with the index. Kinds without an area refuse
/// none.
constexpr bool isInArea(std::uint8_t kind, std::uint16_t index) {
    if (kind == DATA_BOOL)
        return index < NUM_BOOLS;
    return kind < DATA_LS || kind > DATA_FD || index < NUM_VALUES;
}

inline constexpr std::size_t LAST_MODBUS_CHANNEL = 1024; ///< entry of a map of bits

/// Where the kinds of locators begin in their list. Inputs come before outputs in each.
struct LocatorLayout {
    static constexpr std::size_t OF_64_BITS = 65; ///< the status, then the bits
    static constexpr std::size_t OF_16_VALUES = 16;

    explicit LocatorLayout(const blocks::SNumIO& io)
        : discreteStatuses(io.DI + io.DO), multipleDiscrete(2 * discreteStatuses),
          analog(multipleDiscrete + OF_64_BITS * (io.MDI + io.MDO)),
          analogStatuses(analog + io.AI + io.AO), multipleAnalog(analogStatuses + io.AI + io.AO),
          multipleStatuses(multipleAnalog + OF_16_VALUES * (io.MAI + io.MAO)),
          end(multipleStatuses + OF_16_VALUES * (io.MAI + io.MAO)) {}

    /// The discrete values begin the list.
    std::size_t discreteStatuses, multipleDiscrete, analog, analogStatuses, multipleAnalog,
        multipleStatuses, end;
};

/// Whether the block's image and the list of locators hold so many inputs and outputs.
inline bool hasRoomFor(const blocks::SNumIO& io) {
    return fitsImage(io) && LocatorLayout(io).end <= NUM_LOCATORS;
}

} // namespace ladder

// --- configuration of the 1131 flexible block ----------------------------------------------------

using blocks::SMirrorVars;
using blocks::SNumIO;

struct SIOLocator {
    be16 address;
    std::uint8_t kind; ///< DataKind; another value: nothing is mapped
    std::uint8_t spare;
};

// --- digital points ------------------------------------------------------------------------------

struct SChannel {
    be16 point; ///< index into sPoint
    std::uint8_t bit;
    std::uint8_t spare;
};

/// Where the safe output values of one _MAO instruction stand.
struct SSafeModeOut {
    be16 value[4]; ///< indexes into FS, one for each channel
    be16 module;   ///< index into LS of the module code
};
static_assert(sizeof(SSafeModeOut) == 10);

// --- tags and Modbus maps ------------------------------------------------------------------------

struct STag1131 {
    char name[16]; ///< padded with blanks
    be16 index;
    std::uint8_t type; ///< DataKind
    std::uint8_t spare;
};

/// A Modbus address finds its entry at address + 1.
struct SModBusBit {
    be16 item;    ///< up to entry 1024 a channel number, above an index into B
    be16 channel; ///< the item's index into sChannel, found at activation
};
struct SModBusRegister {
    be32 word;
    be16 index;
    std::uint8_t area; ///< DataKind
    std::uint8_t spare;
};

// --- engine variables ----------------------------------------------------------------------------
//
// Grouped by who gives them their values: a download, or the engine while it runs.

/// The project as the configuration tool recorded it. Means nothing to the engine.
struct SProjectStamp {
    be32 ulPgxSize;
    be32 ulHostStamp;
};

struct SRunState {
    be32 aulHostWords[3]; ///< kept for the configuration tool
    std::uint8_t ucMaxRackActive;
    std::uint8_t spare[3];
    be32 ulFirstScan;    ///< until the first scan after a start has ended
    be32 ulActiveBuffer; ///< FLAG_ON: ucLadder1 runs and ucLadder2 is free; FLAG_OFF: the reverse
    be32 ulRun;
    be32 spare2;
    be32 ulNewProgram; ///< during the first scan of a program
    be32 ulLastBuffer; ///< ulActiveBuffer of this scan
    be32 ulPrevBuffer; ///< and of the one before
};

/// What the configuration uses of the data areas: how many elements, up to the last one.
struct SExtent {
    be32 ulModuleIdsLoaded;
    char aucIdentity[32]; ///< of the project, padded with blanks
    be16 uiLongRangeS, uiLongRangeD, uiFloatRangeS, uiFloatRangeD;
    be16 uiRangeBoolUser, uiRangeBoolFFB, uiRangeBoolFunction, uiRangeBoolTemp;
    be16 uiBRetainEnd; ///< last temporary bool of the configuration; those of the program follow it
    std::uint8_t spare3[2];
    be32 ulNumLS, ulNumFS; ///< values that the download brought
};

struct STimes {
    be32 ulBackgroundTime; ///< ms of sleep between scans, 0 for 40, and at each yield
    be32 ulForegroundTime; ///< ms of work between two yields
};

struct SModuleCounts {
    std::uint8_t ucNumberOfTempModules;
    std::uint8_t ucNumberOfPulseModules;
    std::uint8_t ucNumberOfAnalogInModules;
    std::uint8_t ucNumberOfAnalogOutModules;
    be16 uiNumModbusDI, uiNumModbusDO, uiNumModbusAI, uiNumModbusAO;
    std::uint8_t ucNumberOfAnalogInHart;
    std::uint8_t ucNumberOfAnalogOutHart;
    std::uint8_t spare4[2];
};

struct SVar1131 : SProjectStamp, SRunState, SExtent, STimes, SModuleCounts {};
static_assert(sizeof(SProjectStamp) == 8 && sizeof(SRunState) == 44 && sizeof(SExtent) == 64 &&
              sizeof(STimes) == 8 && sizeof(SModuleCounts) == 16 && sizeof(SVar1131) == 140);

/// Of ulFreezeIn: the freeze was ordered while no program had inputs of then. It begins when the
/// next one has read them.
inline constexpr std::uint32_t FREEZE_BEGINS = 1;

/// The modes that the tool switches; flags.
struct SVar1131up {
    be32 ulOnlineEdition;
    be32 ulFreezeIn;
    be32 ulFreezeOut;
    be32 ulSaveMode;
    be32 ulSaveModePrev;
    be32 ulForceMode;
    be16 uiNumIntBool; ///< internal bools of the last download
    std::uint8_t spare[2];
    be32 ulBytesCode; ///< program length in bytes + 130
};
static_assert(sizeof(SVar1131up) == 32);

// --- the section ---------------------------------------------------------------------------------

struct Nvol1131 {
    be32 hSemFfb1131; ///< place of a handle; unused
    SNumIO sNumIO;
    std::array<SIOLocator, ladder::NUM_LOCATORS> sIOLocator;
    std::array<SPoint, NUM_POINTS> sPoint;
    std::array<SSafeModeOut, 40> sSafeModeOut;
    std::array<std::uint8_t, 64> ucModuleIdHW;  ///< as read, at rack x 4 + slot
    std::array<std::uint8_t, 64> ucModuleIdDWL; ///< as the project expects them
    std::array<std::uint8_t, 32> ucIORModuleIdHW;
    be32 ulTypeOfRack; ///< TypeOfRack
    std::array<STag1131, ladder::NUM_TAGS> asTag1131;
    be32 puiLadder[2]; ///< places of two addresses; unused
    std::array<be16, ladder::PROGRAM_WORDS> ucLadder1;
    std::array<be16, ladder::PROGRAM_WORDS> ucLadder2;
    std::array<std::uint8_t, ladder::PROJECT_IMAGE_BYTES>
        ucPgx; ///< the tool's own record of the project
    SVar1131 sVar1131;
    SVar1131up sVar1131up;
    std::array<std::uint8_t, ladder::NUM_BOOLS> B;
    std::array<be32, ladder::NUM_VALUES> LS; ///< S: parameters, L: 32-bit integers, F: floats
    std::array<be32, ladder::NUM_VALUES> LD; ///< D: values that the program computes
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveMode; ///< outputs of each group in save mode
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveIORSafeBehavior;
    std::array<be16, ladder::NUM_RETENTIVE_BOOLS>
        uiBoolRetentive; ///< user bools kept over a restart
    std::array<SChannel, ladder::NUM_CHANNELS> sChannel;
    std::array<SModBusBit, 3000> sModBusDI;
    std::array<SModBusBit, 6000> sModBusDO;
    std::array<SModBusRegister, 2000> sModBusAI;
    std::array<SModBusRegister, 5000> sModBusAO;
    SMirrorVars sMirrorVars;
    std::array<SAnalogIn, 40> sAnalogIn;
    std::array<SAnalogOut, 40> sAnalogOut;
    std::array<SAnalogOutX, 16> sAnalogOutX;
    std::array<SAnalogIn, 16> sAnalogInX;
    std::array<SAnalogHart, 16> sAnalogOutHart;
    std::array<SAnalogHart, 16> sAnalogInHart;
    std::array<STemperatureIn, 40> sTemperatureIn;
    std::array<SDataPulse, 40> sDataPulse;
    std::array<befloat, ladder::NUM_VALUES> FS;
    std::array<befloat, ladder::NUM_VALUES> FD;
};
static_assert(sizeof(Nvol1131) == 1327232 && alignof(Nvol1131) == 1);

extern Nvol1131 nvol1131;

namespace ladder {
/// The program has been stopped and its last scan is still due, in which outputs take their save
/// values. Flag in a spare byte of the modes, with which the partner gets it.
inline constexpr std::uint8_t& lastScanIsDue = nvol1131.sVar1131up.spare[0];
inline bool isBeingStopped() {
    return lastScanIsDue;
}
} // namespace ladder
