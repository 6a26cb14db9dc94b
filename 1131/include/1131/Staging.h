// What a download has brought so far.
//
// Every download entry writes into this one record and nowhere else. The running program, its data
// and its configuration stay as they are until thread "Ladder" takes the record over at the end of
// a scan. A download that breaks off leaves nothing behind: the next session starts from the
// configuration in force.
//
// Thread "Fcpi" fills the record; once `ready` is set it belongs to thread "Ladder" until the
// activation has closed it. It is battery-backed: a start that finds `ready` set does the
// activation again, from its beginning.
#pragma once

#include <1131/HostProtocol.h>
#include <1131/ModuleFormats.h>
#include <1131/NvData.h>
#include <rackio/IoTypes.h>

#include <array>
#include <bitset>
#include <cstdint>

namespace ladder {

/// New values for some elements of a data area. Checks no index: the entries do.
template <typename T, std::size_t Size>
struct StagedValues {
    std::array<T, Size> value;
    std::bitset<Size> given;

    void put(std::size_t index, T newValue) {
        value[index] = newValue;
        given.set(index);
    }
};

/// A kind of download has the code of its general command. Three have services of their own.
enum DownloadKind : std::uint8_t {
    PROGRAM_BLOCKS = LAST_LADDER_COMMAND + 1,
    PARAMETER_BLOCKS,
    TAG_BLOCKS,
    NUM_DOWNLOAD_KINDS,
};

/// The blocks of one kind are numbered from 0 on, but the last one has a number of its own.
inline constexpr std::uint8_t NO_BLOCK_TAKEN = 254;
inline constexpr std::uint8_t LAST_BLOCK = 255;

/// The first half of a number whose second half begins the next block.
struct HalfNumber {
    bool waits;
    std::uint8_t low;
};

/// How far the modules of one general command have come.
enum class FamilyState : std::uint8_t { Awaited, UnderWay, Complete, Refused };
inline constexpr std::size_t NUM_MODULE_FAMILIES = 7;

/// The joined blocks of the family that came last.
struct ModuleBlocks {
    std::array<FamilyState, NUM_MODULE_FAMILIES> state;
    bool carried; ///< the staged records have the values of those in force
    std::uint8_t code, count;
    std::uint16_t size, firstBlock; ///< bytes
    std::array<std::uint8_t,
               1 + std::tuple_size_v<decltype(nvol1131.sDataPulse)> * sizeof(formats::Pulse)>
        bytes;
};

/// The ranges and counts that the tool reads back (project stamp, extent, module counts) are
/// members of the same names as in sVar1131.
struct StagedDownload : SProjectStamp, SExtent, SModuleCounts {
    /// Between the start of a session, or the first block without one, and the activation.
    bool open;
    std::uint32_t lastUse; ///< tick of the last block
    /// The tool has committed: the next scan activates.
    bool ready;
    /// It began with a session, which declares the modules anew.
    bool declaresModules;
    /// Its I/O counts are meant for the 1131 flexible block.
    bool declaresBlock;
    /// A block with the number of the one before is a repetition.
    std::array<std::uint8_t, NUM_DOWNLOAD_KINDS> aucLastDwBlock;
    std::array<HalfNumber, NUM_DOWNLOAD_KINDS> half;

    // --- program ---------------------------------------------------------------------------------

    std::array<be16, PROGRAM_WORDS> program;
    std::uint32_t programWords; ///< 0: the session brings no program, the running one stays

    // --- data ------------------------------------------------------------------------------------

    StagedValues<std::uint32_t, NUM_VALUES> LS;
    StagedValues<float, NUM_VALUES> FS;
    StagedValues<std::uint8_t, NUM_BOOLS> internalBools; ///< from FIRST_FUNCTION_BOOL on
    std::bitset<NUM_VALUES> keepLD; ///< elements that keep their values; the others are cleared
    std::bitset<NUM_VALUES> keepFD;
    std::bitset<NUM_BOOLS> keepB;
    /// Outputs that keep their state, and that the ladder claims. Without a session those before.
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> aucRetainPointMask;
    /// The configuration is the partner's: the next download asks the I/O server for the mask.
    bool lacksPointMask;

    // --- configuration tables: begin as those in force -------------------------------------------

    SNumIO sNumIO;
    std::array<SIOLocator, NUM_LOCATORS> sIOLocator;
    std::array<SPoint, NUM_POINTS> sPoint; ///< which groups there are; their bits mean nothing here
    std::uint8_t ucMaxRack;                ///< highest rack of the groups
    std::array<std::uint8_t, 64> ucModuleIdDWL;
    be32 ulTypeOfRack;
    std::array<STag1131, NUM_TAGS> asTag1131;
    std::size_t tags; ///< that the blocks of this download have brought
    std::array<std::uint8_t, PROJECT_IMAGE_BYTES> ucPgx;
    std::size_t ulPgxOffset; ///< where the next part of an unfinished image goes
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveMode;
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveIORSafeBehavior;
    std::array<be16, NUM_RETENTIVE_BOOLS> uiBoolRetentive;
    std::array<SModBusBit, 3000> sModBusDI;
    std::array<SModBusBit, 6000> sModBusDO;
    std::array<SModBusRegister, 2000> sModBusAI;
    std::array<SModBusRegister, 5000> sModBusAO;
    decltype(nvol1131.sAnalogIn) sAnalogIn;
    decltype(nvol1131.sAnalogOut) sAnalogOut;
    decltype(nvol1131.sAnalogOutX) sAnalogOutX;
    decltype(nvol1131.sAnalogInX) sAnalogInX;
    decltype(nvol1131.sAnalogOutHart) sAnalogOutHart;
    decltype(nvol1131.sAnalogInHart) sAnalogInHart;
    decltype(nvol1131.sTemperatureIn) sTemperatureIn;
    decltype(nvol1131.sDataPulse) sDataPulse;
    ModuleBlocks modules;

    /// `visit(table in force, staged table, type of their modules)`
    template <typename Visit>
    void forEachModuleTable(Visit visit) {
        visit(nvol1131.sAnalogIn, sAnalogIn, IO_8AI);
        visit(nvol1131.sAnalogOut, sAnalogOut, IO_4AO);
        visit(nvol1131.sAnalogOutX, sAnalogOutX, IO_8AO_IOR);
        visit(nvol1131.sAnalogInX, sAnalogInX, IO_8AI_IOR);
        visit(nvol1131.sAnalogOutHart, sAnalogOutHart, IO_8HARTOUT);
        visit(nvol1131.sAnalogInHart, sAnalogInHart, IO_8HARTIN);
        visit(nvol1131.sTemperatureIn, sTemperatureIn, IO_8TEMP);
        visit(nvol1131.sDataPulse, sDataPulse, IO_16PUL);
    }
    /// Whether a family of modules has begun and not come to its end.
    bool lacksModules() const;
    /// Gives the modules that stay their signals and counts, so that no output jumps.
    void carryLiveValues();

    /// Starts a session: forgets what is staged, and resets the ranges, counts and lists that every
    /// download brings anew.
    void startSession();
    /// Called first by every other entry: a download may come without a session of its own.
    void touch();
    /// False once the tool seems to have gone in the middle of its download.
    bool isInUse() const;
    /// Forgets the download, even a committed one.
    void discard() { open = ready = false; }
    /// Puts the configuration tables and the groups of variables in force.
    void putInForce();

private:
    void begin();
    void declareNoModules();
};

extern StagedDownload stagedDownload;

} // namespace ladder
