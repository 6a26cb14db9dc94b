// The output selector and dynamic limiter: one setpoint for two outputs.
//
// As a selector it gives the setpoint to the output that OP_SELECT names. As a limiter it gives it
// to both, each within a band around the other's measurement, so that of fuel and air neither can
// run ahead: OUT is bound by IN_1, OUT_1 by IN.

#include "control/TwoPaths.h"

#include <cmath>

namespace blocks {

namespace {

using namespace names;

enum OutType : std::uint8_t { SELECTOR = 1, LIMITER = 2 };

/// The first three are those of STATUS_OPTS.
enum OsdlOption : std::uint16_t {
    IFS_IF_BAD_IN = blocks::IFS_IF_BAD_IN,
    IFS_IF_BAD_CAS_IN = blocks::IFS_IF_BAD_CAS_IN,
    USE_UNCERTAIN_AS_GOOD = blocks::USE_UNCERTAIN_AS_GOOD,
    IFS_IF_BAD_IN_1 = 1 << 11,
    KEEP_LAST_IF_NOT_SELECTED = 1 << 12,
    IFS_ONLY_FOR_SELECTED = 1 << 13,
    OUT_FOR_BKCAL_OUT = 1 << 14,
    OUT_1_FOR_BKCAL_OUT = 1 << 15,
};
constexpr std::uint16_t STATUS_OPTIONS = IFS_IF_BAD_IN | IFS_IF_BAD_CAS_IN | USE_UNCERTAIN_AS_GOOD;

using Pair = std::array<befloat, 2>;

struct OsdlStatic : BlockStatic {
    std::uint8_t outType = 0;
    bits16 osdlOpts = 0;
    // The bands around IN and IN_1.
    Pair hiGain{1.1f, 1.1f};
    Pair hiBias{};
    Pair loGain{0.9f, 0.9f};
    Pair loBias{};
    // Of OUT and OUT_1.
    Pair gain{};
    Pair notSelVal{};
    befloat balTime = 0.0f;
};

struct OsdlDynamic : TwoPathsDynamic {
    std::array<FloatStatus, 2> in{NO_VALUE, NO_VALUE};
    DiscreteStatus opSelect = NO_DISCRETE_VALUE;

    std::size_t selected() const { return opSelect.value != 0; }
};

FBWriteResult osdlOptions(BlockWrite& write) {
    constexpr std::uint16_t BOTH = OUT_FOR_BKCAL_OUT | OUT_1_FOR_BKCAL_OUT;
    constexpr std::uint16_t KEPT =
        STATUS_OPTIONS | IFS_IF_BAD_IN_1 | KEEP_LAST_IF_NOT_SELECTED | IFS_ONLY_FOR_SELECTED | BOTH;
    if ((write.value<bits16>() & BOTH) == BOTH)
        return WRITE_BAD_INDEX;
    return rules::masked<KEPT>(write);
}

struct Osdl {
    using Static = OsdlStatic;
    using Dynamic = OsdlDynamic;
    using Run = blocks::Run<Osdl>;

    static constexpr Rows parameters{
        inputRow<&OsdlDynamic::casIn>(CAS_IN),
        parameter<&OsdlDynamic::sp>(SP, rules::floatValue<AUTO>, VIEW_1 | VIEW_3),
        elements<&OsdlDynamic::in>({IN, IN_1}, rules::input, VIEW_1 | VIEW_3, Role::Input),
        inputRow<&OsdlDynamic::opSelect>(OP_SELECT),
        elements<&OsdlDynamic::out>({OUT, OUT_1}, rules::readOnly, VIEW_1 | VIEW_3, Role::Output),
        kGrantDeny,
        parameter<&OsdlStatic::outType>(OUT_TYPE, rules::whileTargetOos<rules::range<0, LIMITER>>,
                                        VIEW_4)
            .means<OutType>(),
        parameter<&OsdlStatic::osdlOpts>(OSDL_OPTS, rules::whileTargetOos<osdlOptions>, VIEW_4)
            .means<OsdlOption>(),
        element<&OsdlStatic::hiGain, 0>(HI_GAIN, rules::any, VIEW_2),
        element<&OsdlStatic::hiBias, 0>(HI_BIAS, rules::notNegative, VIEW_2),
        element<&OsdlStatic::loGain, 0>(LO_GAIN, rules::any, VIEW_2),
        element<&OsdlStatic::loBias, 0>(LO_BIAS, rules::notNegative, VIEW_2),
        element<&OsdlStatic::hiGain, 1>(HI_GAIN_1, rules::any, VIEW_2),
        element<&OsdlStatic::hiBias, 1>(HI_BIAS_1, rules::notNegative, VIEW_2),
        element<&OsdlStatic::loGain, 1>(LO_GAIN_1, rules::any, VIEW_2),
        element<&OsdlStatic::loBias, 1>(LO_BIAS_1, rules::notNegative, VIEW_2),
        elements<&OsdlStatic::gain>({GAIN, GAIN_1}, rules::any, VIEW_2),
        elements<&OsdlDynamic::bkcalIn>({BKCAL_IN, BKCAL_IN_1}, rules::input, VIEW_1 | VIEW_3,
                                        Role::Input),
        outputRow<&OsdlDynamic::bkcalOut>(BKCAL_OUT),
        parameter<&OsdlStatic::balTime>(BAL_TIME, rules::notNegative, VIEW_4),
        elements<&OsdlStatic::notSelVal>({NOT_SEL_VAL, NOT_SEL_VAL_1}, rules::any, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void makerDefaults(Run& run) { run.s.outType = LIMITER; }
    /// A selector stays in Cas with a bad CAS_IN: its output passes the status on.
    static void modeInput(Run& run) {
        OsdlDynamic& d = run.d;
        d.modeInput.statusOpts = run.s.osdlOpts & STATUS_OPTIONS;
        if (run.s.outType != SELECTOR || isUsable(d.casIn.status, d.modeInput.statusOpts))
            d.modeInput.casIn = d.casInStatus();
        d.modeInput.bkcalIn =
            run.s.outType == LIMITER ? d.betterAnswer() : trueStatus(d.bkcalIn[d.selected()]);
    }
    static bool mayRun(Run& run) { return run.s.outType != 0; }
    static void outOfService(Run& run) {
        markOutputs(run, BAD_OUT_OF_SERVICE);
        run.d.balance = {};
    }
    static void run(Run& run);
};

/// Without its own inputs the block leaves the cascade.
void takeSetpoint(Osdl::Run& run, std::uint8_t worstInput) {
    const bool ready = isUsable(worstInput, run.d.modeInput.statusOpts);
    if (!ready)
        run.s.mode.actual = AUTO;
    run.d.takeSetpoint(run.s.mode, ready);
}

// --- the selector --------------------------------------------------------------------------------

void select(Osdl::Run& run) {
    const OsdlStatic& s = run.s;
    OsdlDynamic& d = run.d;
    const std::size_t path = d.selected(), other = 1 - path;
    if (s.mode.target == (CAS | AUTO)) {
        const std::uint8_t status = d.casIn.status;
        d.sp.status = status >= GOOD_CASCADE ? status & (QUALITY | LIMITS) : status;
        d.out[path].status = d.sp.status;
    }
    d.out[other].status = UNCERTAIN;

    if (s.mode.actual == IMAN) {
        d.followDownstream();
        if (isNumber(d.bkcalIn[path].value))
            d.sp.value = d.bkcalIn[path].value;
        if (d.state(path) == Downstream::Requests)
            d.out[path].status = INITIALIZATION_ACKNOWLEDGE;
    } else {
        takeSetpoint(run, d.opSelect.status);
        d.putOut(path, d.sp.value);
        if (!(s.osdlOpts & KEEP_LAST_IF_NOT_SELECTED))
            d.putOut(other, s.notSelVal[other]);
    }
    d.bkcalOut.value = d.sp.value;

    if (d.passesFaultState(s.mode)) {
        d.out[path].status = INITIATE_FAULT_STATE;
        if (!(s.osdlOpts & IFS_ONLY_FOR_SELECTED))
            d.out[other].status = INITIATE_FAULT_STATE;
    }
}

// --- the limiter ---------------------------------------------------------------------------------

/// Where a path's setpoint may lie. The low end can be above the high one.
rules::Interval band(const OsdlStatic& s, const OsdlDynamic& d, std::size_t path) {
    const std::size_t other = 1 - path;
    const float measured = d.in[other].value;
    return {s.loGain[other] * measured - s.loBias[other],
            s.hiGain[other] * measured + s.hiBias[other]};
}

/// What the output is to be; sets its limit bits. No number while the measurement that binds it is
/// none: it must not run ahead of that.
float crossLimited(const OsdlStatic& s, OsdlDynamic& d, std::size_t path) {
    if (!isNumber(d.in[1 - path].value))
        return NAN;
    const auto [low, high] = band(s, d, path);
    float value = d.sp.value;
    if (value > high) {
        value = high;
        d.out[path].status |= HIGH_LIMITED;
    } else if (value < low) {
        value = low;
        d.out[path].status |= LOW_LIMITED;
    }
    return value * s.gain[path];
}

/// The setpoint follows the first block downstream that asks for it, which goes on from its value.
/// A balance to another setpoint is forgotten.
void initialise(const OsdlStatic& s, OsdlDynamic& d) {
    d.followDownstream();
    const std::size_t path = d.state(0) == Downstream::Requests ? 0 : 1;
    if (d.state(path) != Downstream::Requests)
        return;
    const auto [low, high] = band(s, d, path);
    const float value = d.bkcalIn[path].value;
    const float wanted = s.gain[path] == 0 ? 0 : value / s.gain[path];
    if (const float setpoint = wanted < low ? low : std::min(wanted, high); isNumber(setpoint))
        d.sp.value = setpoint;
    d.balance = {};
    d.balance[path].start(value, crossLimited(s, d, path), s.balTime);
    d.out[path].status = INITIALIZATION_ACKNOWLEDGE;
}

/// The output's value, as the block downstream lets it be.
float balanced(Osdl::Run& run, std::size_t path, float wanted) {
    OsdlDynamic& d = run.d;
    Balance& balance = d.balance[path];
    const Downstream state = d.state(path);
    if (state == Downstream::Ready) {
        balance.decay(run.dt());
        return wanted + balance.difference;
    }
    const bool requests = state == Downstream::Requests;
    d.out[path].status = requests ? INITIALIZATION_ACKNOWLEDGE : GOOD_CASCADE;
    balance.start(d.bkcalIn[path].value, wanted, requests ? run.s.balTime.get() : 0);
    return d.bkcalIn[path].value;
}

void limit(Osdl::Run& run) {
    const OsdlStatic& s = run.s;
    OsdlDynamic& d = run.d;
    const std::uint8_t in = trueStatus(d.in[0]), in1 = trueStatus(d.in[1]);
    if (s.mode.actual == IMAN) {
        initialise(s, d);
    } else {
        takeSetpoint(run, std::min(in, in1));
        d.putOut(0, balanced(run, 0, crossLimited(s, d, 0)));
        const float second = crossLimited(s, d, 1);
        if (d.state(0) == Downstream::Ready) {
            d.putOut(1, balanced(run, 1, second));
        } else { // the second path is not heard, but comes to its value all the same
            d.balance[1].decay(run.dt());
            d.putOut(1, second + d.balance[1].difference);
        }
    }
    d.bkcalOut.value = s.osdlOpts & OUT_FOR_BKCAL_OUT     ? d.out[0].value
                       : s.osdlOpts & OUT_1_FOR_BKCAL_OUT ? d.out[1].value
                                                          : d.sp.value;
    if ((in < UNCERTAIN && (s.osdlOpts & IFS_IF_BAD_IN)) ||
        (in1 < UNCERTAIN && (s.osdlOpts & IFS_IF_BAD_IN_1)) || d.passesFaultState(s.mode))
        d.markPaths(INITIATE_FAULT_STATE);
}

void Osdl::run(Run& run) {
    run.d.markPaths(GOOD_CASCADE);
    run.d.bkcalOut.status = NOT_INVITED;
    if (run.s.outType == SELECTOR)
        select(run);
    else
        limit(run);
}

} // namespace

constinit const BlockType kOsdlBlock = blockType<Osdl>({
    .mnemonic = "OSDL",
    .purpose = "output selector and dynamic limiter: one setpoint for two outputs",
    .ddItem = 0x000201F7,
    .profile = 0x8016,
    .modes = OOS | AUTO | CAS,
});

} // namespace blocks
