// Loads, starts and stops a module's block schedule.
#pragma once

#include "module/Wiring.h"

namespace hsehost {

class Schedule {
public:
    Schedule(Session& session, Wiring& wiring);

    /// Loads the next schedule beside the one that runs. Answers whether it is another one.
    bool load(std::uint32_t macrocycle, const std::vector<hse::ScheduleEntry>& starts);
    /// Lets the loaded one run, unless it does.
    void run();
    /// When it returns, no block executes any more. They keep what they have.
    void stop();
    /// Lets the schedule go on that ran before.
    void resume() { activate(_present.activeVersion); }
    bool runs() const { return _running.value_or(0) != 0; }

private:
    void activate(std::uint32_t version);
    void download(Bytes schedule, const std::vector<std::uint16_t>& held);

    Session& _session;
    Wiring& _wiring;
    hse::ScheduleListCharacteristics _present; ///< to which there is a way back
    std::optional<std::uint32_t> _running;     ///< its version; 0 for none
    std::uint32_t _next = 0;
};

} // namespace hsehost
