// The thread of a queue. It gives the stack's lock back between two items.

#include <CommLib/Queue.h>

#include <CommLib/Trace.h>

namespace hse {

bool Dispatcher::AllocateResources(const char* threadName, std::uint32_t priority) {
    if (_event == 0)
        _event = HseCreateEvent(threadName);
    if (_event != 0 && _thread == 0)
        _thread = HseCreateTask(run, reinterpret_cast<std::uintptr_t>(this), threadName, priority);
    if (_thread == 0)
        HSE_FAILURE(MODULE_CORE, "The thread %s could not be created.", threadName);
    return _thread != 0;
}

void Dispatcher::run(std::uintptr_t self) {
    auto& queue = *reinterpret_cast<Dispatcher*>(self);
    do {
        while (queue.dispatch()) {
        }
    } while (HseWaitForEvent(queue._event, WAIT_FOREVER));
}

} // namespace hse
