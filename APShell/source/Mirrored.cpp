/*
 * Keeps second copies of the links, containers, version numbers and block schedule, and puts each
 * group into force by overwriting the live objects and, for links and schedule, renewing what is
 * derived from them.
 */
#include <APShell/Mirrored.h>

#include <APShell/Alerts.h>
#include <CommLib/Lock.h>
#include <HseOd/Smib.h>
#include <bsp/KeptMemory.h>

#include <algorithm>

namespace shell {

LinkObject asLinkObjectBk[LINK_OBJECTS];
MVCObject asMVCObjectBk[CONTAINERS];
VariableList auiConfVarListBk[CONTAINERS];
hse::VersionNumbers aulListOfVersionNumbersBk;
hse::ScheduleListCharacteristics sHseFbScheduleListCharacteristicsBk;
decltype(aaucFbDomain) aaucFbDomainBk;

void RedSignalizeRestoreMVCAndLinkObject() {
    std::ranges::copy(asLinkObjectBk, asLinkObject);
    std::ranges::copy(asMVCObjectBk, asMVCObject);
    std::ranges::copy(auiConfVarListBk, auiConfVarList);
    // The per-block link lists and internal links are built from asLinkObject, so this has to
    // follow the copy.
    FbLinkTrendInit();
}

void RedSignalizeRestoreLVN() {
    hse::aulListOfVersionNumbers = aulListOfVersionNumbersBk;
}

void RedSignalizeRestoreFBSchedule() {
    const hse::StackLock lock;
    sHseFbScheduleListCharacteristics = {}; // a power loss leaves no half schedule active
    bsp::orderStores();
    std::ranges::copy(aaucFbDomainBk, aaucFbDomain);
    bsp::orderStores();
    // Stored last, behind the second barrier, so the characteristics never describe a domain that
    // is only partly copied.
    sHseFbScheduleListCharacteristics = sHseFbScheduleListCharacteristicsBk;
    takeOverSchedules();
}

void followNewBlocks() {
    FbAlertInit();
    FbLinkTrendInit();
    const hse::StackLock lock;
    takeOverSchedules();
}

} // namespace shell
