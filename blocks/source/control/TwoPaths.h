// What blocks share that hand one setpoint on to two blocks downstream.
#pragma once

#include <blocks/Balance.h>
#include <blocks/Cascade.h>
#include <blocks/Types.h>
#include <blocks/names/Control.h>

namespace blocks {

/// The block puts its options into modeInput.statusOpts before it asks anything here.
struct TwoPathsDynamic : BlockDynamic {
    FloatStatus casIn = NO_VALUE;
    FloatStatus sp = NO_VALUE;
    FloatStatus bkcalOut = NO_VALUE;
    std::array<FloatStatus, 2> out{NO_VALUE, NO_VALUE};
    std::array<FloatStatus, 2> bkcalIn{NO_VALUE, NO_VALUE};
    std::array<Balance, 2> balance;

    Downstream state(std::size_t path) const {
        return downstream(trueStatus(bkcalIn[path]), modeInput.statusOpts);
    }
    /// For the mode calculation: the block goes on while either path is ready.
    std::uint8_t betterAnswer() const {
        return trueStatus(bkcalIn[state(0) != Downstream::Ready && state(1) == Downstream::Ready]);
    }
    std::uint8_t casInStatus() const { return cascadeStatus(trueStatus(casIn), bkcalOut.status); }

    void markPaths(std::uint8_t status) { out[0].status = out[1].status = status; }
    /// An output keeps its value when the new one is no number: the block downstream would take it
    /// and answer it, and it would go round for good.
    void putOut(std::size_t path, float value) {
        if (isNumber(value))
            out[path].value = value;
    }
    /// In IMan.
    void followDownstream() {
        putOut(0, bkcalIn[0].value);
        putOut(1, bkcalIn[1].value);
    }

    /// Takes the setpoint from CAS_IN in Cas, which some blocks do not leave when it fails: its
    /// value is none then. Otherwise invites the block upstream, if `ready`.
    void takeSetpoint(const ModeBlock& mode, bool ready = true) {
        if (mode.actual == CAS) {
            sp = {casIn.status, trueStatus(casIn) >= UNCERTAIN ? casIn.value : sp.value};
            bkcalOut.status = GOOD_CASCADE;
        } else {
            sp.status = GOOD;
            bkcalOut.status = answerCascade(
                mode, ready && acceptsCascade(trueStatus(casIn), modeInput.statusOpts));
        }
    }
    /// Whether the block upstream, or its failure, sends those downstream into fault state.
    bool passesFaultState(const ModeBlock& mode) const {
        const bool fails =
            trueStatus(casIn) < UNCERTAIN && (modeInput.statusOpts & IFS_IF_BAD_CAS_IN);
        return mode.target == (CAS | AUTO) && (fails || asksForFaultState(casIn.status));
    }
};

} // namespace blocks
