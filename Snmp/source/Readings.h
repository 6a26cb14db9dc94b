// Values of the private MIB that are more than a question to their owner.
#pragma once

#include <Snmp/Mib.h>
#include <rackio/MeasuringSupply.h>

namespace snmp {

/// The product, the firmware's version and its build date.
std::string deviceDescription();
/// Asks the hardware at the first and then at every hundredth call.
std::uint32_t batteryStatus();

enum Role : std::uint32_t { ROLE_NONE = 0, ROLE_PRIMARY = 1, ROLE_SECONDARY = 2 };
Role role();

/// The remote I/O's status byte at a position of GetIORStatus; 0 where it has none.
std::uint32_t remoteStatus(unsigned position);
/// The same for a module's card, with bits 4 and 5 set unless it is 0.
std::uint32_t cardStatus(unsigned position);

/// How a supply's measurement is shown. Its status as a whole has some of these too.
enum SupplyCode : std::uint32_t {
    CODE_ABSENT = 0,
    CODE_FAILURE = 1,
    CODE_SEVERAL = 30,
    CODE_FAIL_HIGH = 0x78,
    CODE_FAIL_LOW = 0x7C,
    CODE_WARNING = 0x80,
    CODE_WARNING_LOW = 0x81,
    CODE_WARNING_HIGH = 0x82,
    CODE_GOOD = 0xFF,
};
/// Takes 110 ms where there is a supply.
SupplyCode supplyMeasurement(SupplyPosition position, SupplyMeasurement measurement);
/// Takes up to 520 ms.
std::uint32_t supplyStatus(SupplyPosition position);

} // namespace snmp
