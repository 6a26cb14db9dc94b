// Defaults of the bridge objects, and the clearing of its two databases of one entry each.

#include "dictionary/Bridge.h"

#include <bsp/KeptMemory.h>

namespace shell {

NV_COLDZ BridgeCharacteristics sBridgeCharacteristics;
NV_COLDZ std::array<be32, PORTS> aulPortAddressRW;
NV_COLDZ std::array<std::uint8_t, PORTS> aucPortDesiredState;
NV_COLDZ hse::ListRecord sBridgeRepublishingDatabaseHeader{};
NV_COLDZ std::array<std::uint8_t, 16> asBridgeRepublishingDatabase;
NV_COLDZ hse::ListRecord sBridgeFilteringDatabaseHeader{};
NV_COLDZ std::array<std::uint8_t, 8> sBridgeFilteringDatabase;

namespace {

constexpr hse::ListRecord EMPTY_DATABASE{.firstUnconfigured = 1, .capacity = 1};

/// All that a host can do with a database's header is to clear the database.
Refusal checkClearing(const Access& access) {
    if (access.subindex != 0)
        return ELEMENT_DENIED;
    return access.appliedTo(hse::ListRecord{}).configured == 0 ? DONE : INCONSISTENT;
}

void InitializeHseNmibWithDefault() {
    sBridgeCharacteristics = {.element6 = 1, .element8 = 1, .element10 = 1};
    aucPortDesiredState = {};
    sBridgeRepublishingDatabaseHeader = sBridgeFilteringDatabaseHeader = EMPTY_DATABASE;
    asBridgeRepublishingDatabase = {};
    sBridgeFilteringDatabase = {};
}

} // namespace

Refusal writeBridgeCharacteristics(const Access& access) {
    return access.subindex == 0 ? SmNmibAccess<sBridgeCharacteristics>(access) : ELEMENT_DENIED;
}

Refusal HseRepublishingDatabaseListHeader(const Access& access) {
    const Refusal refusal = checkClearing(access);
    if (!refusal)
        asBridgeRepublishingDatabase = {};
    return refusal;
}

/// Unlike the other database's, its entry stays.
Refusal HseFilteringDatabaseListHeader(const Access& access) {
    return checkClearing(access);
}

void initializeBridge(hse::Restore kind) {
    if (kind != hse::Restore::Stored)
        InitializeHseNmibWithDefault();
    if (kind == hse::Restore::Defaults)
        aulPortAddressRW = {};
    const BridgeCharacteristics kept = sBridgeCharacteristics;
    sBridgeCharacteristics = {.element1 = 1,
                              .element4 = kept.element4,
                              .element6 = kept.element6,
                              .element8 = kept.element8,
                              .element10 = kept.element10,
                              .element12 = 320};
}

} // namespace shell
