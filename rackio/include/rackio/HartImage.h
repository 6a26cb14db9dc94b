// The blocks' image of a HART module: eight current loops, each with what its device has told and
// what the TBH block wants it to be told.
//
// It fills one of the HART areas of BlocksImage.h.
#pragma once

#include <rackio/BlocksImage.h>

#include <array>
#include <cstdint>

inline constexpr std::uint8_t HART_LOOPS = 8;
/// A loop is a group of points: eight variables of the device, then the current.
inline constexpr std::uint8_t HART_VARIABLES = 9, HART_CURRENT = 8;

inline constexpr std::uint8_t HART_OUT_OF_SERVICE = 0x1C; ///< status of a variable that is not read
inline constexpr std::uint8_t HART_NO_VARIABLE = 0xFF;    ///< as a code; hosts write 250
inline constexpr std::uint8_t HART_UNUSED_CODE = 250;

using HartText = std::array<char, 32>;
using HartCodes = std::array<std::uint8_t, 8>; ///< of the variables that the module fetches
using HartFrame = std::array<std::uint8_t, 255>;

struct HartVariable {
    std::uint8_t status;
    befloat value;
};

struct HartIdentity {
    std::uint8_t protocolRevision, deviceRevision, hardwareRevision, softwareRevision;
    be16 deviceType, manufacturer, distributor;
    std::uint8_t analogChannel, profile;
};

struct HartBurstControl {
    std::uint8_t settings[12];
    be16 numbers[2];
    befloat periods[2];
    std::uint8_t trigger[4];
    befloat triggerLevel;
};

/// What a device tells once, and again when one of its counters has moved.
struct HartDeviceInfo {
    HartIdentity identity;
    befloat upperRange, lowerRange;
    std::array<HartBurstControl, 4> burst;
    HartText tag;
    HartText message;
};
inline constexpr HartDeviceInfo NO_HART_DEVICE = [] {
    HartDeviceInfo none{};
    none.tag.fill(' ');
    return none;
}();

/// Each moves with a change of what it is named after.
struct HartCounters {
    std::uint8_t identity, message, status;
};

enum HartCommandStatus : std::uint8_t {
    HART_IDLE = 0,
    HART_WAITING = 1, ///< the frame is to be sent
    HART_IN_PROGRESS = 2,
    HART_ANSWERED = 3,
    HART_TIMED_OUT = 4,
};

/// What the module scan is to send for the first loop; the bits of the others follow.
enum HartRequest : std::uint32_t {
    HART_SEND_CODES = 1,
    HART_SEND_SAFE_BEHAVIOUR = 1 << 8,
    HART_SEND_COMMAND_STATUS = 1 << 16,
    HART_SEND_FRAME = 1 << 24,
};

struct HartLoop {
    std::array<HartVariable, HART_VARIABLES> variables;
    std::array<be16, HART_VARIABLES> units;
    HartDeviceInfo device;
    HartCounters counters;

    HartCodes codes;
    std::uint8_t safeBehaviour; ///< of an output
    HartFrame frame, answer;
    std::uint8_t commandStatus; ///< HartCommandStatus

    be16 inUse;               ///< points that blocks are bound to
    std::uint8_t transducer;  ///< not 0: a TBH block is bound to the loop
    std::uint8_t block;       ///< its position
    std::uint8_t configuring; ///< not 0: it is out of service
};

struct ImageHart {
    std::array<HartLoop, HART_LOOPS> loops;
    std::array<befloat, HART_LOOPS> faultValues; ///< mA
    be32 requests;                               ///< HartRequest
    // A bit for each loop.
    std::uint8_t faultSelection;
    std::uint8_t devices; ///< it has a device
    std::uint8_t known;   ///< whose HartDeviceInfo has been read
    std::uint8_t faults;  ///< IO_FAULT while the module does not answer
};
static_assert(sizeof(HartIdentity) == 12 && sizeof(HartBurstControl) == 32);
static_assert(sizeof(ImageHart) == 6464 && sizeof(ImageHart) <= IO_HART_SIZE);

extern const ImageHart ksWiredHart;
