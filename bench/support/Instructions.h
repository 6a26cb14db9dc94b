// Counts instructions: the one measure of work that the rest of the machine does not disturb.
#pragma once

#include <csignal>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

/// The steps of a copy of the process, which has only the calling thread, from its start to its
/// end.
template <typename Work>
long stepsOfCopy(Work work) {
    const pid_t copy = fork();
    if (copy == 0) {
        ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        std::raise(SIGSTOP);
        work();
        _exit(0);
    }
    long steps = 0;
    for (int state; waitpid(copy, &state, 0) == copy && WIFSTOPPED(state); ++steps)
        ptrace(PTRACE_SINGLESTEP, copy, nullptr, nullptr);
    return steps;
}

/// How many instructions the work takes once it has run before.
template <typename Work>
long instructions(Work work) {
    return stepsOfCopy(work) - stepsOfCopy([] {});
}
