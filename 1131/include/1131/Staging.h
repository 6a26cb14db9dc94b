// What a download has brought so far.
//
// Every download entry writes into this one record and nowhere else. The running program, its data
// and its configuration stay as they are until thread "Ladder" takes the record over at the end of
// a scan. A download that breaks off leaves nothing behind: the next session starts from the
// configuration in force.
//
// A download belongs to the host that has begun it, with a session or with its first block
// (DownloadOwner.h). Thread "Fcpi" fills the record; once committed it belongs to thread "Ladder"
// until the activation has closed it. It is battery-backed: a start that finds a committed download
// does the activation again, from its beginning.
#pragma once

#include <1131/Datum.h>
#include <1131/DownloadOwner.h>
#include <1131/HostProtocol.h>
#include <1131/ModuleFormats.h>
#include <1131/NvData.h>
#include <rackio/IoTypes.h>

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <span>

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

/// A kind of download has the code of its general command. The others have services of their own.
enum DownloadKind : std::uint8_t {
    DOWNLOAD_SESSION = 0,
    PROGRAM_BLOCKS = LAST_LADDER_COMMAND + 1,
    PARAMETER_BLOCKS,
    TAG_BLOCKS,
    NUM_DOWNLOAD_KINDS,
};

/// The blocks of one kind are numbered from 0 on, and again from 0 when the numbers are used up;
/// but the last one has a number of its own.
inline constexpr std::uint8_t LAST_BLOCK = 255;

/// How far the blocks of one kind have come.
struct BlockList {
    std::uint16_t taken; ///< 0: none has come yet
    std::uint8_t latest; ///< its number

    bool hasBegun() const { return taken != 0; }
    bool isUnfinished() const { return hasBegun() && latest != LAST_BLOCK; }
    /// The tool sends a block again when it has missed the answer.
    bool isRepeated(std::uint8_t number) const { return hasBegun() && number == latest; }
    /// How many blocks of its list came before; none when the ones before it are missing.
    std::optional<std::uint16_t> placeOf(std::uint8_t number) const;
    void note(std::uint8_t number, std::uint16_t place) {
        *this = {static_cast<std::uint16_t>(place + 1), number};
    }
};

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
struct StagedDownload : DownloadOwner, SProjectStamp, SExtent, SModuleCounts {
    /// It began with a session, which declares everything anew. Without one a download changes what
    /// it names, and nothing else.
    bool hasSession;
    bool declaresModules;
    /// Its I/O counts are meant for the 1131 flexible block.
    bool declaresBlock;
    std::array<BlockList, NUM_DOWNLOAD_KINDS> lists;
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
    bool lacksImageParts;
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
    /// Of the modules that a session has left out, takes away those whose slot has another one now.
    /// Another project keeps only the local analog ones, which last until their command empties
    /// them.
    void dropModulesLeftOut();
    /// Gives the modules that stay their signals and counts, so that no output jumps. Inputs
    /// of another project begin anew.
    void carryLiveValues(bool isOfSameProject);

    /// Whether a host reads back what is staged: its own download, and a committed one.
    bool isShownTo(const HostLink& link) const {
        return state() == DownloadState::Committed || isOf(link);
    }
    /// Whether it clears what a keep list does not name: a session always does.
    bool tellsWhatStays(std::uint8_t keepList) const {
        return hasSession || lists[keepList].hasBegun();
    }
    bool bringsTags() const { return lists[TAG_BLOCKS].hasBegun(); }
    /// Whether it goes on with the data in force.
    bool isOfSameProject() const;
    /// Whether all it does is give data new values.
    bool bringsOnlyValues() const;
    /// Whether it is a table or modules that mean something alone, and have come. They need no
    /// commit.
    bool isWholeAlone() const;
    /// Whether the host repeats the last block of what has needed no commit.
    bool isRepeatedAlone(const HostLink& link, DownloadBlock block) const {
        return state() == DownloadState::None && had(link) && isWholeAlone() &&
               lists[block.kind].isRepeated(block.number);
    }
    /// Whether a table of the host's may be meant alone though other things have come: the host may
    /// have given its download up, as it has paused, or has left another list unfinished.
    bool mayStandAlone(std::uint8_t kind) const;
    bool leavesProjectAsItIs() const {
        return bringsOnlyValues() || (isWholeAlone() && !declaresModules);
    }

    /// Begins a download on the configuration in force.
    void begin(const HostLink& link, DownloadBlock first);
    /// The same with a session, which resets the ranges, counts and lists that it brings anew.
    void beginSession(const HostLink& link);
    /// Puts back what there was before the last beginning.
    void undoBeginning();
    /// A host has written a datum while the committed download waits, which would bring back the
    /// value before.
    void noteHostsValue(const Datum& datum);
    /// Puts a table of these blocks in force, when it is whole, and keeps it for the commit too.
    void putInForce(std::uint8_t table);
    /// Puts the configuration tables and the groups of variables in force.
    void putInForce();

private:
    template <typename IsOne>
    bool bringsOnly(IsOne isOne) const;
    bool brings(IOType module) const;
    static bool isOfModules(std::uint8_t kind);
};

extern StagedDownload stagedDownload;

} // namespace ladder
