// Timers: their deadlines expire as interrupts, their callbacks run one after the other in the
// timer thread.

#include "Scheduler.h"

#include <algorithm>
#include <utility>

namespace kernel {

// Timers with calls due form a queue, each at most once and just as long as its _callsDue is above
// zero. Expiry appends to it, and the thread takes from its front.
class TimerThread {
public:
    static void expire(Deadline& deadline) {
        auto& timer = static_cast<Timer&>(deadline);
        // Counted from the planned time and not from now, so delays do not add up: due at 1000
        // with period 10 and served at 1003, it is next due at 1010.
        if (timer._period > 0)
            timer.arm(timer.when + timer._period);
        // It is queued already. Three expiries before its turn make one entry with three calls
        // due.
        if (timer._callsDue++ > 0)
            return;
        append(timer);
        due.give();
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
        // Set before the thread is created, since resumeThread() may let others run, who could
        // start timers too.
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
                // A timer with more calls due goes to the end, so others get their turn in
                // between. All this precedes the callback, after which the timer is not touched.
                if (--timer->_callsDue > 0)
                    append(*timer);
                self->inTimerCallback = true;
                timer->_callback(timer->_argument); // which may delete the timer
                self->inTimerCallback = false;
            }
            // The semaphore may still count timers that were served or forgotten already; the
            // inner loop then finds nothing and the thread comes back here.
            due.take(FOREVER);
        }
    }

    // lastDue may be out of date while the queue is empty; it is read only when firstDue is set.
    static void append(Timer& timer) {
        (firstDue ? lastDue->_nextDue : firstDue) = &timer;
        lastDue = &timer;
    }

    static constinit Timer* firstDue;
    static constinit Timer* lastDue;
    static constinit Semaphore due;
    static constinit bool started;
};

constinit Timer* TimerThread::firstDue = nullptr;
constinit Timer* TimerThread::lastDue = nullptr;
constinit Semaphore TimerThread::due(0);
constinit bool TimerThread::started = false;

Timer::Timer(Callback callback, std::uintptr_t argument)
    : Deadline(TimerThread::expire), _callback(callback), _argument(argument) {}

Timer::~Timer() {
    // stop() needs the processor, so a timer with nothing pending can be deleted without it.
    if (armed() || _callsDue > 0)
        stop();
}

void Timer::start(std::uint32_t initialMs, std::uint32_t periodMs) {
    requireProcessor();
    TimerThread::start();
    // Calls still due from an earlier start are dropped.
    stop();
    _period = periodMs * MILLISECOND;
    arm(tickAfter(std::max(initialMs, 1u)));
}

void Timer::stop() {
    requireProcessor("Stopping a timer");
    disarm();
    TimerThread::forget(*this);
}

} // namespace kernel
