// A module's block schedule.
#pragma once

#include "Wiring.h"

namespace hsehost {

/// When a block starts in the macrocycle.
struct Start {
    std::uint32_t offset; ///< 1/32 ms
    std::uint32_t block;  ///< OD index
};

class Schedule {
public:
    Schedule(Session& session, Wiring& notes);

    /// The blocks keep what they have.
    void stop();
    /// Lets the schedule go on that ran before.
    void resume();
    /// Lets this one run, unless it does.
    void run(std::uint32_t macrocycle, const std::vector<Start>& starts);

private:
    void activate(std::uint32_t version);
    std::vector<std::uint16_t> versions();
    void load(Bytes schedule);

    Session& _session;
    Wiring& _notes;
    std::uint32_t _before; ///< the version that ran when the download began; 0 for none
    std::uint32_t _running;
};

} // namespace hsehost
