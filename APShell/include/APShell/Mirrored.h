// The shell's battery-backed tables that a partner mirrors, beside the link objects (Links.h).
// Equal configuration is equal bytes.
#pragma once

#include <APShell/BlockVfd.h>
#include <APShell/Links.h>
#include <HseOd/MibRecords.h>

namespace shell {

struct MVCObject {
    be16 kind;
    be16 revision;
    be16 period;
    be16 spare;
    be16 entries;
    std::array<be16, CONTAINER_LIST_LENGTH> lengths;
};
struct VariableList {
    std::array<be16, CONTAINER_LIST_LENGTH> entries;
    be16 spare;
};
static_assert(sizeof(MVCObject) == 510 && sizeof(VariableList) == 502);

// FbLinkTrendInit takes replaced containers over.
extern MVCObject asMVCObject[CONTAINERS];
extern VariableList auiConfVarList[CONTAINERS];

extern hse::ScheduleListCharacteristics sHseFbScheduleListCharacteristics;
extern std::array<std::uint8_t, hse::SCHEDULE_DOMAIN_SIZE> aaucFbDomain[hse::SCHEDULE_DOMAINS];
/// After these two were replaced: runs the schedule that they name as active, or none.
void takeOverSchedules();

// --- on a STANDBY --------------------------------------------------------------------------------

// The backups, in which the partner's tables arrive.
extern LinkObject asLinkObjectBk[LINK_OBJECTS];
extern MVCObject asMVCObjectBk[CONTAINERS];
extern VariableList auiConfVarListBk[CONTAINERS];
extern hse::VersionNumbers aulListOfVersionNumbersBk;
extern hse::ScheduleListCharacteristics sHseFbScheduleListCharacteristicsBk;
extern decltype(aaucFbDomain) aaucFbDomainBk;

// Copy the backups of a group over the tables, and rebuild what is derived from them. At once: a
// STANDBY executes no schedule that it could disturb.
void RedSignalizeRestoreMVCAndLinkObject();
void RedSignalizeRestoreLVN();
void RedSignalizeRestoreFBSchedule();
/// Rebuilds the lists of links, alerts and starts after blocks were replaced.
void followNewBlocks();

} // namespace shell
