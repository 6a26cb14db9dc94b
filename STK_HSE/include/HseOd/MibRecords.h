// The management VFD as hosts see it: the OD indexes of its objects, and the records of those that
// are not the network management agent's (NmibRecords.h has these).
#pragma once

#include <CommLib/Wire.h>

namespace hse {

/// The numbers of the device's two VFDs, which are their VFD references too.
enum Vfd : std::uint32_t { MANAGEMENT_VFD = 0, FUNCTION_BLOCK_VFD = 1, VFDS };

namespace od {

inline constexpr std::uint16_t SMIB_DIRECTORY = 256;
inline constexpr std::uint16_t NMIB_DIRECTORY = 257;
inline constexpr std::uint16_t SM_SUPPORT = 300;
inline constexpr std::uint16_t OPERATIONAL_POWERUP = 301;
inline constexpr std::uint16_t VERSION_NUMBERS = 302;
inline constexpr std::uint16_t OPERATIONAL_IP_ADDRESS = 303;
inline constexpr std::uint16_t LOCAL_IP_ADDRESSES = 304;
inline constexpr std::uint16_t DEVICE_CONTENTS = 305;
inline constexpr std::uint16_t SYNC_AND_SCHEDULING = 350;
inline constexpr std::uint16_t LAST_SNTP_MESSAGE = 351;
inline constexpr std::uint16_t SNTP_TIMESTAMPS = 352;
inline constexpr std::uint16_t DEVICE_IDENTIFICATION = 400;
inline constexpr std::uint16_t FIRST_VFD_REFERENCE = 450;
inline constexpr std::uint16_t SCHEDULE_ACTIVATION = 500; ///< u32: a version, or 0 for none
inline constexpr std::uint16_t SCHEDULE_LIST = 501;
inline constexpr std::uint16_t FIRST_SCHEDULE_DESCRIPTOR = 502;
inline constexpr std::uint16_t FIRST_SCHEDULE_DOMAIN = 505;
inline constexpr std::uint16_t CAPABILITIES = 650;
inline constexpr std::uint16_t PROFILE_CLASSES = 651;
inline constexpr std::uint16_t NM_REVISION = 652;
inline constexpr std::uint16_t TECH_NOTE_REVISION = 653;
inline constexpr std::uint16_t BRIDGE_CHARACTERISTICS = 2000;
inline constexpr std::uint16_t CURRENT_CONFIGURATION_ACCESS = 2001;
inline constexpr std::uint16_t PREVIOUS_CONFIGURATION_ACCESS = 2002;
inline constexpr std::uint16_t PORT_ADDRESSES = 2003;
inline constexpr std::uint16_t PORT_DESIRED_STATES = 2004;
inline constexpr std::uint16_t PORT_ACTUAL_STATES = 2005;
inline constexpr std::uint16_t PORT_STATISTICS = 2006;
inline constexpr std::uint16_t REPUBLISHING_HEADER = 2007;
inline constexpr std::uint16_t REPUBLISHING_ENTRY = 2008;
inline constexpr std::uint16_t FILTERING_HEADER = 2009;
inline constexpr std::uint16_t FILTERING_ENTRY = 2010;

} // namespace od

/// How often what a host has read may have changed.
struct VersionNumbers {
    be32 all;
    be32 h1Vfds;
    be32 h1Interfaces;
    be32 applicationVfds;
    be32 managementVfd;
    be32 nmibChanges;
    be32 smibChanges;
    be32 applicationVfdReference;
    be32 applicationChanges;
    be32 spare[2];
};
static_assert(sizeof(VersionNumbers) == 44);

/// Times are in 1/32 ms.
struct SyncAndScheduling {
    be64 currentTime;
    be32s localTimeDifference;
    IpField primaryServer;
    IpField secondaryServer;
    be32 requestTimeout;
    be32 requestInterval;
    be32 capableClass;
    be32 targetClass; ///< at most capableClass
    be32 apply;       ///< a write of it, or of the whole record, reaches the SNTP client
    be32s daylightDifference;
    be64 daylightStart;
    be64 daylightEnd;
};
static_assert(sizeof(SyncAndScheduling) == 84);

struct DeviceIdentification {
    Tag deviceId;
    Tag pdTag;
    be16 deviceIndex;
    std::uint8_t deviceType;
    std::uint8_t spare;
};
static_assert(sizeof(DeviceIdentification) == 68);

struct VfdReference {
    be32 reference;
    Tag tag;
    be32 selector; ///< the FDA address under which a host initiates
    be32 spare;
};
static_assert(sizeof(VfdReference) == 44);

/// Who configures the device, or did so last.
struct NmaConfigurationAccess {
    be32 shortAddress;
    IpField address;
};
static_assert(sizeof(NmaConfigurationAccess) == 20);

// --- block schedules -----------------------------------------------------------------------------

inline constexpr std::size_t SCHEDULE_DOMAINS = 3;
inline constexpr std::size_t SCHEDULE_DOMAIN_SIZE = 2426;
inline constexpr std::size_t LONGEST_SEGMENT = 255; ///< of a download

struct ScheduleListCharacteristics {
    be16 loadedSchedules;
    be16 activeVersion;
    be32 activeDomain; ///< OD index, 0 while none is active
};
struct ScheduleDescriptor {
    be16 version; ///< 0: the domain holds no schedule
    be16 spare;
    be32 word;   ///< of the schedule's head
    be32 domain; ///< OD index
};
static_assert(sizeof(ScheduleListCharacteristics) == 8 && sizeof(ScheduleDescriptor) == 12);

/// A schedule is its head, bytes that end with two zeros, its cycle, and the entries.
struct ScheduleHead {
    std::uint8_t mark; ///< SCHEDULE_MARK
    be16 version;      ///< a download with 0 deletes the domain's schedule
    std::uint8_t spare[3];
    be32 word;
};
struct ScheduleCycle {
    be16 spare;
    be32 macrocycle; ///< 1/32 ms
    be16 entries;
};
struct ScheduleEntry {
    be32 offset; ///< 1/32 ms
    be32 block;  ///< OD index, in the low half
    be32 vfd;
    /// What a host writes here is not read. At an activation the module notes the block's execution
    /// time, 1/32 ms, behind TIME_NOTED.
    be32 noted;
    static constexpr std::uint32_t TIME_NOTED = 0x54440000;
};
inline constexpr std::uint8_t SCHEDULE_MARK = 0xFE;
static_assert(sizeof(ScheduleHead) == 10 && sizeof(ScheduleCycle) == 8 &&
              sizeof(ScheduleEntry) == 16);

} // namespace hse
