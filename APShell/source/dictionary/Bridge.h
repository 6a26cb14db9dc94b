// The objects of a bridge between fieldbus ports. The device has no such ports: it keeps what hosts
// write, in battery-backed memory, and nothing follows from it.
#pragma once

#include "dictionary/Objects.h"
#include <HseNma/NmibImages.h>

namespace shell {

inline constexpr std::uint8_t PORTS = 4;

/// Its elements by their numbers.
struct BridgeCharacteristics {
    be32 element1;
    std::uint8_t element2[3], element3, element4, element5;
    be16 element6, element7, element8, element9, element10, element11, element12;
    be32 element13, element14;
};

extern BridgeCharacteristics sBridgeCharacteristics;
extern std::array<be32, PORTS> aulPortAddressRW;
extern std::array<std::uint8_t, PORTS> aucPortDesiredState;
extern hse::ListRecord sBridgeRepublishingDatabaseHeader;
extern std::array<std::uint8_t, 16> asBridgeRepublishingDatabase;
extern hse::ListRecord sBridgeFilteringDatabaseHeader;
extern std::array<std::uint8_t, 8> sBridgeFilteringDatabase;

/// Stores a value as a new revision of the NMIB.
template <auto& Value>
Refusal SmNmibAccess(const Access& access) {
    hse::UpdateNmibRevision();
    return store<Value>(access);
}
Refusal writeBridgeCharacteristics(const Access& access);
Refusal HseRepublishingDatabaseListHeader(const Access& access);
Refusal HseFilteringDatabaseListHeader(const Access& access);

/// For hse::ShellSide.
void initializeBridge(hse::Restore kind);

} // namespace shell
