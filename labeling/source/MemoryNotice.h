// What a start says of the battery-backed memory.
#pragma once

/// `coldStart` is the reason for one, or null. What was put aside is told with the build that it is
/// of, and how to go back to it.
void showKeptMemory(const char* coldStart);
