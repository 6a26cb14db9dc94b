/*
 * Lets a thread wait for a fixed span on an event group and answers each interruption with a call
 * of the given work.
 */
#include "state/Pause.h"

#include <Platform/Rtos.h>

namespace redund {
namespace {

constexpr std::uint32_t INTERRUPTED = 1;

} // namespace

void Pause::take(std::uint32_t ms, void (*work)()) {
    const std::uint32_t end = RTOS_GetTicks() + ms;
    // The signed difference survives a wrap of the ticks and is negative once the work overruns
    // the end.
    for (auto left = static_cast<std::int32_t>(ms);
         left > 0 && RTOS_WaitAllEvents(event(), INTERRUPTED, left);
         left = static_cast<std::int32_t>(end - RTOS_GetTicks()))
        work();
}

void Pause::interrupt() {
    RTOS_SetEvents(event(), INTERRUPTED);
}

RtosEventGroup* Pause::event() {
    if (!_event)
        _event = RTOS_CreateEventGroup(_name);
    return _event;
}

} // namespace redund
