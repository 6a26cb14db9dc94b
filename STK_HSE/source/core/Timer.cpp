// The kernel's timer thread must not wait for the stack's lock. It only notes a timer as due; the
// service's own thread takes the lock and then looks whether the timer is still due.

#include <CommLib/Timer.h>

#include <CommLib/Queue.h>
#include <CommLib/Trace.h>

#include <algorithm>
#include <utility>

namespace hse {

class TimerService final : Dispatcher {
public:
    static TimerService& of(const Timer& timer) {
        static auto& shotTimer = *new TimerService("ShotQu", 7, 68);
        static auto& cyclicTimer = *new TimerService("ExpTsk", STACK_PRIORITY, 208);
        return timer._cyclic ? cyclicTimer : shotTimer;
    }

    bool start(Timer& timer, std::uint32_t ms) {
        if (ms == 0 || _running == _capacity || !AllocateResources(_name, _priority))
            return false;
        timer._handle = HseCreateTimer(_name, noteDue, reinterpret_cast<std::uintptr_t>(&timer));
        if (!timer.running())
            return false;
        ++_running;
        HseResetTimer(timer._handle, ms, timer._cyclic ? ms : 0);
        return true;
    }

    void stop(Timer& timer) {
        HseCloseHandle(std::exchange(timer._handle, 0));
        --_running;
        std::erase(_due, &timer);
    }

private:
    TimerService(const char* name, std::uint32_t priority, std::size_t capacity)
        : _name(name), _priority(priority), _capacity(capacity) {
        _due.reserve(capacity);
    }

    static void noteDue(std::uintptr_t argument) {
        auto* timer = reinterpret_cast<Timer*>(argument);
        TimerService& service = of(*timer);
        if (std::ranges::find(service._due, timer) == service._due.end())
            service._due.push_back(timer);
        service.wake();
    }

    bool dispatch() override {
        const StackLock lock;
        if (_due.empty())
            return false;
        Timer& timer = *_due.front();
        _due.erase(_due.begin());
        const auto expired = timer._expired; // which may destroy the timer
        if (!timer._cyclic)
            timer.stop();
        expired();
        return true;
    }

    const char* _name;
    std::uint32_t _priority;
    std::size_t _capacity;
    std::size_t _running = 0;
    std::vector<Timer*> _due;
};

bool Timer::set(std::uint32_t ms) {
    stop();
    if (!TimerService::of(*this).start(*this, ms))
        HSE_FAILURE(MODULE_CORE, "Error: timer of %u ms not set.", ms);
    return running();
}

void Timer::stop() {
    if (running())
        TimerService::of(*this).stop(*this);
}

} // namespace hse
