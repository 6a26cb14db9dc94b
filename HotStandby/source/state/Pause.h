// The pause between two passes of a thread, in which it does urgent work for the others.
#pragma once

#include <cstdint>

struct RtosEventGroup;

namespace redund {

class Pause {
public:
    explicit constexpr Pause(const char* name) : _name(name) {}

    /// Returns after so many ms. Until then every interruption is answered by a call of `work`.
    void take(std::uint32_t ms, void (*work)());
    /// Callable from any thread. What comes in a pass is answered when the pause begins.
    void interrupt();

private:
    RtosEventGroup* event();

    const char* const _name;
    RtosEventGroup* _event = nullptr;
};

/// Of "Redundancy": a Modbus write, its answer or a status has arrived, or a change of roles goes
/// on.
inline constinit Pause passPause("RedPassEv");
/// Of "Redund Tx Link": a slot has been filled for which a master or a scan waits.
inline constinit Pause sendPause("RedSendEv");

} // namespace redund
