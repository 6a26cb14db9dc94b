// The four maps from Modbus addresses to 1131 data. An address finds its entry at address + 1.

#include "downloads/Commands.h"

#include <algorithm>

namespace ladder {
namespace {

struct WireRegister {
    le16 index;
    std::uint8_t area; ///< DataKind; another value maps nothing
};
static_assert(sizeof(WireRegister) == 3);

/// The entry for a record, or none when it points outside its data.
std::optional<SModBusBit> entryFor(le16 item, std::size_t place) {
    if (place > LAST_MODBUS_CHANNEL && item >= NUM_BOOLS && item != NO_INDEX)
        return std::nullopt;
    return SModBusBit{item.get(), NO_INDEX};
}
std::optional<SModBusRegister> entryFor(const WireRegister& wire, std::size_t) {
    if (!isInArea(wire.area, wire.index))
        return std::nullopt;
    return SModBusRegister{0, wire.index.get(), wire.area, 0};
}

/// Fills a map from its entry `next` on. What it has no room for is left out.
template <typename Wire, typename Map>
HostResult takeEntries(Command& command, Map& map, be16& next) {
    std::size_t place = command.block.first() ? 1 : next.get();
    auto records = command.data.records<Wire>(command.data.left() / sizeof(Wire));
    records = records.first(std::min(records.size(), map.size() - place));
    for (std::size_t i = 0; i < records.size(); ++i)
        if (!entryFor(records[i], place + i))
            return LADDER_FAILED;
    for (const Wire& record : records) {
        map[place] = *entryFor(record, place);
        ++place;
    }
    next = static_cast<std::uint16_t>(place);
    return LADDER_DONE;
}

} // namespace

HostResult DWModbusDI(Command& command) {
    return takeEntries<le16>(command, command.staged.sModBusDI, command.staged.uiNumModbusDI);
}
HostResult DWModbusDO(Command& command) {
    return takeEntries<le16>(command, command.staged.sModBusDO, command.staged.uiNumModbusDO);
}
HostResult DWModbusAI(Command& command) {
    return takeEntries<WireRegister>(command, command.staged.sModBusAI,
                                     command.staged.uiNumModbusAI);
}
HostResult DWModbusAO(Command& command) {
    return takeEntries<WireRegister>(command, command.staged.sModBusAO,
                                     command.staged.uiNumModbusAO);
}

} // namespace ladder
