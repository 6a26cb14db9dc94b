// How benchmarks measure.
#pragma once

#include <algorithm>
#include <ctime>
#include <vector>

inline double seconds(clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

/// Microseconds of processor time that one run takes: the best of several rounds, because others
/// use the machine too.
template <typename Work>
double microseconds(int rounds, int runs, Work work) {
    double best = 1e9;
    for (int round = 0; round < rounds; ++round) {
        const double start = seconds(CLOCK_THREAD_CPUTIME_ID);
        for (int run = 0; run < runs; ++run)
            work();
        best = std::min(best, (seconds(CLOCK_THREAD_CPUTIME_ID) - start) * 1e6 / runs);
    }
    return best;
}

inline double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values.at(values.size() / 2);
}

/// Microseconds that a run which waits for others usually takes.
template <typename Work>
double medianMicroseconds(int runs, Work work) {
    std::vector<double> times;
    for (int run = 0; run < runs; ++run) {
        const double start = seconds(CLOCK_MONOTONIC);
        work();
        times.push_back((seconds(CLOCK_MONOTONIC) - start) * 1e6);
    }
    return median(times);
}

/// Percent of one core that the program takes while the calling thread sleeps.
template <typename Sleep>
double coreShare(Sleep sleep) {
    const double processorTime = seconds(CLOCK_PROCESS_CPUTIME_ID);
    const double time = seconds(CLOCK_MONOTONIC);
    sleep();
    return 100 * (seconds(CLOCK_PROCESS_CPUTIME_ID) - processorTime) /
           (seconds(CLOCK_MONOTONIC) - time);
}
