// The system group of MIB-II (RFC 1213). What a manager sets here lasts until the next start.
#pragma once

#include <Snmp/Mib.h>

namespace snmp {

inline const Oid SYSTEM_GROUP = {1, 3, 6, 1, 2, 1, 1};
const Node& systemGroup();

// Traps carry these two as well.

Oid SNMPGetSysObjectID();
std::uint32_t sysUpTime(); ///< in hundredths of a second

} // namespace snmp
