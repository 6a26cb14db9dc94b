// Threads of the machine that work beside the firmware.
#pragma once

#include <csignal>
#include <thread>

namespace bsp {

/// Runs until the program ends. The signals that end the program go to other threads, since their
/// handlers wait for this one.
inline void startHostThread(void (*run)()) {
    sigset_t ends, before;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ends, &before);
    std::thread(run).detach();
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

} // namespace bsp
