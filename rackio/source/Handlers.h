// The read and write handlers of the module types, for the table ksIoServerInfo, and what they
// share.
//
// A handler exchanges one module's data with the images of the clients it serves. It makes one bus
// access for both.
#pragma once

#include <rackio/Debug.h>
#include <rackio/HartImage.h>
#include <rackio/LadderRecords.h>
#include <rackio/ModuleBus.h>
#include <rackio/ModuleScan.h>
#include <rackio/Readings.h>
#include <rackio/ScanOwner.h>

#include <span>

Handler IOSRdDI, IOSWrDO, IOSRd8DI4DO, IOSRdAI, IOSWr4AO, IOSRdPul;
Handler IOSRdTemp, RdTemp;
Handler IOSRdHart, IOSWrHart, RdHart;
Handler IOSRdDIRed, IOSWrDORed, IOSRdAIRed, IOSWrAORed;

/// Execute the transducer blocks that are bound to the module.
void CallTempExe(const ConfModule& module);
void CallTbhExe(const ConfModule& module);

inline void executeBlock(std::uint8_t position) {
    if (position < NO_BLOCK_POSITION)
        blocksSide.FbkApExecuteFunctionBlock(position);
}

constexpr std::size_t placeOf(std::uint8_t rack, std::uint8_t slot) {
    return std::size_t{rack} * IO_SLOTS + slot;
}

// --- the clients ---------------------------------------------------------------------------------

inline constexpr std::uint8_t TOLERATED = 3; ///< times that an analog module may be missed

template <typename Record>
Record* imageOfBlocks(IOClients users, const ConfModule& module) {
    return users & IO_BLOCKS ? module.blocks.as<Record>() : nullptr;
}
template <typename Record>
Record* recordOfLadder(IOClients users, const ConfModule& module, std::size_t count = 1) {
    return users & IO_LADDER ? module.ladder.as<Record>(count) : nullptr;
}

/// Whether the blocks' points keep what they have after a take-over.
bool blocksOutputsAreHeld();
/// Counts an execution of the HC block; true when it is the last for which they are held.
bool countHeldExecution();

/// The clients whose outputs stay as the modules have them: frozen, or held after a take-over.
inline IOClients restingOutputs() {
    const std::uint8_t blocks = blocksOutputsAreHeld() ? IO_BLOCKS : 0;
    const std::uint8_t ladder = ladderSide.getLadOutScanType() == LadFreeze ? IO_LADDER : 0;
    return blocks | ladder;
}

/// What the ladder has read of its modules stands still, also where the blocks go on reading them.
/// A stopped program needs nothing new, and its inputs may be frozen.
inline bool ladderInputsAreFrozen() {
    return ladderSide.getLadInScanType() != InScan;
}
/// Whether the ladder takes part in reading the module. New inputs are read once in any case.
bool ladderReads(const ConfModule& module, std::size_t place);

/// The users that take part in this scan-in and scan-out.
inline IOClients readersOf(IOClients users, const ConfModule& module, std::uint8_t rack,
                           std::uint8_t slot) {
    const std::uint8_t blocks = ucBlkInScanType != BlockStop ? IO_BLOCKS : 0;
    const std::uint8_t ladder = ladderReads(module, placeOf(rack, slot)) ? IO_LADDER : 0;
    return users & (blocks | ladder);
}
inline IOClients writersOf(IOClients users) {
    const std::uint8_t stopped = ucBlkOutScanType == BlockStop ? IO_BLOCKS : 0;
    return users & ~(stopped | restingOutputs());
}

/// Whether the module tells the ladder something that it has to read before it runs. Pulses are
/// counted anyway.
bool readsForLadder(const ConfModule& module);
inline constexpr std::uint8_t ALL_INPUT_GROUPS = 0xFF;
/// The ladder has to read the module in this place. Bit n: it has not used input group n so far.
void awaitReading(std::size_t place, std::uint8_t newGroups);
/// Whether the ladder's records lack something that this module tells.
bool isNewForLadder(std::size_t place);
/// The input groups of the module that the ladder takes now, a bit for each.
std::uint8_t groupsThatLadderTakes(std::size_t place);
/// Whether the ladder has still to read a module.
bool ladderIsWaiting();
/// Whether the ladder has to read this module, which nobody has asked since it began.
bool ladderAwaits(const ConfModule& module, std::size_t place);
/// The module has been asked, and will answer in a later scan; or it has been read; or there is no
/// reading to come for now.
void readingIsAsked(std::size_t place);
void readingIsMade(std::size_t place);
void readingIsMissing(std::size_t place);
/// The module has answered, and nothing of it is right. After some such answers that is its
/// reading.
void readingIsWrong(std::size_t place);
/// After an exchange with a local module: the ladder does not wait for one that is not there.
void lookForModule(const ConfModule& module, std::size_t place);
/// Whether the slot holds a local module of the type.
bool holdsModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type);

/// The points of the blocks that take their fault-state values in this scan-out; `selected` are
/// those that do when the module starts again.
inline std::uint8_t pointsInFaultState(std::uint8_t selected) {
    if (ucBlkOutScanType == OutScanFault)
        return 0xFF;
    return ucBlkOutScanType == OutScanPowerUp ? selected : 0;
}

/// Writes the modules that only the blocks use, between two scans of the ladder.
void scanOutModulesOfBlocks();
/// Writes the module in a place of the active area between two scans.
void scanOutModule(std::size_t place);
/// Reads the inputs that a download brings the blocks, which compute with them before the download
/// comes into use and with it their outputs. These begin where a running ladder has them.
void readAheadForBlocks();
/// A slot gets another type. The groups of discrete outputs that only the one before has go off,
/// whoever rests: nobody writes them any more.
void switchOffGroupsLeft(std::size_t place, std::uint8_t before, std::uint8_t next);
/// The scan by which the HC block begins after a start. It writes the blocks' outputs alone, as the
/// ladder has computed nothing yet; and even while a supply has failed, as they are off until the
/// fail line rises.
void makeFirstScan();

/// Milliseconds from one scan to the next.
inline std::uint32_t passDuration() {
    return ucCallMIOScan == ScanOwner::Blocks ? blocksSide.SmGetTargetFbMacrocycle() / 32
           : ladderIsWaiting()                ? IOS_WAITING_SCAN_MS
                                              : ladderSide.ladderGetActualMacrocyle();
}

/// A record as it goes over the bus.
template <typename Record>
std::span<std::uint8_t> bytesOf(Record& record) {
    static_assert(alignof(Record) == 1);
    return memoryOf(record);
}

// --- discrete points -----------------------------------------------------------------------------

inline void takeInputs(SPoint& group, std::uint8_t inputs) {
    if (group.input == FLAG_ON && group.configured == FLAG_ON)
        group.bits = inputs;
}

/// What a group of the ladder's outputs has while no program computes it.
inline std::uint8_t saveValues(std::size_t group) {
    return ladderSide.ucSaveMode[group] & IOSPointsOfLadder(group);
}

/// One group of outputs with the images of the clients that take part.
struct OutputGroup {
    std::uint8_t offset; ///< in the module's window
    std::uint8_t points;
    const PointOwner* owners;
    ImageDO* blocks;
    SPoint* ladder;
    IOClients resting; ///< users of the module whose points stay as it has them

    std::uint8_t pointsOf(IOClient client) const;
    /// What the module is to get, by the table in DiscreteOutputs.cpp. Both images then hold what
    /// was written; points at rest stay in them, too, as they are.
    std::uint8_t compose(std::uint8_t inModule, std::uint8_t rack, std::uint8_t slot) const;
};
OutputGroup outputGroup(IOClients clients, const ConfModule& module, std::uint8_t offset);

/// A module of the active area gets other owners. What the blocks leave to a stopped ladder has its
/// save value from then on, as no program computes it. Of a running one it is off, unless the
/// program gives it a value.
void saveOutputsLeft(const ConfModule& before, const ConfModule& now, std::size_t place);
