// The version of the firmware and of the tools that are built with it. ./run and ./test read it
// too.
#pragma once

inline constexpr char FIRMWARE_VERSION[] = "QKRM 1.00";
