// The tables of the HSE stack and of the block shell that are mirrored as raw bytes.
//
// They travel in groups. A STANDBY collects a group in the backups, and takes it into use when all
// of it has arrived.
#pragma once

#include "mirror/Services.h"

#include <cstdint>
#include <span>

namespace redund {

enum class Group : std::uint8_t { Stack, Links, Versions, Schedule };

struct MirroredTable {
    /// Continues a CRC over what has to be equal in both modules.
    using Comparison = std::uint32_t (*)(Bytes table, std::uint32_t crc);

    RedDbService service;
    Group group;
    const char* name;
    std::span<std::uint8_t> place;
    std::span<std::uint8_t> backup; ///< as large
    Comparison compared;
};

/// In the order in which they are sent.
std::span<const MirroredTable> tablesOf(Group group);
/// Null for a service that carries none.
const MirroredTable* findTable(std::uint8_t service);

/// Of the stack's tables, those of the H1 side.
inline bool isH1Table(const MirroredTable& table) {
    return table.group == Group::Stack && table.service >= RED_SYNC_AND_SCHEDULING;
}

/// What the two modules compare.
std::uint32_t crcOf(Group group);
/// Takes the group's backups into use.
void restore(Group group);

} // namespace redund
