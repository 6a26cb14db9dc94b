// How application time follows from node time, for the schedule and the shell's start.
#pragma once

#include <cstdint>

std::uint64_t applicationTimeAt(std::uint64_t nodeTime);
/// Node time begins anew at power on: sets an application time that was set before by the clock
/// that went on.
void resumeApplicationTime();
