// The objects of the NMIB that the agent serves to the dictionary: the NM characteristics, and the
// lists.

#include "nma/Lists.h"
#include "nma/NmCharacteristics.h"

namespace hse {
namespace {

/// The list that has the OD index, while the agent runs; or null.
CListHeader* listOf(std::uint32_t odIndex) {
    if (_theNma && _theNma->IsRunning())
        for (CListHeader* list : nmibLists().all())
            if (list->containsOdIndex(odIndex))
                return list;
    return nullptr;
}

} // namespace

NmibRefusal HseNmibAccess(std::uint32_t odIndex, std::uint32_t subindex, ByteWriter& value) {
    const StackLock lock;
    if (odIndex == OD_NM_CHARACTERISTICS)
        return NmCharacteristicsAccess(subindex, value);
    const CListHeader* const list = listOf(odIndex);
    return list ? list->read(odIndex, subindex, value) : NOT_ACCESSIBLE;
}

NmibRefusal HseNmibAccess(std::uint32_t odIndex, std::uint32_t subindex, Bytes value) {
    const StackLock lock;
    if (odIndex == OD_NM_CHARACTERISTICS)
        return NmCharacteristicsAccess(subindex, value);
    CListHeader* const list = listOf(odIndex);
    if (!list)
        return NOT_ACCESSIBLE;
    const NmibRefusal refusal = list->write(odIndex, subindex, value);
    const int status = refusal ? 2 : 0;
    if (list == &nmibLists().configuredSessions)
        trace(Log::Persistence,
              "CStaticSessionListHeader::write leaving for session %u. Status = %d.", odIndex,
              status);
    if (list == &nmibLists().configuredVcrs)
        trace(Log::Persistence, "CStaticVcrListHeader::write leaving for HSE VCR %u. Status = %d.",
              odIndex, status);
    return refusal;
}

} // namespace hse
