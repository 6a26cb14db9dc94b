// The one way into a block instance, for the schedule, hosts, links, alerts, Modbus, web pages and
// the redundancy transfer alike.
//
// FBAccess takes a request record; the functions below it make the common requests. Every index and
// length is checked here, so callers may pass on what a host sent.
#pragma once

#include <blocks/Instances.h>

namespace blocks {

enum class FBCommand : std::uint8_t {
    Execute = 0,
    Write = 1,
    Read = 2,
    Init = 3,
    ObjectDescription = 4,
    InstantiateOrDelete = 5,
    FindByTag = 6,
    IndexLists = 7,
    ConfigureView = 8,
    ParameterUse = 9,
    AddInternalLink = 10,
    RemoveInternalLink = 11,
};

/// A view that is put together at run time: the relative indexes of its parameters.
struct ConfiguredView {
    std::uint8_t count;
    std::uint16_t length; ///< expected bytes of all values
    std::uint16_t relativeIndexes[251];
};
/// Where a configured view leaves its values after an execution that follows a request.
struct ViewBuffer {
    std::uint8_t requested;
    std::uint8_t values[512];
};

/// What command 7 answers for alerts; an entry of kind 0 ends them.
struct AlertEntry {
    be16 kind;      ///< an Alert
    be16 parameter; ///< relative index
    be16 priority;  ///< relative index of the priority parameter, 0 none
};

/// What a read with SUB_ADDRESS answers.
struct ParameterAddress {
    be32 place; ///< a HeapXAddress
    be16 size;
};

struct FBAccessRequest {
    FBCommand command;
    std::uint8_t slot = 0; ///< in; out for a new instance (255 none) and for a search (100 none)
    std::uint16_t relativeIndex = 0; ///< in; out for a search
    std::uint8_t subindex = 0;
    bool fromHost = false; ///< refuses the subindexes that are the framework's own
    /// 1 instantiate, 2 delete; 0 alarms, 1 inputs and outputs; 0 input, 1 output
    std::uint8_t selector = 0;
    FBInitKind initKind = FBInitKind::New;
    std::uint32_t ddItem = 0;     ///< the type to instantiate, or DD member of a parameter to find
    std::uint16_t inputIndex = 0; ///< OD indexes of an internal link
    std::uint16_t outputIndex = 0;
    std::span<const std::uint8_t> data = {}; ///< what to write, or the tag to find
    std::span<std::uint8_t> room = {};       ///< where a read puts its bytes
    const ConfiguredView* view = nullptr;
    ViewBuffer* viewBuffer = nullptr;

    // answers
    std::uint8_t result = 0;
    std::uint16_t length = 0;           ///< bytes put into room
    std::uint16_t nextIndex = 0;        ///< OD index of the next block of the chain, 0 none
    const DataType* dataType = nullptr; ///< of the parameter that a search found
};

/// 0 when the request was served, with its answers filled in; 1 when it names a free slot.
std::uint8_t FBAccess(FBAccessRequest& request);

/// A type whose memory image is its wire form. An array is no value but room.
template <typename T>
concept WireValue = alignof(T) == 1 && std::is_trivially_copyable_v<T> && !std::is_array_v<T>;

/// Writes a parameter; answers an FBWriteResult, WRITE_BAD_INDEX for a free slot.
FBWriteResult writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                             std::span<const std::uint8_t> data);
template <WireValue T>
FBWriteResult writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                             const T& value) {
    return writeParameter(slot, relativeIndex, subindex, memoryOf(value));
}
/// Reads a parameter into `room`; answers the number of bytes, 0 when there is nothing to read.
std::uint16_t readParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                            std::span<std::uint8_t> room);
/// Reads a parameter that is a T; false when it is not or there is nothing to read.
template <WireValue T>
bool readParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                   T& value) {
    return readParameter(slot, relativeIndex, subindex, memoryOf(value)) == sizeof value;
}

// --- instances -----------------------------------------------------------------------------------

/// Makes an instance of the type; answers its slot, 255 when there can be none.
std::uint8_t FBInstantiate(std::uint32_t ddItem);
/// 0, or why the block stays: 3 not out of service or executing, 6 free slot, 7 resource block.
std::uint8_t FBDelete(std::uint8_t slot);
/// Cold start: empties the slots and makes the first instances. 0 when one could not be made.
std::uint8_t FBFirstTime();
/// Whether this program can use the instances that were kept. Asked at a warm start, which is a
/// cold one if not.
bool checkBlocks();
/// A fingerprint of which type and parameter each number stands for: links, schedules and the
/// instances are kept, and copied by the partner, as numbers.
std::uint64_t parameterOrder();
/// Its part of that: the name, the member that keeps the value, and the words for its values.
std::uint64_t meaningOf(const Parameter& parameter);
/// Warm start: 0, or the worst result of the instances that could not start and were dropped.
std::uint8_t FBPowerUp();
/// Before the schedule goes on after a stop.
void FBResume();
/// Gives every parameter of every block its default; the block headers stay.
std::uint8_t FBDefault();
/// Once a second.
void FFBlocksCycle_1s_Routine();

// --- OD indexes of the function block VFD --------------------------------------------------------

/// 255 for the index of a block parameter, else 0.
std::uint8_t FbsIsValidBlockIndex(std::uint16_t index);
/// The slot of a block parameter's index, NO_SLOT for another index.
std::uint8_t FbsGetBlockPos(std::uint16_t index);
std::uint16_t FbsGetRelativeIndex(std::uint16_t index);
std::uint16_t FbsGetIdxFromPosAndRelIdx(std::uint8_t slot, std::uint16_t relativeIndex);
/// The slot of a view's index, NO_SLOT for another index.
std::uint8_t FbsGetBlkViewPos(std::uint16_t index);
std::uint16_t FbsGetBlkViewRelativeIndex(std::uint16_t index);

// --- internal links ------------------------------------------------------------------------------

/// Feeds an input from an output; an input has one source, the last one added. Answers 0, or 2 when
/// the parameters cannot be linked, 3 when their lengths differ.
std::uint8_t AddInternalLink(std::uint16_t inputIndex, std::uint16_t outputIndex);
std::uint8_t RemoveInternalLink(std::uint16_t inputIndex);
/// Of all blocks.
void removeInternalLinks();
/// Tells an I/O block that its input became the end of a link, or no longer is; 1 when it took
/// note.
std::uint8_t NewLinkAnnunciation(std::uint16_t index, std::uint8_t linked);
/// Not 0: every internal link is logged when it is made, copied or deleted with its block.
extern std::uint8_t DGB_INTLINK;
/// 255 when a link or subscription ends at the input, else 0.
std::uint8_t CheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex);
/// Whether anything feeds the input. The status alone does not tell: a linked input is out of
/// service when its source is.
bool isConnected(const Block& block, ParameterName input);

// --- execution -----------------------------------------------------------------------------------

/// A link between two blocks of this device, by slots and relative indexes.
struct LocalLink {
    std::uint8_t source;
    std::uint8_t target;
    std::uint16_t output;
    std::uint16_t input;
};
// What the schedule does all the time, without a request record. The caller has the processor.

/// A read of the output and a write of the input with SUB_LINKED_VALUE.
void copyValue(const LocalLink& link);
/// Runs one block; answers the OD index of the next one of its chain. One that is running already
/// (its own execution may run chains that lead back to it) or being written only names that.
std::uint16_t executeBlock(const Block& block);

/// Runs a block and the chain that it names, each block once, with the shell's work around each;
/// 255 runs only the shell's work before blocks.
void FbkApExecuteFunctionBlock(std::uint8_t slot);
/// A function block that nobody executes any more goes out of service until it is executed again.
void restFunctionBlock(std::uint8_t slot);

// --- descriptions --------------------------------------------------------------------------------

/// Describes a parameter or view as hosts see it; answers the length, 0 without such an object.
/// Subindex 0 asks for the short form. `base` is the OD index of the block's first parameter.
std::uint8_t FBGetOd(std::uint8_t type, std::span<std::uint8_t> room, std::uint16_t base,
                     std::uint16_t relativeIndex, std::uint8_t subindex);
std::uint16_t GetBlockNrParam(std::uint8_t type);
/// Writes the type's mnemonic, 5 characters and a NUL; answers its profile.
std::uint16_t getFBlockMnemonic(std::uint8_t type, char* text);

} // namespace blocks
