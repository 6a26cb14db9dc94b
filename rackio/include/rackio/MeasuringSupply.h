// Power supplies that sit in a slot and judge their own voltages, current and temperature, and
// where the user says that they are. They are asked for people only: pages and SNMP agent.
//
// A supply takes a command in its byte 0 and shows the answer there some time later. So a query
// sleeps, and keeps every other query out meanwhile.
#pragma once

#include <array>
#include <cstdint>

// --- where the supplies are ----------------------------------------------------------------------

struct SupplyPosition {
    static constexpr std::uint8_t RACK_Z = 16; ///< lies beyond the bus, and reads as absent
    static constexpr std::uint8_t NO_RACK = 17;
    static constexpr std::uint8_t NO_SLOT = 4;

    std::uint8_t rack;
    std::uint8_t slot;

    bool selected() const { return rack != NO_RACK && slot != NO_SLOT; }
    bool operator==(const SupplyPosition&) const = default;
};
inline constexpr SupplyPosition NO_SUPPLY = {SupplyPosition::NO_RACK, SupplyPosition::NO_SLOT};

extern std::array<SupplyPosition, 6> ps_setup; ///< battery-backed

/// Sets the first two positions to where this kind of rack has its supplies; at every start.
void presetSupplySetup();

// --- what they say -------------------------------------------------------------------------------

enum class RackVoltage : std::uint8_t { Good = 0, Low = 1, NotAvailable = 2 };
RackVoltage getRackVoltageStatus(std::uint8_t rack);

/// The commands that ask for them.
enum class SupplyMeasurement : std::uint8_t {
    InputVoltage = 0x20,
    OutputVoltage = 0x23,
    OutputCurrent = 0x21,
    Ripple = 0x24,
    Temperature = 0x25,
};

/// Bits of a measurement's status; 0 is good.
enum SupplyStatus : std::uint8_t {
    SUPPLY_WARNING_LOW = 1,
    SUPPLY_WARNING_HIGH = 2,
    SUPPLY_FAIL_LOW = 4,
    SUPPLY_FAIL_HIGH = 8,
};

/// The right to ask a supply, for the life of the object. Nothing is written to a slot that does
/// not show a supply's mark, since it may hold outputs; such a slot answers 0.
class SupplyQuery {
public:
    /// Waits for the query before it, then probes the position, if it is selected: 10 ms.
    explicit SupplyQuery(SupplyPosition position);
    ~SupplyQuery();
    SupplyQuery(const SupplyQuery&) = delete;
    SupplyQuery& operator=(const SupplyQuery&) = delete;

    bool present() const { return _present; }
    std::uint8_t getPSInfo(SupplyMeasurement measurement) const; ///< SupplyStatus bits; 100 ms
    std::uint8_t kind() const;                                   ///< 10 ms
    /// How a supply of kind 3 or later judges itself as a whole; 10 ms.
    std::uint8_t summary() const;

private:
    std::uint8_t ask(std::uint8_t command, std::uint32_t ms) const;

    const SupplyPosition _position;
    bool _present = false;
};
