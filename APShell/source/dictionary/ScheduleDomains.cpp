// A domain holds a schedule exactly while it begins with the mark: the mark goes before the first
// byte is overwritten and comes after the last one. The descriptors follow from that, and only the
// list characteristics say which domain is in use. So neither a download that breaks off nor a
// power loss leaves a half-written schedule that could be activated, here or in the partner.

#include "dictionary/ScheduleDomains.h"

#include <APShell/Schedule.h>
#include <APShell/SoftTimers.h>
#include <HseNma/NmibImages.h>
#include <bsp/KeptMemory.h>

using namespace hse;

namespace shell {

NV_MIRRORED ScheduleListCharacteristics sHseFbScheduleListCharacteristics;
NV_MIRRORED std::array<std::uint8_t, SCHEDULE_DOMAIN_SIZE> aaucFbDomain[SCHEDULE_DOMAINS];
ScheduleDescriptor sHseFbScheduleDescriptor[SCHEDULE_DOMAINS];
be32 uiHseFbScheduleActivationVariable;

namespace {

constexpr std::uint32_t RECOVERY_TIME = 30000; ///< ms that a download may rest
constexpr auto DOMAIN_FULL = applicationError(0);
constexpr auto SAME_VERSION = applicationError(0, 7);

/// The state of a domain that is not in use, and how much of it has come.
struct Transfer {
    DomainState state = DomainState::Existent;
    std::size_t offset = 0;
    std::uint8_t mark = 0; ///< the first byte, held back until the end
};
Transfer transfers[SCHEDULE_DOMAINS];

// --- what a domain holds -------------------------------------------------------------------------

std::uint16_t indexOf(std::size_t domain) {
    return static_cast<std::uint16_t>(SCHEDULE_DOMAIN_INDEXES.first + domain);
}

void describe(std::size_t domain) {
    auto head = ByteReader(aaucFbDomain[domain]).take<ScheduleHead>();
    if (head.mark != SCHEDULE_MARK || head.version == 0)
        head = {};
    sHseFbScheduleDescriptor[domain] = {head.version, 0, head.word, indexOf(domain)};
    sHseFbScheduleListCharacteristics.loadedSchedules =
        static_cast<std::uint16_t>(std::ranges::count_if(
            sHseFbScheduleDescriptor, [](auto& one) { return one.version != 0; }));
}

void erase(std::size_t domain) {
    aaucFbDomain[domain][0] = 0;
    bsp::orderStores();
    aaucFbDomain[domain].fill(0);
    describe(domain);
}

/// Ends every download, and describes the domains as they are.
void describeDomains() {
    for (std::size_t domain = 0; domain < SCHEDULE_DOMAINS; ++domain) {
        describe(domain);
        const bool loaded = sHseFbScheduleDescriptor[domain].version != 0;
        transfers[domain] = {loaded ? DomainState::Ready : DomainState::Existent};
    }
}

struct LoadedSchedule {
    std::uint32_t macrocycle;
    std::span<const ScheduleEntry> entries; ///< in the domain
};

/// None when the domain's bytes are no schedule, or one with too many starts.
std::optional<LoadedSchedule> LoadFBScheduleSpareList(std::size_t domain) {
    constexpr std::size_t LONGEST_VARIABLE_PART = 841;
    const Bytes behindHead = Bytes(aaucFbDomain[domain]).subspan(sizeof(ScheduleHead));
    const auto zeros = std::ranges::search_n(behindHead.first(LONGEST_VARIABLE_PART), 2, 0);
    ByteReader in({zeros.end(), behindHead.end()});
    const auto cycle = in.take<ScheduleCycle>();
    const auto entries = in.records<ScheduleEntry>(cycle.entries);
    if (zeros.empty() || !in.good() || entries.size() > FB_STARTS)
        return std::nullopt;
    return LoadedSchedule{cycle.macrocycle, entries};
}

// --- the start list ------------------------------------------------------------------------------

std::uint16_t blockOf(const ScheduleEntry& entry) {
    return static_cast<std::uint16_t>(entry.block);
}

/// Notes in a schedule how long its blocks take. So every start, and the partner, make the same
/// list of it, whatever has become of the blocks.
void noteExecutionTimes(const LoadedSchedule& schedule) {
    for (const ScheduleEntry& entry : schedule.entries) {
        const std::uint32_t time = std::min<std::uint32_t>(executionTimeOf(blockOf(entry)), 0xFFFF);
        const_cast<ScheduleEntry&>(entry).noted = ScheduleEntry::TIME_NOTED | time;
    }
}

std::uint32_t notedTimeOf(const ScheduleEntry& entry) {
    const bool isNoted = (entry.noted & ~0xFFFFu) == ScheduleEntry::TIME_NOTED;
    return isNoted ? entry.noted & 0xFFFFu : executionTimeOf(blockOf(entry));
}

/// Starts each block behind the execution time of the one before it, and leaves out those that
/// then lie beyond the macrocycle.
void startBlocks(const LoadedSchedule& schedule) {
    std::array<const ScheduleEntry*, FB_STARTS> places;
    const std::span ordered = std::span(places).first(schedule.entries.size());
    std::ranges::transform(schedule.entries, ordered.begin(), [](auto& entry) { return &entry; });
    std::ranges::sort(ordered, {},
                      [](auto* entry) { return std::pair(entry->offset.get(), entry); });

    std::array<FbStart, FB_STARTS> starts;
    std::size_t count = 0;
    std::uint64_t free = 0;
    for (const ScheduleEntry* entry : ordered) {
        const std::uint64_t offset = std::max<std::uint64_t>(entry->offset, free);
        if (offset >= SmGetTargetFbMacrocycle())
            break;
        starts[count++] = {static_cast<std::uint32_t>(offset), blockOf(*entry)};
        free = offset + notedTimeOf(*entry);
    }
    OrderFBStart(std::span(starts).first(count));
}

// --- activation ----------------------------------------------------------------------------------

enum class Activation { ByHost, Again };

Refusal ActivateFBSchedule(std::size_t domain, Activation activation) {
    const std::optional<LoadedSchedule> schedule = LoadFBScheduleSpareList(domain);
    if (!schedule)
        return INCONSISTENT;
    if (activation == Activation::ByHost)
        noteExecutionTimes(*schedule);
    transfers[domain] = {DomainState::Ready};
    sHseFbScheduleListCharacteristics.activeVersion = sHseFbScheduleDescriptor[domain].version;
    sHseFbScheduleListCharacteristics.activeDomain = indexOf(domain);
    SmSetTargetFbMacrocycle(schedule->macrocycle);
    startBlocks(*schedule);
    return DONE;
}

void DeactivateFBSchedule() {
    stopSchedule();
    sHseFbScheduleListCharacteristics.activeDomain = 0;
    sHseFbScheduleListCharacteristics.activeVersion = 0;
}

Refusal activate(std::uint32_t value) {
    if (value == 0) {
        DeactivateFBSchedule();
        return DONE;
    }
    const auto version = static_cast<std::uint16_t>(value);
    for (std::size_t domain = 0; domain < SCHEDULE_DOMAINS; ++domain)
        if (version != 0 && sHseFbScheduleDescriptor[domain].version == version)
            return ActivateFBSchedule(domain, Activation::ByHost);
    return NO_SUCH_OBJECT;
}

// --- download ------------------------------------------------------------------------------------

std::uint8_t timerOf(std::size_t domain) {
    return static_cast<std::uint8_t>(FIRST_SOFT_TIMER + domain);
}

/// A schedule that was activated before the first segment came stays.
void FBDomainRecoverTimeExp(std::uint8_t timer) {
    Transfer& transfer = transfers[timer - FIRST_SOFT_TIMER];
    if (transfer.state != DomainState::Ready)
        transfer = {};
}

/// Whether a segment has come before, as the network can bring one twice. It does not say where it
/// belongs, but the first one tells of itself by the version, and behind two zeros there are
/// starts: a schedule has each once. Zeros may fill the rest of a domain, and the first byte of all
/// is the mark.
bool hasCome(std::size_t domain, Bytes segment) {
    constexpr std::size_t LONG_ENOUGH = 2 * sizeof(ScheduleEntry); // for a whole start in it
    const Bytes taken = Bytes(aaucFbDomain[domain]).first(transfers[domain].offset);
    if (segment.size() < LONG_ENOUGH || taken.size() < segment.size() ||
        std::ranges::count(segment, 0) == std::ssize(segment))
        return false;
    const Bytes behindMark = segment.subspan(1);
    return std::ranges::equal(taken.subspan(1, behindMark.size()), behindMark) ||
           (!std::ranges::search_n(taken.subspan(sizeof(ScheduleHead)), 2, 0).empty() &&
            !std::ranges::search(taken, behindMark).empty());
}

Refusal takeSegment(std::size_t domain, Bytes segment) {
    std::size_t& offset = transfers[domain].offset;
    if (offset == 0 && !segment.empty()) {
        ByteReader in(segment);
        const std::uint8_t mark = in.byte();
        const std::uint16_t version = in.take<be16>();
        const bool versioned = mark == SCHEDULE_MARK && in.good();
        if (versioned && version != 0 && version == sHseFbScheduleDescriptor[domain].version)
            return SAME_VERSION;
        erase(domain);
        if (versioned && version == 0)
            return DONE;
        transfers[domain].mark = mark;
        segment = segment.subspan(++offset);
    }
    if (segment.size() > SCHEDULE_DOMAIN_SIZE - offset)
        return DOMAIN_FULL;
    std::ranges::copy(segment, aaucFbDomain[domain].begin() + offset);
    offset += segment.size();
    return DONE;
}

Refusal initiate(std::size_t domain, DomainState state) {
    if (state != DomainState::Existent && state != DomainState::Ready)
        return STATE_CONFLICT;
    transfers[domain] = {DomainState::Loading};
    return DONE;
}

Refusal load(std::size_t domain, DomainState state, const OdRequest& request) {
    if (request.data.size() > LONGEST_SEGMENT)
        return BAD_PARAMETER;
    if (state != DomainState::Loading)
        return STATE_CONFLICT;
    if (request.moreFollows && hasCome(domain, request.data))
        return DONE;
    const Refusal refusal = takeSegment(domain, request.data);
    if (refusal)
        transfers[domain] = {};
    else if (!request.moreFollows)
        transfers[domain].state = DomainState::Complete;
    return refusal;
}

Refusal terminate(std::size_t domain, DomainState state) {
    if (state != DomainState::Complete)
        return STATE_CONFLICT;
    const Transfer done = std::exchange(transfers[domain], {DomainState::Ready});
    if (done.offset != 0)
        aaucFbDomain[domain][0] = done.mark;
    describe(domain);
    HrdwSoftTimerStop(timerOf(domain));
    return DONE;
}

} // namespace

DomainState domainState(std::uint16_t index) {
    if (!SCHEDULE_DOMAIN_INDEXES.has(index))
        return DomainState::Existent;
    if (index == sHseFbScheduleListCharacteristics.activeDomain)
        return DomainState::InUse;
    return transfers[index - SCHEDULE_DOMAIN_INDEXES.first].state;
}

Refusal DomainAccess(const OdRequest& request) {
    const std::size_t domain = request.index - SCHEDULE_DOMAIN_INDEXES.first;
    const DomainState state = domainState(indexOf(domain));
    if (request.service == OdService::TerminateDownload)
        return terminate(domain, state);
    const Refusal refusal = request.service == OdService::InitiateDownload
                                ? initiate(domain, state)
                                : load(domain, state, request);
    if (!refusal)
        HrdwSoftTimerSet(timerOf(domain), RECOVERY_TIME, FBDomainRecoverTimeExp);
    return refusal;
}

Refusal FBScheduleActivationAccess(const Access& access) {
    const be32 value = access.appliedTo(be32{0});
    const Refusal refusal = activate(value);
    uiHseFbScheduleActivationVariable = refusal ? be32{0} : value;
    return refusal;
}

Refusal HseFBScheduleDescriptorAccess(const Access& access) {
    if (access.offset != offsetof(ScheduleDescriptor, version))
        return DONE;
    if (access.appliedTo(ScheduleDescriptor{}).version != 0 ||
        domainState(indexOf(access.place)) == DomainState::InUse)
        return ACCESS_DENIED;
    erase(access.place);
    transfers[access.place] = {};
    UpdateNmibRevision();
    return DONE;
}

void initializeSchedules(Restore kind) {
    uiHseFbScheduleActivationVariable = 0;
    if (kind != Restore::Stored) {
        if (sHseFbScheduleListCharacteristics.activeDomain != 0)
            DeactivateFBSchedule();
        for (std::size_t domain = 0; domain < SCHEDULE_DOMAINS; ++domain)
            erase(domain);
    }
    describeDomains();
}

void InitFBSchedStart() {
    describeDomains();
    const std::uint32_t active = sHseFbScheduleListCharacteristics.activeDomain;
    if (SCHEDULE_DOMAIN_INDEXES.has(active))
        ActivateFBSchedule(active - SCHEDULE_DOMAIN_INDEXES.first, Activation::Again);
}

void takeOverSchedules() {
    if (sHseFbScheduleListCharacteristics.activeDomain == 0)
        stopSchedule();
    InitFBSchedStart();
}

} // namespace shell
