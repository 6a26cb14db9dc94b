// Notices that a peer has fallen silent. A message costs no more than a flag: a cyclic timer looks
// whether one has come since its last expiry.
#pragma once

#include <CommLib/Timer.h>

#include <utility>

namespace hse {

class Supervision {
public:
    /// Calls `silent` once, at the end of so many whole periods without activity, and stops.
    Supervision(std::uint32_t periods, std::function<void()> silent)
        : _periods(periods), _silent(std::move(silent)) {}

    void start(std::uint32_t periodMs) {
        _periodsLeft = _periods;
        _active = false;
        _timer.set(periodMs);
    }
    void stop() { _timer.stop(); }
    bool running() const { return _timer.running(); }
    void noteActivity() { _active = true; }

private:
    void periodEnded() {
        if (std::exchange(_active, false)) {
            _periodsLeft = _periods;
        } else if (--_periodsLeft == 0) {
            stop();
            _silent();
        }
    }

    std::uint32_t _periods;
    std::function<void()> _silent;
    std::uint32_t _periodsLeft = 0;
    bool _active = false;
    CCyclicTimer _timer{[this] { periodEnded(); }};
};

/// Of a server session or a server VCR: the close time is three periods of whole seconds.
class InactivityCloseTimer : public Supervision {
public:
    explicit InactivityCloseTimer(std::function<void()> silent)
        : Supervision(PERIODS, std::move(silent)) {}

    void startFor(std::uint32_t closeTimeSeconds) { start(closeTimeSeconds / PERIODS * 1000); }

private:
    static constexpr std::uint32_t PERIODS = 3;
};

} // namespace hse
