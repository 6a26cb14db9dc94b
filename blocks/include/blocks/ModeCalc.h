// Mode calculation, as every block core uses it.
#pragma once

#include <blocks/Block.h>

namespace blocks {

/// The one mode that a target names, 0 when it names none: ROut is 1 and OOS the highest.
std::uint8_t singleMode(std::uint8_t target);

/// Calculates the actual mode from the target, the permitted modes and the block's inputs, with
/// shedding. Answers whether the target changed.
bool ModeCalc(const ModeCalcInput& input, ModeBlock& mode);

/// Bits of STATUS_OPTS that every block with the option understands.
enum StatusOption : std::uint16_t {
    IFS_IF_BAD_IN = 1 << 0,
    IFS_IF_BAD_CAS_IN = 1 << 1,
    USE_UNCERTAIN_AS_GOOD = 1 << 2,
    PROPAGATE_FAULT_BACKWARD = 1 << 4,
    TARGET_TO_MAN_IF_BAD_IN = 1 << 5,
    UNCERTAIN_IF_MAN = 1 << 8,
    TARGET_TO_NEXT_IF_BAD_CAS_IN = 1 << 9,
};
/// Bits of CONTROL_OPTS, of a block that tracks.
enum ControlOption : std::uint16_t {
    TRACK_ENABLE = 1 << 7,
    TRACK_IN_MANUAL = 1 << 8,
};
/// A usable status is good, or uncertain where the block uses uncertain as good.
constexpr bool isUsable(std::uint8_t status, std::uint16_t statusOpts = 0) {
    return status >= ((statusOpts & USE_UNCERTAIN_AS_GOOD) ? UNCERTAIN : GOOD);
}

/// An uncertain status becomes good where the block uses it as good.
constexpr std::uint8_t trusted(std::uint8_t status, std::uint16_t statusOpts) {
    return status < GOOD && isUsable(status, statusOpts) ? std::uint8_t{GOOD} : status;
}

/// A discrete input that is usable and not 0.
constexpr bool isOn(const DiscreteStatus& input, std::uint16_t statusOpts = 0) {
    return input.value != 0 && isUsable(input.status, statusOpts);
}

/// The status of an output that an operator sets.
constexpr std::uint8_t manualStatus(std::uint16_t statusOpts = 0) {
    return (statusOpts & UNCERTAIN_IF_MAN ? UNCERTAIN : GOOD) | CONSTANT;
}

/// What a block downstream says through a back-calculation input.
enum class Downstream {
    Ready,
    Requests, ///< asks this block to initialise its output
    Unavailable,
};
constexpr Downstream downstream(std::uint8_t status, std::uint16_t statusOpts = 0) {
    switch (status & WITHOUT_LIMITS) {
    case INITIALIZATION_REQUEST:
        return Downstream::Requests;
    case NOT_INVITED:
    case LOCAL_OVERRIDE:
    case FAULT_STATE_ACTIVE:
        return Downstream::Unavailable;
    default:
        return isUsable(status, statusOpts) ? Downstream::Ready : Downstream::Unavailable;
    }
}

} // namespace blocks
