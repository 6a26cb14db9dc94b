/*
 * Links each timer into one list as it is constructed; update() then advances the whole list to a
 * tick.
 */
#include "state/Timers.h"

#include <Platform/Log.h>

#include <algorithm>
#include <utility>

namespace redund {

// Constant initialization makes this null before a timer in another file links itself in.
constinit RedTimer* RedTimer::first = nullptr;

RedTimer SwitchOverTimer;
RedTimer LastSyncTimer{RedTimer::LONGEST_PASS};
RedTimer SerialSyncTimer{RedTimer::LONGEST_PASS};
RedTimer ChangeSyncTimeout;
RedTimer LastCmdTimer;
RedTimer LVNSync;

RedTimer::RedTimer(std::uint32_t longestStep)
    : _next(std::exchange(first, this)), _longestStep(longestStep) {}

bool RedTimer::timeout(std::uint32_t limit) const {
    SoftAssertion(limit <= MAXIMUM);
    return !_restart && _elapsed >= limit;
}

void RedTimer::update(std::uint32_t now) {
    for (RedTimer* timer = first; timer; timer = timer->_next) {
        const std::uint32_t passed = now - std::exchange(timer->_lastTick, now);
        // A restart drops the time since the last tick, so counting begins at this update.
        if (std::exchange(timer->_restart, false))
            timer->_elapsed = 0;
        else
            timer->_elapsed += std::min({passed, timer->_longestStep, MAXIMUM - timer->_elapsed});
    }
}

} // namespace redund
