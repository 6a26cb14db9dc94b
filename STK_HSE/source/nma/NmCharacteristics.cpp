// One set of rules serves hosts and the stored record, so that nothing which was accepted from a
// host can cost the module its configuration at the next start.

#include "nma/NmCharacteristics.h"

#include "nma/ListHeader.h"
#include <CommLib/Trace.h>
#include <HseNma/NmibImages.h>

namespace hse {
namespace {

/// The record with the elements that no host can change taken from `fixed`.
SNmCharacteristics withFixedElements(SNmCharacteristics record, const SNmCharacteristics& fixed) {
    record.messageVersion = fixed.messageVersion;
    record.fmsOverTcp = fixed.fmsOverTcp;
    record.options = fixed.options;
    record.features = fixed.features;
    record.subnetMask.high = {};
    record.element9 = 0;
    record.element14 = 0;
    return record;
}

NmibRefusal checkRanges(const SNmCharacteristics& record) {
    if (record.maxOutstanding > CTransactionManager::PER_SESSION)
        return TOO_MANY_OUTSTANDING;
    if (record.element11 > 2 || record.element12 > 2 || record.element13 > 3)
        return OUT_OF_RANGE;
    return {};
}

} // namespace

void UpdateNmibRevision() {
    ++sNmCharacteristics.nmibRevision;
    SetContextChanging();
}

NmibRefusal NmCharacteristicsAccess(std::uint32_t subindex, ByteWriter& value) {
    if (subindex != WHOLE_RECORD)
        return WHOLE_RECORD_ONLY;
    value.put(sNmCharacteristics);
    return {};
}

NmibRefusal NmCharacteristicsAccess(std::uint32_t subindex, Bytes value) {
    if (subindex != WHOLE_RECORD)
        return WHOLE_RECORD_ONLY;
    const auto record = recordOf<SNmCharacteristics>(value);
    if (const NmibRefusal refusal = record ? checkRanges(*record) : TYPE_CONFLICT)
        return refusal;
    sNmCharacteristics = withFixedElements(*record, sNmCharacteristics);
    UpdateNmibRevision();
    return {};
}

bool CheckNmCharacteristicsConfig(const SNmCharacteristics& record) {
    const SNmCharacteristics sound = withFixedElements(record, {});
    const bool steps[] = {
        record.messageVersion == sound.messageVersion && record.fmsOverTcp == sound.fmsOverTcp &&
            record.options == sound.options && record.features == sound.features,
        record.subnetMask == sound.subnetMask,
        record.element9 == sound.element9 && record.element14 == sound.element14 &&
            !checkRanges(record),
    };
    const auto failed = std::ranges::find(steps, false);
    if (failed != std::end(steps))
        trace(Log::Errors, "CheckNmCharacteristicsConfig: NM CHAR does not check on step %td.",
              failed - steps + 1);
    return failed == std::end(steps);
}

} // namespace hse
