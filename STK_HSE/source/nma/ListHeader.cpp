// The header record of a list: what it counts, and what a host can do with it.

#include "nma/ListHeader.h"

#include <HseNma/NmibImages.h>

namespace hse {

NmibRefusal CListHeader::read(std::uint32_t odIndex, std::uint32_t subindex,
                              ByteWriter& value) const {
    if (subindex != WHOLE_RECORD)
        return WHOLE_RECORD_ONLY;
    value.bytes(odIndex == layout.header ? bytesOf(_record) : readEntry(odIndex));
    return {};
}

NmibRefusal CListHeader::write(std::uint32_t odIndex, std::uint32_t subindex, Bytes value) {
    if (odIndex != layout.header)
        return writeEntry(odIndex, subindex, value);
    if (subindex != WHOLE_RECORD)
        return WHOLE_RECORD_ONLY;
    const auto record = recordOf<ListRecord>(value);
    if (!record)
        return TYPE_CONFLICT;
    if (record->configured != 0)
        return OUT_OF_RANGE;
    RestoreDefaults(Clearing::ByHost);
    return {};
}

void CListHeader::RestoreDefaults(Clearing clearing) {
    clearEntries(clearing);
    updateMajor();
}

void CListHeader::update() {
    _record.firstConfigured = _record.firstUnconfigured = _record.configured = 0;
    for (std::uint32_t odIndex = layout.last(); odIndex > layout.header; --odIndex) {
        if (isEntryInUse(odIndex)) {
            _record.firstConfigured = odIndex;
            ++_record.configured;
        } else {
            _record.firstUnconfigured = odIndex;
        }
    }
    SaveContext();
}

void CListHeader::updateMajor() {
    ++_record.majorRevision;
    _record.minorRevision = 0;
    UpdateNmibRevision();
    update();
}

void CListHeader::updateMinor() {
    ++_record.minorRevision;
    UpdateNmibRevision();
    update();
}

} // namespace hse
