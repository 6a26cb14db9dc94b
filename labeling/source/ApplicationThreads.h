// The application's threads and the event groups that wake them.
#pragma once

#include <initializer_list>

/// The rows of the table, in their order.
enum class AppThread {
    Father,
    Blocks,
    SendReports,
    ObjectRequests,
    MacrocycleChange,
    Cyclic1s,
    Fcpi,
    HostDiscovery,
    HostLinks,
    HostAnnunciation,
    RedundancyStatus,
    Redundancy,
    RedundancySerial,
    RedundancyEthernet1,
    RedundancyEthernet2,
    RedundancyTransmit,
};

/// Creates the event groups and the threads of the table, all suspended except "Father".
void applicationStart();

/// Starts threads of the table in the given order; those that the software watchdog checks are
/// registered with it.
void resumeThreads(std::initializer_list<AppThread> threads);

/// Ends the start when a thread of the table was never resumed.
void requireAllThreadsResumed();
