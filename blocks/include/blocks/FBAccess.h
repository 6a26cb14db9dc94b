// The one way into a block instance, for the schedule, hosts, links, alerts, Modbus, web pages and
// the redundancy transfer alike. Every slot, index and length is checked here, so callers may pass
// on what a host sent.
#pragma once

#include <blocks/Instances.h>

#include <optional>

namespace blocks {

// --- parameters ----------------------------------------------------------------------------------

/// A type whose memory image is its wire form. An array is no value but room.
template <typename T>
concept WireValue = alignof(T) == 1 && std::is_trivially_copyable_v<T> && !std::is_array_v<T>;

/// What is written or looked for: bytes, or a value whose memory image they are.
struct WireBytes : std::span<const std::uint8_t> {
    using span::span;
    WireBytes(span bytes) : span(bytes) {}
    template <WireValue T>
    WireBytes(const T& value) : span(memoryOf(value)) {}
};

/// Writes a parameter or one of its elements as a host may: not while the block runs, nor past the
/// write lock.
FBWriteResult writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                             WireBytes value);
/// The module's own write, which neither stops. The parameter's rule says what it takes: an input
/// its status alone, a block header its period, most others their whole value.
FBWriteResult writeInternally(std::uint8_t slot, std::uint16_t relativeIndex, WireBytes value);
/// What a link or subscription brings to an input; neither stops it.
FBWriteResult writeLinkedValue(std::uint8_t slot, std::uint16_t relativeIndex, WireBytes value);

/// Reads a parameter, one of its elements or a view into `room`; answers the part of it that the
/// value takes, empty when there is nothing to read or the block is running.
std::span<std::uint8_t> readParameter(std::uint8_t slot, std::uint16_t relativeIndex,
                                      std::uint8_t subindex, std::span<std::uint8_t> room);
/// Reads a parameter that is a T; false when it is not or there is nothing to read.
template <WireValue T>
bool readParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                   T& value) {
    return readParameter(slot, relativeIndex, subindex, memoryOf(value)).size() == sizeof value;
}

/// The slot of the block with the tag, of which a NUL ends the comparison; the lowest of several.
std::optional<std::uint8_t> FBFindTag(WireBytes tag);
/// The relative index of the parameter that the device description knows as that member. 0 is the
/// block header.
std::optional<std::uint16_t> findMember(std::uint8_t slot, std::uint32_t ddMember);

// --- instances -----------------------------------------------------------------------------------

/// Makes an instance of the type; answers its slot, none when there can be no other one.
std::optional<std::uint8_t> FBInstantiate(std::uint32_t ddItem);

/// Whether a block was deleted, or why it stays; in the numbers that hosts know.
enum class Deletion : std::uint8_t {
    Done = 0,
    NotOutOfService = 3, ///< or it is running
    FreeSlot = 6,
    ResourceBlock = 7,
};
Deletion FBDelete(std::uint8_t slot);
/// Cold start: empties the slots and makes the first instances. False when one could not be made.
bool FBFirstTime();
/// Whether this program can use the instances that were kept. Asked at a warm start, which is a
/// cold one if not.
bool checkBlocks();
/// A fingerprint of which type and parameter each number stands for: links, schedules and the
/// instances are kept, and copied by the partner, as numbers.
std::uint64_t fingerprintOfParameters();
/// Its part of that: the name, the member that keeps the value, and the words for its values.
std::uint64_t fingerprintOf(const Parameter& parameter);
/// Warm start. False when an instance could not start and was dropped.
bool FBPowerUp();
/// When the blocks go on after a break, and when values come that still were from before it.
void FBResume();
/// Gives every parameter of every block its default; the block headers stay.
void FBDefault();
/// Once a second.
void FFBlocksCycle_1s_Routine();

// --- OD indexes of the function block VFD --------------------------------------------------------

/// Of the parameters of a flexible block, which only the last slot can hold.
inline constexpr std::uint16_t FIRST_FLEXIBLE_INDEX = 65266;

/// Whether it is the index of a block parameter, of which the slot may be free.
bool FbsIsValidBlockIndex(std::uint16_t index);
/// The slot of a block parameter's index, NO_SLOT for another index.
std::uint8_t FbsGetBlockPos(std::uint16_t index);
std::uint16_t FbsGetRelativeIndex(std::uint16_t index);
std::uint16_t FbsGetIdxFromPosAndRelIdx(std::uint8_t slot, std::uint16_t relativeIndex);
/// The slot of a view's index, NO_SLOT for another index.
std::uint8_t FbsGetBlkViewPos(std::uint16_t index);
std::uint16_t FbsGetBlkViewRelativeIndex(std::uint16_t index);

// --- internal links ------------------------------------------------------------------------------

/// What became of a link, in the numbers that the log gives.
enum class LinkResult : std::uint8_t { Linked = 0, NotLinkable = 2, DifferentLengths = 3 };
/// Feeds an input from an output; an input has one source, the last one added.
LinkResult AddInternalLink(std::uint16_t inputIndex, std::uint16_t outputIndex);
void RemoveInternalLink(std::uint16_t inputIndex);
/// Of all blocks.
void removeInternalLinks();
/// Tells an I/O block that its input became the end of a link, or no longer is.
void NewLinkAnnunciation(std::uint16_t index, bool linked);
/// Every internal link is logged when it is made, copied or deleted with its block.
extern bool DGB_INTLINK;
/// Whether a link or subscription ends at the input.
bool CheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex);
/// Whether the block executes for the first time since the module's restart, and the input shows
/// what its source did before that.
bool isFromBeforeRestart(const Block& block, std::uint16_t input);

// --- execution -----------------------------------------------------------------------------------

/// A link between two blocks of this device, by slots and relative indexes.
struct LocalLink {
    std::uint8_t source;
    std::uint8_t target;
    std::uint16_t output;
    std::uint16_t input;
};
// What the schedule does all the time. The caller has the processor.

/// Writes what the output is now as the input's linked value.
void copyValue(const LocalLink& link);
/// Runs one block; answers the OD index of the next one of its chain. One that is running already
/// (its own execution may run chains that lead back to it) or being written only names that.
std::uint16_t executeBlock(const Block& block);

/// Runs a block and the chain that it names, each block once, with the shell's work around each;
/// 255 runs only the shell's work before blocks.
void FbkApExecuteFunctionBlock(std::uint8_t slot);
/// The slot of the block behind it, NO_SLOT for none.
std::uint8_t nextInChain(const Block& block);
/// A function block that nobody executes any more goes out of service until it is executed again.
void restFunctionBlock(std::uint8_t slot);

// --- descriptions --------------------------------------------------------------------------------

/// Describes a parameter or view as hosts see it, in the long or the short form; answers the part
/// of `room` that this takes, empty without such an object.
std::span<std::uint8_t> FBGetOd(std::uint8_t slot, std::uint16_t relativeIndex, bool longForm,
                                std::span<std::uint8_t> room);
std::uint16_t GetBlockNrParam(std::uint8_t type);
/// Writes the type's mnemonic, 5 characters and a NUL; answers its profile.
std::uint16_t getFBlockMnemonic(std::uint8_t type, char* text);

} // namespace blocks
