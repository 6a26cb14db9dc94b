// The chip holds the record twice. A change is written into the first copy and then into the
// second, so that one of them is whole at any moment; at power on a damaged copy is repaired from
// the other. Readers use a mirror in RAM.

#include <Platform/Eeprom.h>

#include "EepromRecord.h"
#include <Platform/Crc.h>
#include <bsp/KeptMemory.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

// Keeps the device's network settings, serial number, start-up conditions and login in one record.
// The first access builds the mirror, which picks a usable copy from the chip and writes it back
// to both places. Getters read the mirror. Setters alter a copy of the record and hand it to the
// mirror, which renews the check sum and writes the chip before the setter returns.
constexpr std::uint32_t INTERFACES = 2;

// The filler puts the backup at offset 256 whatever the record's size, as long as the record is
// shorter than that.
struct Chip {
    EepromParams first;
    std::uint8_t unused[256 - sizeof(EepromParams)];
    EepromParams backup;
};

// The check sum is left at 0 here because Mirror::change computes it before the record reaches the
// chip.
constexpr EepromParams FACTORY_DEFAULTS = {
    .magic = {'Q', 'T', 'L', 'W'},
    .version = 1,
    .serialNumber = 0,
    .extendedSerialNumber = {},
    .startUpConditions = START_FIRMWARE,
    .interfaces = {{.ipAddress = {192, 168, 164, 100},
                    .subnetMask = {255, 255, 255, 0},
                    .macPrefix = {0x02, 0x7B, 0xE4},
                    .productCode = 0x002B},
                   {.ipAddress = {192, 168, 165, 100},
                    .subnetMask = {255, 255, 255, 0},
                    .macPrefix = {0x02, 0x7B, 0xE4},
                    .productCode = 0x002C}},
    .defaultGateway = {192, 168, 164, 1},
    .username = {},
    .passwordHash = {},
    .crc = 0,
};

Chip& chip() {
    static auto memory = bsp::keptChip("eeprom", sizeof(Chip));
    return *reinterpret_cast<Chip*>(memory.data());
}

// Covers the bytes in front of `crc`, so a field placed behind it would go unchecked.
std::uint16_t crcOf(const EepromParams& record) {
    return CalculateCrc(&record, offsetof(EepromParams, crc));
}

// The magic is needed beside the check sum: a record of zeros has the sum 0 and would match its
// own `crc` field.
bool whole(const EepromParams& record) {
    return std::memcmp(record.magic, FACTORY_DEFAULTS.magic, sizeof record.magic) == 0 &&
           record.crc == crcOf(record);
}

void writeChip(const EepromParams& record) {
    chip().first = record;
    // Keeps the stores of the backup behind those of the first copy. If they mixed, an
    // interruption could leave both copies half written.
    bsp::orderStores();
    chip().backup = record;
}

struct Mirror {
    EepromParams record;
    EepromState found;

    Mirror() {
        auto& [first, unused, backup] = chip();
        const bool firstWhole = whole(first);
        const bool backupWhole = whole(backup);
        // When both copies are whole but differ, the first is the newer one, since a write cut off
        // between the two leaves the backup one change behind.
        record = firstWhole ? first : backupWhole ? backup : FACTORY_DEFAULTS;
        found = firstWhole && backupWhole   ? EepromState::Whole
                : firstWhole || backupWhole ? EepromState::Repaired
                                            : EepromState::FactoryDefaults;
        // Writes both copies in every case, which repairs a damaged one and brings an older backup
        // up to date. `found` must be settled before, as the chip's former state is gone
        // afterwards.
        change(record);
    }
    // The caller's `crc` is ignored and computed anew, so callers need not keep it right.
    void change(const EepromParams& changed) {
        record = changed;
        record.crc = crcOf(record);
        writeChip(record);
    }
};

/// Read from the chip when it is first asked for.
Mirror& mirror() {
    // The constructor must not use eepromRecord or the setters, as they would come back here while
    // the mirror is still being built.
    static Mirror mirror;
    return mirror;
}

/// Applies `change` to a copy of the record and stores it.
template <typename Change>
void change(Change change) {
    // Each call writes the whole record to both copies, so fields that belong together should be
    // set within one call.
    EepromParams record = eepromRecord();
    change(record);
    changeEepromRecord(record);
}

} // namespace

// The reference is to the mirror itself, so it shows later changes too.
const EepromParams& eepromRecord() {
    return mirror().record;
}
void changeEepromRecord(const EepromParams& changed) {
    mirror().change(changed);
}
EepromState eepromState() {
    return mirror().found;
}

// `interface` must be 0 or 1, as it is used directly as an index.
bsp::IpAddress HrdwGetIpAddress(std::uint32_t interface) {
    return std::to_array(eepromRecord().interfaces[interface].ipAddress);
}

bsp::IpAddress HrdwGetSubnetMask(std::uint32_t interface) {
    return std::to_array(eepromRecord().interfaces[interface].subnetMask);
}

bsp::Network storedNetwork(std::uint32_t interface) {
    return {HrdwGetIpAddress(interface), HrdwGetSubnetMask(interface)};
}

void HrdwSetNetwork(const bsp::Network& network, std::uint32_t interface) {
    change([&](EepromParams& record) {
        std::ranges::copy(network.address, record.interfaces[interface].ipAddress);
        std::ranges::copy(network.mask, record.interfaces[interface].subnetMask);
    });
}

bsp::IpAddress HrdwGetDefaultGateway() {
    return std::to_array(eepromRecord().defaultGateway);
}

void HrdwSetDefaultGateway(const bsp::IpAddress& gateway) {
    change([&](EepromParams& record) { std::ranges::copy(gateway, record.defaultGateway); });
}

NetworkSetUp storedNetworkSetUp() {
    return {.networks = {storedNetwork(0), storedNetwork(1)},
            .gateway = HrdwGetDefaultGateway(),
            .dhcp = (HrdwGetStartUpConditions() & START_DHCP) != 0};
}

// Everything goes into one change, so an interruption cannot leave a new address stored with an
// old gateway.
void storeNetworkSetUp(const NetworkSetUp& setUp) {
    change([&](EepromParams& record) {
        for (std::uint32_t interface = 0; interface < INTERFACES; ++interface) {
            const auto& [address, mask] = setUp.networks[interface];
            std::ranges::copy(address, record.interfaces[interface].ipAddress);
            std::ranges::copy(mask, record.interfaces[interface].subnetMask);
        }
        std::ranges::copy(setUp.gateway, record.defaultGateway);
        // The other start-up conditions keep their bits; DHCP's is set or cleared to match.
        const int others = record.startUpConditions & ~START_DHCP;
        record.startUpConditions =
            static_cast<std::uint16_t>(others | (setUp.dhcp ? START_DHCP : 0));
    });
}

// The low byte of the product code tells the interfaces apart, and the low 16 bits of the serial
// number tell the devices apart. Product code 0x002B and serial number 0x12345 end the address in
// 2B, 23, 45.
std::array<std::uint8_t, 6> HrdwGetMacAddr(std::uint32_t interface) {
    const EepromInterface& own = eepromRecord().interfaces[interface];
    const std::uint32_t serialNumber = HrdwGetSerialNumber();
    return {own.macPrefix[0],
            own.macPrefix[1],
            own.macPrefix[2],
            static_cast<std::uint8_t>(own.productCode),
            static_cast<std::uint8_t>(serialNumber >> 8),
            static_cast<std::uint8_t>(serialNumber)};
}

// Unlike the address getters, this accepts any number and answers 0 for an interface that does not
// exist.
std::uint16_t HrdwGetProductCode(std::uint32_t interface) {
    return interface < INTERFACES ? eepromRecord().interfaces[interface].productCode.get() : 0;
}

std::uint32_t HrdwGetSerialNumber() {
    return eepromRecord().serialNumber;
}

void HrdwSetSerialNumber(std::uint32_t number) {
    change([&](EepromParams& record) { record.serialNumber = number; });
}

std::uint16_t HrdwGetStartUpConditions() {
    return eepromRecord().startUpConditions;
}

void HrdwSetStartUpConditions(std::uint16_t conditions) {
    change([&](EepromParams& record) { record.startUpConditions = conditions; });
}

// `strncpy` fills the rest of the field with zeros, so nothing of a longer former name stays in
// the record or its check sum.
void HrdwSetUsername(const char* name) {
    change(
        [&](EepromParams& record) { std::strncpy(record.username, name, sizeof record.username); });
}
