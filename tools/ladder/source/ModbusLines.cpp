/*
 * Reads "modbus" lines into four address maps, checks that each map can show the datum, compares
 * the maps with earlier ones and sends them to a module. The order of MAPS is also the index into
 * ModbusMaps, which is why `&map - MAPS` finds the entries of a map. A datum of two registers is
 * entered at both addresses: dataOf() therefore names it twice, the comparison steps by whole
 * data, and sending goes address by address.
 */
#include "ModbusLines.h"

#include <1131/ModbusAccess.h>
#include <bsp/Text.h>

#include <algorithm>

namespace host {
namespace {

struct Map {
    std::string_view name;
    ladder::LadderCommandCode command;
    std::size_t addresses;
    std::uint16_t width; ///< addresses of one datum: a bit has one, a value two
};
constexpr Map MAPS[] = {
    {"discrete", COMMAND_MODBUS_DI, ladder::DISCRETE_INPUTS, 1},
    {"coil", COMMAND_MODBUS_DO, ladder::COILS, 1},
    {"input", COMMAND_MODBUS_AI, ladder::INPUT_REGISTERS, 2},
    {"holding", COMMAND_MODBUS_AO, ladder::HOLDING_REGISTERS, 2},
};
// COIL_MAP is fixed in the header, so the build stops here when the order of MAPS no longer fits
// it.
static_assert(MAPS[COIL_MAP].command == COMMAND_MODBUS_DO);

std::uint16_t parseAddress(const Map& map, const std::string& text) {
    const auto address = bsp::parseNumber<std::uint16_t>(text);
    // The last address at which a whole datum fits: of 10 addresses that is 8 for width 2, and 9
    // for width 1.
    const std::size_t last = (map.addresses / map.width - 1) * map.width;
    if (!address || *address > last || *address % map.width != 0)
        throw Failure("\"" + text + "\" is no " + std::string(map.name) + " address: that is " +
                      (map.width == 2 ? "an even" : "a") + " number from 0 to " +
                      std::to_string(last));
    return *address;
}

void checkDatum(const Map& map, std::uint16_t address, const ladder::Datum& datum) {
    // Input registers also have width 2, so this narrower rule comes before the one for all
    // registers.
    if (map.command == COMMAND_MODBUS_AI && !ladder::isResult(datum.kind))
        throw Failure("input registers show an LD or FD");
    if (map.width == 2 && !datum.isWord())
        throw Failure("holding registers show an LS, FS, LD or FD");
    if (map.width == 1 &&
        datum.kind != (address < ladder::LAST_MODBUS_CHANNEL ? DATA_POINT : DATA_BOOL))
        throw Failure("the addresses below " + std::to_string(ladder::LAST_MODBUS_CHANNEL) +
                      " show a point such as 200, the others a bool such as B10240");
}

// Stands for an address without a datum, both in the comparison and in what is sent.
constexpr ladder::Datum NOTHING{0, ladder::NO_INDEX};

ladder::Datum datumAt(const ModbusMaps::value_type& entries, std::size_t address) {
    const auto entry = entries.find(static_cast<std::uint16_t>(address));
    return entry == entries.end() ? NOTHING : entry->second;
}

} // namespace

void parseModbusLine(std::istream& words, ModbusMaps& maps) {
    std::string name, place, what, more;
    // A further word behind the datum makes the line wrong too.
    const bool whole = words >> name >> place >> what && !(words >> more);
    const auto map = std::ranges::find(MAPS, name, &Map::name);
    if (!whole || map == std::end(MAPS))
        throw Failure("say holding, input, coil or discrete, an address and a datum: "
                      "modbus holding 0 LS0");
    const std::uint16_t address = parseAddress(*map, place);
    const ladder::Datum datum = parseDatum(what);
    checkDatum(*map, address, datum);
    // "holding 0" takes 0 and 1. Since such addresses are even, two entries overlap wholly or not
    // at all, so a second one fails at its first address and leaves nothing half entered.
    for (std::uint16_t i = 0; i < map->width; ++i)
        if (!maps[map - MAPS].emplace(address + i, datum).second)
            throw Failure(name + " address " + place + " is mapped already");
}

std::vector<ladder::Datum> dataOf(const ModbusMaps& maps) {
    std::vector<ladder::Datum> data;
    for (const auto& entries : maps)
        for (const auto& [address, datum] : entries)
            data.push_back(datum);
    return data;
}

void warnOfMissedAddresses(const ModbusMaps& before, const ModbusMaps& maps) {
    std::string missed;
    for (const Map& map : MAPS) {
        const auto &old = before[&map - MAPS], &now = maps[&map - MAPS];
        const auto isMissed = [&](std::size_t address) {
            const ladder::Datum datum = datumAt(old, address);
            // An address that had nothing before is not missed, whatever it shows now.
            return datum != NOTHING && datum != datumAt(now, address);
        };
        for (std::size_t address = 0; address < map.addresses; address += map.width) {
            if (!isMissed(address))
                continue;
            missed += (missed.empty() ? "" : ", ") + std::string(map.name) + " " +
                      std::to_string(address);
            const std::size_t first = address;
            // Joins neighbours into one range: registers 0, 2 and 4 are told as "0 to 4", where 4
            // is the first address of the last datum.
            while (isMissed(address + map.width))
                address += map.width;
            if (address > first)
                missed += " to " + std::to_string(address);
        }
    }
    if (!missed.empty())
        tools::warn("Modbus masters find other data at these addresses now, or none: " + missed);
}

void sendModbusMaps(Link& link, const ModbusMaps& maps) {
    // A multiple of 6 holds whole entries of either size, so no block cuts one: 960 bytes are 480
    // entries of a bit map or 320 of a register map.
    constexpr std::size_t WHOLE_ENTRIES = MOST_BYTES / 6 * 6; // of 2 bytes, and of 3
    for (const Map& map : MAPS) {
        const auto& entries = maps[&map - MAPS];
        Bytes list;
        // The place in the list is the address, so unmapped ones must be sent as well, or all
        // behind them would move up.
        for (std::uint16_t address = 0; address < map.addresses; ++address) {
            const ladder::Datum datum = datumAt(entries, address);
            list.put(le16(datum.index));
            if (map.width == 2)
                list.put(datum.kind);
        }
        const auto send = [&](std::uint8_t block, std::span<const std::uint8_t> part) {
            link.command(map.command, Bytes().add(part), block);
        };
        sendBlocks(list, send, WHOLE_ENTRIES);
    }
}

} // namespace host
