// Each timer is a kernel timer that only wakes "Match1msTask", where an expiry may take its time.

#include <APShell/SoftTimers.h>

#include <Platform/Rtos.h>

#include <array>
#include <utility>

namespace {

struct SoftTimer {
    RtosTimer* timer;
    SoftTimerExpiry expired;
    bool isDue; ///< ran out, not handled yet
};
std::array<SoftTimer, LAST_SOFT_TIMER - FIRST_SOFT_TIMER + 1> timers;
RtosCriticalSection* lock = nullptr; ///< of the timers; null: there are none
RtosEventGroup* event = nullptr;
constexpr std::uint32_t TIMER_DUE = 1 << 2;

SoftTimer* find(std::uint8_t id) {
    return lock && id >= FIRST_SOFT_TIMER && id <= LAST_SOFT_TIMER ? &timers[id - FIRST_SOFT_TIMER]
                                                                   : nullptr;
}

/// In the kernel's timer thread.
void ranOut(std::uintptr_t id) {
    find(static_cast<std::uint8_t>(id))->isDue = true;
    RTOS_SetEvents(event, TIMER_DUE);
}

void Match1msTask(std::uintptr_t) {
    while (RTOS_WaitAllEvents(event, TIMER_DUE, RTOS_FOREVER)) {
        RtosLock locked(lock);
        for (std::uint8_t id = FIRST_SOFT_TIMER; id <= LAST_SOFT_TIMER; ++id)
            if (std::exchange(find(id)->isDue, false))
                find(id)->expired(id);
    }
}

void stop(SoftTimer& timer) {
    RTOS_TimerChangeState(timer.timer, TimerState::Stopped);
    timer.isDue = false;
}

} // namespace

void SoftTimerInit() {
    event = RTOS_CreateEventGroup("Match1msEv");
    if (!event)
        return;
    lock = RTOS_CreateCriticalSection("Match1msLock");
    for (std::uint8_t id = FIRST_SOFT_TIMER; id <= LAST_SOFT_TIMER; ++id)
        find(id)->timer = RTOS_CreateTimer("Match1msTimer", ranOut, id, 10, 0, TimerState::Stopped);
    RTOS_CreateThread(Match1msTask, 0, "Match1msTask", 10000, 1, 8);
}

void HrdwSoftTimerSet(std::uint8_t id, std::uint32_t ms, SoftTimerExpiry expired) {
    SoftTimer* timer = find(id);
    if (!timer || ms == 0)
        return;
    RtosLock locked(lock);
    stop(*timer);
    timer->expired = expired;
    RTOS_TimerChange(timer->timer, ms, 0);
    RTOS_TimerChangeState(timer->timer, TimerState::Running);
}

void HrdwSoftTimerStop(std::uint8_t id) {
    SoftTimer* timer = find(id);
    if (!timer)
        return;
    RtosLock locked(lock);
    stop(*timer);
}
