// A schedule cannot be read back. A note tells the check sum of the one that has been loaded.

#include "module/Schedule.h"

#include <Platform/Crc.h>

namespace hsehost {
namespace {

/// A schedule's bytes behind its head.
Buffer cycleOf(std::uint32_t macrocycle, const std::vector<hse::ScheduleEntry>& starts) {
    const auto count = static_cast<std::uint16_t>(starts.size());
    Buffer cycle = joined(be16(0), hse::ScheduleCycle{.macrocycle = macrocycle, .entries = count});
    for (const hse::ScheduleEntry& start : starts)
        cycle = joined(cycle, start);
    return cycle;
}

} // namespace

Schedule::Schedule(Session& session, Wiring& wiring)
    : _session(session), _wiring(wiring),
      _present(session.read<hse::ScheduleListCharacteristics>(management(hse::od::SCHEDULE_LIST))),
      _running(_present.activeVersion) {}

void Schedule::activate(std::uint32_t version) {
    if (_running == version)
        return;
    _running.reset(); // the answer may be lost
    _session.write(management(hse::od::SCHEDULE_ACTIVATION), be32(version));
    _running = version;
}

/// The module completes the macrocycle that has begun, in which the blocks still see each other.
/// Another host's schedule may have something else in its head.
void Schedule::stop() {
    if (_running == 0)
        return;
    const auto present = _session.read<hse::ScheduleDescriptor>(
        management(hse::od::FIRST_SCHEDULE_DESCRIPTOR + _present.activeDomain -
                   hse::od::FIRST_SCHEDULE_DOMAIN));
    activate(0);
    constexpr std::chrono::milliseconds LONGEST = std::chrono::minutes(1);
    _session.pause(std::min(std::chrono::milliseconds(present.word / TICKS_PER_MS), LONGEST));
}

void Schedule::run() {
    activate(_next);
    _present.activeVersion = static_cast<std::uint16_t>(_next); // there is no way back
}

/// The present schedule keeps its domain, as it may have to go on. A domain whose last download
/// broke off takes no other for a while.
void Schedule::download(Bytes schedule, const std::vector<std::uint16_t>& held) {
    constexpr std::chrono::seconds LONGEST_REST(35);
    for (const auto end = Clock::now() + LONGEST_REST;;) {
        for (std::uint32_t i = 0; i < hse::SCHEDULE_DOMAINS; ++i)
            try {
                if (held[i] == 0 || held[i] != _present.activeVersion)
                    return _session.download(hse::od::FIRST_SCHEDULE_DOMAIN + i, schedule);
            } catch (const Refusal&) {
                if (Clock::now() > end)
                    throw;
            }
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
}

bool Schedule::load(std::uint32_t macrocycle, const std::vector<hse::ScheduleEntry>& starts) {
    const Buffer cycle = cycleOf(macrocycle, starts);
    const Note wanted{.sum = crc32_calculate(cycle.data(), cycle.size())};
    const Note present = _wiring.noteOf(Note::OF_SCHEDULE);
    std::vector<std::uint16_t> held; // the versions of the module's schedules
    for (std::uint32_t i = 0; i < hse::SCHEDULE_DOMAINS; ++i) {
        const auto schedule = _session.read<hse::ScheduleDescriptor>(
            management(hse::od::FIRST_SCHEDULE_DESCRIPTOR + i));
        held.push_back(schedule.version);
        if (runs() && schedule.version == _running && schedule.word != macrocycle)
            tell("the macrocycle: " + std::to_string(schedule.word / TICKS_PER_MS) +
                 " ms becomes " + std::to_string(macrocycle / TICKS_PER_MS) + " ms");
    }
    _next = present.number;
    if (present.sum == wanted.sum && _next != 0 && std::ranges::count(held, _next) > 0)
        return _next != _running;

    const std::uint16_t highest = std::ranges::max(held);
    _next = highest == UINT16_MAX ? 1 : highest + 1;
    // The head's word is all that a host can read back of a schedule: it tells the macrocycle.
    const hse::ScheduleHead head{.mark = hse::SCHEDULE_MARK,
                                 .version = static_cast<std::uint16_t>(_next),
                                 .word = macrocycle};
    // First the note: it must never tell of another schedule than the one that is loaded.
    _wiring.note(Note::OF_SCHEDULE, {.number = _next, .sum = wanted.sum});
    download(joined(head, cycle), held);
    return true;
}

} // namespace hsehost
