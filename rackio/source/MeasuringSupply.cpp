/*
 * Reads the voltage state of racks, queries supplies over the module bus, and presets the supply
 * positions according to the kind of rack. A SupplyQuery holds the mutex for its whole life,
 * because a command and its answer share the byte at offset 0: a second query in between could
 * replace the command or take the wrong answer. Its constructor also sends the first command, to
 * learn whether the supply is present.
 */
#include <rackio/MeasuringSupply.h>

#include <Platform/Rtos.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>
#include <rackio/ModuleBus.h>

NV_COLDZ std::array<SupplyPosition, 6> ps_setup;

namespace {

constexpr std::uint8_t MARK_OFFSET = 0x20, MARK = 0xF4;
constexpr std::uint8_t ASK_KIND = 1, ASK_PRESENCE = 2, ASK_SUMMARY = 0x2F;
constexpr std::uint8_t PRESENT = 0xA5;
constexpr std::uint32_t ANSWER_TIME = 10, MEASURING_TIME = 100; ///< ms

kernel::Mutex queries;

void preset(SupplyPosition first, SupplyPosition second) {
    ps_setup[0] = first;
    ps_setup[1] = second;
}

} // namespace

void presetSupplySetup() {
    constexpr std::uint8_t LEFT_INTERFACE = 0xD1, RIGHT_INTERFACE = 0xD2, INTERFACE_RACK = 15;
    if (IMBRackType() == RACK_STANDARD)
        preset({0, 0}, NO_SUPPLY);
    else if (IMBRackType() == RACK_SHARED)
        preset({SupplyPosition::RACK_Z, 0}, {SupplyPosition::RACK_Z, 1});
    else if (IMBGetSlotNumber() == LEFT_INTERFACE)
        preset({INTERFACE_RACK, 0}, NO_SUPPLY);
    else if (IMBGetSlotNumber() == RIGHT_INTERFACE)
        preset(NO_SUPPLY, {INTERFACE_RACK, 1});
}

RackVoltage getRackVoltageStatus(std::uint8_t rack) {
    constexpr std::uint8_t RACK_STATUS_SLOT = 7;
    const std::uint8_t status = IMBGetByte(rack, RACK_STATUS_SLOT, 0);
    // Bits 4 and 5 must repeat the rack number modulo 4: rack 6 accepts 0xA1, where they give 2,
    // and bit 7 then makes it Good.
    if ((status & 0x07) == 0 || (status >> 4 & 0x03) != rack % 4)
        return RackVoltage::NotAvailable;
    return status & 0x80 ? RackVoltage::Good : RackVoltage::Low;
}

SupplyQuery::SupplyQuery(SupplyPosition position) : _position(position) {
    queries.enter();
    _present = ask(ASK_PRESENCE, ANSWER_TIME) == PRESENT;
}

SupplyQuery::~SupplyQuery() {
    queries.leave();
}

std::uint8_t SupplyQuery::getPSInfo(SupplyMeasurement measurement) const {
    return ask(static_cast<std::uint8_t>(measurement), MEASURING_TIME) & 0x0F;
}

std::uint8_t SupplyQuery::kind() const {
    return ask(ASK_KIND, ANSWER_TIME);
}

std::uint8_t SupplyQuery::summary() const {
    return ask(ASK_SUMMARY, ANSWER_TIME);
}

std::uint8_t SupplyQuery::ask(std::uint8_t command, std::uint32_t ms) const {
    const auto [rack, slot] = _position;
    // An unselected position or a missing mark gives 0 at once, without the sleep.
    if (!_position.selected() || IMBGetByte(rack, slot, MARK_OFFSET) != MARK)
        return 0;
    IMBPutByte(command, rack, slot, 0);
    RTOS_Sleep(ms);
    return IMBGetByte(rack, slot, 0);
}
