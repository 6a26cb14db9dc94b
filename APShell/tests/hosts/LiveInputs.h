// The rule that a dead value never looks alive, and a live one never dead: no input is Good whose
// source is gone, and none is Bad whose sources are all well.
//
// It is held against the module as it is. The link objects and containers say what feeds an input,
// the blocks whether that lives; the test only notes what other devices publish.
#pragma once

#include <APShell/ApplicationTime.h>
#include <APShell/Mirrored.h>
#include <HseNma/NmibRecords.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>

#include <map>
#include <string>

class LiveInputs {
public:
    explicit LiveInputs(std::uint32_t macrocycleMs) : _macrocycle(macrocycleMs) {}

    /// A report that the subscriber must accept arrives through the VCR.
    void noteReport(std::uint16_t vcr) {
        const auto* link =
            std::ranges::find_if(asLinkObject, [vcr](const auto& one) { return one.vcr == vcr; });
        if (link == std::end(asLinkObject))
            return;
        _renewed[link - asLinkObject] = now();
        auto& reports = _reports[link - asLinkObject];
        std::ranges::rotate(reports, reports.end() - 1);
        reports[0] = now();
    }

    /// After each step, at the latest once in a macrocycle: the inputs that look alive and are not,
    /// or the other way round, as "slot/relative index status"; empty when all is well.
    std::string wrong() {
        noteChanges();
        std::string list;
        for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot)
            for (std::uint16_t i = 0;
                 blocks::isOccupied(slot) && blocks::blockAt(slot).type.find(i); ++i)
                if (blocks::blockAt(slot).type.find(i)->role == blocks::Role::Input)
                    list += judge(slot, i);
        return list;
    }

    /// Inputs that were rightly Good, for a test to show that it tests something.
    unsigned long seenAlive = 0;
    unsigned long seenSure = 0; ///< of them, those that had to be

private:
    static std::uint64_t now() { return ReadAppTime() / TICKS_PER_MS; }

    void noteChanges() {
        for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot)
            if (blocks::isOccupied(slot) &&
                blocks::blockAt(slot).staticArea.mode.actual != blocks::OOS)
                _inService[slot] = now();
        for (std::size_t i = 0; i < LINK_OBJECTS; ++i)
            if (hasChanged(_links[i], asLinkObject[i]))
                noteChange(i);
        for (std::size_t container = 0; container < shell::CONTAINERS; ++container)
            if (hasChanged(_containers[container], shell::asMVCObject[container]) |
                hasChanged(_lists[container], shell::auiConfVarList[container]))
                for (std::size_t i = 0; i < LINK_OBJECTS; ++i)
                    if (asLinkObject[i].localIndex == shell::CONTAINER_NAMES.first + container)
                        noteChange(i);
        if (hasChanged(_fastSchedule, blocks::ucFastSchedule)) // blocks run earlier than they did
            _lastUnwell.clear();
        // A new block may still get a report that was on its way to the one before it.
        for (auto& [input, time] : _lastFed)
            if (!blocks::isOccupied(blocks::FbsGetBlockPos(input)))
                time = _lastUnwell[input] = now();
    }

    void noteChange(std::size_t link) {
        _renewed[link] = now();
        _lastUnwell.clear();
    }
    template <typename Record>
    static bool hasChanged(Record& known, const Record& record) {
        const bool changed = std::memcmp(&known, &record, sizeof record) != 0;
        known = record;
        return changed;
    }

    std::string judge(std::uint8_t slot, std::uint16_t relativeIndex) {
        // The source tells it in one macrocycle and the input has it in the next; the last step may
        // have been one before that.
        const std::uint64_t tolerated = 3 * _macrocycle;
        const std::uint16_t input = blocks::FbsGetIdxFromPosAndRelIdx(slot, relativeIndex);
        std::uint8_t status = 0;
        blocks::readParameter(slot, relativeIndex, 1, status);
        const bool good = status >= blocks::GOOD;
        if (isFed(input)) {
            _lastFed[input] = now();
            seenAlive += good;
        }
        const std::string text = std::to_string(slot) + "/" + std::to_string(relativeIndex) + " " +
                                 std::to_string(status) + " ";
        if (isSurelyFed(input))
            return good ? std::string() : text;
        const auto fed = _lastFed.find(input);
        if (!good || fed == _lastFed.end() || now() - fed->second <= tolerated)
            return {};
        return text;
    }

    /// Whether all its sources are well, and each one has fed it since the last that was not.
    bool isSurelyFed(std::uint16_t input) {
        bool fed = false, well = true;
        std::uint64_t& unwell = _lastUnwell.try_emplace(input, now()).first->second;
        for (std::size_t i = 0; i < LINK_OBJECTS; ++i) {
            if (!endsAt(i, input))
                continue;
            fed = true;
            if (isLocal(i) ? !isGood(outputOf(i)) : !lasts(i))
                unwell = now();
            well = well && (isLocal(i) || std::ranges::any_of(_reports[i], [&](std::uint64_t time) {
                                return time > unwell && time + 2 * _macrocycle < now();
                            }));
        }
        if (!fed)
            unwell = now();
        const bool sure = well && now() - unwell > 3 * _macrocycle;
        seenSure += sure;
        return sure;
    }

    bool isFed(std::uint16_t input) const {
        for (std::size_t i = 0; i < LINK_OBJECTS; ++i)
            if (endsAt(i, input) && (isLocal(i) ? lives(outputOf(i)) : lasts(i)))
                return true;
        return false;
    }

    static bool isLocal(std::size_t number) {
        return asLinkObject[number].service == LinkService::Local;
    }
    static std::uint16_t outputOf(std::size_t number) {
        return static_cast<std::uint16_t>(asLinkObject[number].localIndex);
    }

    static bool endsAt(std::size_t number, std::uint16_t input) {
        const LinkObject& link = asLinkObject[number];
        if (link.service != LinkService::ContainerSubscriber)
            return (link.service == LinkService::Local && link.remoteIndex == input) ||
                   (link.service == LinkService::Subscriber && link.localIndex == input);
        const std::size_t container = link.localIndex - shell::CONTAINER_NAMES.first;
        const auto& entries = shell::auiConfVarList[container].entries;
        const auto end = entries.begin() + std::max<int>(shell::asMVCObject[container].entries, 1);
        return std::find(entries.begin() + 1, end, input) != end;
    }

    /// A block tells in its next execution that it is out of service.
    bool lives(std::uint16_t output) const {
        const std::uint8_t slot = blocks::FbsGetBlockPos(output);
        return blocks::isOccupied(slot) && now() - _inService[slot] <= 2 * _macrocycle;
    }
    static bool isGood(std::uint16_t output) {
        std::uint8_t status = 0;
        blocks::readParameter(blocks::FbsGetBlockPos(output), blocks::FbsGetRelativeIndex(output),
                              1, status);
        return status >= blocks::GOOD;
    }

    /// A container whose period nobody knows here lasts for ever.
    bool lasts(std::size_t number) const {
        const LinkObject& link = asLinkObject[number];
        const int period =
            link.service == LinkService::ContainerSubscriber
                ? shell::asMVCObject[link.localIndex - shell::CONTAINER_NAMES.first].period.get()
                : 1;
        const int limit = link.staleCountLimit * period;
        return limit == 0 || now() - _renewed[number] <= limit * _macrocycle;
    }

    const std::uint64_t _macrocycle; ///< ms
    std::uint8_t _fastSchedule = 0;
    std::array<LinkObject, LINK_OBJECTS> _links{};
    std::array<shell::MVCObject, shell::CONTAINERS> _containers{};
    std::array<shell::VariableList, shell::CONTAINERS> _lists{};
    std::array<std::uint64_t, LINK_OBJECTS> _renewed{}; ///< ms, like those that follow
    std::array<std::array<std::uint64_t, 8>, LINK_OBJECTS> _reports{}; ///< the latest ones
    std::map<std::uint16_t, std::uint64_t> _lastUnwell; ///< by the OD index of the input
    std::array<std::uint64_t, blocks::BLOCK_SLOTS> _inService{};
    std::map<std::uint16_t, std::uint64_t> _lastFed; ///< by the OD index of the input
};
