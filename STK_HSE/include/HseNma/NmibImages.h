// The configuration of network management as it is stored and mirrored. The lists are built from
// these images and keep them up to date. Only the redundancy transfer writes the backups ("Bk").
#pragma once

#include <HseNma/NmibRecords.h>

namespace hse {

struct ListHeaderImage {
    ListRecord sessions;
    std::array<std::uint8_t, sizeof(ListRecord)> unused1{};
    ListRecord vcrs;
    std::array<std::uint8_t, sizeof(ListRecord)> unused2{};
};
using SessionImages = std::array<SSessionEpEntry, CONFIGURED_SESSIONS.capacity>;
using VcrImages = std::array<SHseVcrEntry, CONFIGURED_VCRS.capacity>;
static_assert(sizeof(ListHeaderImage) == 80 && sizeof(SessionImages) == 5796 &&
              sizeof(VcrImages) == 8492);

extern SNmCharacteristics sNmCharacteristics, sNmCharacteristicsBk;
extern ListHeaderImage sNonVolListHeader, sNonVolListHeaderBk;
extern SessionImages sNonVolSessions, sNonVolSessionsBk;
extern VcrImages sNonVolVcrs, sNonVolVcrsBk;

/// Counts a change of the NMIB in the NM characteristics.
void UpdateNmibRevision();

} // namespace hse
