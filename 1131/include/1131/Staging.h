// What a download has brought so far.
//
// Every download entry writes into this one record and nowhere else. The running program, its data
// and its configuration stay as they are until thread "Ladder" takes the record over at the end of
// a scan. A download that breaks off leaves nothing behind: the next session starts from the
// configuration in force.
//
// The record is ordinary memory of the engine object. Thread "Fcpi" fills it; once `ready` is set
// it belongs to thread "Ladder" until the activation has closed it.
#pragma once

#include <1131/NvData.h>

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

/// The numbers of the last blocks taken, one for each kind of download.
inline constexpr std::size_t NUM_DOWNLOAD_KINDS = 31;
inline constexpr std::uint8_t NO_BLOCK_TAKEN = 254;
inline constexpr std::uint8_t LAST_BLOCK = 255;

/// The ranges and counts that the tool reads back (project stamp, extent, module counts) are
/// members of the same names as in sVar1131.
struct StagedDownload : SProjectStamp, SExtent, SModuleCounts {
    /// Between the start of a session, or the first block without one, and the activation.
    bool open = false;
    /// The tool has committed: the next scan activates.
    bool ready = false;
    /// A block with the number of the one before is a repetition. Outlives the session.
    std::array<std::uint8_t, NUM_DOWNLOAD_KINDS> aucLastDwBlock;

    // --- program --------------------------------------------------------------------------------

    std::array<be16, PROGRAM_WORDS> program;
    std::uint32_t programWords; ///< 0: the session brings no program, the running one stays

    // --- data -----------------------------------------------------------------------------------

    StagedValues<std::uint32_t, NUM_VALUES> LS;
    StagedValues<float, NUM_VALUES> FS;
    StagedValues<std::uint8_t, NUM_BOOLS> internalBools; ///< from FIRST_FUNCTION_BOOL on
    std::bitset<NUM_VALUES> keepLD; ///< elements that keep their values; the others are cleared
    std::bitset<NUM_VALUES> keepFD;
    std::bitset<NUM_BOOLS> keepB;
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> aucRetainPointMask; ///< outputs kept, and claimed

    // --- configuration tables: begin as those in force ------------------------------------------

    SNumIO sNumIO;
    std::array<SIOLocator, NUM_LOCATORS> sIOLocator;
    std::array<SPoint, NUM_POINTS> sPoint; ///< which groups there are; their bits mean nothing here
    std::uint8_t ucMaxRack;                ///< highest rack of the groups
    std::array<std::uint8_t, 64> ucModuleIdDWL;
    be32 ulTypeOfRack;
    std::array<STag1131, NUM_TAGS> asTag1131;
    std::array<std::uint8_t, PROJECT_IMAGE_BYTES> ucPgx;
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveMode;
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveIORSafeBehavior;
    std::array<be16, NUM_RETENTIVE_BOOLS> uiBoolRetentive;
    std::array<SModBusBit, 3000> sModBusDI;
    std::array<SModBusBit, 6000> sModBusDO;
    std::array<SModBusRegister, 2000> sModBusAI;
    std::array<SModBusRegister, 5000> sModBusAO;

    StagedDownload() { aucLastDwBlock.fill(NO_BLOCK_TAKEN); }

    /// Starts a session (service 1803): forgets what is staged and all block numbers, and resets
    /// the ranges, counts and lists that every download brings anew.
    void startSession();
    /// Called first by every other entry: a download may come without a session of its own.
    void touch();
    /// Puts the configuration tables and the groups of variables in force.
    void putInForce();

private:
    void begin();
};

} // namespace ladder
