// The rule that a dead value never looks alive: no input is Good whose source is gone.
//
// It is held against the module as it is. The link objects and containers say what feeds an input,
// the blocks whether that lives; the test only notes what other devices publish.
#pragma once

#include <APShell/ApplicationTime.h>
#include <APShell/Mirrored.h>
#include <HseNma/NmibRecords.h>
#include <blocks/FBAccess.h>

#include <map>
#include <string>

class LiveInputs {
public:
    explicit LiveInputs(std::uint32_t macrocycleMs) : _macrocycle(macrocycleMs) {}

    /// A report that the subscriber must accept arrives through the VCR.
    void noteReport(std::uint16_t vcr) {
        const auto* link =
            std::ranges::find_if(asLinkObject, [vcr](const auto& one) { return one.vcr == vcr; });
        if (link != std::end(asLinkObject))
            _renewed[link - asLinkObject] = now();
    }

    /// After each step, at the latest once in a macrocycle: the inputs that look alive and are not,
    /// as "slot/relative index status"; empty when all is well.
    std::string falselyAlive() {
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

private:
    static std::uint64_t now() { return ReadAppTime() / TICKS_PER_MS; }

    void noteChanges() {
        for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot)
            if (blocks::isOccupied(slot) &&
                blocks::blockAt(slot).staticArea.mode.actual != blocks::OOS)
                _inService[slot] = now();
        for (std::size_t i = 0; i < LINK_OBJECTS; ++i)
            if (std::memcmp(&_links[i], &asLinkObject[i], sizeof(LinkObject)) != 0) {
                _links[i] = asLinkObject[i];
                _renewed[i] = now();
            }
        // A new block may still get a report that was on its way to the one before it.
        for (auto& [input, time] : _lastFed)
            if (!blocks::isOccupied(blocks::FbsGetBlockPos(input)))
                time = now();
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
        const auto fed = _lastFed.find(input);
        if (!good || fed == _lastFed.end() || now() - fed->second <= tolerated)
            return {};
        return std::to_string(slot) + "/" + std::to_string(relativeIndex) + " " +
               std::to_string(status) + " ";
    }

    bool isFed(std::uint16_t input) const {
        for (std::size_t i = 0; i < LINK_OBJECTS; ++i)
            if (feeds(i, input))
                return true;
        return false;
    }

    bool feeds(std::size_t number, std::uint16_t input) const {
        const LinkObject& link = asLinkObject[number];
        switch (link.service) {
        case LinkService::Local:
            return link.remoteIndex == input && lives(static_cast<std::uint16_t>(link.localIndex));
        case LinkService::Subscriber:
            return link.localIndex == input && lasts(number, 1);
        case LinkService::ContainerSubscriber: {
            const std::size_t container = link.localIndex - shell::CONTAINER_NAMES.first;
            const auto& entries = shell::auiConfVarList[container].entries;
            const auto end =
                entries.begin() + std::max<int>(shell::asMVCObject[container].entries, 1);
            return std::find(entries.begin() + 1, end, input) != end &&
                   lasts(number, shell::asMVCObject[container].period);
        }
        default:
            return false;
        }
    }

    /// A block tells in its next execution that it is out of service.
    bool lives(std::uint16_t output) const {
        const std::uint8_t slot = blocks::FbsGetBlockPos(output);
        return blocks::isOccupied(slot) && now() - _inService[slot] <= 2 * _macrocycle;
    }

    /// `period` is 0 when nobody knows it.
    bool lasts(std::size_t number, int period) const {
        const int limit = asLinkObject[number].staleCountLimit * period;
        return limit == 0 || now() - _renewed[number] <= limit * _macrocycle;
    }

    const std::uint64_t _macrocycle; ///< ms
    std::array<LinkObject, LINK_OBJECTS> _links{};
    std::array<std::uint64_t, LINK_OBJECTS> _renewed{}; ///< ms, like those that follow
    std::array<std::uint64_t, blocks::BLOCK_SLOTS> _inService{};
    std::map<std::uint16_t, std::uint64_t> _lastFed; ///< by the OD index of the input
};
