// Liquid correction factors: what brings a metered volume of oil to base conditions.
//
// CTL corrects for the temperature and CPL for the pressure; CCF is both with the meter factor,
// less the water in the oil. The water cut is read from its meter, or follows from the densities of
// oil and water that a laboratory has measured. What cannot be computed counts as a factor of 1 and
// is told in STATUS_CURRENT.

#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Measurement.h>
#include <petroleum/Correction.h>

#include <optional>

namespace blocks {

namespace {

using namespace names;
using namespace petroleum;
using Outcome = petroleum::Status;

enum WaterCutMethod : std::uint8_t { AS_METERED = 0, DUAL_RANGE = 1, LAB_ANALYSIS = 2 };

/// STATUS_CURRENT
enum Finding : std::uint16_t {
    NOT_IN_SERVICE = 1 << 5,
    EXTRAPOLATED = 1 << 8,
    NO_CTL = 1 << 9,
    NO_WATER_CUT = 1 << 13,
    NO_CPL = 1 << 15,
};

constexpr float STANDARD_PRESSURE = 101.325f; // kPa

struct LcfStatic : BlockStatic {
    befloat basePressure = STANDARD_PRESSURE;
    befloat baseTemperature = 20.0f;
    be16 tUnits = CELSIUS;
    be16 pUnits = KILOPASCAL;
    be16 ldUnits = KG_PER_M3;
    std::uint8_t productType = 0;
    std::uint8_t densityType = 1;
    std::uint8_t hydrometerCorrection = 0;
    befloat coefOfThermalExp = 0.0f;
    befloat mf = 1.0f; ///< meter factor
    std::uint8_t calcBsw = AS_METERED;
    befloat loSw = 0.0f; ///< up to where the water cut's meter is believed, percent
    befloat labTemp = 15.0f;
    befloat labDensWater = 1000.0f;
    befloat labDensOil = 900.0f;
    befloat labSw = 0.0f;
    befloat sf = 1.0f; ///< shrinkage of the oil

    Product product() const { return Product{productType}; }
};

struct LcfDynamic : BlockDynamic {
    FloatStatus temperature = NO_VALUE;
    FloatStatus pressure = NO_VALUE;
    FloatStatus density = NO_VALUE;
    FloatStatus sw = NO_VALUE; ///< sediment and water, percent
    FloatStatus baseDens = NO_VALUE;
    FloatStatus ctlOil = NO_VALUE;
    FloatStatus cplOil = NO_VALUE;
    FloatStatus ccf = NO_VALUE;
    FloatStatus flowingSw = NO_VALUE;
    FloatStatus ctlWater = NO_VALUE;
    FloatStatus baseSw = NO_VALUE;
    befloat compressibility = 0.0f;
    bits16 findings = 0;
    befloat vapourPressure = 0.0f;
};

using LcfBlock = BlockOf<LcfStatic, LcfDynamic>;

// --- writes --------------------------------------------------------------------------------------

FBWriteResult basePressure(BlockWrite& write) {
    const Unit unit = LcfBlock{write.block}.s.pUnits;
    const float pressure = conv_press_value(write.value<befloat>(), unit, KILOPASCAL);
    return write.storeIf(std::abs(pressure - STANDARD_PRESSURE) <= 0.001, WRITE_BAD_INDEX);
}

/// One of those that the tables for the unit of density have.
FBWriteResult baseTemperature(BlockWrite& write) {
    const LcfStatic& s = LcfBlock{write.block}.s;
    const auto is = [&](float base, Unit unit) {
        return std::abs(conv_temp_value(write.value<befloat>(), s.tUnits, unit) - base) <= 0.0001;
    };
    const bool known =
        s.ldUnits == KG_PER_M3 ? is(15, CELSIUS) || is(20, CELSIUS) : is(60, FAHRENHEIT);
    return write.storeIf(known, WRITE_BAD_INDEX);
}

FBWriteResult meterFactor(BlockWrite& write) {
    const double factor = write.value<befloat>();
    return write.storeIf(factor >= 0.8 && factor <= 1.2);
}

FBWriteResult shrinkage(BlockWrite& write) {
    const float factor = write.value<befloat>();
    return write.storeIf(factor > 0 && factor <= 1);
}

constexpr WriteRule pressureUnit = rules::wordOneOf<1130, 1132, 1133, 1137, 1138, 1139, 1140, 1141,
                                                    1144, 1145, 1147, 1148, 1150, 1151, 1154>;
constexpr WriteRule densityUnit = rules::wordOneOf<KG_PER_M3, DEGREES_API, RELATIVE_DENSITY>;

// --- the block -----------------------------------------------------------------------------------

bool isLinked(const Block& block, ParameterName input) {
    return CheckInputLinked(block.slot, block.type.indexOf(input));
}

/// Whether the water cut is the reading of its meter, so that the laboratory's data play no part.
bool takesMeteredCut(const LcfBlock& lcf) {
    return lcf.s.calcBsw == AS_METERED ||
           (lcf.s.calcBsw == DUAL_RANGE && lcf.s.loSw == 100 && isLinked(lcf, SW_METER));
}

struct Lcf {
    using Static = LcfStatic;
    using Dynamic = LcfDynamic;
    using Run = blocks::Run<Lcf>;

    static constexpr auto common =
        commonWith(parameter<&BlockStatic::strategy>(STRATEGY, rules::wordRange<0, 4>, VIEW_4));
    static constexpr Rows parameters{
        inputRow<&LcfDynamic::temperature>(TEMPERATURE_METER),
        inputRow<&LcfDynamic::pressure>(PRESSURE_METER),
        inputRow<&LcfDynamic::density>(DENSITY_METER),
        inputRow<&LcfDynamic::sw>(SW_METER),
        outputRow<&LcfDynamic::baseDens>(BASE_DENS),
        outputRow<&LcfDynamic::ctlOil>(CTL_OIL),
        outputRow<&LcfDynamic::cplOil>(CPL_OIL),
        outputRow<&LcfDynamic::ccf>(CCF_OUT),
        outputRow<&LcfDynamic::flowingSw>(FLOWING_SW_OUT),
        outputRow<&LcfDynamic::ctlWater>(CTL_WATER),
        outputRow<&LcfDynamic::baseSw>(BASE_SW),
        parameter<&LcfStatic::basePressure>(BASE_PRESSURE, basePressure, VIEW_4),
        parameter<&LcfStatic::baseTemperature>(BASE_TEMPERATURE, baseTemperature, VIEW_4),
        parameter<&LcfStatic::tUnits>(T_UNITS, rules::wordRange<KELVIN, RANKINE>, VIEW_4),
        parameter<&LcfStatic::pUnits>(P_UNITS, pressureUnit, VIEW_4),
        parameter<&LcfStatic::ldUnits>(LD_UNITS, densityUnit, VIEW_4),
        parameter<&LcfStatic::productType>(PRODUCT_TYPE, rules::range<0, 10>, VIEW_4)
            .means<Product>(),
        parameter<&LcfStatic::densityType>(DENSITY_TYPE, rules::range<1, 2>, VIEW_4),
        parameter<&LcfStatic::hydrometerCorrection>(HYDROMETER_CORRECTION, rules::range<0, 1>,
                                                    VIEW_4),
        parameter<&LcfStatic::coefOfThermalExp>(COEF_OF_THERMAL_EXP, rules::any, VIEW_4),
        parameter<&LcfStatic::mf>(MF, meterFactor, VIEW_2),
        parameter<&LcfStatic::calcBsw>(CALC_BSW, rules::range<AS_METERED, LAB_ANALYSIS>, VIEW_4)
            .means<WaterCutMethod>(),
        parameter<&LcfStatic::loSw>(LO_SW, rules::upTo<100>, VIEW_2),
        parameter<&LcfStatic::labTemp>(LAB_TEMP, rules::notNegative, VIEW_2),
        parameter<&LcfStatic::labDensWater>(LAB_DENS_WATER, rules::notNegative, VIEW_2),
        parameter<&LcfStatic::labDensOil>(LAB_DENS_OIL, rules::notNegative, VIEW_2),
        parameter<&LcfStatic::labSw>(LAB_SW, rules::upTo<100>, VIEW_2),
        parameter<&LcfStatic::sf>(SF, shrinkage, VIEW_2),
        parameter<&LcfDynamic::compressibility>(F, rules::readOnly, VIEW_3),
        parameter<&LcfDynamic::findings>(STATUS_CURRENT, rules::readOnly, VIEW_3).means<Finding>(),
        parameter<&LcfDynamic::vapourPressure>(PE_TF, rules::readOnly),
        kUpdateEvent,
        kBlockAlarm,
    };

    static bool mayRun(Run& run) {
        const Product product = run.s.product();
        const bool observed = DensityType{run.s.densityType} == DensityType::Observed;
        return isLinked(run, TEMPERATURE_METER) &&
               (product == Product::Water || isLinked(run, DENSITY_METER)) &&
               !(product == Product::ByCoefficient && observed && takesMeteredCut(run));
    }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static void after(Run& run) {
        run.d.findings.set(NOT_IN_SERVICE, run.errors & ERR_OUT_OF_SERVICE);
    }
    static void run(Run& run);
};

/// One execution.
struct Meter : LcfBlock {
    explicit Meter(const Block& block) : LcfBlock(block) {}

    const bool hasPressure = isLinked(*this, PRESSURE_METER);
    const bool pressureIsGood = hasPressure && isUsable(d.pressure.status);

    SLiqCorrection correct(Product product, DensityType kind, float density,
                           float temperature) const {
        SLiqCorrection record{temperature, pressureIsGood ? d.pressure.value.get() : 0, density};
        CalculateCorrectionFactors(record,
                                   {s.tUnits, s.pUnits, s.ldUnits, s.baseTemperature, product, kind,
                                    s.hydrometerCorrection != 0, s.coefOfThermalExp, s.mf});
        return record;
    }
};

// --- oil and water -------------------------------------------------------------------------------

void leaveOilUncorrected(LcfDynamic& d) {
    d.baseDens = d.density;
    d.ctlOil.value = d.cplOil.value = 1.0f;
    d.compressibility = d.vapourPressure = 0.0f;
    d.findings |= NO_CTL;
}

/// Puts out what the tables say of the oil at the meter; false if they say nothing.
bool showOil(const Meter& meter, const SLiqCorrection& oil) {
    LcfDynamic& d = meter.d;
    const bool hasCpl = meter.pressureIsGood && oil.cplStatus != Outcome::Failed;
    const bool hasCtl = oil.ctlStatus != Outcome::Failed;
    d.findings.set(NO_CPL, meter.hasPressure && !(hasCtl && hasCpl));
    if (!hasCtl) {
        leaveOilUncorrected(d);
        return false;
    }
    d.findings.set(EXTRAPOLATED, oil.ctlStatus == Outcome::Extrapolated);
    d.baseDens.value = oil.baseDensity;
    d.ctlOil.value = oil.ctl;
    d.cplOil.value = hasCpl ? oil.cpl : 1.0f;
    d.compressibility = hasCpl ? oil.compressibility : 0.0f;
    d.vapourPressure = oil.vapourPressure;
    return true;
}

/// Oil or water, as it follows from the laboratory's sample.
struct Phase {
    float baseDensity;
    float ctlInLab;
    float ctlAtMeter;

    /// In a unit in which densities mix.
    float densityAtMeter(Unit unit) const {
        return proportionalDensity(baseDensity, unit) * ctlAtMeter;
    }
};

std::optional<Phase> oilFromLab(const Meter& meter) {
    const Product product = meter.s.product();
    const auto lab =
        meter.correct(product, DensityType::Observed, meter.s.labDensOil, meter.s.labTemp);
    const auto flowing =
        lab.ctlStatus == Outcome::Failed
            ? lab
            : meter.correct(product, DensityType::Base, lab.baseDensity, meter.d.temperature.value);
    if (!showOil(meter, flowing)) {
        meter.d.findings |= NO_CPL;
        return std::nullopt;
    }
    if (lab.ctlStatus == Outcome::Extrapolated)
        meter.d.findings |= EXTRAPOLATED;
    return Phase{lab.baseDensity, lab.ctl, flowing.ctl};
}

std::optional<Phase> waterFromLab(const Meter& meter) {
    const LcfStatic& s = meter.s;
    const auto lab = meter.correct(Product::Water, DensityType::Base, s.labDensWater, s.labTemp);
    const float base = densityAtBase(s.labDensWater, s.ldUnits, lab.ctl);
    const auto flowing =
        lab.ctlStatus == Outcome::Failed
            ? lab
            : meter.correct(Product::Water, DensityType::Base, base, meter.d.temperature.value);
    meter.d.ctlWater.value = flowing.ctl;
    if (flowing.ctlStatus != Outcome::Failed)
        return Phase{base, lab.ctl, flowing.ctl};
    meter.d.findings |= NO_CTL;
    return std::nullopt;
}

struct Mixture {
    Phase oil, water;
};

std::optional<Mixture> CalcCtlOilWater(const Meter& meter) {
    const auto oil = oilFromLab(meter);
    const auto water = waterFromLab(meter);
    return oil && water ? std::optional(Mixture{*oil, *water}) : std::nullopt;
}

// --- the water cut -------------------------------------------------------------------------------

/// What stands for a water cut that could not be computed.
void substituteCut(LcfDynamic& d, float percent) {
    d.flowingSw.value = d.baseSw.value = percent;
    d.findings |= NO_WATER_CUT;
}

void showCut(LcfDynamic& d, float flowingFraction, float baseFraction) {
    d.findings.set(NO_WATER_CUT, flowingFraction < 0 || baseFraction < 0);
    d.flowingSw.value = static_cast<float>(std::max(flowingFraction, 0.0f) * 100.0);
    d.baseSw.value = static_cast<float>(std::max(baseFraction, 0.0f) * 100.0);
}

/// Little water is read by its meter; much water shows in the density of the mixture.
void CalcBswDualRange(const Meter& meter) {
    LcfDynamic& d = meter.d;
    const float read = d.sw.value;
    const bool metered = isLinked(meter, SW_METER);
    const auto mixture = CalcCtlOilWater(meter);
    if (!mixture)
        return substituteCut(d, metered && read >= 0 ? read : 0);
    if (metered && !(read >= 0 && read <= 100))
        return substituteCut(d, read);

    const auto& [oil, water] = *mixture;
    float fraction = read / 100;
    if (!metered || read >= meter.s.loSw) {
        const Unit unit = meter.s.ldUnits;
        const float spread = water.densityAtMeter(unit) - oil.densityAtMeter(unit);
        if (!(spread > 0))
            return substituteCut(d, read);
        fraction = (proportionalDensity(d.density.value, unit) - oil.densityAtMeter(unit)) / spread;
    }
    const float atBase = fraction * water.ctlAtMeter + (1 - fraction) * oil.ctlAtMeter;
    showCut(d, fraction, atBase != 0 ? fraction * water.ctlAtMeter / atBase : fraction);
}

/// The sample's water cut, carried to the meter's temperature and to the base. In single precision,
/// but for the sums.
void CalcBswLabAnalysis(const Meter& meter) {
    const auto mixture = CalcCtlOilWater(meter);
    if (!mixture)
        return substituteCut(meter.d, meter.s.labSw);
    const auto& [oil, water] = *mixture;
    const float sf = meter.s.sf;
    const auto w = static_cast<float>(meter.s.labSw / 100.0);
    const float rest = 1 - w;
    const auto share = [](float ofWater, float ofOil) {
        return ofWater / static_cast<float>(double{ofOil} + ofWater);
    };
    showCut(
        meter.d,
        share(water.ctlInLab / water.ctlAtMeter * w, rest * (oil.ctlInLab / (oil.ctlAtMeter * sf))),
        share(w * water.ctlInLab, rest * oil.ctlInLab / sf));
}

// --- an execution --------------------------------------------------------------------------------

void correctWater(const Meter& meter) {
    LcfDynamic& d = meter.d;
    const auto water = waterFromLab(meter);
    d.baseDens.value = water ? water->baseDensity : meter.s.labDensWater.get();
    d.ctlOil.value = d.cplOil.value = 1.0f;
    d.compressibility = d.flowingSw.value = d.baseSw.value = 0.0f;
}

void correctMeteredOil(const Meter& meter) {
    LcfDynamic& d = meter.d;
    d.flowingSw.value = d.baseSw.value = std::max<float>(d.sw.value, 0);
    d.ctlWater.value = 1.0f;
    showOil(meter, meter.correct(meter.s.product(), DensityType{meter.s.densityType},
                                 d.density.value, d.temperature.value));
}

/// EXTRAPOLATED stays as the last usable inputs left it.
void correctNothing(const Meter& meter) {
    LcfDynamic& d = meter.d;
    leaveOilUncorrected(d);
    d.ctlWater.value = 1.0f;
    d.findings |= NO_CPL;
    const bool metered = isLinked(meter, SW_METER) && isUsable(d.sw.status) && d.sw.value >= 0;
    substituteCut(d, meter.s.calcBsw == LAB_ANALYSIS ? meter.s.labSw
                     : metered                       ? d.sw.value
                                                     : befloat{0.0f});
}

/// Rounds a value below the limit to steps of 1 / scale.
void Discrimination(befloat& value, double scale, double limit) {
    if (std::abs(value) < limit) {
        const auto steps = static_cast<std::int32_t>(value * scale + 0.5);
        value = static_cast<float>(static_cast<float>(steps) / scale);
    }
}

void roundFactor(FloatStatus& factor) {
    Discrimination(factor.value, 1e5, 1e3);
}

void roundResults(const LcfStatic& s, LcfDynamic& d) {
    if (s.ldUnits == RELATIVE_DENSITY)
        Discrimination(d.baseDens.value, 1e4, 1e4);
    else
        Discrimination(d.baseDens.value, 10, 1e7);
    for (FloatStatus* factor : {&d.ctlOil, &d.ctlWater, &d.cplOil})
        roundFactor(*factor);
    for (FloatStatus* cut : {&d.flowingSw, &d.baseSw})
        Discrimination(cut->value, 1e3, 1e5);
    if (s.pUnits == KILOPASCAL)
        Discrimination(d.compressibility, 1e9, 1);
    else if (s.pUnits == PSI)
        Discrimination(d.compressibility, 1e8, 10);
    else if (s.pUnits == BAR)
        Discrimination(d.compressibility, 1e7, 100);
}

/// From the rounded factors, so that anybody can check it with those that are shown.
float combinedFactor(const LcfStatic& s, LcfDynamic& d) {
    if ((d.findings & NO_CTL) || s.product() == Product::Water)
        return 1;
    const float gross = d.ctlOil.value * s.mf * d.cplOil.value;
    if (s.calcBsw == AS_METERED)
        return gross;
    if (!(d.flowingSw.value <= 100))
        d.findings |= NO_WATER_CUT;
    const double oil = d.findings & NO_WATER_CUT ? 1 : 1 - d.flowingSw.value / 100.0;
    return static_cast<float>(gross * oil) * s.sf;
}

void Lcf::run(Run& run) {
    const Meter meter(run);
    LcfDynamic& d = run.d;
    const bool water = run.s.product() == Product::Water;
    markOutputs(run, GOOD);
    if (!isUsable(d.temperature.status) || !(water || isUsable(d.density.status))) {
        correctNothing(meter);
    } else {
        d.findings = 0;
        if (water)
            correctWater(meter);
        else if (takesMeteredCut(run))
            correctMeteredOil(meter);
        else if (run.s.calcBsw == DUAL_RANGE)
            CalcBswDualRange(meter);
        else
            CalcBswLabAnalysis(meter);
    }
    roundResults(run.s, d);
    d.ccf.value = combinedFactor(run.s, d);
    roundFactor(d.ccf);
}

} // namespace

constinit const BlockType kLcfBlock = blockType<Lcf>({
    .mnemonic = "LCF",
    .purpose = "liquid correction factors: metered volume to base conditions",
    .ddItem = 0x000203FB,
    .profile = 0x8066,
    .executionTime = 96,
});

} // namespace blocks
