// The dictionary of the management VFD, with the rules for what hosts write. The lists of sessions
// and VCRs are the network management agent's, which serves them itself.

#include "dictionary/Bridge.h"
#include "dictionary/ScheduleDomains.h"
#include <HseNma/NmaAgent.h>
#include <HseNma/NmibImages.h>
#include <HseSmk/State.h>
#include <Platform/RealTimeClock.h>

using namespace hse;

namespace shell {
namespace {

constexpr Structure STRUCTURES[] = {
    {90, {U32, text(32)}},
    {91, {U32, U16, U32}},
    {95, {octets(4), U16, U16, octets(1), U16, octets(1), bits(8)}},
    {96, {U32, U16 * 4, BOOLEAN, octets(1), U16}},
    {97,
     {octets(1), U32, U32, octets(1), U16 * 3, BOOLEAN, octets(1), U16, U32, U16, U32, U32, U8, U8,
      bits(8)}},
    {98, {U8 * 6, U32, U8, U8}},
    {99, {U16, BOOLEAN, U16, BOOLEAN, U16 * 5}},
    {100, {U8, BOOLEAN, U8, octets(4)}},
    {101, {U16, U8 * 3, U16, U8 * 5}},
    {102, {U32 * 5}},
    {103, {octets(1), octets(8) * 4}},
    {104, {U8, U16 * 4, U32, U16, U16}},
    {105, {U16}},
    {106, {U8, U8, U16, U16, TIME}},
    {107, {U16, U32, U16}},
    {108, {octets(1), octets(8), U16, U8, U8}},
    {109, {U8 * 7}},
    {110, {U8, U32, U32, U16 * 3}},
    {111, {U16, U8 * 3, U16, U8 * 5}},
    {112, {U32, U8, BOOLEAN, U8, U8, octets(16), octets(8), U32 * 3, U8 * 4}},
    {113, {U32 * 5}},
    {114, {text(32), octets(16), octets(16), U8 * 4, BOOLEAN, U8, U16, U32 * 5}},
    {115, {U32, octets(3), U8, TIME, U32 * 5}},
    {116, {U32 * 4, octets(16), U32 * 3}},
    {117, {U32, octets(3), U8, TIME, U32 * 16}},
    {118, {U32, octets(3), U8 * 3, U16 * 7, U32, U32}},
    {119, {U32 * 4}},
    {120, {U32, U32, U16, U16, octets(3), octets(1)}},
    {121, {U32, octets(3), U8}},
    {122, {U32, octets(16)}},
    {131, {TIME, I32, octets(16), octets(16), U32 * 5, I32, TIME, TIME}},
    {132, {text(32), text(32), U16, U8, U8}},
    {133, {U32, text(32), U32, U32}},
    {134, {U16, U16, U32}},
    {135, {U16, U16, U32, U32}},
};

consteval Shape record(std::uint16_t structure) {
    return recordIn(STRUCTURES, structure);
}

// --- constants -----------------------------------------------------------------------------------

/// A head and the first index and the length of each group of objects.
template <std::size_t Groups>
struct MibDirectory {
    be32 head[6] = {0, 1, 1, Groups, 0, 0};
    DirectoryEntry groups[Groups];
};

constexpr DirectoryEntry group(const NmibList& list) {
    return {list.header, list.capacity + 1};
}

constexpr MibDirectory<5> aulSmSmibDirectory{.groups = {
                                                 {od::SM_SUPPORT, 6},
                                                 {od::SYNC_AND_SCHEDULING, 3},
                                                 {od::DEVICE_IDENTIFICATION, 1},
                                                 {od::FIRST_VFD_REFERENCE, VFDS},
                                                 {od::SCHEDULE_ACTIVATION, 5},
                                             }};
constexpr MibDirectory<9> aulNmNmibDirectory{.groups = {
                                                 {OD_NM_CHARACTERISTICS, 1},
                                                 group(CONFIGURED_SESSIONS),
                                                 group(AUTOMATIC_SESSIONS),
                                                 group(SESSION_STATISTICS),
                                                 group(CONFIGURED_VCRS),
                                                 group(AUTOMATIC_VCRS),
                                                 group(VCR_STATISTICS),
                                                 {od::BRIDGE_CHARACTERISTICS, 11},
                                                 {od::CAPABILITIES, 4},
                                             }};

constexpr be32 aulSmSupport = 0x10200000;
constexpr be32 ulHseOperationalPowerup = 1;
constexpr be32 ulCapabilitiesSupport = 0;
constexpr Tag aucProfileClasses = padded<32>("43,46D3,47I2,48Tc,49An");
constexpr be16 uiNmSpecRevisionSupported = 259;
constexpr be32 ulTechNoteRevisionSupported = 0;
// There are no fieldbus ports.
constexpr std::array<std::uint8_t, PORTS> aucPortActualState{};
constexpr std::array<be32, 4> asPortStatisticsRecord{};

// --- methods -------------------------------------------------------------------------------------

Refusal readSyncAndScheduling(const Access&, ByteWriter& value) {
    sSyncAndScheduling.currentTime = HseGet_SmCurrentTime();
    value.put(sSyncAndScheduling);
    return DONE;
}

Refusal SmSyncAndSchedulingCheck(const Access& access) {
    UpdateNmibRevision();
    const bool whole = access.subindex == 0;
    if (!whole && (access.offset == offsetof(SyncAndScheduling, currentTime) ||
                   access.offset == offsetof(SyncAndScheduling, capableClass)))
        return ELEMENT_DENIED;
    SyncAndScheduling written = access.appliedTo(sSyncAndScheduling);
    written.currentTime = sSyncAndScheduling.currentTime;
    written.capableClass = sSyncAndScheduling.capableClass;
    if (written.targetClass > written.capableClass)
        return whole ? ACCESS_DENIED : INCONSISTENT;
    sSyncAndScheduling = written;
    if (whole || access.offset == offsetof(SyncAndScheduling, apply))
        NewSntpConf();
    return DONE;
}

Refusal SmVfdAccessCheckHse(const Access& access) {
    if (access.subindex != 0 && access.offset != offsetof(VfdReference, tag))
        return ELEMENT_DENIED;
    aasSmVfdRefHse[access.place].tag = access.appliedTo(VfdReference{}).tag;
    return DONE;
}

Refusal refusalOf(NmibRefusal negative) {
    return negative ? refusal(negative->errorClass, negative->errorCode) : DONE;
}

/// The row of objects that the agent serves.
constexpr Object agents(std::uint32_t first, std::uint32_t count, Shape shape) {
    return {{static_cast<std::uint16_t>(first), static_cast<std::uint16_t>(count)},
            shape,
            [](const Access& access, ByteWriter& value) {
                return refusalOf(HseNmibAccess(access.index, access.subindex, value));
            },
            [](const Access& access) {
                return refusalOf(HseNmibAccess(access.index, access.subindex, access.data));
            }};
}
consteval Object headerOf(const NmibList& list) {
    return agents(list.header, 1, record(113));
}
consteval Object entriesOf(const NmibList& list, Shape shape) {
    return agents(list.first(), list.capacity, shape);
}

// --- objects -------------------------------------------------------------------------------------

constexpr Object OBJECTS[] = {
    variable<aulSmSmibDirectory>(od::SMIB_DIRECTORY, array(U32 * 16)),
    variable<aulNmNmibDirectory>(od::NMIB_DIRECTORY, array(U32 * 24)),
    variable<aulSmSupport>(od::SM_SUPPORT, simple(U32)),
    variable<ulHseOperationalPowerup>(od::OPERATIONAL_POWERUP, simple(U32)),
    variable<aulListOfVersionNumbers>(od::VERSION_NUMBERS, array(U32 * 11)),
    variable<aulOperationIpAddress>(od::OPERATIONAL_IP_ADDRESS, simple(octets(16))),
    variable<aaulLocalIpAddressArray>(od::LOCAL_IP_ADDRESSES, array(octets(16) * 2)),
    {{od::DEVICE_CONTENTS}, domain(256)},
    {{od::SYNC_AND_SCHEDULING}, record(131), readSyncAndScheduling, SmSyncAndSchedulingCheck},
    variable<aucLastSNTPMessage>(od::LAST_SNTP_MESSAGE, simple(octets(48))),
    variable<aulSNTPTimestamps>(od::SNTP_TIMESTAMPS, array(U32 * 8)),
    variable<sDeviceIdentification>(od::DEVICE_IDENTIFICATION, record(132)),
    variable<aasSmVfdRefHse>(od::FIRST_VFD_REFERENCE, record(133), SmVfdAccessCheckHse),
    variable<uiHseFbScheduleActivationVariable>(od::SCHEDULE_ACTIVATION, simple(U32),
                                                FBScheduleActivationAccess),
    variable<sHseFbScheduleListCharacteristics>(od::SCHEDULE_LIST, record(134)),
    variable<sHseFbScheduleDescriptor>(od::FIRST_SCHEDULE_DESCRIPTOR, record(135),
                                       HseFBScheduleDescriptorAccess),
    {SCHEDULE_DOMAIN_INDEXES, domain(SCHEDULE_DOMAIN_SIZE)},
    agents(OD_NM_CHARACTERISTICS, 1, record(112)),
    variable<ulCapabilitiesSupport>(od::CAPABILITIES, simple(U32)),
    variable<aucProfileClasses>(od::PROFILE_CLASSES, simple(text(32))),
    variable<uiNmSpecRevisionSupported>(od::NM_REVISION, simple(U16)),
    variable<ulTechNoteRevisionSupported>(od::TECH_NOTE_REVISION, simple(U32)),
    headerOf(CONFIGURED_SESSIONS),
    entriesOf(CONFIGURED_SESSIONS, record(114)),
    headerOf(AUTOMATIC_SESSIONS),
    entriesOf(AUTOMATIC_SESSIONS, record(114)),
    headerOf(SESSION_STATISTICS),
    headerOf(CONFIGURED_VCRS),
    entriesOf(CONFIGURED_VCRS, record(116)),
    headerOf(AUTOMATIC_VCRS),
    entriesOf(AUTOMATIC_VCRS, record(116)),
    headerOf(VCR_STATISTICS),
    variable<sBridgeCharacteristics>(od::BRIDGE_CHARACTERISTICS, record(118),
                                     writeBridgeCharacteristics),
    variable<sCurrentNmaConfigurationAccess>(od::CURRENT_CONFIGURATION_ACCESS, record(122)),
    variable<sPreviousNmaConfigurationAccess>(od::PREVIOUS_CONFIGURATION_ACCESS, record(122)),
    variable<aulPortAddressRW>(od::PORT_ADDRESSES, array(U32* PORTS),
                               SmNmibAccess<aulPortAddressRW>),
    variable<aucPortDesiredState>(od::PORT_DESIRED_STATES, array(U8* PORTS),
                                  SmNmibAccess<aucPortDesiredState>),
    variable<aucPortActualState>(od::PORT_ACTUAL_STATES, array(U8* PORTS)),
    variable<asPortStatisticsRecord>(od::PORT_STATISTICS, record(119)),
    variable<sBridgeRepublishingDatabaseHeader>(od::REPUBLISHING_HEADER, record(113),
                                                HseRepublishingDatabaseListHeader),
    variable<asBridgeRepublishingDatabase>(od::REPUBLISHING_ENTRY, record(120),
                                           SmNmibAccess<asBridgeRepublishingDatabase>),
    variable<sBridgeFilteringDatabaseHeader>(od::FILTERING_HEADER, record(113),
                                             HseFilteringDatabaseListHeader),
    variable<sBridgeFilteringDatabase>(od::FILTERING_ENTRY, record(121),
                                       SmNmibAccess<sBridgeFilteringDatabase>),
};
static_assert(ascend(STRUCTURES, OBJECTS));

} // namespace

constinit const Dictionary kManagementVfd{.lowestWritable = od::SMIB_DIRECTORY,
                                          .highest = od::FILTERING_ENTRY,
                                          .types = 110,
                                          .staticObjects = {od::SMIB_DIRECTORY, 2008},
                                          .variableLists = {0, 0},
                                          .structures = STRUCTURES,
                                          .objects = OBJECTS};

} // namespace shell
