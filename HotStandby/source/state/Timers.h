// The redundancy's timers: each counts milliseconds up to 48 hours and stays there.
//
// All advance together, once in a pass of "Redundancy". So no limit is reached while that thread is
// held up, before it could look at what has arrived meanwhile.
#pragma once

#include <cstdint>

namespace redund {

/// An object at file scope, in the file that uses it. One that was never started has reached every
/// limit.
class RedTimer {
public:
    static constexpr std::uint32_t MAXIMUM = 172'800'000;
    /// What a pass adds at most to a timer of the partner's silence: in a longer one this module
    /// has stood still itself, as with a frozen disk below its rack, and could hear nobody.
    static constexpr std::uint32_t LONGEST_PASS = 250;

    explicit RedTimer(std::uint32_t longestStep = MAXIMUM);
    RedTimer(const RedTimer&) = delete;
    RedTimer& operator=(const RedTimer&) = delete;

    /// Counts from the next update on; until then no limit is reached.
    void start() { _restart = true; }
    bool timeout(std::uint32_t limit) const;

    /// Advances every timer to that tick.
    static void update(std::uint32_t now);

private:
    static RedTimer* first;

    RedTimer* const _next;
    const std::uint32_t _longestStep;
    bool _restart = false;
    std::uint32_t _elapsed = MAXIMUM;
    std::uint32_t _lastTick = 0;
};

// Those that several machines use.
extern RedTimer SwitchOverTimer;   ///< since the last role change or apply of Modbus
extern RedTimer LastSyncTimer;     ///< since the last frame of the partner
extern RedTimer SerialSyncTimer;   ///< since the last one on the serial line
extern RedTimer ChangeSyncTimeout; ///< since the last role change or loss of synchronisation
extern RedTimer LastCmdTimer;      ///< since application 0 began to wait
extern RedTimer LVNSync;           ///< since the entry into SYNC_ACTIVE

} // namespace redund
