#include <1131/DownloadOwner.h>

#include <1131/Staging.h>
#include <Platform/Hardware.h>
#include <bsp/KeptMemory.h>

#include <algorithm>

namespace ladder {
namespace {

constexpr std::uint32_t SILENCE_MS = 30'000, PAUSE_MS = 5'000;
/// A tool that only writes values begins no session, and is not kept out for longer.
constexpr std::uint32_t LONGEST_DEBT_MS = 3'600'000;

} // namespace

bool DownloadBlock::isTable() const {
    constexpr std::uint8_t TABLES[] = {COMMAND_SAVE_MODES, COMMAND_REMOTE_SAVE_MODES,
                                       COMMAND_MODULE_IDS, COMMAND_RETENTIVE_BOOLS,
                                       COMMAND_TYPE_OF_RACK};
    return std::ranges::count(TABLES, kind) != 0;
}

bool DownloadBlock::isOfValues() const {
    return kind == PARAMETER_BLOCKS || kind == COMMAND_FLOAT_VALUES ||
           kind == COMMAND_INTERNAL_BOOLS;
}

std::optional<HostLink> (*linkOfHost)(const HostAddress&) = [](const HostAddress& host) {
    return std::optional(HostLink{host, 0});
};

HostLink DownloadOwner::nameOf(const HostLink& link) const {
    return std::ranges::count(_separated, link) != 0 ? link : HostLink{link.host, 0};
}

HostAddress DownloadOwner::host() const {
    return _state == DownloadState::None ? EVERY_HOST : _owner.host;
}

/// Whether its host is silent or has no link.
bool DownloadOwner::isLeft() const {
    const std::optional<HostLink> link = linkOfHost(_owner.host);
    return _state == DownloadState::Arriving &&
           (!link || !had(*link) || HrdwGet1msTickCounter() - _lastUse >= SILENCE_MS);
}

bool DownloadOwner::isUnderWay() const {
    return _state != DownloadState::None && !isLeft();
}

bool DownloadOwner::isPaused() const {
    return _state == DownloadState::Arriving && HrdwGet1msTickCounter() - _lastUse >= PAUSE_MS;
}

const DownloadOwner::Debtor* DownloadOwner::findDebtor(const HostLink& host) const {
    const auto found = std::ranges::find_if(_debtors, [&](const Debtor& each) {
        return each.debt != Debt::None && each.host == host &&
               HrdwGet1msTickCounter() - each.since < LONGEST_DEBT_MS;
    });
    return found != _debtors.end() ? &*found : nullptr;
}

bool DownloadOwner::admits(const HostLink& link, DownloadBlock block) const {
    if (isOf(link))
        return true;
    const Debtor* debtor = findDebtor(nameOf(link));
    return !isUnderWay() &&
           (!debtor || debtor->debt != Debt::Beginning || block.kind == DOWNLOAD_SESSION ||
            block.isTable() || block == debtor->first);
}

bool DownloadOwner::admitsCommit(const HostLink& link) const {
    return !isUnderWay() && !findDebtor(nameOf(link));
}

void DownloadOwner::note(const Debtor& debtor) {
    for (Debtor& each : _debtors)
        if (each.host == debtor.host)
            each.debt = Debt::None;
    // Who goes on over no other link repeats no commit, and there may be many of them.
    const bool isSeparate = debtor.host.number != 0;
    if (debtor.debt == Debt::None || (isSeparate && debtor.debt == Debt::NewBlocks) ||
        debtor.host.host == EVERY_HOST)
        return;
    auto place = std::ranges::find(_debtors, Debt::None, &Debtor::debt);
    if (place == _debtors.end())
        --place;
    std::shift_right(_debtors.begin(), place + 1, 1);
    _debtors[0] = debtor;
}

void DownloadOwner::begin(const HostLink& link, DownloadBlock first) {
    if (!isOf(link))
        lose();
    _owner = nameOf(link);
    _first = first;
    const Debtor* debtor = findDebtor(_owner);
    if (!debtor || debtor->debt != Debt::Beginning || !first.isTable())
        note({_owner, Debt::None});
    noteUse();
    bsp::orderStores();
    _state = DownloadState::Arriving;
}

void DownloadOwner::noteUse() {
    _lastUse = HrdwGet1msTickCounter();
}

bool DownloadOwner::lacksBeginning(const HostLink& link, DownloadBlock block) const {
    const Debtor* debtor = findDebtor(nameOf(link));
    return !isOf(link) && debtor && debtor->first.kind == block.kind &&
           debtor->first.number != LAST_BLOCK && block.number != 0 && !block.isOfValues();
}

void DownloadOwner::noteRefusal(const HostLink& link, DownloadBlock block) {
    const HostLink host = nameOf(link);
    const Debtor* debtor = findDebtor(host);
    if (!isOf(link) && (!debtor || debtor->debt == Debt::NewBlocks))
        note({host, Debt::NewBlocks, block, HrdwGet1msTickCounter()});
}

void DownloadOwner::commit() {
    // The host before may repeat its commit when it has missed the answer. It would be told that
    // its download is in force.
    if (_committer != _owner && !findDebtor(_committer))
        note({_committer, Debt::NewBlocks, {}, HrdwGet1msTickCounter()});
    _committer = _owner;
    commitAtOnce();
}

void DownloadOwner::commitAtOnce() {
    bsp::orderStores();
    _state = DownloadState::Committed;
}

void DownloadOwner::lose() {
    if (_state != DownloadState::None)
        note({_owner, _state == DownloadState::Arriving ? Debt::Beginning : Debt::NewBlocks, _first,
              HrdwGet1msTickCounter()});
    bsp::orderStores();
    _state = DownloadState::None;
}

void DownloadOwner::loseAtStart() {
    lose();
    _separated = {};
    if (_committer.number != 0)
        _committer = {};
    for (Debtor& debtor : _debtors)
        if (debtor.host.number != 0)
            debtor = {};
        else
            debtor.since = HrdwGet1msTickCounter();
}

void DownloadOwner::separate(const HostLink& link) {
    if (std::ranges::count(_separated, link) != 0)
        return;
    std::shift_right(_separated.begin(), _separated.end(), 1);
    _separated[0] = link;
}

} // namespace ladder
