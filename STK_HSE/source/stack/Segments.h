// Records in the open persistency file.
#pragma once

#include <Platform/Persistency.h>

#include <optional>
#include <type_traits>

namespace hse {

/// The next record; none when the file ends within it.
template <typename Record>
std::optional<std::remove_const_t<Record>> readRecord() {
    std::remove_const_t<Record> record;
    return ReadSegment(&record, sizeof record) == sizeof record ? std::optional(record)
                                                                : std::nullopt;
}

template <typename Record>
bool writeRecord(const Record& record) {
    return WriteSegment(&record, sizeof record) == sizeof record;
}

} // namespace hse
