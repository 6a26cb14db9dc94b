/*
 * Keeps copies of the module's link objects, VCR entries and session entries, and changes the
 * module's lists through them. refresh() fills the copies, and the lookups answer from them by the
 * place where a link ends. A wanted wire is written from the bottom up, session, VCR, then link,
 * as each entry names the one before it; dropUnused() clears what the links have left behind. Each
 * write goes through write(), which gives the journal the way back before the module is asked, and
 * updates the copy after it. Notes are link objects without a service, so they share the map and
 * the room of the links.
 */
#include "module/Wiring.h"

namespace hsehost {
namespace {

template <typename Record>
bool sameBytes(const Record& one, const Record& other) {
    // Each byte counts, also those of fields that the tool does not use. On this rest both the
    // choice to write nothing and the test for an empty entry.
    return std::ranges::equal(bytesOf(one), bytesOf(other));
}

/// The entries of a list that are in use. Its header tells how many there are.
template <typename Entry, typename Kind>
std::map<std::uint32_t, Entry> readList(Session& session, const hse::NmibList& list,
                                        Kind Entry::* kind) {
    std::map<std::uint32_t, Entry> entries;
    // The count in the header ends the search early: with 2 configured entries in the first and
    // the fourth place, four entries are read, not the whole list.
    const auto header = session.read<hse::ListRecord>(management(list.header));
    for (std::uint32_t i = list.first(); i <= list.last() && entries.size() < header.configured;
         ++i)
        if (const auto entry = session.read<Entry>(management(i)); entry.*kind != Kind{})
            entries.emplace(i, entry);
    return entries;
}

/// Whether a file can tell of such a link. Others are none of its business.
bool isOfFiles(const LinkObject& link) {
    // inputOf() covers local links and subscribers. Notes are left out here, so they are neither
    // counted as links nor found unwanted.
    return inputOf(link) != 0 || link.service == LinkService::Publisher ||
           link.service == LinkService::Alert;
}

/// Whether one of the two has to take the other one's place.
bool endTogether(const LinkObject& one, const LinkObject& other) {
    // The first link decides what is compared. An input counts alone, so a local link and a
    // subscriber that feed the same one end together. Without an input the service must agree,
    // too: a publisher and a note with the same local index stay apart.
    return inputOf(one) != 0 ? inputOf(one) == inputOf(other)
                             : one.service == other.service && one.localIndex == other.localIndex;
}

hse::SessionKind sessionKindOf(hse::VcrKind kind) {
    return kind == hse::VcrKind::LocalPublisher    ? hse::SessionKind::Publisher
           : kind == hse::VcrKind::LocalSubscriber ? hse::SessionKind::Subscriber
                                                   : hse::SessionKind::ReportSource;
}

/// A link object with a note.
struct PlacedNote {
    // Lies where a link object has its localIndex, by which noteOf() searches. The record is cast
    // to a LinkObject and back, so both must keep the same size and layout.
    be32 place;
    Note note;
};

/// Notes about single lines give way to all others, and these to links.
int weightOf(const LinkObject& link) {
    if (link.service != LinkService::None)
        return 2;
    return std::bit_cast<PlacedNote>(link).note.isOfLines() ? 0 : 1;
}

} // namespace

std::uint32_t inputOf(const LinkObject& link) {
    // The two kinds use their fields the other way round: a local link ends at its remoteIndex, a
    // subscriber at its localIndex.
    return link.service == LinkService::Local        ? link.remoteIndex.get()
           : link.service == LinkService::Subscriber ? link.localIndex.get()
                                                     : 0;
}

std::uint32_t sourceIn(const LinkObject& link) {
    return link.service == LinkService::Subscriber ? link.remoteIndex : link.localIndex;
}

Wiring::Wiring(Session& session, const Application& application, Journal& journal,
               std::function<void()> announce)
    : _session(session), _application(application), _journal(journal),
      _announce(std::move(announce)) {
    refresh();
}

void Wiring::refresh() {
    _links = _application.readLinks();
    _vcrs = readList(_session, hse::CONFIGURED_VCRS, &hse::SHseVcrEntry::VcrType);
    _sessions = readList(_session, hse::CONFIGURED_SESSIONS, &hse::SSessionEpEntry::kind);
}

bool Wiring::isUpToDate() const {
    // Blocks that declare nothing pass without being asked. For the others the declaration is read
    // first, and the links only if it is still the same. Only links that touch the block are read
    // again, and they must agree in each byte.
    return std::ranges::all_of(_application.blocks(), [this](const Block& block) {
        const auto isAsRead = [&](const auto& link) {
            const auto& [index, read] = link;
            return !(block.has(read.localIndex) || block.has(inputOf(read))) ||
                   sameBytes(read, _session.read<LinkObject>(application(index)));
        };
        return block.declared.empty() ||
               (block.declared == _application.readBlock(block.index).declared &&
                std::ranges::all_of(_links, isAsRead));
    });
}

// --- what there is -------------------------------------------------------------------------------

const Wiring::Links::value_type* Wiring::presentFor(const LinkObject& link) const {
    // The map is in the order of the indexes, so of several links with the same end the one with
    // the lowest index answers. unwanted() and keepOnly() take the others for second ones. The
    // pointer holds until that entry is erased.
    const auto present = std::ranges::find_if(
        _links, [&](const auto& one) { return endTogether(link, one.second); });
    return present == _links.end() ? nullptr : &*present;
}

const LinkObject* Wiring::sourceOf(std::uint32_t input) const {
    // The search goes by the input alone, so this local link also finds a subscriber. Input 0 must
    // not get that far: it would be compared as a link without an input.
    const LinkObject link{.remoteIndex = input, .service = LinkService::Local};
    const auto* const present = input == 0 ? nullptr : presentFor(link);
    return present ? &present->second : nullptr;
}

/// A module that loses its tag loses its VCRs, too, but its links keep their numbers. Of two with
/// the same, one would take the other one's VCR in each download.
std::uint32_t Wiring::vcrOf(const LinkObject& link) const {
    // With two links on the same VCR the count is 2 and the answer 0, so that place() looks for a
    // free entry instead of overwriting the shared one. Local links and notes do not count,
    // whatever stands in their field.
    const auto* const present = presentFor(link);
    const auto hasSame = [present](const auto& other) {
        return other.second.service > LinkService::Local && other.second.vcr == present->second.vcr;
    };
    return present && std::ranges::count_if(_links, hasSame) == 1 ? present->second.vcr.get() : 0;
}

hse::SHseVcrEntry Wiring::carrierOf(const LinkObject& link) const {
    // A link can name a VCR that the module no longer has. That, too, gives an empty entry.
    const auto vcr = _vcrs.find(vcrOf(link));
    return vcr == _vcrs.end() ? hse::SHseVcrEntry{} : vcr->second;
}

bool Wiring::has(const Wire& wire) const {
    const auto* const present = presentFor(wire.link);
    const hse::SHseVcrEntry vcr = carrierOf(wire.link); // an empty one within the module
    // Within the module both VCRs are empty and agree. If the module has lost the VCR of a remote
    // link, the addresses differ and the source counts as another one. Other differences of the
    // VCR are left to place().
    return present && present->second.localIndex == wire.link.localIndex &&
           present->second.remoteIndex == wire.link.remoteIndex &&
           vcr.FdaAddress == wire.vcr.FdaAddress && vcr.RemoteAddress == wire.vcr.RemoteAddress;
}

Published Wiring::published() const {
    Published values;
    for (const auto& [index, link] : _links)
        if (link.service == LinkService::Publisher)
            values[{carrierOf(link).FdaAddress, link.localIndex}] =
                _application.nameOf(link.localIndex);
    return values;
}

std::size_t Wiring::linksOf(const Block& block) const {
    return std::ranges::count_if(_links, [&](const auto& link) {
        return isOfFiles(link.second) &&
               (block.has(link.second.localIndex) || block.has(inputOf(link.second)));
    });
}

bool Wiring::hasReader(std::uint32_t output) const {
    // A publisher counts as a reader, whether or not another module listens.
    return std::ranges::any_of(_links, [output](const auto& link) {
        return isOfFiles(link.second) && link.second.localIndex == output;
    });
}

// --- changes -------------------------------------------------------------------------------------

/// Writes an entry of one of the module's lists. An empty one removes the present one.
template <typename Entry>
void Wiring::write(Entries<Entry>& entries, std::uint32_t index, const Entry& entry) {
    // The journal keeps this function, with references to this object and to its map. So the
    // Wiring must outlive the journal's entries and must not be moved.
    const auto store = [this, &entries, index](const Entry& next) {
        const bool isLink = std::is_same_v<Entry, LinkObject>;
        _session.write(isLink ? application(index) : management(index), next);
        // Empty entries leave the map, so that an index which it does not contain is a free place.
        if (sameBytes(next, {}))
            entries.erase(index);
        else
            entries[index] = next;
    };
    const Entry before = entries.contains(index) ? entries.at(index) : Entry{};
    // Comes before the write, as a write can take effect although its answer is lost. For a new
    // entry the way back is an empty one, which removes it.
    _journal.add([store, before] { store(before); });
    store(entry);
}

/// Writes an entry that is no note: such changes are announced.
template <typename Entry>
void Wiring::change(Entries<Entry>& entries, std::uint32_t index, const Entry& entry) {
    _announce();
    write(entries, index, entry);
}

/// The link object for a wanted link: that of the link which ends in the same place, an empty one,
/// or one with a note that gives way.
std::optional<std::uint32_t> Wiring::findObject(const LinkObject& wanted) const {
    // A link that keeps its place needs no room, so this also works when all objects are taken.
    if (const auto* const present = presentFor(wanted))
        return present->first;
    std::uint32_t index = FIRST_LINK_INDEX;
    while (_links.contains(index))
        ++index;
    if (index < FIRST_LINK_INDEX + LINK_OBJECTS)
        return index;
    // All objects are in use here, so there is a least one. A wanted link takes the object of a
    // line note, or else of another note. A block's note takes only that of a line note, and a
    // line note takes none.
    const auto least = std::ranges::min_element(
        _links, {}, [](const auto& link) { return weightOf(link.second); });
    return weightOf(least->second) < weightOf(wanted) ? std::optional(least->first) : std::nullopt;
}

std::vector<std::uint32_t> Wiring::unwanted(const std::vector<Wire>& wires,
                                            const std::vector<Block>& leaving) const {
    std::vector<std::uint32_t> found;
    for (const auto& [index, link] : _links) {
        // The end that a leaving block may still need: the input, or the output of a link that
        // feeds none here.
        const std::uint32_t end = inputOf(link) ? inputOf(link) : link.localIndex.get();
        const bool isWanted =
            presentFor(link)->first == index && std::ranges::any_of(wires, [&](const Wire& wire) {
                return endTogether(wire.link, link);
            });
        if (isOfFiles(link) && !isWanted &&
            std::ranges::none_of(leaving, [end](const Block& block) { return block.has(end); }))
            found.push_back(index);
    }
    return found;
}

void Wiring::keepOnly(const std::vector<Wire>& wires, const std::vector<Block>& leaving,
                      const std::function<bool(const LinkObject&)>& isMeant) {
    // The indexes have been collected beforehand, so the map can shrink in this loop.
    for (const std::uint32_t index : unwanted(wires, leaving)) {
        const LinkObject link = _links.at(index);
        if (!isMeant(link))
            continue;
        // Asked anew for each link: once the first of two has been removed, the other is no longer
        // a second one.
        const bool isSecond = presentFor(link)->first != index;
        // The end of an alert link is not told.
        if (const std::uint32_t input = inputOf(link); input != 0)
            tell(_application.nameOf(input) + " loses its " + (isSecond ? "second " : "") +
                 "source");
        else if (link.service == LinkService::Publisher)
            tell(_application.nameOf(link.localIndex) + " is no longer published");
        change(_links, index, {});
    }
}

void Wiring::dropUnused() {
    std::set<std::uint32_t> vcrs, sessions; // in use
    for (const auto& [index, link] : _links)
        if (link.service > LinkService::Local)
            vcrs.insert(link.vcr);
    // Goes through a copy, since change() erases from the map itself. The VCRs come before the
    // sessions: only those that stay keep their session, so one that loses its last VCR goes in
    // the same call.
    for (const auto& [index, vcr] : std::map(_vcrs))
        if (vcrs.contains(index))
            sessions.insert(vcr.RelatedSession);
        else
            change(_vcrs, index, {});
    for (const auto& [index, session] : std::map(_sessions))
        if (!sessions.contains(index))
            change(_sessions, index, {});
}

/// Puts an entry into its list, in the place of the one that has the index, or in a free one.
/// Answers the place.
template <typename Entry>
std::uint32_t Wiring::place(Entries<Entry>& entries, const hse::NmibList& list, std::uint32_t index,
                            const Entry& wanted) {
    // An index that is not in the list, such as 0, only asks for a new entry: it is replaced by
    // the first free place.
    if (const auto present = entries.find(index); present == entries.end())
        for (index = list.first(); entries.contains(index);)
            ++index;
    else if (sameBytes(present->second, wanted))
        return index;
    // In a full list the search stops one behind the last entry. Nothing has been written for this
    // entry yet.
    if (!list.hasEntry(index))
        throw Failure("the module has no room for more values to other modules");
    change(entries, index, wanted);
    return index;
}

// All VCRs of a kind share one session. Set transmitDelay before: a present session with another
// delay is written again.
std::uint32_t Wiring::sessionFor(hse::VcrKind vcrKind) {
    const hse::SessionKind kind = sessionKindOf(vcrKind);
    hse::SSessionEpEntry wanted{.remoteAddress = {.ipv4 = fieldOf(group()).ipv4},
                                .kind = kind,
                                .options = hse::WITH_MESSAGE_NUMBER,
                                .state = hse::EntryState::Open,
                                .transport = hse::SessionTransport::Udp,
                                .remotePort = hse::FMS_PORT,
                                .maxBufferSize = hse::MAX_MESSAGE_LENGTH,
                                .transmitDelay = transmitDelay,
                                .fixedWord = hse::FIXED_SESSION_WORD};
    const auto present =
        std::ranges::find_if(_sessions, [&](const auto& one) { return one.second.kind == kind; });
    if (present == _sessions.end())
        return place(_sessions, hse::CONFIGURED_SESSIONS, 0, wanted);
    // The wanted entry has no local address of its own. Without this line an otherwise equal
    // session would differ, and be written again without its address.
    wanted.localAddress = present->second.localAddress;
    return place(_sessions, hse::CONFIGURED_SESSIONS, present->first, wanted);
}

void Wiring::put(const Wire& wire) {
    const auto* const present = presentFor(wire.link);
    // Must be asked before the VCR is placed, as has() compares the addresses of the present one.
    const bool hasSource = has(wire);
    LinkObject link = wire.link;
    if (hse::SHseVcrEntry vcr = wire.vcr; vcr.VcrType != hse::VcrKind::Unconfigured) {
        vcr.RelatedSession = sessionFor(vcr.VcrType);
        // The number belongs to the link, so it must be known before the links are compared. A
        // link that moves to another VCR is therefore written even if its source is the same.
        link.vcr = static_cast<std::uint16_t>(place(_vcrs, hse::CONFIGURED_VCRS, vcrOf(link), vcr));
    }
    if (present && sameBytes(present->second, link))
        return;
    if (const std::uint32_t input = inputOf(link); present && input != 0 && !hasSource)
        tell(_application.nameOf(input) + " gets another source");
    const auto index = findObject(link);
    if (!index)
        throw Failure("the module has no room for more links");
    change(_links, *index, link);
}

void Wiring::endPublication(std::uint32_t output) {
    const LinkObject link{.localIndex = output, .service = LinkService::Publisher};
    if (const auto* const present = presentFor(link))
        change(_links, present->first, {});
}

// Checks the room while there is still a way back. Only late wires are added to what the lists
// hold now, so the others count only once they have been put.
void Wiring::makeRoom(const std::vector<Wire>& wires) {
    std::size_t links = 0, vcrs = 0;
    for (const Wire& wire : wires) {
        if (!wire.isLate)
            continue;
        const bool isRemote = wire.vcr.VcrType != hse::VcrKind::Unconfigured;
        links += !presentFor(wire.link);
        // A link whose VCR is shared with another link counts as one without, since put() will
        // give it a new one.
        vcrs += isRemote && carrierOf(wire.link).VcrType == hse::VcrKind::Unconfigured;
        // Sessions are not counted but made at once, so that a lack of room for them shows here
        // and not when the late wires are put.
        if (isRemote)
            sessionFor(wire.vcr.VcrType);
    }
    const auto notes = std::ranges::count_if(
        _links, [](const auto& link) { return link.second.service == LinkService::None; });
    // Notes give way to links and take no room from them. If there were 30 objects, 28 in use and
    // 5 of these by notes, 7 new links would just fit: 28 - 5 + 7 = 30.
    if (_links.size() - notes + links > LINK_OBJECTS)
        throw Failure("the module has no room for more links");
    if (_vcrs.size() + vcrs > hse::CONFIGURED_VCRS.capacity)
        throw Failure("the module has no room for more values to other modules");
}

void Wiring::removeAllOf(const Block& block) {
    // A copy again, as the entries are erased on the way. Notes go with the links, since their
    // place is the local index.
    for (const auto& [index, link] : Links(_links))
        if (block.has(link.localIndex) || block.has(inputOf(link)))
            change(_links, index, {});
}

// --- notes ---------------------------------------------------------------------------------------

Note Wiring::noteOf(std::uint32_t place) const {
    // Where there is no note the answer is an empty one, the same as for a note that has been
    // removed.
    const auto* const link = presentFor({.localIndex = place});
    return link ? std::bit_cast<PlacedNote>(link->second).note : Note{};
}

void Wiring::note(std::uint32_t place, const Note& note) {
    if (noteOf(place) == note)
        return;
    const auto link = std::bit_cast<LinkObject>(PlacedNote{place, note});
    // An empty note gets here only if there is one to remove, and then findObject() answers its
    // object. A new note for which nothing gives way is left out without a failure. It goes to
    // write() directly, so it is in the journal but not announced.
    if (const auto index = findObject(link))
        write(_links, *index, note == Note{} ? LinkObject{} : link);
}

} // namespace hsehost
