// The shell's battery-backed tables that a partner mirrors, beside the link objects (Links.h).
// Equal configuration is equal bytes.
#pragma once

#include <APShell/BlockVfd.h>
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

} // namespace shell
