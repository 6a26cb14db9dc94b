// Lead and lag: OUT follows IN through (1 + LEAD_TIME s) / (1 + LAG_TIME s), by a backward
// difference. While IN is unusable the block goes on with its last usable value, and OUT keeps its
// status.

#include <blocks/Balance.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

namespace blocks {

namespace {

using namespace names;

struct LlagStatic : BlockStatic {
    Scale outRange = PERCENT_SCALE;
    bits16 statusOpts = 0;
    befloat lagTime = 0.0f;
    befloat leadTime = 0.0f;
    befloat balTime = 0.0f;
    befloat outageLim = 0.0f;
};

/// A block that comes to Auto without a usable input passes over the first one, and begins with the
/// next. Until then one of these stands for the last usable input.
constexpr float NONE_CAME = NAN, ONE_CAME = INFINITE;

struct LlagDynamic : BlockDynamic {
    FloatStatus out = NO_VALUE;
    FloatStatus in = NO_VALUE;
    DiscreteStatus follow = NO_DISCRETE_VALUE;
    befloat lastUsableIn = 0.0f; ///< or NONE_CAME or ONE_CAME
    Balance balance;
};

struct Llag {
    using Static = LlagStatic;
    using Dynamic = LlagDynamic;
    using Run = blocks::Run<Llag>;

    static constexpr Rows parameters{
        outputRow<&LlagDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&LlagStatic::outRange>(OUT_RANGE, rules::scale<AUTO>, VIEW_2),
        kGrantDeny,
        parameter<&LlagStatic::statusOpts>(
            STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD | UNCERTAIN_IF_MAN>, VIEW_4),
        inputRow<&LlagDynamic::in>(IN),
        inputRow<&LlagDynamic::follow>(FOLLOW),
        parameter<&LlagStatic::lagTime>(LAG_TIME, rules::notNegative, VIEW_4),
        parameter<&LlagStatic::leadTime>(LEAD_TIME, rules::notNegative, VIEW_4),
        parameter<&LlagStatic::balTime>(BAL_TIME, rules::notNegative, VIEW_4),
        parameter<&LlagStatic::outageLim>(OUTAGE_LIM, rules::notNegative, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE;
        run.d.balance = {};
    }
    static void run(Run& run);
};

/// Starts anew from the input when it has run beyond the numbers.
float compensated(const LlagStatic& s, const LlagDynamic& d, float dt) {
    const float sum =
        d.out.value * s.lagTime + (dt + s.leadTime) * d.in.value - s.leadTime * d.lastUsableIn;
    const float value = sum / (dt + s.lagTime);
    return isNumber(value) ? value : d.in.value.get();
}

void Llag::run(Run& run) {
    const LlagStatic& s = run.s;
    LlagDynamic& d = run.d;
    if (s.mode.actual != AUTO) {
        d.out.status = manualStatus(s.statusOpts);
        return;
    }
    const bool measured = isUsable(trueStatus(d.in), s.statusOpts);
    if (d.lastMode != AUTO)
        d.lastUsableIn = measured ? ONE_CAME : NONE_CAME;
    const bool begins = !isNumber(d.lastUsableIn);
    if (begins && !measured) { // what was put out by hand stays
        d.in.value = d.out.value;
        return;
    }
    if (std::isnan(d.lastUsableIn)) { // a source that comes late may send what it had before
        d.lastUsableIn = ONE_CAME;
        return;
    }
    if (measured)
        d.out.status = GOOD;
    else
        d.in.value = d.lastUsableIn;
    if (begins) {
        d.lastUsableIn = d.in.value;
        if (d.lastMode != OOS) // a lag starts from the operator's value by itself
            d.balance.start(d.out.value, d.in.value, s.lagTime == 0 ? s.balTime.get() : 0);
    }

    const bool follows = d.follow.value == 1 && isUsable(d.follow.status, s.statusOpts);
    d.balance.decay(run.dt());
    d.out.value = (follows ? d.in.value.get() : compensated(s, d, run.dt())) + d.balance.difference;
    d.lastUsableIn = d.in.value;
}

} // namespace

constinit const BlockType kSllagBlock = blockType<Llag>({
    .mnemonic = "SLLAG",
    .purpose = "lead and lag",
    .ddItem = 0x80020770,
    .profile = 0x011E,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
