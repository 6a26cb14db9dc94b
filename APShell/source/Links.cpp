// A block finds the links that end in it through lists. In the fast schedule local links are copied
// by the blocks' internal links instead. Both are rebuilt from the link objects at every start, and
// before the next block runs when links or blocks changed.

#include <APShell/Links.h>

#include "LinkLists.h"
#include "Log.h"
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>

#include <algorithm>
#include <array>
#include <utility>

using namespace blocks;

NV_COLDZ LinkObject asLinkObject[LINK_OBJECTS];
std::uint8_t ucUpdateFbInfo = 0;

namespace {

constexpr std::uint16_t LONGEST_VALUE = 128;

struct InputLink {
    std::uint16_t input; ///< OD index
    std::uint16_t link;  ///< its place in asLinkObject
};
std::array<InputLink, LINK_OBJECTS> inputLinks; ///< those of one block after those of another

struct FbInfo {
    std::span<const InputLink> inputs;
    bool publishes; ///< an output of the block is published
};
std::array<FbInfo, BLOCK_SLOTS> asFbInfo;

/// Executions of the input's block since a subscriber link got its last value.
std::array<std::uint8_t, LINK_OBJECTS> asLinkCtrl;

// --- what a link object means --------------------------------------------------------------------

bool isBlockParameter(std::uint32_t index) {
    return index <= UINT16_MAX && FbsIsValidBlockIndex(static_cast<std::uint16_t>(index));
}

/// OD index of the input that the link feeds, 0 for none.
std::uint16_t inputOf(const LinkObject& link) {
    if (!isBlockParameter(link.localIndex))
        return 0;
    if (link.service == LinkService::Subscriber)
        return static_cast<std::uint16_t>(link.localIndex);
    if (link.service == LinkService::Local && isBlockParameter(link.remoteIndex))
        return static_cast<std::uint16_t>(link.remoteIndex);
    return 0;
}

bool isLinked(std::uint16_t input) {
    return std::ranges::find(asLinkObject, input, inputOf) != std::end(asLinkObject);
}

template <typename T>
std::uint8_t writeInput(std::uint16_t input, std::uint8_t subindex, const T& value) {
    return writeParameter(FbsGetBlockPos(input), FbsGetRelativeIndex(input), subindex, value);
}

// --- data flow -----------------------------------------------------------------------------------

void copyValue(const LinkObject& link) {
    const auto output = static_cast<std::uint16_t>(link.localIndex);
    std::array<std::uint8_t, LONGEST_VALUE> value;
    const std::uint16_t length = readParameter(FbsGetBlockPos(output), FbsGetRelativeIndex(output),
                                               SUB_WHOLE, std::span{value});
    if (length != 0)
        writeInput(inputOf(link), SUB_LINKED_VALUE,
                   std::span<const std::uint8_t>{value}.first(length));
}

/// Marks a subscribed input as lost when its value has lasted for its number of executions.
void superviseSubscription(const InputLink& link) {
    const std::uint8_t limit = asLinkObject[link.link].staleCountLimit;
    std::uint8_t& withoutNews = asLinkCtrl[link.link];
    if (withoutNews < limit) {
        ++withoutNews;
        return;
    }
    std::uint8_t status;
    if (limit == 0 ||
        !readParameter(FbsGetBlockPos(link.input), FbsGetRelativeIndex(link.input), 1, status))
        return;
    const bool neverUsable = (status & WITHOUT_LIMITS) == BAD_NO_COMMUNICATION ||
                             (status & WITHOUT_LIMITS) == BAD_OUT_OF_SERVICE;
    const int lost = neverUsable ? BAD_NO_COMMUNICATION : BAD_NO_COMMUNICATION_LAST_USABLE;
    writeInput(link.input, SUB_INTERNAL, static_cast<std::uint8_t>(lost | (status & LIMITS)));
}

// --- changes -------------------------------------------------------------------------------------

bool isAlertObject(std::uint32_t index) {
    return index >= 19968 && index <= 19971;
}
bool isContainer(std::uint32_t index) {
    return index >= 20680 && index <= 20716;
}

/// Whether a service may stand for the object at the local index.
bool fits(LinkService service, std::uint32_t localIndex) {
    switch (service) {
    case LinkService::None:
        return true;
    case LinkService::Local:
    case LinkService::Publisher:
    case LinkService::Subscriber:
    case LinkService::Output:
    case LinkService::Input:
        return isBlockParameter(localIndex);
    case LinkService::Alert:
        return isAlertObject(localIndex);
    case LinkService::ContainerPublisher:
    case LinkService::ContainerSubscriber:
    case LinkService::ContainerReport:
        return isContainer(localIndex);
    case LinkService::Trend: // there are no trend objects
        break;
    }
    return false;
}

/// Whether the object at a local index is linked already by another link that leaves the device.
bool isTaken(const LinkObject& link, const LinkObject& place) {
    return std::ranges::any_of(asLinkObject, [&](const LinkObject& other) {
        return &other != &place && other.localIndex == link.localIndex &&
               other.service != LinkService::Local && other.linkId == link.linkId;
    });
}

/// Whether a link object may take the given place.
bool isSound(const LinkObject& link, const LinkObject& place) {
    if (link.service > LinkService::ContainerReport)
        return false;
    const bool leaves = link.service != LinkService::None && link.service != LinkService::Local;
    if (link.localIndex != 0 &&
        (!fits(link.service, link.localIndex) || (leaves && isTaken(link, place))))
        return false;
    if (leaves && link.linkId != 0)
        return false;
    return link.service != LinkService::Local || link.vcr != 0 ||
           isBlockParameter(link.remoteIndex);
}

void logLink(const char* change, const LinkObject& link) {
    if (logs(LOG_WARNING))
        UdpLogMsg("FAST_INT_LINK: %s - SrvOp=%d, LocIdx=%d, RemIdx=%d, ucFstIntLnk=%d", change,
                  static_cast<int>(link.service), link.localIndex.get(), link.remoteIndex.get(),
                  ucFastSchedule);
}

/// Changes the internal link at once, so that the log tells how that went.
void followInternally(const LinkObject& before, const LinkObject& link) {
    const auto isInternal = [](const LinkObject& one) {
        return one.service == LinkService::Local && inputOf(one) != 0;
    };
    if (isInternal(link)) {
        const auto output = static_cast<std::uint16_t>(link.localIndex);
        const std::uint8_t error = AddInternalLink(inputOf(link), output);
        if (logs(LOG_WARNING) && error == 0)
            UdpLogMsg(" Link Added:  %d --> %d", output, inputOf(link));
        if (logs(LOG_WARNING) && error != 0)
            UdpLogMsg(" Link cannot been added!!! Error Code= %d ", error);
    } else if (isInternal(before)) {
        RemoveInternalLink(inputOf(before));
        if (logs(LOG_WARNING))
            UdpLogMsg(" Link Deleted:  %d --> %d", before.localIndex.get(), inputOf(before));
    }
}

/// Tells an input and its block whether links end there, after a change. 0 is no input.
void announce(std::uint16_t input) {
    if (input == 0)
        return;
    const bool linked = isLinked(input);
    if (!linked)
        writeInput(input, SUB_INTERNAL, std::uint8_t{BAD_NOT_CONNECTED});
    NewLinkAnnunciation(input, linked);
}

} // namespace

std::uint8_t FBWriteLinkObject(std::uint16_t index, std::uint8_t subindex,
                               std::span<const std::uint8_t> data) {
    constexpr std::uint8_t REFUSED = 2;
    const auto [offset, size] = TypeOf<LinkObject>::value.range(subindex);
    if (index < FIRST_LINK_INDEX || index >= FIRST_LINK_INDEX + LINK_OBJECTS || size == 0 ||
        data.size() != size)
        return REFUSED;
    LinkObject& place = asLinkObject[index - FIRST_LINK_INDEX];
    LinkObject link = place;
    std::ranges::copy(data, reinterpret_cast<std::uint8_t*>(&link) + offset);
    logLink("DEL", place);
    logLink("ADD", link);
    if (!isSound(link, place))
        return REFUSED;

    const LinkObject before = std::exchange(place, link);
    ucUpdateFbInfo = 1;
    followInternally(before, link);
    if (inputOf(before) != inputOf(link))
        announce(inputOf(before));
    announce(inputOf(link));
    return 0;
}

std::uint8_t RebuildInternalLink() {
    removeInternalLinks();
    std::uint8_t result = 0;
    for (const LinkObject& link : asLinkObject)
        if (link.service == LinkService::Local)
            result = AddInternalLink(static_cast<std::uint16_t>(link.remoteIndex),
                                     static_cast<std::uint16_t>(link.localIndex));
    return result;
}

void FbLinkTrendInit() {
    ucUpdateFbInfo = 0;
    RebuildInternalLink();

    asFbInfo.fill({});
    auto next = inputLinks.begin();
    auto end = next;
    for (std::uint16_t i = 0; i < LINK_OBJECTS; ++i) {
        const LinkObject& link = asLinkObject[i];
        if (const std::uint16_t input = inputOf(link))
            *end++ = {input, i};
        else if (link.service == LinkService::Publisher && isBlockParameter(link.localIndex))
            asFbInfo[FbsGetBlockPos(static_cast<std::uint16_t>(link.localIndex))].publishes = true;
    }
    std::sort(next, end, [](const InputLink& one, const InputLink& other) {
        return std::pair(FbsGetBlockPos(one.input), one.link) <
               std::pair(FbsGetBlockPos(other.input), other.link);
    });
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        const auto first = next;
        while (next != end && FbsGetBlockPos(next->input) == slot)
            ++next;
        asFbInfo[slot].inputs = {first, next};
    }
    asLinkCtrl.fill(0);
}

std::uint8_t FbsCheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex) {
    return isLinked(FbsGetIdxFromPosAndRelIdx(slot, relativeIndex)) ? 255 : 0;
}

void updateLinkedInputs(std::uint8_t slot) {
    for (const InputLink& link : asFbInfo[slot].inputs)
        if (asLinkObject[link.link].service == LinkService::Subscriber)
            superviseSubscription(link);
        else if (!ucFastSchedule)
            copyValue(asLinkObject[link.link]);
}

bool hasNews(std::uint8_t slot) {
    return asFbInfo[slot].publishes;
}

// Nothing leaves the device yet.
void SendInfoReportViaFbsPostProcessingTask(std::uint8_t) {}
