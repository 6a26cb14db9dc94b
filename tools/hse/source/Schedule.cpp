// A schedule cannot be read back. A note tells the check sum of the one that has been loaded.

#include "Schedule.h"

#include <Platform/Crc.h>

namespace hsehost {
namespace {

constexpr std::uint32_t OF_SCHEDULE = 0; ///< the note's place: no block has that index

/// All behind the head.
Buffer cycleOf(std::uint32_t macrocycle, const std::vector<Start>& starts) {
    Buffer entries;
    for (const Start& start : starts)
        entries = joined(entries, hse::ScheduleEntry{.offset = start.offset,
                                                     .block = start.block,
                                                     .vfd = hse::FUNCTION_BLOCK_VFD});
    return joined(be16(0),
                  hse::ScheduleCycle{.macrocycle = macrocycle,
                                     .entries = static_cast<std::uint16_t>(starts.size())},
                  entries);
}

} // namespace

Schedule::Schedule(Session& session, Wiring& notes)
    : _session(session), _notes(notes),
      _before(session.read<hse::ScheduleListCharacteristics>(management(hse::od::SCHEDULE_LIST))
                  .activeVersion),
      _running(_before) {}

void Schedule::activate(std::uint32_t version) {
    if (_running == version)
        return;
    _session.write(management(hse::od::SCHEDULE_ACTIVATION), be32(version));
    _running = version;
}

void Schedule::stop() {
    activate(0);
}

void Schedule::resume() {
    activate(_before);
}

/// The versions of the module's schedules.
std::vector<std::uint16_t> Schedule::versions() {
    std::vector<std::uint16_t> versions;
    for (std::uint32_t i = 0; i < hse::SCHEDULE_DOMAINS; ++i)
        versions.push_back(
            _session
                .read<hse::ScheduleDescriptor>(management(hse::od::FIRST_SCHEDULE_DESCRIPTOR + i))
                .version);
    return versions;
}

/// A domain whose last download broke off takes no other for a while.
void Schedule::load(Bytes schedule) {
    for (std::uint32_t i = 0;; ++i)
        try {
            return _session.download(hse::od::FIRST_SCHEDULE_DOMAIN + i, schedule);
        } catch (const Refusal&) {
            if (i + 1 == hse::SCHEDULE_DOMAINS)
                throw;
        }
}

void Schedule::run(std::uint32_t macrocycle, const std::vector<Start>& starts) {
    const Buffer cycle = cycleOf(macrocycle, starts);
    const Note wanted{.starting = crc32_calculate(cycle.data(), cycle.size())};
    const Note present = _notes.noteOf(OF_SCHEDULE);
    const std::vector<std::uint16_t> held = versions();
    if (present.starting == wanted.starting && present.settled != 0 &&
        std::ranges::count(held, present.settled) > 0)
        return activate(present.settled);

    const std::uint16_t highest = std::ranges::max(held);
    const std::uint16_t version = highest == UINT16_MAX ? 1 : highest + 1;
    // The head's word is all that a host can read back of a schedule: it tells the macrocycle.
    const hse::ScheduleHead head{
        .mark = hse::SCHEDULE_MARK, .version = version, .word = macrocycle};
    // First the note: it must never tell of another schedule than the one that is loaded.
    _notes.note(OF_SCHEDULE, {.starting = wanted.starting, .settled = version});
    load(joined(head, cycle));
    activate(version);
}

} // namespace hsehost
