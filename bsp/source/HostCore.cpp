#include "HostCore.h"

#include "Scheduler.h"

#include <ctime>

namespace kernel {

namespace {

constexpr int ANY = -1;
constexpr int OTHERS = -2;

constexpr Time SECOND = 1000 * MILLISECOND;

int core = ANY;
Time nextChoice = 0; ///< in the host's time

/// A thread that is over sooner is not worth a move.
constexpr std::uint32_t RUNS_BEFORE_JOINING = 16;

/// Visitors stay where they are: the threads that a library's thread starts inherit its cores.
bool mayJoin(const Thread& thread) {
    return thread.settings.entry && thread.runs >= RUNS_BEFORE_JOINING;
}

Time coarseHostTime() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &time);
    return time.tv_sec * SECOND + time.tv_nsec;
}

void moveTo(Thread& thread, int target) {
    thread.hostCore = target;
    cpu_set_t one;
    CPU_ZERO(&one);
    if (target != ANY)
        CPU_SET(target, &one);
    sched_setaffinity(0, sizeof one, target == ANY ? &allCores() : &one);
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
    if (coarseHostTime() >= nextChoice + SECOND) { // the module is too busy to sleep
        letHostChoose(thread);
        const timespec moment{0, 1};
        nanosleep(&moment, nullptr);
        keepHostsChoice();
    }
    if (thread.hostCore != core && mayJoin(thread))
        moveTo(thread, core);
}

void leaveHostCore(Thread& thread) {
    if (thread.hostCore != ANY)
        moveTo(thread, ANY);
}

void avoidHostCore(Thread& thread) {
    cpu_set_t others = allCores();
    CPU_CLR(core == ANY ? sched_getcpu() : core, &others);
    if (sched_setaffinity(0, sizeof others, &others) == 0) // unless there is no other
        thread.hostCore = OTHERS;
}

void letHostChoose(Thread& thread) {
    if (coarseHostTime() >= nextChoice)
        leaveHostCore(thread);
}

void keepHostsChoice() {
    if (const Time time = coarseHostTime(); time >= nextChoice) {
        core = sched_getcpu();
        nextChoice = time + SECOND;
    }
}

} // namespace kernel
