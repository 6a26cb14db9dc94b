// What the other layers and subsystems know of the System Management Kernel.
#pragma once

#include <HseSmk/SmPdus.h>

namespace hse {

/// Written by the SMK alone.
extern std::uint8_t smkStateCode;

inline SmkState smkState() {
    return static_cast<SmkState>(smkStateCode & ~TIME_SYNCHRONISED);
}

/// Only then do hosts have sessions, and are values published. The primary of a pair is so too
/// while it waits for its partner.
bool smkIsOperational();

/// The role of this module in a redundant pair; a module that is alone is the primary.
enum class Role : std::uint8_t { Primary = 4, Secondary = 8, None = 252 };
Role CoDeviceRedundancyState();
/// The same as the protocol shows it: 6 ACTIVE, 10 STANDBY, 255 before the role is known.
std::uint8_t RedundGetDeviceRedundancyState();

} // namespace hse

/// The time-synchronisation object has changed. From any thread; nothing happens without an SMK.
void NewSntpConf();
