#include "HostCore.h"

#include "Scheduler.h"

#include <atomic>
#include <ctime>
#include <sys/prctl.h>
#include <unistd.h>

namespace kernel {

namespace {

constexpr int ANY = -1;
constexpr int OTHERS = -2;

constexpr Time SECOND = 1000 * MILLISECOND;

std::atomic<int> core = ANY; ///< written by the processor's holder
Time nextChoice = 0;         ///< in the host's time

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
    sched_setaffinity(thread.hostId, sizeof one, target == ANY ? &allCores() : &one);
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

void settleOnHost(Thread& thread) {
    thread.hostId = gettid();
    prctl(PR_SET_TIMERSLACK, 1); // ns; by itself the host allows itself 50 us
}

void joinHostCore(Thread& thread) {
    if (coarseHostTime() >= nextChoice + SECOND) { // the module is too busy to sleep
        letHostChoose(thread);
        const timespec moment{0, 50'000};
        nanosleep(&moment, nullptr);
        keepHostsChoice();
    }
    bringToHostCore(thread);
}

void bringToHostCore(Thread& thread) {
    if (const int target = core; thread.hostCore != target && mayJoin(thread))
        moveTo(thread, target);
}

void sendToHostCore(Thread& sleeper) {
    if (coarseHostTime() < nextChoice) // or it may be the one for which the host chooses
        bringToHostCore(sleeper);
}

void leaveHostCore(Thread& thread) {
    if (thread.hostCore != ANY)
        moveTo(thread, ANY);
}

void avoidHostCore(Thread& thread) {
    cpu_set_t others = allCores();
    const int taken = core;
    CPU_CLR(taken == ANY ? sched_getcpu() : taken, &others);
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
