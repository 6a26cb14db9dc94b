// The values of the management VFD that the stack and hosts share. The SMK and the network
// management agent use these variables; the function block shell serves them to hosts and keeps the
// objects that only it needs, the schedules and the bridge objects.
#pragma once

#include <HseOd/MibRecords.h>

namespace hse {

// Battery-backed.
extern VersionNumbers aulListOfVersionNumbers;
extern SyncAndScheduling sSyncAndScheduling;
extern DeviceIdentification sDeviceIdentification; ///< odUpdatePdTag changes its tag
extern VfdReference aasSmVfdRefHse[VFDS];

// Set anew at every start.
extern IpField aulOperationIpAddress;
extern IpField aaulLocalIpAddressArray[2]; ///< interfaces A and B
extern std::array<std::uint8_t, 48> aucLastSNTPMessage;
extern std::array<be32, 8> aulSNTPTimestamps;
extern NmaConfigurationAccess sCurrentNmaConfigurationAccess;
extern NmaConfigurationAccess sPreviousNmaConfigurationAccess;

enum class Restore : std::uint8_t {
    Stored = 0,     ///< a start with a stored configuration
    FirstStart = 1, ///< without one: defaults, but the tag stays
    Defaults = 2,
};

// What FMS Identify tells.
inline constexpr std::array<char, 32> VENDOR_NAME{'Z', 'A', 'R', 'N'};
inline constexpr char MODEL_NAME[] = "HOST STACK";
inline constexpr char VFD_REVISION[] = "3.40";

/// Gives the SMIB its start values; the IP addresses become zero. With a stored configuration the
/// schedules stay, otherwise all of them go.
void InitializeHseSmib(Restore kind);
/// The same for the NMIB, apart from the agent's lists and the NM characteristics.
void InitializeHseNmib(Restore kind);

/// Stores the PD tag, here and in aaucSmPdTag.
void odUpdatePdTag(const Tag& tag);
/// Counts a host's write of an object in the list of version numbers.
void UpdateHseListVersionNumbers(Vfd vfd, std::uint16_t index);

} // namespace hse
