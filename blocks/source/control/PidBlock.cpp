// The PID controller and its enhanced registration EPID, which adds a bumpless start of choice, a
// bias and tracking options.

#include "control/AnalogController.h"
#include <blocks/Types.h>

namespace blocks {

namespace {

using namespace control;
using namespace names;

// --- writes --------------------------------------------------------------------------------------

FBWriteResult writeOut(BlockWrite& write) {
    const AnalogStatic& s = AnalogController{write.block}.s;
    // The limits are lifted only when Man is both reached and wanted: a target that includes OOS,
    // or an actual mode still on its way, keeps them.
    const bool unlimited = (s.controlOpts & NO_OUT_LIMITS_IN_MAN) &&
                           (s.mode.target & (OOS | MAN)) == MAN && s.mode.actual == MAN;
    return writeOutput(write, unlimited);
}

/// OUT_SCALE of a PID also fixes the bias that only an EPID shows.
FBWriteResult writeOutScale(BlockWrite& write) {
    AnalogStatic& s = AnalogController{write.block}.s;
    const auto result = rules::scale<OOS>(write);
    // Runs after the scale is stored, so eu0 is the new one. The type is compared by address; an
    // EPID keeps the bias that was written to it.
    if (result == WRITE_DONE && &write.block.type == &kPidBlock)
        s.bias = s.outScale.eu0;
    return result;
}

FBWriteResult writeBypass(BlockWrite& write) {
    // With the resource's feature the target mode is not checked here; without it the target must
    // be Man or OOS.
    return sRsPrmUsed.featureSel & FEATURE_BYPASS_IN_AUTO
               ? switchBypass(write)
               : rules::whileTargetManOrOos<switchBypass>(write);
}

// --- the block -----------------------------------------------------------------------------------

/// The output of automatic control, as a fraction of OUT_SCALE.
float controlled(const AnalogController& pid) {
    const Controller controller{pid};
    const AnalogStatic& s = pid.s;
    // The fraction of PV_SCALE serves directly as one of OUT_SCALE: SP 50 on 0 to 200 is 0.25,
    // which on 4 to 20 gives 8. None of the terms is updated meanwhile.
    if (pid.bypasses())
        return s.pvScale.fraction(pid.d.sp.value);
    // Must come before the terms are used, since it clears them when automatic control begins.
    const auto [error, pvChange] = controller.deviation();
    const float sum =
        pid.withOffsets(s.gain * error) + controller.differentiate(double{s.gain} * pvChange);
    // The error is multiplied by the gain here as well, so the gain acts on all three terms. Gain
    // 2 and error 0.1 give a proportional step of 0.2 and, with dt 1 and reset 20, an integral
    // step of 0.01.
    return pid.integrate(sum, controller.integralStep(s.gain * error),
                         s.outScale.fraction(s.outLoLim), s.outScale.fraction(s.outHiLim));
}

/// The last bit of the result is noise of the scaling.
float automaticOutput(const Block& block) {
    const AnalogController pid{block};
    const float out = pid.s.outScale.value(controlled(pid));
    return std::bit_cast<float>(std::bit_cast<std::uint32_t>(out) & ~1u);
}

struct Pid : AnalogCore<Pid> {
    using Static = AnalogStatic;
    using Dynamic = AnalogDynamic;
    using Run = blocks::Run<Pid>;
    static constexpr bool quietOutOfService = true;

    // One table serves both block types, so a rule that differs between them has to ask for the
    // type, as writeOutScale does.
    static constexpr Rows parameters{
        analogRows({.out = writeOut,
                    .pvScale = rules::scale<OOS>,
                    .outScale = writeOutScale,
                    .bypass = writeBypass,
                    .ffGain = rules::whileTargetManOrOos<rules::any>}),
        // of EPID only
        parameter<&Static::bumplessType>(BUMPLESS_TYPE,
                                         rules::whileTargetManOrOos<rules::range<0, 3>>)
            .means<Start>(),
        parameter<&Static::bias>(BIAS, rules::within<&Static::outScale>),
        kEpidOpts,
    };

    static void run(Run& run) {
        const Controller controller{run};
        const AnalogController pid{run};
        const Static& s = run.s;
        Dynamic& d = run.d;
        pid.selectSetpoint();
        // Follows the setpoint selection, whose statuses would otherwise present a bad PV as good.
        if (pid.sendsBadPv())
            d.bkcalOut.status = d.rcasOut.status = 0;
        // While bypass is enabled but off, SP follows PV in Man even without SP_TRACKS_PV_IN_MAN.
        if (s.mode.actual == MAN && s.bypass == BYPASS_OFF && (s.controlOpts & BYPASS_ENABLE) &&
            controller.usable(d.in.status) && std::isfinite(d.pv.value))
            d.sp.value = d.pv.value;
        pid.putOut(automaticOutput);

        // Read after putOut, so that the limits reached in this execution count, together with
        // those reported from downstream.
        const std::uint8_t limits = (d.bkcalIn.status | d.out.status) & LIMITS;
        // Where a higher SP lowers the output, an output at its high end stops SP from going
        // lower, hence the exchange. ROUT_OUT speaks of the output itself and takes the bits as
        // they are.
        controller.propagateLimits(pid.opposesSetpoint() ? opposed(limits) : limits);
        if (isAutomatic(s.mode.actual) || s.mode.actual == ROUT)
            d.routOut.status |= limits;
        // Fault state comes last because it replaces the status whose limits were needed above.
        // This request drops the limit bits, the one by options keeps them; when both apply, they
        // are gone.
        if (pid.cascadeAsksForFaultState())
            d.out.status = INITIATE_FAULT_STATE;
        if (pid.optionsAskForFaultState())
            d.out.status = INITIATE_FAULT_STATE | (d.out.status & LIMITS);
    }

    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE | (run.d.out.status & LIMITS);
        run.d.bkcalOut.status = BAD_OUT_OF_SERVICE;
        // The next entry into automatic control then clears the terms and starts the ramp anew.
        run.d.previousActual = OOS;
    }
};

constexpr Registration kPid{
    .mnemonic = "PID",
    .purpose = "PID controller",
    .ddItem = 0x800202B0,
    .profile = 0x0108,
    .modes = OOS | MAN | AUTO | CAS | RCAS | ROUT,
    .alarmsDisabled = 0x007E,
    .keepsBlockAlarmState = true,
    .numberOfParameters = 66,
};

} // namespace

constinit const BlockType kPidBlock = blockType<Pid>(kPid);
// Built from kPid, so a change there reaches the EPID too, unless it is overridden here.
constinit const BlockType kEpidBlock = blockType<Pid>(
    enhanced(kPid, "EPID", "PID controller with a choice of its start, a bias and tracking options",
             0x000201E0, kPid.alarmsDisabled));

} // namespace blocks
