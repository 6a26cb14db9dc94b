// What the kernel costs on this machine, in real time: a thread switch as a multiple of a bare
// hand-over between two host threads, and the share of one core that periodic work takes.

#include <Figure.h>
#include <Measure.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <semaphore.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Times kernel operations against the same done with host threads, and the processor share of
// periodic work. A hand-over between host threads is the unit for a switch between two kernel
// threads that play ping-pong over semaphores. The periodic threads started later never end, so
// each further share includes the threads started before it, and the order in main matters. The
// sleeping threads and the timers count into one variable, which shows how much of the work was
// really done.
constexpr int SWITCHES = 200'000;

/// Microseconds for one step of `steps`.
template <typename Work>
double elapsed(int steps, Work work) {
    const double start = seconds(CLOCK_MONOTONIC);
    work();
    return (seconds(CLOCK_MONOTONIC) - start) * 1e6 / steps;
}

/// Two host threads that wake each other in turn.
double hostHandOver() {
    processor::Away away(processor::Away::On::File);
    sem_t there, back;
    sem_init(&there, 0, 0);
    sem_init(&back, 0, 0);
    std::thread partner([&] {
        // Each turn is two hand-overs, there and back, so 100,000 turns make the 200,000 steps
        // that elapsed divides by.
        for (int i = 0; i < SWITCHES / 2; ++i) {
            sem_wait(&there);
            sem_post(&back);
        }
    });
    const double result = elapsed(SWITCHES, [&] {
        for (int i = 0; i < SWITCHES / 2; ++i) {
            sem_post(&there);
            sem_wait(&back);
        }
    });
    partner.join();
    return result;
}

// The argument travels as an integer. If it is a pointer, its target must live until the thread
// has used it for the last time.
void start(const char* name, unsigned priority, void (*entry)(std::uintptr_t),
           std::uintptr_t argument = 0) {
    kernel::resumeThread(kernel::createThread(
        {.name = name, .priority = priority, .entry = entry, .argument = argument}));
}

// Lives on the stack of threadSwitch and is shared by both threads, which give done when they no
// longer touch the rest.
struct PingPong {
    kernel::Semaphore there{0};
    kernel::Semaphore back{0};
    kernel::Semaphore done{0};
};

double threadSwitch() {
    PingPong pingPong;
    const auto argument = reinterpret_cast<std::uintptr_t>(&pingPong);
    const double result = elapsed(SWITCHES, [&] {
        // Creating the threads falls into the measured time too, but is spread over 200,000
        // switches.
        start(
            "Ping", 8,
            [](std::uintptr_t a) {
                // A lambda that is passed as a plain function pointer cannot capture, so the
                // semaphores come through the argument.
                auto& p = *reinterpret_cast<PingPong*>(a);
                for (int i = 0; i < SWITCHES / 2; ++i) {
                    p.there.give();
                    p.back.take(kernel::FOREVER);
                }
                p.done.give();
            },
            argument);
        start(
            "Pong", 8,
            [](std::uintptr_t a) {
                auto& p = *reinterpret_cast<PingPong*>(a);
                for (int i = 0; i < SWITCHES / 2; ++i) {
                    p.there.take(kernel::FOREVER);
                    p.back.give();
                }
                p.done.give();
            },
            argument);
        // Taken once for each thread. Leaving after the first would destroy the semaphores while
        // the other thread may still use them.
        pingPong.done.take(kernel::FOREVER);
        pingPong.done.take(kernel::FOREVER);
    });
    return result;
}

double callWithoutSwitch() {
    kernel::Mutex mutex;
    constexpr int CALLS = 2'000'000;
    return elapsed(CALLS, [&] {
        // Enter and leave count as one call each. No other thread knows this mutex, so enter never
        // has to wait.
        for (int i = 0; i < CALLS / 2; ++i) {
            mutex.enter();
            mutex.leave();
        }
    });
}

double moduleShare() {
    return coreShare([] { kernel::sleep(3000); });
}

constexpr int SLEEPERS = 60;

/// What host threads cost that sleep to every millisecond and know nothing of each other.
double hostSleepers() {
    processor::Away away(processor::Away::On::File);
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < SLEEPERS; ++i)
        threads.emplace_back([&stop] {
            timespec time;
            clock_gettime(CLOCK_MONOTONIC, &time);
            for (long ms = time.tv_nsec / 1'000'000; !stop;) {
                ++ms;
                // The seconds stay those of the start while ms grows beyond 999: 2,345 gives two
                // seconds more and 345,000,000 ns. Since the time is absolute, a late wake-up does
                // not shift the following ones.
                const timespec wake{time.tv_sec + ms / 1000, ms % 1000 * 1'000'000};
                clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &wake, nullptr);
            }
        });
    const double share = coreShare([] { sleep(3); });
    // The threads hold a reference to this local flag and see it at their next wake-up, so they
    // must be joined before the function returns.
    stop = true;
    for (std::thread& thread : threads)
        thread.join();
    return share;
}

long rounds = 0;

// Never returns, so a thread started with it runs until the process ends.
void sleepInRounds(std::uintptr_t ms) {
    for (;;) {
        kernel::sleep(static_cast<std::uint32_t>(ms));
        ++rounds;
    }
}

} // namespace

int main() {
    processor::Visitor visitor("Benchmark", 16);

    const double host = hostHandOver();
    const double thread = threadSwitch();
    report("a thread switch, in bare hand-overs", thread / host, "times", atMost(3),
           worded("%.2f us against %.2f", thread, host));
    report("a kernel call without a switch", 1000 * callWithoutSwitch(), "ns", {});

    // The periods of the threads that an idle module runs.
    for (const std::uintptr_t ms : {10, 10, 10, 30, 100, 1000, 1000, 1000, 2000})
        start("Periodic", 8, sleepInRounds, ms);
    report("the threads of an idle module, of a core", moduleShare(), "%", under(2));

    // Measured before the kernel's own sleepers exist, so that those do not add to it.
    const double bare = hostSleepers();
    std::vector<std::unique_ptr<kernel::Timer>> timers;
    for (unsigned i = 0; i < 1000; ++i) {
        timers.push_back(std::make_unique<kernel::Timer>([](std::uintptr_t) { ++rounds; }, 0));
        // The first times run from 10 to 109, ten timers on each, so that the thousand do not all
        // fall due together.
        timers.back()->start(10 + i % 100, 1000);
    }
    for (int i = 0; i < SLEEPERS; ++i)
        start("Sleeper", 8, sleepInRounds, 1);
    // Cleared just before the three seconds of moduleShare, so that a third of it is the rate.
    // Sixty threads that kept up with 1 ms would give about 60,000 rounds a second.
    rounds = 0;
    const double share = moduleShare();
    report("60 threads sleeping 1 ms and 1,000 timers, of a core", share, "%", under(10),
           worded("%ld rounds a second; 60 host threads that only sleep take %.1f %%", rounds / 3,
                  bare));
    std::_Exit(0); // the threads go on until then
}
