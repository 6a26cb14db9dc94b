// The directory is made from the instances whenever it is read, so it is right whoever has changed
// them.

#include "dictionary/BlockObjects.h"

#include <APShell/Alerts.h>
#include <APShell/Links.h>
#include <blocks/FBAccess.h>

using namespace blocks;

namespace shell {

ActionObject asActionObject;

namespace {

// --- parameters and views ------------------------------------------------------------------------

constexpr IndexRange PARAMETERS{1200, BLOCK_SLOTS* PARAMETER_ROOM};
constexpr IndexRange VIEWS{20046, 600};
constexpr IndexRange HIGH_PARAMETERS{20681, 65536 - 20681};

constexpr auto NO_DATA = applicationError(1);
constexpr auto VIEW_NOT_WRITABLE = applicationError(4);

/// A parameter or view as the blocks know it.
struct BlockPart {
    explicit BlockPart(std::uint32_t anyIndex) {
        const auto index = static_cast<std::uint16_t>(anyIndex);
        const bool view = VIEWS.has(index);
        slot = view ? FbsGetBlkViewPos(index) : FbsGetBlockPos(index);
        relativeIndex = view ? FbsGetBlkViewRelativeIndex(index) : FbsGetRelativeIndex(index);
    }

    std::uint8_t slot; ///< NO_SLOT when the index names neither
    std::uint16_t relativeIndex;
};

/// Whether a host may read or write under the subindex.
Refusal check(const BlockPart& part, std::uint32_t subindex) {
    if (part.slot == NO_SLOT)
        return NO_SUCH_OBJECT;
    return subindex >= SUB_LINK_ANNOUNCED && subindex != SUB_WHOLE ? TYPE_CONFLICT : DONE;
}

std::uint8_t wholeIfZero(std::uint32_t subindex) {
    return subindex == 0 ? std::uint8_t{SUB_WHOLE} : static_cast<std::uint8_t>(subindex);
}

/// Appends what a block has answered.
Refusal append(Bytes answer, ByteWriter& out) {
    return !answer.empty() && out.bytes(answer).good() ? DONE : NO_DATA;
}

// --- the directory -------------------------------------------------------------------------------

/// Which of DirectoryHead::blocks lists a class.
std::size_t listOf(BlockClass blockClass) {
    switch (blockClass) {
    case BlockClass::Rs:
        return 0;
    case BlockClass::TrdConfigIo:
    case BlockClass::TrdIo:
    case BlockClass::Trd:
        return 1;
    default:
        return 2;
    }
}

constexpr std::size_t DIRECTORY_OBJECT_SIZE = WORDS_PER_DIRECTORY_OBJECT * sizeof(be32);

struct Directory {
    DirectoryHead head;
    DirectoryEntry blocks[BLOCK_SLOTS];
    std::uint8_t
        zeros[MOST_DIRECTORY_OBJECTS * DIRECTORY_OBJECT_SIZE - sizeof head - sizeof blocks];
};

constexpr DirectoryHead HEAD_WITHOUT_BLOCKS{
    .lists = {offsetof(DirectoryHead, blocks) / sizeof(be32) + 1, 3},
    .composites = {
        {ACTION_INDEX, 1},
        {FIRST_LINK_INDEX, LINK_OBJECTS},
        {ALERT_OBJECTS.first, ALERT_OBJECTS.count},
        {CONTAINER_OBJECTS.first, 0}, // trend objects
        {CONTAINER_OBJECTS.first, 0}, // domains
        {CONTAINER_OBJECTS.first, CONTAINER_OBJECTS.count + CONTAINER_REVISIONS.count},
        {CONTAINER_NAMES.first, CONTAINER_NAMES.count},
    }};

Directory BuildFbOd() {
    Directory directory{HEAD_WITHOUT_BLOCKS};
    DirectoryHead& head = directory.head;
    std::uint32_t listed = 0;
    const auto words = [&listed] {
        return static_cast<std::uint32_t>((sizeof head + listed * sizeof(DirectoryEntry)) / 4);
    };
    for (std::size_t list = 0; list < std::size(head.blocks); ++list)
        for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
            if (!isOccupied(slot) || listOf(blockAt(slot).type.blockClass) != list)
                continue;
            if (++head.blocks[list].count == 1)
                head.blocks[list].start = words() + 1;
            directory.blocks[listed++] = {FbsGetIdxFromPosAndRelIdx(slot, 0),
                                          blockAt(slot).staticArea.header.numberOfParameters.get()};
        }
    head.objects = (words() - 1) / WORDS_PER_DIRECTORY_OBJECT + 1;
    head.entries = listed + std::size(head.composites) + std::size(head.blocks);
    return directory;
}

// --- the action object ---------------------------------------------------------------------------

constexpr auto NO_SUCH_INSTANCE = applicationError(1);
constexpr auto NOT_INSTANTIATED = applicationError(2);
constexpr auto UNKNOWN_ACTION = applicationError(8);

std::optional<std::uint8_t> slotOf(const ActionObject& action) {
    std::uint16_t seen = 0;
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && blockAt(slot).staticArea.header.ddItem == action.ddItem &&
            ++seen == action.ordinal)
            return slot;
    return std::nullopt;
}

/// Carries the action out.
Refusal CheckActionObj(const ActionObject& action) {
    std::optional<std::uint8_t> slot;
    switch (action.action) {
    case ActionObject::INSTANTIATE:
        slot = FBInstantiate(action.ddItem);
        if (!slot)
            return NOT_INSTANTIATED;
        break;
    case ActionObject::DELETE:
        slot = slotOf(action);
        if (!slot)
            return NO_SUCH_INSTANCE;
        if (const Deletion result = FBDelete(*slot); result != Deletion::Done)
            return applicationError(static_cast<std::uint8_t>(result));
        break;
    default:
        return UNKNOWN_ACTION;
    }
    FbAlertInit(*slot);
    ucUpdateFbInfo = 1;
    return DONE;
}

} // namespace

bool belongsToBlocks(hse::Vfd vfd, std::uint32_t index) {
    return vfd == hse::FUNCTION_BLOCK_VFD &&
           (PARAMETERS.has(index) || VIEWS.has(index) || HIGH_PARAMETERS.has(index));
}

Refusal readBlock(const hse::OdRequest& request, ByteWriter& value) {
    const BlockPart part(request.index);
    if (const Refusal refusal = check(part, request.subindex))
        return refusal;
    std::array<std::uint8_t, 1052> room;
    return append(readParameter(part.slot, part.relativeIndex, wholeIfZero(request.subindex),
                                std::span(room)),
                  value);
}

Refusal writeBlock(const hse::OdRequest& request) {
    const BlockPart part(request.index);
    if (const Refusal refusal = check(part, request.subindex))
        return refusal;
    if (VIEWS.has(request.index))
        return VIEW_NOT_WRITABLE;
    const FBWriteResult result =
        writeParameter(part.slot, part.relativeIndex, wholeIfZero(request.subindex), request.data);
    return result == WRITE_DONE ? DONE : applicationError(result);
}

Refusal describeBlock(std::uint16_t index, bool longForm, ByteWriter& description) {
    const BlockPart part(index);
    if (part.slot == NO_SLOT)
        return NO_SUCH_OBJECT;
    std::array<std::uint8_t, 247> room;
    return append(FBGetOd(part.slot, part.relativeIndex, longForm, room), description);
}

std::optional<std::uint16_t> findTag(const hse::Tag& tag, std::uint32_t member) {
    const std::optional slot = FBFindTag(tag);
    const std::optional parameter = slot ? findMember(*slot, member) : std::nullopt;
    return parameter ? std::optional(FbsGetIdxFromPosAndRelIdx(*slot, *parameter)) : std::nullopt;
}

std::size_t directoryObjects() {
    return BuildFbOd().head.objects;
}

Refusal FBReadDirectoryObj(const Access& access, ByteWriter& value) {
    value.bytes(hse::bytesOf(BuildFbOd()).subspan(access.place * access.size, access.size));
    return DONE;
}

Refusal FBWriteActionObj(const Access& access) {
    store<asActionObject>(access);
    return CheckActionObj(asActionObject);
}

} // namespace shell
