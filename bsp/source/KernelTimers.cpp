// Timers: their deadlines expire like interrupts, their callbacks run one after the other in the
// timer thread.
#include "Scheduler.h"

#include <algorithm>
#include <utility>

namespace kernel {

class TimerThread {
public:
    static void expire(Deadline& deadline) {
        auto& timer = static_cast<Timer&>(deadline);
        if (timer._period > 0)
            timer.arm(timer.when + timer._period);
        if (timer._callsDue++ > 0)
            return;
        (firstDue ? lastDue->_nextDue : firstDue) = &timer;
        lastDue = &timer;
        if (waiting)
            wake(*waiting, Wait::Done);
        waiting = nullptr;
    }

    static void forget(Timer& timer) {
        if (std::exchange(timer._callsDue, 0) == 0)
            return;
        Timer** link = &firstDue;
        Timer* previous = nullptr;
        while (*link != &timer) {
            previous = *link;
            link = &previous->_nextDue;
        }
        *link = std::exchange(timer._nextDue, nullptr);
        if (lastDue == &timer)
            lastDue = previous;
    }

    static void start() {
        if (std::exchange(started, true))
            return;
        resumeThread(createThread(
            {.name = "System Timer Thread", .priority = 0, .entry = run, .stackSize = 4096}));
    }

private:
    static void run(std::uintptr_t) {
        for (;;) {
            while (Timer* timer = firstDue) {
                firstDue = std::exchange(timer->_nextDue, nullptr);
                // Behind the others again when more calls are due. The callback may delete the
                // timer.
                if (--timer->_callsDue > 0) {
                    (firstDue ? lastDue->_nextDue : firstDue) = timer;
                    lastDue = timer;
                }
                timer->_callback(timer->_argument);
            }
            waiting = self;
            wait(nullptr, ThreadState::Suspended, forever);
        }
    }

    static constinit Timer* firstDue;
    static constinit Timer* lastDue;
    static constinit Thread* waiting; ///< the timer thread while it has nothing to do
    static constinit bool started;
};

constinit Timer* TimerThread::firstDue = nullptr;
constinit Timer* TimerThread::lastDue = nullptr;
constinit Thread* TimerThread::waiting = nullptr;
constinit bool TimerThread::started = false;

Timer::Timer(Callback callback, std::uintptr_t argument)
    : Deadline(TimerThread::expire), _callback(callback), _argument(argument) {}

Timer::~Timer() {
    stop();
}

void Timer::start(std::uint32_t initialMs, std::uint32_t periodMs) {
    requireProcessor();
    TimerThread::start();
    stop();
    _period = periodMs * millisecond;
    arm(tickAfter(std::max(initialMs, 1u)));
}

void Timer::stop() {
    disarm();
    TimerThread::forget(*this);
}

} // namespace kernel
