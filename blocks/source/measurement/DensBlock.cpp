// The density of a liquid, from two pressures that are measured a known height apart.
//
// Each execution in Auto takes a sample. NUM_SAMPLES of them make a mean, and the last NUM_AVERAGES
// means make DENS_OUT. OUT shows that on the scale that EU_SEL chooses. Both are bad until there is
// a mean, unless an operator gives them.

#include <blocks/LimitAlarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Measurement.h>
#include <petroleum/Units.h>

namespace blocks {

namespace {

using namespace names;

/// EU_SEL. The two values between these show by how much the density exceeds 1 g/cm³.
enum DensityScale : std::uint8_t { PLATO = 0, INPM = 3 };

constexpr std::uint16_t ALARMS = HI_ALARM | LO_ALARM | BLOCK_ALARM;
constexpr std::uint8_t MEANS = 30;

struct DensStatic : AlarmedStatic {
    Scale outScale = PERCENT_SCALE;
    std::uint8_t euSel = PLATO;
    bits16 statusOpts = 0;
    be16 pressureUnits = petroleum::G_PER_CM2;
    befloat height = 1000.0f; ///< mm
    befloat gravity = 1.0f;   ///< m/s²
    be16 numSamples = 10;
    be16 numAverages = 10;
    be16 densUnits = petroleum::G_PER_CM3;
    befloat outHiLim = 100.0f;
    befloat outLoLim = 0.0f;
};

struct Averaging {
    befloat sum = 0.0f;
    be16 samples = 0;
    std::uint8_t held = 0; ///< means that count; never fewer again when NUM_AVERAGES is lowered
    std::uint8_t next = 0;
    std::array<befloat, MEANS> means{};

    void closeMean(std::uint16_t wanted) {
        means[next] = sum / samples;
        next = (next + 1) % MEANS;
        sum = 0.0f;
        samples = 0;
        if (held < wanted)
            ++held;
    }
    float average() const {
        float total = 0;
        for (int age = 1; age <= held; ++age)
            total += means[(next + MEANS - age) % MEANS];
        return total / held;
    }
};

struct DensDynamic : AlarmedDynamic {
    FloatStatus out = NO_VALUE;
    FloatStatus lowerPressure = NO_VALUE;
    FloatStatus upperPressure = NO_VALUE;
    FloatStatus temperature = NO_VALUE; ///< °C
    FloatStatus densOut = NO_VALUE;
    DiscreteStatus outD = NO_DISCRETE_VALUE;
    DiscreteStatus resetIn = NO_DISCRETE_VALUE;
    befloat usableTemperature = 0.0f;
    Averaging averaging;
};

FBWriteResult pressureUnit(BlockWrite& write) {
    return write.storeIf(petroleum::isPressureUnit(write.value<be16>()));
}

/// A finite limit, or the infinity on its own side that switches the alarm off.
template <int Side>
FBWriteResult alarmLimit(BlockWrite& write) {
    return write.storeIf(Side * write.value<befloat>() > -INFINITE);
}

struct Dens {
    using Static = DensStatic;
    using Dynamic = DensDynamic;
    using Run = blocks::Run<Dens>;

    static constexpr Rows parameters{
        outputRow<&DensDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&DensStatic::outScale>(OUT_SCALE, rules::scale<MAN>, VIEW_2),
        parameter<&DensStatic::euSel>(EU_SEL, rules::whileTargetManOrOos<rules::range<PLATO, INPM>>,
                                      VIEW_4)
            .means<DensityScale>(),
        kGrantDeny,
        parameter<&DensStatic::statusOpts>(STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD>,
                                           VIEW_4),
        inputRow<&DensDynamic::lowerPressure>(IN_1),
        inputRow<&DensDynamic::upperPressure>(IN_2),
        inputRow<&DensDynamic::temperature>(IN_3),
        parameter<&DensStatic::pressureUnits>(PRESSURE_UNITS, pressureUnit, VIEW_2),
        parameter<&DensStatic::height>(HEIGHT, rules::positive, VIEW_4),
        parameter<&DensStatic::gravity>(GRAVITY, rules::positive, VIEW_4),
        parameter<&DensStatic::numSamples>(NUM_SAMPLES, rules::wordRange<1, 1000>, VIEW_4),
        parameter<&DensStatic::numAverages>(NUM_AVERAGES, rules::wordRange<1, MEANS>, VIEW_4),
        outputRow<&DensDynamic::densOut>(DENS_OUT, rules::floatValue<MAN>),
        parameter<&DensStatic::densUnits>(DENS_UNITS, rules::readOnly, VIEW_2),
        outputRow<&DensDynamic::outD>(
            OUT_D, rules::whileSettledManOrOos<rules::noSuchElement<WRITE_DONE, rules::any>>),
        inputRow<&DensDynamic::resetIn>(RESET_IN),
        parameter<&DensStatic::outHiLim>(OUT_HI_LIM, rules::any, VIEW_2),
        parameter<&DensStatic::outLoLim>(OUT_LO_LIM, rules::any, VIEW_2),
        kUpdateEvent,
        kBlockAlarm,
        kAlarmSettings<ALARMS>,
        parameter<&DensStatic::hiPri>(HI_PRI, rules::range<0, 15>, VIEW_4),
        parameter<&DensStatic::hiLim>(HI_LIM, alarmLimit<+1>, VIEW_4),
        parameter<&DensStatic::loPri>(LO_PRI, rules::range<0, 15>, VIEW_4),
        parameter<&DensStatic::loLim>(LO_LIM, alarmLimit<-1>, VIEW_4),
        kLimitAlarms[1], // HI_ALM
        kLimitAlarms[2], // LO_ALM
    };

    static void modeInput(Run& run) {
        run.d.modeInput.in = std::min(run.d.lowerPressure.status, run.d.upperPressure.status);
        run.d.modeInput.statusOpts = run.s.statusOpts;
    }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static void run(Run& run);
};

/// In g/cm³; on the two scales that have a reference temperature, at 20 °C.
float sample(const DensStatic& s, const DensDynamic& d) {
    using namespace petroleum;
    constexpr double PASCAL_PER_G_PER_CM2 = 98.0665;
    const float difference = d.lowerPressure.value - d.upperPressure.value;
    const auto pascal = static_cast<float>(difference * PASCAL_PER_G_PER_CM2 *
                                           DensGetPressureUnitFactor(G_PER_CM2) /
                                           DensGetPressureUnitFactor(s.pressureUnits));
    const float rho = pascal / (s.height * s.gravity);
    if (s.euSel == PLATO)
        return ((d.usableTemperature - 20) * 0.000207f + 1) * rho / 0.99828f;
    if (s.euSel != INPM)
        return rho;
    const float t = d.temperature.value - 20;
    const float n = rho / (1.6e-5f * t + 1);
    return (((1.4698975e-6f * t + 0.0016113758f) - 0.00070227677f * n) * t + 1) * n;
}

struct Polynomial {
    float c0, c1, c2;
    constexpr float operator()(float x) const { return (c2 * x + c1) * x + c0; }
};
constexpr Polynomial fPlatoPolynomium{-0.0058381f, 258.3159f, 28.53143f};
constexpr Polynomial fINPMPolynomium{-79.0326f, 787.55f, -710.184f};

float onScale(std::uint8_t scale, float density) {
    constexpr float NO_LIQUID = 0.5f; // far below, the parabola turns: an empty tank would be sweet
    if (scale == PLATO)
        return fPlatoPolynomium(1 - 1 / std::max(density, NO_LIQUID));
    return scale == INPM ? fINPMPolynomium(density) : density - 1;
}

/// A sample that is no number is left out, and answered with false.
bool measure(const DensStatic& s, DensDynamic& d) {
    Averaging& averaging = d.averaging;
    const float sum = averaging.sum + sample(s, d);
    if (!isNumber(sum))
        return false;
    averaging.sum = sum;
    if (++averaging.samples >= s.numSamples) {
        averaging.closeMean(s.numAverages);
        d.densOut.value = averaging.average();
        d.out.value = onScale(s.euSel, d.densOut.value);
    }
    return true;
}

void limit(const DensStatic& s, FloatStatus& out) {
    setLimits(out.status, out.value < s.outLoLim   ? LOW_LIMITED
                          : out.value > s.outHiLim ? HIGH_LIMITED
                                                   : 0);
    if (const int limits = out.status & LIMITS)
        out.value = limits == LOW_LIMITED ? s.outLoLim : s.outHiLim;
}

void Dens::run(Run& run) {
    DensStatic& s = run.s;
    DensDynamic& d = run.d;
    d.densOut.status = d.modeInput.in;
    if (isUsable(trueStatus(d.temperature), s.statusOpts))
        d.usableTemperature = d.temperature.value;
    const bool isByHand = s.mode.target & MAN;
    if (d.resetIn.value == 1 && isUsable(d.resetIn.status, s.statusOpts)) {
        d.averaging = {};
        d.out.value = d.densOut.value = 0.0f;
        if (!isByHand)
            markOutputs(run, BAD);
        return;
    }

    const bool automatic = s.mode.actual == AUTO;
    const bool hasSample = !automatic || measure(s, d);
    const bool hasMean = isByHand || d.averaging.held > 0;
    if (d.densOut.status >= UNCERTAIN && !(hasSample && hasMean))
        d.densOut.status = BAD;
    d.out.status = d.outD.status = d.densOut.status;
    limit(s, d.out);
    checkLimits(s, d, d.out.value, s.outScale);
    if (automatic)
        d.outD.value = d.hiAlm.state >= ACTIVE_REPORTED || d.loAlm.state >= ACTIVE_REPORTED;
}

} // namespace

constinit const BlockType kDensBlock = blockType<Dens>({
    .mnemonic = "DENS",
    .purpose = "density of a liquid, from two pressures",
    .ddItem = 0x000201F1,
    .profile = 0x8015,
    .modes = OOS | MAN | AUTO,
    .alarmsDisabled = ALARMS,
    .blockAlarmInSummary = false,
    .alertsFollowService = false,
});

} // namespace blocks
