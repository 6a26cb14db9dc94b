// The application's threads and the event groups that wake them.
#pragma once

#include <initializer_list>

/// Creates the event groups and the threads of the table, all suspended except "Father".
void applicationStart();

/// Starts threads of the table in the given order; those that the software watchdog checks are
/// registered with it.
void resumeThreads(std::initializer_list<const char*> names);
