// The ladder's data as Modbus masters see them, through the four maps.
//
// A value is two registers: the even address has its low half, the odd one its high half. It
// changes as a whole, when the high half is written. A low half waits for that here, outside the
// maps, which the partner compares.

#include <1131/LadderHW.h>

#include <1131/Supervision.h>

using namespace ladder;

namespace {

// The half-written state of one register pair, found at the register address divided by 2.
struct LowHalf {
    std::optional<std::uint16_t> waiting;
    // Set for all pairs by markLowHalvesUnshared; the next write to either register of the pair
    // clears it.
    bool unshared = false;
};
std::array<LowHalf, (HOLDING_REGISTERS + 1) / 2> lowHalves;

Datum bitAt(std::span<const SModBusBit> map, std::size_t address) {
    // Addresses count from 0 while map entries count from 1, so address 0 reads entry 1.
    const std::size_t place = address + 1;
    if (place >= map.size() || map[place].item == NO_INDEX)
        return {};
    // Entries up to LAST_MODBUS_CHANNEL are points and need a channel; those behind are bools.
    if (place > LAST_MODBUS_CHANNEL)
        return {DATA_BOOL, map[place].item};
    return map[place].channel == NO_INDEX ? Datum{} : Datum{DATA_POINT, map[place].item};
}

Datum valueAt(std::span<const SModBusRegister> map, std::size_t address) {
    const std::size_t place = address + 1;
    return place < map.size() ? Datum{map[place].area, map[place].index} : Datum{};
}

void writeRegister(std::size_t address, std::uint16_t half) {
    if (address >= HOLDING_REGISTERS)
        return;
    // Addresses 6 and 7 share entry 3. Writing 0x1234 to 6 and then 0xABCD to 7 stores 0xABCD1234,
    // if the map gives both the same value.
    auto& [waiting, unshared] = lowHalves[address / 2];
    unshared = false;
    if (address % 2 == 0) {
        waiting = half;
        return;
    }
    const Datum low = valueAt(nvol1131.sModBusAO, address - 1);
    const Datum high = valueAt(nvol1131.sModBusAO, address);
    // Halves that belong to different values are not combined, and nothing is stored.
    if (low.kind == high.kind && low.index == high.index) {
        // Without a waiting low half the value keeps its present one.
        high.setWord(std::uint32_t{half} << 16 | waiting.value_or(high.word() & 0xFFFF));
        noteWriteFromOutside(high);
    }
    // Dropped after either outcome, so that an old low half cannot slip into a later write.
    waiting.reset();
}

void writeCoil(std::size_t address, bool on) {
    const Datum coil = bitAt(nvol1131.sModBusDO, address);
    coil.setBit(on);
    noteWriteFromOutside(coil);
}

} // namespace

void CLadderHW::Set_1131(std::uint16_t address, ModbusFunction function, std::uint16_t value) {
    if (function == WRITE_COIL || function == WRITE_COILS)
        writeCoil(address, value != 0);
    if (function == WRITE_REGISTER || function == WRITE_REGISTERS)
        writeRegister(address, value);
}

std::uint16_t CLadderHW::Get_1131(std::uint16_t address, ModbusFunction function) const {
    if (function == READ_COILS)
        return bitAt(nvol1131.sModBusDO, address).bit();
    if (function == READ_DISCRETE_INPUTS)
        return bitAt(nvol1131.sModBusDI, address).bit();
    Datum datum;
    if (function == READ_HOLDING_REGISTERS)
        datum = valueAt(nvol1131.sModBusAO, address);
    // An input register is answered from a result kind alone; with others the datum stays the
    // default one.
    if (function == READ_INPUT_REGISTERS)
        if (const Datum input = valueAt(nvol1131.sModBusAI, address); isResult(input.kind))
            datum = input;
    // For 0xABCD1234 the even address gives 0x1234 and the odd one 0xABCD.
    return static_cast<std::uint16_t>(address % 2 == 0 ? datum.word() : datum.word() >> 16);
}

void ladder::dropLowHalves() {
    lowHalves.fill({});
}

void ladder::markLowHalvesUnshared() {
    for (LowHalf& half : lowHalves)
        half.unshared = true;
}

// Answers for the odd address, whose write would use up the low half. A marked pair with nothing
// waiting gives no value either.
std::optional<std::uint16_t> ladder::unsharedLowHalf(std::uint16_t address) {
    if (address % 2 == 0 || address >= HOLDING_REGISTERS || !lowHalves[address / 2].unshared)
        return std::nullopt;
    return lowHalves[address / 2].waiting;
}
