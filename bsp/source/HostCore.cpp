#include "HostCore.h"

#include "Scheduler.h"

#include <ctime>

namespace kernel {

namespace {

constexpr int any = -1;

constexpr Time second = 1000 * millisecond;

int core = any;
Time nextChoice = 0; ///< in the host's time

/// A thread that is over sooner is not worth a move.
constexpr std::uint32_t runsBeforeJoining = 16;

/// Visitors stay where they are: the threads that a library's thread starts inherit its cores.
bool mayJoin(const Thread& thread) {
    return thread.settings.entry && thread.runs >= runsBeforeJoining;
}

Time coarseHostTime() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &time);
    return time.tv_sec * 1000 * millisecond + time.tv_nsec;
}

void moveTo(Thread& thread, int target) {
    thread.hostCore = target;
    cpu_set_t one;
    CPU_ZERO(&one);
    if (target != any)
        CPU_SET(target, &one);
    sched_setaffinity(0, sizeof one, target == any ? &allCores() : &one);
}

} // namespace

const cpu_set_t& allCores() {
    static const cpu_set_t cores = [] {
        cpu_set_t set;
        sched_getaffinity(0, sizeof set, &set);
        return set;
    }();
    return cores;
}

void joinHostCore(Thread& thread) {
    if (coarseHostTime() >= nextChoice + second) { // the module is too busy to sleep
        letHostChoose(thread);
        const timespec moment{0, 1};
        nanosleep(&moment, nullptr);
        keepHostsChoice();
    }
    if (thread.hostCore != core && mayJoin(thread))
        moveTo(thread, core);
}

void leaveHostCore(Thread& thread) {
    if (thread.hostCore != any)
        moveTo(thread, any);
}

void letHostChoose(Thread& thread) {
    if (coarseHostTime() >= nextChoice)
        leaveHostCore(thread);
}

void keepHostsChoice() {
    if (const Time time = coarseHostTime(); time >= nextChoice) {
        core = sched_getcpu();
        nextChoice = time + second;
    }
}

} // namespace kernel
