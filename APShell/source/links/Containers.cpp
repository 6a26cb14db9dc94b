// A container keeps its list and, beside it, the length that each entry had when a host wrote it.
// A subscriber cuts a report by those lengths; a sender sends none that it would cut in other
// places.

#include "links/Containers.h"

#include "Log.h"
#include "links/LinkLists.h"
#include "links/MovingIndexes.h"
#include <APShell/Mirrored.h>
#include <HseOd/ObjectServer.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <bsp/KeptMemory.h>

using namespace blocks;

namespace shell {

NV_MIRRORED MVCObject asMVCObject[CONTAINERS];
NV_MIRRORED VariableList auiConfVarList[CONTAINERS];

namespace {

struct Control {
    const LinkObject* link = nullptr; ///< that sends it
    bool valid = false;
    std::uint16_t macrocycles = 0; ///< since it was sent
};
Control asMVCCtrl[CONTAINERS];

std::span<const be16> listOf(std::size_t number) {
    return std::span(auiConfVarList[number].entries)
        .first(std::min<std::size_t>(asMVCObject[number].entries, CONTAINER_LIST_LENGTH));
}

/// A container whose list is complete is sent after the next macrocycle.
void FbsInitMVC(std::size_t number) {
    const std::span<const be16> list = listOf(number);
    const std::uint16_t period = asMVCObject[number].period;
    asMVCCtrl[number].valid = period != 0 && !list.empty() && std::ranges::all_of(list, &be16::get);
    asMVCCtrl[number].macrocycles = period;
}

bool isKind(std::uint16_t kind) {
    return kind >= static_cast<int>(LinkService::ContainerPublisher) &&
           kind <= static_cast<int>(LinkService::ContainerReport);
}

bool writeEntry(std::size_t number, std::size_t place, std::uint16_t entry) {
    std::uint16_t length = place == 0 && entry != 0 ? sizeof(MVCObject::revision) : entry;
    if (place != 0 && FbsIsValidBlockIndex(entry)) {
        length = sizeOfParameter(entry);
        if (length == 0) {
            if (logs(LOG_WARNING))
                UdpLogMsg("FBWriteMVCObject - Block executing during this reading - MVC %zu (Last "
                          "Blk/Param: (%d/%d) - DataLen(0)",
                          number, FbsGetBlockPos(entry), FbsGetRelativeIndex(entry));
            return false;
        }
    }
    asMVCObject[number].lengths[place] = length;
    auiConfVarList[number].entries[place] = entry;
    return true;
}

bool writeElement(std::size_t number, std::uint8_t subindex, std::uint16_t value) {
    MVCObject& container = asMVCObject[number];
    switch (subindex) {
    case 0:
        return false;
    case CONTAINER_KIND:
        if (value != 0 && !isKind(value))
            return false;
        container.kind = value;
        return true;
    case CONTAINER_REVISION:
        if (isKind(container.kind))
            container.revision = value;
        return true;
    case CONTAINER_PERIOD:
        container.period = value;
        return true;
    case CONTAINER_NAME:
        return true;
    case CONTAINER_ENTRIES:
        if (value > CONTAINER_LIST_LENGTH)
            return false;
        container.entries = value;
        return true;
    default:
        return writeEntry(number, subindex - CONTAINER_LIST, value);
    }
}

/// Appends the values; false when a block is running or none any more, another one has taken its
/// slot, or they are too many.
bool pack(std::size_t number, ByteWriter& report) {
    const be16* length = asMVCObject[number].lengths.begin();
    for (const std::uint16_t index : listOf(number).subspan(1)) {
        std::array<std::uint8_t, LONGEST_REPORT> room;
        const Bytes value = readValue(index, room);
        const int slot = FbsGetBlockPos(index);
        const int relativeIndex = FbsGetRelativeIndex(index);
        if (value.empty()) {
            if (logs(LOG_WARNING))
                UdpLogMsg("FbsMVCProcessingTask - Block executing during this reading - MVC %zu "
                          "(Last Blk/Param: (%d/%d) - DataLen(%zu)",
                          number, slot, relativeIndex, report.size());
            return false;
        }
        if (value.size() != *++length) {
            if (logs(LOG_WARNING))
                UdpLogMsg("FbsMVCProcessingTask - Another length than listed - MVC %zu (Last "
                          "Blk/Param: (%d/%d) - DataLen(%zu/%d)",
                          number, slot, relativeIndex, value.size(), length->get());
            return false;
        }
        if (!report.bytes(value).good()) {
            asMVCCtrl[number].valid = false;
            if (logs(LOG_WARNING))
                UdpLogMsg("FbsMVCProcessingTask - (uiPos(%zu)) > MVC_LENGTH_BYTES) - MVC %zu "
                          "(Last Blk/Param: (%d/%d) - DataLen(%zu/%zu)",
                          report.size() + value.size(), number, slot, relativeIndex, value.size(),
                          LONGEST_REPORT);
            return false;
        }
    }
    return true;
}

bool isSent(const Control& control) {
    return control.link && control.valid;
}

/// A list as a write finds it.
class ListBefore {
public:
    explicit ListBefore(std::uint32_t name)
        : _name(name), _count(valuesOf(name).size()),
          _list(auiConfVarList[name - CONTAINER_NAMES.first]) {}

    /// The inputs that the container fed and no longer lists have no source any more.
    void releaseDropped() const {
        const std::span<const be16> now = valuesOf(_name);
        for (const be16 input : std::span(_list.entries).subspan(1, _count))
            if (std::ranges::find(now, input) == now.end())
                releaseInput(input);
    }

private:
    std::uint32_t _name;
    std::size_t _count;
    VariableList _list;
};

} // namespace

Refusal readContainer(const Access& access, ByteWriter& value) {
    const MVCObject& container = asMVCObject[access.place];
    const be16 name = CONTAINER_NAMES.first + access.place;
    const auto put = [&value](be16 element) { value.put(be32{element.get()}); };
    std::ranges::for_each(
        std::array{container.kind, container.revision, container.period, name, container.entries},
        put);
    std::ranges::for_each(auiConfVarList[access.place].entries, put);
    return DONE;
}

Refusal readContainerRevision(const Access& access, ByteWriter& value) {
    value.put(asMVCObject[access.place].revision);
    return DONE;
}

Refusal FBWriteMVCObject(const Access& access) {
    const std::uint32_t value = ByteReader(access.data).take<be32>();
    const std::uint32_t name = CONTAINER_NAMES.first + access.place;
    const ListBefore before(name);
    if (value > UINT16_MAX ||
        !writeElement(access.place, access.subindex, static_cast<std::uint16_t>(value)))
        return ACCESS_DENIED;
    if (isSubscribed(name))
        before.releaseDropped();
    FbsInitMVC(access.place);
    return DONE;
}

void liftContainers(const LadderPlaces& places) {
    for (std::size_t number = 0; number < CONTAINERS; ++number)
        for (std::size_t place = 1; place < CONTAINER_LIST_LENGTH; ++place) {
            be16& entry = auiConfVarList[number].entries[place];
            if (isGone(entry, places))
                entry = asMVCObject[number].lengths[place]; // which names none
            lift(entry, places);
        }
}

void putContainersDown() {
    for (VariableList& list : auiConfVarList)
        std::ranges::for_each(std::span(list.entries).subspan(1), putDown<be16>);
}

void linkContainers() {
    for (std::size_t number = 0; number < CONTAINERS; ++number) {
        asMVCCtrl[number].link = nullptr;
        FbsInitMVC(number);
    }
    for (const LinkObject& link : asLinkObject)
        if (CONTAINER_NAMES.has(link.localIndex) &&
            (link.service == LinkService::ContainerPublisher ||
             link.service == LinkService::ContainerReport))
            asMVCCtrl[link.localIndex - CONTAINER_NAMES.first].link = &link;
}

bool sendsContainers() {
    // The schedule goes round on a STANDBY too, whose values are the partner's of some time ago.
    return redundancy().RedDeviceRoleIsPrimary() && std::ranges::any_of(asMVCCtrl, isSent);
}

void FbsMVCProcessingTask() {
    for (std::size_t number = 0; number < CONTAINERS && !ucUpdateFbInfo; ++number) {
        Control& control = asMVCCtrl[number];
        if (!isSent(control) || control.macrocycles++ + 1 < asMVCObject[number].period)
            continue;
        control.macrocycles = 0;
        std::array<std::uint8_t, LONGEST_REPORT> room;
        ByteWriter report(room);
        if (pack(number, report.put(asMVCObject[number].revision)))
            hse::FbapHseInformationReportReq(
                {control.link->vcr, control.link->localIndex, report.written()});
    }
}

bool unpackContainer(std::uint32_t name, Bytes report) {
    const std::size_t number = name - CONTAINER_NAMES.first;
    const MVCObject& container = asMVCObject[number];
    const std::span<const be16> list = listOf(number);
    ByteReader in(report);
    std::size_t length = 0;
    for (std::size_t place = 1; place < list.size(); ++place)
        length += container.lengths[place];
    if (in.take<be16>() != container.revision || !in.good() || in.left() < length)
        return false;
    for (std::size_t place = 1; place < list.size(); ++place)
        feedInput(list[place], in.bytes(container.lengths[place]));
    return true;
}

std::span<const be16> valuesOf(std::uint32_t name) {
    const std::span<const be16> list = listOf(name - CONTAINER_NAMES.first);
    return list.empty() ? list : list.subspan(1);
}

std::uint16_t periodOf(std::uint32_t name) {
    return asMVCObject[name - CONTAINER_NAMES.first].period;
}

} // namespace shell
