// What a project shows to Modbus masters, at addresses counted from 0:
//
//     modbus holding 0 LS0      # two registers each
//     modbus input 0 FD0
//     modbus coil 1024 B10240
//     modbus discrete 0 3       # below 1024 a point
#pragma once

#include "Values.h"

#include <istream>
#include <map>

namespace host {

/// For each of the four maps, the datum of every address that has one.
using ModbusMaps = std::array<std::map<std::uint16_t, ladder::Datum>, 4>;
inline constexpr std::size_t COIL_MAP = 1; ///< of the bits that masters can write

/// Takes the words behind "modbus".
void parseModbusLine(std::istream& words, ModbusMaps& maps);
/// Every datum that the maps name.
std::vector<ladder::Datum> dataOf(const ModbusMaps& maps);
/// Warns of the addresses that have another datum than before, or none.
void warnOfMissedAddresses(const ModbusMaps& before, const ModbusMaps& maps);
/// All addresses of all maps, in a download: the module keeps the entries that it is not sent.
void sendModbusMaps(Link& link, const ModbusMaps& maps);

} // namespace host
