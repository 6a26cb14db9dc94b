// A transfer function of up to the second order:
//
//     G(s) = (TF_A s² + TF_B s + TF_C) / (TF_D s² + TF_E s + TF_F)
//
// It runs as the difference equation whose step response meets that of G at every execution. With
// slow poles and a short period the coefficients differ from those of an integrator only in their
// last digits, so they and the history are kept in double precision.

#include <blocks/ModeCalc.h>
#include <blocks/Shell.h>
#include <blocks/Types.h>
#include <blocks/names/Control.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

// --- the coefficients ----------------------------------------------------------------------------

/// y[k] = a1 y[k-1] + a2 y[k-2] + b0 x[k] + b1 x[k-1] + b2 x[k-2]
struct Coefficients {
    bedouble a1 = 0.0, a2 = 0.0, b0 = 0.0, b1 = 0.0, b2 = 0.0;
};

/// (a s² + b s + c) / (d s² + e s + f)
struct Function {
    double a, b, c, d, e, f;
};

Coefficients firstOrder(const Function& g, double dt) {
    if (g.f == 0)
        return {1.0, 0.0, g.b / g.e, (g.c * dt - g.b) / g.e};
    const double p = std::exp(-g.f * dt / g.e);
    const double q = (g.b - g.c * g.e / g.f) / g.e;
    return {p, 0.0, g.c / g.f + q, -g.c * p / g.f - q};
}

/// With d 1 and f 0.
Coefficients integrating(const Function& g, double dt) {
    const auto [a, b, c, d, e, f] = g;
    if (e == 0)
        return {2.0, -1.0, a, -2 * a + b * dt + c * dt * dt / 2, a - b * dt + c * dt * dt / 2};
    const double p = std::exp(-e * dt);
    const double lag = (b / e - c / (e * e)) * -std::expm1(-e * dt);
    return {p + 1, -p, a, -2 * a + lag + c * dt / e, a - lag - c * dt * p / e};
}

/// With d 1. The step response settles at k0, and starts k1 away from that.
Coefficients withTwoPoles(const Function& g, double discriminant, double dt) {
    const auto [a, b, c, d, e, f] = g;
    const double k0 = c / f, k1 = a - k0, rest = b - c * e / f;
    if (discriminant > 0) {
        const double r = std::sqrt(discriminant), pA = (e - r) / 2, pB = (e + r) / 2;
        const double eA = std::exp(-pA * dt), eB = std::exp(-pB * dt);
        const double kB = (rest - k1 * pB) / -r, kA = k1 - kB;
        return {eA + eB, -eA * eB, a, -(k0 * (eA + eB) + kA * (eB + 1) + kB * (eA + 1)),
                k0 * eA * eB + kA * eB + kB * eA};
    }
    // A repeated pole is a complex pair whose frequency is 0.
    const double omega = std::sqrt(-discriminant) / 2, p = std::exp(-e / 2 * dt);
    const double cosine = std::cos(omega * dt);
    const double sineByOmega = omega == 0 ? dt : std::sin(omega * dt) / omega;
    const double swing = ((k1 * e / 2 - rest) * sineByOmega + k1 * cosine) * p;
    return {2 * p * cosine, -p * p, a, -(2 * k0 * p * cosine + swing + k1), k0 * p * p + swing};
}

Coefficients CalculateTF(const Function& g, double dt) {
    if (g.d == 0)
        return firstOrder(g, dt);
    const Function unit{g.a / g.d, g.b / g.d, g.c / g.d, 1, g.e / g.d, g.f / g.d};
    // The products of two floats are exact, so a repeated pole is found as one.
    const double discriminant = (g.e * g.e - 4 * g.d * g.f) / (g.d * g.d);
    return g.f == 0 ? integrating(unit, dt) : withTwoPoles(unit, discriminant, dt);
}

// --- the block -----------------------------------------------------------------------------------

struct TfStatic : BlockStatic {
    befloat a = 0.0f, b = 0.0f, c = 0.0f, d = 0.0f, e = 0.0f, f = 0.0f;
    befloat balTime = 0.0f;
    bits16 statusOpts = 0;
    Coefficients coefficients;
    be32 calculatedFor = 0; ///< their period; 0 until a function has been written
};

struct History {
    bedouble y1 = 0.0; ///< OUT, in full
    bedouble y2 = 0.0, x1 = 0.0, x2 = 0.0;
};

struct TfDynamic : BlockDynamic {
    FloatStatus in = NO_VALUE;
    FloatStatus out = NO_VALUE;
    History history;
    std::uint8_t functionChanged = 0;
    befloat balanceTimeLeft = 0.0f; ///< infinite while the block waits for a measurement
};

FBWriteResult ofFunction(BlockWrite& write) {
    parameters::memberOf<&TfDynamic::functionChanged>(write.block) = 1;
    return write.store();
}

struct Tf {
    using Static = TfStatic;
    using Dynamic = TfDynamic;
    using Run = blocks::Run<Tf>;
    static constexpr bool quietOutOfService = true;

    static constexpr auto common = commonWith(kAnyAlertKey);
    static constexpr Rows parameters{
        inputRow<&TfDynamic::in>(IN_1),
        outputRow<&TfDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&TfStatic::a>(TF_A, ofFunction, VIEW_2 | VIEW_4),
        parameter<&TfStatic::b>(TF_B, ofFunction, VIEW_2 | VIEW_4),
        parameter<&TfStatic::c>(TF_C, ofFunction, VIEW_2 | VIEW_4),
        parameter<&TfStatic::d>(TF_D, ofFunction, VIEW_2 | VIEW_4),
        parameter<&TfStatic::e>(TF_E, ofFunction, VIEW_2 | VIEW_4),
        parameter<&TfStatic::f>(TF_F, ofFunction, VIEW_2 | VIEW_4),
        parameter<&TfStatic::balTime>(TF_BAL_TIME, rules::any),
        parameter<&TfStatic::statusOpts>(STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD>,
                                         VIEW_2 | VIEW_4),
        kUnreportedUpdateEvent,
        kBlockAlarm.in(VIEW_1 | VIEW_3),
    };

    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE;
        run.d.history = {};
    }
    static void run(Run& run);
};

/// Not while out of service, where a host writes the six parameters one after the other.
void recalculate(Tf::Run& run) {
    TfStatic& s = run.s;
    if (s.d == 0 && s.e == 0) {
        s.a = 0.0f;
        s.e = 1.0f;
    }
    s.coefficients = CalculateTF({s.a, s.b, s.c, s.d, s.e, s.f}, run.dt());
    s.calculatedFor = periodOf(run);
    run.d.functionChanged = 0;
}

/// At its beginning OUT goes a growing part of the way to the function's value, until the time is
/// over.
double balanced(Tf::Run& run, double value, bool begins) {
    TfDynamic& d = run.d;
    const float whole = run.s.balTime, dt = run.dt();
    const float left = begins ? whole : std::min(whole, d.balanceTimeLeft.get());
    d.balanceTimeLeft = left > dt ? left - dt : 0;
    return left > dt ? d.history.y1 + (value - d.history.y1) * dt / left : value;
}

/// An input that nothing feeds has what hosts write, mostly without a status.
bool fails(const Tf::Run& run) {
    const FloatStatus& in = run.d.in;
    return !isNumber(in.value) ||
           (in.status < UNCERTAIN && shellSide.isInputFed(run.slot, run.type.indexOf(IN_1)));
}

/// While the input fails, the last one goes on. Where there is none since the block came to Auto,
/// OUT stays, and the function begins at rest with the first that comes.
void step(Tf::Run& run) {
    const Coefficients& k = run.s.coefficients;
    const float in = run.d.in.value;
    History& h = run.d.history;
    FloatStatus& out = run.d.out;
    const bool lasts = fails(run), waited = run.d.balanceTimeLeft == INFINITE;
    const bool begins = run.d.lastMode != AUTO || waited;
    if (lasts && begins) {
        run.d.balanceTimeLeft = INFINITE;
        return;
    }
    if (!isNumber(in))
        return;
    if (static_cast<float>(h.y1) != out.value) // set by hand, or kept while out of service
        h.y1 = out.value.get();
    if (waited)
        h = {h.y1, h.y1, in, in};
    const double x = lasts ? h.x1.get() : in;
    const double y =
        balanced(run, k.a1 * h.y1 + k.a2 * h.y2 + k.b0 * x + k.b1 * h.x1 + k.b2 * h.x2, begins);
    if (std::isnan(y)) { // the function itself is none: its output waits for a better one
        out.status = BAD;
        return;
    }
    h = {y, h.y1, x, h.x1};
    out.value = static_cast<float>(y);
    if (!isNumber(out.value)) { // it has run away, and starts anew
        h = {};
        out = {BAD, 0.0f};
    }
}

void Tf::run(Run& run) {
    TfDynamic& d = run.d;
    if (d.functionChanged || (run.s.calculatedFor != 0 && run.s.calculatedFor != periodOf(run)))
        recalculate(run);
    if (run.s.mode.actual != AUTO) {
        d.out.status = manualStatus();
        return;
    }
    d.out.status = uncertainAsGood(trueStatus(d.in), run.s.statusOpts);
    step(run);
}

} // namespace

constinit const BlockType kTfBlock = blockType<Tf>({
    .mnemonic = "TF",
    .purpose = "transfer function of up to the second order",
    .ddItem = 0x00020636,
    .profile = 0x807A,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
