// What the Modbus configuration block MBCF and the supervision blocks MBSS share with the Modbus
// slave, which stands above them and fills `modbusSide`.
#pragma once

#include <blocks/BlockType.h>

namespace blocks {

inline constexpr std::uint8_t MBCF_TYPE = 18;
inline constexpr std::uint8_t MBSS_TYPE = 19;

// --- MBCF ----------------------------------------------------------------------------------------

inline constexpr std::uint16_t ON_APPLY_INDEX = 19;
inline constexpr std::uint32_t STANDARD_BAUD_RATE = 6; ///< 9600
enum ModbusParity : std::uint8_t { PARITY_EVEN = 0, PARITY_ODD = 1, PARITY_NONE = 2 };

/// For a master, which this module never is.
struct SlaveAddresses {
    std::array<Text<16>, 6> names = allOf<6>(Text<16>::of(""));
    std::array<std::uint8_t, 6> units{};
};

struct MbcfStatic : BlockStatic {
    be32 media = 0;
    be32 masterSlave = 1; ///< 1: slave
    std::uint8_t deviceAddress = 1;
    be32 baudRate = STANDARD_BAUD_RATE; ///< 0 to 10 for 110 to 115200
    be32 stopBits = 0;                  ///< 0 one, 1 two
    be32 parity = PARITY_EVEN;
    be16 timeout = 2000; ///< ms
    std::uint8_t numberRetransmissions = 1;
    SlaveAddresses slaveAddresses;
    std::uint8_t restartModbus = 0;
    be16 timeToRestart = 500; ///< ms by which an answer over TCP is delayed
    std::uint8_t rtsCts = 0;
    std::uint8_t onApply = 1; ///< a new block applies at its first execution
    std::uint8_t checkCommStandBy = 0;
};

extern std::uint8_t ucMBCFBlkPos; ///< its slot, 0 without one
extern std::uint16_t uiTimeout;   ///< copy of TIMEOUT

// --- MBSS ----------------------------------------------------------------------------------------

inline constexpr std::size_t LOCAL_MAPS = 16;
inline constexpr std::uint8_t NO_LOCAL_MAP = 255;
inline constexpr std::uint16_t COMM_STATUS_INDEX = 42;
inline constexpr std::uint16_t RECONFIGURED_INDEX = 43;

/// The parameter of another block whose value is to be shown; relative index 0 names none.
struct ParameterId {
    Text<32> tag = Text<32>::of("");
    be16 relativeIndex = 0;
    std::uint8_t subindex = 0;
};

struct MbssStatic : BlockStatic {
    std::uint8_t localModMap = NO_LOCAL_MAP;
    std::array<ParameterId, 8> floatIds;
    std::array<ParameterId, 4> integerIds;
    std::array<ParameterId, 4> booleanIds;
    /// 1 from a change of the above to the next apply; the block stays out of service meanwhile.
    std::uint8_t reconfigured = 0;
    std::array<be32, 16> locations{}; ///< LOCATION_TABLE, which only hosts use
};
struct MbssDynamic : BlockDynamic {
    std::array<befloat, 8> floats{};
    std::array<be32, 4> integers{};
    std::array<std::uint8_t, 4> booleans{};
    bits16 commStatus = 0; ///< a bit for each of them, in their order: set while it has no value
    std::uint8_t executions = 0;
};

/// The slot of the block that holds each local map number, or NO_LOCAL_MAP.
extern std::array<std::uint8_t, LOCAL_MAPS> ucLocMapSS;

// --- the slave -----------------------------------------------------------------------------------

/// The settings of the slave, or null without an MBCF block.
const MbcfStatic* modbusSettings();
/// Over the parameters that an apply takes from the blocks.
std::uint32_t crcOfModbusSettings();

struct ModbusSide {
    /// Starts the slave anew with the block's settings.
    void (*MbcfOnApply)(std::uint8_t slot, const MbcfStatic& record) = [](auto, auto&) {};
    void (*mbcfDeleted)() = [] {};
    /// Gives the block the values that have come for it.
    void (*MbssGetValue)(MbssDynamic& values, const MbssStatic& block) = [](auto&, auto&) {};
};
extern ModbusSide modbusSide;

} // namespace blocks
