/*
 * Describes the tables that are mirrored as raw bytes, each with its service, its group, its live
 * place, its backup and the function that checksums what must match. Senders follow the rows of a
 * group in their order, and the CRC of a group is chained in the same order, so both modules need
 * the same rows in the same sequence. On the receiving side restore() takes a group from its
 * backups into use. The stack's group is restored differently until endOfInitHseStack() has been
 * called, because the stack is then still being built.
 */
#include "mirror/Tables.h"

#include "mirror/Diagnostics.h"
#include "mirror/Mirror.h"
#include "state/State.h"
#include <APShell/Mirrored.h>
#include <CommLib/Persistence.h>
#include <HseNma/NmibImages.h>
#include <HseOd/Smib.h>
#include <HseSmk/Partner.h>
#include <HseSmk/SmkImages.h>
#include <HseSmk/State.h>
#include <Platform/Crc.h>
#include <Platform/Log.h>
#include <bsp/KeptMemory.h>

#include <algorithm>

using namespace hse;
using namespace shell;

namespace redund {
namespace {

// --- the H1 side ---------------------------------------------------------------------------------
// This module has no H1 ports: it only keeps these tables as its partner has them.

struct VcrStaticEntry {
    std::uint8_t kind;
    std::uint8_t before[5];
    std::uint8_t localNode; ///< where hasLocalNode says so
    std::uint8_t behind[45];

    // For example, 0x76 counts, as 0x76 & 0x0E is 6, and has a local node, as its high half is 7.
    // 0x16 counts without having one.
    bool counts() const { return (kind & 0x0E) == 6; }
    bool hasLocalNode() const { return (kind & 0xF0) == 0x70; }
};
constexpr std::uint8_t THIS_NODE = 0;

// All but the VCR entries serve as their own backup in TABLES, so what is collected for them lands
// in the table itself. The VCR entries have a separate one, because restoreH1Vcrs() has to adapt
// them first.
NV_MIRRORED std::array<std::uint8_t, 12> asDomainBasicDesc;
NV_MIRRORED std::array<std::uint8_t, 12> aasNmScheduleDescriptor;
NV_MIRRORED std::array<VcrStaticEntry, 58> aasNmVcrStaticEntry;
NV_MIRRORED std::array<std::uint8_t, 232> asVcrNonVolatileData;
// 58 entries of 1 + 5 + 1 + 45 = 52 bytes. They are mirrored as raw bytes, so the layout must not
// move.
static_assert(sizeof aasNmVcrStaticEntry == 3016);

std::array<VcrStaticEntry, 58> aasNmVcrStaticEntryBk;
SyncAndScheduling sSyncAndSchedulingBk;

// --- what is compared ----------------------------------------------------------------------------

struct Range {
    // Half open: the byte at "to" is the first one left out.
    std::size_t from, to;
};
constexpr std::size_t END = SIZE_MAX;

// Each range continues the CRC of the one before; with no range the CRC passes through unchanged.
// Only the upper bound is cut to the table, so "from" must not exceed its size, or the length
// would wrap. Of the 12 bytes of DomainDescription, the ranges {0, 4}, {5, 6} and {7, END} take in
// bytes 0 to 3, 5, and 7 to 11.
template <Range... Ranges>
std::uint32_t only([[maybe_unused]] Bytes table, std::uint32_t crc) {
    ((crc = crc32_buffer_update(&table[Ranges.from],
                                std::min(Ranges.to, table.size()) - Ranges.from, crc)),
     ...);
    return crc;
}
constexpr MirroredTable::Comparison ALL = only<Range{0, END}>;
// For a table that travels with its group although a difference in it alone is not noticed.
constexpr MirroredTable::Comparison NOTHING = only<>;

// The size of a member serves as the offset behind it, which is right only while that member
// stands first in its structure.
constexpr Range BEHIND_REVISION{sizeof SNmCharacteristics::nmibRevision, END};
constexpr Range REPEAT_TIME{0, sizeof SmkAttribs::hse_repeatTime};
/// Every reading sets the current time.
constexpr Range BEHIND_TIME{sizeof SyncAndScheduling::currentTime, END};
constexpr Range PD_TAG{offsetof(DeviceIdentification, pdTag),
                       offsetof(DeviceIdentification, deviceIndex)};
constexpr Range ALL_CHANGES{0, sizeof VersionNumbers::all};
constexpr Range APPLICATION_CHANGES{offsetof(VersionNumbers, applicationChanges),
                                    offsetof(VersionNumbers, spare)};

/// The tag, and who has which device index: that of the larger serial number, if the two differ.
std::uint32_t pairsIdentification(Bytes table, std::uint32_t crc) {
    const std::uint16_t deviceIndex = sDeviceIdentification.deviceIndex;
    // The module with the larger serial number takes its own index, and the other one works out
    // its partner's from its own. So the CRCs of a proper pair agree although the two indices
    // differ.
    const be16 index = own.identity.ulRedSN > partner.identity.ulRedSN
                           ? deviceIndex
                           : partnersDeviceIndex(sNonVolRedSmParams.deviceIndex, deviceIndex);
    return crc32_buffer_update(&index, sizeof index, only<PD_TAG>(table, crc));
}

// Entries that do not count are passed over. The local node may differ between the modules, so an
// entry that has one gives only bytes 0 to 5 and 7 to 51.
std::uint32_t countedVcrs(Bytes table, std::uint32_t crc) {
    constexpr std::size_t NODE = offsetof(VcrStaticEntry, localNode);
    const auto entries = ByteReader(table).records<VcrStaticEntry>(aasNmVcrStaticEntry.size());
    for (const VcrStaticEntry& entry : entries)
        if (entry.counts())
            crc = (entry.hasLocalNode() ? only<Range{0, NODE}, Range{NODE + 1, END}>
                                        : ALL)(bytesOf(entry), crc);
    return crc;
}

// --- the table -----------------------------------------------------------------------------------

template <typename Table>
MirroredTable row(RedDbService service, Group group, const char* name, Table& place, Table& backup,
                  MirroredTable::Comparison compared) {
    // An item is copied as raw bytes through a buffer of LONGEST_ITEM, so a table that is larger
    // or not trivially copyable must not compile.
    static_assert(std::is_trivially_copyable_v<Table> && sizeof(Table) <= LONGEST_ITEM);
    return {service, group, name, memoryOf(place), memoryOf(backup), compared};
}

using enum Group;

// clang-format off
const MirroredTable TABLES[] = {
    row(RED_NM_CHARACTERISTICS,        Stack,    "NmCharact",                 sNmCharacteristics,                sNmCharacteristicsBk,                only<BEHIND_REVISION>),
    row(RED_LIST_HEADER,               Stack,    "NVListHeader",              sNonVolListHeader,                 sNonVolListHeaderBk,                 NOTHING),
    row(RED_SESSIONS,                  Stack,    "NVSessions",                sNonVolSessions,                   sNonVolSessionsBk,                   ALL),
    row(RED_VCRS,                      Stack,    "NVVcrs",                    sNonVolVcrs,                       sNonVolVcrsBk,                       ALL),
    row(RED_SM_PARAMETERS,             Stack,    "NVRedSmParams",             sNonVolRedSmParams,                sNonVolRedSmParamsBk,                ALL),
    row(RED_SMK_ATTRIBUTES,            Stack,    "NVSmkAttribs",              sNonVolSmkAttribs,                 sNonVolSmkAttribsBk,                 only<REPEAT_TIME>),
    row(RED_SYNC_AND_SCHEDULING,       Stack,    "SyncAndScheduling",         sSyncAndScheduling,                sSyncAndSchedulingBk,                only<BEHIND_TIME>),
    row(RED_DEVICE_IDENTIFICATION,     Stack,    "DeviceIdentification",      sDeviceIdentification,             sDeviceIdentificationBk,             pairsIdentification),
    row(RED_DOMAIN_DESCRIPTION,        Stack,    "DomainDescription",         asDomainBasicDesc,                 asDomainBasicDesc,                   only<Range{0, 4}, Range{5, 6}, Range{7, END}>),
    row(RED_SCHEDULE_DESCRIPTOR,       Stack,    "ScheduleDescriptor",        aasNmScheduleDescriptor,           aasNmScheduleDescriptor,             ALL),
    row(RED_VCR_STATIC,                Stack,    "VcrStatic",                 aasNmVcrStaticEntry,               aasNmVcrStaticEntryBk,               countedVcrs),
    row(RED_VCR_NON_VOLATILE,          Stack,    "VcrNonVolatile",            asVcrNonVolatileData,              asVcrNonVolatileData,                ALL),
    row(RED_LINK_OBJECT,               Links,    "LinkObject",                asLinkObject,                      asLinkObjectBk,                      ALL),
    row(RED_MVC_OBJECT,                Links,    "MvcObject",                 asMVCObject,                       asMVCObjectBk,                       ALL),
    row(RED_VARIABLE_LIST,             Links,    "VarListObject",             auiConfVarList,                    auiConfVarListBk,                    ALL),
    row(RED_LIST_OF_VERSION_NUMBERS,   Versions, "ListOfVersionNumbers",      aulListOfVersionNumbers,           aulListOfVersionNumbersBk,           only<ALL_CHANGES, APPLICATION_CHANGES>),
    row(RED_HSE_FBSCHEDULELISTCHARACT, Schedule, "Hse_FbScheduleListCharact", sHseFbScheduleListCharacteristics, sHseFbScheduleListCharacteristicsBk, ALL),
    row(RED_FB_DOMAIN,                 Schedule, "FbDomain",                  aaucFbDomain,                      aaucFbDomainBk,                      ALL),
};
// clang-format on

std::uint32_t crcOf(Group group, bool h1Side) {
    // For a group other than Stack the H1 side has no tables, and its answer is 0.
    std::uint32_t crc = 0;
    for (const MirroredTable& table : tablesOf(group))
        if (isH1Table(table) == h1Side)
            crc = table.compared(table.place, crc);
    return crc;
}

// --- the stack's group ---------------------------------------------------------------------------

bool ucStartUp = true; ///< the stack is still to be built from its images
bool restoredAtStartUp = false;

void restoreH1Vcrs() {
    for (std::size_t i = 0; i < aasNmVcrStaticEntry.size(); ++i) {
        VcrStaticEntry entry = aasNmVcrStaticEntryBk[i];
        if (entry.hasLocalNode())
            entry.localNode = THIS_NODE;
        // An entry is also replaced when only this module's own one counts, or it would stay in
        // the CRC of countedVcrs() and keep the modules different. With 0x76 here and 0x10 in the
        // backup, the backup is taken; where neither counts, the own entry stays.
        if (entry.counts() || aasNmVcrStaticEntry[i].counts())
            aasNmVcrStaticEntry[i] = entry;
    }
}

// The H1 entries are restored whatever becomes of the HSE part. The scheduling data and the SNTP
// configuration follow only when that part succeeds; after a failure restoredAtStartUp also keeps
// its value.
void RedRestoreSTKDatabases() {
    restoreH1Vcrs();
    const HseRestore moment = ucStartUp ? HseRestore::StartUp : HseRestore::SteadyState;
    UdpLogMsg(" RestoreHse Startup: %d ", static_cast<int>(moment));
    if (!RestoreHseDatabaseIntoSecondaryDevice(moment))
        return UdpLogMsg(
            " [RestoreSTKDatabases] RestoreHseDatabaseIntoSecondaryDevice() !!!!! FAILED ");
    UdpLogMsg(" [RestoreSTKDatabases] RestoreHseDatabaseIntoSecondaryDevice() OK ");
    restoredAtStartUp = ucStartUp;
    sSyncAndScheduling = sSyncAndSchedulingBk;
    NewSntpConf();
}

// With h1Side the tables of the other three groups are listed too, without it only the stack's
// tables that are not of the H1 side.
void logLengths(bool h1Side) {
    for (const MirroredTable& table : TABLES)
        if ((table.group != Stack || isH1Table(table)) == h1Side)
            UdpLogMsg(" uiLength%-26s=%zu ", table.name, table.place.size());
}

} // namespace

// A binary search: TABLES has to stay sorted by group in the order of the enum, or rows would be
// missing from the answer.
std::span<const MirroredTable> tablesOf(Group group) {
    return std::ranges::equal_range(TABLES, group, {}, &MirroredTable::group);
}

// Searched row by row, because the rows are not sorted by service: 49 stands behind 51.
const MirroredTable* findTable(std::uint8_t service) {
    const auto* found = std::ranges::find(TABLES, service, &MirroredTable::service);
    return found != std::end(TABLES) ? found : nullptr;
}

// The two sides are chained separately and added with wrap-around, so the H1 part is the number
// that RedGetFFStackInfo() answers.
std::uint32_t crcOf(Group group) {
    return crcOf(group, false) + crcOf(group, true);
}

void restore(Group group) {
    switch (group) {
    case Stack:
        return RedRestoreSTKDatabases();
    case Links:
        return RedSignalizeRestoreMVCAndLinkObject();
    case Versions:
        return RedSignalizeRestoreLVN();
    case Schedule:
        // The counters on both sides of the call tell a restore that has begun from one that has
        // returned.
        ++uiCntRestore3;
        RedSignalizeRestoreFBSchedule();
        ++uiCntRestore4;
    }
}

// A restore of the stack after this call runs as SteadyState, so it has to come after the one that
// builds the stack.
void endOfInitHseStack() {
    ucStartUp = false;
    if (restoredAtStartUp) // or a restart without the partner would lose it
        SetContextChanging();
}

// --- for the console -----------------------------------------------------------------------------

std::uint32_t RedGetFFStackInfo() {
    return crcOf(Stack, true);
}
// One byte is enough, as the descriptor is compared as a whole: the CRC of the stack's group
// changes with it.
void RedMakeAFakeChangeInTrafficSchedule() {
    ++aasNmScheduleDescriptor[0];
}
void TestStackRedundancy_1() {
    logLengths(true);
}
void TestHSEStackRedundancy_1() {
    logLengths(false);
}

} // namespace redund
