// Mode calculation, as every block core uses it.
#pragma once

#include <blocks/Block.h>

namespace blocks {

/// The one mode that a target names, 0 when it names none: ROut is 1 and OOS the highest.
std::uint8_t singleMode(std::uint8_t target);

/// Calculates the actual mode from the target, the permitted modes and the block's inputs, with
/// shedding. That may change the target too.
void ModeCalc(const ModeCalcInput& input, ModeBlock& mode);

/// Whether this is the block's first execution since it left OOS, and one in Man: its outputs are
/// those of before, if it has had any.
inline bool comesBackInMan(const BlockStatic& s, const BlockDynamic& d) {
    return s.mode.actual == MAN && d.modeInput.previousTarget == OOS;
}

/// Whether a person sets the outputs of an input or a formula. On its way from OOS to Auto it is in
/// Man, too, but works at once: nobody may take the value of before for the present one.
inline bool isSetByHand(const BlockStatic& s, const BlockDynamic& d) {
    return s.mode.actual == MAN && !(comesBackInMan(s, d) && s.mode.target == AUTO);
}

/// Bits of STATUS_OPTS.
enum StatusOption : std::uint16_t {
    IFS_IF_BAD_IN = 1 << 0,
    IFS_IF_BAD_CAS_IN = 1 << 1,
    USE_UNCERTAIN_AS_GOOD = 1 << 2,
    PROPAGATE_FAULT_FORWARD = 1 << 3,
    PROPAGATE_FAULT_BACKWARD = 1 << 4,
    TARGET_TO_MAN_IF_BAD_IN = 1 << 5,
    UNCERTAIN_IF_LIMITED = 1 << 6,
    BAD_IF_LIMITED = 1 << 7,
    UNCERTAIN_IF_MAN = 1 << 8,
    TARGET_TO_NEXT_IF_BAD_CAS_IN = 1 << 9,
};
/// Bits of CONTROL_OPTS.
enum ControlOption : std::uint16_t {
    BYPASS_ENABLE = 1 << 0,
    SP_TRACKS_PV_IN_MAN = 1 << 1,
    SP_TRACKS_PV_IN_ROUT = 1 << 2,
    SP_TRACKS_PV_IN_LO = 1 << 3,
    DIRECT_ACTING = 1 << 5,
    TRACK_ENABLE = 1 << 7,
    TRACK_IN_MANUAL = 1 << 8,
    PV_FOR_BKCAL_OUT = 1 << 9,
    OBEY_SP_LIMITS_IN_CAS = 1 << 12,
    NO_OUT_LIMITS_IN_MAN = 1 << 13,
};
/// SHED_OPT: what becomes of a block whose remote input has failed.
enum ShedOption : std::uint8_t {
    SHED_NORMALLY_AND_RETURN = 1,
    SHED_NORMALLY,
    SHED_TO_AUTO_AND_RETURN,
    SHED_TO_AUTO,
    SHED_TO_MAN_AND_RETURN,
    SHED_TO_MAN,
    SHED_TO_RETAINED_TARGET_AND_RETURN,
    SHED_TO_RETAINED_TARGET,
};
/// A usable status is good, or uncertain where the block uses uncertain as good.
constexpr bool isUsable(std::uint8_t status, std::uint16_t statusOpts = 0) {
    return status >= ((statusOpts & USE_UNCERTAIN_AS_GOOD) ? UNCERTAIN : GOOD);
}

/// An uncertain status becomes good where the block uses it as good.
constexpr std::uint8_t uncertainAsGood(std::uint8_t status, std::uint16_t statusOpts) {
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
