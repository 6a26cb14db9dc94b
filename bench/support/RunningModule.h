// The whole module in a benchmark's process, in real time, and how late its blocks start under a
// load.
#pragma once

#include "Figure.h"

#include <functional>
#include <initializer_list>
#include <string>

class RunningModule {
public:
    /// One step of a host. It is repeated in a thread of its own, outside the processor.
    using Load = std::function<void()>;

    /// Starts a new module at loopback addresses of its own, with a macrocycle of 10 ms. The
    /// calling thread stays outside the processor.
    RunningModule();
    /// Ends the program, whose threads go on until then.
    [[noreturn]] void finish() const;

    /// Measures as Lateness.h tells, for ten seconds under these loads.
    Target reportLateness(const char* what, std::initializer_list<Load> loads) const;

    /// Logs in at the console twice a second.
    Load logins() const;

    const std::string address; ///< of interface A
    std::string directory = "/tmp/qkrm-bench-XXXXXX";
};
