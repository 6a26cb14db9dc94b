// Records in the open persistency file.
#pragma once

#include <HseNma/NmibRecords.h>
#include <HseSmk/SmkImages.h>
#include <Platform/OneOf.h>
#include <Platform/Persistency.h>

#include <optional>
#include <type_traits>

namespace hse {

/// What stands in front of a record of the NMIB.
struct RecordHead {
    std::array<char, 4> tag;
    be32 odIndex;
    std::array<std::uint8_t, 8> zero{};
};
static_assert(sizeof(RecordHead) == 16);

/// All that the file is made of. The partner copies the same records.
using StoredRecord = records::OneOf<100, char, RecordHead, SNmCharacteristics, ListRecord,
                                    SSessionEpEntry, SHseVcrEntry, SmkAttribs, RedSmParams>;
static_assert(sizeof(StoredRecord) == 100);

/// The next record; none when the file ends within it.
template <typename Record>
std::optional<std::remove_const_t<Record>> readRecord() {
    static_assert(records::holds<StoredRecord, std::remove_const_t<Record>>);
    std::remove_const_t<Record> record;
    return ReadSegment(&record, sizeof record) == sizeof record ? std::optional(record)
                                                                : std::nullopt;
}

template <typename Record>
bool writeRecord(const Record& record) {
    static_assert(records::holds<StoredRecord, Record>);
    return WriteSegment(&record, sizeof record) == sizeof record;
}

} // namespace hse
