// What blocks with a setpoint have in common: how they take turns with the blocks upstream and with
// remote hosts, and how the setpoint moves.
//
// A block upstream writes a cascade input and reads the answer to it. The answer asks it to
// initialise its output, the next input acknowledges that, and then the cascade is closed. A remote
// host does the same with a remote input.
#pragma once

#include <blocks/ModeCalc.h>
#include <blocks/Write.h>

#include <cmath>

namespace blocks {

/// A cascade or remote input that is usable and does not itself acknowledge an initialisation.
constexpr bool acceptsCascade(std::uint8_t input, std::uint16_t statusOpts = 0) {
    return isUsable(input, statusOpts) && (input & WITHOUT_LIMITS) != INITIALIZATION_ACKNOWLEDGE;
}

/// The input's status for the mode calculation: an acknowledgement counts only while this block's
/// answer asks for initialisation.
constexpr std::uint8_t cascadeStatus(std::uint8_t input, std::uint8_t answer) {
    const bool unasked = (input & WITHOUT_LIMITS) == INITIALIZATION_ACKNOWLEDGE &&
                         (answer & WITHOUT_LIMITS) != INITIALIZATION_REQUEST;
    return unasked ? std::uint8_t{GOOD_CASCADE} : input;
}

/// Answers a cascade input: an invitation while the target is Cas and the block is ready for it.
std::uint8_t answerCascade(const ModeBlock& mode, bool ready);
/// Answers the input of the given remote mode. One that is not accepted leaves the way to the
/// cascade input, whose answer then becomes an invitation when it is accepted.
std::uint8_t answerRemote(const ModeBlock& mode, Mode remote, bool accepted, bool cascadeAccepted,
                          std::uint8_t* cascadeAnswer);

/// RCAS_IN or ROUT_IN: what a remote host commands. Once the host has not written it for longer
/// than its shed time it is no command any more, whatever the block has done meanwhile.
///
/// A host may take the block over before it commands: it has the shed time from the moment at which
/// the target became the remote mode. Until it writes, the block holds the value that it has. But a
/// silence that was noticed in the remote mode stays noted in the status until the host writes
/// that.
template <typename Value>
struct RemoteInput {
    const Block& block;
    Mode mode; ///< in which the block obeys it
    Value& command;
    const Value& present; ///< SP or OUT
    be32& time; ///< 1/32 ms since the last write or the take-over, and two marks in its lowest bits
    std::uint32_t limit; ///< the shed time, 0 for none

    /// Once in every execution, before the mode calculation, also out of service.
    void age() const;
    /// At a warm start, when nobody knows how old the command is. A block in the remote mode stays
    /// there, as if its host had just taken it over.
    void restart() const {
        if (limit != 0)
            time = isRemote(block.staticArea.mode.target) ? TAKEN_OVER | AWAITED : UINT32_MAX;
    }

private:
    enum : std::uint32_t {
        TAKEN_OVER = 1, ///< since the last write: another take-over gives the command no more time
        AWAITED = 2,    ///< there is none, and the block holds its value
    };

    bool isRemote(std::uint8_t target) const { return (target & ~CAS) == (mode | AUTO); }
};

// --- fault state of an output --------------------------------------------------------------------

constexpr bool asksForFaultState(std::uint8_t input) {
    return (input & WITHOUT_LIMITS) == INITIATE_FAULT_STATE;
}
/// A cascade input that asks for fault state or has lost its source.
constexpr bool cascadeFails(std::uint8_t input) {
    const int reason = input & WITHOUT_LIMITS;
    return asksForFaultState(input) || reason == BAD_NO_COMMUNICATION ||
           reason == BAD_NO_COMMUNICATION_LAST_USABLE;
}

/// For FSAFE_TIME the mode calculation sees only the quality of an input that fails.
struct FaultStateDelay {
    float seconds;
    float dt;

    /// Counts in `time` for how long it has failed.
    bool waits(bool fails, befloat& time) const {
        const bool within = fails && time < seconds;
        if (within || !fails)
            time = within ? time + dt : 0.0f;
        return within;
    }
};

/// What the blocks upstream are told meanwhile.
constexpr std::uint8_t faultStateAnswer(std::uint16_t statusOpts) {
    return statusOpts & PROPAGATE_FAULT_BACKWARD ? FAULT_STATE_ACTIVE : NOT_INVITED;
}

/// After the mode calculation: when fault state has just ended, an operator has to take over,
/// unless he has switched the block off.
void targetManAfterFaultState(const Block& block, std::uint8_t previousActual);

// --- remote inputs and setpoints -----------------------------------------------------------------

namespace rules {
/// RCAS_IN and its like: written by hosts, never linked. A write starts the input's time anew.
template <auto Timer>
FBWriteResult timedRemoteInput(BlockWrite& write) {
    const auto result = any(write);
    if (result == WRITE_DONE)
        parameters::memberOf<Timer>(write.block) = 0;
    return result;
}
} // namespace rules

/// How fast a setpoint may rise and fall, per second; 0 and infinity do not limit it.
struct SetpointRates {
    float up;
    float down;

    /// One step from the present value towards the wanted one.
    float approach(float present, float wanted, float dt) const {
        const auto limits = [](float rate) { return rate != 0 && !std::isinf(rate); };
        const float step = wanted - present;
        if (step > 0 && limits(up) && step > up * dt)
            return present + up * dt;
        if (step < 0 && limits(down) && step < -(down * dt))
            return present - down * dt;
        return wanted;
    }
};

/// The setpoint in Auto. SP shows where the ramp is; a value that differs from it was written and
/// is where the ramp goes.
struct SetpointRamp {
    befloat value = 0.0f;
    befloat target = 0.0f;

    void start(float setpoint) { value = target = setpoint; }
    float next(float setpoint, const SetpointRates& rates, float dt) {
        if (setpoint != value)
            target = setpoint;
        return value = rates.approach(value, target, dt);
    }
};

} // namespace blocks
