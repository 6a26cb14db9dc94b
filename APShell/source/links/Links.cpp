// A block finds the links that end or begin in it through lists, a report its link by its VCR. In
// the fast schedule local links are copied by the blocks' internal links instead. Both are rebuilt
// from the link objects at every start, and before the next block runs when links or blocks
// changed.

#include <APShell/Links.h>

#include "Log.h"
#include "links/AlertObjects.h"
#include "links/Containers.h"
#include "links/LinkLists.h"
#include "links/MovingIndexes.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Schedule.h>
#include <HseNma/NmibImages.h>
#include <HseOd/ObjectServer.h>
#include <Platform/Hardware.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>

#include <algorithm>
#include <array>
#include <bitset>
#include <utility>

using namespace blocks;
using namespace shell;

NV_MIRRORED LinkObject asLinkObject[LINK_OBJECTS];
std::uint8_t ucUpdateFbInfo = 0;

namespace {

struct BlockLink {
    std::uint16_t parameter; ///< OD index
    std::uint16_t link;      ///< its place in asLinkObject
    LocalLink ends;          ///< of a local link
};

LocalLink endsOf(const LinkObject& link) {
    const auto output = static_cast<std::uint16_t>(link.localIndex);
    const auto input = static_cast<std::uint16_t>(link.remoteIndex);
    return {FbsGetBlockPos(output), FbsGetBlockPos(input), FbsGetRelativeIndex(output),
            FbsGetRelativeIndex(input)};
}

/// The links of one kind, those of one block after those of another.
class LinkList {
public:
    /// `parameterOf` answers the OD index under which a link is listed, or 0.
    void rebuild(std::uint16_t (*parameterOf)(const LinkObject&)) {
        auto end = _links.begin();
        for (std::uint16_t i = 0; i < LINK_OBJECTS; ++i)
            if (const std::uint16_t parameter = parameterOf(asLinkObject[i]))
                *end++ = {parameter, i, endsOf(asLinkObject[i])};
        const auto slotOf = [](const BlockLink& link) { return FbsGetBlockPos(link.parameter); };
        std::ranges::sort(_links.begin(), end, {},
                          [&](const BlockLink& one) { return std::pair(slotOf(one), one.link); });
        for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
            _ofBlock[slot] = std::ranges::equal_range(_links.begin(), end, slot, {}, slotOf);
    }
    std::span<const BlockLink> of(std::uint8_t slot) const { return _ofBlock[slot]; }

private:
    std::array<BlockLink, LINK_OBJECTS> _links;
    std::array<std::span<const BlockLink>, BLOCK_SLOTS> _ofBlock;
};
LinkList inputLinks;
LinkList publisherLinks;

/// The link that subscribes through each configured VCR, or null.
std::array<const LinkObject*, hse::CONFIGURED_VCRS.capacity> auiLinkVcrList;

/// The ucFastSchedule for which the lists were made: it decides what can be a source.
constexpr std::uint8_t NOT_LISTED = 255;
std::uint8_t listedForFast = NOT_LISTED;

/// How often a subscriber link's value was due again since it got its last one: at each execution
/// of the input's block, for a container in each macrocycle.
std::array<std::uint32_t, LINK_OBJECTS> asLinkCtrl;
/// Subscriber links that have brought a value since the start.
std::bitset<LINK_OBJECTS> heardLinks;

// --- what a link object means --------------------------------------------------------------------

bool isBlockParameter(std::uint32_t index) {
    return index <= UINT16_MAX && FbsIsValidBlockIndex(static_cast<std::uint16_t>(index));
}

/// Visits the OD indexes of the parameters of this device at which the link ends.
template <typename Visit>
void forEachParameter(LinkObject& link, Visit visit) {
    const LinkService service = link.service;
    if (service >= LinkService::Local && service <= LinkService::Input)
        visit(link.localIndex);
    if (service == LinkService::Local)
        visit(link.remoteIndex);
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

/// OD index of the output that the link publishes, 0 for none.
std::uint16_t publishedBy(const LinkObject& link) {
    const bool publishes =
        link.service == LinkService::Publisher && isBlockParameter(link.localIndex);
    return publishes ? static_cast<std::uint16_t>(link.localIndex) : std::uint16_t{0};
}

bool subscribes(const LinkObject& link) {
    if (link.service == LinkService::ContainerSubscriber)
        return CONTAINER_NAMES.has(link.localIndex);
    return link.service == LinkService::Subscriber && inputOf(link) != 0;
}

bool lacksVcr(const LinkObject& link) {
    if (publishedBy(link) == 0 && !subscribes(link))
        return false;
    return !hse::CONFIGURED_VCRS.hasEntry(link.vcr) ||
           hse::sNonVolVcrs[link.vcr - hse::CONFIGURED_VCRS.first()].VcrType ==
               hse::VcrKind::Unconfigured;
}

bool isLinked(std::uint16_t input) {
    return std::ranges::find(asLinkObject, input, inputOf) != std::end(asLinkObject);
}

/// The container whose inputs the link feeds, 0 for none.
std::uint32_t containerFedBy(const LinkObject& link) {
    return link.service == LinkService::ContainerSubscriber && CONTAINER_NAMES.has(link.localIndex)
               ? link.localIndex.get()
               : 0;
}

// --- the ends of a link --------------------------------------------------------------------------

/// Null when the index names none.
const Parameter* parameterAt(std::uint32_t index) {
    if (!isBlockParameter(index))
        return nullptr;
    const auto known = static_cast<std::uint16_t>(index);
    const std::uint8_t slot = FbsGetBlockPos(known);
    return isOccupied(slot) ? blockAt(slot).type.find(FbsGetRelativeIndex(known)) : nullptr;
}

/// Sets the status alone. Another parameter, at which a link may end too, stays as it is.
void markInput(std::uint16_t index, int status) {
    const Parameter* parameter = parameterAt(index);
    if (parameter && parameter->role == Role::Input)
        writeInternally(FbsGetBlockPos(index), FbsGetRelativeIndex(index),
                        static_cast<std::uint8_t>(status));
}

/// Marks an input whose publisher is silent.
void markLost(std::uint16_t input) {
    std::uint8_t status;
    if (!readParameter(FbsGetBlockPos(input), FbsGetRelativeIndex(input), 1, status))
        return;
    const bool neverUsable = (status & WITHOUT_LIMITS) == BAD_NO_COMMUNICATION ||
                             (status & WITHOUT_LIMITS) == BAD_OUT_OF_SERVICE;
    const int lost = neverUsable ? BAD_NO_COMMUNICATION : BAD_NO_COMMUNICATION_LAST_USABLE;
    markInput(input, lost | (status & LIMITS));
}

// --- data flow -----------------------------------------------------------------------------------

void publish(const LinkObject& link) {
    std::array<std::uint8_t, LONGEST_REPORT> aInfoData;
    const Bytes value = readValue(publishedBy(link), aInfoData);
    if (!value.empty())
        hse::FbapHseInformationReportReq({link.vcr, link.localIndex, value});
}

/// Counts another time without news, which are due every `period` times. True once the last value
/// has lasted for as long as its link allows; never when the limit or the period is 0. A STANDBY's
/// inputs are the partner's; after a take-over they last anew.
bool countSilence(std::size_t link, std::uint32_t period = 1) {
    const std::uint32_t limit = asLinkObject[link].staleCountLimit * period;
    std::uint32_t& silence = asLinkCtrl[link];
    if (!redundancy().RedDeviceRoleIsPrimary())
        silence = 0;
    if (silence < limit) {
        ++silence;
        return false;
    }
    return limit != 0;
}

// --- changes -------------------------------------------------------------------------------------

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
        return ALERT_OBJECTS.has(localIndex);
    case LinkService::ContainerPublisher:
    case LinkService::ContainerSubscriber:
    case LinkService::ContainerReport:
        return CONTAINER_NAMES.has(localIndex);
    case LinkService::Trend: // there are no trend objects
        break;
    }
    return false;
}

/// Whether the object at a local index is linked already by another link that leaves the device.
/// One without a service yet counts as such.
bool isTaken(const LinkObject& link, const LinkObject& place) {
    return std::ranges::any_of(asLinkObject, [&](const LinkObject& other) {
        return &other != &place && other.localIndex == link.localIndex &&
               other.service != LinkService::Local && other.linkId == link.linkId;
    });
}

/// Whether a link object may take the given place. One that is written element by element may lack
/// its input yet.
bool isSound(const LinkObject& link, const LinkObject& place, bool isWhole) {
    if (link.service > LinkService::ContainerReport)
        return false;
    const bool leaves = link.service != LinkService::None && link.service != LinkService::Local;
    if (link.localIndex != 0 &&
        (!fits(link.service, link.localIndex) || (leaves && isTaken(link, place))))
        return false;
    if (leaves && link.linkId != 0)
        return false;
    return link.service != LinkService::Local || link.vcr != 0 ||
           isBlockParameter(link.remoteIndex) || (!isWhole && link.remoteIndex == 0);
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
        const LinkResult result = AddInternalLink(inputOf(link), output);
        if (logs(LOG_WARNING) && result == LinkResult::Linked)
            UdpLogMsg(" Link Added:  %d --> %d", output, inputOf(link));
        if (logs(LOG_WARNING) && result != LinkResult::Linked)
            UdpLogMsg(" Link cannot been added!!! Error Code= %d ", static_cast<int>(result));
    } else if (isInternal(before)) {
        RemoveInternalLink(inputOf(before));
        if (logs(LOG_WARNING))
            UdpLogMsg(" Link Deleted:  %d --> %d", before.localIndex.get(), inputOf(before));
    }
}

/// Takes the internal links of all blocks from the link objects.
void RebuildInternalLink() {
    removeInternalLinks();
    for (const LinkObject& link : asLinkObject)
        if (link.service == LinkService::Local)
            AddInternalLink(static_cast<std::uint16_t>(link.remoteIndex),
                            static_cast<std::uint16_t>(link.localIndex));
}

/// Tells an input and its block whether links end there, after a change. 0 is no input.
void announce(std::uint16_t input) {
    if (input == 0)
        return;
    releaseInput(input);
    NewLinkAnnunciation(input, isLinked(input));
}

/// After a link that fed the container was changed. 0 is no container.
void releaseContainer(std::uint32_t name) {
    if (name != 0 && !isSubscribed(name))
        std::ranges::for_each(valuesOf(name), releaseInput);
}

bool comesInContainer(std::uint16_t input) {
    for (std::size_t i = 0; i < CONTAINERS; ++i) {
        const std::uint32_t name = CONTAINER_NAMES.first + i;
        if (std::ranges::find(valuesOf(name), be16{input}) != valuesOf(name).end() &&
            isSubscribed(name))
            return true;
    }
    return false;
}

/// Whether the output of a local link can feed its input.
bool hasSource(const LinkObject& link) {
    const Parameter* output = parameterAt(link.localIndex);
    const Parameter* input = parameterAt(inputOf(link));
    return output && input && output->type->size == input->type->size &&
           !(ucFastSchedule && output->role == Role::None);
}

/// A link without a source is like none.
void releaseInputsWithoutSource() {
    for (const LinkObject& link : asLinkObject)
        if (link.service == LinkService::Local && !hasSource(link))
            releaseInput(inputOf(link));
}

void listSubscribers() {
    auiLinkVcrList.fill(nullptr);
    for (const LinkObject& link : asLinkObject)
        if (subscribes(link) && hse::CONFIGURED_VCRS.hasEntry(link.vcr))
            auiLinkVcrList[link.vcr - hse::CONFIGURED_VCRS.first()] = &link;
    // The time-outs of their VCRs follow from these links as they do from the macrocycle.
    if (std::ranges::any_of(asLinkObject, subscribes))
        HrdwSetEvents(EVENT_MACROCYCLE_CHANGED);
}

/// An alert link without a local index takes the alerts of all objects.
AlertVcrs alertVcrs() {
    AlertVcrs vcrs{};
    std::optional<std::uint16_t> ofDevice;
    for (const LinkObject& link : asLinkObject)
        if (link.service == LinkService::Alert && link.localIndex == 0)
            ofDevice = link.vcr;
        else if (link.service == LinkService::Alert && ALERT_OBJECTS.has(link.localIndex))
            vcrs[link.localIndex - ALERT_OBJECTS.first] = link.vcr;
    if (ofDevice)
        vcrs.fill(*ofDevice);
    return vcrs;
}

} // namespace

bool FBWriteLinkObject(std::uint16_t index, std::uint8_t subindex,
                       std::span<const std::uint8_t> data) {
    const auto [offset, size] = TypeOf<LinkObject>::value.range(subindex);
    if (index < FIRST_LINK_INDEX || index >= FIRST_LINK_INDEX + LINK_OBJECTS || size == 0 ||
        data.size() != size)
        return false;
    LinkObject& place = asLinkObject[index - FIRST_LINK_INDEX];
    LinkObject link = place;
    std::ranges::copy(data, memoryOf(link).data() + offset);
    logLink("DEL", place);
    logLink("ADD", link);
    if (!isSound(link, place, subindex == SUB_WHOLE))
        return false;

    const LinkObject before = std::exchange(place, link);
    // The last value of a link that is written again is as old as it was.
    if (!std::ranges::equal(memoryOf(before), memoryOf(link)))
        asLinkCtrl[index - FIRST_LINK_INDEX] = 0;
    ucUpdateFbInfo = 1;
    followInternally(before, link);
    if (inputOf(before) != inputOf(link))
        announce(inputOf(before));
    announce(inputOf(link));
    releaseContainer(containerFedBy(before));
    return true;
}

void liftLinks(const LadderPlaces& places) {
    const std::array<std::uint8_t, sizeof(LinkObject)> none{};
    for (std::uint16_t i = 0; i < LINK_OBJECTS; ++i)
        forEachParameter(asLinkObject[i], [&](const be32& index) {
            if (isGone(index, places))
                FBWriteLinkObject(FIRST_LINK_INDEX + i, SUB_WHOLE, none);
        });
    for (LinkObject& link : asLinkObject)
        forEachParameter(link, [&](be32& index) { lift(index, places); });
    liftContainers(places);
}

void putLinksDown() {
    for (LinkObject& link : asLinkObject)
        forEachParameter(link, putDown<be32>);
    putContainersDown();
    ucUpdateFbInfo = 1;
}

void FbLinkTrendInit() {
    ucUpdateFbInfo = 0;
    listedForFast = ucFastSchedule;
    inputLinks.rebuild(inputOf);
    publisherLinks.rebuild(publishedBy);
    RebuildInternalLink();
    releaseInputsWithoutSource();
    linkContainers();
    routeAlerts(alertVcrs());
    listSubscribers();
}

bool FbsCheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex) {
    const std::uint16_t input = FbsGetIdxFromPosAndRelIdx(slot, relativeIndex);
    // A block that executes finds its few links in the list.
    const std::span links = inputLinks.of(slot);
    return listsAreOutdated()
               ? isLinked(input)
               : std::ranges::find(links, input, &BlockLink::parameter) != links.end();
}

bool isInputFed(std::uint8_t slot, std::uint16_t relativeIndex) {
    return FbsCheckInputLinked(slot, relativeIndex) ||
           comesInContainer(FbsGetIdxFromPosAndRelIdx(slot, relativeIndex));
}

namespace shell {

bool listsAreOutdated() {
    return ucUpdateFbInfo || listedForFast != ucFastSchedule;
}

void updateLinkedInputs(std::uint8_t slot) {
    for (const BlockLink& link : inputLinks.of(slot))
        if (asLinkObject[link.link].service != LinkService::Subscriber) {
            if (!ucFastSchedule)
                copyValue(link.ends);
        } else if (countSilence(link.link)) {
            markLost(link.parameter);
        }
}

bool isSubscribed(std::uint32_t container) {
    return std::ranges::find(asLinkObject, container, containerFedBy) != std::end(asLinkObject);
}

void releaseInput(std::uint16_t index) {
    const auto feeds = [index](const LinkObject& link) {
        return inputOf(link) == index && (link.service != LinkService::Local || hasSource(link));
    };
    if (std::ranges::none_of(asLinkObject, feeds) && !comesInContainer(index))
        markInput(index, BAD_NOT_CONNECTED);
}

void superviseContainers() {
    for (std::size_t i = 0; i < LINK_OBJECTS; ++i)
        if (const std::uint32_t name = containerFedBy(asLinkObject[i]);
            name != 0 && countSilence(i, periodOf(name)))
            std::ranges::for_each(valuesOf(name), markLost);
}

bool hasNews(std::uint8_t slot) {
    return !publisherLinks.of(slot).empty() || hasAlerts(slot);
}

void SendInfoReportViaFbsPostProcessingTask(std::uint8_t slot) {
    // Links may change while a value is sent: the list is asked anew for each one.
    for (std::size_t i = 0; !ucUpdateFbInfo && i < publisherLinks.of(slot).size(); ++i)
        if (redundancy().RedCanExecuteBlock(sBlockInfoStatic[slot].type))
            publish(asLinkObject[publisherLinks.of(slot)[i].link]);
    if (!ucUpdateFbInfo)
        FbsAlertReport();
}

void superviseLinks() {
    ucLinkSetState = std::ranges::any_of(asLinkObject, lacksVcr) ? RS_LINKING : RS_ONLINE;
}

void FmsUserInformationReportInd(const hse::SInfoReport& report) {
    const LinkObject* link = auiLinkVcrList[report.vcr - hse::CONFIGURED_VCRS.first()];
    if (!link || !subscribes(*link) || link->remoteIndex != report.index)
        return;
    const bool isContainer = link->service == LinkService::ContainerSubscriber;
    if (!(isContainer ? unpackContainer(link->localIndex, report.data)
                      : feedInput(inputOf(*link), report.data)))
        return;
    const auto place = static_cast<std::size_t>(link - asLinkObject);
    asLinkCtrl[place] = 0;
    if (heardLinks[place])
        return;
    heardLinks.set(place);
    FBResume(); // some have executed with the value from before the start
}

std::uint32_t HseH1GetSubscriptionTimeout(std::uint32_t vcr) {
    for (const LinkObject& link : asLinkObject)
        if (link.service == LinkService::Subscriber && link.vcr == vcr)
            return static_cast<std::uint32_t>(std::uint64_t{SmGetTargetFbMacrocycle()} *
                                              link.staleCountLimit / (2 * TICKS_PER_MS));
    return 0;
}

std::uint16_t sizeOfParameter(std::uint16_t index) {
    const Parameter* parameter = parameterAt(index);
    return parameter ? parameter->type->size : std::uint16_t{0};
}

Bytes readValue(std::uint16_t index, std::span<std::uint8_t> room) {
    return readParameter(FbsGetBlockPos(index), FbsGetRelativeIndex(index), SUB_WHOLE, room);
}

bool feedInput(std::uint16_t index, Bytes value) {
    return value.size() == sizeOfParameter(index) &&
           writeLinkedValue(FbsGetBlockPos(index), FbsGetRelativeIndex(index), value) == WRITE_DONE;
}

} // namespace shell
