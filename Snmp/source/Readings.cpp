/*
 * Works out values for rows of the private MIB, most of them anew at each request. For a supply,
 * supplyMeasurement() turns one reading into a code, while supplyStatus() takes the supply's own
 * verdict or the worst of five readings, depending on its kind. Only the battery's state and its
 * count of reads outlast a call; they have no lock and rely on the agent's single thread.
 */
#include "Readings.h"

#include <Platform/Hardware.h>
#include <Redund/Redundancy.h>
#include <bsp/Text.h>
#include <labeling/Identity.h>
#include <rackio/RemoteIo.h>

#include <ctime>

namespace snmp {
namespace {

/// For a supply that only measures: the worst of its measurements.
SupplyCode worstMeasurement(const SupplyQuery& query) {
    using enum SupplyMeasurement;
    // Collects the bits of all five, so that a failure outweighs warnings wherever it occurs.
    unsigned seen = 0;
    for (const auto measurement : {InputVoltage, OutputVoltage, OutputCurrent, Ripple, Temperature})
        seen |= query.getPSInfo(measurement);
    if (seen & (SUPPLY_FAIL_LOW | SUPPLY_FAIL_HIGH))
        return CODE_FAILURE;
    return seen != 0 ? CODE_WARNING : CODE_GOOD;
}

/// For one that judges itself: its verdict, and ten times the number of the cause.
std::uint8_t ownVerdict(std::uint8_t summary) {
    constexpr std::uint8_t ALL_GOOD = 0x20, FAILING = 0x10, CAUSE = 0x07;
    const bool good = (summary & (ALL_GOOD | FAILING | CAUSE)) == ALL_GOOD;
    // 0x23 is not good because of cause 3, and gives 128 + 30 = 158; 0x12 fails with cause 2 and
    // gives 1 + 20 = 21. The greatest sum with a cause is 128 + 70 = 198, so a byte holds it.
    const SupplyCode verdict = good ? CODE_GOOD : summary & FAILING ? CODE_FAILURE : CODE_WARNING;
    return static_cast<std::uint8_t>(verdict + (summary & CAUSE) * 10);
}

} // namespace

std::string deviceDescription() {
    const FirmwareIdTable& firmware = firmwareIdTable();
    const std::time_t built = firmware.buildDate;
    std::tm time;
    char date[32];
    std::strftime(date, sizeof date, "%a %b %e %T %Y", gmtime_r(&built, &time));
    // Taken by its size, so the field needs no terminating null.
    const std::string_view version = bsp::trimmed({firmware.version, sizeof firmware.version});
    return "QKRM, " + std::string(version) + ", " + date;
}

std::uint32_t batteryStatus() {
    constexpr std::uint8_t READS_PER_LOOK = 100;
    static std::uint8_t reads = 0;
    static std::uint32_t state;
    if (reads == 0)
        state = HrdwGetBatteryState();
    // Runs from 0 to 99, so calls 1, 101 and 201 ask the hardware.
    reads = (reads + 1) % READS_PER_LOOK;
    return state;
}

Role role() {
    if (redundancy().RedDeviceRoleIsPrimary())
        return ROLE_PRIMARY;
    return redundancy().RedDeviceRoleIsSecondary() ? ROLE_SECONDARY : ROLE_NONE;
}

std::uint32_t remoteStatus(unsigned position) {
    return GetIORStatus(position).value_or(0);
}

std::uint32_t cardStatus(unsigned position) {
    constexpr std::uint32_t ALWAYS_SET = 0x30;
    const std::uint32_t status = remoteStatus(position);
    // 0x80 becomes 0xB0, while 0 stays 0 and still means none.
    return status == 0 ? 0 : status | ALWAYS_SET;
}

SupplyCode supplyMeasurement(SupplyPosition position, SupplyMeasurement measurement) {
    const SupplyQuery query(position);
    if (!query.present())
        return CODE_ABSENT;
    // Compares the whole value, so two bits set together match no case and end in CODE_SEVERAL.
    switch (query.getPSInfo(measurement)) {
    case 0:
        return CODE_GOOD;
    case SUPPLY_WARNING_LOW:
        return CODE_WARNING_LOW;
    case SUPPLY_WARNING_HIGH:
        return CODE_WARNING_HIGH;
    case SUPPLY_FAIL_LOW:
        return CODE_FAIL_LOW;
    case SUPPLY_FAIL_HIGH:
        return CODE_FAIL_HIGH;
    default:
        return CODE_SEVERAL;
    }
}

std::uint32_t supplyStatus(SupplyPosition position) {
    constexpr std::uint8_t ONLY_MEASURES = 2;
    const SupplyQuery query(position);
    if (!query.present())
        return CODE_ABSENT;
    const std::uint8_t kind = query.kind();
    if (kind > ONLY_MEASURES)
        return ownVerdict(query.summary());
    return kind == ONLY_MEASURES ? worstMeasurement(query) : CODE_ABSENT;
}

} // namespace snmp
