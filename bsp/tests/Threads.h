// Threads for tests of the kernel.
#pragma once

#include <bsp/Kernel.h>

#include <functional>
#include <utility>

/// Starts a thread that runs `body`. One that is more urgent than the test has run as far as it can
/// when this returns.
inline kernel::ThreadId spawn(unsigned priority, std::function<void()> body,
                              kernel::ThreadSettings settings = {}) {
    settings.name = "Spawned";
    settings.priority = priority;
    settings.argument =
        reinterpret_cast<std::uintptr_t>(new std::function<void()>(std::move(body)));
    settings.entry = [](std::uintptr_t argument) {
        (*reinterpret_cast<std::function<void()>*>(argument))();
    };
    settings.ended = [](std::uintptr_t argument) {
        delete reinterpret_cast<std::function<void()>*>(argument);
    };
    const kernel::ThreadId id = kernel::createThread(settings);
    kernel::resumeThread(id);
    return id;
}

inline constexpr unsigned testPriority = 16;
inline constexpr unsigned higher = 8;
inline constexpr unsigned lower = 20;
