// Requests go to FBAccess as a host's. The directory is made from the instances whenever it is
// read, so it is right whoever has changed them.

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
/// Of a block's six views, the last one is put together inside the device.
constexpr std::uint16_t CONFIGURED_VIEW = 5;
/// As the relative index of a search: look for the identifier instead.
constexpr std::uint16_t NO_PARAMETER = 0xFFFF;

/// The request for a parameter or view; its slot is NO_SLOT when the index names neither.
FBAccessRequest requestFor(FBCommand command, std::uint32_t anyIndex, std::uint32_t subindex) {
    const auto index = static_cast<std::uint16_t>(anyIndex);
    const bool view = VIEWS.has(index);
    return {.command = command,
            .slot = view ? FbsGetBlkViewPos(index) : FbsGetBlockPos(index),
            .relativeIndex = view ? FbsGetBlkViewRelativeIndex(index) : FbsGetRelativeIndex(index),
            .subindex =
                subindex == 0 ? std::uint8_t{SUB_WHOLE} : static_cast<std::uint8_t>(subindex),
            .fromHost = true};
}

Refusal check(const FBAccessRequest& access, std::uint32_t subindex) {
    if (access.slot == NO_SLOT)
        return NO_SUCH_OBJECT;
    return subindex >= SUB_LINK_ANNOUNCED && subindex != SUB_WHOLE ? TYPE_CONFLICT : DONE;
}

bool isConfiguredView(const FBAccessRequest& access) {
    return isOccupied(access.slot) &&
           access.relativeIndex == blockAt(access.slot).type.parameterRoom() + CONFIGURED_VIEW;
}

/// Serves a request that answers with bytes, and appends them.
Refusal fetch(FBAccessRequest access, std::span<std::uint8_t> room, ByteWriter& out) {
    access.room = room;
    if (FBAccess(access) != 0 || access.length == 0)
        return NO_DATA;
    return out.bytes(room.first(access.length)).good() ? DONE : NO_DATA;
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

constexpr std::uint8_t NO_SUCH_INSTANCE = 1;
constexpr std::uint8_t UNKNOWN_ACTION = 8;

std::uint8_t slotOf(const ActionObject& action) {
    std::uint16_t seen = 0;
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && blockAt(slot).staticArea.header.ddItem == action.ddItem &&
            ++seen == action.ordinal)
            return slot;
    return NO_SLOT;
}

/// Carries the action out; answers 0, or why not.
std::uint8_t CheckActionObj(const ActionObject& action) {
    FBAccessRequest request{.command = FBCommand::InstantiateOrDelete,
                            .selector = action.action,
                            .ddItem = action.ddItem};
    if (action.action == ActionObject::DELETE)
        request.slot = slotOf(action);
    else if (action.action != ActionObject::INSTANTIATE)
        return UNKNOWN_ACTION;
    if (request.slot == NO_SLOT)
        return NO_SUCH_INSTANCE;
    FBAccess(request);
    if (request.result == 0) {
        FbAlertInit(request.slot);
        ucUpdateFbInfo = 1;
    }
    return request.result;
}

} // namespace

bool belongsToBlocks(hse::Vfd vfd, std::uint32_t index) {
    return vfd == hse::FUNCTION_BLOCK_VFD &&
           (PARAMETERS.has(index) || VIEWS.has(index) || HIGH_PARAMETERS.has(index));
}

Refusal readBlock(const hse::OdRequest& request, ByteWriter& value) {
    const FBAccessRequest access = requestFor(FBCommand::Read, request.index, request.subindex);
    if (const Refusal refusal = check(access, request.subindex))
        return refusal;
    std::array<std::uint8_t, 1052> room;
    return isConfiguredView(access) ? NO_DATA : fetch(access, room, value);
}

Refusal writeBlock(const hse::OdRequest& request) {
    FBAccessRequest access = requestFor(FBCommand::Write, request.index, request.subindex);
    if (const Refusal refusal = check(access, request.subindex))
        return refusal;
    if (VIEWS.has(request.index))
        return VIEW_NOT_WRITABLE;
    access.data = request.data;
    if (FBAccess(access) != 0)
        return applicationError(WRITE_BAD_INDEX);
    return access.result == WRITE_DONE ? DONE : applicationError(access.result);
}

Refusal describeBlock(std::uint16_t index, bool longForm, ByteWriter& description) {
    FBAccessRequest access = requestFor(FBCommand::ObjectDescription, index, 0);
    access.subindex = longForm;
    std::array<std::uint8_t, 247> room;
    return access.slot == NO_SLOT ? NO_SUCH_OBJECT : fetch(access, room, description);
}

std::optional<std::uint16_t> findTag(const hse::Tag& tag, std::uint32_t member) {
    FBAccessRequest request{.command = FBCommand::FindByTag,
                            .relativeIndex = member == 0 ? std::uint16_t{0} : NO_PARAMETER,
                            .ddItem = member,
                            .data = hse::bytesOf(tag)};
    FBAccess(request);
    if (request.slot == NO_SLOT)
        return std::nullopt;
    return FbsGetIdxFromPosAndRelIdx(request.slot, request.relativeIndex);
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
    const std::uint8_t result = CheckActionObj(asActionObject);
    return result == 0 ? DONE : applicationError(result);
}

} // namespace shell
