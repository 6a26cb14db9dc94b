// The one way into a block instance, for the schedule, hosts, links, alerts, Modbus, web pages and
// the redundancy transfer alike.
//
// FBAccess takes a request record; the functions below it make the common requests. Every index and
// length is checked here, so callers may pass on what a host sent.
#pragma once

#include <blocks/Instances.h>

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

/// A view that a host puts together: the relative indexes of its parameters.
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

struct FBAccessRequest {
    FBCommand command;
    std::uint8_t slot = 0; ///< in; out for a new instance (255 none) and for a search (100 none)
    std::uint16_t relativeIndex = 0;
    std::uint8_t subindex = 0;
    /// 1 instantiate, 2 delete; 0 alarms, 1 inputs and outputs; 0 input, 1 output
    std::uint8_t selector = 0;
    FBInitKind initKind = FBInitKind::New;
    std::uint32_t ddItem = 0;     ///< the type to instantiate, or the parameter to find
    std::uint16_t inputIndex = 0; ///< OD indexes of an internal link
    std::uint16_t outputIndex = 0;
    std::span<const std::uint8_t> data = {}; ///< what to write, or the tag to find
    std::span<std::uint8_t> room = {};       ///< where a read puts its bytes
    const ConfiguredView* view = nullptr;
    ViewBuffer* viewBuffer = nullptr;

    // answers
    std::uint8_t result = 0;
    std::uint16_t length = 0;    ///< bytes put into room
    std::uint16_t nextIndex = 0; ///< OD index of the next block of the chain, 0 none
    std::uint16_t dataType = 0;
};

/// 0 when the request was served, with its answers filled in; 1 when it names a free slot.
std::uint8_t FBAccess(FBAccessRequest& request);

/// Writes a parameter; answers an FBWriteResult, WRITE_BAD_INDEX for a free slot.
std::uint8_t writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                            std::span<const std::uint8_t> data);
template <typename T>
std::uint8_t writeParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                            const T& value) requires(alignof(T) == 1 &&
                                                     std::is_trivially_copyable_v<T>) {
    return writeParameter(slot, relativeIndex, subindex,
                          std::span{reinterpret_cast<const std::uint8_t*>(&value), sizeof value});
}
/// Reads a parameter into `room`; answers the number of bytes, 0 when there is nothing to read.
std::uint16_t readParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                            std::span<std::uint8_t> room);
template <typename T>
bool readParameter(std::uint8_t slot, std::uint16_t relativeIndex, std::uint8_t subindex,
                   T& value) requires(alignof(T) == 1 && std::is_trivially_copyable_v<T>) {
    return readParameter(slot, relativeIndex, subindex,
                         std::span{reinterpret_cast<std::uint8_t*>(&value), sizeof value}) ==
           sizeof value;
}

// --- instances
// -------------------------------------------------------------------------------------------

std::uint8_t FBInstantiate(std::uint32_t ddItem); ///< the new slot, 255 on failure
std::uint8_t
FBDelete(std::uint8_t slot); ///< 0, 3 not out of service, 6 free slot, 7 resource block
std::uint8_t FBFirstTime();  ///< cold start: 1, or 0 when an instance could not be made
std::uint8_t FBPowerUp();    ///< warm start: 0, or the worst init result
std::uint8_t FBDefault();
void FFBlocksCycle_1s_Routine();

// --- OD indexes of the function block VFD: callers validate an index before they take it apart
// ---------------

std::uint8_t FbsGetBlockPos(std::uint16_t index);
std::uint16_t FbsGetRelativeIndex(std::uint16_t index);
std::uint16_t FbsGetIdxFromPosAndRelIdx(std::uint8_t slot, std::uint16_t relativeIndex);
std::uint8_t FbsIsValidBlockIndex(std::uint16_t index); ///< 255 a block parameter, else 0
std::uint8_t FbsGetBlkViewPos(std::uint16_t index);
std::uint16_t FbsGetBlkViewRelativeIndex(std::uint16_t index);

// --- links and execution
// ---------------------------------------------------------------------------------------

std::uint8_t AddInternalLink(std::uint16_t inputIndex, std::uint16_t outputIndex);
std::uint8_t RemoveInternalLink(std::uint16_t inputIndex);
std::uint8_t RebuildInternalLink();
/// Tells an I/O block that its input became the end of a link, or no longer is.
std::uint8_t NewLinkAnnunciation(std::uint16_t index, std::uint8_t linked);
/// Runs a block and the chain that it names, with the shell's work around each; 255 runs only the
/// shell's work before blocks.
void FbkApExecuteFunctionBlock(std::uint8_t slot);

/// Describes a parameter or view as hosts see it; answers the length, 0 without such an object.
/// Subindex 0 asks for the short form. `base` is the OD index of the block's first parameter.
std::uint8_t FBGetOd(std::uint8_t type, std::span<std::uint8_t> room, std::uint16_t base,
                     std::uint16_t relativeIndex, std::uint8_t subindex);
std::uint16_t GetBlockNrParam(std::uint8_t type);
/// Writes the type's mnemonic, 5 characters and a NUL; answers its profile.
std::uint16_t getFBlockMnemonic(std::uint8_t type, char* text);

/// 255 when a link or subscription ends at the input, else 0. The shell answers it.
std::uint8_t CheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex);
