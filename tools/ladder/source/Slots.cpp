#include "Slots.h"

#include <rackio/IoTypes.h>
#include <rackio/LadderRecords.h>

#include <thread>

namespace host {
namespace {

using backplane::ModuleType;

/// In which a module with the usual times has scanned again.
constexpr std::chrono::milliseconds TIME_OF_SCANS(200);

std::unique_ptr<backplane::Rack> makeRack(backplane::Kind kind) {
    std::string error;
    auto rack = backplane::Rack::open("", error);
    if (rack)
        error = rack->rebuild(kind);
    if (!error.empty())
        throw Failure(error);
    return rack;
}

} // namespace

backplane::Kind readRackKind(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_RACK_KIND);
    return ByteReader(reply).take<le32>() == REMOTE_RACK ? backplane::Kind::Remote
                                                         : backplane::Kind::Standard;
}

std::optional<Slots> readSlots(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_SLOTS);
    if (reply.empty())
        return std::nullopt;
    const backplane::Kind kind = readRackKind(link);
    Slots slots{makeRack(kind), makeRack(kind)};
    bool hasScanned = kind != backplane::Kind::Remote;
    ByteReader in(reply);
    for (unsigned place = 0; in.left() > 0; ++place) {
        const auto slot = in.take<ladder::SlotRecord>();
        hasScanned = hasScanned || slot.identification != 0;
        const unsigned rack = place / IO_LOCAL_SLOTS, number = place % IO_LOCAL_SLOTS;
        const auto plugged = backplane::typeIdentifiedBy(slot.identification);
        const auto ofBlocks = slot.blocksType < IO_TYPES
                                  ? backplane::typeNamed(IO_TYPE_NAMES[slot.blocksType])
                                  : std::nullopt;
        slots.plugged->plug(rack, number, plugged.value_or(ModuleType::None));
        slots.declared->plug(rack, number, ofBlocks.value_or(plugged.value_or(ModuleType::None)));
    }
    if (!hasScanned)
        slots.plugged.reset();
    return slots;
}

SlotsOfBlocks readSlotsOfBlocks(Link& link) {
    std::this_thread::sleep_for(TIME_OF_SCANS);
    const Bytes reply = link.command(COMMAND_MODULE_ERRORS);
    ByteReader in(reply);
    SlotsOfBlocks slots;
    for (int left = in.byte(); left > 0; --left) {
        const unsigned rack = in.byte(), slot = in.byte();
        if (in.byte() == SlotUsedBlock)
            slots.insert(rack * 10 + slot);
        in.skip(2);
    }
    return slots;
}

} // namespace host
