// What PID and APID, the controllers with an analog output, do alike beyond Controller.h: bypass,
// bias and feed-forward, an output that tracks or is set by a remote host, and its limits.
#pragma once

#include "control/Controller.h"

namespace blocks::control {

enum Bypass : std::uint8_t { BYPASS_OFF = 1, BYPASS_ON = 2 };
/// In previousActual: the bypass has ended. Control begins anew at the present output, whatever
/// BUMPLESS_TYPE says.
inline constexpr std::uint8_t AFTER_BYPASS = 0;

/// BUMPLESS_TYPE: where the output starts when automatic control begins.
enum Start : std::uint8_t {
    FROM_OUT = 0,
    FROM_OUT_WITH_STEP = 1,
    FROM_BIAS = 2,
    FROM_BIAS_WITH_STEP = 3,
};

/// EPID_OPTS. All but the last one act while tracking is enabled.
enum EpidOption : std::uint16_t {
    IFS_IF_BAD_TRK_IN_D = 1 << 0,
    IFS_IF_BAD_TRK_VAL = 1 << 1,
    IN_STATUS_FROM_TRK_IN_D = 1 << 2,
    IN_STATUS_FROM_TRK_VAL = 1 << 3,
    MAN_IF_BAD_TRK_IN_D = 1 << 4,
    MAN_IF_BAD_TRK_VAL = 1 << 5,
    MAN_IF_LO = 1 << 6,
    MAN_AT_POWER_UP = 1 << 7,
};

struct AnalogStatic : ControllerStatic {
    Scale outScale = PERCENT_SCALE;
    std::uint8_t bypass = 0;
    befloat outHiLim = 100.0f;
    befloat outLoLim = 0.0f;
    befloat bkcalHys = 0.5f;
    Scale trkScale = PERCENT_SCALE;
    Scale ffScale = PERCENT_SCALE;
    befloat ffGain = 0.0f;
    std::uint8_t bumplessType = 0;
    befloat bias = 0.0f;
    bits16 epidOpts = 0;
};

struct FeedForward {
    befloat term = 0.0f; ///< a fraction of span
    std::uint8_t held = 0;
};

struct AnalogDynamic : ControllerDynamic {
    FloatStatus out = NO_VALUE;
    FloatStatus bkcalIn = NO_VALUE;
    FloatStatus routIn = NO_VALUE;
    FloatStatus routOut = NO_VALUE;
    DiscreteStatus trkInD = NO_DISCRETE_VALUE;
    FloatStatus trkVal = NO_VALUE;
    FloatStatus ffVal = NO_VALUE;

    be32 routShedTimer = 0;
    FeedForward feedForward;
};

/// An instance of either. The steps stand in the order of an execution.
struct AnalogController : BlockOf<AnalogStatic, AnalogDynamic> {
    using BlockOf::BlockOf;

    RemoteInput<FloatStatus> rout() const {
        return {*this, ROUT, d.routIn, d.out, d.routShedTimer, sRsPrmUsed.shedRout};
    }
    /// TRK_IN_D for the mode calculation, also out of service. One that shows on while its source
    /// fails counts as it did before, unless EPID_OPTS says what that leads to.
    void takeTrackingSwitch() const;
    void fillModeInput() const;
    /// What the tracking options do to the target. ACTUAL follows at the next execution.
    void trackTarget() const;
    /// Takes the inputs, selects SP and answers all that is upstream.
    void selectSetpoint() const;

    bool bypasses() const { return s.bypass == BYPASS_ON && (s.controlOpts & BYPASS_ENABLE); }
    /// Whether OUT falls when SP rises.
    bool opposesSetpoint() const {
        const bool byControl = !bypasses() && Controller{*this}.direction() * s.gain < 0;
        return byControl != (s.pvScale.span() < 0);
    }
    /// Gives SP the value with which a bypass puts out the present OUT.
    void continueWithBypass() const;
    /// While bypassed, SP is what OUT will be: it tracks OUT in place of PV, and the blocks
    /// upstream begin from it.
    void trackBypassed() const;
    bool sendsBadPv() const { return !bypasses() && Controller{*this}.sendsBadPv(); }
    /// A proportional step with bias, feed-forward and the bumpless offset, which it keeps up to
    /// date.
    float withOffsets(float proportional) const;
    /// Controller::integrate, but without a step in the direction in which BKCAL_IN reports a
    /// limit, once OUT is there: until then the valve follows another controller. At OUT's own
    /// limits, which AO only echoes, the step counts.
    float integrate(float sum, float step, float low, float high) const;

    /// Sets OUT for the actual mode, within its limits. In the automatic modes `control` answers
    /// it. When that is no number the output waits, and the controller later goes on from here.
    void putOut(float (*control)(const Block& block)) const;
    /// Whether a fault of the inputs is to be passed on to the output block.
    bool cascadeAsksForFaultState() const;
    bool optionsAskForFaultState() const;
};

/// The steps that both cores have.
template <class Core>
struct AnalogCore {
    static void makerDefaults(Run<Core>& run) {
        run.s.bypass = BYPASS_OFF;
        run.s.shedOpt = 1;
    }
    static void powerUp(Run<Core>& run) {
        if (run.s.epidOpts & MAN_AT_POWER_UP)
            run.s.mode.target = MAN;
        Controller{run}.rcas().restart();
        AnalogController{run}.rout().restart();
    }
    static void resumed(Run<Core>& run) { run.d.terms.pv.forget(); }
    static void before(Run<Core>& run) {
        Controller{run}.rcas().age();
        AnalogController{run}.rout().age();
        AnalogController{run}.takeTrackingSwitch();
    }
    static void modeInput(Run<Core>& run) { AnalogController{run}.fillModeInput(); }
    static bool mayRun(Run<Core>& run) {
        AnalogController{run}.trackTarget();
        return run.s.bypass != 0 && run.s.shedOpt != 0;
    }
};

// --- rows ----------------------------------------------------------------------------------------

/// OUT by hand: within its limits, or `unlimited` up to a tenth of its span beyond the scale.
FBWriteResult writeOutput(BlockWrite& write, bool unlimited);
/// Switching the bypass keeps the output: the setpoint takes the value that continues it, at once.
FBWriteResult switchBypass(BlockWrite& write);

/// The rules in which the two differ.
struct AnalogRules {
    WriteRule out;
    WriteRule pvScale;
    WriteRule outScale;
    WriteRule bypass;
    WriteRule ffGain;
};

/// Relative indexes 7 to 65.
constexpr auto analogRows(const AnalogRules& own) {
    using namespace names;
    using S = AnalogStatic;
    using D = AnalogDynamic;
    return Rows{
        kPvAndSp,
        parameter<&D::out>(OUT, own.out, VIEW_1 | VIEW_3).as(Role::Output),
        parameter<&S::pvScale>(PV_SCALE, own.pvScale, VIEW_2),
        parameter<&S::outScale>(OUT_SCALE, own.outScale, VIEW_2),
        kOptionsAndInput<0x33BF, 0x0227>,
        parameter<&S::bypass>(BYPASS, own.bypass, VIEW_2).means<Bypass>(),
        kCascadeAndTuning,
        parameter<&D::bkcalIn>(BKCAL_IN, rules::input, VIEW_3).as(Role::Input),
        parameter<&S::outHiLim>(OUT_HI_LIM, rules::within<&S::outScale>, VIEW_2),
        parameter<&S::outLoLim>(OUT_LO_LIM, rules::within<&S::outScale>, VIEW_2),
        parameter<&S::bkcalHys>(BKCAL_HYS, rules::upTo<50>, VIEW_4),
        kBkcalOutAndRcasIn,
        parameter<&D::routIn>(ROUT_IN, rules::timedRemoteInput<&D::routShedTimer>, VIEW_3),
        kShedOptAndRcasOut,
        parameter<&D::routOut>(ROUT_OUT, rules::readOnly, VIEW_3),
        parameter<&S::trkScale>(TRK_SCALE, rules::scale<MAN>, VIEW_4),
        parameter<&D::trkInD>(TRK_IN_D, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&D::trkVal>(TRK_VAL, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&D::ffVal>(FF_VAL, rules::input, VIEW_3).as(Role::Input),
        parameter<&S::ffScale>(FF_SCALE, rules::scale<MAN>, VIEW_4),
        parameter<&S::ffGain>(FF_GAIN, own.ffGain, VIEW_4),
        kAlerts,
    };
}
inline constexpr Parameter kEpidOpts =
    parameter<&AnalogStatic::epidOpts>(names::EPID_OPTS,
                                       rules::whileTargetOos<rules::masked<0x00FF>>)
        .means<EpidOption>();

} // namespace blocks::control
